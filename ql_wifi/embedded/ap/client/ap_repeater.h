// Repeater clients: for each host behind this card, the link joins the root access point once more, as a station with
// an address of its own.
#pragma once

#include "ql_wifi/records/adapter.h"

enum : u8 {
    CLIENT_ADDR_OF_HOST = 1,
    CLIENT_ADDR_WITH_VENDOR_OUI = 2
}; // MACRepeaterOuiMode. Others: the address begins like the link's

void RepeaterCtrlInit(VSMP_ADAPTER *);
void RepeaterCtrlExit(VSMP_ADAPTER *);
void VSMPInsertRepeaterEntry(VSMP_ADAPTER *, WDEV *, const u8 *addr);
void VSMPRemoveRepeaterEntry(VSMP_ADAPTER *, u8 link, u8 cli_idx);
// by_station TRUE: the client of the host with this address; FALSE: the client that uses it itself. Null: none.
REPT_CLI_ENTRY *VSMPLookupRepeaterCliEntry(VSMP_ADAPTER *, u8 by_station, const u8 *addr, u8 take_lock);
// Does the same with the lock, and returns null while the repeater function is off.
inline REPT_CLI_ENTRY *find_repeater_client(VSMP_ADAPTER *pAd, u8 by_station, const u8 *addr)
{
    return pAd->ApCfg.RepeaterEnable ? VSMPLookupRepeaterCliEntry(pAd, by_station, addr, TRUE) : nullptr;
}
// The client that a received frame is for. own_mac, from the frame's descriptor, is the client's slot in the chip and
// saves a search; addr is the address that the frame was sent to.
REPT_CLI_ENTRY *find_repeater_client_by_omac_index(VSMP_ADAPTER *, u32 own_mac, const u8 *addr);
// The client that has this station entry of the root access point. Null: none.
const REPT_CLI_ENTRY *find_repeater_client_by_wcid(const VSMP_ADAPTER *, u8 wcid);
// Once a second. With automatic connect, a link that has lost its network scans for it.
void VSMPRepeaterReconnectionCheck(VSMP_ADAPTER *);
// Ends the repeater client of a host that has left. Does nothing if there is none. sub_reason: APCLI_DISCONNECT_SUB_*
void disconnect_repeater_client(VSMP_ADAPTER *, const u8 *station, u32 sub_reason);
// Ends the clients of a station that has left this card, on all cards: a bridge had sent its packets over their links,
// too. A card that the station has joined itself keeps its client.
void disconnect_repeater_clients_of_station(VSMP_ADAPTER *, const u8 *station);
// A new station has the address of one of our repeater clients. It is the client of another repeater, which forms
// addresses as we do: the host is behind that one now, and our client ends.
void disconnect_repeater_client_by_fake_mac(VSMP_ADAPTER *, const u8 *station);

// --- for the links ---------------------------------------------------------------------------------------------------
enum : int { REPT_TX_CLIENT = 0, REPT_TX_DROP = 1, REPT_TX_LINK = 2 };
// Who sends a packet of the stack to the root access point. REPT_TX_CLIENT: the repeater client of its host, whose
// entry is put into *wcid. REPT_TX_LINK: the link itself. REPT_TX_DROP: the client is still connecting, and the packet
// is dropped.
int ReptTxPktCheckHandler(VSMP_ADAPTER *, WDEV *link, NDIS_PACKET *, u8 *wcid);
// Gives back the slot of a client whose connection has ended. The request is queued, and only once.
void queue_repeater_client_removal(VSMP_ADAPTER *, REPT_CLI_ENTRY *);
void ReptWaitLinkDown(REPT_CLI_ENTRY *); // until it is removed, at most 5 s
void RepeaterLinkMonitor(VSMP_ADAPTER *);
void CliLinkMapInit(VSMP_ADAPTER *);
void UpdateMbssCliLinkMap(VSMP_ADAPTER *, u8 bss, WDEV *link, WDEV *mbss);

// The ignore table: hosts that get no repeater client. It holds the addresses of our own devices, except the bridge's,
// which speaks for the card, and of hosts whose client the root access point has refused.
void refill_repeater_ignore_table(VSMP_ADAPTER *); // at each join of a link. It empties the table first
void clear_repeater_ignore_table(VSMP_ADAPTER *);
void InsertIgnoreAsRepeaterEntryTable(VSMP_ADAPTER *, const u8 *addr);
void RepeaterRemoveIngoreEntry(VSMP_ADAPTER *, u8 idx, const u8 *addr);
REPT_IGNORE_ENTRY *RepeaterInvaildMacLookup(VSMP_ADAPTER *, const u8 *addr); // null: the host is not in the table
