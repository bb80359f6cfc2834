/*
 * Message sending returns TRUE though nothing leaves, the configuration query returns FALSE, and
 * proxy actions and both timeouts have no effect.
 */
#include "ql_wifi/embedded/common/wps/wsc_daemon.h"

int WscSendUPnPMessage(VSMP_ADAPTER *, u8, const WSC_EVENT &, std::span<const u8>) { return TRUE; }
void WscEapApProxyAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *, u8, MAC_TABLE_ENTRY *, WSC_CTRL *) {}
int WscGetConfWithoutTrigger(VSMP_ADAPTER *, WSC_CTRL *, u8) { return FALSE; }
void WscUPnPMsgTimeOutAction(VSMP_ADAPTER *, WSC_CTRL *) {}
void WscM2DTimeOutAction(VSMP_ADAPTER *, WSC_CTRL *) {}
