// Commands to the firmware: calibration of the radio. The driver keeps calibration results. It can send them back when
// the firmware starts again, so that the radio is not calibrated again.
#pragma once

#include "ql_wifi/records/cal_cache.h"

#include <span>

struct VSMP_ADAPTER;

// --- restoring of stored results --------------------------------------------------------------------------------
// Sends all results of the cache if the cache is complete. Then reports a cold boot to the firmware. Does nothing if
// the setting CalCacheApply and dbdc_mode are both off.
void rlmCalCacheApply(VSMP_ADAPTER *, const RLM_CAL_CACHE *);
// Sends the results of the factory calibration to the firmware. image: the stored results. Fails only if there is no
// memory, not if the firmware refuses a command.
Status QlCmdPreCalReStoreProc(VSMP_ADAPTER *, std::span<const u8> image);
// Restores the trim of the power amplifiers if `item` is 0. Fails for any other item.
Status QlCmdCalReStoreFromFileProc(VSMP_ADAPTER *, u32 item);
Status QlCmdPATrimReStoreProc(VSMP_ADAPTER *);

// Each of the next five functions sends one result of the cache, and doesn't wait for an answer. They do nothing if the
// cache does not contain the result, or if there is no memory. The firmware then calibrates again.
void QlCmdSetTxLpfCal(VSMP_ADAPTER *, const RLM_CAL_CACHE *);
void QlCmdSetTxIqCal(VSMP_ADAPTER *, const RLM_CAL_CACHE *);
void QlCmdSetTxDcCal(VSMP_ADAPTER *, const RLM_CAL_CACHE *);
void QlCmdSetRxFiCal(VSMP_ADAPTER *, const RLM_CAL_CACHE *);
void QlCmdSetRxFdCal(VSMP_ADAPTER *, const RLM_CAL_CACHE *, u32 channel_group);
// Reports a cold boot to the firmware, which then calibrates everything for which it has received no result.
void QlCmdSetRlmPorCal(VSMP_ADAPTER *);

// --- results of one channel -------------------------------------------------------------------------------------
// The channel of a calibration result. When the result is read from the chip, only Freq, Bw and Is5G are set.
struct CAL_TARGET {
    u16 Freq; // MHz; may be the frequency of a neighbouring channel, whose stored result is then used
    // centre of the channel, or of one 80 MHz segment of a wider channel
    u8 CentralChannel;
    u8 Bw; // BW_*
    u8 Is5G, IsSecBW80;
    u8 Online; // 1: the firmware calibrates the channel now, since no result is stored
};
// Direction in which QlCmdGetRXDCOCCalResult() and QlCmdGetTXDPDCalResult() transfer a result.
enum : u8 { CAL_FROM_CHIP = 0, CAL_TO_CHIP = 1 };

template <u32 SIZE>
struct CAL_RESULT {
    u8 header[8]; // header that the firmware puts in front of the data
    u8 data[SIZE];
};
using DCOC_RESULT = CAL_RESULT<256>;
using DPD_RESULT = CAL_RESULT<216>;
// Transfer the calibration result of one channel. With CAL_FROM_CHIP, the firmware calibrates the channel, and the
// driver reads the result. With CAL_TO_CHIP, the firmware writes the driver's result into the chip, or calibrates the
// channel if CAL_TARGET::Online is 1. If the EEPROM image is neither in flash nor in a file, there is no store for the
// results: both functions then do nothing and return STATUS_OK.
Status QlCmdGetRXDCOCCalResult(VSMP_ADAPTER *, u8 direction, CAL_TARGET, DCOC_RESULT *);
Status QlCmdGetTXDPDCalResult(VSMP_ADAPTER *, u8 direction, CAL_TARGET, DPD_RESULT *);

// --- calibration runs and modes ---------------------------------------------------------------------------------
// Starts a factory calibration run. items: a bit for each kind of result; 31 selects all kinds. groups: bit n selects
// channel group n. The results come as events.
Status QlCmdGetPreCalResult(VSMP_ADAPTER *, u8 items, u16 groups);
Status QlCmdThermalReCalMode(VSMP_ADAPTER *, u8 mode);
// Runs a check that the firmware calls RDCE, and logs whether it has passed.
Status QlCmdRDCE(VSMP_ADAPTER *, u8 type, u8 value1, u8 value2);

struct THERMO_CFG {
    u8 Enable, SourceMode, RFDiffTemp;
    u8 Value3, Value4;
    s8 Value5, Value6;
};
Status QlCmdThermoCal(VSMP_ADAPTER *, const THERMO_CFG &);
