// The channel list: builds it from the configured regions, and finds channels, widths, centre channels and frequencies.
#pragma once

#include "ql_wifi/records/channel.h"

struct VSMP_ADAPTER;
struct WDEV;

// Fills ChannelList with the channels of the configured regions, for the bands in use.
void BuildChannelList(VSMP_ADAPTER *);

// Returns the channel's entry in ChannelList, or null if the channel is not in the list.
const CHANNEL_ENTRY *find_channel_entry(const VSMP_ADAPTER *, u8 channel);
bool IsChannelInList(const VSMP_ADAPTER *, u8 channel);
bool is_dfs_channel(u8 channel);       // True: channels 52 to 64 and 100 to 144, which require radar detection
u8 FirstChannel(const VSMP_ADAPTER *); // returns 0 if the list is empty
// Returns the next channel of the list, or 0 if "channel" is the last one or not in the list. During a scan for
// overlapping BSSs, 5 GHz channels are left out.
u8 NextChannel(const VSMP_ADAPTER *, u8 channel);
u8 GetFirstChByPhyMode(const VSMP_ADAPTER *, u8 phy_mode); // returns the first channel of the mode's band, or 0
// Returns the channel's maximum transmit power in dBm, or 255 if the channel is not in the list.
u8 GetCuntryMaxTxPwr(const VSMP_ADAPTER *, const WDEV *, u8 phy_mode, u8 channel);

// --- 40 MHz ---------------------------------------------------------------------------------------------------------
// True: the channel list contains the secondary channel on the side ext_cha.
bool ExtChCheck(const VSMP_ADAPTER *, u8 channel, u8 ext_cha);
bool N_ChannelGroupCheck(const VSMP_ADAPTER *, u8 channel); // True: the channel can be part of a 40 MHz channel
// Returns the side of the secondary channel, or EXT_CHA_NONE if no secondary channel is possible. On 2.4 GHz, the
// function prefers the side ext_cha to the opposite side. On 5 GHz, each channel has a fixed side.
u8 choose_secondary_channel_offset(const VSMP_ADAPTER *, u8 channel, u8 ext_cha);
u8 centre_of_40_mhz(u8 channel, u8 ext_cha); // ext_cha: every value except EXT_CHA_ABOVE means below
// Sets the HT width and the secondary channel of all interfaces with this mode and channel. Does nothing for a mode
// without HT.
void N_ChannelCheck(VSMP_ADAPTER *, u8 phy_mode, u8 channel);
void N_SetCenCh(VSMP_ADAPTER *, u8 channel, u8 ht_bw); // sets CommonCfg.CentralChannel
void Handle_BSS_Width_Trigger_Events(VSMP_ADAPTER *, u8 channel);

// Returns the channel that the radio uses at present. channel: the channel of an interface. While beacons announce a
// channel switch, the interface already has its next channel, but the radio is still on the old one.
u8 channel_on_air(const VSMP_ADAPTER *, u8 channel);

// --- countries and frequencies --------------------------------------------------------------------------------------
u8 GetCountryRegionFromCountryCode(const VSMP_ADAPTER *); // returns RD_REGION_*
void VSMP_MapChannelID2KHZ(u8 channel, u32 *khz);
