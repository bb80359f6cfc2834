#include "ql_wifi/embedded/ap/stations/ap_assoc_parse.h"

#include "ql_wifi/embedded/ap/stations/ap_sync.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/frames/vendor_ie.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"

#include <algorithm>

namespace {

constexpr u32 ASSOC_ELEMENTS = 28, REASSOC_ELEMENTS = 34; // offsets of the first element in the frame
constexpr const char *SANITY = "PeerAssocReqCmmSanity";

enum : u32 { HAS_SSID = 0x1, HAS_RATES = 0x2 };

struct AssocParseState {
    VSMP_ADAPTER *pAd;
    const MBSS_ENTRY *mbss;
    ASSOC_REQ_INFO *info;
    u32 seen; // HAS_*
};

using Body = std::span<const u8>;

template <u32 N>
void append_truncated(Body from, u8 (&to)[N], u8 *len)
{
    const u32 room = N - *len, n = from.size() < room ? u32(from.size()) : room;
    os_move_mem(to + *len, from.data(), n);
    *len = u8(*len + n);
}

// Copies an element's body into a field of the same length, and sets *len. False: the body has another length, and both
// the field and *len keep their values.
template <u32 N>
bool copy_if_same_length(Body body, u8 (&field)[N], u8 *len)
{
    if (body.size() != N)
        return false;
    os_move_mem(field, body.data(), N);
    *len = N;
    return true;
}

bool parse_ssid(AssocParseState &request, Body body)
{
    if (request.seen & HAS_SSID)
        return true;
    if (body.size() > SSID_LEN_MAX) {
        LOG(LOG_SEC, LOG_TRACE, "PeerAssocReqSanity - wrong IE_SSID\n");
        return false;
    }
    request.seen |= HAS_SSID;
    os_move_mem(request.info->Ssid, body.data(), u32(body.size()));
    request.info->SsidLen = u8(body.size());
    LOG(LOG_SEC, LOG_INFO, "PeerAssocReqSanity - SsidLen = %d  \n", request.info->SsidLen);
    return true;
}

bool parse_rates(AssocParseState &request, Body body)
{
    ASSOC_REQ_INFO *info = request.info;
    request.seen |= HAS_RATES;
    info->SupportedRatesLen = 0;
    if (body.empty() || body.size() > sizeof info->SupportedRates) {
        LOG(LOG_SEC, LOG_TRACE, "PeerAssocReqSanity - wrong IE_SUPP_RATES., Len=%d\n", u32(body.size()));
        append_truncated(DEFAULT_RATES, info->SupportedRates, &info->SupportedRatesLen);
        return true;
    }
    append_truncated(body, info->SupportedRates, &info->SupportedRatesLen);
    const u8 *r = info->SupportedRates;
    LOG(LOG_SEC, LOG_INFO, "PeerAssocReqSanity - IE_SUPP_RATES., Len=%d. Rates[0]=%x\n", info->SupportedRatesLen, r[0]);
    LOG(LOG_SEC, LOG_INFO, "Rates[1]=%x %x %x %x %x %x %x\n", r[1], r[2], r[3], r[4], r[5], r[6], r[7]);
    return true;
}

bool parse_ext_rates(AssocParseState &request, Body body)
{
    append_truncated(body, request.info->SupportedRates, &request.info->SupportedRatesLen);
    return true;
}

bool parse_supported_channels(AssocParseState &request, Body body)
{
    ASSOC_REQ_INFO *info = request.info;
    const u32 len = u32(body.size());
    if (len % 2 || len > sizeof info->SupportedCh) {
        LOG(LOG_SEC, LOG_WARN, "%s():wrong IE_SUPP_CHANNELS, eid->Len = %d\n", SANITY, len);
        return true;
    }
    const char *text = info->SupportedChLen + len > sizeof info->SupportedCh
                           ? "%s():IE_SUPP_CHANNELS, eid->Len = %d (Exceeded)\n"
                           : "%s():IE_SUPP_CHANNELS, eid->Len = %d\n";
    LOG(LOG_SEC, LOG_INFO, text, SANITY, len);
    append_truncated(body, info->SupportedCh, &info->SupportedChLen);
    LOG(LOG_SEC, LOG_INFO, "  Supported Channels: [ FirstCh : NumOfCh ]\n");
    for (u32 i = 0; i + 1 < info->SupportedChLen; i += 2)
        LOG(LOG_SEC, LOG_INFO, "  [ %4d : %4d ]\n", info->SupportedCh[i], info->SupportedCh[i + 1]);
    return true;
}

bool parse_ht_cap(AssocParseState &request, Body body)
{
    ASSOC_REQ_INFO *info = request.info;
    // If the element is longer, only its first 26 bytes are copied.
    const Body known_fields = body.first(std::min(body.size(), sizeof info->HtCap));
    if (!copy_if_same_length(known_fields, info->HtCap, &info->HtCapLen)) {
        LOG(LOG_SEC, LOG_WARN, "PeerAssocReqSanity - wrong IE_HT_CAP.eid_ptr->Len = %d\n", u32(body.size()));
        return true;
    }
    LOG(LOG_SEC, LOG_INFO, "PeerAssocReqSanity - IE_HT_CAP\n");
    return true;
}

bool parse_ext_cap(AssocParseState &request, Body body)
{
    if (body.empty())
        return true;
    u8 len = 0;
    append_truncated(body, request.info->ExtCapInfo, &len);
    LOG(LOG_SEC, LOG_INFO, "PeerAssocReqSanity - IE_EXT_CAPABILITY!\n");
    return true;
}

bool parse_vht_cap(AssocParseState &request, Body body)
{
    if (!copy_if_same_length(body, request.info->VhtCap, &request.info->VhtCapLen)) {
        LOG(LOG_SEC, LOG_WARN, "%s():wrong IE_VHT_CAP, eid->Len = %d\n", SANITY, u32(body.size()));
        return true;
    }
    LOG(LOG_SEC, LOG_INFO, "%s():IE_VHT_CAP\n", SANITY);
    return true;
}

bool parse_vht_op(AssocParseState &request, Body body)
{
    if (copy_if_same_length(body, request.info->VhtOp, &request.info->VhtOpLen))
        LOG(LOG_SEC, LOG_TRACE, "%s():IE_VHT_OP\n", SANITY);
    return true;
}

bool parse_op_mode_notify(AssocParseState &request, Body body)
{
    if (body.size() != 1)
        return true;
    request.info->OpModeNotifyValid = TRUE;
    request.info->OpModeNotify = body[0];
    LOG(LOG_SEC, LOG_TRACE, "%s():IE_OPERATING_MODE_NOTIFY!\n", SANITY);
    return true;
}

bool needs_no_security_element(const SEC_CONFIG &sec)
{
    return (sec.AuthMode & AKM_OPEN && sec.PairwiseCipher & CIPHER_NONE) || sec.PairwiseCipher & CIPHER_WEP;
}

bool parse_vendor_or_rsn(AssocParseState &request, u8 id, Body body)
{
    constexpr u8 vendor_ht[] = {0x00, 0x90, 0x4C, 0x33};
    constexpr u32 shortest = 18;
    ASSOC_REQ_INFO *info = request.info;
    const Body whole{body.data() - 2, body.size() + 2};

    if (starts_with_bytes(body, OUI_WPS)) {
        if (is_wps_allowed(request.mbss->WscControl))
            info->bWscCapable = TRUE;
        return true;
    }
    if (starts_with_bytes(body, vendor_ht))
        copy_if_same_length(body.subspan(sizeof vendor_ht), info->HtCap, &info->HtCapLen);
    check_vendor_ie(request.pAd, whole, &info->VendorCap);
    if (starts_with_bytes(body, OUI_WMM_INFO) && body.size() == 7) {
        info->bWmmCapable = TRUE;
        info->WmmQosInfo = body[6];
        return true;
    }
    if (needs_no_security_element(request.mbss->wdev.SecConfig))
        return true;
    const bool is_rsn = id == IE_RSN && body.size() >= 5 && starts_with_bytes(body.subspan(2), OUI_RSN);
    if (!starts_with_bytes(body, OUI_WPA) && !is_rsn) {
        LOG(LOG_SEC, LOG_TRACE, "Not RSN IE, maybe WMM IE!!!\n");
        return true;
    }
    if (body.size() < shortest || whole.size() > sizeof info->RsnIe) {
        LOG(LOG_SEC, LOG_TRACE, "PeerAssocReqSanity - missing IE_WPA(%d)\n", u32(body.size()));
        return false;
    }
    os_move_mem(info->RsnIe, whole.data(), u32(whole.size()));
    info->RsnIeLen = u8(whole.size());
    return true;
}

constexpr struct {
    u8 id;
    bool (*take)(AssocParseState &, Body); // returns false if the whole request must be dropped
} kReaders[] = {
    {IE_SSID, parse_ssid},       {IE_RATES, parse_rates},          {IE_SUPPORTED_CHANNELS, parse_supported_channels},
    {IE_HT_CAP, parse_ht_cap},   {IE_EXT_RATES, parse_ext_rates},  {IE_EXT_CAPABILITY, parse_ext_cap},
    {IE_VHT_CAP, parse_vht_cap}, {IE_VHT_OPERATION, parse_vht_op}, {IE_OPERATING_MODE, parse_op_mode_notify},
};

bool parse_assoc_element(AssocParseState &request, const FrameElement &element)
{
    if (element.id == IE_RSN || element.id == IE_VENDOR)
        return parse_vendor_or_rsn(request, element.id, element.body);
    for (const auto &reader : kReaders)
        if (reader.id == element.id)
            return reader.take(request, element.body);
    return true;
}

} // namespace

bool PeerAssocReqCmmSanity(VSMP_ADAPTER *pAd, u8 is_reassoc, const MLME_QUEUE_ELEM *Elem, u32 frame_len,
                           ASSOC_REQ_INFO *info)
{
    const u32 elements = is_reassoc ? REASSOC_ELEMENTS : ASSOC_ELEMENTS;
    FrameView frame{std::span(Elem->Msg).first(frame_len < sizeof Elem->Msg ? frame_len : sizeof Elem->Msg)};
    if (!frame.has(elements))
        return false;
    const MAC_TABLE_ENTRY *pEntry = MacTableLookup(pAd, &frame.left[10]);
    if (!pEntry || pEntry->func_tb_idx >= MAX_MBSSID_NUM)
        return false;

    os_move_mem(info->Addr1, &frame.left[4], ADDR_LEN);
    os_move_mem(info->Addr2, &frame.left[10], ADDR_LEN);
    info->CapabilityInfo = frame.get_le16(24);
    info->ListenInterval = frame.get_le16(26);
    if (is_reassoc)
        os_move_mem(info->ApAddr, &frame.left[28], ADDR_LEN);

    AssocParseState request{pAd, &pAd->ApCfg.MBSSID[pEntry->func_tb_idx], info, 0};
    FrameView rest = frame.from(elements);
    for (FrameElement element = next_element(&rest); element.valid(); element = next_element(&rest))
        if (!parse_assoc_element(request, element))
            return false;
    if (request.seen != (HAS_SSID | HAS_RATES)) {
        LOG(LOG_SEC, LOG_WARN, "%s(): - missing mandatory field\n", SANITY);
        return false;
    }
    LOG(LOG_SEC, LOG_INFO, "%s() - success\n", SANITY);
    return true;
}
