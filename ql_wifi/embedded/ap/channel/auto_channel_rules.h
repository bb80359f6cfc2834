// Rules of the automatic channel selection: they select a channel from the results of a scan. They don't access the
// card, so tests can call them with any results.
#pragma once

#include "ql_wifi/records/auto_channel.h"

#include <span>

struct CHANNEL_CHOICE {
    // Channels of the band, in the order of the channel list. The rules change only their field Dirty.
    std::span<CHANNELINFO> channels;
    std::span<const BSSINFO> heard;
    u64 too_busy; // bit n: channels[n] is too busy to be selected
    u8 is_5g, random;
    u8 is_40mhz_configured; // 1: the BSS is configured for 40 MHz
    // Current width of the BSS, and side of its secondary channel (EXT_CHA_*).
    u8 is_40mhz_operating, operating_ext_cha;
};

// Both return the selected channel. If no channel meets the rules, they return a random one. 0: "channels" is empty.
u8 choose_channel_by_ap_count(const CHANNEL_CHOICE &);
u8 choose_channel_by_false_cca(const CHANNEL_CHOICE &);

struct BUSY_TIME_CHOICE {
    u8 channel;
    u8 second_centre; // centre of the second 80 MHz segment, for 80+80 MHz; 0: no such segment
};
BUSY_TIME_CHOICE choose_channel_by_busy_time(const CHANNEL_CHOICE &, bool is_split);

// True: the channel can be used with the configured width. This has to be checked for measured channels, too, because
// the scan in ap_scan.cpp measures every channel.
inline bool is_candidate(const CHANNELINFO &info) { return !info.SkipChannel && info.BwCap; }
