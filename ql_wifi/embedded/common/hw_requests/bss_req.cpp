#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"

#include "ql_wifi/embedded/ap/channel/ap_qload.h"
#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/hw_requests/request_thread.h"
#include "ql_wifi/embedded/common/hw_requests/requests.h"
#include "ql_wifi/embedded/common/interfaces/bss_record.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mcu/cmd_cr4.h"
#include "ql_wifi/mcu/cmd_offload.h"
#include "ql_wifi/mcu/fw_cmd.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/time.h"

void HW_UPDATE_BSSINFO(VSMP_ADAPTER *pAd, BSS_INFO_ARGUMENT bss)
{
    post_hw_ctrl_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_UPDATE_BSSINFO, bss);
}

Status HwCtrlUpdateBssInfo(VSMP_ADAPTER *pAd, const BSS_INFO_ARGUMENT &bss)
{
    LOG(LOG_HW, LOG_TRACE, "%s::CmdThread", __func__);
    return AsicBssInfoUpdate(pAd, bss);
}

void HW_SET_SLOTTIME(VSMP_ADAPTER *pAd, u8 use_short, u8 channel, WDEV *wdev)
{
    post_hw_ctrl_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_SET_SLOTTIME, SLOT_TIME_REQ{use_short, channel, wdev});
}

void set_slot_time(VSMP_ADAPTER *pAd, const SLOT_TIME_REQ &req) { AsicSetSlotTime(pAd, req.UseShort, req.Channel); }

Status HW_SET_RTS_THLD(VSMP_ADAPTER *pAd, WDEV *wdev, u8 pkt_thld, u32 len_thld)
{
    return queue_hw_ctrl_request(pAd, HWCMD_TYPE_RTS, HWCMD_ID_SET_RTS_THLD, RTS_THLD_REQ{wdev, pkt_thld, len_thld});
}

Status HW_SET_RTS_THLD_AND_WAIT(VSMP_ADAPTER *pAd, WDEV *wdev, u8 pkt_thld, u32 len_thld)
{
    return send_request_and_wait(pAd, HWCMD_TYPE_RTS, HWCMD_ID_SET_RTS_THLD, RTS_THLD_REQ{wdev, pkt_thld, len_thld});
}

Status set_rts_thld(VSMP_ADAPTER *pAd, const RTS_THLD_REQ &req)
{
    return AsicUpdateRtsThld(pAd, req.pWdev, u8(req.PktThld), req.LenThld);
}

void HW_SET_PBC_CTRL(VSMP_ADAPTER *pAd, WDEV *wdev, MAC_TABLE_ENTRY *entry, u8 type)
{
    post_hw_ctrl_request(pAd, HWCMD_TYPE_PBC, HWCMD_ID_SET_PBC_CTRL, PBC_REQ{wdev, entry, type});
}

void control_packet_budget(VSMP_ADAPTER *pAd, const PBC_REQ &req)
{
    const u8 bss = req.pWdev ? req.pWdev->bss_info_argument.BssIndex : 0xFF;
    // if the firmware refuses the command, its packet budgets stay as they were
    ignore_failure(QlCmdPktBudgetCtrl(pAd, bss, req.pEntry ? req.pEntry->wcid : 0xFFFF, req.Type));
}

// --- beacons ---------------------------------------------------------------------------------------------------------
void HW_BECON_UPDATE(VSMP_ADAPTER *pAd, WDEV *wdev, u8 reason)
{
    post_hw_ctrl_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_BECON_UPDATE, BEACON_UPDATE_REQ{wdev, reason});
}

// Sends the BSS records of the client links on the band of `changed` again, if their channel, width or group rates have
// changed. The record of a BSS is sent after its new beacon, in HwCtrlSetBcnOffload(), but a client link has no beacon.
static void update_link_bss_records(VSMP_ADAPTER *pAd, const WDEV *changed)
{
    for (APCLI_ENTRY &link : pAd->ApCfg.ApCliTab)
        if (HcGetBandByWdev(&link.wdev) == HcGetBandByWdev(changed))
            // if the firmware refuses the record, the link keeps its old record until the next update
            ignore_failure(send_bss_record_if_changed(pAd, &link.wdev));
}

void HwCtrlHandleUpdateBeacon(VSMP_ADAPTER *pAd, const BEACON_UPDATE_REQ &req)
{
    switch (req.Reason) {
    case BCN_REASON_IE_CHANGE:
        if (!req.pWdev) {
            LOG(LOG_PROTO, LOG_ERROR, "%s, Reason is IE_CHANGE but no wdev!!!!", __func__);
            break;
        }
        MakeBeacon(pAd, req.pWdev, FALSE);
        update_link_bss_records(pAd, req.pWdev);
        break;
    case BCN_REASON_PERIODIC:
        QBSS_LoadUpdate(pAd, VSMP_GetCurrentSystemTick(nullptr));
        UpdateBeaconHandler(pAd, nullptr, BCN_REASON_PERIODIC);
        break;
    }
}

void HW_SET_BCN_OFFLOAD(VSMP_ADAPTER *pAd, u8 wdev_idx, u32 len, u8 enable, u8 is_tim, u32 tim_pos, u32 csa_pos)
{
    post_hw_ctrl_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_SET_BCN_OFFLOAD,
                         BCN_OFFLOAD_REQ{wdev_idx, len, enable, is_tim, tim_pos, csa_pos});
}

// Copies the beacon or the TIM frame into the command for the firmware. Bottom halves are off, because they may rebuild
// the beacon. The beacon may also have changed since the request was queued. Its present length and element positions
// therefore replace those in the request. False: there is no frame, or it is too long.
static bool copy_beacon_template(const VSMP_ADAPTER *pAd, const BCN_BUF &buf, const BCN_OFFLOAD_REQ &req,
                                 BCN_OFFLOAD *offload)
{
    BhOff guard;
    const NDIS_PACKET *packet = req.IsTim ? buf.tim_buf.TimPkt : buf.BeaconPkt;
    u32 len = req.Len;
    if (!req.IsTim && req.Enable && buf.BeaconLen) {
        const u32 descriptor = pAd->chipCap.tx_hw_hdr_len;
        len = buf.BeaconLen;
        offload->tim_pos = u16(buf.TimIELocationInBeacon + descriptor);
        offload->csa_pos = u16(buf.CsaIELocationInBeacon + descriptor);
    }
    if (!packet || len > sizeof offload->frame || len > u32(packet->end - packet->data))
        return false;
    os_move_mem(offload->frame, packet->data, len);
    offload->len = u16(len);
    return true;
}

void HwCtrlSetBcnOffload(VSMP_ADAPTER *pAd, const BCN_OFFLOAD_REQ &req)
{
    WDEV *wdev = wdev_at(pAd, req.WdevIdx);
    if (!wdev) {
        LOG(LOG_HW, LOG_ERROR, "%s(): no interface in slot %d", __func__, req.WdevIdx);
        return;
    }
    if (req.IsTim && (!pAd->chipCap.bcn_offload || !wdev->bcn_buf.tim_buf.TimPkt)) {
        LOG(LOG_ANY, LOG_ERROR, "%s(): tim_buf is NULL!", __func__);
        return;
    }

    BCN_OFFLOAD offload{.omac_idx = wdev->OmacIdx,
                        .enable = req.Enable,
                        .band = HcGetBandByWdev(wdev),
                        .is_tim = req.IsTim,
                        .csa_pos = u16(req.CsaPos),
                        .tim_pos = u16(req.TimPos),
                        .csa_count = req.IsTim ? u8(0) : wdev->bcn_buf.CsaCount};
    // If the frame can't be copied, no command is sent, and the firmware continues with the old beacon. A command that
    // stops the beacon needs no frame.
    if (!copy_beacon_template(pAd, wdev->bcn_buf, req, &offload) && req.Enable) {
        LOG(LOG_HW, LOG_ERROR, "%s(): no template of %d bytes in slot %d", __func__, req.Len, req.WdevIdx);
        return;
    }
    // after two refusals, the firmware continues with the old beacon and the old record
    ignore_failure(send_with_one_retry([&] { return QlCmdBcnOffloadSet(pAd, offload); }));
    // Every change of the channel or its width ends in a new beacon, so the firmware's BSS record is updated here.
    if (req.Enable && !req.IsTim)
        ignore_failure(send_bss_record_if_changed(pAd, wdev));
}

// --- protection ------------------------------------------------------------------------------------------------------
static void add_protection_modes(VSMP_ADAPTER *pAd, u32 modes, PROTECT_CFG *cfg)
{
    // Protection for 80 MHz is only set for the second of two bands, which is 5 GHz. A single band never gets this
    // protection.
    const u8 on_5g = cfg->band;
    if (modes & PROTECT_ERP)
        cfg->erp = 31;
    if (modes & (PROTECT_NON_MEMBER | PROTECT_NON_HT_MIX))
        cfg->mm = cfg->gf = cfg->bw40 = 1;
    if (modes & PROTECT_HT20)
        cfg->bw40 = 1;
    if (modes & PROTECT_GF)
        cfg->gf = 1;
    if (modes & (PROTECT_NON_MEMBER | PROTECT_NON_HT_MIX | PROTECT_GF))
        cfg->bw80 |= on_5g;
    if (modes & PROTECT_LONG_NAV || flags_any(&pAd->Flags, fVSMP_ADAPTER_RDG_ACTIVE))
        cfg->long_nav = 1;
    if (modes & PROTECT_RIFS)
        cfg->long_nav = cfg->rifs = 1;
    if (modes & PROTECT_UNDEFINED)
        LOG(LOG_HW, LOG_ERROR, "[ERROR] NOT Defined HT Protection!");
}

Status HwCtrlUpdateProtect(VSMP_ADAPTER *pAd)
{
    constexpr AsicOp update{"HwCtrlUpdateProtect", &ARCH_OPS::archUpdateProtect};
    const bool both_bands = pAd->CommonCfg.dbdc_mode;
    PROTECT_CFG cfg[HDEV_BAND_NUM] = {{.band = 0}, {.band = 1}};
    for (const WDEV *wdev : pAd->wdev_list) {
        if (!wdev || !wdev->if_up_down_state)
            continue;
        const u32 modes = wdev->asked.ProtectModes | wdev->asked.ManualProtect;
        if (modes & PROTECT_FORCE_RTS) // a private command forces RTS: the protection of both bands stays as it is
            return STATUS_OK;
        add_protection_modes(pAd, modes, &cfg[both_bands && HcGetBandByWdev(wdev) == 1]);
    }

    Status status = send_with_one_retry([&] { return update(pAd, &cfg[0]); });
    if (both_bands)
        status = first_failure(status, send_with_one_retry([&] { return update(pAd, &cfg[1]); }));
    return status;
}
