// Wi-Fi Protected Setup.
#pragma once

#include "ql_wifi/records/state_machine.h"
#include "ql_wifi/records/wsc.h"

#include <span>

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;

int WscThreadInit(VSMP_ADAPTER *);
void WscThreadExit(VSMP_ADAPTER *);
int WscApCliLinkDownById(VSMP_ADAPTER *, u8 link);
void WscUUIDInit(VSMP_ADAPTER *, u32 apidx, u8 is_apcli);
void WSC_HDR_BTN_Init(VSMP_ADAPTER *);
void WSC_HDR_BTN_CheckHandler(VSMP_ADAPTER *); // every 100 ms
void WscStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
void WscOnOff(VSMP_ADAPTER *, u32 apidx, u8 off);
void WscSetupLockTimeout(VSMP_ADAPTER *, u32 apidx); // others may set the BSS up again
// Beacons and probe responses of the BSS say how its setup stands; for both methods, when a registrar is selected.
void WscShowState(VSMP_ADAPTER *, u32 apidx, u8 selected_registrar, u16 device_password_id);
int WscMsgTypeSubst(u8 eapol_type, u8 eap_code, u32 *msg_type); // FALSE: no message of protected setup
void WscStop(VSMP_ADAPTER *, u8 is_apcli, WSC_CTRL *);          // ends a run
void WscSendEapolStart(VSMP_ADAPTER *, MAC_TABLE_ENTRY *root);  // a link in its setup association begins
void WscInformFromWPA(MAC_TABLE_ENTRY *);                       // the station has its keys: its setup is over

// What others say of it.
void WscCheckWpsIeFromWpsAP(VSMP_ADAPTER *, std::span<const u8> element, u16 *device_password_id);
void WscCheckPeerDPID(VSMP_ADAPTER *, const u8 *frame, std::span<const u8> element); // notes a pushed button
void WscSendUPnPMessage(VSMP_ADAPTER *, u32 apidx, u32 type, const void *data, u32 len);

// Whole elements; 0: there is none.
u32 WscBuildProbeReqIE(VSMP_ADAPTER *, u8 role, u8 link, std::span<u8> room);
u32 WscBuildAssocReqIE(VSMP_ADAPTER *, u8 link, std::span<u8> room);
u32 WscBuildAssocRespIE(VSMP_ADAPTER *, u8 apidx, std::span<u8> room);

// Version 2 lets a BSS switch it off; before that it is always there.
inline bool wps_usable(const WSC_CTRL &wsc) { return wsc.bWpsEnable || !wsc.bEnableWpsV2; }
