#include "ql_wifi/embedded/ap/radar/non_occupancy.h"

#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/ap/radar/dfs_choice.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/modes/vht.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>
#include <span>
#include <utility>

bool CheckNonOccupancyChannel(VSMP_ADAPTER *pAd, u8 channel)
{
    for (u32 i = 0; i < pAd->ChannelListNum; i++) {
        if (pAd->ChannelList[i].Channel != channel || pAd->ChannelList[i].NonOccupancy == 0)
            continue;
        LOG(LOG_PROTO, LOG_ERROR, "ERROR: previous detection of a radar on this channel(Channel=%d).\n", channel);
        return false;
    }
    return true;
}

u16 CheckLargestNOP(const VSMP_ADAPTER *pAd)
{
    u16 largest = 0;
    for (u32 i = 0; i < pAd->ChannelListNum; i++)
        largest = std::max(largest, pAd->ChannelList[i].NonOccupancy);
    return largest;
}

// --- channels within a bandwidth ------------------------------------------------------------------------------------
bool is_within_bandwidth(u8 primary, u8 bw, u8 channel)
{
    const auto shares_block = [=](u8 vht_bw) {
        return vht_cent_ch_freq(channel, vht_bw) == vht_cent_ch_freq(primary, vht_bw);
    };
    switch (bw) {
    case BW_160:
        if (vht_cent_ch_freq(primary, VHT_BW_160M) != primary)
            return shares_block(VHT_BW_160M);
        // No 160 MHz channel contains "primary", so the 80 MHz block counts. A client link that has just opened may be
        // configured for more width than the channel allows.
        [[fallthrough]];
    case BW_80:
    case BW_8080:
        return shares_block(VHT_BW_80M);
    case BW_40:
        return channel == primary || channel == secondary_40mhz_channel(primary);
    default:
        return channel == primary;
    }
}

bool is_block_in_non_occupancy(const VSMP_ADAPTER *pAd, u8 channel, u8 bw)
{
    return std::any_of(pAd->ChannelList, pAd->ChannelList + pAd->ChannelListNum, [=](const CHANNEL_ENTRY &entry) {
        return entry.NonOccupancy && is_within_bandwidth(channel, bw, entry.Channel);
    });
}

// --- start of a non-occupancy period --------------------------------------------------------------------------------
void start_non_occupancy(VSMP_ADAPTER *pAd, u8 primary, u8 bw)
{
    constexpr u16 half_an_hour = 1800;
    for (CHANNEL_ENTRY &entry : std::span(pAd->ChannelList, pAd->ChannelListNum))
        if (is_5g_channel(entry.Channel) && is_within_bandwidth(primary, bw, entry.Channel))
            entry.NonOccupancy = half_an_hour;
    for (u32 channel = LAST_2G_CHANNEL + 1; channel < std::size(pAd->NonOccupancyByChannel); channel++)
        if (is_within_bandwidth(primary, bw, u8(channel)))
            // Also kept for channels that the current region lacks: the region may change back.
            pAd->NonOccupancyByChannel[channel] = half_an_hour;
}

void DfsSetNonOccupancy(VSMP_ADAPTER *pAd, const DFS_PARAMETERS *dfs)
{
    LOG(LOG_PROTO, LOG_TRACE, "\n[DfsSetNonOccupancy]: pDfsParam->Bw is %d\n", dfs->Bw);
    const bool lower = dfs->DfsChBand[0], upper = dfs->DfsChBand[1];
    const bool is_split = dfs->Bw == BW_8080; // true: radar closes only the 80 MHz segment in which it was detected
    if (is_split ? lower && dfs->RadarDetected[0] : lower || (upper && dfs->Bw == BW_160))
        start_non_occupancy(pAd, dfs->Band0Ch, dfs->Bw);
    else if (is_split && upper && dfs->RadarDetected[1])
        start_non_occupancy(pAd, dfs->Band1Ch, dfs->Bw);
}

void WrapDfsSetNonOccupancy(VSMP_ADAPTER *pAd) { DfsSetNonOccupancy(pAd, update_detector_parameters(pAd)); }

// --- change of the channel list -------------------------------------------------------------------------------------
void DfsSaveNonOccupancy(VSMP_ADAPTER *pAd)
{
    for (u32 i = 0; i < pAd->ChannelListNum; i++)
        pAd->NonOccupancyByChannel[pAd->ChannelList[i].Channel] = pAd->ChannelList[i].NonOccupancy;
}

void DfsRecoverNonOccupancy(VSMP_ADAPTER *pAd)
{
    for (u32 i = 0; i < pAd->ChannelListNum; i++)
        pAd->ChannelList[i].NonOccupancy = std::exchange(pAd->NonOccupancyByChannel[pAd->ChannelList[i].Channel], 0);
}
