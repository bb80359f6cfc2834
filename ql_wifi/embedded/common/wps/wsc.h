// Wi-Fi Protected Setup.
#pragma once

#include "ql_wifi/records/state_machine.h"
#include "ql_wifi/records/wsc.h"

struct VSMP_ADAPTER;

int WscThreadInit(VSMP_ADAPTER *);
void WscThreadExit(VSMP_ADAPTER *);
int WscApCliLinkDownById(VSMP_ADAPTER *, u8 link);
void WscUUIDInit(VSMP_ADAPTER *, u32 apidx, u8 is_apcli);
void WSC_HDR_BTN_Init(VSMP_ADAPTER *);
void WSC_HDR_BTN_CheckHandler(VSMP_ADAPTER *); // every 100 ms
void WscStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
void WscOnOff(VSMP_ADAPTER *, u32 apidx, u8 off);
int WscMsgTypeSubst(u8 eapol_type, u8 eap_code, u32 *msg_type); // FALSE: no message of protected setup

// Version 2 lets a BSS switch it off; before that it is always there.
inline bool wps_usable(const WSC_CTRL &wsc) { return wsc.bWpsEnable || !wsc.bEnableWpsV2; }
