#include "ql_wifi/embedded/common/frames/elements.h"

#include "ql_wifi/embedded/ap/channel/ap_qload.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/channels/regulatory.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/frames/vendor_ie.h"
#include "ql_wifi/embedded/common/modes/vht.h"
#include "ql_wifi/embedded/common/modes/vht_elements.h"
#include "ql_wifi/embedded/common/power/tx_power.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"

#include <algorithm>

static u32 append_information_element(std::span<u8> room, u8 id, std::span<const u8> body)
{
    if (body.size() > 255 || room.size() < 2 + body.size())
        return 0;
    room[0] = id;
    room[1] = u8(body.size());
    std::copy(body.begin(), body.end(), room.begin() + 2);
    return u32(2 + body.size());
}

static u32 copy_information_element(std::span<u8> room, std::span<const u8> element) // element: with its ID and length
{
    if (room.size() < element.size())
        return 0;
    std::copy(element.begin(), element.end(), room.begin());
    return u32(element.size());
}

// --- list of elements -----------------------------------------------------------------------------------------------
u32 write_information_elements(const FrameContext &frame, std::span<const ElementRow> rows, std::span<u8> room)
{
    u32 length = 0;
    for (const ElementRow &row : rows)
        if (!row.wanted || row.wanted(frame))
            length += row.write(frame, room.subspan(length));
    return length;
}

// --- conditions -----------------------------------------------------------------------------------------------------
bool uses_ht(const FrameContext &frame)
{
    return frame.wdev->PhyMode & (WMODE_GN | WMODE_AN) && frame.wdev->DesiredHtPhyInfo.HtEnable;
}
bool has_ext_rates(const FrameContext &frame) { return frame.wdev->ExtRateLen != 0 && frame.wdev->PhyMode != WMODE_B; }
bool uses_spectrum_management(const FrameContext &frame)
{
    return is_5g_channel(frame.channel) && frame.pAd->CommonCfg.IEEE80211H;
}
bool uses_vht_and_spectrum_management(const FrameContext &frame)
{
    return uses_spectrum_management(frame) && frame.wdev->PhyMode & WMODE_AC;
}
bool announces_channel_switch(const FrameContext &frame)
{
    return uses_spectrum_management(frame) && frame.pAd->Dot11_H.RDMode == RD_SWITCHING_MODE;
}
bool announces_ext_channel_switch(const FrameContext &frame)
{
    return announces_channel_switch(frame) && frame.pAd->CommonCfg.bExtChannelSwitchAnnouncement;
}
bool needs_country_element(const FrameContext &frame)
{
    return frame.pAd->CommonCfg.CountryCodeSet || uses_spectrum_management(frame);
}

// --- elements for the BSS -------------------------------------------------------------------------------------------
u32 write_ssid_element(const FrameContext &frame, std::span<u8> room)
{
    const MBSS_ENTRY &bss = *bss_of(frame.wdev);
    // Only beacons hide the SSID. A probe response contains it, because a hidden BSS only responds to requests with its
    // SSID.
    const bool hidden = frame.kind == FrameKind::Beacon && bss.HideSSID;
    const u32 length = hidden ? 0 : std::min<u32>(bss.SsidLen, SSID_LEN_MAX);
    return append_information_element(room, IE_SSID, {reinterpret_cast<const u8 *>(bss.Ssid), length});
}

u32 write_supported_rates_element(const FrameContext &frame, std::span<u8> room)
{
    const WDEV *wdev = frame.wdev;
    const u32 count = wdev->PhyMode == WMODE_B ? 4 : std::min<u32>(wdev->SupRateLen, sizeof wdev->SupRate);
    return append_information_element(room, IE_RATES, {wdev->SupRate, count});
}

u32 write_ext_rates_element(const FrameContext &frame, std::span<u8> room)
{
    const WDEV *wdev = frame.wdev;
    return append_information_element(room, IE_EXT_RATES,
                                      {wdev->ExtRate, std::min<u32>(wdev->ExtRateLen, sizeof wdev->ExtRate)});
}

u32 write_ds_parameter_element(const FrameContext &frame, std::span<u8> room)
{
    const u8 channel = frame.kind == FrameKind::Beacon ? channel_on_air(frame.pAd, frame.channel) : frame.channel;
    return append_information_element(room, IE_DS_PARM, {&channel, 1});
}

u32 write_erp_element(const FrameContext &frame, std::span<u8> room)
{
    return append_information_element(room, IE_ERP, {&frame.pAd->ApCfg.ErpIeContent, 1});
}

u32 write_ext_capabilities_element(const FrameContext &frame, std::span<u8> room)
{
    constexpr u8 coexistence = 0x01, mode_notification = 0x40; // bits 0 and 62 of the element
    u8 body[8]{};
    if (uses_ht(frame) && !is_5g_channel(frame.channel) && frame.pAd->CommonCfg.bBssCoexEnable == 1)
        body[0] = coexistence;
    if (frame.kind != FrameKind::ProbeRsp && frame.wdev->PhyMode & WMODE_AC && is_5g_channel(frame.channel))
        body[7] = mode_notification;
    return body[0] || body[7] ? append_information_element(room, IE_EXT_CAPABILITY, body) : 0;
}

u32 write_security_elements(const FrameContext &frame, std::span<u8> room)
{
    const SEC_CONFIG &sec = frame.wdev->SecConfig;
    u8 both[2 * 257];
    u32 length = 0;
    for (u32 i = 0; i < 2; i++)
        if (sec.RSNE_Type[i])
            length += append_information_element(std::span(both).subspan(length), sec.RSNE_EID[i],
                                                 std::span<const u8>{sec.RSNE_Content[i], sec.RSNE_Len[i]});
    return copy_information_element(room, {both, length});
}

struct WMM_PARAMETERS {
    u8 Oui[3], Type, Subtype, Version;
    u8 QosInfo, reserved;
    struct {
        u8 AciAifsn, Ecw;
        le16 Txop;
    } Ac[4];
};
WIRE_SIZE(WMM_PARAMETERS, 24);

u32 write_wmm_element(const FrameContext &frame, std::span<u8> room)
{
    const EDCA_SET *edca = wlan_config_get_ht_edca(frame.wdev);
    if (!frame.wdev->bWmmCapable || !edca)
        return 0;
    WMM_PARAMETERS wmm{.Oui = {0x00, 0x50, 0xF2}, .Type = 2, .Subtype = 1, .Version = 1};
    wmm.QosInfo = u8((bss_of(frame.wdev)->UapsdCapable ? 0x80 : 0) | (edca->ParamSetCount & 0xF));
    for (u32 ac = 0; ac < 4; ac++)
        wmm.Ac[ac] = {.AciAifsn = u8(ac << 5 | (edca->Acm[ac] & 1) << 4 | (edca->Aifsn[ac] & 0xF)),
                      .Ecw = u8(edca->Cwmax[ac] << 4 | (edca->Cwmin[ac] & 0xF)),
                      .Txop = edca->Txop[ac]};
    return append_information_element(room, IE_VENDOR, wmm);
}

u32 write_bss_wps_element(const FrameContext &frame, std::span<u8> room)
{
    const WSC_CTRL &wsc = bss_of(frame.wdev)->WscControl;
    const WSC_ELEMENT &element = frame.kind == FrameKind::ProbeRsp ? wsc.WscIEProbeResp : wsc.WscIEBeacon;
    if (!wsc.WscConfMode)
        return 0;
    return copy_information_element(room, {element.Value, std::min<u32>(element.ValueLen, sizeof element.Value)});
}

// Writes a vendor element for a BSS that uses WEP and supports WPS. Without it, some stations would not try WPS. With
// 802.1X authentication, the element is written to beacons, otherwise to probe responses.
u32 write_wep_with_wps_element(const FrameContext &frame, std::span<u8> room)
{
    constexpr u8 element[] = {IE_VENDOR, 5, 0x00, 0x50, 0xF2, 5, 0};
    const SEC_CONFIG &sec = frame.wdev->SecConfig;
    const bool logs_in = sec.IEEE8021X == 1;
    if (!bss_of(frame.wdev)->WscControl.WscConfMode || !(sec.PairwiseCipher & CIPHER_WEP) ||
        logs_in != (frame.kind == FrameKind::Beacon))
        return 0;
    return copy_information_element(room, element);
}

u32 write_vendor_elements(const FrameContext &frame, std::span<u8> room)
{
    u8 elements[44];
    return copy_information_element(room, {elements, build_vendor_ie(frame.pAd, frame.wdev, elements)});
}

u32 write_bss_load_element(const FrameContext &frame, std::span<u8> room)
{
    VSMP_ADAPTER *pAd = frame.pAd;
    const u8 rf = is_5g_channel(frame.channel) ? RF_CAP_5G : RF_CAP_2G;
    const QLOAD_CTRL *load = pAd->CommonCfg.dbdc_mode ? HcGetQloadCtrlByRf(pAd, rf) : HcGetQloadCtrl(pAd);
    u8 element[7];
    return load ? copy_information_element(room, {element, QBSS_LoadElementAppend(pAd, element, load)}) : 0;
}

// --- elements for the channel ---------------------------------------------------------------------------------------
struct CHANNEL_TRIPLET {
    u8 First, Number, MaxPower;
};

u32 write_country_element(const FrameContext &frame, std::span<u8> room)
{
    const bool is_2g = !is_5g_channel(frame.channel);
    const CH_DESC *region = is_2g ? frame.pAd->pChDesc2G : frame.pAd->pChDesc5G;
    if (!region) {
        LOG(LOG_TX, LOG_ERROR, is_2g ? "%s: pChDesc2G is NULL !!!\n" : "%s: pChDesc5G is NULL !!!\n", __func__);
        return 0;
    }
    u8 body[255]{};
    os_move_mem(body, frame.pAd->CommonCfg.CountryCode, 3);
    u32 length = 3;
    const u8 power = GetCuntryMaxTxPwr(frame.pAd, frame.wdev, frame.wdev->PhyMode, frame.channel);
    for (; region->FirstChannel && length + sizeof(CHANNEL_TRIPLET) < sizeof body; region++) {
        const CHANNEL_TRIPLET triplet{region->FirstChannel, region->NumOfCh, power};
        os_move_mem(&body[length], &triplet, sizeof triplet);
        length += sizeof triplet;
    }
    return append_information_element(room, IE_COUNTRY, {body, length + length % 2});
}

u32 write_power_constraint_element(const FrameContext &frame, std::span<u8> room)
{
    constexpr u8 probe_response_decibels = 3;
    const u8 decibels =
        frame.kind == FrameKind::ProbeRsp ? probe_response_decibels : frame.pAd->CommonCfg.PwrConstraint;
    return append_information_element(room, IE_POWER_CONSTRAINT, {&decibels, 1});
}

u32 write_tpc_report_element(const FrameContext &frame, std::span<u8> room)
{
    const u8 power_and_margin[] = {GetMaxTxPwr(frame.pAd, HcGetBandByWdev(frame.wdev)), 0};
    return append_information_element(room, IE_TPC_REPORT, power_and_margin);
}

u32 write_power_envelope_element(const FrameContext &frame, std::span<u8> room)
{
    u8 body[VHT_TXPWR_ENVELOPE_MAX];
    return append_information_element(room, IE_VHT_POWER_ENVELOPE,
                                      std::span<const u8>{body, build_vht_txpwr_envelope(frame.pAd, frame.wdev, body)});
}

u32 write_obss_scan_element(const FrameContext &frame, std::span<u8> room)
{
    const COMMON_CONFIG &cfg = frame.pAd->CommonCfg;
    struct {
        le16 values[7];
    } const body{{cfg.Dot11OBssScanPassiveDwell, cfg.Dot11OBssScanActiveDwell, cfg.Dot11BssWidthTriggerScanInt,
                  cfg.Dot11OBssScanPassiveTotalPerChannel, cfg.Dot11OBssScanActiveTotalPerChannel,
                  cfg.Dot11BssWidthChanTranDelayFactor, cfg.Dot11OBssScanActivityThre}};
    return append_information_element(room, IE_OBSS_SCAN, body);
}

// --- elements for a channel switch ----------------------------------------------------------------------------------
static constexpr u8 CSA_MODE_STOP_SENDING = 1; // stations must not send until the channel switch

static u8 beacons_until_switch(const FrameContext &frame)
{
    const DOT11_H &move = frame.pAd->Dot11_H;
    return move.CSCount < move.CSPeriod ? u8(move.CSPeriod - move.CSCount - 1) : 0;
}

u32 write_channel_switch_element(const FrameContext &frame, std::span<u8> room)
{
    const u8 body[] = {CSA_MODE_STOP_SENDING, frame.channel, beacons_until_switch(frame)};
    return append_information_element(room, IE_CHANNEL_SWITCH, body);
}

u32 write_ext_channel_switch_element(const FrameContext &frame, std::span<u8> room)
{
    const u8 operating_class = get_regulatory_class(frame.pAd, frame.channel, frame.wdev->PhyMode, frame.wdev);
    const u8 body[] = {CSA_MODE_STOP_SENDING, operating_class, frame.channel, beacons_until_switch(frame)};
    return append_information_element(room, IE_EXT_CHANNEL_SWITCH, body);
}

// Returns the VHT width after the channel switch: the configured width, or less if the new channel does not support it.
static u8 vht_bw_after_switch(const FrameContext &frame)
{
    const u8 wanted = wlan_config_get_vht_bw(frame.wdev);
    const CHANNEL_ENTRY *next = find_channel_entry(frame.pAd, frame.channel);
    if (!next || !(next->Flags & CHANNEL_80M_CAP))
        return VHT_BW_20_40M;
    return wanted == VHT_BW_160M && !(next->Flags & CHANNEL_160M_CAP) ? u8(VHT_BW_80M) : wanted;
}

u32 write_channel_switch_wrapper_element(const FrameContext &frame, std::span<u8> room)
{
    u8 body[2 + sizeof(VHT_BLOCKS) + 2 + VHT_TXPWR_ENVELOPE_MAX];
    u32 length = 0;
    if (wlan_operate_get_ht_bw(frame.wdev) == HT_BW_40M)
        length = append_information_element(
            std::span(body), IE_WIDE_BW_CHANNEL_SWITCH,
            vht_width_and_centres(frame.channel, vht_bw_after_switch(frame), frame.pAd->CommonCfg.vht_cent_ch2));
    length += write_power_envelope_element(frame, std::span(body).subspan(length));
    return append_information_element(room, IE_CHANNEL_SWITCH_WRAPPER, std::span<const u8>{body, length});
}
