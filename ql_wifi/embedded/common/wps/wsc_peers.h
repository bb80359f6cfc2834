// Stations that want to be set up: those that ask, and those with a pushed button.
#pragma once

#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/os/linux/pci.h"
#include "ql_wifi/records/adapter.h"

bool is_nobody(const u8 *addr); // zeros

// --- whose turn it is: EntryAddr's ---
bool is_serving(const WSC_CTRL &);                    // a station has begun, and its exchange goes on
bool may_take_turn(const WSC_CTRL &, const u8 *addr); // by EAPOL-Start, or to join for it
// A registrar on the network waits for this one. Nobody else gets a turn for 30 s, unless he has begun.
void await_station(WSC_CTRL &, const u8 *addr);

// --- who asks, as "WscPeerList" shows it. The list is locked inside ---
void WscInsertPeerEntryByMAC(VSMP_ADAPTER *, WSC_PEER_LIST *, const u8 *mac); // or renews its time
void WscDelListEntryByMAC(VSMP_ADAPTER *, WSC_PEER_LIST *, const u8 *mac);
void WscClearPeerList(VSMP_ADAPTER *, WSC_PEER_LIST *);
void WscMaintainPeerList(VSMP_ADAPTER *, WSC_CTRL *); // who was silent for 30 s goes
int WscApShowPeerList(VSMP_ADAPTER *, char *);

// Its button was pushed. Devices look around under other addresses than they join with: the UUID tells that it is the
// same one. Null or zeros: unknown.
bool has_uuid(const u8 *uuid);
void WscPBC_DPID_FromSTA(VSMP_ADAPTER *, const u8 *mac, const u8 *uuid = nullptr);
bool others_pushed(VSMP_ADAPTER *, const u8 *mac);
void WscPBCSessionOverlapCheck(VSMP_ADAPTER *); // sets WscPBCOverlap

// --- the house: its owner pushes one button, or types a PIN once, for the BSSs of all bands and cards ---
template <class Action>
void each_setup(Action action)
{
    each_card([&](VSMP_ADAPTER *card) {
        for (MBSS_ENTRY &bss : card->ApCfg.MBSSID)
            action(card, &bss.WscControl);
    });
}
template <class Action>
void each_run_by_button(Action action)
{
    each_setup([&](VSMP_ADAPTER *card, WSC_CTRL *wsc) {
        if (runs_by_button(*wsc))
            action(card, wsc);
    });
}
