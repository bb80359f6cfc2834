// Transmit power of a band, and its limits.
#pragma once

#include "ql_wifi/records/rates.h"

struct VSMP_ADAPTER;
struct WDEV;

// Returns the highest power limit of all rates on the band's channel, in units of 0.5 dBm.
u8 GetMaxTxPwr(const VSMP_ADAPTER *, u8 band);

constexpr u8 TX_POWER_UNLIMITED = 255;
u8 GetRegulatoryMaxTxPwr(const VSMP_ADAPTER *, u8 channel); // dBm: limit of the country's operating class
s8 VSMP_GetTxPwr(VSMP_ADAPTER *, TX_RATE_WORD, u8 channel); // dBm: power of frames at this rate
u8 tx_power_reduction_db(u32 percentage);                   // dB by which a TxPowerPercentage lowers the power
// Applies a new TxPowerPercentage to the interface's radio. False: the firmware refused the new power.
[[nodiscard]] bool apply_tx_power_by_channel_switch(VSMP_ADAPTER *, const WDEV *);
// Applies the power limit that the root access point of a client link announces. most: dBm, or TX_POWER_UNLIMITED to
// restore the configured power.
void ChangeToCellPowerLimit(VSMP_ADAPTER *, u8 band, u8 most);
