// VHT: channel blocks and the settings of the interfaces.
#pragma once

#include "ql_wifi/records/adapter.h"

const char *VhtBw2Str(u8 vht_bw); // "80" and so on

// --- blocks of 80 and 160 MHz ---------------------------------------------------------------------------------------
struct CHANNEL_BLOCK {
    u8 first, last, centre;
};
enum : u8 { BLOCK_80 = 8, BLOCK_160 = 32 };
std::span<const CHANNEL_BLOCK> get_ch_array(u8 width); // BLOCK_*

u8 vht_cent_ch_freq(u8 channel, u8 vht_bw);                 // centre of the block that holds the channel
int vht80_channel_group(const VSMP_ADAPTER *, u8 channel);  // TRUE: a block holds it, and the region allows that
int vht160_channel_group(const VSMP_ADAPTER *, u8 channel); // the same
u8 vht_prim_ch_idx(u8 centre, u8 primary, u8 width);        // place of the primary channel within its block, 0 to 3

struct VHT_BLOCKS { // as elements name them
    u8 Width, Centre0, Centre1;
};
VHT_BLOCKS vht_width_and_centres(u8 channel, u8 vht_bw,
                                 u8 centre2); // centre2: of the second 80 MHz. Side by side they are 160

// --- settings -------------------------------------------------------------------------------------------------------
int SetCommonVHT(VSMP_ADAPTER *, WDEV *, u8 phy_mode, u8 channel); // FALSE: not a VHT mode
void vsmp_set_vht(VSMP_ADAPTER *, DESIRED_HT_PHY_INFO *);
u8 vht_bw_in_use(const WDEV *); // VHT_BW_*: what the interface runs at this moment

void trigger_vht_ndpa(VSMP_ADAPTER *, MAC_TABLE_ENTRY *); // announces to a station that it is sounded next
