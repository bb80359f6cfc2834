#include "ql_wifi/embedded/ap/radar/non_occupancy.h"

#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"

int CheckNonOccupancyChannel(VSMP_ADAPTER *pAd, u8 channel)
{
    for (u32 i = 0; i < pAd->ChannelListNum; i++) {
        if (pAd->ChannelList[i].Channel != channel || pAd->ChannelList[i].NonOccupancy == 0)
            continue;
        LOG(LOG_PROTO, LOG_ERROR, "ERROR: previous detection of a radar on this channel(Channel=%d).\n", channel);
        return FALSE;
    }
    return TRUE;
}

void DfsSaveNonOccupancy(VSMP_ADAPTER *pAd)
{
    DFS_PARAMETERS &dfs = pAd->DfsParameter;
    if (dfs.CountryRegionChanged)
        return;
    dfs.ChannelListNum = pAd->ChannelListNum;
    for (u32 i = 0; i < pAd->ChannelListNum; i++) {
        const CHANNEL_ENTRY &entry = pAd->ChannelList[i];
        dfs.DfsChannelList[i] = {
            .Channel = entry.Channel, .NonOccupancy = entry.NonOccupancy, .Flags = u8(entry.Flags)};
    }
}

void DfsRecoverNonOccupancy(VSMP_ADAPTER *pAd)
{
    DFS_PARAMETERS &dfs = pAd->DfsParameter;
    if (!dfs.CountryRegionChanged)
        for (u32 i = 0; i < pAd->ChannelListNum; i++)
            for (u32 saved = 0; saved < dfs.ChannelListNum; saved++)
                if (dfs.DfsChannelList[saved].Channel == pAd->ChannelList[i].Channel)
                    pAd->ChannelList[i].NonOccupancy = dfs.DfsChannelList[saved].NonOccupancy;
    dfs.CountryRegionChanged = FALSE;
}
