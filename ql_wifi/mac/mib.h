// The MAC's counters: sampled into buckets, added up, and printed. Reading clears them.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void restart_mib_counters(VSMP_ADAPTER *);    // clears the chip's counters: after a firmware start they hold any number
void Update_Mib_Bucket_500Ms(VSMP_ADAPTER *); // every fifth period of the management timer
void Update_Mib_Bucket_One_Sec(VSMP_ADAPTER *); // the sum of the last two samples
int NICUpdateRawCounters(VSMP_ADAPTER *);       // into the adapter's statistics

struct MIB_RAW { // registers that the statistics are made of, as they were read
    u32 FcsErr, FifoFull, Mdrdy, AmpduMpdus, AmpduSuccess, AggRangeLow, AggRangeHigh;
};
// Reads these registers, which clears them, and adds them to the statistics. Without "all" it skips those that no
// statistic needs now.
MIB_RAW collect_raw_mib_counters(VSMP_ADAPTER *, u32 band, bool all);
inline void NicResetRawCounters(VSMP_ADAPTER *) {}

int dump_dmac_mib_info(VSMP_ADAPTER *, const char *band); // "0", "1", or null for both

// The packet switch engine, through which every frame passes.
void dump_dmac_pse_info(VSMP_ADAPTER *);
void dump_dmac_pse_data(VSMP_ADAPTER *, u32 fid, u32 num); // frames that are linked to this one
