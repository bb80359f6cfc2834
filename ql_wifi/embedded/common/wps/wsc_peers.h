// Stations that want to be set up: those that ask, and those with a pushed button.
#pragma once

#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/os/linux/pci.h"
#include "ql_wifi/records/adapter.h"

// --- whose turn it is (EntryAddr) ---
bool is_wps_exchange_running(const WSC_CTRL &);                // a station has begun, and its exchange goes on
bool may_begin_wps_exchange(const WSC_CTRL &, const u8 *addr); // to begin an exchange, or to join for one
// Notes the one station that the daemon's registrar waits for. For 30 s no other station gets a turn, unless it has
// begun already, or the owner begins a run.
void reserve_wps_for_station(WSC_CTRL &, const u8 *addr);

// --- stations that ask, as the command "WscPeerList" shows them. These functions lock the list themselves ---
void WscInsertPeerEntryByMAC(VSMP_ADAPTER *, WSC_PEER_LIST *, const u8 *mac); // or renews its time
void WscDelListEntryByMAC(VSMP_ADAPTER *, WSC_PEER_LIST *, const u8 *mac);
void WscClearPeerList(VSMP_ADAPTER *, WSC_PEER_LIST *);
void WscMaintainPeerList(VSMP_ADAPTER *, WSC_CTRL *); // removes those that were silent for 30 s
int WscApShowPeerList(VSMP_ADAPTER *, char *);

bool is_uuid_set(const u8 *uuid); // false: all zeros
// Notes a station whose button was pushed. A device may search under another address than it joins with: the UUID tells
// that it is the same one. Null or zeros: unknown.
void WscPBC_DPID_FromSTA(VSMP_ADAPTER *, const u8 *mac, const u8 *uuid = nullptr);
bool has_other_pbc_station(VSMP_ADAPTER *, const u8 *mac); // in the last two minutes
void WscPBCSessionOverlapCheck(VSMP_ADAPTER *);            // sets WscPBCOverlap

// --- all BSSs of all cards: the owner pushes one button, or types a PIN once, for all of them ---
template <class Action>
void for_each_wsc_bss(Action action)
{
    for_each_card([&](VSMP_ADAPTER *card) {
        for (MBSS_ENTRY &bss : card->ApCfg.MBSSID)
            action(card, &bss.WscControl);
    });
}
template <class Action>
void for_each_pbc_window(Action action)
{
    for_each_wsc_bss([&](VSMP_ADAPTER *card, WSC_CTRL *wsc) {
        if (is_pbc_window_open(*wsc))
            action(card, wsc);
    });
}
