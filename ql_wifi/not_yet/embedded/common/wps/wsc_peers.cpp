/*
 * Insert, delete, clear and maintain leave the peer list as passed, and the session overlap check
 * records no result. Showing the list returns TRUE with the text buffer unwritten.
 */
#include "ql_wifi/embedded/common/wps/wsc_peers.h"

#include "ql_wifi/embedded/common/wps/wsc.h"

void WscCheckPeerDPID(VSMP_ADAPTER *, const u8 *, std::span<const u8>) {}
void WscInsertPeerEntryByMAC(VSMP_ADAPTER *, WSC_PEER_LIST *, const u8 *) {}
void WscDelListEntryByMAC(VSMP_ADAPTER *, WSC_PEER_LIST *, const u8 *) {}
void WscClearPeerList(VSMP_ADAPTER *, WSC_PEER_LIST *) {}
void WscMaintainPeerList(VSMP_ADAPTER *, WSC_CTRL *) {}
int WscApShowPeerList(VSMP_ADAPTER *, char *) { return TRUE; }
void WscPBC_DPID_FromSTA(VSMP_ADAPTER *, const u8 *) {}
void WscPBCSessionOverlapCheck(VSMP_ADAPTER *) {}
