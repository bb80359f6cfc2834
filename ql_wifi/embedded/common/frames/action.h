// Action frames: what stations ask of each other once they are joined.
#pragma once

#include "ql_wifi/records/mac_table.h"
#include "ql_wifi/records/state_machine.h"

void ActionStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);

// Somebody's entry, and he is not about to leave.
inline bool is_peer(const MAC_TABLE_ENTRY *entry)
{
    return entry->EntryType != ENTRY_TYPE_FREE && entry->EntryType != ENTRY_CAT_MCAST && !entry->Leaving;
}
// Who sent the frame. Null: he has gone since, and his entry is free or another's.
MAC_TABLE_ENTRY *action_sender(VSMP_ADAPTER *, const MLME_QUEUE_ELEM *);

void run_fallback_timer(VSMP_ADAPTER *); // somebody suffers from 40 MHz: until its end the networks there are narrow

// --- senders. WCID 0 is everybody -----------------------------------------------------------------------------------
void SendNotifyBWActionFrame(VSMP_ADAPTER *, u8 wcid, u8 bss_idx); // the width of our channel
void SendSMPSAction(VSMP_ADAPTER *, u8 wcid, u8 mode);             // how many of our receivers are awake: MmpsMode
void SendBSS2040CoexistMgmtAction(VSMP_ADAPTER *, u8 wcid, u8 bss_idx, u8 info_request);
void SendBeaconRequest(VSMP_ADAPTER *, u8 wcid); // which access points does the station hear?
