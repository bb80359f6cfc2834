#include "ql_wifi/embedded/common/wps/wsc.h"

int WscThreadInit(VSMP_ADAPTER *) { return STATUS_OK; }
void WscThreadExit(VSMP_ADAPTER *) {}
int WscApCliLinkDownById(VSMP_ADAPTER *, u8) { return TRUE; }
void WscUUIDInit(VSMP_ADAPTER *, u32, u8) {}
void WSC_HDR_BTN_Init(VSMP_ADAPTER *) {}
void WscStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *) {}
int WscMsgTypeSubst(u8, u8, u32 *) { return FALSE; }
void WSC_HDR_BTN_CheckHandler(VSMP_ADAPTER *) {}
void WscOnOff(VSMP_ADAPTER *, u32, u8) {}
