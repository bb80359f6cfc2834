// Operating classes: numbers in 802.11 frames that stand for a set of channels and their width.
#pragma once

#include "ql_wifi/records/netdev.h"
#include "ql_wifi/records/wdev.h"

#include <span>

// Returns the first operating class that has the channel and at least the interface's width, or 0 if there is none.
u8 get_regulatory_class(VSMP_ADAPTER *, u8 channel, u8 phy_mode, const WDEV *);
// True: the list "channels" contains the channel. A 0 ends the list.
bool get_class_by_channel(std::span<const u8> channels, u8 channel);

struct REGULATORY_INFO { // power limit of an operating class. The index of a row is the number of the class
    u8 MaxTxPwr;         // dBm
    u8 ChannelSet[16];   // a 0 ends the list
};
extern const std::span<const REGULATORY_INFO> USARegulatoryInfo, JapanRegulatoryInfo;
