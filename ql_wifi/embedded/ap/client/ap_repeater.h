// Proxy stations: each client behind the repeater is one to the upstream access point.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct REPT_CLI_ENTRY;
struct VSMP_ADAPTER;
struct WDEV;

void RepeaterCtrlInit(VSMP_ADAPTER *);
void RepeaterCtrlExit(VSMP_ADAPTER *);
void VSMPInsertRepeaterEntry(VSMP_ADAPTER *, WDEV *, const u8 *addr);
void VSMPRemoveRepeaterEntry(VSMP_ADAPTER *, u8 link, u8 cli_idx);
// By its own address, or by that of the station behind it. Null: none.
REPT_CLI_ENTRY *VSMPLookupRepeaterCliEntry(VSMP_ADAPTER *, u8 by_station, const u8 *addr, u8 take_lock);
void VSMPRepeaterReconnectionCheck(VSMP_ADAPTER *);                   // once a second
void end_proxy_client(VSMP_ADAPTER *, const u8 *station, u16 reason); // its station left; nothing without one
