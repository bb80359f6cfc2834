// Keeps connected client links alive, and adapts them to the beacons of their root access points.
#pragma once

#include "ql_wifi/records/apcli.h"

#include <span>

void ApCliIfMonitor(VSMP_ADAPTER *); // called every 2 s
// Sets the transmit bursts (TXOP) of a link by its traffic in Mbit/s. Called every second.
void apcli_dync_txop_alg(VSMP_ADAPTER *, WDEV *, u32 tx_mbit, u32 rx_mbit);

// --- received beacons --------------------------------------------------------------------------------------------
struct MLME_QUEUE_ELEM;
// Handles a beacon for all links. Called for each beacon while no scan runs. elements: the beacon's elements as the
// scan table stores them.
void handle_beacon_for_links(VSMP_ADAPTER *, MLME_QUEUE_ELEM *, const BCN_IE_LIST &, std::span<const u8> elements);
// Sets PeerExist of each link whose wanted network is on the link's channel, with at least the width of our band.
void ApCliCheckPeerExistence(VSMP_ADAPTER *, const BCN_IE_LIST &);
