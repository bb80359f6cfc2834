#include "ql_wifi/embedded/ap/client/ap_apcli_inf.h"

#include "ql_wifi/embedded/ap/client/apcli_link.h"

s32 ApCliIfLookUp(VSMP_ADAPTER *, const u8 *) { return -1; }
void ApCliIfDown(VSMP_ADAPTER *) {}
void VS54xx_ApCli_Init(VSMP_ADAPTER *) {}
void VS54xx_ApCli_Remove(VSMP_ADAPTER *) {}
int ApCliHandleRxBroadcastFrame(VSMP_ADAPTER *, RX_BLK *, MAC_TABLE_ENTRY *) { return TRUE; }

u8 ApCliAllowToSendPacket(VSMP_ADAPTER *, WDEV *, NDIS_PACKET *, u8 *wcid)
{
    *wcid = 1;
    return TRUE;
}
void ApCliIfUp(VSMP_ADAPTER *) {}
void ApCliIfMonitor(VSMP_ADAPTER *) {}
int ApCliAutoConnectExec(VSMP_ADAPTER *, WDEV *) { return TRUE; }
void ApCliPeerCsaAction(VSMP_ADAPTER *, WDEV *, const BCN_IE_LIST *) {}
void ApCliCheckPeerExistence(VSMP_ADAPTER *, const char *, u8, u8) {}
void apcli_dync_txop_alg(VSMP_ADAPTER *, WDEV *, u32, u32) {}
int ApCliLinkUp(VSMP_ADAPTER *, u32) { return TRUE; }
void ApCliLinkDown(VSMP_ADAPTER *, u32) {}
