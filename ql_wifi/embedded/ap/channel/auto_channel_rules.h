// The rules that pick a channel out of what was measured. They touch no card.
#pragma once

#include "ql_wifi/records/auto_channel.h"

#include <span>

struct CHANNEL_CHOICE {
    std::span<CHANNELINFO> channels; // of the band, in the order of the channel list; the rules write Dirty
    std::span<const BSSINFO> heard;
    u64 too_busy; // a bit for each channel
    u8 is_5g, random;
    u8 is_40mhz_configured;                   // as configured
    u8 is_40mhz_operating, operating_ext_cha; // as the BSS works at this moment: EXT_CHA_*
};

// Each answers 0 when nothing may be chosen.
u8 choose_channel_by_ap_count(const CHANNEL_CHOICE &);
u8 choose_channel_by_false_cca(const CHANNEL_CHOICE &);

struct BUSY_TIME_CHOICE {
    u8 channel;
    u8 second_centre; // of the upper 80 MHz; 0: there is none
};
BUSY_TIME_CHOICE choose_channel_by_busy_time(const CHANNEL_CHOICE &, bool is_split);

inline bool is_candidate(const CHANNELINFO &info) { return !info.SkipChannel && info.BwCap; } // is measured
