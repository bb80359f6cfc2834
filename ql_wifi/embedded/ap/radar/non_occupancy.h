// Non-occupancy periods: a channel on which radar was detected may not be used for half an hour.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct DFS_PARAMETERS;

bool CheckNonOccupancyChannel(VSMP_ADAPTER *, u8 channel); // returns false during the channel's non-occupancy period
// True: a radio on "primary" with this width (BW_*) also sends on "channel". For 80+80 MHz, only the segment of
// "primary" is considered.
bool is_within_bandwidth(u8 primary, u8 bw, u8 channel);
// True: radar has closed a channel that "channel" would use with this width (BW_*).
bool is_block_in_non_occupancy(const VSMP_ADAPTER *, u8 channel, u8 bw);
u16 CheckLargestNOP(const VSMP_ADAPTER *); // returns the longest remaining non-occupancy period, in seconds

void WrapDfsSetNonOccupancy(VSMP_ADAPTER *); // Closes the band's channels for which a detector has reported radar.
void DfsSetNonOccupancy(VSMP_ADAPTER *, const DFS_PARAMETERS *);
// Closes all channels that a radio on "primary" uses with this width.
void start_non_occupancy(VSMP_ADAPTER *, u8 primary, u8 bw);

// Called before and after the channel list changes, so that each channel keeps the rest of its non-occupancy period.
// The period doesn't count down while the list lacks the channel, or while the card is closed.
void DfsSaveNonOccupancy(VSMP_ADAPTER *);
void DfsRecoverNonOccupancy(VSMP_ADAPTER *);
