// Channels of the background scan: builds the list of channels to scan, and selects the best channel from the results.
#include "ql_wifi/embedded/ap/channel/ap_bgndscan.h"

#include "ql_wifi/embedded/ap/radar/dfs_choice.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

// --- channels to scan -----------------------------------------------------------------------------------------------
static bool is_on_bgnd_scan_skip_list(const BGND_SCAN_CTRL &scan, u8 channel)
{
    const u8 *end = scan.SkipChannel + std::min<u32>(scan.SkipChannelNum, BGND_SCAN_SKIP_NUM);
    return std::find(scan.SkipChannel, end, channel) != end;
}

// Builds the list anew for each scan, since the region and the settings may have changed. On 5 GHz, the scan uses the
// greatest configured width of our interfaces, 80 MHz at most.
void BuildBgndScanChList(VSMP_ADAPTER *pAd)
{
    BGND_SCAN_CTRL &scan = pAd->BgndScanCtrl;
    scan.IsABand = (HcGetRadioPhyMode(pAd) & WMODE_5G) != 0;
    scan.ScanBW = scan.IsABand ? std::min<u8>(max_bandwidth_on_5g(pAd), BW_80) : u8(BW_20);
    scan.ChannelListNum = 0;
    for (u32 i = 0; i < std::min<u32>(pAd->ChannelListNum, BGND_SCAN_CHANNEL_NUM); i++) {
        const CHANNEL_ENTRY &entry = pAd->ChannelList[i];
        const u8 centre = scan.IsABand ? centre_channel_of(pAd, entry.Channel, scan.ScanBW) : entry.Channel;
        if (is_5g_channel(entry.Channel) != (scan.IsABand != 0) || centre == 0)
            continue;
        const u8 dfs = scan.IsABand ? entry.DfsReq : u8(0);
        scan.ScanCh[scan.ChannelListNum++] = {.PrimCh = entry.Channel,
                                              .CentCh = centre,
                                              .DFS = dfs,
                                              .Skip = is_on_bgnd_scan_skip_list(scan, entry.Channel)};
        LOG(LOG_SEC, LOG_TRACE, "Support channel: PrimCh=%d, CentCh=%d, DFS=%d\n", entry.Channel, centre, dfs);
    }
}

// --- results by wide block ------------------------------------------------------------------------------------------
static BGND_SCAN_GROUP *GroupChListSearch(BGND_SCAN_CTRL &scan, u8 centre)
{
    BGND_SCAN_GROUP *end = scan.Group + scan.GroupNum;
    BGND_SCAN_GROUP *found =
        std::find_if(scan.Group, end, [centre](const BGND_SCAN_GROUP &group) { return group.CenChannel == centre; });
    return found == end ? nullptr : found;
}

static void add_channel_group(BGND_SCAN_CTRL &scan, const BGND_SCAN_CHANNEL &channel)
{
    scan.Group[scan.GroupNum++] = {.BestCtrlChannel = channel.PrimCh,
                                   .CenChannel = channel.CentCh,
                                   .Max_PCCA_TIME = channel.PCCA_TIME,
                                   .Min_PCCA_TIME = channel.PCCA_TIME,
                                   .Band0_Tx_Time = channel.Band0TxTime,
                                   .SkipGroup = channel.Skip};
    LOG(LOG_SEC, LOG_TRACE,
        "%s Insert new group channel list Number=%d CenChannel=%d BestCtrlChannel=%d Max_PCCA_TIEM=%x, SkipGroup=%d\n",
        "GenerateGroupChannelList", scan.GroupNum, channel.CentCh, channel.PrimCh, channel.PCCA_TIME, channel.Skip);
}

static void add_to_channel_group(const BGND_SCAN_CTRL &scan, BGND_SCAN_GROUP &group, const BGND_SCAN_CHANNEL &channel)
{
    if (channel.PCCA_TIME > group.Max_PCCA_TIME) {
        group.Max_PCCA_TIME = channel.PCCA_TIME;
        group.Band0_Tx_Time = channel.Band0TxTime;
    }
    if (channel.PCCA_TIME < group.Min_PCCA_TIME) {
        group.Min_PCCA_TIME = channel.PCCA_TIME;
        group.BestCtrlChannel = channel.PrimCh;
    }
    if (channel.Skip)
        group.SkipGroup = TRUE;
    LOG(LOG_SEC, LOG_TRACE,
        "%s Update group channel list index=%d CenChannel=%d BestCtrlChannel=%d PCCA_TIEM=%x SkipGroup=%d\n",
        "GenerateGroupChannelList", &group - scan.Group, group.CenChannel, group.BestCtrlChannel, channel.PCCA_TIME,
        group.SkipGroup);
}

void GenerateGroupChannelList(VSMP_ADAPTER *pAd)
{
    BGND_SCAN_CTRL &scan = pAd->BgndScanCtrl;
    LOG(LOG_SEC, LOG_TRACE, "%s ChannelListNum=%d \n", __func__, scan.ChannelListNum);
    scan.GroupNum = 0;
    for (const BGND_SCAN_CHANNEL &channel : std::span(scan.ScanCh, scan.ChannelListNum)) {
        if (BGND_SCAN_GROUP *group = GroupChListSearch(scan, channel.CentCh))
            add_to_channel_group(scan, *group, channel);
        else
            add_channel_group(scan, channel);
    }
}

// --- selection of the quietest block --------------------------------------------------------------------------------
// Returns how busy the block's busiest channel was, in percent of the time in which we were not sending ourselves.
static u32 percent_busy(const BGND_SCAN_CTRL &scan, const BGND_SCAN_GROUP &group)
{
    constexpr u64 all = 100;
    const u64 visit_us = u64(scan.ScanDuration) * 1000;
    if (visit_us <= group.Band0_Tx_Time)
        return all;
    return u32(std::min(div64_u64(group.Max_PCCA_TIME * all, visit_us - group.Band0_Tx_Time), all));
}

u8 BgndSelectBestChannel(VSMP_ADAPTER *pAd)
{
    const BGND_SCAN_CTRL &scan = pAd->BgndScanCtrl;
    u32 least = ~0u;
    u8 best = 0;
    for (u32 i = 0; i < scan.GroupNum; i++) {
        const BGND_SCAN_GROUP &group = scan.Group[i];
        if (group.SkipGroup)
            continue;
        const u32 percent = percent_busy(scan, group);
        LOG(LOG_SEC, LOG_TRACE, "ChIdx=%d control-Channle=%d cen-channel=%d\n", i, group.BestCtrlChannel,
            group.CenChannel);
        LOG(LOG_SEC, LOG_TRACE, "\t\tMax_PCCA=%x, Min_PCCA=%x, Band0_Tx_Time=%x, Percentage=%d \n", group.Max_PCCA_TIME,
            group.Min_PCCA_TIME, group.Band0_Tx_Time, percent);
        if (percent > least)
            continue;
        least = percent;
        best = group.BestCtrlChannel;
    }
    return best;
}
