// VHT: channel blocks of 80 and 160 MHz, and the VHT settings of interfaces.
#pragma once

#include "ql_wifi/records/adapter.h"

const char *VhtBw2Str(u8 vht_bw); // returns "20/40", "80", "160", "80+80" or "invalid"

// --- blocks of 80 and 160 MHz ---------------------------------------------------------------------------------------
struct CHANNEL_BLOCK {
    u8 first, last, centre;
};
enum : u8 { BLOCK_80 = 8, BLOCK_160 = 32 };
std::span<const CHANNEL_BLOCK> get_ch_array(u8 width); // width: BLOCK_*

// Returns the centre of the 80 or 160 MHz block that contains the channel. Returns the channel itself if there is no
// such block, or for VHT_BW_20_40M.
u8 vht_cent_ch_freq(u8 channel, u8 vht_bw);
// True: the channel is in an 80 MHz block. The block of channels 132 to 144 counts only if the region allows it.
bool vht80_channel_group(const VSMP_ADAPTER *, u8 channel);
bool vht160_channel_group(const VSMP_ADAPTER *, u8 channel); // True: the channel is in a 160 MHz block
// Returns the position of the primary channel in its block. 0: the lowest channel. 1: another channel below the centre.
// 2: another channel above the centre. 3: the highest channel.
u8 vht_prim_ch_idx(u8 centre, u8 primary, u8 width);

struct VHT_BLOCKS { // channel width and centre channels, as VHT elements contain them
    u8 Width, Centre0, Centre1;
};
// centre2: for 80+80 MHz, the centre of the second segment. Two adjacent segments are announced as 160 MHz.
VHT_BLOCKS vht_width_and_centres(u8 channel, u8 vht_bw, u8 centre2);

// --- settings -------------------------------------------------------------------------------------------------------
// updates VhtCapability and vht_cent_ch of CommonCfg; returns false if phy_mode contains no VHT
bool SetCommonVHT(VSMP_ADAPTER *, WDEV *, u8 phy_mode, u8 channel);
void vsmp_set_vht(VSMP_ADAPTER *, DESIRED_HT_PHY_INFO *);
u8 vht_bw_in_use(const WDEV *); // returns VHT_BW_*: the width that the interface uses at present

// Sends a VHT NDP Announcement to a station: a frame which announces that the station is sounded next.
void trigger_vht_ndpa(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);
