// Selects the channel to which the 5 GHz band switches after radar: a random one of the channels that allow the band's
// width.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct DFS_PARAMETERS;

// WrapDfsSelectChannel and DfsSelectChannel choose the new Band0Ch, Band1Ch and PrimCh. If radar has closed every
// channel, they set DfsStopWifi.
void WrapDfsSelectChannel(VSMP_ADAPTER *);
void DfsSelectChannel(VSMP_ADAPTER *, DFS_PARAMETERS *);
// If radar has closed the band's channel, selects another 5 GHz channel. If all are closed, selects the channel whose
// non-occupancy period ends first. Does nothing without "IEEE80211H=1" or during a detector test.
void leave_channel_in_non_occupancy(VSMP_ADAPTER *);
// Returns a random 5 GHz channel that allows the band's width.
// excluded_block: centre of an 80 MHz block whose channels are left out, or 0.
// no_radar: considers only channels that need no CAC, and returns 0 if none is usable.
// Without no_radar, if no channel allows the width: returns a channel that radar has not closed. If all are closed,
// sets DfsStopWifi, and returns the channel whose non-occupancy period ends first.
u8 DfsRandomSelectChannel(VSMP_ADAPTER *, DFS_PARAMETERS *, u8 no_radar, u8 excluded_block = 0);
// True: the profile excludes the channel from automatic selection.
bool is_on_channel_skip_list(const VSMP_ADAPTER *, u8 channel);
u8 max_bandwidth_on_5g(VSMP_ADAPTER *); // returns BW_*: the largest width that an interface on 5 GHz is configured for
// Both functions return the centre channel for BW_20, BW_40 or BW_80. They return 0 for any other width, for a width
// that the channel can't have, and on 2.4 GHz for BW_40 and BW_80. DfsGetCentCh also logs the result.
u8 DfsGetCentCh(VSMP_ADAPTER *, u8 channel, u8 bw);
u8 centre_channel_of(const VSMP_ADAPTER *, u8 channel, u8 bw);

// On 5 GHz, the channels of each 40 MHz pair are fixed: 36 and 40, 44 and 48, ... 149 and 153.
constexpr bool is_lower_40mhz_channel(u8 channel) { return channel & 4; }
constexpr u8 secondary_40mhz_channel(u8 channel)
{
    return u8(is_lower_40mhz_channel(channel) ? channel + 4 : channel - 4);
}
constexpr u8 centre_of_40mhz_pair(u8 channel)
{
    return u8(is_lower_40mhz_channel(channel) ? channel + 2 : channel - 2);
}
