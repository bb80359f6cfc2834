#include "ql_wifi/embedded/common/interfaces/wifi_sys_req.h"

#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/hw_requests/request_thread.h"
#include "ql_wifi/embedded/security/wpa/wpa_install.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wmm.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/mcu/fw_cmd.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"

// --- functions that queue a request ------------------------------------------------------------------------------
static Status queue_wifisys_request(VSMP_ADAPTER *pAd, u32 id, const WIFISYS_REQ *req)
{
    return queue_hw_ctrl_request(pAd, HWCMD_TYPE_WIFISYS, id, *req);
}

static void send_wifisys_request_and_wait(VSMP_ADAPTER *pAd, u32 id, const WIFISYS_REQ *req)
{
    ignore_failure(HwCtrlEnqueueCmd(pAd, {.CmdType = HWCMD_TYPE_WIFISYS,
                                          .CmdId = id,
                                          .NeedWait = TRUE,
                                          .WaitTimeMs = 2000,
                                          .pData = req,
                                          .DataLen = sizeof *req}));
}

void HW_WIFISYS_OPEN(VSMP_ADAPTER *pAd, const WIFISYS_REQ *req)
{
    send_wifisys_request_and_wait(pAd, HWCMD_ID_WIFISYS_OPEN, req);
}
void HW_WIFISYS_CLOSE(VSMP_ADAPTER *pAd, const WIFISYS_REQ *req)
{
    send_wifisys_request_and_wait(pAd, HWCMD_ID_WIFISYS_CLOSE, req);
}
Status HW_WIFISYS_LINKUP(VSMP_ADAPTER *pAd, const WIFISYS_REQ *req)
{
    return queue_wifisys_request(pAd, HWCMD_ID_WIFISYS_LINKUP, req);
}
void HW_WIFISYS_LINKDOWN(VSMP_ADAPTER *pAd, const WIFISYS_REQ *req)
{
    post_hw_ctrl_request(pAd, HWCMD_TYPE_WIFISYS, HWCMD_ID_WIFISYS_LINKDOWN, *req);
}
Status HW_WIFISYS_PEER_LINKUP(VSMP_ADAPTER *pAd, const WIFISYS_REQ *req)
{
    return queue_wifisys_request(pAd, HWCMD_ID_WIFISYS_PEER_LINKUP, req);
}
void HW_WIFISYS_PEER_LINKDOWN(VSMP_ADAPTER *pAd, const WIFISYS_REQ *req)
{
    post_hw_ctrl_request(pAd, HWCMD_TYPE_WIFISYS, HWCMD_ID_WIFISYS_PEER_LINKDOWN, *req);
}
void HW_WIFISYS_PEER_UPDATE(VSMP_ADAPTER *pAd, const WIFISYS_REQ *req)
{
    send_wifisys_request_and_wait(pAd, HWCMD_ID_WIFISYS_PEER_UPDATE, req);
}
Status HW_WIFISYS_PORT_SECURED(VSMP_ADAPTER *pAd, const WIFISYS_REQ *req)
{
    return queue_wifisys_request(pAd, HWCMD_ID_WIFISYS_PEER_UPDATE, req);
}

Status HW_WIFISYS_RA_UPDATE(VSMP_ADAPTER *pAd, const WIFISYS_REQ *req, bool waits)
{
    Status taken = STATUS_FAIL;
    const Status status = HwCtrlEnqueueCmd(pAd, {.CmdType = HWCMD_TYPE_WIFISYS,
                                                 .CmdId = HWCMD_ID_WIFISYS_PEER_UPDATE,
                                                 .NeedWait = waits,
                                                 .WaitTimeMs = 2000,
                                                 .pData = req,
                                                 .DataLen = sizeof *req,
                                                 .pRspBuf = waits ? &taken : nullptr,
                                                 .RspBufLen = waits ? u32(sizeof taken) : 0});
    return waits && status == STATUS_OK ? taken : status;
}

// --- handlers; they send the snapshot in the request, because the driver's record may have changed meanwhile -------
void disconnect_refused_station(VSMP_ADAPTER *pAd, u8 wcid)
{
    // The group frames of a client link have a WCID that belongs to no peer. If the firmware refused the record of this
    // WCID, the link would receive no broadcasts, so its root access point is disconnected.
    for (const APCLI_ENTRY &link : pAd->ApCfg.ApCliTab)
        if (link.bValid && link.wdev.bss_info_argument.BcMcWlanIdx == wcid)
            wcid = link.RootWcid;
    const MAC_TABLE_ENTRY *entry = wcid < MAX_LEN_OF_MAC_TABLE ? &pAd->MacTab.Content[wcid] : nullptr;
    if (!entry || !is_peer_type(entry->EntryType) || entry->Leaving)
        return;
    u8 addr[ADDR_LEN]; // close_port_and_queue_disconnect() acts only if the WCID still belongs to this address
    os_move_mem(addr, entry->Addr, ADDR_LEN);
    LOG(LOG_HW, LOG_ERROR, "%s(): the firmware did not take wcid=%d", __func__, wcid);
    close_port_and_queue_disconnect(pAd, wcid, addr);
}

static void send_station_record(VSMP_ADAPTER *pAd, const WIFISYS_REQ &req, u32 features)
{
    const WIFISYS_STA_REC &sta = req.StaRec;
    if (!features)
        return;
    const auto send = [&] {
        return AsicStaRecUpdate(pAd, req.pWdev, sta.BssIndex, sta.WlanIdx, sta.ConnectionType, sta.ConnectionState,
                                features, sta.IsNewSta);
    };
    // Disconnects a station whose record or rates the firmware refused. Otherwise the firmware would use the rates of
    // the last station with this WCID.
    const bool connects = features & (STA_REC_BASIC | STA_REC_RA) && sta.ConnectionState != STA_REC_STATE_DISCONNECT;
    const bool is_never_repeated = connects || features & STA_REC_BF;
    const Status status = is_never_repeated ? send_with_one_retry(send) : send();
    if (status != STATUS_OK && connects)
        disconnect_refused_station(pAd, sta.WlanIdx);
}

// Sends a BSS record, or removes it. If the firmware refuses the record of a client link, the link disconnects and
// joins again. Otherwise the link would appear as connected without a BSS in the chip.
static void send_bss_record(VSMP_ADAPTER *pAd, const WIFISYS_REQ &req)
{
    const Status status = send_with_one_retry([&] { return AsicBssInfoUpdate(pAd, req.BssInfo); });
    const bool is_link = req.pWdev->wdev_type == WDEV_TYPE_APCLI;
    const bool removes = req.BssInfo.State < BSS_INFO_STATE_ACTIVE;
    if (status != STATUS_OK && is_link && !removes)
        request_link_or_client_disconnect(pAd, req.pWdev->func_idx, APCLI_DISCONNECT_SUB_NONE);
}

static void send_wifisys_records(VSMP_ADAPTER *pAd, const WIFISYS_REQ &req)
{
    const WIFISYS_DEV_INFO &dev = req.DevInfo;
    if (dev.EnableFeature) {
        const Status status = send_with_one_retry([&] {
            return AsicDevInfoUpdate(pAd, dev.OwnMacIdx, dev.OwnMacAddr, dev.BandIdx, dev.Active, dev.EnableFeature);
        });
        req.pWdev->DevInfo.Acked = dev.Active && status == STATUS_OK;
    }
    if (req.BssInfo.BssInfoFeature)
        send_bss_record(pAd, req);
    send_station_record(pAd, req, req.StaRec.EnableFeature);
}

static void handle_interface_close(VSMP_ADAPTER *pAd, const WIFISYS_REQ &req)
{
    send_wifisys_records(pAd, req);
    // The interface may be open again, since WifiSysClose() waits only 2 s for this request. It then keeps its band.
    if (HcIsRadioAcq(req.pWdev) && wlan_operate_get_state(req.pWdev) == WLAN_OPER_STATE_CLOSE)
        HcReleaseRadioForWdev(pAd, req.pWdev);
}

static void handle_link_up(VSMP_ADAPTER *pAd, const WIFISYS_REQ &req)
{
    send_wifisys_records(pAd, req);
    if (req.BssInfo.BssInfoFeature)
        HcSetEdca(req.pWdev);
    set_wdev_tx_burst(pAd, req.pWdev, TRUE);
}

static void handle_link_down(VSMP_ADAPTER *pAd, const WIFISYS_REQ &req)
{
    send_wifisys_records(pAd, req);
    if (!req.SkipTxBurst)
        set_wdev_tx_burst(pAd, req.pWdev, FALSE);
    // If the link has come up again meanwhile, it already uses a new EDCA set, and keeps this set.
    if (req.BssInfo.BssInfoFeature && req.pWdev->bss_info_argument.State == BSS_INFO_STATE_NONE)
        release_edca_set(pAd, req.pWdev);
}

static void handle_peer_up(VSMP_ADAPTER *pAd, const WIFISYS_REQ &req)
{
    send_wifisys_records(pAd, req);
    set_wdev_tx_burst(pAd, req.pWdev, TRUE);
    const auto *info = static_cast<const PEER_LINK_INFO *>(req.pPeerInfo);
    if (req.pWdev->wdev_type == WDEV_TYPE_AP && info && info->rdg)
        AsicSetRDG(pAd, req.StaRec.WlanIdx, HcGetBandByWdev(req.pWdev), TRUE, TRUE);
    os_free_mem(req.pPeerInfo);
}

// Clears the interface's protection after a station has left. The check that runs once a second sets it again, if the
// remaining stations need it.
static void reset_protection(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    wdev->asked.ProtectModes = 0;
    if (HT_OPERATION *addht = wlan_operate_get_addht(wdev))
        addht->Info2 = addht->Info2 & ~HT_OP_PROTECTION;
    UpdateBeaconHandler(pAd, wdev, BCN_REASON_IE_CHANGE);
    AsicUpdateProtect(pAd);
}

static void handle_peer_down(VSMP_ADAPTER *pAd, const WIFISYS_REQ &req)
{
    const u8 wcid = req.StaRec.WlanIdx;
    // another peer can get this WCID only after send_wifisys_records() has deleted the chip's record
    HcReleaseUcastWcid(pAd, req.pWdev, wcid);
    send_wifisys_records(pAd, req);
    if (wcid < HcGetMaxStaNum(pAd))
        ignore_failure(AsicDelWcidTab(pAd, wcid)); // AsicDelWcidTab() has already tried twice
    if (!req.SkipTxBurst)
        set_wdev_tx_burst(pAd, req.pWdev, FALSE);
    if (req.pWdev->wdev_type == WDEV_TYPE_AP)
        reset_protection(pAd, req.pWdev);
}

static void handle_peer_update(VSMP_ADAPTER *pAd, HWCTRL_REQ *request)
{
    if (request->DataLen < sizeof(WIFISYS_REQ))
        return log_short_request(request, sizeof(WIFISYS_REQ));
    const auto &req = *static_cast<const WIFISYS_REQ *>(request->pData);
    u32 features = req.StaRec.EnableFeature;
    if ((features & STA_REC_RA_UPDATE) && req.pPeerInfo) {
        const auto *rate = static_cast<const RA_PARAM *>(req.pPeerInfo);
        const Status status = send_with_one_retry(
            [&] { return AsicRaParamStaRecUpdate(pAd, req.StaRec.WlanIdx, rate, STA_REC_RA_UPDATE); });
        os_free_mem(req.pPeerInfo);
        HwCtrlRespond(pAd, request, &status, sizeof status);
        return;
    }
    // Each element of rate adaptation needs a command of its own. The common settings are sent first.
    for (const u32 alone : {STA_REC_RA_COMM_CFG, STA_REC_RA}) {
        send_station_record(pAd, req, features & alone);
        features &= ~alone;
    }
    send_station_record(pAd, req, features);
}

static void free_peer_info(VSMP_ADAPTER *, const void *data)
{
    os_free_mem(static_cast<const WIFISYS_REQ *>(data)->pPeerInfo);
}

HWCTRL_TABLE_ROW wifi_sys_requests[] = {
    {HWCMD_ID_WIFISYS_LINKDOWN, on_record<handle_link_down>},
    {HWCMD_ID_WIFISYS_LINKUP, on_record<handle_link_up>},
    {HWCMD_ID_WIFISYS_OPEN, on_record<send_wifisys_records>},
    {HWCMD_ID_WIFISYS_CLOSE, on_record<handle_interface_close>},
    {HWCMD_ID_WIFISYS_PEER_LINKDOWN, on_record<handle_peer_down>},
    {.CmdId = HWCMD_ID_WIFISYS_PEER_LINKUP, .CmdHdlr = on_record<handle_peer_up>, .Release = free_peer_info},
    {.CmdId = HWCMD_ID_WIFISYS_PEER_UPDATE, .CmdHdlr = handle_peer_update, .Release = free_peer_info},
    {HWCMD_ID_END},
};
