// Parses the elements of received beacons and probe responses.
#include "ql_wifi/embedded/ap/client/apcli_csa.h"
#include "ql_wifi/embedded/common/frames/action.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/frames/sanity.h"
#include "ql_wifi/embedded/common/frames/vendor_ie.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

namespace {

constexpr const char *SANITY = "PeerBeaconAndProbeRspSanity";
constexpr u32 FIXED_AT = 24, ELEMENTS_AT = 36, WSC_IE_SUM_MAX = 512;
enum : u8 { SEEN_SSID = 0x1, SEEN_RATES = 0x2, SEEN_CHANNEL = 0x4, SEEN_ALL = 0x7 };
constexpr u8 OUI_CISCO[3] = {0x00, 0x40, 0x96};

// Result for one element. Element: parsing continues. End: parsing stops, and the elements found so far are checked.
// Refuse: the frame is dropped.
enum class ParseStatus : u8 { Element, End, Refuse };

using Body = std::span<const u8>;

struct BeaconParser {
    VSMP_ADAPTER *pAd;
    BCN_IE_LIST *list;
    u8 *elements;
    u16 *elements_len;
    u8 seen; // SEEN_*
    u8 ht_channel;
    bool wsc_ok;
    u32 wsc_len;
    u8 wsc[WSC_IE_SUM_MAX];
};

// Returns the element that a body belongs to, with its ID and length.
Body element_of(Body body) { return {body.data() - 2, body.size() + 2}; }

void store_beacon_element(BeaconParser &parser, Body whole)
{
    if (*parser.elements_len + whole.size() > MAX_VIE_LEN)
        return;
    os_move_mem(parser.elements + *parser.elements_len, whole.data(), u32(whole.size()));
    *parser.elements_len = u16(*parser.elements_len + whole.size());
}

ParseStatus parse_beacon_ssid(BeaconParser &parser, Body body)
{
    if (parser.seen & SEEN_SSID)
        return ParseStatus::Element;
    if (body.size() > SSID_LEN_MAX) {
        LOG(LOG_SEC, LOG_TRACE, "%s() - wrong IE_SSID (len=%d)\n", SANITY, u32(body.size()));
        return ParseStatus::End;
    }
    os_move_mem(parser.list->Ssid, body.data(), u32(body.size()));
    parser.list->SsidLen = u8(body.size());
    parser.seen |= SEEN_SSID;
    return ParseStatus::Element;
}

ParseStatus parse_beacon_rates(BeaconParser &parser, Body body)
{
    if (body.size() > MAX_LEN_OF_SUPPORTED_RATES) {
        LOG(LOG_SEC, LOG_TRACE, "%s() - wrong IE_SUPP_RATES (len=%d)\n", SANITY, u32(body.size()));
        return ParseStatus::End;
    }
    os_move_mem(parser.list->SupRate, body.data(), u32(body.size()));
    parser.list->SupRateLen = u8(body.size());
    parser.seen |= SEEN_RATES;
    return ParseStatus::Element;
}

ParseStatus log_fh_parameter(BeaconParser &, Body)
{
    LOG(LOG_SEC, LOG_TRACE, "%s(IE_FH_PARM) \n", SANITY);
    return ParseStatus::Element;
}

ParseStatus parse_ds_parameter(BeaconParser &parser, Body body)
{
    if (body.size() != 1) {
        LOG(LOG_SEC, LOG_TRACE, "%s() - wrong IE_DS_PARM (len=%d)\n", SANITY, u32(body.size()));
        return ParseStatus::End;
    }
    parser.list->Channel = body[0];
    parser.seen |= SEEN_CHANNEL;
    return ParseStatus::Element;
}

ParseStatus parse_cf_parameter(BeaconParser &parser, Body body)
{
    if (body.size() != 6) {
        LOG(LOG_SEC, LOG_TRACE, "%s() - wrong IE_CF_PARM\n", SANITY);
        return ParseStatus::Refuse;
    }
    const FrameView view{body};
    parser.list->CfParm = {TRUE, body[0], body[1], view.get_le16(2), view.get_le16(4)};
    return ParseStatus::Element;
}

ParseStatus parse_ibss_parameter(BeaconParser &parser, Body body)
{
    if (body.size() != 2) {
        LOG(LOG_SEC, LOG_TRACE, "%s() - wrong IE_IBSS_PARM\n", SANITY);
        return ParseStatus::Refuse;
    }
    parser.list->AtimWin = FrameView{body}.get_le16(0);
    return ParseStatus::Element;
}

ParseStatus parse_bss_load(BeaconParser &parser, Body body)
{
    if (body.size() != 5)
        return ParseStatus::Element;
    const FrameView view{body};
    parser.list->QbssLoad = {TRUE, view.get_le16(0), body[2], view.get_le16(3)};
    store_beacon_element(parser, element_of(body));
    return ParseStatus::Element;
}

// Stores the element RM Enabled Capabilities, which shows whether the access point can report beacons.
ParseStatus store_rm_capabilities(BeaconParser &parser, Body body)
{
    store_beacon_element(parser, element_of(body));
    return ParseStatus::Element;
}

ParseStatus parse_channel_switch(BeaconParser &parser, Body body)
{
    if (body.size() == 3 && is_csa_due_soon(body[0], body[2]))
        parser.list->NewChannel = body[1];
    return ParseStatus::Element;
}

ParseStatus parse_erp(BeaconParser &parser, Body body)
{
    if (body.size() == 1)
        parser.list->Erp = body[0];
    return ParseStatus::Element;
}

ParseStatus parse_ht_capability(BeaconParser &parser, Body body)
{
    if (body.size() < sizeof parser.list->HtCapability) {
        LOG(LOG_SEC, LOG_WARN, "%s() - wrong IE_HT_CAP. pEid->Len = %d\n", SANITY, u32(body.size()));
        return ParseStatus::Element;
    }
    os_move_mem(parser.list->HtCapability, body.data(), sizeof parser.list->HtCapability);
    parser.list->HtCapabilityLen = sizeof parser.list->HtCapability;
    return ParseStatus::Element;
}

ParseStatus store_rsn_element(BeaconParser &parser, Body body)
{
    if (body.size() >= 6 && starts_with_bytes(body.subspan(2), OUI_RSN))
        store_beacon_element(parser, element_of(body));
    return ParseStatus::Element;
}

ParseStatus parse_beacon_ext_rates(BeaconParser &parser, Body body)
{
    if (body.size() > MAX_LEN_OF_SUPPORTED_RATES)
        return ParseStatus::Element;
    os_move_mem(parser.list->ExtRate, body.data(), u32(body.size()));
    parser.list->ExtRateLen = u8(body.size());
    return ParseStatus::Element;
}

ParseStatus parse_ht_operation(BeaconParser &parser, Body body)
{
    if (body.size() < sizeof parser.list->AddHtInfo) {
        LOG(LOG_SEC, LOG_WARN, "%s() - wrong IE_ADD_HT. \n", SANITY);
        return ParseStatus::Element;
    }
    os_move_mem(parser.list->AddHtInfo, body.data(), sizeof parser.list->AddHtInfo);
    parser.list->AddHtInfoLen = sizeof parser.list->AddHtInfo;
    parser.ht_channel = body[0];
    return ParseStatus::Element;
}

ParseStatus parse_secondary_channel(BeaconParser &parser, Body body)
{
    if (body.size() == 1)
        parser.list->NewExtChannelOffset = body[0];
    else
        LOG(LOG_SEC, LOG_WARN, "%s() - wrong IE_SECONDARY_CH_OFFSET. \n", SANITY);
    return ParseStatus::Element;
}

ParseStatus parse_ext_capabilities(BeaconParser &parser, Body body)
{
    const u32 len = body.size() < sizeof parser.list->ExtCapInfo ? u32(body.size()) : sizeof parser.list->ExtCapInfo;
    os_move_mem(parser.list->ExtCapInfo, body.data(), len);
    return ParseStatus::Element;
}

ParseStatus parse_ckip(BeaconParser &parser, Body body)
{
    if (body.size() >= 28)
        parser.list->CkipFlag = body[8];
    return ParseStatus::Element;
}

ParseStatus parse_cell_power_limit(BeaconParser &parser, Body body)
{
    if (body.size() == 6 && starts_with_bytes(body, OUI_CISCO))
        parser.list->AironetCellPowerLimit = body[4];
    return ParseStatus::Element;
}

ParseStatus parse_vht_capability(BeaconParser &parser, Body body)
{
    if (body.size() == sizeof parser.list->vht_cap_ie) {
        os_move_mem(parser.list->vht_cap_ie, body.data(), sizeof parser.list->vht_cap_ie);
        parser.list->vht_cap_len = sizeof parser.list->vht_cap_ie;
    }
    return ParseStatus::Element;
}

ParseStatus parse_vht_operation(BeaconParser &parser, Body body)
{
    if (body.size() == sizeof parser.list->vht_op_ie) {
        os_move_mem(parser.list->vht_op_ie, body.data(), sizeof parser.list->vht_op_ie);
        parser.list->vht_op_len = sizeof parser.list->vht_op_ie;
    }
    return ParseStatus::Element;
}

ParseStatus parse_channel_switch_wrapper(BeaconParser &parser, Body body)
{
    constexpr u8 wide_switch = 194;
    FrameView view{body};
    const FrameElement inner = next_element(&view);
    if (inner.valid() && inner.id == wide_switch && inner.body.size() >= sizeof parser.list->wb_info) {
        os_move_mem(parser.list->wb_info, inner.body.data(), sizeof parser.list->wb_info);
        parser.list->wb_info_len = sizeof parser.list->wb_info;
    }
    return ParseStatus::Element;
}

// Stores the operating mode that the root access point of a client link announces. Ignores other access points.
ParseStatus store_root_ap_operating_mode(BeaconParser &parser, Body body)
{
    if (body.size() != 1 || body[0] & 0x80)
        return ParseStatus::Element;
    MAC_TABLE_ENTRY *pEntry = MacTableLookup(parser.pAd, parser.list->Addr2);
    if (!pEntry || pEntry->EntryType != ENTRY_TYPE_APCLI_ROOT)
        return ParseStatus::Element;
    store_operating_mode(pEntry, body[0]);
    LOG(LOG_SEC, LOG_INFO, "%s() - IE_OPERATING_MODE_NOTIFY(=%d)\n", SANITY, body[0]);
    return ParseStatus::Element;
}

} // namespace

void parse_wmm_parameters(EDCA_SET *edca, std::span<const u8> body)
{
    edca->bValid = TRUE;
    edca->ParamSetCount = body[6] & 0xF;
    edca->bAPSDCapable = body[6] >> 7;
    for (u32 i = 0; i < 4; i++) {
        const Body record = body.subspan(8 + 4 * i, 4);
        const u8 aci = record[0] >> 5 & 3;
        edca->Acm[aci] = record[0] >> 4 & 1;
        edca->Aifsn[aci] = record[0] & 0xF;
        edca->Cwmin[aci] = record[1] & 0xF;
        edca->Cwmax[aci] = record[1] >> 4;
        edca->Txop[aci] = FrameView{record}.get_le16(2);
    }
}

namespace {

// Sets the default EDCA parameters, because the access point announces WMM without any parameters.
void set_default_edca_from_wmm_info(const VSMP_ADAPTER *pAd, EDCA_SET *edca, Body body)
{
    constexpr u8 aifsn[4] = {3, 7, 2, 2}, less_min[4] = {0, 0, 1, 2}, less_max[4] = {0, 0, 0, 1};
    constexpr u16 txop[4] = {0, 0, 96, 48};
    const EDCA_SET &own = pAd->CommonCfg.APEdcaParm[0];
    edca->bValid = TRUE;
    edca->ParamSetCount = body[6] & 0xF;
    edca->bAPSDCapable = body[6] >> 7;
    for (u32 ac = 0; ac < 4; ac++) {
        edca->Acm[ac] = 0;
        edca->Aifsn[ac] = aifsn[ac];
        edca->Cwmin[ac] = u8(std::max(own.Cwmin[0] - less_min[ac], 0));
        edca->Cwmax[ac] = u8(std::max(own.Cwmax[0] - less_max[ac], 0));
        edca->Txop[ac] = txop[ac];
    }
}

ParseStatus parse_vendor_element(BeaconParser &parser, Body body)
{
    const Body whole = element_of(body);
    check_vendor_ie(parser.pAd, whole, &parser.list->vendor_ie);
    if (starts_with_bytes(body, OUI_WPA)) {
        store_beacon_element(parser, whole);
    } else if (starts_with_bytes(body, OUI_WMM_PARM) && body.size() == 24) {
        parse_wmm_parameters(&parser.list->EdcaParm, body);
    } else if (starts_with_bytes(body, OUI_WMM_INFO) && body.size() == 7) {
        set_default_edca_from_wmm_info(parser.pAd, &parser.list->EdcaParm, body);
    } else if (starts_with_bytes(body, OUI_WPS)) {
        const Body attributes = body.subspan(4);
        if (attributes.empty()) {
            parser.wsc_ok = false;
        } else if (parser.wsc_len + attributes.size() > sizeof parser.wsc) {
            LOG(LOG_SEC, LOG_ERROR, "%s: Error!!! Sum of All PeerWscIeLen = %d (> 512)\n", SANITY,
                u32(parser.wsc_len + attributes.size()));
            parser.wsc_ok = false;
        } else {
            os_move_mem(parser.wsc + parser.wsc_len, attributes.data(), u32(attributes.size()));
            parser.wsc_len += u32(attributes.size());
        }
    }
    return ParseStatus::Element;
}

constexpr struct {
    u8 id;
    ParseStatus (*take)(BeaconParser &, Body);
} kElementParsers[] = {
    {IE_SSID, parse_beacon_ssid},
    {IE_RATES, parse_beacon_rates},
    {IE_FH_PARM, log_fh_parameter},
    {IE_DS_PARM, parse_ds_parameter},
    {IE_CF_PARM, parse_cf_parameter},
    {IE_IBSS_PARM, parse_ibss_parameter},
    {IE_BSS_LOAD, parse_bss_load},
    {IE_CHANNEL_SWITCH, parse_channel_switch},
    {IE_ERP, parse_erp},
    {IE_HT_CAP, parse_ht_capability},
    {IE_RSN, store_rsn_element},
    {IE_EXT_RATES, parse_beacon_ext_rates},
    {IE_HT_OPERATION, parse_ht_operation},
    {IE_SECONDARY_CHANNEL, parse_secondary_channel},
    {IE_RADIO_CAPABILITY, store_rm_capabilities},
    {IE_EXT_CAPABILITY, parse_ext_capabilities},
    {IE_CKIP, parse_ckip},
    {IE_CELL_POWER_LIMIT, parse_cell_power_limit},
    {IE_VHT_CAP, parse_vht_capability},
    {IE_VHT_OPERATION, parse_vht_operation},
    {IE_CHANNEL_SWITCH_WRAPPER, parse_channel_switch_wrapper},
    {IE_OPERATING_MODE, store_root_ap_operating_mode},
    {IE_VENDOR, parse_vendor_element},
};

ParseStatus parse_beacon_element(BeaconParser &parser, const FrameElement &element)
{
    for (const auto &reader : kElementParsers)
        if (reader.id == element.id)
            return reader.take(parser, element.body);
    return ParseStatus::Element;
}

ParseStatus parse_beacon_elements(BeaconParser &parser, FrameView rest)
{
    for (FrameElement element = next_element(&rest); element.valid(); element = next_element(&rest)) {
        const u32 sum = *parser.elements_len + u32(element.whole.size());
        if (sum >= MAX_VIE_LEN) {
            LOG(LOG_SEC, LOG_WARN, "%s() - Variable IEs out of resource [len(=%d) > MAX_VIE_LEN(=%d)]\n", SANITY, sum,
                MAX_VIE_LEN);
            break;
        }
        if (const ParseStatus next = parse_beacon_element(parser, element); next != ParseStatus::Element)
            return next;
    }
    return ParseStatus::Element;
}

// Returns the length of the WPS attributes that fit into one element. An attribute is never cut.
u32 wps_attributes_len_that_fits(const BeaconParser &parser)
{
    constexpr u32 most = 255 - sizeof OUI_WPS;
    if (parser.wsc_len <= most)
        return parser.wsc_len;
    const FrameView view{parser.wsc};
    u32 len = 0;
    for (u32 next = 0; next <= most && next <= parser.wsc_len; next = len + 4 + view.get_be16(len + 2))
        len = next;
    return len;
}

void store_wps_element(BeaconParser &parser)
{
    const u32 len = parser.wsc_ok ? wps_attributes_len_that_fits(parser) : 0;
    if (!len || *parser.elements_len + len + 6 > MAX_VIE_LEN)
        return;
    u8 *to = parser.elements + *parser.elements_len;
    to[0] = IE_VENDOR;
    to[1] = u8(len + sizeof OUI_WPS);
    os_move_mem(to + 2, OUI_WPS, sizeof OUI_WPS);
    os_move_mem(to + 6, parser.wsc, len);
    *parser.elements_len = u16(*parser.elements_len + len + 6);
}

} // namespace

bool PeerBeaconAndProbeRspSanity(VSMP_ADAPTER *pAd, const MLME_QUEUE_ELEM *Elem, u32 len, u8 rx_channel,
                                 BCN_IE_LIST *list, u16 *elements_len, u8 (&elements)[MAX_VIE_LEN])
{
    const FrameView frame{std::span(Elem->Msg).first(len < sizeof Elem->Msg ? len : sizeof Elem->Msg)};
    list->AironetCellPowerLimit = 0xFF;
    list->NewExtChannelOffset = EXT_CHANNEL_OFFSET_NONE;
    if (!frame.has(ELEMENTS_AT))
        return false;
    os_move_mem(list->Addr2, &frame.left[10], ADDR_LEN);
    os_move_mem(list->Bssid, &frame.left[16], ADDR_LEN);
    os_move_mem(list->TimeStamp, &frame.left[FIXED_AT], sizeof list->TimeStamp);
    list->BeaconPeriod = frame.get_le16(32);
    list->CapabilityInfo = frame.get_le16(34);
    list->BssType = list->CapabilityInfo & 1;

    BeaconParser parser;
    parser.pAd = pAd;
    parser.list = list;
    parser.elements = elements;
    parser.elements_len = elements_len;
    parser.seen = parser.ht_channel = 0;
    parser.wsc_ok = true;
    parser.wsc_len = 0;
    const ParseStatus end = parse_beacon_elements(parser, frame.from(ELEMENTS_AT));
    if (end == ParseStatus::Refuse)
        return false;
    if (end == ParseStatus::Element) {
        if (is_5g_channel(rx_channel) && !(parser.seen & SEEN_CHANNEL)) {
            list->Channel = parser.ht_channel ? parser.ht_channel : rx_channel;
            parser.seen |= SEEN_CHANNEL;
        }
        store_wps_element(parser);
    }
    if (parser.seen == SEEN_ALL && parser.wsc_ok)
        return true;
    LOG(LOG_SEC, 5, "%s() - missing field, Sanity=0x%02x, bWscCheck=%d\n", SANITY, parser.seen, parser.wsc_ok);
    return false;
}
