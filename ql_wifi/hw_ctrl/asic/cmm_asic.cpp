#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"

#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_wtbl.h"
#include "ql_wifi/hw_ctrl/radio/rate_adapt.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/ate.h"
#include "ql_wifi/txbf/airtime/vow.h"

namespace {

constexpr u8 MUAR_IDX_NONE = 14;
constexpr u8 TID_NUM = 8;

constexpr u8 SLOT_SHORT = 9, SLOT_LONG = 20, SIFS = 10; // us
constexpr u32 RTS_OFF_PKT_THLD = 255, RTS_OFF_LEN_THLD = 0xFFFFFF;

MAC_TABLE_ENTRY *station_entry_of(VSMP_ADAPTER *pAd, u16 wcid)
{
    return wcid < HcGetMaxStaNum(pAd) ? &pAd->MacTab.Content[wcid] : nullptr;
}

// True: the entry is in use but has no interface. Such an entry is a bug.
bool is_used_entry_without_interface(const MAC_TABLE_ENTRY *entry)
{
    const bool lacks = entry && entry->EntryType != ENTRY_TYPE_FREE && !entry->wdev;
    ASSERT_TEXT(!lacks, "pEntry->wdev");
    return lacks;
}

// Sends a station record to the firmware, and adds it to the history that a show command prints.
Status send_sta_rec(VSMP_ADAPTER *pAd, const STA_REC_CFG &cfg)
{
    STA_REC_HISTORY &history = pAd->StaRecHistory[pAd->StaRecIdx % STA_REC_HISTORY_NUM];
    history = {cfg.BssIndex, cfg.WlanIdx, cfg.ConnectionState, cfg.MuarIdx, cfg.ConnectionType, cfg.EnableFeature};
    pAd->StaRecIdx = (pAd->StaRecIdx % STA_REC_HISTORY_NUM) + 1;
    pAd->StaRecTotal++;
    return pAd->archOps.archStaRecUpdate(pAd, cfg);
}

bool needs_bf_record(const MAC_TABLE_ENTRY *entry, u32 features)
{
    if (!(features & STA_REC_BF) || !entry || entry->EntryType == ENTRY_TYPE_FREE)
        return false;
    const bool beamformee = is_peer_type(entry->EntryType) || entry->EntryType & 0x2;
    return beamformee && HcIsBfCapSupport(entry->wdev);
}

bool any_wmm_set_valid(const VSMP_ADAPTER *pAd)
{
    for (u32 i = 0; pAd->pHdevCfg && pAd->pHdevCfg->pWmmSet && i < pAd->chipCap.wmm_set_num; i++) {
        if (pAd->pHdevCfg->pWmmSet[i].bValid)
            return true;
    }
    return false;
}

void print_edca(const VSMP_ADAPTER *pAd, const EDCA_SET *edca)
{
    if (flags_any(&pAd->OpStatusFlags, OP_STATUS_EDCA_SILENT))
        return;
    LOG(LOG_HW, LOG_TRACE, "EDCA [#%d]: AIFSN CWmin CWmax  TXOP(us)  ACM, WMM Set: %d, BandIdx: %d",
        edca->ParamSetCount, edca->WmmSet, edca->BandIdx);
    constexpr const char *lines[] = {
        "     AC_BE      %2d     %2d     %2d      %4d     %d",
        "     AC_BK      %2d     %2d     %2d      %4d     %d",
        "     AC_VI      %2d     %2d     %2d      %4d     %d",
        "     AC_VO      %2d     %2d     %2d      %4d     %d",
    };
    for (u32 ac = 0; ac < WMM_QUE_NUM; ac++)
        LOG(LOG_HW, LOG_TRACE, lines[ac], edca->Aifsn[ac], edca->Cwmin[ac], edca->Cwmax[ac], edca->Txop[ac] * 32,
            edca->Acm[ac]);
}

u32 station_table_entry_kind(const MAC_TABLE_ENTRY *entry)
{
    switch (entry->EntryType) {
    case ENTRY_TYPE_STA_CLIENT:
        return entry->wdev->wdev_type == WDEV_TYPE_STA ? WCID_KIND_STA_OF_STA : WCID_KIND_STA_OF_AP;
    case ENTRY_TYPE_REPEATER_CLI:
        return WCID_KIND_REPEATER;
    case ENTRY_TYPE_APCLI_ROOT:
        return WCID_KIND_ROOT_AP;
    default:
        return entry->EntryType & 0x4 ? WCID_KIND_FOUR_ADDRESS : WCID_KIND_STA_OF_AP;
    }
}

void fill_wcid_table_info(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry, WCID_TABLE_INFO *info)
{
    const u8 mode = entry->MaxHTPhyMode.MODE;
    const bool vht = mode == MODE_VHT, ht = vht || mode == MODE_HTMIX || mode == MODE_HTGREENFIELD;

    info->EntryKind = station_table_entry_kind(entry);
    info->MacAddrIdx = muar_idx_of(pAd, entry);
    info->Aid = entry->Aid;
    info->PfmuIdx = pAd->BfDefault;
    info->SupportQos = (entry->CapFlags & STA_CAP_WMM) != 0;
    info->AadOmByte = (entry->CapFlags & (STA_CAP_RDG | STA_CAP_VENDOR_CHIP)) == (STA_CAP_RDG | STA_CAP_VENDOR_CHIP);
    info->DisRxHdrTrans = (entry->SecConfig.PairwiseCipher & CIPHER_TKIP) != 0;
    if (!ht)
        return;

    info->SupportHT = 1;
    info->SupportRDG = (entry->CapFlags & STA_CAP_RDG) != 0;
    info->SmpsMode = entry->MmpsMode;
    info->MaxRAmpduFactor = entry->MaxRAmpduFactor;
    info->MpduDensity = entry->MpduDensity;

    const CHIP_OPS &ops = pAd->chipOps;
    const u8 *ht_cap = reinterpret_cast<const u8 *>(&entry->HtTxBfCap);
    const u8 *vht_cap = reinterpret_cast<const u8 *>(&entry->VhtCapInfo);
    const bool explicit_ht = ops.ClientSupportsETxBF && ops.ClientSupportsETxBF(pAd, ht_cap);
    info->TiBf = pAd->CommonCfg.ITxBfEn && !explicit_ht;
    info->TeBf = pAd->CommonCfg.ETxBfEnCond == 1 && explicit_ht;
    if (!vht)
        return;

    const bool explicit_vht = ops.ClientSupportsVhtETxBF && ops.ClientSupportsVhtETxBF(pAd, vht_cap);
    info->TiBfVht = pAd->CommonCfg.ITxBfEn && !explicit_vht;
    info->TeBfVht = pAd->CommonCfg.ETxBfEnCond == 1 && explicit_vht;
    info->SupportVHT = 1;
    info->Gid = 0x3F; // 63: single-user transmission
}

void set_avg_and_last_rssi(VSMP_ADAPTER *pAd, const s8 (&rssi)[4])
{
    os_move_mem(pAd->AvgRssi, rssi, sizeof(rssi));
    os_move_mem(pAd->LastRssi, rssi, sizeof(rssi));
}

} // namespace

u8 muar_idx_of(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry)
{
    if (!entry || entry->EntryType == ENTRY_TYPE_FREE)
        return MUAR_IDX_NONE;
    return is_root_ap(entry) ? pAd->MacTab.tr_entry[entry->tr_tb_idx].OmacIdx : entry->wdev->OmacIdx;
}

void AsicNotSupportFunc(VSMP_ADAPTER *pAd, const char *caller)
{
    constexpr const char *arch[] = {"HIF_VSMP", "HIF_KWT", "HIF_QL"};
    const u32 hif = pAd->chipCap.hif_type;
    LOG(LOG_HW, LOG_TRACE, "%s(): NotSupportedFunc for this arch(%s)!", caller, hif <= HIF_QL ? arch[hif] : "");
}

void AsicSetWPDMA(VSMP_ADAPTER *pAd, u32 path, u8 enable)
{
    constexpr AsicAct set{"AsicSetWPDMA", QlAsicSetWPDMA};
    set(pAd, path, enable, pAd->chipCap.WPDMABurstSIZE);
}

Status AsicSetMacTxRx(VSMP_ADAPTER *pAd, int path, u8 enable)
{
    constexpr AsicOp set{"AsicSetMacTxRx", &ARCH_OPS::archSetMacTxRx};
    Status status = set(pAd, path, enable, 0);
    if (pAd->CommonCfg.dbdc_mode) // band 1 gets the command even if the firmware refused it for band 0
        status = first_failure(status, set(pAd, path, enable, 1));
    if (status != STATUS_OK)
        LOG(LOG_HW, LOG_ERROR, "%s(): SetMacTxRx failed!", __func__);
    return status;
}

Status AsicDevInfoUpdate(VSMP_ADAPTER *pAd, u8 omac_idx, const u8 *addr, u8 band, u8 active, u32 features)
{
    constexpr AsicOp update{"AsicDevInfoUpdate", &ARCH_OPS::archDevInfoUpdate};
    LOG(LOG_HW, LOG_TRACE, "%s(): Set OwnMac=%pM", __func__, addr);
    return update(pAd, omac_idx, addr, band, active, features);
}

Status AsicBssInfoUpdate(VSMP_ADAPTER *pAd, BSS_INFO_ARGUMENT info)
{
    constexpr AsicOp update{"AsicBssInfoUpdate", &ARCH_OPS::archBssInfoUpdate};
    LOG(LOG_HW, LOG_TRACE, "%s(): Set Bssid=%pM, BssIndex(%d)", __func__, info.Bssid, info.BssIndex);
    return update(pAd, info);
}

Status AsicStaRecUpdate(VSMP_ADAPTER *pAd, WDEV *wdev, u8 bss_idx, u8 wcid, u32 connection_type, u8 connection_state,
                        u32 features, u8 is_new)
{
    if (!pAd->archOps.archStaRecUpdate) {
        AsicNotSupportFunc(pAd, __func__);
        return STATUS_OK;
    }
    LOG(LOG_HW, LOG_INFO, "%s::Wcid(%d), u4EnableFeature(%d)", __func__, wcid, features);

    MAC_TABLE_ENTRY *entry = station_entry_of(pAd, wcid);
    if (is_used_entry_without_interface(entry))
        return STATUS_INVALID;
    if (needs_bf_record(entry, features))
        AsicBfStaRecUpdate(pAd, entry->wdev, bss_idx, wcid);

    const Status status = send_sta_rec(pAd, {.BssIndex = bss_idx,
                                             .WlanIdx = wcid,
                                             .ConnectionState = connection_state,
                                             .MuarIdx = muar_idx_of(pAd, entry),
                                             .ConnectionType = connection_type,
                                             .EnableFeature = features,
                                             .IsNewSta = is_new,
                                             .pWdev = wdev,
                                             .pEntry = entry});
    // The WCID's state changes even if the firmware refused the record. Otherwise the WCID would never become free
    // again.
    if (connection_state)
        HcHwAcquireWcid(pAd, wcid);
    else
        HcHwReleaseWcid(pAd, wcid);
    return status;
}

Status AsicRaParamStaRecUpdate(VSMP_ADAPTER *pAd, u8 wcid, const RA_PARAM *param, u32 features)
{
    if (!pAd->archOps.archStaRecUpdate) {
        AsicNotSupportFunc(pAd, __func__);
        return STATUS_OK;
    }
    MAC_TABLE_ENTRY *entry = station_entry_of(pAd, wcid);
    if (is_used_entry_without_interface(entry))
        return STATUS_INVALID;
    WDEV *wdev = entry ? entry->wdev : nullptr;
    return send_sta_rec(pAd, {.BssIndex = wdev ? wdev->bss_info_argument.BssIndex : u8(0),
                              .WlanIdx = wcid,
                              .ConnectionState = STA_REC_STATE_CONNECT,
                              .MuarIdx = muar_idx_of(pAd, entry),
                              .EnableFeature = features,
                              .pWdev = wdev,
                              .pEntry = entry,
                              .pRaParam = param});
}

Status AsicUpdateBASession(VSMP_ADAPTER *pAd, u8 wcid, u8 tid, u16 sn, u8 win_size, u8 is_add, u32 session_type)
{
    if (!pAd) {
        LOG(LOG_HW, LOG_ERROR, "%s():Unexpected pAd NULL!", __func__);
        return STATUS_FAIL;
    }
    if (tid >= TID_NUM || wcid >= MAX_LEN_OF_MAC_TABLE) {
        LOG(LOG_HW, LOG_ERROR, "%s(): no agreement for WCID %d, TID %d", __func__, wcid, tid);
        return STATUS_FAIL;
    }

    const MAC_TABLE_ENTRY *entry = &pAd->MacTab.Content[wcid];
    BA_CTRL ctrl{
        .Wcid = wcid, .Tid = tid, .BaWinSize = win_size, .isAdd = is_add, .BaSessionType = session_type, .Sn = sn};
    if (entry->wdev) {
        ctrl.band_idx = HcGetBandByWdev(entry->wdev);
        LOG(LOG_HW, LOG_TRACE, "%s(): mac_entry=%p!mac_entry->wdev=%p, Set BaCtrl.band_idx=%d", __func__, entry,
            entry->wdev, ctrl.band_idx);
    } else {
        LOG(LOG_HW, LOG_TRACE, "%s(): mac_entry=%p!Set BaCtrl.band_idx=%d", __func__, entry, ctrl.band_idx);
    }
    if (is_add && session_type == BA_SESSION_RECIPIENT)
        os_move_mem(ctrl.PeerAddr, entry->Addr, ADDR_LEN);

    constexpr AsicOp update{"AsicUpdateBASession", &ARCH_OPS::archUpdateBASession};
    update(pAd, ctrl);
    if (!pAd->archOps.archUpdateStaRecBa || !entry->wdev)
        return STATUS_OK;

    STA_REC_BA_CFG cfg{.MuarIdx = muar_idx_of(pAd, entry),
                       .BssIdx = entry->wdev->bss_info_argument.BssIndex,
                       .WlanIdx = wcid,
                       .Tid = tid,
                       .BaDirection = u8(session_type),
                       .BaEnable = u8((is_add != 0) << tid)};
    if (session_type == BA_SESSION_ORIGINATOR) {
        BAOriEntry &agreement = pAd->BATable.BAOriEntry[entry->BAOriWcidArray[tid] % BA_ENTRY_NUM];
        if (pAd->CommonCfg.dbdc_mode && !(entry->wdev->PhyMode & WMODE_AC))
            agreement.AMSDUCap = 0;
        cfg.AmsduCap = agreement.AMSDUCap;
        cfg.BaStartSeq = agreement.Sequence;
        cfg.BaWinSize = agreement.BAWinSize;
    } else {
        const BARecEntry &agreement = pAd->BATable.BARecEntry[entry->BARecWcidArray[tid] % BA_ENTRY_NUM];
        cfg.BaStartSeq = agreement.LastIndSeq;
        cfg.BaWinSize = agreement.BAWinSize;
    }
    return pAd->archOps.archUpdateStaRecBa(pAd, cfg);
}

Status AsicUpdateRxWCIDTable(VSMP_ADAPTER *pAd, u16 wcid, const u8 *addr, u8 is_group, u8 is_reset)
{
    WCID_TABLE_INFO info{.Wcid = wcid};
    os_move_mem(info.Addr, addr, ADDR_LEN);
    info.IsReset = is_reset;

    if (is_group == 1 || wcid == MAX_LEN_OF_MAC_TABLE) {
        const bool apcli = HcGetWcidLinkType(pAd, wcid) == WDEV_TYPE_APCLI;
        info.MacAddrIdx = MUAR_IDX_NONE;
        info.EntryKind = apcli ? WCID_KIND_GROUP_OF_APCLI : WCID_KIND_GROUP;
    } else {
        const MAC_TABLE_ENTRY *entry = station_entry_of(pAd, wcid);
        if (entry && entry->wdev)
            fill_wcid_table_info(pAd, entry, &info);
        else
            LOG(LOG_HW, LOG_ERROR, "%s():mac_entry is NULL!", __func__);
    }

    constexpr AsicOp update{"AsicUpdateRxWCIDTable", &ARCH_OPS::archUpdateRxWCIDTable};
    return update(pAd, info);
}

void AsicSetEdcaParm(VSMP_ADAPTER *pAd, const EDCA_SET *edca, WDEV *wdev)
{
    if (edca && edca->bValid) {
        flags_set(&pAd->OpStatusFlags, OP_STATUS_WMM);
        print_edca(pAd, edca);
    } else {
        LOG(LOG_HW, LOG_TRACE, "%s(): NoEDCAParam", __func__);
        // only the stations of this interface lose WMM, because other interfaces still use other WMM sets
        for (MAC_TABLE_ENTRY &entry : pAd->MacTab.Content) {
            if (wdev && entry.wdev == wdev && entry.EntryType != ENTRY_TYPE_FREE)
                entry.CapFlags &= ~STA_CAP_WMM;
        }
        if (!any_wmm_set_valid(pAd))
            flags_clear(&pAd->OpStatusFlags, OP_STATUS_WMM);
    }

    constexpr AsicAct set{"AsicSetEdcaParm", &ARCH_OPS::archSetEdcaParm};
    vow_update_om_wmm(pAd, wdev, edca);
    set(pAd, edca); // if the firmware refuses, the chip keeps the old parameters of this WMM set
}

static u32 short_slot_flag(u8 band) { return band ? OP_STATUS_SHORT_SLOT_BAND1 : OP_STATUS_SHORT_SLOT; }

bool uses_short_slot_time(VSMP_ADAPTER *pAd, u8 channel)
{
    return flags_any(&pAd->OpStatusFlags, short_slot_flag(HcGetBandByChannel(pAd, channel)));
}

static Status send_slot_time(VSMP_ADAPTER *pAd, bool use_short, u8 band)
{
    constexpr AsicOp set{"AsicSetSlotTime", &ARCH_OPS::archSetSlotTime};
    return set(pAd, use_short ? SLOT_SHORT : SLOT_LONG, SIFS, band);
}

void AsicSetSlotTime(VSMP_ADAPTER *pAd, u8 use_short, u8 channel)
{
    const u8 band = HcGetBandByChannel(pAd, channel);
    if (uses_short_slot_time(pAd, channel) == (use_short != 0))
        return;
    // if the firmware refuses, the flag keeps its value, so the check that runs once a second tries again
    if (send_slot_time(pAd, use_short, band) == STATUS_OK)
        (use_short ? flags_set : flags_clear)(&pAd->OpStatusFlags, short_slot_flag(band));
}

Status AsicResendSlotTime(VSMP_ADAPTER *pAd, u8 band)
{
    return send_slot_time(pAd, flags_any(&pAd->OpStatusFlags, short_slot_flag(band)), band);
}

Status AsicUpdateRtsThld(VSMP_ADAPTER *pAd, WDEV *wdev, u8 pkt_thld, u32 len_thld)
{
    constexpr AsicOp update{"AsicUpdateRtsThld", &ARCH_OPS::archUpdateRtsThld};
    return ate_running(pAd) ? STATUS_OK : update(pAd, wdev, pkt_thld, len_thld);
}

Status AsicRtsOnOff(WDEV *wdev, u8 enable)
{
    constexpr AsicOp set{"AsicRtsOnOff", &ARCH_OPS::archRtsOnOff};
    if (!wdev)
        return STATUS_OK;
    const u8 band = HcGetBandByWdev(wdev);
    if (!enable)
        return set(wdev->sys_handle, band, RTS_OFF_PKT_THLD, RTS_OFF_LEN_THLD, 0);
    return set(wdev->sys_handle, band, wlan_operate_get_rts_pkt_thld(wdev), wlan_operate_get_rts_len_thld(wdev), 1);
}

Status AsicAmpduEfficiencyAdjust(WDEV *wdev, u8 value)
{
    constexpr AsicOp adjust{"AsicAmpduEfficiencyAdjust", &ARCH_OPS::archAmpduEfficiencyAdjust};
    return wdev ? adjust(wdev->sys_handle, HcGetWmmIdx(wdev->sys_handle, wdev), value) : STATUS_OK;
}

void AsicSetRDG(VSMP_ADAPTER *pAd, u8 wcid, u8 band, u8 init, u8 responder)
{
    constexpr AsicOp set{nullptr, &ARCH_OPS::archSetRDG};
    const bool done = set(pAd, wcid, band, init, responder);
    if (done && init && responder)
        flags_set(&pAd->Flags, fVSMP_ADAPTER_RDG_ACTIVE);
    else if (done)
        flags_clear(&pAd->Flags, fVSMP_ADAPTER_RDG_ACTIVE);
}

void record_tx_results(MAC_TABLE_ENTRY *entry, u32 sent, u32 failed)
{
    entry->AirTxCount += sent;
    entry->AirTxFailCount += failed;
    if (failed < sent) {
        entry->LifeCheckCount = 0;
        entry->HasAcked = TRUE;
    } else if (sent) {
        entry->LifeCheckCount += failed;
    }
}

void AsicTxCntUpdate(VSMP_ADAPTER *pAd, u8 wcid, TX_CNT_INFO *count)
{
    os_zero_mem(count, sizeof(*count));
    constexpr AsicOp read{"AsicTxCntUpdate", QlAsicTxCntUpdate};
    read(pAd, wcid, count);

    // the chip may report more failures than frames
    const u32 sent = count->TxCount, failed = count->TxFailCount;
    if (!pAd->chipCap.fw_rate_adapt) { // with rate adaptation in the firmware, update_tx_totals() counts these frames
        pAd->TxSuccessCount += sent > failed ? sent - failed : 0;
        pAd->TxFailCount += failed;
    }
    pAd->OneSecTxFailCount += failed;
    (failed ? pAd->OneSecTxRetryOkCount : pAd->OneSecTxNoRetryOkCount) += sent;
    if (MAC_TABLE_ENTRY *entry = station_entry_of(pAd, wcid)) {
        record_tx_results(entry, sent, failed);
        // query_and_add_tx_statistic() counts these frames later, when it knows their rate
        if (pAd->chipCap.fw_rate_adapt && entry->fgAutoTxRateSwitch) {
            entry->UnratedTxCount += sent;
            entry->UnratedTxFailCount += failed;
        } else {
            count_tx_by_mcs(entry, entry->HTPhyMode, sent, failed);
        }
        entry->OneSecTxFailCount += failed;
        (failed ? entry->OneSecTxRetryOkCount : entry->OneSecTxNoRetryOkCount) += sent;
    }
}

void RssiUpdate(VSMP_ADAPTER *pAd)
{
    s32 sum[4] = {}, heard = 0;
    for (u32 wcid = 1; pAd->MacTab.Size && wcid < HcGetMaxStaNum(pAd); wcid++) {
        MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[wcid];
        if (entry.EntryType == ENTRY_TYPE_FREE)
            continue;
        QlRssiGet(pAd, wcid, entry.AvgRssi);
        os_move_mem(entry.LastRssi, entry.AvgRssi, sizeof(entry.LastRssi));
        for (u32 chain = 0; chain < 4; chain++)
            sum[chain] += entry.AvgRssi[chain];
        heard++;
    }

    s8 average[4] = {-127, -127, -127, -127};
    for (u32 chain = 0; heard && chain < 4; chain++)
        average[chain] = s8(sum[chain] / heard);
    set_avg_and_last_rssi(pAd, average);
    if (!heard) {
        os_move_mem(pAd->MacTab.Content[0].AvgRssi, average, sizeof(average));
        os_move_mem(pAd->MacTab.Content[0].LastRssi, average, sizeof(average));
    }
}

Status AsicRadioOnOffCtrl(VSMP_ADAPTER *pAd, u8 band, u8 on)
{
    constexpr AsicOp set{"AsicRadioOnOffCtrl", QlCmdExtPmStateCtrl};
    constexpr u8 PM_RADIO = 5, PM_RADIO_OFF = 1, PM_RADIO_ON = 2;
    LOG(LOG_HW, LOG_TRACE, on ? "%s(): DbdcIdx=%d RadioOn" : "%s(): DbdcIdx=%d RadioOff", __func__, band);
    return set(pAd, {.PmNumber = PM_RADIO, .PmState = on ? PM_RADIO_ON : PM_RADIO_OFF, .DbdcIdx = band});
}

Status AsicGreenAPOnOffCtrl(VSMP_ADAPTER *pAd, u8 band, u8 on)
{
    constexpr AsicOp set{"AsicGreenAPOnOffCtrl", QlCmdExtGreenAPOnOffCtrl};
    return set(pAd, band | (on != 0) << 8);
}

Status AsicThermalProtect(VSMP_ADAPTER *pAd, u8 high_en, s8 high_th, u8 low_en, s8 low_th, u32 recheck_timer,
                          u8 rf_off_en, s8 rf_off_th, u8 type)
{
    if (pAd->chipCap.hif_type != HIF_QL) {
        AsicNotSupportFunc(pAd, __func__);
        return STATUS_OK;
    }
    const Status status =
        QlCmdThermalProtect(pAd, high_en, high_th, low_en, low_th, recheck_timer, rf_off_en, rf_off_th, type);
    if (status == STATUS_OK)
        pAd->ThermalProtect = {high_en, high_th, low_en, low_th, recheck_timer, rf_off_en, rf_off_th};
    return status;
}
