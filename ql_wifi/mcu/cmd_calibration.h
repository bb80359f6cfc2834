// Commands to the firmware: calibration of the radio. The driver keeps results, and can send them back when the
// firmware starts again, so that the radio is not calibrated again.
#pragma once

#include "ql_wifi/records/cal_cache.h"

#include <span>

struct VSMP_ADAPTER;

// --- restoring of stored results --------------------------------------------------------------------------------
// Sends the results if the cache is complete, and then reports a cold boot. Returns the status of this report. Does
// nothing and returns 0 if neither the setting CalCacheApply nor dbdc_mode is on.
int rlmCalCacheApply(VSMP_ADAPTER *, const RLM_CAL_CACHE *);
// Restores the results of a factory run. image: the stored results. Returns 1 if there is no memory.
[[nodiscard]] int QlCmdPreCalReStoreProc(VSMP_ADAPTER *, std::span<const u8> image);
// Restores the trim of the power amplifiers (item 0). Returns 1 for any other item.
[[nodiscard]] int QlCmdCalReStoreFromFileProc(VSMP_ADAPTER *, u32 item);
[[nodiscard]] int QlCmdPATrimReStoreProc(VSMP_ADAPTER *);

// Each of these functions sends one result, and doesn't wait for an answer. They return 3 if the cache does not contain
// the result.
[[nodiscard]] int QlCmdSetTxLpfCal(VSMP_ADAPTER *, const RLM_CAL_CACHE *);
[[nodiscard]] int QlCmdSetTxIqCal(VSMP_ADAPTER *, const RLM_CAL_CACHE *);
[[nodiscard]] int QlCmdSetTxDcCal(VSMP_ADAPTER *, const RLM_CAL_CACHE *);
[[nodiscard]] int QlCmdSetRxFiCal(VSMP_ADAPTER *, const RLM_CAL_CACHE *);
[[nodiscard]] int QlCmdSetRxFdCal(VSMP_ADAPTER *, const RLM_CAL_CACHE *, u32 channel_group);
// Reports a cold boot: the firmware then calibrates everything that it has not received.
[[nodiscard]] int QlCmdSetRlmPorCal(VSMP_ADAPTER *);

// --- results of one channel -------------------------------------------------------------------------------------
// The channel that a calibration result is for.
struct CAL_TARGET {
    u16 Freq; // MHz
    // Centre of the channel or 80 MHz segment. Freq may belong to another channel whose stored result is used.
    u8 CentralChannel;
    u8 Bw; // BW_*
    u8 Is5G, IsSecBW80;
    u8 Online; // 1: the firmware calibrates the channel now, and no stored result is used
};
enum : u8 { CAL_FROM_CHIP = 0, CAL_TO_CHIP = 1 }; // direction of QlCmdGetRXDCOCCalResult() and QlCmdGetTXDPDCalResult()

template <u32 SIZE>
struct CAL_RESULT {
    u8 header[8]; // header that the firmware puts in front of the data
    u8 data[SIZE];
};
using DCOC_RESULT = CAL_RESULT<256>;
using DPD_RESULT = CAL_RESULT<216>;
// CAL_FROM_CHIP: calibrate the channel, and read the result. CAL_TO_CHIP: write the result into the chip, or calibrate
// the channel if CAL_TARGET::Online is 1. Both functions return 0 or an error. They do nothing and return 0 if the
// EEPROM image is neither in flash nor in a file, since there is then no store for these results.
[[nodiscard]] int QlCmdGetRXDCOCCalResult(VSMP_ADAPTER *, u8 direction, CAL_TARGET, DCOC_RESULT *);
[[nodiscard]] int QlCmdGetTXDPDCalResult(VSMP_ADAPTER *, u8 direction, CAL_TARGET, DPD_RESULT *);

// --- calibration runs and modes ---------------------------------------------------------------------------------
// Starts a factory calibration run. items: bit map of the kinds of results, 31 for all. groups: bit n is set for
// channel group n. The results come as events.
[[nodiscard]] int QlCmdGetPreCalResult(VSMP_ADAPTER *, u8 items, u16 groups);
[[nodiscard]] int QlCmdThermalReCalMode(VSMP_ADAPTER *, u8 mode);
[[nodiscard]] int QlCmdRDCE(VSMP_ADAPTER *, u8 type, u8 value1, u8 value2); // logs whether the RDCE check passed

struct THERMO_CFG {
    u8 Enable, SourceMode, RFDiffTemp;
    u8 Value3, Value4;
    s8 Value5, Value6;
};
[[nodiscard]] int QlCmdThermoCal(VSMP_ADAPTER *, const THERMO_CFG &);
