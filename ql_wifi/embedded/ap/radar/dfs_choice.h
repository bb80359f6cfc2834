// Where the 5 GHz band goes after radar: a channel at random, among those that may carry its bandwidth.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct DFS_PARAMETERS;

// Choose the new Band0Ch, Band1Ch and PrimCh. If every channel is closed, they set DfsStopWifi.
void WrapDfsSelectChannel(VSMP_ADAPTER *);
void DfsSelectChannel(VSMP_ADAPTER *, DFS_PARAMETERS *);
// If radar has closed the band's channel, sets the one that is open or opens first. Only with "IEEE80211H=1".
void leave_channel_if_in_nop(VSMP_ADAPTER *);
// One outside the 80 MHz block with this centre (0: anywhere). If no channel carries the width, the one that opens
// first, and DfsStopWifi while radar closes that one, too. Without radar there may be none: 0.
u8 DfsRandomSelectChannel(VSMP_ADAPTER *, DFS_PARAMETERS *, u8 no_radar, u8 excluded_block = 0);
bool is_on_channel_skip_list(const VSMP_ADAPTER *, u8 channel); // true: the profile excludes it from automatic choices
u8 max_bandwidth_on_5g(VSMP_ADAPTER *);                         // BW_*: as its open interfaces are set
u8 DfsGetCentCh(VSMP_ADAPTER *, u8 channel, u8 bw);             // BW_20 to BW_80; 0: it can't be that wide
u8 centre_channel_of(const VSMP_ADAPTER *, u8 channel, u8 bw);  // the same, without a log line

// The pairs of 40 MHz are fixed on 5 GHz: 36 and 40, 44 and 48, ... 149 and 153.
constexpr bool is_lower_40mhz_channel(u8 channel) { return channel & 4; }
constexpr u8 secondary_40mhz_channel(u8 channel)
{
    return u8(is_lower_40mhz_channel(channel) ? channel + 4 : channel - 4);
}
constexpr u8 centre_of_40mhz_pair(u8 channel)
{
    return u8(is_lower_40mhz_channel(channel) ? channel + 2 : channel - 2);
}
