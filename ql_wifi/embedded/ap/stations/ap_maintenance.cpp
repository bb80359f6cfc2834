#include "ql_wifi/embedded/ap/stations/ap_maintenance.h"

#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/ap/stations/ap_tx_tuning.h"
#include "ql_wifi/embedded/common/beacon/tim.h"
#include "ql_wifi/embedded/common/frames/action.h"
#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/embedded/common/power/rssi.h"
#include "ql_wifi/embedded/common/power_save/uapsd.h"
#include "ql_wifi/embedded/common/tasks/mlme_periodic.h"
#include "ql_wifi/embedded/common/transmit/tx_dequeue.h"
#include "ql_wifi/embedded/common/transmit/tx_swq.h"
#include "ql_wifi/embedded/mgmt/disconnect_station.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>
#include <utility>

namespace {

struct STATION_SUMMARY { // values that one pass over all stations collects
    TRAFFIC traffic;
    u16 non_gf[WDEV_NUM_MAX]; // stations without greenfield support, by interface
    u16 asleep;               // bit n: a station of BSS n is marked as asleep (PsMode)
};

// --- capabilities that all stations have in common ------------------------------------------------------------------
void reset_table_flags_and_band_counters(VSMP_ADAPTER *pAd)
{
    MAC_TABLE &table = pAd->MacTab;
    table.fAnyStationInPsm = table.fAnyStaFortyIntolerant = FALSE;
    table.fAllStationGainGoodMCS = TRUE;
    for (u32 band = 0; band < HDEV_BAND_NUM; band++) {
        table.fAllStationRdg[band] = TRUE;
        table.fAnyStationIsLegacy[band] = table.fAnyStation20Only[band] = table.fAnyStationNonGF[band] = FALSE;
        SMART_CARRIER_SENSE_CTRL &scs = pAd->SCSCtrl[band];
        scs.OneSecTxCount = scs.OneSecRxCount = 0;
        scs.SCSMinRssi = 0;
    }
}

void add_station_to_summary(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY &entry, STATION_SUMMARY *pass)
{
    MAC_TABLE &table = pAd->MacTab;
    const u8 band = HcGetBandByWdev(entry.wdev), mode = entry.MaxHTPhyMode.MODE, mcs = entry.HTPhyMode.MCS;
    table.fAnyStationIsLegacy[band] |= mode <= MODE_OFDM;
    table.fAnyStation20Only[band] |= entry.MaxHTPhyMode.BW == BW_20;
    table.fAnyStaFortyIntolerant |= entry.FortyMhzIntolerant != 0;
    table.fAllStationRdg[band] &= (entry.CapFlags & STA_CAP_RDG) != 0;
    table.fAllStationGainGoodMCS &= mcs == 32 || mcs % 8 >= 2;
    if (mode == MODE_HTGREENFIELD)
        return;
    table.fAnyStationNonGF[band] = TRUE;
    if (entry.wdev->wdev_idx >= 0 && entry.wdev->wdev_idx < s8(WDEV_NUM_MAX))
        pass->non_gf[entry.wdev->wdev_idx]++;
}

void add_to_band_statistics(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY &entry)
{
    SMART_CARRIER_SENSE_CTRL &scs = pAd->SCSCtrl[HcGetBandByWdev(entry.wdev)];
    scs.OneSecTxCount += entry.OneSecTxBytes;
    scs.OneSecRxCount += entry.OneSecRxBytes;
    const s8 *rssi = entry.AvgRssi;
    if (scs.SCSEnable == 1)
        scs.SCSMinRssi = std::min(scs.SCSMinRssi, VSMPMinRssi(pAd, rssi[0], rssi[1], rssi[2], rssi[3]));
}

void update_average_and_reset_counter(u32 *avg, u32 *second)
{
    *avg = *avg ? u32((u64(*avg) + *second) / 2) : *second;
    *second = 0;
}

// --- client links ---------------------------------------------------------------------------------------------------
void maintain_link_or_repeater_client(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY &entry, STATION_SUMMARY *pass)
{
    constexpr u32 silent_s = 480;
    LINK_TRAFFIC &traffic = pass->traffic.link[entry.func_tb_idx % MAX_APCLI_NUM];
    entry.ConnectSeconds++;
    traffic.tx += entry.AvgTxBytes;
    traffic.rx += entry.AvgRxBytes;
    if (entry.EntryType == ENTRY_TYPE_REPEATER_CLI) {
        // Disconnects the repeater client of a wired host after 480 s without a packet, because nothing reports that
        // such a host has left. The client of a station ends with the station, and the client of the bridge never ends
        // here.
        const bool goes_unseen = entry.ReptCliOnWire && !entry.ReptCliIsBridge;
        if (pAd->ApCfg.RepeaterEnable && ++entry.Activity > silent_s && goes_unseen && pAd->pRepeaterCliPool &&
            entry.ReptCliIdx < MAX_REPT_CLI_NUM) {
            entry.Activity = 0; // prevents a second request while the client is being disconnected
            disconnect_repeater_client(pAd, pAd->pRepeaterCliPool[entry.ReptCliIdx].RealMac,
                                       APCLI_DISCONNECT_SUB_REMOVE_STA);
        }
        return;
    }
    traffic.is_up = TRUE;
    if (pAd->Mlme.OneSecPeriodicRound % 10 == 8)
        ApCliVSMPSendNullFrame(pAd, pAd->MacTab.tr_entry[entry.wcid].CurrTxRate, (entry.CapFlags & STA_CAP_WMM) != 0,
                               &entry, FALSE);
}

// --- idle time, and reasons to disconnect a station -----------------------------------------------------------------
void update_idle_and_connect_time(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY &entry)
{
    constexpr u32 busy_frames = 11;
    if (entry.AvgTxCount) { // AsicTxCntUpdate() updates LifeCheckCount and HasAcked from the chip's counters
        TX_CNT_INFO sent;
        AsicTxCntUpdate(pAd, entry.wcid, &sent);
    }
    // Many transmitted frames count as activity only if the station has acknowledged one of them. Otherwise the station
    // may be asleep, or have left.
    if (entry.AvgTxCount >= busy_frames && std::exchange(entry.HasAcked, u8(FALSE)))
        entry.IdleSeconds = 0;
    if (entry.IdleSeconds++ == 0)
        entry.KeepAliveCount = 0;
    entry.ConnectSeconds++;
}

bool has_association_timed_out(const MAC_TABLE_ENTRY &entry)
{
    return entry.Sst != SST_ASSOC && entry.IdleSeconds >= entry.AssocTimeout;
}

void send_keep_alive_if_due(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY &entry)
{
    const u16 period = entry.pMbss->StationKeepAliveTime;
    if (!period || entry.IdleSeconds < period)
        return;
    const bool is_due = entry.KeepAliveCount == 0;
    entry.KeepAliveCount = u16((entry.KeepAliveCount + 1) % period);
    const TR_ENTRY &tr = pAd->MacTab.tr_entry[entry.wcid];
    if (is_due && tr.PsMode)
        set_tim_bit(entry.pMbss, entry.Aid, true);
    else if (is_due)
        VsmpEnqueueNullFrame(pAd, entry.Addr, tr.CurrTxRate, u8(entry.Aid), entry.func_tb_idx,
                             (entry.CapFlags & STA_CAP_WMM) != 0, FALSE, 0);
}

bool is_rssi_too_low(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY &entry)
{
    const s8 least = entry.pMbss->RssiLowForStaKickOut, rssi = VSMPAvgRssi(pAd, entry.wdev, entry.AvgRssi);
    if (!least || rssi >= least || rssi <= RSSI_NOTHING_HEARD)
        return false;
    LOG(LOG_SEC, LOG_WARN, "Disassoc STA %pM , RSSI Kickout Thres[%d]-[%d]\n", entry.Addr, least, rssi);
    return true;
}

bool must_be_disconnected(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY &entry)
{
    const u8 *a = entry.Addr;
    const u32 max_unacknowledged = pAd->ApCfg.EntryLifeCheck; // 0: unacknowledged frames are not checked
    bool goes = true;
    if (entry.IdleSeconds >= entry.StaIdleTimeout)
        LOG(LOG_SEC, LOG_WARN, "ageout %pM after %d-sec silence\n", a, entry.IdleSeconds);
    else if (max_unacknowledged && entry.LifeCheckCount >= max_unacknowledged &&
             !pAd->MacTab.tr_entry[entry.wcid].PsMode)
        LOG(LOG_SEC, LOG_WARN, "STA-%pM had left (%d %lu)\n", a, entry.LifeCheckCount, max_unacknowledged);
    else
        goes = false;
    return is_rssi_too_low(pAd, entry) || goes;
}

void deauth_or_delete_station(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY &entry)
{
    const u8 *a = entry.Addr;
    if (entry.Sst != SST_ASSOC) {
        MacTableDeleteEntry(pAd, entry.wcid, a);
        return;
    }
    LOG(LOG_SEC, LOG_WARN, "Send DEAUTH - Reason = %d frame  TO %x %x %x %x %x %x \n", REASON_LEAVING, a[0], a[1], a[2],
        a[3], a[4], a[5]);
    disconnect_and_delete_station(pAd, &entry, FrameKind::Deauth, REASON_LEAVING, [](Status status) {
        if (status == STATUS_NO_RESOURCE)
            LOG(LOG_SEC, LOG_TRACE, " MlmeAllocateMemory fail  ..\n");
        return status != STATUS_NO_RESOURCE; // false: the entry stays until the next attempt, a second later
    });
}

// --- power save: the chip handles it, so PsMode of a station stays 0 ------------------------------------------------
void drop_expired_ps_packets(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY &entry)
{
    constexpr u8 idle = 0, waits = 5;
    TR_ENTRY &tr = pAd->MacTab.tr_entry[entry.wcid];
    if (!tr.PsMode || !tr.QueuedPktNum || (tr.PsQueueState != idle && tr.PsQueueState != waits)) {
        tr.PsQueueSeconds = 0;
        return;
    }
    if (tr.PsQueueSeconds++ < pAd->ApCfg.PsQueueLifeTime)
        return;
    vsmp_tx_swq_exit(pAd, entry.wcid);
    tr.PsQueueSeconds = 0;
    set_tim_bit(entry.pMbss, entry.Aid, false);
    LOG(LOG_SEC, LOG_TRACE, "%s():Clear WCID[%d] packets\n", "MacTableMaintenance", entry.wcid);
}

TR_ENTRY *tr_entry_for_group_frames(VSMP_ADAPTER *pAd, const WDEV &wdev)
{
    const u8 wcid = wdev.bss_info_argument.BcMcWlanIdx;
    if (!wcid || wcid >= MAX_LEN_OF_TR_TABLE || pAd->MacTab.tr_entry[wcid].EntryType != ENTRY_CAT_MCAST)
        return nullptr;
    return &pAd->MacTab.tr_entry[wcid];
}

// Marks the entry for a BSS's group frames as asleep if a station of the BSS is marked as asleep. This never happens at
// present, because the chip handles power save and the driver doesn't set PsMode of stations.
void update_group_power_save(VSMP_ADAPTER *pAd, const STATION_SUMMARY &pass)
{
    for (u32 i = 0; i < pAd->ApCfg.BssidNum && i < MAX_MBSSID_NUM; i++)
        if (TR_ENTRY *group = tr_entry_for_group_frames(pAd, pAd->ApCfg.MBSSID[i].wdev))
            group->PsMode = pass.asleep >> i & 1;
}

// --- maintenance of one entry ---------------------------------------------------------------------------------------
void maintain_station(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY &entry, STATION_SUMMARY *pass)
{
    add_station_traffic(pAd, &pass->traffic, entry);
    update_idle_and_connect_time(pAd, entry);
    if (has_association_timed_out(entry)) {
        LOG(LOG_SEC, LOG_TRACE, "%pM fail to complete ASSOC in %d sec\n", entry.Addr, entry.AssocTimeout);
        MacTableDeleteEntry(pAd, entry.wcid, entry.Addr);
        return;
    }
    const bool is_in = entry.Sst == SST_ASSOC;
    if (is_in && pAd->MacTab.tr_entry[entry.wcid].PsMode) {
        pAd->MacTab.fAnyStationInPsm = TRUE;
        pass->asleep |= u16(1 << entry.func_tb_idx % MAX_MBSSID_NUM);
    }
    send_keep_alive_if_due(pAd, entry);
    if (must_be_disconnected(pAd, entry)) {
        deauth_or_delete_station(pAd, entry);
        return;
    }
    drop_expired_ps_packets(pAd, entry);
    if (!is_in)
        return;
    add_station_to_summary(pAd, entry, pass);
    if (entry.BssCoexistSupport && pAd->CoexFlags & COEX_WIDTH_SETTLED && pAd->CommonCfg.bBssCoexEnable)
        SendNotifyBWActionFrame(pAd, entry.wcid, entry.func_tb_idx);
}

void maintain_peer_entry(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY &entry, STATION_SUMMARY *pass)
{
    const bool is_station = entry.EntryType == ENTRY_TYPE_STA_CLIENT;
    const bool is_link = is_root_ap(&entry);
    if ((!is_station && !is_link) || entry.Leaving || !entry.wdev || (is_station && !entry.pMbss))
        return;
    if (entry.HTC_AAD_OM_CountDown)
        entry.HTC_AAD_OM_CountDown--;
    add_to_band_statistics(pAd, entry);
    entry.SilentSeconds = entry.OneSecRxBytes ? 0 : entry.SilentSeconds + 1;
    update_average_and_reset_counter(&entry.AvgTxBytes, &entry.OneSecTxBytes);
    update_average_and_reset_counter(&entry.AvgRxBytes, &entry.OneSecRxBytes);
    update_average_and_reset_counter(&entry.AvgTxCount, &entry.OneSecTxCount);
    entry.OneSecTxNoRetryOkCount = entry.OneSecTxRetryOkCount = entry.OneSecTxFailCount = 0;
    if (is_link)
        maintain_link_or_repeater_client(pAd, entry, pass);
    else
        maintain_station(pAd, entry, pass);
}

} // namespace

void MacTableMaintenance(VSMP_ADAPTER *pAd)
{
    STATION_SUMMARY pass;
    os_zero_mem(&pass, sizeof pass);
    reset_table_flags_and_band_counters(pAd);
    for (u32 wcid = 1; wcid < HcGetMaxStaNum(pAd); wcid++)
        maintain_peer_entry(pAd, pAd->MacTab.Content[wcid], &pass);
    UAPSD_QueueMaintenance(pAd);
    for (u32 i = 0; i < WDEV_NUM_MAX; i++)
        if (pAd->wdev_list[i])
            wlan_operate_set_non_gf_sta(pAd->wdev_list[i], pass.non_gf[i]);

    update_group_power_save(pAd, pass);
    pAd->CoexFlags &= u8(~COEX_WIDTH_SETTLED);
    adjust_bursts_and_aggregation(pAd, pass.traffic);
}

// Disconnects the station that has been silent longest, but at least for 10 s. Ignores stations whose port is open and
// that have sent data. Without this function, any device could fill the table with invented stations.
void disconnect_idle_unauthorized_station(VSMP_ADAPTER *pAd)
{
    constexpr u32 least_silence_s = 10;
    const MAC_TABLE_ENTRY *longest = nullptr;
    each_station(pAd, [&](const MAC_TABLE_ENTRY &station) {
        const bool proved = pAd->MacTab.tr_entry[station.wcid].PortSecured == PORT_SECURED && station.RxPackets;
        if (!station.Leaving && !proved &&
            station.IdleSeconds >= std::max(least_silence_s, longest ? longest->IdleSeconds + 1 : 0))
            longest = &station;
    });
    if (longest)
        deauth_or_delete_station(pAd, *longest);
}

u16 MacTableAssocStaNumGet(VSMP_ADAPTER *pAd)
{
    u16 count = 0;
    each_station(pAd, [&count](const MAC_TABLE_ENTRY &station) { count = u16(count + (station.Sst == SST_ASSOC)); });
    return count;
}

PEER_STATE APSsPsInquiry(VSMP_ADAPTER *pAd, const u8 *addr)
{
    const TX_RATE_WORD slow = pAd->MlmeTransmit[0];
    if (addr[0] & 1)
        return {SST_ASSOC, 0, 0, slow};
    const MAC_TABLE_ENTRY *entry = MacTableLookup(pAd, addr);
    if (!entry)
        return {SST_NOT_AUTH, 0, 0, slow};
    const TR_ENTRY &tr = pAd->MacTab.tr_entry[entry->wcid];
    return {entry->Sst, entry->Aid, tr.PsMode, may_pass_port(tr, false) ? entry->HTPhyMode : slow};
}
