// The power that the radio sends with, and the most that it may.
#pragma once

#include "ql_wifi/records/rates.h"

struct VSMP_ADAPTER;
struct WDEV;

u8 GetMaxTxPwr(const VSMP_ADAPTER *, u8 band); // half dBm: the highest limit of its channel, over all rates

constexpr u8 TX_POWER_UNLIMITED = 255;
u8 GetRegulatoryMaxTxPwr(const VSMP_ADAPTER *, u8 channel); // dBm, by the country's operating classes
s8 VSMP_GetTxPwr(VSMP_ADAPTER *, TX_RATE_WORD, u8 channel); // dBm, of frames at this rate
u8 tx_power_reduction_db(u32 percentage);                   // dB that a band's TxPowerPercentage takes off
// A new percentage reaches the radio of the interface. False: it was refused.
[[nodiscard]] bool apply_tx_power_by_channel_switch(VSMP_ADAPTER *, const WDEV *);
// Follows the power limit of a client link's root access point, in dBm. TX_POWER_UNLIMITED: back to the configured
// power.
void ChangeToCellPowerLimit(VSMP_ADAPTER *, u8 band, u8 most);
