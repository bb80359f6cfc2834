#include "ql_wifi/embedded/ap/channel/ap_auto_channel.h"

#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/records/adapter.h"

u8 APAutoSelectChannel(VSMP_ADAPTER *pAd, u32, u8 is_5g)
{
    return GetFirstChByPhyMode(pAd, is_5g ? WMODE_5G : WMODE_2G);
}
void AutoChSelInit(VSMP_ADAPTER *) {}
void AutoChSelRelease(VSMP_ADAPTER *) {}

u8 QLAPAutoSelectChannel(VSMP_ADAPTER *pAd, u32, u8) { return pAd->ChannelList[0].Channel; }
void AutoChannelSelCheck(VSMP_ADAPTER *) {}

void AutoChSelUpdateChannel(VSMP_ADAPTER *, u8, u8) {}
void AutoChBssTableInit(VSMP_ADAPTER *) {}
void AutoChBssTableDestroy(VSMP_ADAPTER *) {}
void ChannelInfoInit(VSMP_ADAPTER *) {}
void ChannelInfoDestroy(VSMP_ADAPTER *) {}

int AutoChSelScanRunning(VSMP_ADAPTER *) { return FALSE; }
void AutoChBssHeard(VSMP_ADAPTER *, const BCN_IE_LIST *, s8) {}
void APAutoChannelInit(VSMP_ADAPTER *, WDEV *) {}
void UpdateChannelInfo(VSMP_ADAPTER *, u8, u32, WDEV *) {}
u8 SelectBestChannel(VSMP_ADAPTER *, u32, WDEV *wdev) { return wdev->channel; }
