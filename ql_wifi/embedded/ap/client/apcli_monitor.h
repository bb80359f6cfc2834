// A connected link is kept alive, and follows its root access point.
#pragma once

#include "ql_wifi/records/apcli.h"

#include <span>

void ApCliIfMonitor(VSMP_ADAPTER *); // every other second
void disconnect_from_root_ap(VSMP_ADAPTER *, const APCLI_ENTRY &,
                             u32 reason); // ends the link and its clients. It joins anew
void apcli_dync_txop_alg(VSMP_ADAPTER *, WDEV *, u32 tx_mbit, u32 rx_mbit); // bursts for a busy link, once a second

// --- what beacons bring ------------------------------------------------------------------------------------------
struct MLME_QUEUE_ELEM;
// Each beacon while no survey runs, parsed, with the elements that the table of networks keeps.
void handle_beacon_for_links(VSMP_ADAPTER *, MLME_QUEUE_ELEM *, const BCN_IE_LIST &, std::span<const u8> elements);
void ApCliCheckPeerExistence(VSMP_ADAPTER *, const BCN_IE_LIST &); // a link's wanted network is on its channel
