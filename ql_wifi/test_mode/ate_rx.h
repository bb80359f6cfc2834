// Reception in a test: the driver counts and measures each frame, then drops it.
#pragma once

#include "ql_wifi/records/ate.h"

struct RX_BLK;
struct VSMP_ADAPTER;

Status QL_ATEStartRx(VSMP_ADAPTER *, u8 band);
Status QL_ATEStopRx(VSMP_ADAPTER *, u8 band);
void QL_ATERxDoneHandle(VSMP_ADAPTER *, RX_BLK *); // counts and measures a received frame
void QL_ATESampleRssi(VSMP_ADAPTER *, RX_BLK *);

// Values of "request" in QL_ATEUpdateRxStatistic(), which also determine the type of "record":
// - ATE_RX_STAT_VECTOR: updates the statistics from an RXV_ENTRY, which contains the RX vector of a frame
// - ATE_RX_STAT_RESET: clears the statistics; needs no record
// - ATE_RX_STAT_MAC: stores the frame counter of an ATE_MAC_STATISTIC
enum : u32 { ATE_RX_STAT_VECTOR = 0, ATE_RX_STAT_RESET = 2, ATE_RX_STAT_MAC = 3 };
struct ATE_MAC_STATISTIC {
    u32 reserved0[24];
    u32 RxMacCount;
};
u32 QL_ATEUpdateRxStatistic(VSMP_ADAPTER *, u32 request, const void *record);
