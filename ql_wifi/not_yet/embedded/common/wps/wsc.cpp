/*
 * Keeps WPS idle: no thread or state machine starts, no EAPOL-Start or announcement is sent, and
 * wake-ups do nothing. Thread init still returns STATUS_OK.
 */
#include "ql_wifi/embedded/common/wps/wsc.h"

#include "ql_wifi/records/adapter.h"

int WscThreadInit(VSMP_ADAPTER *) { return STATUS_OK; }
void WscThreadExit(VSMP_ADAPTER *) {}
int WscApCliLinkDownById(VSMP_ADAPTER *, u8) { return TRUE; }
void WscUUIDInit(VSMP_ADAPTER *, u32, u8) {}
void WscStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *) {}
// FALSE comes back with the output word unwritten.
int WscMsgTypeSubst(u8, u8, u32 *) { return FALSE; }
void WscStop(VSMP_ADAPTER *, u8, WSC_CTRL *) {}
void WscSendEapolStart(VSMP_ADAPTER *, MAC_TABLE_ENTRY *) {}
void WscInformFromWPA(MAC_TABLE_ENTRY *) {}
void WscInit(VSMP_ADAPTER *, u8, u32) {}
void WscInitRegistrarPair(VSMP_ADAPTER *, WSC_CTRL *, u32) {}
// Neither UUID buffer is filled, so both keep the caller's contents.
void WscGenerateUUID(VSMP_ADAPTER *, u8 (&)[16], char (&)[37], u32, u8, u8) {}
void WscAnnounce(VSMP_ADAPTER *, WSC_CTRL *, const WSC_SELECTED *) {}
void WscWakeTask(VSMP_ADAPTER *) {}
