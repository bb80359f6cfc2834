/*
 * Open, close and link-down return 0 and record nothing, and the reset and dump calls do nothing.
 * The rate adaptation calls leave the station unchanged.
 */
#include "ql_wifi/hw_ctrl/wifisys.h"

void WifiSysInfoInit(VSMP_ADAPTER *) {}
void WifiSysInfoReset(VSMP_ADAPTER *, WIFISYS_INFO *) {}
void WifiSysInfoDump(VSMP_ADAPTER *) {}
int WifiSysOpen(VSMP_ADAPTER *, WDEV *) { return 0; }
int WifiSysClose(VSMP_ADAPTER *, WDEV *) { return 0; }
int WifiSysApLinkDown(VSMP_ADAPTER *, WDEV *) { return 0; }

void WifiSysRaInit(VSMP_ADAPTER *, MAC_TABLE_ENTRY *) {}
void WifiSysUpdateRa(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const RA_PARAM *) {}
