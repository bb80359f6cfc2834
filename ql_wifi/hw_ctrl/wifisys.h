// Own addresses, BSSs and stations on their way to the firmware.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;
struct WIFISYS_INFO;
struct MAC_TABLE_ENTRY;
struct RA_PARAM;

void WifiSysInfoInit(VSMP_ADAPTER *);
void WifiSysInfoReset(VSMP_ADAPTER *, WIFISYS_INFO *);
void WifiSysInfoDump(VSMP_ADAPTER *);
int WifiSysOpen(VSMP_ADAPTER *, WDEV *);
int WifiSysClose(VSMP_ADAPTER *, WDEV *);
int WifiSysApLinkDown(VSMP_ADAPTER *, WDEV *);

// Rate adaptation of a station in the firmware: started, and changed.
void WifiSysRaInit(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);
void WifiSysUpdateRa(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const RA_PARAM *);
