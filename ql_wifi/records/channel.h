// The channels that may be used, and the power tables behind them.
#pragma once

#include "ql_wifi/os/linux/types.h"

constexpr u32 MAX_CHANNEL_ENTRIES = 59;

constexpr u8 LAST_2G_CHANNEL = 14;
constexpr bool is_5g_channel(u32 channel) { return channel > LAST_2G_CHANNEL; } // also for a centre channel

enum : u32 { // Flags of a channel
    CHANNEL_PASSIVE_SCAN = 0x002,
    CHANNEL_NO_EXT_ABOVE = 0x010,
    CHANNEL_NO_EXT_BELOW = 0x020,
    CHANNEL_40M_CAP = 0x040,
    CHANNEL_80M_CAP = 0x080,
    CHANNEL_160M_CAP = 0x100,
};

enum : u8 { OBSS_SECONDARY = 0x1, OBSS_HT = 0x2, OBSS_LEGACY = 0x4 }; // of another BSS, that 40 MHz would disturb

struct CHANNEL_ENTRY {
    u16 NonOccupancy; // seconds that radar still keeps it closed
    u8 Channel;
    u8 bEffectedChannel; // ..._HERE
    s8 Power, Power2;    // of both chain groups
    u8 MaxTxPwr;         // dBm, as the Country element announces it
    u8 DfsReq;           // radar has to be looked for
    u8 PowerData[4];
    u32 Flags; // CHANNEL_*
};
static_assert(sizeof(CHANNEL_ENTRY) == 16);

struct CH_DESC { // neighbouring channels of a region; a list of them ends with FirstChannel 0
    u8 FirstChannel;
    u8 NumOfCh;
    u8 ChannelProp; // becomes the entries' Flags
};

struct Channels {
    CHANNEL_ENTRY TxPower[MAX_CHANNEL_ENTRIES];
    CHANNEL_ENTRY ChannelList[MAX_CHANNEL_ENTRIES]; // 2.4 GHz first
    u8 ChannelListNum;
    u8 ChannelListNum2G;                  // also the index of the first 5 GHz entry
    u8 ChannelListEnd5G;                  // index behind the last 5 GHz entry
    const CH_DESC *pChDesc2G, *pChDesc5G; // of the regions in force
    u8 CoexFallbackTo20;                  // 1: the 2.4 GHz BSSs gave up 40 MHz because of another BSS
    u32 CoexFallbackTime;                 // tick at which they did
    u8 RegulatoryClass[16];               // of a country's power rows; zeros: none
    u8 DetectOverlappingPeriodicRound;    // rounds until overlapping BSSs are looked for again
    u8 ChannelSetBusy;                    // 1: a band is changing its channel, and client links wait
};
