// Stations that request WPS. Each BSS has a list of stations that have requested WPS from it (WscPeerList). The card
// has a list of stations whose push button was pressed (WscPBCStations). Also decides which station may begin a WPS
// exchange.
#pragma once

#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/os/linux/pci.h"
#include "ql_wifi/records/adapter.h"

// --- which station may begin a WPS exchange ---
bool is_wps_exchange_running(const WSC_CTRL &); // True: a WPS exchange with the peer EntryAddr is running
// True: our last M1 went to an external registrar, which may configure this access point.
bool is_enrollee_of_external_registrar(const WSC_CTRL &);
// True: no WPS exchange with another peer is running, so this station may begin one, or associate to begin one.
bool may_begin_wps_exchange(const WSC_CTRL &, const u8 *addr);

// --- stations that have requested WPS from a BSS (WscPeerList). These functions lock the list themselves ---
void WscInsertPeerEntryByMAC(VSMP_ADAPTER *, WSC_PEER_LIST *, const u8 *mac); // adds the station, or renews its time
void WscDelListEntryByMAC(VSMP_ADAPTER *, WSC_PEER_LIST *, const u8 *mac);
void WscClearPeerList(VSMP_ADAPTER *, WSC_PEER_LIST *);
void WscMaintainPeerList(VSMP_ADAPTER *, WSC_CTRL *); // removes stations whose last request is older than 30 s
bool WscApShowPeerList(VSMP_ADAPTER *, char *);

// Adds a station whose push button was pressed to WscPBCStations, or renews its time.
void WscPBC_DPID_FromSTA(VSMP_ADAPTER *, const u8 *mac);
// True: a station has requested WPS by push button in the last two minutes.
bool has_pbc_station(VSMP_ADAPTER *);
// Sets WscPBCOverlap if two or more stations have requested WPS by push button in the last two minutes. Otherwise
// clears it.
void WscPBCSessionOverlapCheck(VSMP_ADAPTER *);

template <class Action>
void for_each_wsc_bss(Action action) // calls "action" for the BSSs of all cards
{
    for_each_card([&](VSMP_ADAPTER *card) {
        for (MBSS_ENTRY &bss : card->ApCfg.MBSSID)
            action(card, &bss.WscControl);
    });
}
