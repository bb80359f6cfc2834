// VHT: channel blocks of 80 and 160 MHz, and the VHT settings of interfaces.
#pragma once

#include "ql_wifi/records/adapter.h"

const char *VhtBw2Str(u8 vht_bw); // returns "20/40", "80", "160" or "80+80"

// --- blocks of 80 and 160 MHz ---------------------------------------------------------------------------------------
struct CHANNEL_BLOCK {
    u8 first, last, centre;
};
enum : u8 { BLOCK_80 = 8, BLOCK_160 = 32 };
std::span<const CHANNEL_BLOCK> get_ch_array(u8 width); // width: BLOCK_*

// Returns the centre of the block that contains the channel, or the channel itself.
u8 vht_cent_ch_freq(u8 channel, u8 vht_bw);
// TRUE: the channel is in an 80 MHz block that the region allows.
int vht80_channel_group(const VSMP_ADAPTER *, u8 channel);
int vht160_channel_group(const VSMP_ADAPTER *, u8 channel); // TRUE: the channel is in a 160 MHz block
u8 vht_prim_ch_idx(u8 centre, u8 primary, u8 width); // returns the position of the primary channel in its block, 0 to 3

struct VHT_BLOCKS { // channel width and centre channels, as VHT elements contain them
    u8 Width, Centre0, Centre1;
};
// centre2: for 80+80 MHz, the centre of the second segment. Two adjacent segments are announced as 160 MHz.
VHT_BLOCKS vht_width_and_centres(u8 channel, u8 vht_bw, u8 centre2);

// --- settings -------------------------------------------------------------------------------------------------------
int SetCommonVHT(VSMP_ADAPTER *, WDEV *, u8 phy_mode, u8 channel); // returns FALSE if phy_mode contains no VHT
void vsmp_set_vht(VSMP_ADAPTER *, DESIRED_HT_PHY_INFO *);
u8 vht_bw_in_use(const WDEV *); // returns VHT_BW_*: the width that the interface uses at present

// Sends a VHT NDP Announcement, which announces to the station that it is sounded next.
void trigger_vht_ndpa(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);
