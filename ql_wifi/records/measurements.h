// Results that the firmware reports and the driver stores: pre-calibration data, samples of a spectrum capture, and
// phases for implicit beamforming.
#pragma once

#include "ql_wifi/os/linux/types.h"

namespace kern {
struct File;
}

enum : u32 { // PRE_CAL_RECORD::item
    PRE_CAL_TXLPF = 0,
    PRE_CAL_TXIQ = 1,
    PRE_CAL_TXDC = 2,
    PRE_CAL_RXFI = 3, // the firmware reports this item last. The driver then stores the results of the calibration run
    PRE_CAL_RXFD = 4, // the firmware reports this item once for each channel group
};
// Header of a stored calibration result. The firmware's own header for the item follows, then the data of each stored
// channel group.
struct PRE_CAL_RECORD {
    le32 item;
    le32 length; // length of this field and of the data after it, in bytes
};
WIRE_SIZE(PRE_CAL_RECORD, 8);

// If PreCalGroupMask has this value, a calibration run stores the results of up to nine channel groups, else of six.
constexpr u16 PRE_CAL_ALL_GROUPS = 0x1FF;

constexpr u32 SPECTRUM_FILE_NUM = 2;
struct SPECTRUM_CAPTURE {
    kern::File *File[SPECTRUM_FILE_NUM]; // files for samples and gains; null: not open
    u8 DataCounter;                      // sample packets received in the current dump; a dump consists of 128 packets
    u8 WriteFailed;
    u8 IsWriting; // TRUE while the command thread writes a packet to the files
    u32 Status;   // result of the last complete dump; 0: all packets were written without an error
    Completion Done;
};

struct IBF_PHASES { // phases for implicit beamforming, by channel group
    u8 Group0[21];
    u8 Groups[8][30]; // channel groups 1 to 8
    // Failed: 1 for each channel group whose phases failed their last verification. AnyFailed: 1 if any verification
    // has failed since the phases were read from the EEPROM. The command that writes all phases to the EEPROM then
    // fails, unless the factory tool clears AnyFailed first.
    u8 AnyFailed, Failed[9];
};

struct Measurements {
    u8 *PreCalStoreBuffer; // PRE_CAL_RECORDs of the current calibration run. The buffer has CAL_PRECAL_SIZE bytes.
    u16 PreCalWriteOffset, PreCalGroupMask;
    u8 PreCalRxFdCount;
    SPECTRUM_CAPTURE Spectrum;
    IBF_PHASES IBfPhases;
    // Last report of the firmware about external power amplifiers. 0: the board has none. 0xFF: test mode waits for a
    // report.
    u8 EPAInfo;
};
