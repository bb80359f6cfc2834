#include "ql_wifi/embedded/ap/ap.h"

#include "ql_wifi/records/adapter.h"

int vsmp_ap_init(VSMP_ADAPTER *pAd)
{
    pAd->ChannelList[0] = {.Channel = 1};
    pAd->ChannelListNum = 1;
    return 0;
}
void APShutdown(VSMP_ADAPTER *) {}
int APStartUpForMbss(VSMP_ADAPTER *, MBSS_ENTRY *) { return 0; }
void APStartUpByRf(VSMP_ADAPTER *, u8) {}
void APStopByRf(VSMP_ADAPTER *, u8) {}
