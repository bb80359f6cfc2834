// The table of stations (MAC_TABLE_ENTRY) and, at the same WCIDs, the table of receivers (TR_ENTRY): packets that wait
// for a station or group, and the state of its port.
#pragma once

#include "ql_wifi/records/adapter.h"

// --- look-ups. Null when there is none -------------------------------------------------------------------------------
MAC_TABLE_ENTRY *MacTableLookup(VSMP_ADAPTER *, const u8 *addr);
MAC_TABLE_ENTRY *MacTableLookup2(VSMP_ADAPTER *, const u8 *addr, WDEV *); // of that interface; null: of any
inline WDEV *get_default_wdev(VSMP_ADAPTER *pAd) { return &pAd->ApCfg.MBSSID[0].wdev; }

// --- peers: stations of a BSS, a link's root access point, or that of a repeater client ------------------------------
// For threads: waits until the chip knows the address. Null: refused, already gone again, or there is no room yet,
// neither in the table nor for an address that is just leaving. It may ask again. cli_idx: of the repeater client that
// it is for.
MAC_TABLE_ENTRY *MacTableInsertEntry(VSMP_ADAPTER *, const u8 *addr, WDEV *, u32 type, u8 cli_idx = CLI_IDX_NONE);
// For every context. The address guards against a WCID that changed hands. FALSE: there is no such WCID.
int MacTableDeleteEntry(VSMP_ADAPTER *, u32 wcid, const u8 *addr);
void MacTableMoveEntry(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const u8 *addr); // the same peer under another address
void MacTableReset(VSMP_ADAPTER *);                                        // sends all peers away
void MacTableResetWdev(VSMP_ADAPTER *, WDEV *);

void MacTableWeighEntry(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *); // its share of the air, when it joins
void MacTableSetEntryPhyCfg(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);   // by its highest legacy rate
void MacTableSetEntryVnCap(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const VENDOR_CAP *);
void forget_4x4_peers(VSMP_ADAPTER *); // the radio's setting for them goes with the last one

// --- the table of receivers ------------------------------------------------------------------------------------------
void TRTableInsertEntry(VSMP_ADAPTER *, u8 wcid, MAC_TABLE_ENTRY *);
void TRTableResetEntry(VSMP_ADAPTER *, u8 wcid); // frees what waits there
void forget_received(TR_ENTRY *);                // numbers of frames, for those that come again
void TRTableEntryDump(VSMP_ADAPTER *, u32 idx, const char *caller, u32 line);
// The entry under which an interface sends its group frames.
void TRTableInsertMcastEntry(VSMP_ADAPTER *, u8 wcid, WDEV *);
void MgmtTableSetMcastEntry(VSMP_ADAPTER *, u8 wcid);
