// Adds, finds and deletes peers in the station table (MAC_TABLE_ENTRY). A second table (TR_ENTRY) has the same WCIDs.
// The second table contains the packets that wait for a station or group, and the state of the station's port.
#pragma once

#include "ql_wifi/records/adapter.h"

// --- look-ups. They return null if there is no entry -----------------------------------------------------------------
MAC_TABLE_ENTRY *MacTableLookup(VSMP_ADAPTER *, const u8 *addr);
// Finds only peers of the interface. If the interface is null, finds peers of all interfaces.
MAC_TABLE_ENTRY *MacTableLookup2(VSMP_ADAPTER *, const u8 *addr, WDEV *);
inline WDEV *get_default_wdev(VSMP_ADAPTER *pAd) { return &pAd->ApCfg.MBSSID[0].wdev; }

// --- peers: stations of a BSS, and the root access points of client links and repeater clients -----------------------
// Adds a peer, and waits until the chip has stored its address. May only be called by threads. Returns null if the peer
// is refused or was deleted meanwhile. Also returns null if the table is full, or if the peer's old entry is still in
// use: a later attempt may then succeed. cli_idx: index of the repeater client that the entry is for.
MAC_TABLE_ENTRY *MacTableInsertEntry(VSMP_ADAPTER *, const u8 *addr, WDEV *, u32 type, u8 cli_idx = CLI_IDX_NONE);
// Deletes a peer. May be called by threads and in softirqs. If the WCID now belongs to a peer with another address,
// that peer is not deleted. False: the WCID is out of range.
bool MacTableDeleteEntry(VSMP_ADAPTER *, u32 wcid, const u8 *addr);
void MacTableChangeAddress(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const u8 *addr); // changes the address of a peer
void MacTableReset(VSMP_ADAPTER *); // disconnects the stations, and deletes all peers
void MacTableResetWdev(VSMP_ADAPTER *, WDEV *);

// Sets the peer's share of airtime if airtime fairness or bandwidth control is on.
void MacTableSetAirtimeShare(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *);
// Sets the transmit rates (HTPhyMode, MaxHTPhyMode and MinHTPhyMode) to the peer's highest legacy rate.
void MacTableSetEntryPhyCfg(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);
void MacTableSetEntryVnCap(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const VENDOR_CAP *);
// Ends the work-around for peers with four antennas (Is4x4Peer) if no such peer is left.
void restore_rx_registers_if_no_4x4_peer(VSMP_ADAPTER *);

// --- TR_ENTRY table --------------------------------------------------------------------------------------------------
void TRTableInsertEntry(VSMP_ADAPTER *, u8 wcid, MAC_TABLE_ENTRY *);
void TRTableResetEntry(VSMP_ADAPTER *, u8 wcid); // frees the entry and the frames that wait in it
// Clears the sequence numbers of the peer's last frames. Called when a peer gets an entry, and each time a station
// associates.
void reset_duplicate_detection(TR_ENTRY *);
void TRTableEntryDump(VSMP_ADAPTER *, u32 idx, const char *caller, u32 line);
// These two functions set up the entries with which an interface sends its group frames.
void TRTableInsertMcastEntry(VSMP_ADAPTER *, u8 wcid, WDEV *);
void MgmtTableSetMcastEntry(VSMP_ADAPTER *, u8 wcid);
