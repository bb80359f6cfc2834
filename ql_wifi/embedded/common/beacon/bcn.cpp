#include "ql_wifi/embedded/common/beacon/bcn.h"

#include "ql_wifi/embedded/ap/channel/ap_qload.h"
#include "ql_wifi/embedded/common/beacon/tim.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/channels/scan.h"
#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/modes/ht.h"
#include "ql_wifi/embedded/common/modes/vht_elements.h"
#include "ql_wifi/embedded/common/rings/ring_monitor.h"
#include "ql_wifi/embedded/common/tasks/cmd_queue.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/radio/rate_adapt.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/mac/ql_dmac.h"
#include "ql_wifi/mcu/cmd_offload.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/mac_address.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/records/ate.h"

#include <algorithm>

static constexpr u32 BCN_PKT_SIZE = 636;

// --- beacon buffer --------------------------------------------------------------------------------------------------
static bool can_send_beacons(const WDEV *wdev)
{
    return wdev->wdev_type == WDEV_TYPE_AP || wdev->wdev_type == WDEV_TYPE_MESH || wdev->wdev_type == WDEV_TYPE_GO;
}

static void send_beacon_without_offload(VSMP_ADAPTER *pAd, WDEV *wdev, u32 frame_len, u32 update_pos, u8)
{
    VS54xx_UpdateBeaconToAsic(pAd, wdev, frame_len, update_pos);
}

Status bcn_buf_init(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    BCN_BUF &buf = wdev->bcn_buf;
    if (buf.BeaconPkt)
        LOG(LOG_TX, LOG_OFF, "%s():BcnPkt is allocated!\n", __func__);
    else if (VSMPAllocateNdisPacket(pAd, &buf.BeaconPkt, nullptr, 0, nullptr, BCN_PKT_SIZE) != STATUS_OK)
        return STATUS_FAIL;

    BhOff no_readers;
    buf.bcn_state = BCN_TX_IDLE;
    os_zero_mem(buf.TimBitmaps, sizeof buf.TimBitmaps);
    buf.BcnUpdateMethod = pAd->chipCap.bcn_offload ? BCN_UPDATE_BY_FW : BCN_UPDATE_BY_HOST;
    buf.archUpdateBeaconToAsic = pAd->chipCap.bcn_offload ? VS54xx_UpdateBcnAndTimToMcu : send_beacon_without_offload;
    return STATUS_OK;
}

void bcn_buf_deinit(VSMP_ADAPTER *pAd, BCN_BUF *buf)
{
    BhOff no_readers;
    if (buf->BeaconPkt && buf->bcn_state != BCN_TX_IDLE)
        LOG(LOG_TX, LOG_ERROR, "%s(): Bcn not in idle(%d) when try to free it!\n", __func__, buf->bcn_state);
    buf->bcn_state = 0;
    buf->BeaconLen = 0;
    VSMPFreeNdisPacket(pAd, buf->BeaconPkt);
    VSMPFreeNdisPacket(pAd, buf->tim_buf.TimPkt);
    buf->BeaconPkt = buf->tim_buf.TimPkt = nullptr;
    buf->tim_buf.bTimSntReq = FALSE;
}

void LeadTimeForBcn(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    if (!can_send_beacons(wdev))
        return;
    LOG(LOG_TX, LOG_OFF, "%s, OmacIdx = %x, WDEV_WITH_BCN_ABILITY\n", __func__, wdev->OmacIdx);
    if (bcn_buf_init(pAd, wdev) != STATUS_OK) {
        LOG(LOG_TX, LOG_OFF, "%s, OmacIdx = %x, bcn_buf_init fail\n", __func__, wdev->OmacIdx);
        return;
    }
    // The beacons start now or, if a scan is running, when the scan ends. While the lock is held, no scan can begin.
    down(pAd->SwitchLock);
    wdev->bcn_buf.bBcnSntReq = !pAd->LastSwitch[HcGetBandByWdev(wdev)].bScan;
    UpdateBeaconHandler(pAd, wdev, BCN_REASON_STATE_CHANGE);
    up(pAd->SwitchLock);
}

bool BeaconTransmitRequired(VSMP_ADAPTER *, const WDEV *wdev)
{
    if (!can_send_beacons(wdev))
        return false;
    if (!wdev->bcn_buf.BeaconPkt) {
        LOG(LOG_TX, LOG_INFO, "%s(): no BeaconPkt\n", __func__);
        return false;
    }
    return wdev->bcn_buf.bBcnSntReq == TRUE;
}

// --- beacon frame ---------------------------------------------------------------------------------------------------
struct BeaconFields {
    u8 timestamp[8]; // the chip writes its TSF timer here
    le16 interval, capability;
};
WIRE_SIZE(BeaconFields, 12);

static bool announces_vht_channel_switch(const FrameContext &frame)
{
    return announces_channel_switch(frame) && frame.wdev->PhyMode & WMODE_AC;
}
static bool uses_all_2g_modes(const FrameContext &frame) { return frame.wdev->PhyMode == WMODE_2G; }
static bool needs_obss_scan_element(const FrameContext &frame)
{
    return uses_ht(frame) && !is_5g_channel(frame.channel) && frame.wdev->HtCapability.Info & HT_CAP_WIDTH_40;
}

// Writes two AP channel reports: the channels of operating classes 32 and 33, which 40 MHz BSSs on 2.4 GHz use.
static u32 write_ap_channel_reports(const FrameContext &, std::span<u8> room)
{
    constexpr u8 reports[] = {51, 8, 32, 1, 2, 3, 4, 5, 6, 7, 51, 8, 33, 5, 6, 7, 8, 9, 10, 11};
    if (room.size() < sizeof reports)
        return 0;
    std::copy(std::begin(reports), std::end(reports), room.begin());
    return sizeof reports;
}

// Writes the WPS element only if enough room remains for all elements behind it. The WPS element is the longest one,
// and a beacon can do without it.
static u32 write_wps_if_later_elements_fit(const FrameContext &frame, std::span<u8> room)
{
    constexpr u32 behind = 183;
    return room.size() > behind ? write_bss_wps_element(frame, room.first(room.size() - behind)) : 0;
}

static constexpr ElementRow kElementsBeforeTim[] = {
    {nullptr, write_ssid_element}, {nullptr, write_supported_rates_element}, {nullptr, write_ds_parameter_element}};
static constexpr ElementRow kElementsAfterTim[] = {
    {needs_country_element, write_country_element},
    {uses_spectrum_management, write_power_constraint_element},
    {uses_spectrum_management, write_tpc_report_element},
    {uses_vht_and_spectrum_management, write_power_envelope_element},
    {announces_channel_switch, write_channel_switch_element},
    {announces_ext_channel_switch, write_ext_channel_switch_element},
    {announces_vht_channel_switch, write_channel_switch_wrapper_element},
    {uses_all_2g_modes, write_ap_channel_reports},
    {has_ext_rates, write_erp_element},
    {has_ext_rates, write_ext_rates_element},
    {nullptr, write_security_elements},
    {nullptr, write_wps_if_later_elements_fit},
    {nullptr, write_wep_with_wps_element},
    {nullptr, write_bss_load_element},
    {uses_ht, write_ht_capability_element},
    {uses_ht, write_ht_operation_element},
    {needs_obss_scan_element, write_obss_scan_element},
    {uses_ht, build_vht_ies},
    {nullptr, write_ext_capabilities_element},
    {nullptr, write_wmm_element},
    {nullptr, write_vendor_elements},
};

static u32 ComposeBcnPktHead(const FrameContext &frame, std::span<u8> room)
{
    const WDEV *wdev = frame.wdev;
    FrameHeader header;
    MgtMacHeaderInit(frame.pAd, &header, frame.kind, FALSE, BROADCAST_ADDR, wdev->if_addr, wdev->bssid);
    const BeaconFields fields{.interval = frame.pAd->CommonCfg.BeaconPeriod,
                              .capability = bss_of(wdev)->CapabilityInfo};
    const u32 length = MakeOutgoingFrame(room.data(), {{&header, sizeof header}, {&fields, sizeof fields}});
    return length + write_information_elements(frame, kElementsBeforeTim, room.subspan(length));
}

static u32 ComposeBcnPktTail(const FrameContext &frame, std::span<u8> room, u32 from)
{
    const u32 length = write_information_elements(frame, kElementsAfterTim, room.subspan(from));
    BCN_BUF &buf = frame.wdev->bcn_buf;
    buf.CsaCount = 0;
    FrameView view{room.subspan(from, length)};
    for (FrameElement element = next_element(&view); element.valid(); element = next_element(&view)) {
        if (element.id != IE_CHANNEL_SWITCH)
            continue;
        buf.CsaIELocationInBeacon = u16(element.whole.data() - room.data());
        buf.CsaCount = frame.wdev->csa_count;
    }
    return length;
}

static std::span<u8> beacon_frame_buffer(const VSMP_ADAPTER *pAd, const BCN_BUF &buf)
{
    const u32 descriptor = pAd->chipCap.tx_hw_hdr_len;
    const u32 size = buf.BcnUpdateMethod == BCN_UPDATE_BY_FW ? sizeof(BCN_OFFLOAD::frame) : BCN_PKT_SIZE;
    return {buf.BeaconPkt->data + descriptor, size - descriptor};
}

static u32 compose_beacon(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    BhOff alone;
    BCN_BUF &buf = wdev->bcn_buf;
    const FrameContext frame{.pAd = pAd, .wdev = wdev, .kind = FrameKind::Beacon, .channel = wdev->channel};
    const std::span<u8> room = beacon_frame_buffer(pAd, buf);
    u32 length = ComposeBcnPktHead(frame, room);
    buf.TimIELocationInBeacon = u16(length);
    length += BcnTimUpdate(pAd, wdev, room.subspan(length));
    length += ComposeBcnPktTail(frame, room, length);

    const TX_RATE_WORD rate{.MODE = is_5g_channel(wdev->channel) ? MODE_OFDM : MODE_CCK}; // lowest rate of the band
    ql_write_tmac_info_beacon(pAd, wdev, txd_at(buf.BeaconPkt->data), rate, length);
    buf.BeaconLen = u16(pAd->chipCap.tx_hw_hdr_len + length);
    return length;
}

// True: the firmware has refused the command that starts a CAC. It would therefore send the beacon, although the band
// must be silent.
static bool waits_for_cac_command(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    return is_5g_channel(wdev->channel) && pAd->DfsParameter.CacRefused && pAd->Dot11_H.RDMode == RD_SILENCE_MODE;
}

void MakeBeacon(VSMP_ADAPTER *pAd, WDEV *wdev, u8 is_periodic)
{
    if (!wdev) {
        LOG(LOG_TX, LOG_ERROR, "%s(): no wdev\n", __func__);
        return;
    }
    BCN_BUF &buf = wdev->bcn_buf;
    const bool by_firmware = buf.BcnUpdateMethod == BCN_UPDATE_BY_FW;
    if (by_firmware && is_periodic) // the firmware updates the DTIM count itself
        return;
    const bool required = BeaconTransmitRequired(pAd, wdev);
    if (!required)
        LOG(LOG_TX, LOG_INFO, "%s(): BeaconTransmitRequired wdev->OmacIdx = %x\n", __func__, wdev->OmacIdx);
    if (!required && !by_firmware)
        return;
    if (by_firmware && wdev->bss_info_argument.State == BSS_INFO_STATE_NONE) { // the firmware has no record of this BSS
        LOG(LOG_TX, LOG_TRACE, "%s(): BSS_STATE (%d) not initialized!!!\n", __func__, BSS_INFO_STATE_NONE);
        return;
    }

    // While a BSS goes down (bss_ready is FALSE), its last beacon stays in use, because it wakes sleeping stations. A
    // new beacon could already announce the next channel of the band.
    if (required && (waits_for_cac_command(pAd, wdev) || !wdev->bss_ready))
        return;

    u32 length = 0;
    if (required)
        length = compose_beacon(pAd, wdev);
    else
        buf.bBcnSntReq = FALSE;       // an update without a frame makes the firmware stop the beacon
    if (!by_firmware && !is_periodic) // a beacon that the host sends must wait for the next beacon time
        return;
    if (!buf.archUpdateBeaconToAsic) {
        LOG(LOG_TX, LOG_ERROR, "%s(): no archUpdateBeaconToAsic\n", __func__);
        return;
    }
    LOG(LOG_TX, LOG_TRACE, "%s(): call archUpdateBeaconToAsic()\n", __func__);
    buf.archUpdateBeaconToAsic(pAd, wdev, length, length, FALSE);
    // Every change of the channel width ends in a new beacon, so frames to the stations adopt the new width here.
    if (required)
        update_station_operating_modes(pAd, wdev);
}

// --- beacon updates -------------------------------------------------------------------------------------------------
static void rebuild_beacon(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    AsicDisableBeacon(pAd);
    MakeBeacon(pAd, wdev, FALSE);
    AsicEnableBeacon(pAd);
}

bool must_avoid_40mhz_for_station(const VSMP_ADAPTER *pAd)
{
    const auto forbids_40mhz_on_2g = [](const MAC_TABLE_ENTRY &entry) {
        return entry.EntryType == ENTRY_TYPE_STA_CLIENT && entry.FortyMhzIntolerant && entry.wdev &&
               !is_5g_channel(entry.wdev->channel);
    };
    return pAd->CommonCfg.bBssCoexEnable && pAd->MacTab.fAnyStaFortyIntolerant &&
           std::ranges::any_of(pAd->MacTab.Content, forbids_40mhz_on_2g);
}

// True: a neighbouring BSS or a station does not tolerate 40 MHz, or the channel is too busy for 40 MHz.
static bool must_use_20mhz(const VSMP_ADAPTER *pAd, bool is_busy)
{
    return is_busy || pAd->BSSCoexist2040 & (COEX_40M_INTOLERANT | COEX_20M_REQUEST) ||
           must_avoid_40mhz_for_station(pAd);
}

void narrow_or_restore_ht_width(WDEV *wdev, bool narrow)
{
    wlan_operate_set_ht_bw(wdev, narrow ? u8(HT_BW_20M) : wlan_config_get_ht_bw(wdev));
    wlan_operate_set_ext_cha(wdev, narrow ? u8(EXT_CHA_NONE) : wlan_config_get_ext_cha(wdev));
}

static void update_ht_width_and_beacon(VSMP_ADAPTER *pAd, WDEV *wdev, bool narrow)
{
    const u8 old_bw = wlan_operate_get_ht_bw(wdev), old_side = wlan_operate_get_ext_cha(wdev);
    narrow_or_restore_ht_width(wdev, narrow);
    LOG(LOG_TX, LOG_TRACE, "\tNow RecomWidth=%d, ExtChanOffset=%d, prevBW=%d, prevExtOffset=%d\n",
        wlan_operate_get_ht_bw(wdev), wlan_operate_get_ext_cha(wdev), old_bw, old_side);
    UpdateBeaconHandler(pAd, wdev, BCN_REASON_IE_CHANGE);
}

void restore_40mhz_on_2g_if_allowed(VSMP_ADAPTER *pAd)
{
    if (ate_running(pAd) || must_use_20mhz(pAd, false))
        return;
    restore_40mhz_on_2g(pAd);
    // Makes MacTableMaintenance() report the new width to the stations that support 20/40 MHz coexistence.
    pAd->CoexFlags |= COEX_WIDTH_SETTLED;
}

// Narrows the BSSs on 2.4 GHz to 20 MHz, or restores the configured width on both bands. On 2.4 GHz, the command thread
// restores it: the radio must be tuned before beacons announce 40 MHz, and this function must not sleep.
static void update_ht_widths_of_all_bss(VSMP_ADAPTER *pAd, bool is_busy)
{
    const bool narrow = must_use_20mhz(pAd, is_busy);
    if (!narrow && (ScanRunning(pAd) || VSEnqueueInternalCmd(pAd, CMDTHREAD_RESTORE_40MHZ, nullptr, 0) != STATUS_OK))
        return; // this function runs again at the next DTIM beacon
    LOG(LOG_TX, LOG_TRACE, "DTIM Period reached, BSS20WidthReq=%d, Intolerant40=%d!\n",
        (pAd->BSSCoexist2040 & COEX_20M_REQUEST) != 0, (pAd->BSSCoexist2040 & COEX_40M_INTOLERANT) != 0);
    pAd->CoexFlags &= u8(~COEX_WIDTH_CHANGED);
    // This loop narrows only BSSs on 2.4 GHz, and widens only BSSs on 5 GHz. A 5 GHz radio that uses 20 MHz is not
    // widened, because radar may have closed the other half of its channel.
    const bool is_20mhz_requested = pAd->BSSCoexist2040 & (COEX_40M_INTOLERANT | COEX_20M_REQUEST);
    for (WDEV *wdev : pAd->wdev_list) {
        if (!wdev || wdev->wdev_type != WDEV_TYPE_AP)
            continue;
        if (!is_5g_channel(wdev->channel) && narrow)
            update_ht_width_and_beacon(pAd, wdev, true);
        else if (is_5g_channel(wdev->channel) && !is_20mhz_requested && !is_busy &&
                 HcGetBwByRf(pAd, RF_CAP_5G) != BW_20)
            update_ht_width_and_beacon(pAd, wdev, false);
    }
    pAd->CoexFlags |= COEX_WIDTH_SETTLED;
}

static void updateBeaconRoutineCase(VSMP_ADAPTER *pAd)
{
    AP_CFG &ap = pAd->ApCfg;
    ap.DtimCount = u8((ap.DtimCount ? ap.DtimCount : std::max<u8>(ap.DtimPeriod, 1)) - 1);
    const bool is_busy = QBSS_LoadIsAlarmIssued(pAd);
    const bool has_width_change = pAd->CoexFlags & COEX_WIDTH_CHANGED && !pAd->CommonCfg.bForty_Mhz_Intolerant;
    if (ap.DtimCount == 0 && (has_width_change || is_busy))
        update_ht_widths_of_all_bss(pAd, is_busy);
    for (WDEV *wdev : pAd->wdev_list)
        if (wdev)
            MakeBeacon(pAd, wdev, TRUE);
}

void UpdateBeaconHandler(VSMP_ADAPTER *pAd, WDEV *wdev, u32 reason)
{
    switch (reason) {
    case BCN_REASON_STATE_CHANGE:
        if (wdev)
            rebuild_beacon(pAd, wdev);
        break;
    case BCN_REASON_IE_CHANGE:
        if (wdev && wdev->bcn_buf.BcnUpdateMethod == BCN_UPDATE_BY_FW)
            HW_BECON_UPDATE(pAd, wdev, u8(reason));
        break;
    case BCN_REASON_RENEW_ALL:
        for (WDEV *each : pAd->wdev_list)
            if (each)
                rebuild_beacon(pAd, each);
        break;
    case BCN_REASON_PERIODIC:
        updateBeaconRoutineCase(pAd);
        break;
    default:
        LOG(LOG_TX, LOG_ERROR, "%s(): Wrong Update reason: %d\n", __func__, reason);
    }
}
