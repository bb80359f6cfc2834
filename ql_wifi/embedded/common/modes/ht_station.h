// What a station and its BSS can do together: the transmit setting that it may get at most, and its CapFlags.
#pragma once

#include "ql_wifi/records/adapter.h"

// HT first, in this order. The supported channels are pairs: first channel, how many; none where it did not say.
void ht_mode_adjust(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, std::span<const u8> supported_channels, const HT_CAPABILITY *,
                    const DESIRED_HT_PHY *own);
u8 get_ht_max_mcs(const VSMP_ADAPTER *, const u8 *own_set, const u8 *peer_set); // 0: none in common
void set_ht_fixed_mcs(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, u8 wanted, u8 most);
void set_sta_ht_cap(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const HT_CAPABILITY *);

// What the network's MCS setting comes to for a station; null: for the network alone. Of HT the MCS tells the streams
// as well. MCS_AUTO stays.
struct MCS_AND_STREAMS {
    u8 mcs, streams;
};
MCS_AND_STREAMS usable_fixed_mcs(const VSMP_ADAPTER *, const WDEV *, const MAC_TABLE_ENTRY *);
// Called last, when HTPhyMode holds the best that both can do. Applies the rate that is fixed by the interface's
// configuration. Without one the firmware chooses the rates.
void apply_fixed_or_auto_rate(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);

// Then VHT, in this order, for stations that have it.
void vht_mode_adjust(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const VHT_CAPABILITY *, const VHT_OPERATION *or_null);
void dot11_vht_mcs_to_internal_mcs(VSMP_ADAPTER *, const WDEV *, const VHT_CAPABILITY *, TX_RATE_WORD *);
void set_vht_cap(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const VHT_CAPABILITY *);
