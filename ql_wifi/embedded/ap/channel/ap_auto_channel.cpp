#include "ql_wifi/embedded/ap/channel/ap_auto_channel.h"

#include "ql_wifi/embedded/ap/channel/ap_qload.h"
#include "ql_wifi/embedded/ap/channel/ap_scan.h"
#include "ql_wifi/embedded/ap/channel/auto_channel_rules.h"
#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/ap/radar/ap_channel_switch.h"
#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/ap/radar/dfs_choice.h"
#include "ql_wifi/embedded/ap/radar/non_occupancy.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/channels/scan.h"
#include "ql_wifi/embedded/common/channels/set_channel.h"
#include "ql_wifi/embedded/common/modes/vht.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/common/tasks/state_machine.h"
#include "ql_wifi/embedded/security/random_byte.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_host.h"
#include "ql_wifi/hw_ctrl/asic/cmm_phy.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/os/linux/timer.h"

#include <algorithm>

namespace {

constexpr u8 NO_MORE_CHANNELS = 255, NO_SECONDARY = 255;

std::span<CHANNELINFO> channels_of(AUTO_CH_CTRL &ctrl) { return {ctrl.ChannelInfo, ctrl.ChannelListNum}; }
std::span<const CHANNEL_ENTRY> channels_of_band(const VSMP_ADAPTER *pAd, u8 is_5g)
{
    const std::span<const CHANNEL_ENTRY> all{pAd->ChannelList, pAd->ChannelListNum};
    return is_5g ? all.subspan(std::min(pAd->ChannelListNum2G, pAd->ChannelListNum)) : all.first(pAd->ChannelListNum2G);
}
bool supports_band(const WDEV &wdev, u8 is_5g) { return wdev.PhyMode & (is_5g ? WMODE_5G : WMODE_2G); }

const WDEV *first_bss_of_band_or_main(VSMP_ADAPTER *pAd, u8 is_5g)
{
    for (const MBSS_ENTRY &mbss : bss_list(pAd))
        if (supports_band(mbss.wdev, is_5g))
            return &mbss.wdev;
    return &pAd->ApCfg.MBSSID[0].wdev;
}

bool is_40mhz_configured(const WDEV *wdev) { return wlan_config_get_ht_bw(wdev) == HT_BW_40M; }
u8 vht_bw_of(const WDEV *wdev)
{
    return wdev->PhyMode & WMODE_AC && is_40mhz_configured(wdev) ? wlan_config_get_vht_bw(wdev) : u8(VHT_BW_20_40M);
}

// --- candidate channels ---------------------------------------------------------------------------------------------
bool is_excluded_channel(VSMP_ADAPTER *pAd, u8 channel)
{
    return is_on_channel_skip_list(pAd, channel) ||
           (pAd->BgndScanCtrl.SelectsForZeroWait && is_5g_channel(channel) && RadarChannelCheck(pAd, channel));
}

struct WIDE_CHANNEL {
    u8 centre, bw;
    bool is_possible;
};

WIDE_CHANNEL channel_block_of(VSMP_ADAPTER *pAd, const WDEV *wdev, u8 channel)
{
    const u8 vht_bw = vht_bw_of(wdev);
    if (!is_40mhz_configured(wdev))
        return {channel, BW_20, true};
    if (!is_5g_channel(channel))
        return {channel, BW_20, N_ChannelGroupCheck(pAd, channel)};
    if (vht_bw == VHT_BW_20_40M && N_ChannelGroupCheck(pAd, channel))
        return {centre_of_40mhz_pair(channel), BW_40, true};
    if ((vht_bw == VHT_BW_80M || vht_bw == VHT_BW_80P80M) && vht80_channel_group(pAd, channel))
        return {vht_cent_ch_freq(channel, VHT_BW_80M), BW_80, true};
    if (vht_bw == VHT_BW_160M && vht160_channel_group(pAd, channel))
        return {vht_cent_ch_freq(channel, VHT_BW_160M), BW_160, true};
    return {channel, BW_20, false};
}

// Marks a channel as unusable if it is excluded, or if the 40, 80 or 160 MHz block around it lacks a channel or
// contains an excluded one.
void mark_unusable_channel_blocks(std::span<CHANNELINFO> channels)
{
    for (CHANNELINFO &info : channels) {
        u32 parts = 0;
        for (const CHANNELINFO &other : channels) {
            if (other.CenChannel != info.CenChannel || other.BW != info.BW)
                continue;
            parts++;
            info.SkipChannel |= other.SkipList;
        }
        info.BwCap = info.BwCap && parts == 1u << info.BW;
    }
}

void AutoChSelBuildChannelList(VSMP_ADAPTER *pAd, const WDEV *wdev, u8 is_5g)
{
    AUTO_CH_CTRL &ctrl = pAd->AutoChCtrl;
    os_zero_mem(ctrl.ChannelInfo, sizeof ctrl.ChannelInfo);
    ctrl.IsABand = is_5g;
    ctrl.ChannelListNum = 0;
    for (const CHANNEL_ENTRY &entry : channels_of_band(pAd, is_5g)) {
        if (is_5g && !CheckNonOccupancyChannel(pAd, entry.Channel))
            continue;
        const WIDE_CHANNEL block = channel_block_of(pAd, wdev, entry.Channel);
        CHANNELINFO &info = ctrl.ChannelInfo[ctrl.ChannelListNum++];
        info.PrimChannel = entry.Channel;
        info.CenChannel = block.centre;
        info.BW = block.bw;
        info.BwCap = block.is_possible;
        info.SkipList = is_excluded_channel(pAd, entry.Channel);
    }
    mark_unusable_channel_blocks(channels_of(ctrl));
}

void init_channel_selection(VSMP_ADAPTER *pAd, const WDEV *wdev, u8 is_5g)
{
    AutoChSelBuildChannelList(pAd, wdev, is_5g);
    AUTO_CH_CTRL &ctrl = pAd->AutoChCtrl;
    ctrl.BssNr = 0;
    ctrl.MeasuredCh = 0;
    ctrl.FalseCcaTotal = 0;
}

void log_candidate_channel_count(AUTO_CH_CTRL &ctrl, const char *who, u8 level)
{
    LOG(LOG_SEC, level, "%s: IsABand = %d, ChannelListNum = %d\n", who, ctrl.IsABand,
        u32(std::ranges::count_if(channels_of(ctrl), is_candidate)));
}

// --- measurement of busy time ---------------------------------------------------------------------------------------
// Begins the measurement of a channel: stores the band's total busy time, which is subtracted at the end. Channel 0:
// ends the measurement.
void begin_busy_time_measurement(VSMP_ADAPTER *pAd, u8 channel)
{
    AUTO_CH_CTRL &ctrl = pAd->AutoChCtrl;
    ctrl.MeasuredCh = channel;
    if (!channel)
        return;
    ctrl.BusyAtStart = AsicGetChBusyCnt(pAd, HcGetBandByChannel(pAd, channel));
}

u32 dwell_ms(VSMP_ADAPTER *pAd) { return HcGetQloadCtrl(pAd)->FlgQloadAlarm == 1 ? 400 : 200; }

void dwell_on_channel(u32 ms) { may_sleep() ? msleep(ms) : os_msec_delay(ms); }

// --- random channel -------------------------------------------------------------------------------------------------
u8 random_5g_channel(VSMP_ADAPTER *pAd)
{
    const std::span<const CHANNEL_ENTRY> list = channels_of_band(pAd, TRUE);
    const bool wide = is_40mhz_configured(first_bss_of_band_or_main(pAd, TRUE)),
               radar_rules = pAd->CommonCfg.IEEE80211H;
    u8 usable[MAX_CHANNEL_ENTRIES];
    u32 num = 0;
    for (const CHANNEL_ENTRY &entry : list) {
        const bool fits = !wide || entry.Flags & CHANNEL_40M_CAP;
        if (!radar_rules ||
            (fits && CheckNonOccupancyChannel(pAd, entry.Channel) && !is_excluded_channel(pAd, entry.Channel)))
            usable[num++] = entry.Channel;
    }
    u8 channel = 0;
    if (num)
        channel = usable[RandomByte2(pAd) % num];
    else if (!pAd->BgndScanCtrl.SelectsForZeroWait)
        channel = get_channel_by_reference(pAd, 1);
    LOG(LOG_SEC, LOG_TRACE, "%s(): Select Channel %d\n", "QLAPAutoSelectChannel", channel);
    return channel;
}

} // namespace

void AutoChSelSwitchChannel(VSMP_ADAPTER *pAd, const CHANNELINFO &info, u8 scan)
{
    CHANNEL_SWITCH_CFG cfg{};
    cfg.ControlChannel = info.PrimChannel;
    cfg.CentralChannel = info.CenChannel;
    cfg.Bw = info.BW;
    cfg.ControlChannel2 =
        // The second segment of 80+80 MHz stays as it is.
        info.BW == BW_8080 ? channel_cfg_of_5g_radio(pAd).ControlChannel2 : 0;
    cfg.BandIdx = HcGetBandByChannel(pAd, info.PrimChannel);
    cfg.RxStream = rx_path_num_of_band(pAd, cfg.BandIdx);
    cfg.TxStream = tx_path_num_of_band(pAd, cfg.BandIdx);
    cfg.bScan = scan;
    cfg.bDnlCal = DfsSwitchCheck(pAd, info.PrimChannel);
    LOG(LOG_SEC, LOG_TRACE,
        "%s : Scan:%d, CenChannel:%d, BandIdx:%d, RxStream:%d, TxStream:%d, Bw:%d, ControlChannel:%d, "
        "ControlChannel2:%d\n",
        __func__, scan, cfg.CentralChannel, cfg.BandIdx, cfg.RxStream, cfg.TxStream, cfg.Bw, cfg.ControlChannel,
        cfg.ControlChannel2);
    HcSuspendMSDUTxByChannel(pAd, info.PrimChannel);
    pAd->archOps.archSwitchChannel(pAd, cfg);
    HcUpdateMSDUTxAllowByChannel(pAd, info.PrimChannel);
}

u8 APAutoSelectChannel(VSMP_ADAPTER *pAd, u32 algorithm, u8 is_5g)
{
    return pAd->phy_op->AutoCh(pAd, algorithm, is_5g);
}

u8 QLAPAutoSelectChannel(VSMP_ADAPTER *pAd, u32 algorithm, u8 is_5g)
{
    if (algorithm == CHOOSE_ANY && is_5g)
        return random_5g_channel(pAd);
    WDEV *wdev = const_cast<WDEV *>(first_bss_of_band_or_main(pAd, is_5g));
    init_channel_selection(pAd, wdev, is_5g);
    log_candidate_channel_count(pAd->AutoChCtrl, __func__, LOG_TRACE);
    for (const CHANNELINFO &info : channels_of(pAd->AutoChCtrl)) {
        if (!is_candidate(info))
            continue;
        AutoChSelSwitchChannel(pAd, info, TRUE);
        begin_busy_time_measurement(pAd, info.PrimChannel);
        dwell_on_channel(dwell_ms(pAd));
        UpdateChannelInfo(pAd, info.PrimChannel, algorithm, wdev);
    }
    return SelectBestChannel(pAd, algorithm, wdev);
}

void AutoChSelUpdateChannel(VSMP_ADAPTER *pAd, u8 channel, u8 is_5g)
{
    for (MBSS_ENTRY &mbss : bss_list(pAd)) {
        WDEV *wdev = &mbss.wdev;
        if (!supports_band(*wdev, is_5g))
            continue;
        wdev->channel = channel;
        const u8 side = wlan_config_get_ext_cha(wdev);
        if (!is_5g && is_40mhz_configured(wdev) && (side == EXT_CHA_ABOVE || side == EXT_CHA_BELOW) &&
            !ExtChCheck(pAd, channel, side))
            wlan_config_set_ext_cha(wdev, side == EXT_CHA_ABOVE ? EXT_CHA_BELOW : EXT_CHA_ABOVE);
    }
}

// --- results of a scan ----------------------------------------------------------------------------------------------
void APAutoChannelInit(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    init_channel_selection(pAd, wdev, is_5g_channel(wdev->channel));
    begin_busy_time_measurement(pAd, pAd->ScanCtrl.Channel);
}

void UpdateChannelInfo(VSMP_ADAPTER *pAd, u8 channel, u32 algorithm, WDEV *)
{
    constexpr u32 listened_ms = 400;
    AUTO_CH_CTRL &ctrl = pAd->AutoChCtrl;
    const u32 busy = AsicGetChBusyCnt(pAd, HcGetBandByChannel(pAd, channel)) - ctrl.BusyAtStart;
    const u32 false_cca = AsicGetCCACnt(pAd);
    const auto info = std::ranges::find(channels_of(ctrl), channel, &CHANNELINFO::PrimChannel);
    if (info != channels_of(ctrl).end() && channel == ctrl.MeasuredCh) {
        if (algorithm == CHOOSE_BY_FALSE_CCA) {
            ctrl.FalseCcaTotal += false_cca;
            info->FalseCCA = false_cca;
        }
        info->chanbusytime = u32(div64_u64(u64(busy) * 100, listened_ms));
        info->Measured = TRUE;
    }
    // During a normal scan (ap_scan.cpp), ScanCtrl.Channel is already the next channel.
    begin_busy_time_measurement(pAd, pAd->ScanCtrl.Channel);
}

static bool is_hidden_ssid(const char *ssid, u32 len)
{
    return std::all_of(ssid, ssid + len, [](char c) { return c == 0; });
}

static BSSINFO *AutoChBssSearchWithSSID(AUTO_CH_CTRL &ctrl, const BCN_IE_LIST &heard)
{
    const u32 len = std::min<u32>(heard.SsidLen, SSID_LEN_MAX);
    for (BSSINFO &bss : std::span(ctrl.BssInfoTab, ctrl.BssNr)) {
        const bool same_name = bss.SsidLen == len && os_equal_mem(bss.Ssid, heard.Ssid, len);
        if (is_5g_channel(bss.Channel) == is_5g_channel(heard.Channel) &&
            os_equal_mem(bss.Bssid, heard.Bssid, ADDR_LEN) &&
            (same_name || is_hidden_ssid(heard.Ssid, len) || is_hidden_ssid(bss.Ssid, bss.SsidLen)))
            return &bss;
    }
    return nullptr;
}

static BSSINFO *add_heard_bss(AUTO_CH_CTRL &ctrl, const BCN_IE_LIST &heard)
{
    if (ctrl.BssNr >= AUTO_CH_BSS_NUM)
        return nullptr;
    BSSINFO *bss = &ctrl.BssInfoTab[ctrl.BssNr++];
    os_zero_mem(bss, sizeof *bss);
    os_move_mem(bss->Bssid, heard.Bssid, ADDR_LEN);
    if (heard.SsidLen <= SSID_LEN_MAX && !is_hidden_ssid(heard.Ssid, heard.SsidLen)) {
        bss->SsidLen = heard.SsidLen;
        os_move_mem(bss->Ssid, heard.Ssid, heard.SsidLen);
    }
    return bss;
}

void store_bss_heard_on_channel(VSMP_ADAPTER *pAd, const BCN_IE_LIST *heard, s8 rssi)
{
    AUTO_CH_CTRL &ctrl = pAd->AutoChCtrl;
    if (!ctrl.MeasuredCh || heard->Channel != ctrl.MeasuredCh)
        return;
    BSSINFO *bss = AutoChBssSearchWithSSID(ctrl, *heard);
    if (!bss) {
        bss = add_heard_bss(ctrl, *heard);
        const auto info = std::ranges::find(channels_of(ctrl), heard->Channel, &CHANNELINFO::PrimChannel);
        if (bss && info != channels_of(ctrl).end())
            info->ApCnt++;
    }
    if (!bss)
        return;
    const auto *operation = reinterpret_cast<const HT_OPERATION *>(heard->AddHtInfo);
    const u8 side = heard->AddHtInfoLen ? operation->Info1 & HT_OP_OFFSET : 0;
    bss->Channel = heard->Channel;
    bss->ExtChOffset = side ? side : NO_SECONDARY;
    bss->Rssi = rssi;
}

u8 SelectBestChannel(VSMP_ADAPTER *pAd, u32 algorithm, WDEV *wdev)
{
    AUTO_CH_CTRL &ctrl = pAd->AutoChCtrl;
    CHANNEL_CHOICE choice{.channels = channels_of(ctrl),
                          .heard = std::span(ctrl.BssInfoTab, ctrl.BssNr),
                          .is_5g = ctrl.IsABand,
                          .random = RandomByte2(pAd),
                          .is_40mhz_configured = is_40mhz_configured(wdev),
                          .is_40mhz_operating = wlan_operate_get_ht_bw(wdev) == HT_BW_40M,
                          .operating_ext_cha = wlan_operate_get_ext_cha(wdev)};
    for (u32 i = 0; i < choice.channels.size(); i++)
        choice.too_busy |= u64(!QBSS_LoadIsBusyTimeAccepted(pAd, choice.channels[i].chanbusytime)) << i;
    ctrl.MeasuredCh = 0;

    u8 channel;
    if (algorithm <= CHOOSE_BY_AP_COUNT) {
        channel = choose_channel_by_ap_count(choice);
    } else if (algorithm == CHOOSE_BY_FALSE_CCA) {
        channel = choose_channel_by_false_cca(choice);
    } else {
        const BUSY_TIME_CHOICE quiet = choose_channel_by_busy_time(choice, vht_bw_of(wdev) == VHT_BW_80P80M);
        channel = quiet.channel;
        if (quiet.second_centre)
            pAd->CommonCfg.vht_cent_ch2 = quiet.second_centre;
    }
    const bool avoids_radar = pAd->BgndScanCtrl.SelectsForZeroWait;
    if (avoids_radar && channel && is_excluded_channel(pAd, channel))
        return 0;
    return channel || avoids_radar ? channel : GetFirstChByPhyMode(pAd, ctrl.IsABand ? WMODE_5G : WMODE_2G);
}

// --- state machine of the selection by busy time --------------------------------------------------------------------
static WDEV *requesting_wdev(VSMP_ADAPTER *pAd)
{
    return wdev_at(pAd, u8(pAd->AutoChCtrl.ScanWdevIdx)); // null if the index is -1
}

static void queue_switch_to_chosen_channel(VSMP_ADAPTER *pAd)
{
    AUTO_CH_CTRL &ctrl = pAd->AutoChCtrl;
    const WDEV *wdev = requesting_wdev(pAd);
    if (ctrl.NextChannel && wdev && queue_channel_switch(pAd, wdev, ctrl.NextChannel) != STATUS_OK) {
        LOG(LOG_SEC, LOG_ERROR, "%s : Fail to set channel !! \n", __func__);
        return; // AutoChannelSelCheck() tries again in the next second
    }
    ctrl.NextChannel = 0;
}

static void end_channel_selection_scan(VSMP_ADAPTER *pAd)
{
    pAd->Mlme.AutoChSelMachine.CurrState = AUTO_CH_SEL_ST_IDLE;
    pAd->ApCfg.AutoChannelAtBootup = 0; // otherwise scan_ch_restore() would select a channel
    pAd->AutoChCtrl.MeasuredCh = 0;
    scan_ch_restore(pAd, OPMODE_AP, requesting_wdev(pAd));
}

// Selects the best channel, and switches the band unless a client link needs the present channel. The radio returns to
// its operating channel first, because SelectBestChannel() may change vht_cent_ch2 to a segment that has had no CAC.
static void finish_channel_selection(VSMP_ADAPTER *pAd)
{
    AUTO_CH_CTRL &ctrl = pAd->AutoChCtrl;
    WDEV *wdev = requesting_wdev(pAd);
    end_channel_selection_scan(pAd);
    if (!wdev) // the interface was closed during the scan
        return;
    u8 &centre2 = pAd->CommonCfg.vht_cent_ch2;
    const u8 before = centre2, channel = SelectBestChannel(pAd, CHOOSE_BY_BUSY_TIME, wdev);
    LOG(LOG_SEC, LOG_OFF, "%s : Current channel = %d , selected new channel = %d\n", "AutoChSelScanNextChannel",
        wdev->channel, channel);
    const bool moves = channel != wdev->channel && !must_keep_link_channel(pAd, HcGetBandByWdev(wdev));
    // A band that stays on its channel also keeps its second segment of 80+80 MHz.
    if (!moves)
        centre2 = before;
    ctrl.NextChannel = moves ? channel : u8(0);
    queue_switch_to_chosen_channel(pAd);
}

static u8 AutoChSelFindScanChIdx(AUTO_CH_CTRL &ctrl, s32 after)
{
    for (u32 i = u32(after + 1); i < ctrl.ChannelListNum; i++)
        if (is_candidate(ctrl.ChannelInfo[i]))
            return u8(i);
    return NO_MORE_CHANNELS;
}

static void AutoChSelScanNextChannel(VSMP_ADAPTER *pAd)
{
    AUTO_CH_CTRL &ctrl = pAd->AutoChCtrl;
    if (ctrl.ScanChIdx == NO_MORE_CHANNELS) {
        finish_channel_selection(pAd);
        return;
    }
    const CHANNELINFO &info = ctrl.ChannelInfo[ctrl.ScanChIdx];
    pAd->Mlme.AutoChSelMachine.CurrState = AUTO_CH_SEL_ST_SCANNING;
    AutoChSelSwitchChannel(pAd, info, TRUE);
    begin_busy_time_measurement(pAd, info.PrimChannel);
    VSMPSetTimer(&ctrl.AutoChSelScanTimer, dwell_ms(pAd));
}

// Begins the scan. The BSSs send no beacons while the radio is on other channels. At the end, scan_ch_restore()
// switches the beacons on again.
static void AutoChSelScanReqAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *)
{
    AUTO_CH_CTRL &ctrl = pAd->AutoChCtrl;
    WDEV *wdev = requesting_wdev(pAd);
    if (pAd->Mlme.ApSyncMachine.CurrState == AP_SYNC_ST_SCANNING)
        return;
    VSMPCancelTimer(&ctrl.AutoChSelScanTimer, nullptr);
    if (!wdev) {
        pAd->ApScanRunning = FALSE;
        return;
    }
    init_channel_selection(
        pAd, wdev, supports_band(*wdev, TRUE) && (is_5g_channel(wdev->channel) || !supports_band(*wdev, FALSE)));
    log_candidate_channel_count(ctrl, "AutoChSelScanStart", LOG_ERROR);
    AsicDisableSync(pAd, HcGetBandByWdev(wdev));
    AsicDisableBcnSntReq(pAd, wdev);
    ctrl.ScanChIdx = AutoChSelFindScanChIdx(ctrl, -1);
    AutoChSelScanNextChannel(pAd);
}

static void AutoChSelScanTimeoutAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *)
{
    AUTO_CH_CTRL &ctrl = pAd->AutoChCtrl;
    UpdateChannelInfo(pAd, ctrl.MeasuredCh, CHOOSE_BY_BUSY_TIME, requesting_wdev(pAd));
    ctrl.ScanChIdx = AutoChSelFindScanChIdx(ctrl, ctrl.ScanChIdx);
    AutoChSelScanNextChannel(pAd);
}

static void AutoChSelScanCnclAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *)
{
    VSMPCancelTimer(&pAd->AutoChCtrl.AutoChSelScanTimer, nullptr);
    end_channel_selection_scan(pAd);
}

static void AutoChSelScanTimeout(void *, void *context, void *, void *)
{
    VSMP_ADAPTER *pAd = static_cast<VSMP_ADAPTER *>(context);
    MlmeEnqueue(pAd, AUTO_CH_SEL_STATE_MACHINE, AUTO_CH_SEL_MSG_SCAN_TIMEOUT, 0, nullptr, 0);
    MlmeWakeUp(pAd);
}

static constexpr StateMachineRow kRows[] = {
    {ANY_STATE, AUTO_CH_SEL_MSG_SCAN_REQ, AutoChSelScanReqAction},
    {AUTO_CH_SEL_ST_SCANNING, AUTO_CH_SEL_MSG_SCAN_TIMEOUT, AutoChSelScanTimeoutAction},
    {AUTO_CH_SEL_ST_SCANNING, AUTO_CH_SEL_MSG_SCAN_CNCL, AutoChSelScanCnclAction},
};

void AutoChSelInit(VSMP_ADAPTER *pAd)
{
    AUTO_CH_CTRL &ctrl = pAd->AutoChCtrl;
    VSMPInitTimer(pAd, &ctrl.AutoChSelScanTimer, vsmp_timer_callback<AutoChSelScanTimeout>, pAd, FALSE);
    init_state_machine(&pAd->Mlme.AutoChSelMachine, ctrl.Func, AUTO_CH_SEL_ST_NUM, AUTO_CH_SEL_MSG_NUM, kRows,
                       AUTO_CH_SEL_ST_IDLE);
}

void AutoChSelRelease(VSMP_ADAPTER *pAd)
{
    AUTO_CH_CTRL &ctrl = pAd->AutoChCtrl;
    VSMPReleaseTimer(&ctrl.AutoChSelScanTimer, nullptr);
    if (AutoChSelScanRunning(pAd))
        pAd->ApScanRunning = FALSE;
    pAd->Mlme.AutoChSelMachine.CurrState = AUTO_CH_SEL_ST_IDLE;
    ctrl.MeasuredCh = ctrl.NextChannel = 0;
}

bool AutoChSelScanStart(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    if (ScanRunning(pAd) || ate_running(pAd) || IsHcRadioCurStatOffByWdev(wdev) ||
        !MlmeEnqueue(pAd, AUTO_CH_SEL_STATE_MACHINE, AUTO_CH_SEL_MSG_SCAN_REQ, 0, nullptr, 0))
        return false;
    PartialScanInit(pAd); // only one scan may run: ends a partial scan
    pAd->AutoChCtrl.ScanWdevIdx = wdev->wdev_idx;
    pAd->ScanWdev = wdev;
    pAd->ApScanRunning = TRUE;
    MlmeWakeUp(pAd);
    return true;
}

bool AutoChSelScanRunning(VSMP_ADAPTER *pAd) { return pAd->Mlme.AutoChSelMachine.CurrState == AUTO_CH_SEL_ST_SCANNING; }

// --- periodic selection ---------------------------------------------------------------------------------------------
static bool has_stations_on_band(const VSMP_ADAPTER *pAd, u32 band)
{
    return std::ranges::any_of(pAd->MacTab.Content, [band](const MAC_TABLE_ENTRY &entry) {
        return entry.EntryType == ENTRY_TYPE_STA_CLIENT && entry.Sst == SST_ASSOC &&
               HcGetBandByWdev(entry.wdev) == band;
    });
}

static WDEV *first_active_bss_on_band(VSMP_ADAPTER *pAd, u32 band)
{
    for (MBSS_ENTRY &mbss : bss_list(pAd))
        if (mbss.wdev.DevInfo.Active && HcGetBandByWdev(&mbss.wdev) == band)
            return &mbss.wdev;
    return nullptr;
}

static void count_acs_seconds(AP_CFG &ap)
{
    for (u32 band = 0; band < HDEV_BAND_NUM; band++)
        ap.ACSCheckCount[band] += ap.ACSCheckTime[band] != 0;
}

static s32 band_due_for_selection(const VSMP_ADAPTER *pAd)
{
    const AP_CFG &ap = pAd->ApCfg;
    const u32 bands = pAd->CommonCfg.dbdc_mode ? HDEV_BAND_NUM : 1;
    for (u32 band = 0; band < bands; band++)
        if (ap.ACSCheckTime[band] && ap.ACSCheckCount[band] > ap.ACSCheckTime[band])
            return s32(band);
    return -1;
}

void AutoChannelSelCheck(VSMP_ADAPTER *pAd)
{
    AP_CFG &ap = pAd->ApCfg;
    if (pAd->AutoChCtrl.NextChannel)
        queue_switch_to_chosen_channel(pAd);
    if (!HcGetAmountOfBand(pAd) || (!ap.ACSCheckTime[0] && !ap.ACSCheckTime[1]) || ScanRunning(pAd))
        return;
    count_acs_seconds(ap);
    const s32 due = band_due_for_selection(pAd);
    if (due < 0)
        return;
    WDEV *wdev = first_active_bss_on_band(pAd, u32(due));
    // During a channel switch, the selection waits until the band is on its new channel.
    if (wdev && is_about_to_switch_channel(pAd, wdev))
        return;
    ap.ACSCheckCount[due] = 0;
    if (has_stations_on_band(pAd, u32(due)) || must_keep_link_channel(pAd, u8(due))) {
        LOG(LOG_SEC, LOG_OFF,
            "\33[41m%s(): Ignore ACS checking because has associated clients in current band%d\33[m\n", __func__, due);
        return;
    }
    LOG(LOG_SEC, LOG_TRACE, "%s(): Scanning channels for channel selection.\n", __func__);
    if (wdev && ap.AutoChannelAlg == CHOOSE_BY_BUSY_TIME)
        AutoChSelScanStart(pAd, wdev);
    else if (wdev)
        ApSiteSurvey_by_wdev(pAd, nullptr, SCAN_PASSIVE, TRUE, wdev);
}
