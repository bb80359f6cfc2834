// Action frames: what stations ask of each other once they are joined.
#pragma once

#include "ql_wifi/records/mac_table.h"
#include "ql_wifi/records/state_machine.h"

void ActionStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);

// True: the entry belongs to a peer that is not about to leave.
inline bool is_active_peer(const MAC_TABLE_ENTRY *entry)
{
    return entry->EntryType != ENTRY_TYPE_FREE && entry->EntryType != ENTRY_CAT_MCAST && !entry->Leaving;
}
// The entry of the frame's sender. Null: the sender has left since, and the entry is free or another peer's.
MAC_TABLE_ENTRY *find_action_sender(VSMP_ADAPTER *, const MLME_QUEUE_ELEM *);

// Notes the channel width and the number of streams that a peer can receive. "mode" is the Operating Mode field of
// 802.11, with the bit "Rx NSS Type" clear.
void store_operating_mode(MAC_TABLE_ENTRY *, u8 mode);

// 40 MHz disturbs another network: until the timer ends the 2.4 GHz networks use 20 MHz.
void start_20mhz_fallback_timer(VSMP_ADAPTER *);

// --- senders. WCID 0: all stations ----------------------------------------------------------------------------------
void SendNotifyBWActionFrame(VSMP_ADAPTER *, u8 wcid, u8 bss_idx); // the width of our channel
void SendSMPSAction(VSMP_ADAPTER *, u8 wcid, u8 mode);             // MmpsMode: how many of our receivers are awake
void SendBSS2040CoexistMgmtAction(VSMP_ADAPTER *, u8 wcid, u8 bss_idx, u8 info_request);
void SendBeaconRequest(VSMP_ADAPTER *, u8 wcid); // which access points does the station hear?
