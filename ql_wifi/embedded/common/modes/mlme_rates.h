// Legacy rates (CCK and OFDM), and the transmit settings that follow from an interface's rate lists and configuration.
#pragma once

#include "ql_wifi/records/rates.h"

struct VSMP_ADAPTER;
struct WDEV;
struct DESIRED_TX_SETTING;
struct MAC_TABLE_ENTRY;

// --- rate indexes: 0 to 3 for CCK, 4 to 11 for OFDM ------------------------------------------------------------------
constexpr u8 RATE_IDX_NUM = 12, RATE_IDX_11M = 3, RATE_IDX_6M = 4, RATE_IDX_24M = 8;
inline constexpr u8 RateIdTo500Kbps[RATE_IDX_NUM] = {2, 4, 11, 22, 12, 18, 24, 36, 48, 72, 96, 108};
inline constexpr u8 RateIdToMbps[RATE_IDX_NUM] = {1, 2, 5, 11, 6, 9, 12, 18, 24, 36, 48, 54};
inline constexpr u8 OfdmRateToRxwiMCS[RATE_IDX_NUM] = {0, 0, 0, 0, 0, 1, 2, 3, 4, 5, 6, 7};
u8 legacy_rate_index(TX_RATE_WORD); // returns RATE_IDX_NUM for an HT or VHT rate
// rate: units of 500 kbit/s, with or without the basic rate bit. Returns RATE_IDX_11M for an unknown rate.
u8 index_of_supported_rate(u8 rate);

// Removes unknown rates and, for the mode WMODE_B, also OFDM rates.
void VSMPCheckRates(VSMP_ADAPTER *, u8 *rates, u8 *count, u8 phy_mode);

// --- transmit settings of an interface -------------------------------------------------------------------------------
void UpdateBasicRateBitmap(VSMP_ADAPTER *, WDEV *); // marks the basic rates in the interface's rate lists
// apidx: index of a BSS, or APCLI_IDX_BASE + index of a client link.
void MlmeUpdateTxRates(VSMP_ADAPTER *, u8 is_link_up, u8 apidx);
void MlmeUpdateTxRatesWdev(VSMP_ADAPTER *, u8 is_link_up, WDEV *);
void MlmeUpdateHtTxRates(VSMP_ADAPTER *, u8 apidx);
void MlmeSetTxPreamble(VSMP_ADAPTER *, u8 use_short);

// Returns the configured MCS and transmit mode of a BSS or a client link.
const DESIRED_TX_SETTING &desired_tx_setting(const VSMP_ADAPTER *, const WDEV *);

// --- a fixed mode for all stations of an interface -------------------------------------------------------------------
u8 VSMPStaFixedTxMode(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *); // returns FIXED_TXMODE_*, or 0 if no mode is fixed
void VSMPUpdateLegacyTxSetting(u8 fixed_tx_mode, MAC_TABLE_ENTRY *);
