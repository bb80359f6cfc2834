#include "ql_wifi/embedded/common/frames/sanity.h"

#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/common/wps/wsc_daemon.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

namespace {

constexpr u32 ADDBA_LEN = 33, DELBA_LEN = 30, AUTH_LEN = 30, CHALLENGE_AT = 32, MIN_DEAUTH_LEN = 26;
constexpr u32 CHALLENGE_END = 160, PROBE_REQ_LEN = 26;

FrameView frame_view_of_message(const void *msg, u32 len)
{
    return {{static_cast<const u8 *>(msg), len < MLME_MSG_MAX_LEN ? len : MLME_MSG_MAX_LEN}};
}

bool is_group_address(const u8 *addr) { return addr[0] & 1; }

} // namespace

// --- requests of the driver to its management task ---------------------------------------------------------------

bool MlmeAddBAReqSanity(VSMP_ADAPTER *pAd, const void *msg, u32 len)
{
    const auto *request = static_cast<const ADDBA_REQ_MSG *>(msg);
    if (len != sizeof *request)
        LOG(LOG_SEC, LOG_TRACE, "MlmeAddBAReqSanity fail - message lenght not correct.\n");
    else if (request->Wcid >= HcGetMaxStaNum(pAd))
        LOG(LOG_SEC, LOG_TRACE, "MlmeAddBAReqSanity fail - The peer Mac is not associated yet.\n");
    else if (is_group_address(request->Addr))
        LOG(LOG_SEC, LOG_TRACE, "MlmeAddBAReqSanity fail - broadcast address not support BA\n");
    else
        return true;
    return false;
}

bool MlmeDelBAReqSanity(VSMP_ADAPTER *pAd, const void *msg, u32 len)
{
    const auto *request = static_cast<const DELBA_REQ_MSG *>(msg);
    if (len != sizeof *request) {
        LOG(LOG_SEC, LOG_ERROR, "MlmeDelBAReqSanity fail - message lenght not correct.\n");
        return false;
    }
    if (request->Wcid >= MAX_LEN_OF_MAC_TABLE)
        return false;
    if (request->Wcid >= HcGetMaxStaNum(pAd))
        LOG(LOG_SEC, LOG_ERROR, "MlmeDelBAReqSanity fail - The peer Mac is not associated yet.\n");
    else if (request->TID >= 16)
        LOG(LOG_SEC, LOG_ERROR, "MlmeDelBAReqSanity fail - The peer TID is incorrect.\n");
    else if (!os_equal_mem(pAd->MacTab.Content[request->Wcid].Addr, request->Addr, ADDR_LEN))
        LOG(LOG_SEC, LOG_ERROR, "MlmeDelBAReqSanity fail - the peer addr dosen't exist.\n");
    else
        return true;
    return false;
}

bool MlmeScanReqSanity(VSMP_ADAPTER *, const void *msg, u32 len, SCAN_REQ *request)
{
    if (len < sizeof *request)
        return false;
    os_move_mem(request, msg, sizeof *request);
    if (request->SsidLen > SSID_LEN_MAX)
        return false;
    const u8 type = request->ScanType;
    if (request->BssType < 3 && (type <= SCAN_2040_BSS_COEXIST || (type >= SCAN_PASSIVE && type <= SCAN_PASSIVE + 3)))
        return true;
    LOG(LOG_SEC, LOG_TRACE, "MlmeScanReqSanity fail - wrong BssType or ScanType\n");
    return false;
}

bool MlmeAuthReqSanity(VSMP_ADAPTER *, const void *msg, u32 len, AUTH_REQ *request)
{
    if (len < sizeof *request)
        return false;
    os_move_mem(request, msg, sizeof *request);
    if ((request->Alg == ALG_OPEN || request->Alg == ALG_SHARED) && !is_group_address(request->Addr))
        return true;
    LOG(LOG_SEC, LOG_TRACE, "MlmeAuthReqSanity fail - wrong algorithm\n");
    return false;
}

bool MlmeAssocReqSanity(VSMP_ADAPTER *, const void *msg, u32 len, MLME_ASSOC_REQ *request)
{
    if (len < sizeof *request)
        return false;
    os_move_mem(request, msg, sizeof *request);
    return true;
}

// --- block-ack frames --------------------------------------------------------------------------------------------

static constexpr u16 BA_IMMEDIATE = 0x2;

bool PeerAddBAReqActionSanity(VSMP_ADAPTER *, const void *msg, u32 len, u8 *addr2)
{
    const FrameView frame = frame_view_of_message(msg, len);
    if (!frame.has(ADDBA_LEN)) {
        LOG(LOG_SEC, LOG_ERROR, "PeerAddBAReqActionSanity: ADDBA Request frame length size = %ld incorrect\n", len);
        return false;
    }
    os_move_mem(addr2, &frame.left[10], ADDR_LEN);
    const u16 parm = frame.get_le16(27);
    if (parm & BA_IMMEDIATE)
        return true;
    LOG(LOG_SEC, LOG_ERROR, "PeerAddBAReqActionSanity: ADDBA Request Ba Policy[%d] not support\n", parm >> 1 & 1);
    LOG(LOG_SEC, LOG_ERROR, "ADDBA Request. tid=%x, Bufsize=%x, AMSDUSupported=%x \n", parm >> 2 & 0xF, parm >> 6,
        parm & 1);
    return false;
}

bool PeerAddBARspActionSanity(VSMP_ADAPTER *, const void *msg, u32 len)
{
    const FrameView frame = frame_view_of_message(msg, len);
    if (!frame.has(ADDBA_LEN)) {
        LOG(LOG_SEC, LOG_ERROR, "%s(): ADDBA Resp frame length incorrect(len=%ld)\n", __func__, len);
        return false;
    }
    if (frame.get_le16(29) & BA_IMMEDIATE)
        return true;
    LOG(LOG_SEC, LOG_ERROR, "%s(): ADDBA Resp Ba Policy[%d] not support\n", __func__, 0);
    return false;
}

bool PeerDelBAActionSanity(VSMP_ADAPTER *pAd, u8 wcid, const void *, u32 len)
{
    return len == DELBA_LEN && wcid < HcGetMaxStaNum(pAd);
}

// --- authentication, deauthentication and disassociation ---------------------------------------------------------

bool PeerAuthSanity(VSMP_ADAPTER *, const void *msg, u32 len, PEER_AUTH *auth)
{
    const FrameView frame = frame_view_of_message(msg, len);
    if (!frame.has(AUTH_LEN))
        return false;
    os_move_mem(auth->Addr2, &frame.left[10], ADDR_LEN);
    auth->Alg = frame.get_le16(24);
    auth->Seq = frame.get_le16(26);
    auth->Status = frame.get_le16(28);
    if (auth->Alg != ALG_OPEN && auth->Alg != ALG_SHARED) {
        LOG(LOG_SEC, LOG_TRACE, "PeerAuthSanity fail - wrong algorithm\n");
        return false;
    }
    if (auth->Seq < 1 || auth->Seq > (auth->Alg == ALG_OPEN ? 2 : 4)) {
        LOG(LOG_SEC, LOG_TRACE, "PeerAuthSanity fail - wrong Seg#\n");
        return false;
    }
    const bool refuses = auth->Seq == 2 && auth->Status != 0; // a refusal contains no challenge text
    if (auth->Alg == ALG_SHARED && (auth->Seq == 2 || auth->Seq == 3) && !refuses) {
        if (!frame.has(CHALLENGE_END))
            return false;
        os_move_mem(auth->Challenge, &frame.left[CHALLENGE_AT], sizeof auth->Challenge);
    }
    return true;
}

bool PeerDeauthSanity(VSMP_ADAPTER *, const void *msg, u32 len, PEER_DEAUTH *deauth)
{
    const FrameView frame = frame_view_of_message(msg, len);
    if (!frame.has(MIN_DEAUTH_LEN))
        return false;
    os_move_mem(deauth->Addr1, &frame.left[4], ADDR_LEN);
    os_move_mem(deauth->Addr2, &frame.left[10], ADDR_LEN);
    os_move_mem(deauth->Addr3, &frame.left[16], ADDR_LEN);
    deauth->Reason = frame.get_le16(24);
    return true;
}

bool PeerDisassocSanity(VSMP_ADAPTER *pAd, const void *msg, u32 len, PEER_DEAUTH *deauth)
{
    return PeerDeauthSanity(pAd, msg, len, deauth);
}

// --- probe requests ----------------------------------------------------------------------------------------------

namespace {

constexpr u32 WSC_IE_SUM_MAX = 512;

// Message to the WPS daemon: the WPS attributes of a probe request, collected from all its WPS elements.
struct WscProbeReqMessage {
    struct {
        char Ssid[SSID_LEN_MAX];
        u8 Addr2[ADDR_LEN], Length[2], Attributes[WSC_IE_SUM_MAX];
    } message;
    u32 len;
    bool too_long;

    void append(std::span<const u8> part)
    {
        too_long = too_long || len + part.size() > sizeof message.Attributes;
        if (too_long)
            return;
        os_move_mem(message.Attributes + len, part.data(), u32(part.size()));
        len += u32(part.size());
    }
};

// Forwards the WPS attributes of a probe request to the WPS daemon, if the BSS with the address addr1 is a WPS proxy
// (WSC_PROXY). For a broadcast request, the first BSS decides.
void forward_probe_request_to_wps_daemon(VSMP_ADAPTER *pAd, const u8 *addr1, const PEER_PROBE_REQ &request,
                                         WscProbeReqMessage &wsc)
{
    auto &message = wsc.message;
    constexpr u32 head = sizeof message - sizeof message.Attributes;

    u32 apidx = 0;
    for (u32 i = 0; i < pAd->ApCfg.BssidNum && i < MAX_MBSSID_NUM; i++) {
        if (!os_equal_mem(pAd->ApCfg.MBSSID[i].wdev.bssid, addr1, ADDR_LEN))
            continue;
        apidx = i;
        break;
    }
    if (!(pAd->ApCfg.MBSSID[apidx].WscControl.WscConfMode & WSC_PROXY))
        return;
    os_zero_mem(message.Ssid, sizeof message.Ssid);
    os_move_mem(message.Ssid, request.Ssid, request.SsidLen);
    os_move_mem(message.Addr2, request.Addr2, ADDR_LEN);
    message.Length[0] = u8(wsc.len >> 8);
    message.Length[1] = u8(wsc.len);
    WscSendUPnPMessage(pAd, u8(apidx), {.type = WSC_OPCODE_UPNP_MGMT, .flags = 1, .peer = message.Addr2},
                       {reinterpret_cast<const u8 *>(&message), head + wsc.len});
}

} // namespace

bool PeerProbeReqSanity(VSMP_ADAPTER *pAd, const void *msg, u32 len, PEER_PROBE_REQ *request)
{
    os_zero_mem(request, sizeof *request);
    const FrameView frame = frame_view_of_message(msg, len);
    if (!frame.has(PROBE_REQ_LEN))
        return false;
    os_move_mem(request->Addr2, &frame.left[10], ADDR_LEN);
    FrameView rest = frame.from(BODY_AT);
    FrameElement element = next_element(&rest);
    if (!element.valid() || element.id != IE_SSID || element.body.size() > SSID_LEN_MAX)
        return false;
    request->SsidLen = u8(element.body.size());
    os_move_mem(request->Ssid, element.body.data(), request->SsidLen);

    WscProbeReqMessage wsc;
    wsc.len = 0;
    wsc.too_long = false;
    for (element = next_element(&rest); element.valid() && !wsc.too_long; element = next_element(&rest)) {
        if (element.id != IE_VENDOR || element.body.size() <= 4 || !starts_with_bytes(element.body, OUI_WPS))
            continue;
        WscCheckPeerDPID(pAd, &frame.left[0], element.body);
        const std::span<const u8> attributes = element.body.subspan(4);
        // Every WPS attribute begins with 0x10. An element that begins with this byte replaces the attributes of the
        // previous elements. An element that begins with another byte continues the previous element.
        if (attributes[0] == 0x10)
            wsc.len = 0;
        wsc.append(attributes);
        if (wsc.too_long)
            LOG(LOG_SEC, LOG_ERROR, "%s: Error!Sum of All PeerWscIeLen = %d (> 512)\n", __func__,
                wsc.len + u32(attributes.size()));
    }
    if (wsc.len && !wsc.too_long)
        forward_probe_request_to_wps_daemon(pAd, &frame.left[4], *request, wsc);
    return true;
}

bool ChannelSanity(VSMP_ADAPTER *pAd, u8 channel) { return IsChannelInList(pAd, channel); }

u8 NetworkTypeInUseSanity(const BSS_ENTRY *bss)
{
    const auto all_cck = [](const u8 *rates, u8 len) {
        for (u8 i = 0; i < len; i++) {
            const u8 rate = rates[i] & 0x7F;
            if (rate != 2 && rate != 4 && rate != 11 && rate != 22)
                return false;
        }
        return true;
    };
    const bool is_5g = is_5g_channel(bss->Channel);
    if (bss->HtCapabilityLen)
        return !is_5g ? NETTYPE_OFDM24_N : bss->VhtCapLen ? NETTYPE_OFDM5_AC : NETTYPE_OFDM5_N;
    if (is_5g)
        return NETTYPE_OFDM5;
    return all_cck(bss->SupRate, bss->SupRateLen) && all_cck(bss->ExtRate, bss->ExtRateLen) ? NETTYPE_DS
                                                                                            : NETTYPE_OFDM24;
}
