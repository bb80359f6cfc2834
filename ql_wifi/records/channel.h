// The channels that the configured regions allow, with their limits, their radar state and their use by neighbouring
// BSSs.
#pragma once

#include "ql_wifi/os/linux/types.h"

constexpr u32 MAX_CHANNEL_ENTRIES = 59;

constexpr u8 LAST_2G_CHANNEL = 14;
// True: the channel is on 5 GHz. It may be a 20 MHz channel or the centre channel of a wider one.
constexpr bool is_5g_channel(u32 channel) { return channel > LAST_2G_CHANNEL; }

enum : u32 { // bits of CHANNEL_ENTRY::Flags
    CHANNEL_PASSIVE_SCAN = 0x002,
    CHANNEL_NO_EXT_ABOVE = 0x010,
    CHANNEL_NO_EXT_BELOW = 0x020,
    CHANNEL_40M_CAP = 0x040,
    CHANNEL_80M_CAP = 0x080,
    CHANNEL_160M_CAP = 0x100,
};

// Bits of CHANNEL_ENTRY::bEffectedChannel: how neighbouring BSSs use the channel. OBSS_SECONDARY: as secondary channel
// of a 40 MHz BSS. OBSS_HT: as primary channel of an HT BSS. OBSS_LEGACY: as channel of a BSS without HT.
enum : u8 { OBSS_SECONDARY = 0x1, OBSS_HT = 0x2, OBSS_LEGACY = 0x4 };

struct CHANNEL_ENTRY {
    u16 NonOccupancy; // seconds that are left of the non-occupancy period after radar; 0: no such period
    u8 Channel;
    u8 bEffectedChannel; // OBSS_*, from the latest scan for overlapping BSSs
    s8 Power, Power2;    // transmit power for two groups of antenna chains; always 0
    u8 MaxTxPwr;         // highest allowed transmit power, dBm; the Country element announces this value
    u8 DfsReq;           // 1: the channel requires radar detection
    u8 PowerData[4];
    u32 Flags; // CHANNEL_*
};
static_assert(sizeof(CHANNEL_ENTRY) == 16);

// A group of channels of a region. The channel numbers are consecutive on 2.4 GHz, and four apart on 5 GHz. A list of
// groups ends with FirstChannel 0.
struct CH_DESC {
    u8 FirstChannel;
    u8 NumOfCh;
    u8 ChannelProp; // CHANNEL_*, copied to the Flags of each channel
};

struct Channels {
    CHANNEL_ENTRY TxPower[MAX_CHANNEL_ENTRIES];
    CHANNEL_ENTRY ChannelList[MAX_CHANNEL_ENTRIES]; // 2.4 GHz channels first
    u8 ChannelListNum;
    u8 ChannelListNum2G;                  // number of 2.4 GHz channels, and so the index of the first 5 GHz channel
    u8 ChannelListEnd5G;                  // index behind the last 5 GHz channel, or 0 without 5 GHz channels
    const CH_DESC *pChDesc2G, *pChDesc5G; // groups of channels that the configured regions allow
    u8 CoexFallbackTo20; // 1: the 2.4 GHz BSSs use 20 MHz instead of 40 MHz because of another BSS or a station
    // Tick at which Handle_BSS_Width_Trigger_Events last selected 20 MHz. Nothing reads this field.
    u32 CoexFallbackTime;
    // Indexes of the rows in USARegulatoryInfo or JapanRegulatoryInfo that limit the transmit power. The driver never
    // sets them. They stay 0, which means no limit.
    u8 RegulatoryClass[16];
    u8 DetectOverlappingPeriodicRound; // set to 31 by Handle_BSS_Width_Trigger_Events. Nothing reads this field
    u8 ChannelSetBusy;                 // 1: vsmp_set_channel is switching a band to another channel
};
