#include "ql_wifi/embedded/ap/stations/ap_tx_tuning.h"

#include "ql_wifi/embedded/ap/client/apcli_monitor.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/transmit/wmm_tuning.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wmm.h"
#include "ql_wifi/mcu/cmd_cr4.h"
#include "ql_wifi/mcu/cmd_sta_rec.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/txbf/airtime/vow.h"

#include <algorithm>

namespace {

// Stations to which many frames are sent count as heavy, at most HEAVY_MAX on a band. Frames count as short if their
// average length is below SHORT_FRAME_LEN, in bytes.
constexpr u32 HEAVY_MAX = 16, SHORT_FRAME_LEN = 61;
constexpr u8 BEST_EFFORT = 2; // access category in TX burst requests
constexpr u8 BURST_HEAVY = 2, BURST_SINGLE = 3, BURST_AMPDU = 5, BURST_STRONGER = 6;
constexpr u8 AMSDU_LONG = 1, AMSDU_MIXED = 2, AMSDU_FREE = 4; // A-MSDU sizes: values of AmsduLevel

struct TRAFFIC_LIMITS { // limits for one band
    u32 heavy_frames;   // a station counts as heavy if at least this many frames per second are sent to it
    u32 long_frames;    // frames count as long if their average length, in bytes, is at least this
    bool many_may_mix;  // true: a band with HEAVY_MAX (16) heavy stations never uses AMSDU_LONG
    u32 strong;         // Mbit/s. If a station receives at least this much, its interface gets the longest TXOP
};
constexpr TRAFFIC_LIMITS kLimits[] = {{101, 1025, false, 271}, {201, 1401, true, 611}}; // first 2.4 GHz, then 5 GHz

const TRAFFIC_LIMITS &traffic_limits_of(const WDEV *wdev) { return kLimits[is_5g_channel(wdev->channel)]; }
u32 bytes_to_mbit(u32 bytes) { return bytes >> 17; }

// Fields such as AmpduWdev store an interface as its slot + 1, not as a pointer, because the interface may be removed.
// 0: no interface.
u8 wdev_slot_of(const WDEV *wdev) { return wdev ? u8(wdev->wdev_idx + 1) : u8(0); }
WDEV *wdev_in_slot(const VSMP_ADAPTER *pAd, u8 slot) { return slot ? wdev_at(pAd, slot - 1u) : nullptr; }

void set_tx_burst_interface(VSMP_ADAPTER *pAd, u8 *in_use, const WDEV *wanted, u8 priority, u16 txop)
{
    const u8 slot = wdev_slot_of(wanted);
    if (*in_use == slot)
        return;
    disable_tx_burst(pAd, wdev_in_slot(pAd, *in_use), BEST_EFFORT, priority, 0);
    enable_tx_burst(pAd, wdev_in_slot(pAd, slot), BEST_EFFORT, priority, txop);
    *in_use = slot;
}

bool has_weak_chain(const VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY &entry)
{
    constexpr s32 weak = -70, unused = -127, apart = 10;
    for (u32 chain = 0; chain < std::size(entry.AvgRssi); chain++) {
        const s32 rssi = entry.AvgRssi[chain];
        if (rssi < weak && rssi != unused && rssi + apart <= pAd->AvgRssi[chain])
            return true;
    }
    return false;
}

// --- error rate and RTS ---------------------------------------------------------------------------------------------
// Returns how far a counter has advanced. After a reset of the chip, its counters start again at 0.
constexpr u32 counter_increase(u32 seen, u32 now) { return now >= seen ? now - seen : now; }

// Calculates the error rate of A-MPDUs in the last second. False: no frame was acknowledged.
bool get_ampdu_error_rate(const VSMP_ADAPTER *pAd, u32 band, u32 *percent)
{
    const AP_TX_TUNING &tuning = pAd->ApTxTuning[band];
    const u64 success = counter_increase(tuning.LastAmpduSuccessNum, pAd->Ampdu[band].Success);
    const u64 fail = counter_increase(tuning.LastAmpduFailNum, pAd->Ampdu[band].Fail);
    if (!success)
        return false;
    *percent = u32(div64_u64(fail * 100, fail + success));
    return true;
}

void adjust_rts_by_error_rate(VSMP_ADAPTER *pAd, u32 band, WDEV *wdev)
{
    constexpr u32 high_percent = 3;
    u8 &off = pAd->ApTxTuning[band].RtsOff;
    u32 per;
    if (!get_ampdu_error_rate(pAd, band, &per) || off != (per >= high_percent))
        return;
    if (AsicRtsOnOff(wdev, per >= high_percent) != STATUS_OK) // the next attempt follows a second later
        return;
    off = per < high_percent;
    LOG(LOG_SEC, LOG_TRACE, off ? "%s(): disable RTS, per=%lu\n" : "%s(): enable RTS, per=%lu\n", __func__, per);
}

// --- sizes of A-MSDUs -----------------------------------------------------------------------------------------------
u8 wanted_amsdu_level(const BAND_TRAFFIC &traffic, u32 frame_len)
{
    const TRAFFIC_LIMITS &limits = traffic_limits_of(traffic.heavy_wdev);
    if (traffic.heavy < 2 || frame_len < SHORT_FRAME_LEN)
        return AMSDU_FREE;
    const bool mixed = limits.many_may_mix && traffic.heavy == HEAVY_MAX;
    return !mixed && frame_len >= limits.long_frames ? AMSDU_LONG : AMSDU_MIXED;
}

void dynamic_amsdu_protect_adjust(VSMP_ADAPTER *pAd, const BAND_TRAFFIC &traffic, const TRAFFIC &all)
{
    const u8 level = wanted_amsdu_level(traffic, all.frame_len);
    if (level == pAd->AmsduLevel)
        return;
    LOG(LOG_SEC, LOG_TRACE, "%s(): change amsdu %d to %d\n", __func__, pAd->AmsduLevel, level);
    if (pAd->vow_cfg.en_airtime_fairness && !vow_watf_is_enabled(pAd)) {
        const bool restore = level == AMSDU_FREE || all.weak >= 2 || traffic.heavy != HEAVY_MAX;
        VSMP_SET_STA_DWRR_QUANTUM(pAd, restore, restore ? u8(0) : pAd->vow_cfg.vow_sta_frr_quantum);
    }
    if (QlCmdCr4Set(pAd, 0x0D, 0xFF, 4) == STATUS_OK) // otherwise, the next attempt follows a second later
        pAd->AmsduLevel = level;
}

// --- larger A-MPDUs and longer TXOPs --------------------------------------------------------------------------------
// Restores the normal queue settings of all interfaces of the band, not only of the interface that had larger A-MPDUs:
// other interfaces share its queues.
void restore_ampdu_settings(VSMP_ADAPTER *pAd, u32 band)
{
    bool done = true;
    for (WDEV *wdev : pAd->wdev_list) {
        const EDCA_SET *edca = wdev && HcGetBandByWdev(wdev) == band ? HcGetEdca(pAd, wdev) : nullptr;
        done &= !edca || AsicAmpduEfficiencyAdjust(wdev, edca->Aifsn[0]) == STATUS_OK;
    }
    if (done) // otherwise, the next attempt follows a second later
        pAd->ApTxTuning[band].AmpduWdev = 0;
}

u16 wanted_txop(const VSMP_ADAPTER *pAd, const BAND_TRAFFIC &traffic)
{
    if (!traffic.best_wdev)
        return 0;
    if (pAd->CommonCfg.dbdc_mode && traffic.best_tx >= traffic_limits_of(traffic.best_wdev).strong)
        return 0xFE;
    return traffic.best_tx >= 61 && traffic.best_tx <= 119 ? 0x60 : 0;
}

void enlarge_ampdu_and_txop(VSMP_ADAPTER *pAd, AP_TX_TUNING &tuning, WDEV *wdev, u16 txop)
{
    constexpr u8 full = 0x0F;
    if (!tuning.AmpduWdev && query_tx_burst_prio(pAd, wdev) < BURST_STRONGER &&
        AsicAmpduEfficiencyAdjust(wdev, full) == STATUS_OK)
        tuning.AmpduWdev = wdev_slot_of(wdev);
    if (tuning.Txop != txop)
        set_tx_burst_interface(pAd, &tuning.TxopWdev, nullptr, BURST_AMPDU, 0);
    set_tx_burst_interface(pAd, &tuning.TxopWdev, wdev, BURST_AMPDU, txop);
    tuning.Txop = txop;
}

void adjust_ampdu_and_txop(VSMP_ADAPTER *pAd, u32 band, const BAND_TRAFFIC &traffic)
{
    constexpr u32 high_percent = 5;
    AP_TX_TUNING &tuning = pAd->ApTxTuning[band];
    const char *name = is_5g_channel(traffic.wdev->channel) ? "dynamic_ampdu_efficiency_adjust_5G"
                                                            : "dynamic_ampdu_efficiency_adjust_2G";
    u32 per = 0;
    get_ampdu_error_rate(pAd, band, &per);
    tuning.LastAmpduSuccessNum = pAd->Ampdu[band].Success;
    tuning.LastAmpduFailNum = pAd->Ampdu[band].Fail;
    if (per >= high_percent) {
        if (tuning.AmpduWdev && query_tx_burst_prio(pAd, traffic.wdev) >= BURST_STRONGER)
            restore_ampdu_settings(pAd, band);
        LOG(LOG_SEC, LOG_TRACE, "%s[%d]per=%lu\n", name, band, per);
        return;
    }
    const u16 txop = wanted_txop(pAd, traffic);
    LOG(LOG_SEC, LOG_TRACE, "%s[%d]per=%lu,tx=%d M,(%d,%d,%d)\n\r", name, band, per, traffic.best_tx,
        tuning.AmpduWdev != 0, tuning.TxopWdev != 0, txop);
    if (txop) {
        enlarge_ampdu_and_txop(pAd, tuning, traffic.best_wdev, txop);
        return;
    }
    if (tuning.AmpduWdev)
        restore_ampdu_settings(pAd, band);
    set_tx_burst_interface(pAd, &tuning.TxopWdev, nullptr, BURST_AMPDU, 0);
    tuning.Txop = 0;
}

// --- features that all stations must support ------------------------------------------------------------------------
void update_rdg_and_burst_mode(VSMP_ADAPTER *pAd)
{
    const bool rdg = pAd->CommonCfg.HtRdg && pAd->MacTab.fAllStationRdg[0];
    if (rdg != flags_any(&pAd->Flags, fVSMP_ADAPTER_RDG_ACTIVE))
        AsicSetRDG(pAd, WCID_NONE, 0, rdg, rdg);
    const bool burst = pAd->CommonCfg.RaBurstMode && pAd->MacTab.fAllStationGainGoodMCS;
    if (burst == flags_any(&pAd->Flags, fVSMP_ADAPTER_BURST_MODE))
        return;
    (burst ? flags_set : flags_clear)(&pAd->Flags, fVSMP_ADAPTER_BURST_MODE);
    AsicSetVesnorBurstMode(pAd, burst);
}

} // namespace

void add_station_traffic(VSMP_ADAPTER *pAd, TRAFFIC *all, const MAC_TABLE_ENTRY &entry)
{
    // mostly: only stations that receive at least this percentage of their traffic are considered. burst_from: a
    // station may get TX bursts from this throughput on, in Mbit/s.
    constexpr u32 mostly = 71, burst_from = 51;
    BAND_TRAFFIC &traffic = all->band[HcGetBandByWdev(entry.wdev)];
    const u64 bytes = u64(entry.AvgTxBytes) + entry.AvgRxBytes;
    const bool mostly_sent = bytes && div64_u64(u64(entry.AvgTxBytes) * 100, bytes) >= mostly;
    const u32 tx = bytes_to_mbit(entry.AvgTxBytes);

    traffic.stations++;
    traffic.wdev = entry.wdev;
    all->weak += has_weak_chain(pAd, entry);
    if (pAd->CommonCfg.dbdc_mode && entry.AvgTxCount) {
        const u32 len = entry.AvgTxBytes / entry.AvgTxCount;
        if (len >= 64 && len <= 2000)
            all->frame_len = all->frame_len ? (all->frame_len + len) / 2 : len;
    }
    if (!mostly_sent)
        return;
    if (!is_5g_channel(entry.wdev->channel) && tx >= burst_from && tx_check_for_agg_adjust(pAd, &entry) &&
        all->burst_stations++ == 0)
        all->burst_wdev = entry.wdev;
    if (entry.AvgTxCount >= traffic_limits_of(entry.wdev).heavy_frames) {
        traffic.heavy = std::min(traffic.heavy + 1, HEAVY_MAX);
        traffic.heavy_wdev = entry.wdev;
    }
    if (tx > traffic.best_tx) {
        traffic.best_tx = tx;
        traffic.best_wdev = entry.wdev;
    }
}

void adjust_bursts_and_aggregation(VSMP_ADAPTER *pAd, const TRAFFIC &all)
{
    for (u32 i = 0; i < MAX_APCLI_NUM; i++)
        if (const LINK_TRAFFIC &link = all.link[i]; link.is_up)
            apcli_dync_txop_alg(pAd, &pAd->ApCfg.ApCliTab[i].wdev, bytes_to_mbit(link.tx), bytes_to_mbit(link.rx));
    set_tx_burst_interface(pAd, &pAd->SingleReceiverBurstWdev, all.burst_stations == 1 ? all.burst_wdev : nullptr,
                           BURST_SINGLE, 0xFE);
    for (u32 band = 0; band < HDEV_BAND_NUM; band++) {
        const BAND_TRAFFIC &traffic = all.band[band];
        set_tx_burst_interface(pAd, &pAd->ApTxTuning[band].ManyReceiversBurstWdev,
                               traffic.heavy == HEAVY_MAX ? traffic.heavy_wdev : nullptr, BURST_HEAVY, 0);
    }
    if (!all.band[0].heavy != !all.band[1].heavy) {
        const u32 band = all.band[0].heavy ? 0 : 1;
        dynamic_amsdu_protect_adjust(pAd, all.band[band], all);
        adjust_rts_by_error_rate(pAd, band, all.band[band].heavy_wdev);
    }
    for (u32 band = 0; band < HDEV_BAND_NUM; band++)
        if (all.band[band].stations)
            adjust_ampdu_and_txop(pAd, band, all.band[band]);
    update_rdg_and_burst_mode(pAd);
}
