// Proxy stations: each client behind the repeater is one to the upstream access point.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct REPT_CLI_ENTRY;
struct REPT_IGNORE_ENTRY;
struct VSMP_ADAPTER;
struct WDEV;

void RepeaterCtrlInit(VSMP_ADAPTER *);
void RepeaterCtrlExit(VSMP_ADAPTER *);
void VSMPInsertRepeaterEntry(VSMP_ADAPTER *, WDEV *, const u8 *addr);
void VSMPRemoveRepeaterEntry(VSMP_ADAPTER *, u8 link, u8 cli_idx);
// By its own address, or by that of the station behind it. Null: none.
REPT_CLI_ENTRY *VSMPLookupRepeaterCliEntry(VSMP_ADAPTER *, u8 by_station, const u8 *addr, u8 take_lock);
// The same for a received frame, whose descriptor names the own-MAC that took it.
REPT_CLI_ENTRY *client_of_own_mac(VSMP_ADAPTER *, u32 own_mac, const u8 *addr);
const REPT_CLI_ENTRY *client_with_entry(const VSMP_ADAPTER *, u8 wcid); // its entry is the root access point's
void VSMPRepeaterReconnectionCheck(VSMP_ADAPTER *);                     // once a second
// The station left, sub_reason is an APCLI_DISCONNECT_SUB_*. Nothing without a client.
void end_proxy_client(VSMP_ADAPTER *, const u8 *station, u32 sub_reason);
void end_clients_of_station(VSMP_ADAPTER *, const u8 *station); // of every card: the bridge had joined them
// Another repeater calls its clients as we do: one of ours that a new station is called like has its host there now.
void end_namesake(VSMP_ADAPTER *, const u8 *station);

// --- for the links ---------------------------------------------------------------------------------------------------
enum : int { REPT_TX_PROXY = 0, REPT_TX_DROP = 1, REPT_TX_LINK = 2 };
// Whose a packet from the stack is. REPT_TX_PROXY: *wcid is set; REPT_TX_LINK: the link sends it itself.
int ReptTxPktCheckHandler(VSMP_ADAPTER *, WDEV *link, NDIS_PACKET *, u8 *wcid);
void remove_proxy_client(VSMP_ADAPTER *, REPT_CLI_ENTRY *); // its connection has ended. Queued, and only once
void ReptWaitLinkDown(REPT_CLI_ENTRY *);                    // until it is removed, at most 5 s
void RepeaterLinkMonitor(VSMP_ADAPTER *);
void CliLinkMapInit(VSMP_ADAPTER *);
void UpdateMbssCliLinkMap(VSMP_ADAPTER *, u8 bss, WDEV *link, WDEV *mbss);

// The ignore table: hosts that get no repeater client. It holds the addresses of our own devices, except the bridge's,
// which speaks for the card, and of hosts whose client the root access point has refused.
void note_own_devices(VSMP_ADAPTER *); // at each join of a link. It empties the table first
void empty_ignore_table(VSMP_ADAPTER *);
void InsertIgnoreAsRepeaterEntryTable(VSMP_ADAPTER *, const u8 *addr);
void RepeaterRemoveIngoreEntry(VSMP_ADAPTER *, u8 idx, const u8 *addr);
REPT_IGNORE_ENTRY *RepeaterInvaildMacLookup(VSMP_ADAPTER *, const u8 *addr); // null: it may have one
