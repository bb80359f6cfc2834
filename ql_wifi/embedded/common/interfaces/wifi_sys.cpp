#include "ql_wifi/embedded/common/interfaces/wifi_sys.h"

#include "ql_wifi/embedded/ap/ap_restart.h"
#include "ql_wifi/embedded/ap/channel/ap_scan.h"
#include "ql_wifi/embedded/ap/stations/ap_disconnect.h"
#include "ql_wifi/embedded/ap/stations/ap_security.h"
#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/interfaces/bss_record.h"
#include "ql_wifi/embedded/common/interfaces/peer_removal.h"
#include "ql_wifi/embedded/common/interfaces/wdev.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys_records.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys_req.h"
#include "ql_wifi/embedded/common/transmit/tx_swq.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/radio/rate_adapt.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wmm.h"
#include "ql_wifi/hw_ctrl/resources/mlme_edca.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/mcu/cmd_cr4.h"
#include "ql_wifi/mcu/fw_open.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/mac_address.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/assoc_req.h"

// --- interfaces --------------------------------------------------------------------------------------------------
static void apply_igmp_snooping_setting(VSMP_ADAPTER *pAd, WDEV *wdev, bool open)
{
    if (wdev->wdev_type != WDEV_TYPE_AP)
        return;
    const u8 typed = wdev->IgmpSnoopByCommand;
    wdev->IgmpSnoopEnable = typed ? typed == IGMP_SNOOP_ON : pAd->IgmpSnEnable[HcGetBandByWdev(wdev)];
    if (CmdMcastCloneEnable(pAd, open && wdev->IgmpSnoopEnable == 1, wdev->OmacIdx) != STATUS_OK)
        // if the firmware refuses, all stations receive the multicast frames, not only the group members
        wdev->IgmpSnoopEnable = FALSE;
}

void WifiSysOpen(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    LOG(LOG_OS, LOG_OFF, "%s(), wdev idx = %d", __func__, wdev->wdev_idx);
    if (wdev->DevInfo.Active || wlan_operate_get_state(wdev) != WLAN_OPER_STATE_CLOSE)
        return;
    wlan_operate_set_state(wdev, WLAN_OPER_STATE_OPEN);
    wdev_attr_update(pAd, wdev);

    WIFISYS_REQ req{.pWdev = wdev};
    // without a band the interface has no own MAC address, and its OmacIdx may belong to another interface
    if (HcIsRadioAcq(wdev)) {
        if (wdev->wdev_type != WDEV_TYPE_WDS)
            WifiSysUpdateDevInfo(pAd, wdev, TRUE, &req.DevInfo);
        apply_igmp_snooping_setting(pAd, wdev, true);
    }
    HW_WIFISYS_OPEN(pAd, &req);
}

void WifiSysClose(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    LOG(LOG_OS, LOG_OFF, "%s(), wdev idx = %d", __func__, wdev->wdev_idx);
    if (wlan_operate_get_state(wdev) != WLAN_OPER_STATE_OPEN)
        return;
    wlan_operate_set_state(wdev, WLAN_OPER_STATE_CLOSE);

    WIFISYS_REQ req{.pWdev = wdev};
    if (HcIsRadioAcq(wdev))
        apply_igmp_snooping_setting(pAd, wdev, false);
    if (wdev->DevInfo.Active)
        WifiSysUpdateDevInfo(pAd, wdev, FALSE, &req.DevInfo);
    HW_WIFISYS_CLOSE(pAd, &req);
}

Status check_wdev_accepted_by_fw(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    // waits until a restart of the band has ended, because the restart would look like a refusal by the firmware
    const RestartLock turn(pAd);
    const bool settled = HW_WAIT_FOR_REQUESTS(pAd) == STATUS_OK;
    const WIFISYS_DEV_INFO &dev = wdev->DevInfo;
    const BSS_INFO_ARGUMENT &bss = wdev->bss_info_argument;
    const bool known = (!dev.Active || dev.Acked) && bss.State != BSS_INFO_STATE_ACTIVE;
    const bool tuned = !dev.Active || HcIsBandTuned(pAd, wdev);
    // false if there was no memory for the beacon
    const bool has_beacon = bss.State == BSS_INFO_STATE_NONE || !wdev->allow_beacon || wdev->bcn_buf.BeaconPkt;
    if (settled && known && tuned && has_beacon && fw_open_succeeded(pAd))
        return STATUS_OK;
    LOG(LOG_OS, LOG_ERROR, "%s(): the firmware did not take wdev idx = %d, address %d, BSS state %d, channel %d",
        __func__, wdev->wdev_idx, dev.Acked, bss.State, tuned);
    return STATUS_FAIL;
}

// --- a BSS of the access point -----------------------------------------------------------------------------------
// Returns the interface's entry for group frames, or null if the interface has none.
static TR_ENTRY *group_tr_entry(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    return wdev->tr_tb_idx < MAX_LEN_OF_TR_TABLE ? &pAd->MacTab.tr_entry[wdev->tr_tb_idx] : nullptr;
}

// Reserves a WMM set, a BSS index and a station table entry for group frames. False: no station table entry is free,
// and nothing stays reserved.
static bool acquire_bss_resources(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    HcAcquiredEdca(pAd, wdev, ap_edca_set_of(pAd, wdev));
    BssInfoArgumentLinker(pAd, wdev);
    if (group_tr_entry(pAd, wdev))
        return true;
    LOG(LOG_OS, LOG_ERROR, "%s(): no group-key WCID for wdev idx = %d, the BSS stays down", "WifiSysApLinkUp",
        wdev->wdev_idx);
    BssInfoArgumentUnLink(pAd, wdev);
    HcReleaseEdca(pAd, wdev);
    return false;
}

void WifiSysApLinkUp(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    BSS_INFO_ARGUMENT &bss = wdev->bss_info_argument;
    if (!HcIsRadioAcq(wdev))
        return;
    if (bss.State != BSS_INFO_STATE_NONE) {
        wdev->bss_ready = TRUE;
        return;
    }
    if (!acquire_bss_resources(pAd, wdev))
        return;

    WIFISYS_REQ req{.pWdev = wdev};
    const bool extended = wdev->OmacIdx >= pAd->chipCap.omac_range_end;
    bss.BssInfoFeature = BSS_IDENTITY | BSS_INFO_BROADCAST_INFO | (extended ? BSS_INFO_EXT_BSS : BSS_INFO_SYNC_MODE);
    bss.State = BSS_INFO_STATE_ACTIVE;
    WifiSysUpdateBssInfo(pAd, wdev, &req.BssInfo);
    // This request is lost only if the card is gone, or if memory is so short that the reserved requests are used up.
    ignore_failure(VSMP_STA_ENTRY_ADD(pAd, bss.BcMcWlanIdx, BROADCAST_ADDR, TRUE, TRUE));

    req.StaRec = {.BssIndex = bss.BssIndex,
                  .WlanIdx = bss.BcMcWlanIdx,
                  .ConnectionType = CONN_TYPE_INFRA_BMC,
                  .ConnectionState = STA_REC_STATE_PORT_SECURE,
                  .EnableFeature = STA_IDENTITY | rate_and_amsdu_features(pAd->chipCap),
                  .IsNewSta = TRUE};
    WifiSysAddStaRec(pAd, group_tr_entry(pAd, wdev), req.StaRec);
    ignore_failure(HW_WIFISYS_LINKUP(pAd, &req)); // check_wdev_accepted_by_fw() reports the failure
    APKeyTableInit(pAd, wdev);
    wdev->bss_ready = TRUE;
}

void WifiSysApLinkDown(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    BSS_INFO_ARGUMENT &bss = wdev->bss_info_argument;
    APStopRekeyTimer(pAd, wdev);
    // The next steps sleep. Meanwhile the band may restart, so the state of the BSS is read only after them.
    ApCancelScanAndWait(pAd, wdev);
    // From now on, no station may join. Its station entry would stay after the end of the BSS, and prevent it from
    // joining other networks.
    wdev->bss_ready = FALSE;
    MbssKickOutStas(pAd, wdev->func_idx, REASON_INACTIVITY);
    wait_for_tx_and_finish_removals(pAd, interface_bit(wdev));
    if (bss.State == BSS_INFO_STATE_NONE)
        return;
    wdev->bss_ready = FALSE;
    MbssKickOutStas(pAd, wdev->func_idx, REASON_INACTIVITY); // disconnects stations that joined during a restart

    WIFISYS_REQ req{.pWdev = wdev};
    TR_ENTRY *group = group_tr_entry(pAd, wdev);
    if (group && group->StaRec.ConnectionState != STA_REC_STATE_DISCONNECT) {
        req.StaRec = {.BssIndex = bss.BssIndex,
                      .WlanIdx = bss.BcMcWlanIdx,
                      .ConnectionType = CONN_TYPE_INFRA_BMC,
                      .EnableFeature = STA_IDENTITY};
        WifiSysDelStaRec(pAd, group);
    }
    if (group)
        // drops queued group frames: their key is deleted, and another interface may get their WCID
        vsmp_tx_swq_exit(pAd, bss.BcMcWlanIdx);
    wdev->bcn_buf.bBcnSntReq = FALSE;
    // The beacon is stopped before the record of the BSS is deleted, because UpdateBeaconHandler() sends nothing for a
    // BSS without a record.
    UpdateBeaconHandler(pAd, wdev, BCN_REASON_STATE_CHANGE);

    bss.BssInfoFeature = BSS_IDENTITY | (wdev->OmacIdx ? BSS_INFO_EXT_BSS : 0u);
    bss.State = BSS_INFO_STATE_INACTIVE;
    WifiSysUpdateBssInfo(pAd, wdev, &req.BssInfo);
    HW_WIFISYS_LINKDOWN(pAd, &req);
}

// --- stations of a BSS -------------------------------------------------------------------------------------------
static constexpr u32 AKM_WITH_HANDSHAKE =
    AKM_WPA | AKM_WPAPSK | AKM_WPANONE | AKM_WPA2 | AKM_WPA2PSK | AKM_WPA2_SHA256 | AKM_WPA2PSK_SHA256;

static WIFISYS_STA_REC make_station_record(const MAC_TABLE_ENTRY *entry, u8 state, u32 features)
{
    return {.BssIndex = entry->wdev->bss_info_argument.BssIndex,
            .WlanIdx = entry->wcid,
            .ConnectionType = entry->ConnectionType,
            .ConnectionState = state,
            .EnableFeature = features};
}

static u32 station_record_features(const CHIP_CAP &cap, u8 phy_mode, const ASSOC_REQ_INFO *assoc)
{
    u32 features = STA_IDENTITY;
    if (cap.ps_handling == 2)
        features |= STA_REC_AP_PS;
    if (assoc->HtCapLen && (phy_mode & (WMODE_GN | WMODE_AN)))
        features |= STA_REC_HT_INFO;
    if (assoc->VhtCapLen && (phy_mode & WMODE_AC))
        features |= STA_REC_VHT_INFO;
    if (cap.hw_amsdu == 1)
        features |= STA_REC_AMSDU;
    return features;
}

// Returns the state of a station's record. STA_REC_STATE_DISCONNECT: the firmware keeps no record, because the
// station's port is closed and the station will not authenticate.
static u8 station_record_state(const MAC_TABLE_ENTRY *entry, u8 port_secured, const ASSOC_REQ_INFO *assoc)
{
    const SEC_CONFIG &sec = entry->SecConfig;
    const bool authenticates = (sec.AuthMode & AKM_WITH_HANDSHAKE) || sec.IEEE8021X == 1 || assoc->bWscCapable ||
                               // a WEP station needs a record, because the chip gets the station's key next
                               sec.PairwiseCipher & CIPHER_WEP;
    const bool stays = port_secured == PORT_SECURED || (port_secured == PORT_NOT_SECURED && authenticates);
    return stays ? STA_REC_STATE_CONNECT : STA_REC_STATE_DISCONNECT;
}

void WifiSysApPeerLinkUp(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, const ASSOC_REQ_INFO *assoc)
{
    WDEV *wdev = entry->wdev;
    TR_ENTRY &tr = tr_entry_of(pAd, entry);
    u32 features = station_record_features(pAd->chipCap, wdev->PhyMode, assoc);
    if (entry->EntryType == ENTRY_TYPE_STA_CLIENT && is_wdev_beamforming_enabled(pAd, wdev))
        features |= STA_REC_BF;

    WIFISYS_REQ req{.pWdev = wdev, .SkipTxBurst = TRUE};
    req.StaRec = make_station_record(entry, station_record_state(entry, tr.PortSecured, assoc), features);
    req.StaRec.IsNewSta = TRUE;
    WifiSysUpdateStaRec(pAd, &tr, req.StaRec);
    LOG(LOG_OS, LOG_TRACE, "===> AsicStaRecUpdate called by (%s), wcid=%d, PortSecured=%d", __func__, entry->wcid,
        tr.PortSecured);
    LOG(LOG_OS, LOG_TRACE, "===> AsicStaRecUpdate called by (%s), AKM=0x%x", __func__, entry->SecConfig.AuthMode);

    // This copy is only for AsicSetRDG(), which has no effect on this chip. So the station also connects if there is no
    // memory for the copy.
    if (auto *info = os_alloc_zeroed<PEER_LINK_INFO>(pAd)) {
        os_move_mem(&info->assoc, assoc, sizeof info->assoc);
        info->rdg = (entry->CapFlags & STA_CAP_RDG) != 0;
        req.pPeerInfo = info;
    }
    if (HW_WIFISYS_PEER_LINKUP(pAd, &req) != STATUS_OK)
        disconnect_refused_station(pAd, entry->wcid);
    if (is_ql5290(pAd) && req.StaRec.ConnectionState != STA_REC_STATE_DISCONNECT)
        RAInit(pAd, entry); // also reports to the firmware that the station is connected

    if (pAd->DfsParameter.DfsZeroWaitSupport && pAd->DfsParameter.ZeroWaitState == CAC) {
        LOG(LOG_OS, LOG_ERROR, "[%s][ZeroWait]In CAC period, Disable TXBF Apply ", __func__);
        // beamforming would use the antenna path that currently checks for radar
        HW_AP_TXBF_TX_APPLY(pAd, FALSE);
    }
}

void WifiSysPeerLinkDown(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry)
{
    TR_ENTRY &tr = tr_entry_of(pAd, entry);
    WIFISYS_REQ req{.pWdev = entry->wdev};
    req.StaRec.WlanIdx = entry->wcid;
    if (tr.StaRec.ConnectionState != STA_REC_STATE_DISCONNECT) {
        req.StaRec = make_station_record(entry, STA_REC_STATE_DISCONNECT, STA_REC_BASIC);
        WifiSysDelStaRec(pAd, &tr);
    }
    req.SkipTxBurst = is_peer_type(entry->EntryType); // the interface keeps its TX burst for its other stations
    delete_station_record_after_tx(pAd, entry, req);
    CheckBMCPortSecured(pAd, entry, FALSE);
}

void WifiSysUpdatePortSecur(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry)
{
    TR_ENTRY &tr = tr_entry_of(pAd, entry);
    if (tr.StaRec.ConnectionState == STA_REC_STATE_DISCONNECT)
        return;
    WIFISYS_REQ req{.pWdev = entry->wdev};
    req.StaRec = make_station_record(entry, STA_REC_STATE_PORT_SECURE, STA_REC_BASIC);
    WifiSysAddStaRec(pAd, &tr, req.StaRec);
    if (HW_WIFISYS_PORT_SECURED(pAd, &req) != STATUS_OK)
        disconnect_refused_station(pAd, entry->wcid);
    CheckBMCPortSecured(pAd, entry, TRUE);
}

// --- rate adaptation ---------------------------------------------------------------------------------------------
void WifiSysRaInit(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry)
{
    WIFISYS_REQ req{.pWdev = entry->wdev};
    req.StaRec = make_station_record(entry, STA_REC_STATE_CONNECT, STA_REC_RA);
    WifiSysAddStaRec(pAd, &tr_entry_of(pAd, entry), req.StaRec);
    HW_WIFISYS_PEER_UPDATE(pAd, &req);
}

// Queues the station's beamforming record. Doesn't wait for the request, because the thread that runs the requests also
// calls this function.
void WifiSysUpdateBeamforming(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry)
{
    if (!entry->rStaRecBf.ucTxMode || !is_wdev_beamforming_enabled(pAd, entry->wdev))
        return;
    WIFISYS_REQ req{.pWdev = entry->wdev};
    req.StaRec = make_station_record(entry, STA_REC_STATE_CONNECT, STA_REC_BF);
    // if the request fails, the firmware keeps the old width for beamforming
    ignore_failure(HW_WIFISYS_RA_UPDATE(pAd, &req, false));
}

Status WifiSysUpdateRa(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, const RA_PARAM *param, bool waits)
{
    RA_PARAM *copy;
    if (os_alloc_mem(pAd, &copy, sizeof *copy) != STATUS_OK) {
        LOG(LOG_OS, LOG_ERROR, "%s(): no memory, rate update of wcid %d is lost", __func__, entry->wcid);
        return STATUS_NO_RESOURCE;
    }
    os_move_mem(copy, param, sizeof *copy);

    WIFISYS_REQ req{.pWdev = entry->wdev, .pPeerInfo = copy};
    req.StaRec = make_station_record(entry, STA_REC_STATE_CONNECT, STA_REC_RA_UPDATE);
    WifiSysAddStaRec(pAd, &tr_entry_of(pAd, entry), req.StaRec);
    return HW_WIFISYS_RA_UPDATE(pAd, &req, waits);
}
