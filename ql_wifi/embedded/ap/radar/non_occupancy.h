// Channels on which radar was heard: closed for half an hour.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct DFS_PARAMETERS;

int CheckNonOccupancyChannel(VSMP_ADAPTER *, u8 channel); // FALSE: it is closed
// True: a radio on "primary" with this width (BW_*) also sends on "channel". For 80+80 MHz this looks at one segment.
bool is_within_bandwidth(u8 primary, u8 bw, u8 channel);
bool is_block_in_non_occupancy(const VSMP_ADAPTER *, u8 channel,
                               u8 bw);     // any part of what it would use with this width (BW_*)
u16 CheckLargestNOP(const VSMP_ADAPTER *); // seconds of the one that was closed last

void WrapDfsSetNonOccupancy(VSMP_ADAPTER *); // closes the operating block, where a detector has reported
void DfsSetNonOccupancy(VSMP_ADAPTER *, const DFS_PARAMETERS *);
void start_non_occupancy(VSMP_ADAPTER *, u8 primary, u8 bw); // all that this width reaches

// Around a change of the channel list: each channel keeps the time that is left. It stands still while the list lacks
// the channel, or the card is closed.
void DfsSaveNonOccupancy(VSMP_ADAPTER *);
void DfsRecoverNonOccupancy(VSMP_ADAPTER *);
