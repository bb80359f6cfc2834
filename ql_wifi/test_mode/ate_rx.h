// Reception in a test: frames are counted and measured, and go no further.
#pragma once

#include "ql_wifi/records/ate.h"

struct RX_BLK;
struct VSMP_ADAPTER;

[[nodiscard]] int QL_ATEStartRx(VSMP_ADAPTER *, u8 band);
[[nodiscard]] int QL_ATEStopRx(VSMP_ADAPTER *, u8 band);
int QL_ATERxDoneHandle(VSMP_ADAPTER *, RX_BLK *); // a frame that came
int QL_ATESampleRssi(VSMP_ADAPTER *, RX_BLK *);

// What it learns of the receiver: a reported RX vector (RXV_ENTRY), or the MAC's counters; or it forgets all.
enum : u32 { ATE_RX_STAT_VECTOR = 0, ATE_RX_STAT_RESET = 2, ATE_RX_STAT_MAC = 3 };
struct ATE_MAC_STATISTIC {
    u32 reserved0[24];
    u32 RxMacCount;
};
u32 QL_ATEUpdateRxStatistic(VSMP_ADAPTER *, u32 request, const void *record);
