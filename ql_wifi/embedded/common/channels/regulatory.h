// Operating classes: how some frames name a channel together with its width.
#pragma once

#include "ql_wifi/records/netdev.h"
#include "ql_wifi/records/wdev.h"

#include <span>

u8 get_regulatory_class(VSMP_ADAPTER *, u8 channel, u8 phy_mode, const WDEV *); // 0: none fits
int get_class_by_channel(std::span<const u8> channels, u8 channel);             // up to the first 0

struct REGULATORY_INFO { // what a class of a country may send with; the row's place is its class
    u8 MaxTxPwr;         // dBm
    u8 ChannelSet[16];   // up to the first 0
};
extern const std::span<const REGULATORY_INFO> USARegulatoryInfo, JapanRegulatoryInfo;
