// Transmit power of a band, and its limits.
#pragma once

#include "ql_wifi/records/rates.h"

struct VSMP_ADAPTER;
struct WDEV;

// Returns the highest power limit of all rates on the band's channel, in units of 0.5 dBm.
u8 GetMaxTxPwr(const VSMP_ADAPTER *, u8 band);

constexpr u8 TX_POWER_UNLIMITED = 255;
// Returns the power limit for the channel in dBm. Returns TX_POWER_UNLIMITED if no limit is known: only the USA and
// Japan have limits.
u8 GetRegulatoryMaxTxPwr(const VSMP_ADAPTER *, u8 channel);
s8 VSMP_GetTxPwr(VSMP_ADAPTER *, TX_RATE_WORD, u8 channel); // returns the power of frames at this rate in dBm
u8 tx_power_reduction_db(u32 percentage); // returns by how many dB a TxPowerPercentage lowers the power
// Applies a new TxPowerPercentage to the interface's radio. False: the firmware refused the channel switch that applies
// the power.
[[nodiscard]] bool apply_tx_power_by_channel_switch(VSMP_ADAPTER *, const WDEV *);
// Adapts the band's TxPowerPercentage to the power limit that a root access point announces. The caller then applies
// the percentage with apply_tx_power_by_channel_switch(). most: dBm, or TX_POWER_UNLIMITED to restore the configured
// percentage.
void ChangeToCellPowerLimit(VSMP_ADAPTER *, u8 band, u8 most);
