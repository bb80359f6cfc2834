// The table of stations (MAC_TABLE_ENTRY) and, at the same WCIDs, the table of receivers (TR_ENTRY): packets that wait
// for a station or group, and the state of its port.
#pragma once

#include "ql_wifi/records/adapter.h"

// --- look-ups. Null when there is none -------------------------------------------------------------------------------
MAC_TABLE_ENTRY *MacTableLookup(VSMP_ADAPTER *, const u8 *addr);
MAC_TABLE_ENTRY *MacTableLookup2(VSMP_ADAPTER *, const u8 *addr, WDEV *); // of that interface; null: of any
inline WDEV *get_default_wdev(VSMP_ADAPTER *pAd) { return &pAd->ApCfg.MBSSID[0].wdev; }

// --- peers: stations of a BSS, a link's root access point, or that of a repeater client ------------------------------
// For threads: waits until the chip knows the address. Null: the peer is refused, was deleted meanwhile, or there is no
// room yet, since the table is full or the peer is still leaving. Then it may ask again. "cli_idx" is the repeater
// client that the entry is for.
MAC_TABLE_ENTRY *MacTableInsertEntry(VSMP_ADAPTER *, const u8 *addr, WDEV *, u32 type, u8 cli_idx = CLI_IDX_NONE);
// For every context. If the WCID has another address by now, that peer stays. FALSE: there is no such WCID.
int MacTableDeleteEntry(VSMP_ADAPTER *, u32 wcid, const u8 *addr);
void MacTableChangeAddress(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const u8 *addr); // the same peer under another address
void MacTableReset(VSMP_ADAPTER *);                                            // sends all peers away
void MacTableResetWdev(VSMP_ADAPTER *, WDEV *);

void MacTableSetAirtimeShare(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *); // sets its share of the air, when it joins
void MacTableSetEntryPhyCfg(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);        // by its highest legacy rate
void MacTableSetEntryVnCap(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const VENDOR_CAP *);
void reset_receiver_if_no_4x4_peer(VSMP_ADAPTER *); // resets the receiver when the last of them is gone

// --- the table of receivers ------------------------------------------------------------------------------------------
void TRTableInsertEntry(VSMP_ADAPTER *, u8 wcid, MAC_TABLE_ENTRY *);
void TRTableResetEntry(VSMP_ADAPTER *, u8 wcid); // frees the frames that wait there
void reset_duplicate_detection(TR_ENTRY *);      // the numbers of the peer's last frames, when it joins anew
void TRTableEntryDump(VSMP_ADAPTER *, u32 idx, const char *caller, u32 line);
// The entry under which an interface sends its group frames.
void TRTableInsertMcastEntry(VSMP_ADAPTER *, u8 wcid, WDEV *);
void MgmtTableSetMcastEntry(VSMP_ADAPTER *, u8 wcid);
