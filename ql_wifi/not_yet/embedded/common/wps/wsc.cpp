#include "ql_wifi/embedded/common/wps/wsc.h"

#include "ql_wifi/records/adapter.h"

int WscThreadInit(VSMP_ADAPTER *) { return STATUS_OK; }
void WscThreadExit(VSMP_ADAPTER *) {}
int WscApCliLinkDownById(VSMP_ADAPTER *, u8) { return TRUE; }
void WscUUIDInit(VSMP_ADAPTER *, u32, u8) {}
void WSC_HDR_BTN_Init(VSMP_ADAPTER *) {}
void WscStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *) {}
int WscMsgTypeSubst(u8, u8, u32 *) { return FALSE; }
void WSC_HDR_BTN_CheckHandler(VSMP_ADAPTER *) {}
void WscOnOff(VSMP_ADAPTER *, u32, u8) {}
void WscShowState(VSMP_ADAPTER *, u32, u8, u16) {}
void WscSetupLockTimeout(VSMP_ADAPTER *pAd, u32 apidx)
{
    pAd->ApCfg.MBSSID[apidx].WscControl.bSetupLock = pAd->ApCfg.MBSSID[apidx].WscControl.PinAttackCount = 0;
}
void WscStop(VSMP_ADAPTER *, u8, WSC_CTRL *) {}
void WscSendEapolStart(VSMP_ADAPTER *, MAC_TABLE_ENTRY *) {}
void WscInformFromWPA(MAC_TABLE_ENTRY *) {}
void WscCheckWpsIeFromWpsAP(VSMP_ADAPTER *, std::span<const u8>, u16 *) {}
void WscCheckPeerDPID(VSMP_ADAPTER *, const u8 *, std::span<const u8>) {}
void WscSendUPnPMessage(VSMP_ADAPTER *, u32, u32, const void *, u32) {}
u32 WscBuildProbeReqIE(VSMP_ADAPTER *, u8, u8, std::span<u8>) { return 0; }
u32 WscBuildAssocReqIE(VSMP_ADAPTER *, u8, std::span<u8>) { return 0; }
u32 WscBuildAssocRespIE(VSMP_ADAPTER *, u8, std::span<u8>) { return 0; }
