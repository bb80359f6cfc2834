// Commands to the firmware: calibration. Its results are kept, and given back when it starts again, so that it need not
// calibrate anew.
#pragma once

#include "ql_wifi/records/cal_cache.h"

#include <span>

struct VSMP_ADAPTER;

// --- given back -------------------------------------------------------------------------------------------------
int rlmCalCacheApply(VSMP_ADAPTER *, const RLM_CAL_CACHE *); // 0 also when it is not wanted
[[nodiscard]] int QlCmdPreCalReStoreProc(VSMP_ADAPTER *,
                                         std::span<const u8> image);     // a stored factory run: 1 without memory
[[nodiscard]] int QlCmdCalReStoreFromFileProc(VSMP_ADAPTER *, u32 item); // 0: the amplifiers' trim. 1: another item
[[nodiscard]] int QlCmdPATrimReStoreProc(VSMP_ADAPTER *);

// One item. The sender does not wait. 3: the cache does not hold it.
[[nodiscard]] int QlCmdSetTxLpfCal(VSMP_ADAPTER *, const RLM_CAL_CACHE *);
[[nodiscard]] int QlCmdSetTxIqCal(VSMP_ADAPTER *, const RLM_CAL_CACHE *);
[[nodiscard]] int QlCmdSetTxDcCal(VSMP_ADAPTER *, const RLM_CAL_CACHE *);
[[nodiscard]] int QlCmdSetRxFiCal(VSMP_ADAPTER *, const RLM_CAL_CACHE *);
[[nodiscard]] int QlCmdSetRxFdCal(VSMP_ADAPTER *, const RLM_CAL_CACHE *, u32 channel_group);
[[nodiscard]] int QlCmdSetRlmPorCal(VSMP_ADAPTER *); // what is still missing, the firmware finds out itself

// --- one channel ------------------------------------------------------------------------------------------------
struct CAL_TARGET {    // what a calibration result is for
    u16 Freq;          // MHz
    u8 CentralChannel; // as asked for
    u8 Bw;             // BW_*
    u8 Is5G, IsSecBW80;
    u8 Online; // 1: the firmware calibrates, no result is restored
};
enum : u8 { CAL_FROM_CHIP = 0, CAL_TO_CHIP = 1 }; // direction

template <u32 SIZE>
struct CAL_RESULT {
    u8 header[8]; // as the firmware answers it
    u8 data[SIZE];
};
using DCOC_RESULT = CAL_RESULT<256>;
using DPD_RESULT = CAL_RESULT<216>;
// 0 also when the image's store holds no such results: the record then stays as it was. 1: it could not be had.
[[nodiscard]] int QlCmdGetRXDCOCCalResult(VSMP_ADAPTER *, u8 direction, CAL_TARGET, DCOC_RESULT *);
[[nodiscard]] int QlCmdGetTXDPDCalResult(VSMP_ADAPTER *, u8 direction, CAL_TARGET, DPD_RESULT *);

// --- runs and modes ---------------------------------------------------------------------------------------------
[[nodiscard]] int QlCmdGetPreCalResult(VSMP_ADAPTER *, u8 items,
                                       u16 groups); // a factory run: bit maps. Its results come as events
[[nodiscard]] int QlCmdThermalReCalMode(VSMP_ADAPTER *, u8 mode);
[[nodiscard]] int QlCmdRDCE(VSMP_ADAPTER *, u8 type, u8 value1, u8 value2); // prints whether the check passed

struct THERMO_CFG {
    u8 Enable, SourceMode, RFDiffTemp;
    u8 Value3, Value4;
    s8 Value5, Value6;
};
[[nodiscard]] int QlCmdThermoCal(VSMP_ADAPTER *, const THERMO_CFG &);
