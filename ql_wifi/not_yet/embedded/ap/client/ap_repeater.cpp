#include "ql_wifi/embedded/ap/client/ap_repeater.h"

void RepeaterCtrlInit(VSMP_ADAPTER *) {}
void RepeaterCtrlExit(VSMP_ADAPTER *) {}
void VSMPInsertRepeaterEntry(VSMP_ADAPTER *, WDEV *, const u8 *) {}
void VSMPRemoveRepeaterEntry(VSMP_ADAPTER *, u8, u8) {}
REPT_CLI_ENTRY *VSMPLookupRepeaterCliEntry(VSMP_ADAPTER *, u8, const u8 *, u8) { return nullptr; }
void VSMPRepeaterReconnectionCheck(VSMP_ADAPTER *) {}
void end_proxy_client(VSMP_ADAPTER *, const u8 *, u16) {}
int ReptTxPktCheckHandler(VSMP_ADAPTER *, WDEV *, NDIS_PACKET *, u8 *) { return REPT_TX_LINK; }
void ReptWaitLinkDown(REPT_CLI_ENTRY *) {}
void RepeaterLinkMonitor(VSMP_ADAPTER *) {}
void CliLinkMapInit(VSMP_ADAPTER *) {}
void UpdateMbssCliLinkMap(VSMP_ADAPTER *, u8, WDEV *, WDEV *) {}
void InsertIgnoreAsRepeaterEntryTable(VSMP_ADAPTER *, const u8 *) {}
void RepeaterRemoveIngoreEntry(VSMP_ADAPTER *, u8, const u8 *) {}
REPT_IGNORE_ENTRY *RepeaterInvaildMacLookup(VSMP_ADAPTER *, const u8 *) { return nullptr; }
