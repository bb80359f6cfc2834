// Repeater clients: a client link registers the hosts behind this card at the root access point as further stations,
// each with its own MAC address.
#pragma once

#include "ql_wifi/records/adapter.h"

// Values of MACRepeaterOuiMode: the MAC address that a repeater client uses. With any other value, the address consists
// of the first half of the link's address and the second half of the host's address.
enum : u8 { CLIENT_ADDR_OF_HOST = 1, CLIENT_ADDR_WITH_VENDOR_OUI = 2 };

void RepeaterCtrlInit(VSMP_ADAPTER *);
void RepeaterCtrlExit(VSMP_ADAPTER *);
// Switches the repeater function on or off, in the driver and in the firmware.
Status AsicSetReptFuncEnable(VSMP_ADAPTER *, u8 enable);
void VSMPInsertRepeaterEntry(VSMP_ADAPTER *, WDEV *, const u8 *addr);
void VSMPRemoveRepeaterEntry(VSMP_ADAPTER *, u8 link, u8 cli_idx);
// Returns a repeater client, or null. by_station TRUE: the client of the host with this address. by_station FALSE: the
// client that has this address itself. take_lock FALSE: the caller has disabled bottom halves.
REPT_CLI_ENTRY *VSMPLookupRepeaterCliEntry(VSMP_ADAPTER *, u8 by_station, const u8 *addr, u8 take_lock);
// Like VSMPLookupRepeaterCliEntry(), but takes the lock itself. Returns null while the repeater function is off.
inline REPT_CLI_ENTRY *find_repeater_client(VSMP_ADAPTER *pAd, u8 by_station, const u8 *addr)
{
    return pAd->ApCfg.RepeaterEnable ? VSMPLookupRepeaterCliEntry(pAd, by_station, addr, TRUE) : nullptr;
}
// Returns the repeater client to which a received frame is addressed, or null. addr: the frame's receiver address.
// own_mac: index of this address in the chip, from the frame's descriptor. A wrong index only costs time.
REPT_CLI_ENTRY *find_repeater_client_by_omac_index(VSMP_ADAPTER *, u32 own_mac, const u8 *addr);
// Returns the repeater client whose entry for the root access point has this WCID, or null.
const REPT_CLI_ENTRY *find_repeater_client_by_wcid(const VSMP_ADAPTER *, u8 wcid);
// Called every second. Starts a scan, at most every 23 s, for each link with automatic connect that is not connected to
// its wanted network. Does nothing unless the repeater function is on, with CLIENT_ADDR_WITH_VENDOR_OUI.
void VSMPRepeaterReconnectionCheck(VSMP_ADAPTER *);
// Disconnects the repeater client of the host "station". Does nothing if the host has no client. sub_reason:
// APCLI_DISCONNECT_SUB_*
void disconnect_repeater_client(VSMP_ADAPTER *, const u8 *station, u32 sub_reason);
// Called when a station was authorized. If the station has an address that this card has derived for a repeater client,
// disconnects the client: its host is now behind another repeater, which has derived the same address.
void disconnect_repeater_client_by_fake_mac(VSMP_ADAPTER *, const u8 *station);

// --- functions for the client links ----------------------------------------------------------------------------------
enum : int { REPT_TX_CLIENT = 0, REPT_TX_DROP = 1, REPT_TX_LINK = 2 };
// Decides who sends a packet of the network stack to the root access point. If the packet's host still needs a repeater
// client, also requests this client. Returns:
// - REPT_TX_CLIENT: the host's repeater client sends the packet. Its WCID is stored in *wcid.
// - REPT_TX_LINK: the link itself sends the packet.
// - REPT_TX_DROP: the caller drops the packet, because the host's client is not connected yet.
int ReptTxPktCheckHandler(VSMP_ADAPTER *, WDEV *link, NDIS_PACKET *, u8 *wcid);
// Queues a request that frees the slot of a repeater client whose connection has ended. Does nothing if such a request
// is queued already.
void queue_repeater_client_removal(VSMP_ADAPTER *, REPT_CLI_ENTRY *);
void ReptWaitLinkDown(REPT_CLI_ENTRY *); // waits until the client is removed, at most 5 s
void RepeaterLinkMonitor(VSMP_ADAPTER *);
void CliLinkMapInit(VSMP_ADAPTER *);
void UpdateMbssCliLinkMap(VSMP_ADAPTER *, u8 bss, WDEV *link, WDEV *mbss);

// Addresses in the ignore table get no repeater client. The table contains this system's network devices except the
// bridge, which sends the system's own packets. It also contains hosts for which no client could be connected.
// refill_repeater_ignore_table() clears the table, and adds the network devices. It is called when a link joins, and
// when the repeater function is switched on while a link is connected.
void refill_repeater_ignore_table(VSMP_ADAPTER *);
void clear_repeater_ignore_table(VSMP_ADAPTER *);
void InsertIgnoreAsRepeaterEntryTable(VSMP_ADAPTER *, const u8 *addr);
void RepeaterRemoveIngoreEntry(VSMP_ADAPTER *, u8 idx, const u8 *addr);
// Returns the table entry of the host, or null.
REPT_IGNORE_ENTRY *RepeaterInvaildMacLookup(VSMP_ADAPTER *, const u8 *addr);
