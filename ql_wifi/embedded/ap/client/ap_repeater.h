// Repeater clients: for each host behind this card, the client link joins the root access point once more, as a station
// with a MAC address of its own.
#pragma once

#include "ql_wifi/records/adapter.h"

enum : u8 {
    CLIENT_ADDR_OF_HOST = 1,
    CLIENT_ADDR_WITH_VENDOR_OUI = 2
}; // MACRepeaterOuiMode. With any other value, the address begins with the link's first three bytes

void RepeaterCtrlInit(VSMP_ADAPTER *);
void RepeaterCtrlExit(VSMP_ADAPTER *);
void VSMPInsertRepeaterEntry(VSMP_ADAPTER *, WDEV *, const u8 *addr);
void VSMPRemoveRepeaterEntry(VSMP_ADAPTER *, u8 link, u8 cli_idx);
// Returns a repeater client, or null. by_station TRUE: the client of the host with this address. by_station FALSE: the
// client that has this address itself. take_lock FALSE: the caller has disabled bottom halves.
REPT_CLI_ENTRY *VSMPLookupRepeaterCliEntry(VSMP_ADAPTER *, u8 by_station, const u8 *addr, u8 take_lock);
// Calls VSMPLookupRepeaterCliEntry with the lock. Returns null while the repeater function is off.
inline REPT_CLI_ENTRY *find_repeater_client(VSMP_ADAPTER *pAd, u8 by_station, const u8 *addr)
{
    return pAd->ApCfg.RepeaterEnable ? VSMPLookupRepeaterCliEntry(pAd, by_station, addr, TRUE) : nullptr;
}
// Returns the repeater client to which a received frame is addressed, or null. own_mac: the index of the chip's own MAC
// address that matched, from the frame's descriptor. It saves a search. addr: the frame's receiver address.
REPT_CLI_ENTRY *find_repeater_client_by_omac_index(VSMP_ADAPTER *, u32 own_mac, const u8 *addr);
// Returns the repeater client whose entry for the root access point has this WCID, or null.
const REPT_CLI_ENTRY *find_repeater_client_by_wcid(const VSMP_ADAPTER *, u8 wcid);
// Called every second. With automatic connect, a link that has lost its network scans for it, at most every 23 s. This
// works only with CLIENT_ADDR_WITH_VENDOR_OUI.
void VSMPRepeaterReconnectionCheck(VSMP_ADAPTER *);
// Disconnects the repeater client of the host "station". Does nothing if the host has no client. sub_reason:
// APCLI_DISCONNECT_SUB_*
void disconnect_repeater_client(VSMP_ADAPTER *, const u8 *station, u32 sub_reason);
// Disconnects the repeater clients of a station that has left this card, on all cards: a bridge had sent the station's
// packets over their links, too. If the station has joined another card itself, that card keeps its client.
void disconnect_repeater_clients_of_station(VSMP_ADAPTER *, const u8 *station);
// Disconnects our repeater client that has the address of a new station. The station is the repeater client of another
// repeater, which forms addresses as we do: the host is now behind that repeater.
void disconnect_repeater_client_by_fake_mac(VSMP_ADAPTER *, const u8 *station);

// --- functions for the client links ----------------------------------------------------------------------------------
enum : int { REPT_TX_CLIENT = 0, REPT_TX_DROP = 1, REPT_TX_LINK = 2 };
// Decides who sends a packet of the network stack to the root access point. REPT_TX_CLIENT: the repeater client of the
// packet's host; its WCID is stored in *wcid. REPT_TX_LINK: the link itself. REPT_TX_DROP: the packet is dropped,
// because the host's client is not connected yet.
int ReptTxPktCheckHandler(VSMP_ADAPTER *, WDEV *link, NDIS_PACKET *, u8 *wcid);
// Queues a request that frees the slot of a repeater client whose connection has ended. Does nothing if such a request
// is queued already.
void queue_repeater_client_removal(VSMP_ADAPTER *, REPT_CLI_ENTRY *);
void ReptWaitLinkDown(REPT_CLI_ENTRY *); // waits until the client is removed, at most 5 s
void RepeaterLinkMonitor(VSMP_ADAPTER *);
void CliLinkMapInit(VSMP_ADAPTER *);
void UpdateMbssCliLinkMap(VSMP_ADAPTER *, u8 bss, WDEV *link, WDEV *mbss);

// The ignore table contains the hosts that get no repeater client. These are the addresses of this system's own network
// devices, and hosts whose client the root access point has refused. The bridge's address is not in the table: the
// bridge sends the system's own packets, and gets a client.
void refill_repeater_ignore_table(VSMP_ADAPTER *); // called when a link joins; clears the table first
void clear_repeater_ignore_table(VSMP_ADAPTER *);
void InsertIgnoreAsRepeaterEntryTable(VSMP_ADAPTER *, const u8 *addr);
void RepeaterRemoveIngoreEntry(VSMP_ADAPTER *, u8 idx, const u8 *addr);
// Returns the table entry of the host, or null.
REPT_IGNORE_ENTRY *RepeaterInvaildMacLookup(VSMP_ADAPTER *, const u8 *addr);
