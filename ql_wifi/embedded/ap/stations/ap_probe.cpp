#include "ql_wifi/embedded/ap/stations/ap_probe.h"

#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/embedded/common/frames/sanity.h"
#include "ql_wifi/embedded/common/modes/ht.h"
#include "ql_wifi/embedded/common/modes/vht_elements.h"
#include "ql_wifi/embedded/common/transmit/mgmt_tx.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/netdev.h"

namespace {

bool uses_40_mhz_on_2g(const FrameContext &frame)
{
    return uses_ht(frame) && !is_5g_channel(frame.channel) && wlan_config_get_ht_bw(frame.wdev) == HT_BW_40M;
}

constexpr ElementRow kProbeResponse[] = {
    {nullptr, write_ssid_element},
    {nullptr, write_supported_rates_element},
    {nullptr, write_ds_parameter_element},
    {has_ext_rates, write_erp_element},
    {has_ext_rates, write_ext_rates_element},
    {uses_ht, write_ht_capability_element},
    {uses_ht, write_ht_operation_element},
    {nullptr, write_security_elements},
    {nullptr, write_ext_capabilities_element},
    {nullptr, write_bss_load_element},
    {nullptr, write_wmm_element},
    {uses_40_mhz_on_2g, write_obss_scan_element},
    {uses_spectrum_management, write_power_constraint_element},
    {uses_spectrum_management, write_tpc_report_element},
    {uses_vht_and_spectrum_management, write_power_envelope_element},
    {needs_country_element, write_country_element},
    {announces_channel_switch, write_channel_switch_element},
    {announces_ext_channel_switch, write_ext_channel_switch_element},
    {uses_ht, build_vht_ies},
    {nullptr, write_wep_with_wps_element},
    {nullptr, write_bss_wps_element},
    {nullptr, write_vendor_elements},
};

struct ProbeResponseFields {
    u8 timestamp[8]; // filled in by the chip
    le16 interval, capability;
};
WIRE_SIZE(ProbeResponseFields, 12);

bool is_probe_for_bss(const MBSS_ENTRY &mbss, const PEER_PROBE_REQ &request, const u8 *bssid)
{
    if (!request.SsidLen)
        return !mbss.HideSSID;
    if (request.SsidLen == mbss.SsidLen && os_equal_mem(request.Ssid, mbss.Ssid, mbss.SsidLen))
        return true;
    return request.SsidLen == SSID_LEN_MAX && !mbss.HideSSID && os_equal_mem(bssid, mbss.wdev.bssid, ADDR_LEN);
}

bool is_bss_serving_on_channel(const WDEV &wdev, u8 channel)
{
    if (!wdev.if_dev || !VsmpOSNetDevIsUp(wdev.if_dev))
        return false;
    if (!wdev.bss_ready) {
        LOG(LOG_SEC, LOG_TRACE, "%s, AP (wdev_idx %d) is not ready\n", "APPeerProbeReqAction", wdev.wdev_idx);
        return false;
    }
    return wdev.channel == channel;
}

// Sends the probe response of one BSS. False: the allocation failed.
bool send_probe_response_twice(VSMP_ADAPTER *pAd, MBSS_ENTRY *mbss, const u8 *to)
{
    u8 *frame;
    if (os_alloc_mem(pAd, &frame, MGMT_DMA_BUFFER_SIZE) != STATUS_OK)
        return false;
    WDEV *wdev = &mbss->wdev;
    FrameHeader header;
    MgtMacHeaderInit(pAd, &header, FrameKind::ProbeRsp, FALSE, to, wdev->if_addr, wdev->bssid);
    const ProbeResponseFields fields{.interval = pAd->CommonCfg.BeaconPeriod, .capability = mbss->CapabilityInfo};
    u32 length = MakeOutgoingFrame(frame, {{&header, sizeof header}, {&fields, sizeof fields}});
    const FrameContext context{pAd, wdev, FrameKind::ProbeRsp, wdev->channel, nullptr};
    length += write_information_elements(context, kProbeResponse, {frame + length, MGMT_DMA_BUFFER_SIZE - length});
    for (u32 copy = 0; copy < 2; copy++) // sent twice, because a scanning station may miss one frame
        MiniportMMRequest(pAd, 0, frame, length);
    os_free_mem(frame);
    return true;
}

} // namespace

void APPeerProbeReqAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    PEER_PROBE_REQ request;
    if (!PeerProbeReqSanity(pAd, Elem->Msg, Elem->MsgLen, &request)) {
        LOG(LOG_SEC, LOG_TRACE, "%s: malformed request", __func__);
        return;
    }
    const u8 *bssid = Elem->Msg + 16;
    for (MBSS_ENTRY &mbss : bss_list(pAd))
        if (is_bss_serving_on_channel(mbss.wdev, Elem->Channel) && is_probe_for_bss(mbss, request, bssid) &&
            !send_probe_response_twice(pAd, &mbss, request.Addr2))
            return;
}
