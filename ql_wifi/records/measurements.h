// What the firmware measures and the driver keeps: a calibration run, captured samples, phases.
#pragma once

#include "ql_wifi/os/linux/types.h"

namespace kern {
struct File;
}

enum : u32 { // item
    PRE_CAL_TXLPF = 0,
    PRE_CAL_TXIQ = 1,
    PRE_CAL_TXDC = 2,
    PRE_CAL_RXFI = 3, // the last one of a run
    PRE_CAL_RXFD = 4, // one for each channel group
};
struct PRE_CAL_RECORD { // of a stored run: behind it the item's header, then the channel groups that are there
    le32 item;
    le32 length; // what follows the first word
};
WIRE_SIZE(PRE_CAL_RECORD, 8);

constexpr u16 PRE_CAL_ALL_GROUPS = 0x1FF; // PreCalGroupMask: nine channel groups, else six

constexpr u32 SPECTRUM_FILE_NUM = 2;
struct SPECTRUM_CAPTURE {
    kern::File *File[SPECTRUM_FILE_NUM]; // samples, gains; null: closed
    u8 DataCounter;                      // packets written
    u8 WriteFailed;
    u32 Status; // 1 until all packets are written
    Completion Done;
};

struct IBF_PHASES { // of implicit beamforming, by channel group
    u8 Group0[21];
    u8 Groups[8][30];        // 1 to 8
    u8 AnyFailed, Failed[9]; // verifications since the last reload
};

struct Measurements {
    u8 *PreCalStoreBuffer; // records of the run so far; CAL_PRECAL_SIZE bytes
    u16 PreCalWriteOffset, PreCalGroupMask;
    u8 PreCalRxFdCount;
    SPECTRUM_CAPTURE Spectrum;
    IBF_PHASES IBfPhases;
    u8 EPAInfo; // whether there are external power amplifiers
};
