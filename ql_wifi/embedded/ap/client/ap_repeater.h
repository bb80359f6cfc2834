// Proxy stations: each client behind the repeater is one to the upstream access point.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

void RepeaterCtrlInit(VSMP_ADAPTER *);
void RepeaterCtrlExit(VSMP_ADAPTER *);
void VSMPInsertRepeaterEntry(VSMP_ADAPTER *, WDEV *, const u8 *addr);
void VSMPRemoveRepeaterEntry(VSMP_ADAPTER *, u8 link, u8 cli_idx);
