#include "ql_wifi/embedded/ap/channel/ap_qload.h"

#include "ql_wifi/embedded/ap/stations/ap_maintenance.h"
#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/tasks/cmd_queue.h"
#include "ql_wifi/embedded/mgmt/disconnect_station.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_host.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"

#include <algorithm>
#include <utility>

namespace {

constexpr u8 FIRST_BAND = 0;

u8 rf_cap_of_channel(u8 channel) { return is_5g_channel(channel) ? RF_CAP_5G : RF_CAP_2G; }
void clear_busy_histograms(QLOAD_CTRL *load)
{
    os_zero_mem(load->PriBusyHistogram, sizeof load->PriBusyHistogram);
    os_zero_mem(load->SecBusyHistogram, sizeof load->SecBusyHistogram);
}

void set_busy_threshold(QLOAD_CTRL *load, u32 period_ms)
{
    load->BusyTimeThreshold = u32(div64_u64(u64(period_ms) * load->AlarmTimeThreshold, 100)) << 10;
}

// --- alarm: the channel is too busy ---------------------------------------------------------------------------------
// Deauthenticates the first band's stations that support 20/40 MHz coexistence. Their BSSs are about to change to
// 20 MHz, and another network may still offer 40 MHz.
void deauth_coexistence_stations(VSMP_ADAPTER *pAd)
{
    for (u32 wcid = 1; wcid < HcGetMaxStaNum(pAd); wcid++) {
        const MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[wcid];
        if (entry.EntryType != ENTRY_TYPE_STA_CLIENT || entry.Sst != SST_ASSOC || !entry.BssCoexistSupport ||
            HcGetBandByWdev(entry.wdev) != FIRST_BAND)
            continue;
        disconnect_and_delete_station(pAd, &entry, FrameKind::Deauth, REASON_LEAVING, [&entry](Status status) {
            if (status == STATUS_NO_RESOURCE) {
                LOG(LOG_SEC, LOG_TRACE, " MlmeAllocateMemory fail  ..\n");
                return false;
            }
            LOG(LOG_SEC, LOG_TRACE, "qbss> Alarm! Deauth the station %pM\n", entry.Addr);
            return true;
        });
    }
}

void deauth_coexistence_stations_and_narrow_bss(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    LOG(LOG_SEC, LOG_TRACE, "qbss> Alarm! Change to 20 bw...\n");
    deauth_coexistence_stations(pAd);
    wlan_operate_set_ht_bw(wdev, HT_BW_20M);
    wlan_operate_set_ext_cha(wdev, EXT_CHA_NONE);
    HcGetQloadCtrl(pAd)->AlarmIssued = TRUE;
    UpdateBeaconHandler(pAd, wdev, BCN_REASON_IE_CHANGE);
}

// Narrows the first band's BSSs to 20 MHz. If a BSS already uses 20 MHz, the command thread selects another channel for
// the band. If no BSS was narrowed, the load is not measured until this selection has ended.
void handle_qbss_load_alarm(VSMP_ADAPTER *pAd, QLOAD_CTRL *load)
{
    load->FlgQloadAlarm = TRUE;
    load->AlarmTotal++;
    bool is_done = false, is_narrow = false;
    for (MBSS_ENTRY &mbss : bss_list(pAd)) {
        WDEV *wdev = &mbss.wdev;
        if (!HcIsRadioAcq(wdev) || HcGetBandByWdev(wdev) != FIRST_BAND)
            continue;
        if (wlan_operate_get_ext_cha(wdev) && wlan_operate_get_ht_bw(wdev)) {
            deauth_coexistence_stations_and_narrow_bss(pAd, wdev);
            is_done = true;
        } else {
            is_narrow = true;
        }
    }
    bool is_awaited = false;
    if (is_narrow) {
        LOG(LOG_SEC, LOG_TRACE, "qbss> Alarm! Switch channel...\n");
        is_awaited = VSEnqueueInternalCmd(pAd, CMDTHREAD_CHAN_RESCAN, nullptr, 0) == STATUS_OK;
    }
    if (is_done || !is_awaited)
        QBSS_LoadAlarmResume(pAd);
}

void trigger_load_alarm_if_busy(VSMP_ADAPTER *pAd, QLOAD_CTRL *load, bool is_busy)
{
    constexpr u8 hold_off = 100;
    if (!load->AlarmTimeThreshold) {
        load->OverThresholdCount = load->AlarmHoldOff = load->AlarmIssued = 0;
        return;
    }
    bool fires = false;
    if (!is_busy)
        load->OverThresholdCount = 0;
    else if (!load->AlarmHoldOff)
        fires = ++load->OverThresholdCount >= load->AlarmNumThreshold;
    if (fires)
        load->AlarmHoldOff = 1;
    if (load->AlarmHoldOff && ++load->AlarmHoldOff >= hold_off)
        load->AlarmHoldOff = load->OverThresholdCount = 0;
    if (fires)
        handle_qbss_load_alarm(pAd, load);
}

// --- measurement on one band ----------------------------------------------------------------------------------------
// Begins a measurement period, and returns the length of the last period in ms, or the beacon period if this length is
// not known. If the length has changed, the threshold of the alarm changes with it.
u32 begin_load_period(const VSMP_ADAPTER *pAd, QLOAD_CTRL *load, u32 now)
{
    constexpr u32 tick_ms = 10;
    u32 period = std::max<u32>(pAd->CommonCfg.BeaconPeriod, 1);
    if (now && load->LastUpdateTick && load->LastUpdateTick < now) {
        period = (now - load->LastUpdateTick) * tick_ms;
        if (period != load->MeasuredPeriod) {
            set_busy_threshold(load, period);
            load->MeasuredPeriod = period;
        }
    }
    load->LastUpdateTick = now;
    return period;
}

void add_to_busy_histogram(u32 (&histogram)[QLOAD_BUCKET_NUM], u32 busy, u32 period)
{
    histogram[std::min<u32>((busy >> 10) * QLOAD_BUCKET_NUM / period, QLOAD_BUCKET_NUM - 1)]++;
}

bool is_over_busy_threshold(const QLOAD_CTRL &load, u32 busy)
{
    return load.AlarmTimeThreshold && load.BusyTimeThreshold && busy >= load.BusyTimeThreshold;
}

void update_channel_utilization(QLOAD_CTRL *load)
{
    constexpr u32 second = 1000000;
    load->PriBusySum += load->LastPriBusyTime;
    if (++load->SampleCount < load->SamplesPerUtilization)
        return;
    const u64 share = div64_u64(u64(load->PriBusySum) * 255, load->SamplesPerUtilization * second);
    load->ChannelUtilization = u8(std::min<u64>(share, 255));
    load->SampleCount = 0;
    load->PriBusySum = 0;
}

void update_channel_load(VSMP_ADAPTER *pAd, QLOAD_CTRL *load, u8 band, bool is_wide, u32 now)
{
    if (!load || !load->LoadEnabled || load->FlgQloadAlarm == 1)
        return;
    const u32 period = begin_load_period(pAd, load, now);
    const u32 total = update_ch_busy_total(pAd, band), since = total - load->LastSecBusyTotal;
    load->LastSecBusyTotal = total;
    bool is_busy = false;
    if (is_wide) {
        load->LastSecBusyTime = since;
        add_to_busy_histogram(load->SecBusyHistogram, since, period);
        is_busy = is_over_busy_threshold(*load, since);
    }
    load->LastPriBusyTime = pAd->OneSecMibBucket.ChannelBusyTime[band]; // this value covers a whole second
    const u32 primary = u32(div64_u64(u64(load->LastPriBusyTime) * period, 1000));
    add_to_busy_histogram(load->PriBusyHistogram, primary, period);
    update_channel_utilization(load);
    trigger_load_alarm_if_busy(pAd, load, is_busy || is_over_busy_threshold(*load, primary));
}

} // namespace

void QBSS_LoadInit(VSMP_ADAPTER *pAd)
{
    for (HDEV_PHY_CTRL &phy : pAd->pHdevCfg->PhyCtrl)
        os_zero_mem(&phy.QloadCtrl, sizeof phy.QloadCtrl);
    for (const MBSS_ENTRY &mbss : bss_list(pAd)) {
        QLOAD_CTRL *load =
            mbss.wdev.bWmmCapable ? HcGetQloadCtrlByRf(pAd, rf_cap_of_channel(mbss.wdev.channel)) : nullptr;
        if (!load || load->LoadEnabled)
            continue;
        load->LoadEnabled = TRUE;
        load->SamplesPerUtilization = 5;
        load->AlarmNumThreshold = 10;
        load->LastSecBusyTotal = update_ch_busy_total(pAd, load != HcGetQloadCtrl(pAd));
        AsicSetChBusyStat(pAd, TRUE);
        QBSS_LoadAlarmReset(pAd);
    }
}

void QBSS_LoadUpdate(VSMP_ADAPTER *pAd, u32 now)
{
    BhOff guard; // the beacon tasklet must not run this function while HwCtrlHandleUpdateBeacon() runs it in a thread
    QLOAD_CTRL *first = HcGetQloadCtrl(pAd);
    if (!pAd->CommonCfg.dbdc_mode) {
        update_channel_load(pAd, first, FIRST_BAND, HcGetBwByRf(pAd, HcGetRadioRfIC(pAd)) > BW_20, now);
        return;
    }
    for (const u8 rf : {RF_CAP_2G, RF_CAP_5G}) {
        QLOAD_CTRL *load = HcGetQloadCtrlByRf(pAd, rf);
        update_channel_load(pAd, load, load != first, HcGetBwByRf(pAd, rf) > BW_20, now);
    }
}

void QBSS_LoadStatusClear(VSMP_ADAPTER *pAd, u8 channel)
{
    QLOAD_CTRL *load =
        pAd->CommonCfg.dbdc_mode ? HcGetQloadCtrlByRf(pAd, rf_cap_of_channel(channel)) : HcGetQloadCtrl(pAd);
    if (!load)
        return;
    clear_busy_histograms(load);
    load->PriBusySum = 0;
    load->AlarmIssued = load->OverThresholdCount = 0;
}

struct BSS_LOAD {
    u8 Id, Len;
    le16 Stations;
    u8 ChannelUtilization;
    le16 AdmissionCapacity;
};
WIRE_SIZE(BSS_LOAD, 7);

u32 QBSS_LoadElementAppend(VSMP_ADAPTER *pAd, u8 *out, const QLOAD_CTRL *load)
{
    if (!load->LoadEnabled)
        return 0;
    const BSS_LOAD element{11, 5, MacTableAssocStaNumGet(pAd), load->ChannelUtilization, 0x7A12};
    os_move_mem(out, &element, sizeof element);
    return sizeof element;
}

// --- alarm ----------------------------------------------------------------------------------------------------------
void QBSS_LoadAlarmReset(VSMP_ADAPTER *pAd)
{
    QLOAD_CTRL *load = HcGetQloadCtrl(pAd);
    load->AlarmIssued = load->AlarmHoldOff = load->FlgQloadAlarm = 0;
    load->AlarmTotal = 0;
    set_busy_threshold(load, pAd->CommonCfg.BeaconPeriod);
}

void QBSS_LoadAlarmResume(VSMP_ADAPTER *pAd) { HcGetQloadCtrl(pAd)->FlgQloadAlarm = FALSE; }

bool QBSS_LoadIsAlarmIssued(VSMP_ADAPTER *pAd) { return std::exchange(HcGetQloadCtrl(pAd)->AlarmIssued, FALSE); }

bool QBSS_LoadIsBusyTimeAccepted(VSMP_ADAPTER *pAd, u32 busy_time)
{
    const QLOAD_CTRL *load = HcGetQloadCtrl(pAd);
    return !load->AlarmTimeThreshold || busy_time < load->BusyTimeThreshold;
}

// --- private commands -----------------------------------------------------------------------------------------------

static bool Set_QloadClr_Proc(VSMP_ADAPTER *pAd, char *)
{
    QBSS_LoadStatusClear(pAd, 1);
    QBSS_LoadStatusClear(pAd, 36);
    return true;
}

static bool Set_QloadAlarmTimeThreshold_Proc(VSMP_ADAPTER *pAd, char *value)
{
    QLOAD_CTRL *load = HcGetQloadCtrl(pAd);
    load->AlarmTimeThreshold = u8(parse_number(value));
    QBSS_LoadAlarmReset(pAd);
    load->MeasuredPeriod = pAd->CommonCfg.BeaconPeriod;
    return true;
}

static bool Set_QloadAlarmNumThreshold_Proc(VSMP_ADAPTER *pAd, char *value)
{
    HcGetQloadCtrl(pAd)->AlarmNumThreshold = u8(parse_number(value));
    return true;
}

static void show_busy_histogram(const u32 (&histogram)[QLOAD_BUCKET_NUM], const char *title, u32 step)
{
    LOG(LOG_SEC, LOG_OFF, title);
    for (u32 i = 0; i < QLOAD_BUCKET_NUM; i++)
        LOG(LOG_SEC, LOG_OFF, "\t%dms ~ %dms\t\t%d\n", i * step, (i + 1) * step, histogram[i]);
}

static bool Show_QoSLoad_Proc(VSMP_ADAPTER *pAd, char *)
{
    const QLOAD_CTRL *load = HcGetQloadCtrl(pAd);
    const u32 step = pAd->CommonCfg.BeaconPeriod / QLOAD_BUCKET_NUM;
    show_busy_histogram(load->PriBusyHistogram, "\n\tPrimary Busy Time\tTimes\n", step);
    show_busy_histogram(load->SecBusyHistogram, "\n\tSecondary Busy Time\tTimes\n", step);
    LOG(LOG_SEC, LOG_OFF, "\n");
    return true;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"qloadclr", Set_QloadClr_Proc},
    {"qloadalarmtimethres", Set_QloadAlarmTimeThreshold_Proc},
    {"qloadalarmnumthres", Set_QloadAlarmNumThreshold_Proc},
};
static constexpr PRIV_CMD_ENTRY kShow[] = {{"qload", Show_QoSLoad_Proc}};
const COMMAND_FILE qload_cmds{.set = kSet, .show = kShow};
