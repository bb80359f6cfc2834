// Finds what a station and its BSS both support: the station's highest transmit setting (MaxHTPhyMode) and its
// CapFlags.
#pragma once

#include "ql_wifi/records/adapter.h"

// For a station with HT, call the next four functions in this order; set_ht_fixed_mcs only if an MCS is configured.
// supported_channels: pairs of a first channel and a number of channels, from the association request. Empty if the
// station has not sent them.
void ht_mode_adjust(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, std::span<const u8> supported_channels, const HT_CAPABILITY *,
                    const DESIRED_HT_PHY *own);
// Returns the highest MCS that both sets contain, or 0 if they have no MCS in common.
u8 get_ht_max_mcs(const VSMP_ADAPTER *, const u8 *own_set, const u8 *peer_set);
void set_ht_fixed_mcs(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, u8 wanted, u8 most);
void set_sta_ht_cap(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const HT_CAPABILITY *);

// Result of usable_fixed_mcs: the interface's configured MCS and its number of streams, limited to what the station
// supports. If the station is null, only the interface sets limits. If no MCS is configured, mcs is MCS_AUTO.
struct MCS_AND_STREAMS {
    u8 mcs, streams;
};
MCS_AND_STREAMS usable_fixed_mcs(const VSMP_ADAPTER *, const WDEV *, const MAC_TABLE_ENTRY *);
// Applies the fixed rate from the interface's configuration. Without a fixed rate, the firmware selects the rates. Call
// this function last, when HTPhyMode contains the highest setting that the station and the interface both support.
void apply_fixed_or_auto_rate(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);

// For a station with VHT, call these functions after those for HT, in this order.
void vht_mode_adjust(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const VHT_CAPABILITY *, const VHT_OPERATION *or_null);
void dot11_vht_mcs_to_internal_mcs(VSMP_ADAPTER *, const WDEV *, const VHT_CAPABILITY *, TX_RATE_WORD *);
void set_vht_cap(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const VHT_CAPABILITY *);
