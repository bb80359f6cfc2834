#include "ql_wifi/embedded/common/modes/ht.h"

#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/modes/ht_station.h"
#include "ql_wifi/embedded/common/modes/mlme_rates.h"
#include "ql_wifi/embedded/common/modes/vht.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/asic/cmm_phy.h"
#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/txbf/cmm_txbf_ql.h"

static constexpr u8 WMODE_HT = WMODE_GN | WMODE_AN;

u8 tx_path_num_of_wdev(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    return tx_path_num_of_band(pAd, HcGetBandByWdev(wdev));
}
u8 rx_path_num_of_wdev(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    return rx_path_num_of_band(pAd, HcGetBandByWdev(wdev));
}

// --- settings of all interfaces -------------------------------------------------------------------------------------
template <class Action>
static void for_each_interface(VSMP_ADAPTER *pAd, Action action)
{
    for (u32 i = 0; i < pAd->ApCfg.BssidNum && i < MAX_MBSSID_NUM; i++)
        action(i, pAd->ApCfg.MBSSID[i].wdev);
    for (u32 i = 0; i < MAX_APCLI_NUM; i++)
        action(APCLI_IDX_BASE + i, pAd->ApCfg.ApCliTab[i].wdev);
}

void VSMPDisableDesiredHtInfo(VSMP_ADAPTER *pAd, u8 channel)
{
    for_each_interface(pAd, [channel](u32, WDEV &wdev) {
        if (wdev.channel == channel && !(wdev.PhyMode & WMODE_HT))
            os_zero_mem(&wdev.DesiredHtPhyInfo, sizeof wdev.DesiredHtPhyInfo);
    });
}

void SetCommonHT(VSMP_ADAPTER *pAd, u8 phy_mode, u8 channel, WDEV *wdev)
{
    if (!(phy_mode & WMODE_HT)) {
        VSMPDisableDesiredHtInfo(pAd, channel);
        return;
    }
    const u8 side = wlan_operate_get_ext_cha(wdev); // EXT_CHA_NONE if the interface used 20 MHz until now
    const HT_PHY_MODE mode{.PhyMode = phy_mode,
                           .TransmitNo = tx_path_num_of_wdev(pAd, wdev),
                           .HtMode = (pAd->CommonCfg.HtOperMode & HT_OPER_GREENFIELD) != 0,
                           .ExtOffset = side == EXT_CHA_NONE ? wlan_config_get_ext_cha(wdev) : side,
                           .MCS = MCS_AUTO,
                           .BW = wlan_operate_get_ht_bw(wdev),
                           .STBC = wlan_config_get_ht_stbc(wdev),
                           .SHORTGI = wlan_config_get_ht_gi(wdev),
                           .Channel = channel};
    VSMPSetHT(pAd, &mode, wdev);
}

// If the channel doesn't allow the wanted secondary channel, selects the one on the opposite side. If neither is
// allowed, selects 20 MHz.
static void fit_ht_mode_to_channel(const VSMP_ADAPTER *pAd, HT_PHY_MODE &mode)
{
    const CHANNEL_ENTRY *entry = find_channel_entry(pAd, mode.Channel);
    const bool above = !entry || !(entry->Flags & CHANNEL_NO_EXT_ABOVE);
    const bool below = !entry || !(entry->Flags & CHANNEL_NO_EXT_BELOW);
    if (mode.BW == HT_BW_40M && entry)
        mode.ExtOffset = choose_secondary_channel_offset(pAd, mode.Channel, mode.ExtOffset);
    if (!below && mode.ExtOffset == EXT_CHA_BELOW)
        mode.ExtOffset = EXT_CHA_ABOVE;
    else if (!above && mode.ExtOffset == EXT_CHA_ABOVE)
        mode.ExtOffset = EXT_CHA_BELOW;
    if ((!above && !below) || mode.ExtOffset == EXT_CHA_NONE)
        mode.BW = HT_BW_20M;
}

static void set_aggregation_and_smps_caps(const VSMP_ADAPTER *pAd, HT_CAPABILITY &cap, DESIRED_HT_PHY &desired)
{
    const u32 ba = pAd->CommonCfg.BACapability;
    desired.MaxRAmpduFactor = pAd->chipCap.ht_ampdu_factor & 3;
    desired.AmsduEnable = field_get(ba, BA_CAP_AMSDU_ENABLE) & 1;
    desired.AmsduSize = field_get(ba, BA_CAP_AMSDU_SIZE) & 1;
    desired.MimoPs = field_get(ba, BA_CAP_MIMO_PS) & 3;
    desired.MpduDensity = field_get(ba, BA_CAP_MPDU_DENSITY) & 7;
    cap.Info = u16(cap.Info | (desired.AmsduSize ? HT_CAP_AMSDU_SIZE : 0) | desired.MimoPs << 2);
    cap.Parm = u8(desired.MaxRAmpduFactor | desired.MpduDensity << 2);
    LOG(LOG_MGMT, LOG_TRACE, "VSMPSetHT : AMsduSize = %d, MimoPs = %d, MpduDensity = %d, MaxRAmpduFactor = %d",
        desired.AmsduSize, desired.MimoPs, desired.MpduDensity, desired.MaxRAmpduFactor);
}

static void apply_ht_width_and_secondary_offset(VSMP_ADAPTER *pAd, const HT_PHY_MODE &mode, WDEV *wdev)
{
    const bool wide = mode.BW == HT_BW_40M;
    u8 ext_cha = EXT_CHA_NONE;
    if (wide)
        ext_cha = mode.ExtOffset == EXT_CHA_BELOW ? EXT_CHA_BELOW : EXT_CHA_ABOVE;
    wlan_operate_set_ht_bw(wdev, wide ? HT_BW_40M : HT_BW_20M);
    wlan_operate_set_ext_cha(wdev, ext_cha);
    if (wide)
        AsicSetCtrlCh(pAd, ext_cha);
    else
        pAd->CommonCfg.CentralChannel = mode.Channel;
    const bool wider = wide && pAd->CommonCfg.vht_bw == VHT_BW_80M;
    HcBbpSetBwByChannel(pAd, wider ? BW_80 : wide ? BW_40 : BW_20, mode.Channel);
}

void VSMPSetHT(VSMP_ADAPTER *pAd, const HT_PHY_MODE *wanted, WDEV *wdev)
{
    HT_PHY_MODE mode = *wanted;
    fit_ht_mode_to_channel(pAd, mode);

    // A beacon may be written at the same time. HtCapability therefore stays unchanged until the new capability is
    // complete.
    HT_CAPABILITY cap{};
    DESIRED_HT_PHY desired{};
    u32 info = 0;
    set_aggregation_and_smps_caps(pAd, cap, desired);
    if (pAd->CommonCfg.HtRdg)
        cap.ExtInfo = HT_EXT_HTC | HT_EXT_RD_RESPONDER;
    if (wlan_config_get_ht_ldpc(wdev) && pAd->chipCap.phy_feature_flags & PHY_CAP_LDPC)
        info |= HT_CAP_LDPC;
    if (mode.HtMode == 1) {
        info |= HT_CAP_GREENFIELD;
        desired.GF = 1;
    }
    for (u32 stream = 0; stream < 4 && (stream == 0 || stream < wlan_config_get_rx_stream(wdev)); stream++)
        cap.MCSSet[stream] = 0xFF;
    if (pAd->CommonCfg.bForty_Mhz_Intolerant && mode.BW == HT_BW_40M) {
        mode.BW = HT_BW_20M;
        info |= HT_CAP_INTOLERANT_40;
    }
    const bool wide = mode.BW == HT_BW_40M;
    if (wide) {
        cap.MCSSet[4] = 0x01; // bit of MCS 32
        info |= HT_CAP_WIDTH_40 | (is_5g_channel(mode.Channel) ? 0 : HT_CAP_DSSS_40);
    }
    if (mode.STBC) {
        desired.TxSTBC = mode.TransmitNo >= 2;
        desired.RxSTBC = 1;
        info |= (desired.TxSTBC ? HT_CAP_TX_STBC : 0) | 0x0100;
    }
    if (mode.SHORTGI) {
        desired.ShortGI20 = 1;
        desired.ShortGI40 = wide;
        info |= HT_CAP_SGI20 | (wide ? HT_CAP_SGI40 : 0);
    }
    cap.Info = u16(cap.Info | info);
    if (pAd->chipCap.txbf_support)
        ql_WrapSetETxBFCap(pAd, wdev, pAd->CommonCfg.ETxBfEnCond, &cap.TxBFCap);
    wdev->HtCapability = cap;
    wdev->DesiredHtPhy = desired;

    apply_ht_width_and_secondary_offset(pAd, mode, wdev);
    wlan_operate_set_prim_ch(wdev, mode.Channel);
    for_each_interface(pAd, [pAd, &mode](u32 apidx, WDEV &) { VSMPSetIndividualHT(pAd, apidx, mode.Channel); });
}

// --- settings of one interface --------------------------------------------------------------------------------------
static bool is_ht_allowed(const VSMP_ADAPTER *pAd, const WDEV *wdev, u32 apidx)
{
    const u32 cipher = wdev->SecConfig.PairwiseCipher;
    if (pAd->CommonCfg.HtDisallowTKIP && cipher & (CIPHER_WEP | CIPHER_TKIP) && !(cipher & CIPHER_CCMP128)) {
        LOG(LOG_MGMT, LOG_WARN, "%s : Use legacy rate in WEP/TKIP encryption mode (apidx=%d)", "VSMPSetIndividualHT",
            apidx);
        return false;
    }
    if (pAd->CommonCfg.HtDisabled) {
        LOG(LOG_MGMT, LOG_WARN, "%s : HT is disabled", "VSMPSetIndividualHT");
        return false;
    }
    return true;
}

void VSMPSetIndividualHT(VSMP_ADAPTER *pAd, u32 apidx, u8 channel)
{
    const bool is_link = apidx >= APCLI_IDX_BASE && apidx < APCLI_IDX_BASE + MAX_APCLI_NUM;
    if (!is_link && (apidx >= MAX_MBSSID_NUM || apidx >= pAd->ApCfg.BssidNum || apidx >= pAd->chipCap.mbss_max_num)) {
        LOG(LOG_MGMT, LOG_ERROR, "%s: invalid apidx(%d)", __func__, apidx);
        return;
    }
    WDEV *wdev = is_link ? &pAd->ApCfg.ApCliTab[apidx - APCLI_IDX_BASE].wdev : &pAd->ApCfg.MBSSID[apidx].wdev;
    if (wdev->channel != channel) {
        LOG(LOG_MGMT, LOG_TRACE, "%s: Only update for wdev on chl-%d, current wdev_idx(%d) is chl-%d", __func__,
            channel, wdev->wdev_idx, wdev->channel);
        return;
    }

    DESIRED_HT_PHY_INFO &info = wdev->DesiredHtPhyInfo;
    os_zero_mem(&info, sizeof info);
    const u8 streams = wlan_config_get_tx_stream(wdev);
    const u8 mcs = usable_fixed_mcs(pAd, wdev, nullptr).mcs;
    if (!(wdev->PhyMode & WMODE_HT) || !is_ht_allowed(pAd, wdev, apidx))
        return;

    info.HtEnable = TRUE;
    for (u32 stream = 0; stream < streams && stream < 4; stream++) {
        if (mcs == MCS_AUTO)
            info.MCSSet[stream] = 0xFF;
        else if (mcs / 8 == stream)
            info.MCSSet[stream] = u8(1 << mcs % 8);
    }
    if (wlan_operate_get_ht_bw(wdev) == HT_BW_40M && (mcs == 32 || mcs == MCS_AUTO))
        info.MCSSet[4] |= 0x01;
    info.VhtEnable = (wdev->PhyMode & WMODE_AC) != 0;
    MlmeUpdateHtTxRates(pAd, u8(apidx)); // this call also updates the VHT width of the interface
}

// --- centre channels ------------------------------------------------------------------------------------------------
bool get_ht_cent_ch(VSMP_ADAPTER *pAd, u8 *bw, u8 *ext_cha, u8 channel)
{
    const u8 rf = channel_2_rfic(channel);
    for (const WDEV *wdev : pAd->wdev_list) {
        if (!wdev || wdev->channel != channel || wlan_operate_get_state(wdev) != WLAN_OPER_STATE_OPEN ||
            wlan_operate_get_ht_bw(wdev) != HT_BW_40M ||
            !(wmode_2_rfic(wdev->PhyMode) & rf)) // skips client links of the other band
            continue;
        const u8 side = wlan_operate_get_ext_cha(wdev);
        if (side != EXT_CHA_ABOVE && (side != EXT_CHA_BELOW || channel <= 2))
            continue; // this interface can't use 40 MHz, but another interface may
        pAd->CommonCfg.CentralChannel = centre_of_40_mhz(channel, side);
        *bw = BW_40;
        *ext_cha = side;
        return true;
    }
    return false;
}

u8 get_cent_ch_by_htinfo(VSMP_ADAPTER *, const HT_OPERATION *op, const HT_CAPABILITY *cap)
{
    const u8 side = op->Info1 & HT_OP_OFFSET;
    if (!(cap->Info & HT_CAP_WIDTH_40))
        return op->Channel;
    if (side == EXT_CHA_ABOVE)
        return u8(op->Channel + 2);
    return side == EXT_CHA_BELOW && op->Channel > 2 ? u8(op->Channel - 2) : op->Channel;
}

// --- HT elements ----------------------------------------------------------------------------------------------------
u32 write_ht_capability_element(const FrameContext &frame, std::span<u8> room)
{
    // N_ChannelCheck() runs first, because it may change the width that the element contains
    if (frame.kind == FrameKind::Beacon)
        N_ChannelCheck(frame.pAd, frame.wdev->PhyMode, frame.wdev->channel);
    HT_CAPABILITY cap = frame.wdev->HtCapability;
    // A probe request contains HtCapability unchanged. In other frames, the interface's configuration determines the
    // width.
    if (frame.kind != FrameKind::ProbeReq) {
        const bool wide = wlan_config_get_ht_bw(frame.wdev) == HT_BW_40M;
        cap.Info = u16((cap.Info & ~HT_CAP_WIDTH_40) | (wide ? HT_CAP_WIDTH_40 : 0));
        if (wide && (frame.kind == FrameKind::AssocRsp || frame.kind == FrameKind::ReassocRsp))
            cap.Info = u16((cap.Info & ~HT_CAP_SGI40) | (wlan_config_get_ht_gi(frame.wdev) ? HT_CAP_SGI40 : 0));
        if (!HcIsBfCapSupport(frame.wdev))
            ql_WrapSetETxBFCap(frame.pAd, frame.wdev, 0, &cap.TxBFCap);
    }
    return append_information_element(room, IE_HT_CAP, cap);
}

u32 write_ht_operation_element(const FrameContext &frame, std::span<u8> room)
{
    const HT_OPERATION *in_force = wlan_operate_get_addht(frame.wdev);
    if (!in_force)
        return 0;
    HT_OPERATION op = *in_force;
    op.Channel = channel_on_air(frame.pAd, frame.channel);
    // Until the channel switch, the element contains the old channel and the secondary channel that belongs to it.
    if (op.Channel != frame.channel && op.Info1 & HT_OP_STA_WIDTH)
        op.Info1 = u8((op.Info1 & ~HT_OP_OFFSET) |
                      choose_secondary_channel_offset(frame.pAd, op.Channel, op.Info1 & HT_OP_OFFSET));
    return append_information_element(room, IE_HT_OPERATION, op);
}
