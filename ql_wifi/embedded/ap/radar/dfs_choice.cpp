#include "ql_wifi/embedded/ap/radar/dfs_choice.h"

#include "ql_wifi/embedded/ap/radar/ap_channel_switch.h"
#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/ap/radar/non_occupancy.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/channels/set_channel.h"
#include "ql_wifi/embedded/common/modes/vht.h"
#include "ql_wifi/embedded/security/random_byte.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>
#include <utility>

// --- channels without room for a bandwidth --------------------------------------------------------------------------
enum : u8 { FOR_CHOICE = 1, FOR_BYPASS = 2, FOR_BOTH = 3 };
static constexpr u8 ANY_REGION = 255;

struct NARROW_CHANNEL_ROW {
    u8 width, region, who;
    u8 first, last;
};
static constexpr NARROW_CHANNEL_ROW kNarrowChannels[] = {
    {BW_40, ANY_REGION, FOR_BOTH, 140, 140},    {BW_40, ANY_REGION, FOR_BOTH, 165, 165},
    {BW_40, RD_REGION_FCC, FOR_BOTH, 116, 116}, {BW_80, ANY_REGION, FOR_BOTH, 132, 140},
    {BW_80, ANY_REGION, FOR_BOTH, 165, 165},    {BW_80, RD_REGION_FCC, FOR_BOTH, 116, 116},
    {BW_160, ANY_REGION, FOR_CHOICE, 129, 255}, {BW_160, RD_REGION_FCC, FOR_CHOICE, 65, 255},
    {BW_160, ANY_REGION, FOR_BYPASS, 132, 255}, {BW_160, RD_REGION_FCC, FOR_BYPASS, 116, 116},
};

static bool is_barred_for_bandwidth(u8 who, u8 bw, u8 region, u8 channel)
{
    const u8 width = bw == BW_8080 ? u8(BW_80) : bw;
    return std::any_of(std::begin(kNarrowChannels), std::end(kNarrowChannels), [=](const NARROW_CHANNEL_ROW &row) {
        return row.width == width && row.who & who && (row.region == ANY_REGION || row.region == region) &&
               channel >= row.first && channel <= row.last;
    });
}

static u8 configured_bandwidth(const WDEV *wdev)
{
    if (wlan_config_get_ht_bw(wdev) == HT_BW_20M)
        return BW_20;
    switch (wlan_config_get_vht_bw(wdev)) {
    case VHT_BW_80M:
        return BW_80;
    case VHT_BW_160M:
        return BW_160;
    case VHT_BW_80P80M:
        return BW_8080;
    default:
        return BW_40;
    }
}

// True: the interface uses the 5 GHz radio. A BSS also counts while it is down for a restart of its band.
static bool uses_5g_radio(const WDEV &wdev)
{
    return wdev.PhyMode & WMODE_5G && (wdev.wdev_type == WDEV_TYPE_AP ? wdev.allow_beacon != 0 : HcIsRadioAcq(&wdev));
}

u8 max_bandwidth_on_5g(VSMP_ADAPTER *pAd)
{
    u8 widest = BW_20;
    for (const WDEV *wdev : pAd->wdev_list) {
        if (!wdev || !uses_5g_radio(*wdev))
            continue;
        const u8 max_width = wdev->PhyMode & WMODE_AC ? u8(BW_8080) : wdev->PhyMode & WMODE_AN ? u8(BW_40) : u8(BW_20);
        widest = std::max(widest, std::min(configured_bandwidth(wdev), max_width));
    }
    return widest;
}

bool WrapDfsByPassChannel(VSMP_ADAPTER *pAd, const WDEV *wdev, u8 channel)
{
    return is_barred_for_bandwidth(FOR_BYPASS, configured_bandwidth(wdev), DfsGetSysParameters(pAd)->RDRegion, channel);
}

// --- random selection of a channel ----------------------------------------------------------------------------------
static u8 centre_of_80mhz_block(u8 channel) { return vht_cent_ch_freq(channel, VHT_BW_80P80M); }

bool is_on_channel_skip_list(const VSMP_ADAPTER *pAd, u8 channel)
{
    const AP_CFG &ap = pAd->ApCfg;
    const u8 *end = ap.AutoChannelSkipList + std::min<u32>(ap.AutoChannelSkipListNum, AUTO_CH_SKIP_NUM);
    return std::find(ap.AutoChannelSkipList, end, channel) != end;
}

// True: the region allows all channels that this width needs.
static bool region_allows_bandwidth(const VSMP_ADAPTER *pAd, u8 channel, u8 bw)
{
    constexpr u32 flags[] = {0, CHANNEL_40M_CAP, CHANNEL_80M_CAP, CHANNEL_160M_CAP};
    const u32 needed = flags[std::min<u32>(bw == BW_8080 ? u32(BW_80) : bw, BW_160)];
    const CHANNEL_ENTRY *entry = find_channel_entry(pAd, channel);
    return entry && (entry->Flags & needed) == needed;
}

static bool has_room_for_bandwidth(const DFS_PARAMETERS &dfs, u8 channel)
{
    if (!is_barred_for_bandwidth(FOR_CHOICE, dfs.Bw, dfs.RDRegion, channel))
        return true;
    if (dfs.Bw != BW_160)
        LOG(LOG_SEC, LOG_TRACE, dfs.Bw == BW_40 ? "[%s]: New BW40 Bypass Ch%d\n" : "[%s]: New BW80 Bypass Ch%d\n",
            "DfsRandomSelectChannel", channel);
    return false;
}

static bool is_selectable_5g_channel(VSMP_ADAPTER *pAd, const DFS_PARAMETERS &dfs, const DFS_CHANNEL &entry,
                                     u8 no_radar)
{
    if (!dfs.IEEE80211H)
        return true;
    return !is_block_in_non_occupancy(pAd, entry.Channel, dfs.Bw) && !is_on_channel_skip_list(pAd, entry.Channel) &&
           !(no_radar && RadarChannelCheck(pAd, entry.Channel)) &&
           region_allows_bandwidth(pAd, entry.Channel, dfs.Bw) && has_room_for_bandwidth(dfs, entry.Channel);
}

u8 DfsRandomSelectChannel(VSMP_ADAPTER *pAd, DFS_PARAMETERS *dfs, u8 no_radar, u8 excluded_block)
{
    u8 candidates[DFS_CHANNEL_NUM];
    u32 num = 0;
    const DFS_CHANNEL *shortest_nop = nullptr;
    for (const DFS_CHANNEL &entry : std::span(dfs->DfsChannelList, dfs->ChannelListNum)) {
        if (!is_5g_channel(entry.Channel) || (excluded_block && centre_of_80mhz_block(entry.Channel) == excluded_block))
            continue;
        if (!shortest_nop || entry.NonOccupancy < shortest_nop->NonOccupancy)
            shortest_nop = &entry;
        if (is_selectable_5g_channel(pAd, *dfs, entry, no_radar))
            candidates[num++] = entry.Channel;
    }
    if (num)
        return candidates[RandomByte(pAd) % num];
    if (no_radar)
        return 0;
    if (!shortest_nop)
        return 0;
    // No channel allows the width, so the band uses this channel with less width. If even this channel is in its
    // non-occupancy period, radar has closed all channels.
    if (shortest_nop->NonOccupancy)
        dfs->DfsStopWifi = TRUE;
    return shortest_nop->Channel;
}

u8 WrapDfsRandomSelectChannel(VSMP_ADAPTER *pAd, u8 no_radar)
{
    return DfsRandomSelectChannel(pAd, DfsGetSysParameters(pAd), no_radar);
}

// --- new channel after radar ----------------------------------------------------------------------------------------
static void choose_new_80p80_segments(VSMP_ADAPTER *pAd, DFS_PARAMETERS *dfs)
{
    u8 *segments[] = {&dfs->Band0Ch, &dfs->Band1Ch};
    for (u32 i = 0; i < 2 && dfs->Band0Ch != dfs->Band1Ch; i++) {
        if (!dfs->RadarDetected[i] || !dfs->DfsChBand[i])
            continue;
        if (const u8 channel = DfsRandomSelectChannel(pAd, dfs, FALSE, centre_of_80mhz_block(*segments[1 - i])))
            *segments[i] = channel;
    }
    LOG(LOG_SEC, LOG_TRACE, "[DfsSelectChannel]: 80+80MHz band, selected is %d, %d\n", dfs->Band0Ch, dfs->Band1Ch);
    dfs->PrimCh = dfs->PrimBand ? dfs->Band1Ch : dfs->Band0Ch;
    if (dfs->Band1Ch < dfs->Band0Ch)
        std::swap(dfs->Band0Ch, dfs->Band1Ch);
    dfs->PrimBand = dfs->PrimCh != dfs->Band0Ch;
}

static void choose_new_5g_channel(VSMP_ADAPTER *pAd, DFS_PARAMETERS *dfs, const char *line)
{
    if (const u8 channel = DfsRandomSelectChannel(pAd, dfs, FALSE))
        dfs->Band0Ch = channel;
    LOG(LOG_SEC, LOG_TRACE, line, dfs->Band0Ch);
}

void DfsSelectChannel(VSMP_ADAPTER *pAd, DFS_PARAMETERS *dfs)
{
    LOG(LOG_SEC, LOG_TRACE, "[%s]:RadarDetected[1]=%d, pDfsParam->DfsChBand[0]=%d\n", __func__, dfs->RadarDetected[1],
        dfs->DfsChBand[0]);
    if (dfs->Bw == BW_8080) {
        choose_new_80p80_segments(pAd, dfs);
        return;
    }
    const bool upper = dfs->RadarDetected[1] && dfs->DfsChBand[0];
    if ((dfs->RadarDetected[0] && dfs->DfsChBand[0]) ||
        (dfs->Bw == BW_160 && dfs->RadarDetected[1] && dfs->DfsChBand[1]))
        choose_new_5g_channel(pAd, dfs, "[DfsSelectChannel]: Single band, selected is %d\n");
    if (upper && dfs->dbdc_mode)
        choose_new_5g_channel(pAd, dfs, "[DfsSelectChannel]: DBDC band, selected is %d\n");
    if (upper && dfs->DfsZeroWaitSupport)
        choose_new_5g_channel(pAd, dfs, "[DfsSelectChannel]:DFS zero wait,New Ch=%d\n");
    dfs->PrimCh = dfs->Band0Ch;
    dfs->PrimBand = 0;
}

void WrapDfsSelectChannel(VSMP_ADAPTER *pAd)
{
    DFS_PARAMETERS *dfs = update_detector_parameters(pAd);
    DfsSelectChannel(pAd, dfs);
    if (dfs->Bw == BW_8080)
        pAd->CommonCfg.vht_cent_ch2 = centre_of_80mhz_block(dfs->PrimBand ? dfs->Band0Ch : dfs->Band1Ch);
}

void leave_channel_in_non_occupancy(VSMP_ADAPTER *pAd)
{
    const bool obeys = pAd->CommonCfg.IEEE80211H && !pAd->DfsParameter.DetRateMode;
    if (!obeys || !is_block_in_non_occupancy(pAd, HcGetChannelByRf(pAd, RF_CAP_5G), BW_20))
        return;
    replace_channel_before_start(pAd, HcGetPhyModeByRf(pAd, RF_CAP_5G), get_channel_by_reference(pAd, 1));
}

// --- centre channels ------------------------------------------------------------------------------------------------
u8 centre_channel_of(const VSMP_ADAPTER *pAd, u8 channel, u8 bw)
{
    if (bw == BW_20)
        return channel;
    if (bw == BW_40)
        return is_5g_channel(channel) && N_ChannelGroupCheck(pAd, channel) ? centre_of_40mhz_pair(channel) : u8(0);
    return bw == BW_80 && vht80_channel_group(pAd, channel) ? vht_cent_ch_freq(channel, VHT_BW_80M) : u8(0);
}

u8 DfsGetCentCh(VSMP_ADAPTER *pAd, u8 channel, u8 bw)
{
    const u8 centre = centre_channel_of(pAd, channel, bw);
    if (bw > BW_80 || (bw == BW_40 && !N_ChannelGroupCheck(pAd, channel)))
        LOG(LOG_SEC, LOG_ERROR, "[%s]Error!Unexpected Bw=%d!!\n", __func__, bw);
    LOG(LOG_SEC, LOG_TRACE, "[%s]Control/Central Ch=%d/%d;Bw=%d\n", __func__, channel, centre, bw);
    return centre;
}
