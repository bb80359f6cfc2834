// Reads the chip's MIB counters, adds them to the driver's statistics, and prints them. Reading clears most of the
// counters.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// Clears the chip's counters that the statistics use. They have arbitrary values after a firmware start.
void restart_mib_counters(VSMP_ADAPTER *);
void Update_Mib_Bucket_500Ms(VSMP_ADAPTER *);   // runs every 500 ms, and reads a new sample if MibBucket.Enabled is 1
void Update_Mib_Bucket_One_Sec(VSMP_ADAPTER *); // runs every second, and adds up the last two samples
// Returns the number of beacons that the band has sent, as a running total. To count the beacons of a period, the
// caller subtracts the total that it got at the start. Callers must not read the chip's counter themselves: each read
// clears it.
u32 update_sent_beacon_total(VSMP_ADAPTER *, u32 band);
void NICUpdateRawCounters(VSMP_ADAPTER *); // adds the chip's counters to the adapter's statistics

struct MIB_RAW { // registers from which the statistics are calculated, as they were read
    u32 FcsErr, FifoFull, Mdrdy, AmpduMpdus, AmpduSuccess, AggRangeLow, AggRangeHigh;
};
// Reads the registers of MIB_RAW, which clears them, and adds them to the statistics. If "all" is false, reads only the
// registers that a statistic needs now.
MIB_RAW collect_raw_mib_counters(VSMP_ADAPTER *, u32 band, bool all);
inline void NicResetRawCounters(VSMP_ADAPTER *) {}

void dump_dmac_mib_info(VSMP_ADAPTER *, const char *band); // band: "0", "1", or null for both
bool Show_MibBucket_Proc(VSMP_ADAPTER *, char *);          // prints the counters of the last second for each band

// Prints the state of the packet switch engine (PSE), through which every frame passes.
void dump_dmac_pse_info(VSMP_ADAPTER *);
// Prints the descriptors of up to "num" linked frames in the packet switch engine, beginning with frame "fid".
void dump_dmac_pse_data(VSMP_ADAPTER *, u32 fid, u32 num);
