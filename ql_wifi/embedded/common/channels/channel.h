// The channel list: builds it from the configured regions, and finds channels, widths, centre channels and frequencies.
#pragma once

#include "ql_wifi/records/channel.h"

struct VSMP_ADAPTER;
struct WDEV;

// Fills ChannelList with the channels of the configured regions, for the bands in use.
void BuildChannelList(VSMP_ADAPTER *);

// Returns null if the channel may not be used.
const CHANNEL_ENTRY *find_channel_entry(const VSMP_ADAPTER *, u8 channel);
int IsChannelInList(const VSMP_ADAPTER *, u8 channel);
bool is_dfs_channel(u8 channel);                  // true: the channel requires radar detection, in every region
u8 FirstChannel(const VSMP_ADAPTER *);            // returns 0 if the list is empty
u8 NextChannel(const VSMP_ADAPTER *, u8 channel); // returns the next channel of the list, or 0 behind the last one
u8 GetFirstChByPhyMode(const VSMP_ADAPTER *, u8 phy_mode); // returns the first channel of the mode's band, or 0
// Returns dBm, or 255 if the channel is not in the list.
u8 GetCuntryMaxTxPwr(const VSMP_ADAPTER *, const WDEV *, u8 phy_mode, u8 channel);

// --- 40 MHz ---------------------------------------------------------------------------------------------------------
// TRUE: the secondary channel on this side is in the channel list.
int ExtChCheck(const VSMP_ADAPTER *, u8 channel, u8 ext_cha);
int N_ChannelGroupCheck(const VSMP_ADAPTER *, u8 channel); // TRUE: the channel can be part of a 40 MHz channel
// Returns the side of the secondary channel, or EXT_CHA_NONE if none is possible. On 2.4 GHz this is the side ext_cha,
// or else the other side. On 5 GHz each channel has a fixed side.
u8 choose_secondary_channel_offset(const VSMP_ADAPTER *, u8 channel, u8 ext_cha);
u8 centre_of_40_mhz(u8 channel, u8 ext_cha); // ext_cha: every value except EXT_CHA_ABOVE means below
// Sets HT width and secondary channel of all interfaces with this mode and channel.
void N_ChannelCheck(VSMP_ADAPTER *, u8 phy_mode, u8 channel);
void N_SetCenCh(VSMP_ADAPTER *, u8 channel, u8 ht_bw); // sets CommonCfg.CentralChannel
void Handle_BSS_Width_Trigger_Events(VSMP_ADAPTER *, u8 channel);

// Returns the channel on which the radio sends for an interface with this channel. While beacons announce a channel
// switch, the interface already has the new channel, but the radio still uses the old one.
u8 channel_on_air(const VSMP_ADAPTER *, u8 channel);

// --- countries and frequencies --------------------------------------------------------------------------------------
u8 GetCountryRegionFromCountryCode(const VSMP_ADAPTER *); // RD_REGION_*
void VSMP_MapChannelID2KHZ(u8 channel, u32 *khz);
// freq: MHz. Returns the number of the calibration group that contains the frequency, or -1.
s32 ChannelFreqToGroup(u32 freq);
