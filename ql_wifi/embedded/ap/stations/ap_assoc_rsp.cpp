#include "ql_wifi/embedded/ap/stations/ap_assoc_rsp.h"

#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/embedded/common/modes/ht.h"
#include "ql_wifi/embedded/common/modes/vht_elements.h"
#include "ql_wifi/embedded/common/transmit/mgmt_tx.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/memory.h"

namespace {

constexpr u16 AID_HIGH_BITS = 0xC000;

struct AssocResponseFields {
    le16 capability, status, aid;
};
WIRE_SIZE(AssocResponseFields, 6);

u32 write_comeback_time_element(const FrameContext &, std::span<u8> room)
{
    struct {
        u8 type;
        le32 time_units;
    } const body{3, 1024};
    return append_information_element(room, IE_TIMEOUT_INTERVAL, body);
}

bool is_told_to_retry(const FrameContext &frame) { return frame.status == STATUS_TRY_LATER; }
bool uses_ht_with_station(const FrameContext &frame) { return frame.request->HtCapLen && uses_ht(frame); }
bool station_supports_wmm(const FrameContext &frame) { return frame.request->bWmmCapable; }
bool uses_40_mhz_with_station(const FrameContext &frame)
{
    return uses_ht_with_station(frame) && wlan_config_get_ht_bw(frame.wdev) == HT_BW_40M;
}
// True: the response repeats the HT elements in the vendor format that was used before 802.11n was published. Stations
// with a known vendor element don't need this format.
bool needs_prestandard_ht(const FrameContext &frame)
{
    const VENDOR_CAP &cap = frame.request->VendorCap;
    return uses_ht_with_station(frame) && !cap.vn_ie_seen && !cap.qlm_ie_seen;
}

template <ElementWriter Standard, u8 Type>
u32 write_prestandard_ht_element(const FrameContext &frame, std::span<u8> room)
{
    u8 element[64];
    const u32 length = Standard(frame, std::span(element));
    if (length < 2 || room.size() < length + 4)
        return 0;
    const u8 head[] = {IE_VENDOR, u8(length - 2 + 4), 0x00, 0x90, 0x4C, Type};
    os_move_mem(room.data(), head, sizeof head);
    os_move_mem(room.data() + sizeof head, element + 2, length - 2);
    return length + 4;
}

constexpr ElementRow kAssocResponse[] = {
    {station_supports_wmm, write_wmm_element},
    {is_told_to_retry, write_comeback_time_element},
    {uses_ht_with_station, write_ht_capability_element},
    {uses_ht_with_station, write_ht_operation_element},
    {needs_prestandard_ht, write_prestandard_ht_element<write_ht_capability_element, 0x33>},
    {needs_prestandard_ht, write_prestandard_ht_element<write_ht_operation_element, 0x34>},
    {uses_40_mhz_with_station, write_obss_scan_element},
    {uses_ht_with_station, build_vht_ies},
    {nullptr, write_ext_capabilities_element},
    {nullptr, write_vendor_elements},
};

struct Response {
    u8 *frame;
    u32 length;
    std::span<u8> room() const { return {frame + length, MGMT_DMA_BUFFER_SIZE - length}; }
};

void append_supported_rates_element(Response &response, const WDEV *wdev, bool only_b)
{
    const u8 count = only_b && wdev->SupRateLen > 4 ? 4 : wdev->SupRateLen;
    u8 *at = response.frame + response.length;
    at[0] = IE_RATES;
    at[1] = count;
    os_move_mem(at + 2, wdev->SupRate, count);
    response.length += 2u + count;
}

bool begin_assoc_response(VSMP_ADAPTER *pAd, WDEV *wdev, const MAC_TABLE_ENTRY *pEntry, const ASSOC_REQ_INFO *request,
                          const ASSOC_RESULT &answer, Response *response)
{
    if (os_alloc_mem(pAd, &response->frame, MGMT_DMA_BUFFER_SIZE) != STATUS_OK)
        return false;
    const MBSS_ENTRY *mbss = bss_of(wdev);
    const bool offers_wps = mbss->WscControl.WscConfMode && is_wps_allowed(mbss->WscControl);
    FrameHeader header;
    MgtMacHeaderInit(pAd, &header, answer.is_reassoc ? FrameKind::ReassocRsp : FrameKind::AssocRsp, FALSE,
                     request->Addr2, wdev->bssid, wdev->bssid);
    AssocResponseFields fields{
        .capability = mbss->CapabilityInfo, .status = answer.status, .aid = u16(pEntry->Aid | AID_HIGH_BITS)};
    if (offers_wps && request->CapabilityInfo & CAP_PRIVACY)
        fields.capability = fields.capability | CAP_PRIVACY;
    response->length = MakeOutgoingFrame(response->frame, {{&header, sizeof header}, {&fields, sizeof fields}});
    append_supported_rates_element(*response, wdev, answer.only_b);
    return true;
}

void send_and_free_response(VSMP_ADAPTER *pAd, const Response &response)
{
    MiniportMMRequest(pAd, 0, response.frame, response.length);
    os_free_mem(response.frame);
}

} // namespace

void send_assoc_response(VSMP_ADAPTER *pAd, WDEV *wdev, const MAC_TABLE_ENTRY *pEntry, const ASSOC_REQ_INFO *request,
                         const ASSOC_RESULT &answer)
{
    Response response;
    if (!begin_assoc_response(pAd, wdev, pEntry, request, answer, &response))
        return;
    const FrameContext context{pAd,           wdev,    answer.is_reassoc ? FrameKind::ReassocRsp : FrameKind::AssocRsp,
                               wdev->channel, request, answer.status};
    if (has_ext_rates(context) && !answer.only_b)
        response.length += write_ext_rates_element(context, response.room());
    response.length += write_information_elements(context, kAssocResponse, response.room());
    if (pEntry->WscCapable)
        response.length += WscBuildAssocRespIE(pAd, u8(wdev->func_idx), response.room());
    send_and_free_response(pAd, response);
}

void send_minimal_assoc_response(VSMP_ADAPTER *pAd, WDEV *wdev, const MAC_TABLE_ENTRY *pEntry,
                                 const ASSOC_REQ_INFO *request, const ASSOC_RESULT &answer)
{
    Response response;
    if (begin_assoc_response(pAd, wdev, pEntry, request, answer, &response))
        send_and_free_response(pAd, response);
}
