// The channel list, and what it allows.
#pragma once

#include "ql_wifi/records/channel.h"

struct VSMP_ADAPTER;
struct WDEV;

void BuildChannelList(VSMP_ADAPTER *); // from the regions, for the bands that run

const CHANNEL_ENTRY *find_channel_entry(const VSMP_ADAPTER *, u8 channel); // null: it may not be used
int IsChannelInList(const VSMP_ADAPTER *, u8 channel);
bool is_dfs_channel(u8 channel);                                                   // whatever the region
u8 FirstChannel(const VSMP_ADAPTER *);                                             // 0: the list is empty
u8 NextChannel(const VSMP_ADAPTER *, u8 channel);                                  // 0: there is none
u8 GetFirstChByPhyMode(const VSMP_ADAPTER *, u8 phy_mode);                         // of its band
u8 GetCuntryMaxTxPwr(const VSMP_ADAPTER *, const WDEV *, u8 phy_mode, u8 channel); // dBm; 255: not in the list

// --- 40 MHz ---------------------------------------------------------------------------------------------------------
int ExtChCheck(const VSMP_ADAPTER *, u8 channel, u8 ext_cha); // TRUE: the other half may be used
int N_ChannelGroupCheck(const VSMP_ADAPTER *, u8 channel);    // TRUE: it can be one half
u8 choose_secondary_channel_offset(const VSMP_ADAPTER *, u8 channel,
                                   u8 ext_cha);               // the side wished for, or the other one; EXT_CHA_NONE
u8 centre_of_40_mhz(u8 channel, u8 ext_cha);                  // each ext_cha but EXT_CHA_ABOVE counts as below
void N_ChannelCheck(VSMP_ADAPTER *, u8 phy_mode, u8 channel); // settles bandwidth and extension channel
void N_SetCenCh(VSMP_ADAPTER *, u8 channel, u8 ht_bw);        // CommonCfg.CentralChannel
void Handle_BSS_Width_Trigger_Events(VSMP_ADAPTER *, u8 channel);

// While beacons announce a move, the interface has the new channel already, and frames speak of the old one.
u8 channel_on_air(const VSMP_ADAPTER *, u8 channel);

// --- countries and frequencies --------------------------------------------------------------------------------------
u8 GetCountryRegionFromCountryCode(const VSMP_ADAPTER *); // RD_REGION_*
void VSMP_MapChannelID2KHZ(u8 channel, u32 *khz);
s32 ChannelFreqToGroup(u32 freq); // MHz to the group that is calibrated together, -1: none
