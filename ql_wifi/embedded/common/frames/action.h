// Sends action frames and handles received ones: channel width, power save, 20/40 MHz coexistence and block-ack
// sessions.
#pragma once

#include "ql_wifi/records/mac_table.h"
#include "ql_wifi/records/state_machine.h"

void ActionStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);

// True: the entry belongs to a peer that is not about to leave.
inline bool is_active_peer(const MAC_TABLE_ENTRY *entry)
{
    return entry->EntryType != ENTRY_TYPE_FREE && entry->EntryType != ENTRY_CAT_MCAST && !entry->Leaving;
}
// Returns the station table entry of the frame's sender. Null: the sender has no entry, is about to leave, or has left
// since the frame was received.
MAC_TABLE_ENTRY *find_action_sender(VSMP_ADAPTER *, const MLME_QUEUE_ELEM *);

// Stores the channel width and the number of streams that a peer can receive. mode: the Operating Mode field of 802.11,
// whose bit "Rx NSS Type" must be 0.
void store_operating_mode(MAC_TABLE_ENTRY *, u8 mode);

// Starts or extends the timer after which the BSSs on 2.4 GHz may use 40 MHz again. Called when a station or a
// neighbouring network does not tolerate 40 MHz.
void start_40mhz_restore_timer(VSMP_ADAPTER *);

// --- send functions. If a function has a bss_idx, wcid 0 stands for all stations of the BSS -------------------------
void SendNotifyBWActionFrame(VSMP_ADAPTER *, u8 wcid, u8 bss_idx); // announces the channel width of the BSS
// Announces our mode of spatial multiplexing power save: how many of our receivers are awake. mode: see
// MAC_TABLE_ENTRY::MmpsMode.
void SendSMPSAction(VSMP_ADAPTER *, u8 wcid, u8 mode);
void SendBSS2040CoexistMgmtAction(VSMP_ADAPTER *, u8 wcid, u8 bss_idx, u8 info_request);
void SendBeaconRequest(VSMP_ADAPTER *, u8 wcid); // requests a list of the access points that the station receives
