// Legacy rates, and what an interface's lists of them and its settings make of its transmit settings.
#pragma once

#include "ql_wifi/records/rates.h"

struct VSMP_ADAPTER;
struct WDEV;
struct DESIRED_TX_SETTING;
struct MAC_TABLE_ENTRY;

// --- rate indexes: four of CCK, then eight of OFDM -------------------------------------------------------------------
constexpr u8 RATE_IDX_NUM = 12, RATE_IDX_11M = 3, RATE_IDX_6M = 4, RATE_IDX_24M = 8;
inline constexpr u8 RateIdTo500Kbps[RATE_IDX_NUM] = {2, 4, 11, 22, 12, 18, 24, 36, 48, 72, 96, 108};
inline constexpr u8 RateIdToMbps[RATE_IDX_NUM] = {1, 2, 5, 11, 6, 9, 12, 18, 24, 36, 48, 54};
inline constexpr u8 OfdmRateToRxwiMCS[RATE_IDX_NUM] = {0, 0, 0, 0, 0, 1, 2, 3, 4, 5, 6, 7};
u8 legacy_rate_index(TX_RATE_WORD); // RATE_IDX_NUM: faster than all of them
u8 index_of_supported_rate(
    u8 rate); // units of 500 kbit/s, with or without the basic bit; RATE_IDX_11M for what is no rate

void VSMPCheckRates(VSMP_ADAPTER *, u8 *rates, u8 *count, u8 phy_mode); // keeps those that the mode has

// --- an interface's settings -----------------------------------------------------------------------------------------
void UpdateBasicRateBitmap(VSMP_ADAPTER *, WDEV *);              // marks the basic ones in its lists
void MlmeUpdateTxRates(VSMP_ADAPTER *, u8 is_link_up, u8 apidx); // a BSS, or a link from APCLI_IDX_BASE on
void MlmeUpdateTxRatesWdev(VSMP_ADAPTER *, u8 is_link_up, WDEV *);
void MlmeUpdateHtTxRates(VSMP_ADAPTER *, u8 apidx);
void MlmeSetTxPreamble(VSMP_ADAPTER *, u8 use_short);

const DESIRED_TX_SETTING &desired_tx_setting(const VSMP_ADAPTER *, const WDEV *); // of a BSS or a link

// --- a mode that holds for all stations of an interface --------------------------------------------------------------
u8 VSMPStaFixedTxMode(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *); // FIXED_TXMODE_*; 0: none
void VSMPUpdateLegacyTxSetting(u8 fixed_tx_mode, MAC_TABLE_ENTRY *);
