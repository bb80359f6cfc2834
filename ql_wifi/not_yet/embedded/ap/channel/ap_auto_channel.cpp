#include "ql_wifi/embedded/ap/channel/ap_auto_channel.h"

#include "ql_wifi/records/adapter.h"

u8 APAutoSelectChannel(VSMP_ADAPTER *, u32, u8) { return 0; }
void AutoChSelInit(VSMP_ADAPTER *) {}
void AutoChSelRelease(VSMP_ADAPTER *) {}

u8 QLAPAutoSelectChannel(VSMP_ADAPTER *pAd, u32, u8) { return pAd->ChannelList[0].Channel; }
void AutoChannelSelCheck(VSMP_ADAPTER *) {}
