#include "ql_wifi/embedded/common/wps/wsc_frame.h"

#include "ql_wifi/embedded/ap/stations/ap_auth.h"
#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/common/tasks/state_machine.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/common/wps/wsc_end.h"
#include "ql_wifi/embedded/common/wps/wsc_messages.h"
#include "ql_wifi/embedded/common/wps/wsc_peers.h"
#include "ql_wifi/embedded/common/wps/wsc_timers.h"
#include "ql_wifi/embedded/common/wps/wsc_tlv.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/random_byte.h"
#include "ql_wifi/embedded/security/wpa/wpa_frame.h"
#include "ql_wifi/embedded/security/wpa/wpa_handshake.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>
#include <string_view>

namespace {

enum : u8 { EAP_REQUEST = 1, EAP_RESPONSE = 2, EAP_FAILURE = 4 };
enum : u8 { EAP_IDENTITY = 1, EAP_EXPANDED = 254 };
enum : u8 { MORE_FRAGMENTS = 0x01, WITH_LENGTH = 0x02 };
constexpr u32 WPS_START_TIMEOUT_MS = 2000;

// --- transmission ----------------------------------------------------------------------------------------------------
struct EapolHead {
    u8 to[ADDR_LEN], from[ADDR_LEN];
    be16 ether_type;
    u8 version, type;
    be16 length;
};
struct EapHead {
    EapolHead eapol;
    u8 code, id;
    be16 length;
};
struct WscHead {
    EapHead eap;
    u8 type;
    u8 vendor[3];
    be32 vendor_type;
    u8 op_code, flags;
    be16 message_length; // only sent with the flag WITH_LENGTH
};
WIRE_SIZE(WscHead, 34);
constexpr u8 WFA_VENDOR[] = {0x00, 0x37, 0x2A};
constexpr u32 SIMPLE_CONFIG = 1;

EapolHead make_eapol_header(const MAC_TABLE_ENTRY *to, u8 type, u32 len)
{
    EapolHead head{.ether_type = ETHER_EAPOL, .version = 1, .type = type, .length = u16(len)};
    os_move_mem(head.to, to->Addr, ADDR_LEN);
    os_move_mem(head.from, to->wdev->if_addr, ADDR_LEN);
    return head;
}

EapHead make_eap_header(const MAC_TABLE_ENTRY *to, u8 code, u8 id, u32 body_len)
{
    const u32 len = 4 + body_len;
    return {make_eapol_header(to, 0, len), code, id, u16(len)};
}

template <Wire Head>
void send_eapol_frame(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *to, const Head &head, std::span<const u8> rest = {},
                      u32 head_len = sizeof(Head))
{
    VSMPToWirelessSta(pAd, to, reinterpret_cast<const u8 *>(&head), head_len, rest.data(), u32(rest.size()), TRUE);
}

void send_wsc_frame(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, u8 op_code, u8 flags, std::span<const u8> piece, u32 whole_len)
{
    MAC_TABLE_ENTRY *peer = find_wsc_peer(pAd, *wsc);
    if (!peer) {
        LOG(LOG_CFG, LOG_WARN, "pEntry is NULL\n");
        return;
    }
    const u32 head_len = sizeof(WscHead) - (flags & WITH_LENGTH ? 0 : sizeof(be16));
    const u8 code = is_link(*wsc) ? EAP_RESPONSE : EAP_REQUEST;
    if (code == EAP_REQUEST)
        wsc->EapId++;
    WscHead head{.eap = make_eap_header(peer, code, wsc->EapId, head_len - u32(sizeof(EapHead)) + u32(piece.size())),
                 .type = EAP_EXPANDED,
                 .vendor_type = SIMPLE_CONFIG,
                 .op_code = op_code,
                 .flags = flags,
                 .message_length = u16(whole_len)};
    os_move_mem(head.vendor, WFA_VENDOR, sizeof head.vendor);
    send_eapol_frame(pAd, peer, head, piece, head_len);
}

} // namespace

void WscSendMessage(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, u8 op_code, std::span<const u8> message)
{
    LOG(LOG_CFG, LOG_TRACE, "-----> WscSendMessage\n");
    wsc->WscTxBufLen = 0;
    if (message.empty() && op_code != WSC_OPCODE_START && op_code != WSC_OPCODE_FRAG_ACK)
        return;
    if (!wsc->bWscFragment || message.size() <= wsc->WscFragSize) {
        send_wsc_frame(pAd, wsc, op_code, 0, message, 0);
    } else if (message.size() >= sizeof wsc->WscTxBuf) {
        ASSERT_TEXT(FALSE, "DataLen < MGMT_DMA_BUFFER_SIZE");
    } else {
        wsc->WscTxBufLen = u32(message.size());
        wsc->WscTxPos = 0;
        wsc->WscTxOpCode = op_code;
        os_move_mem(wsc->WscTxBuf, message.data(), wsc->WscTxBufLen);
        WscSendEapFragData(pAd, wsc);
    }
    LOG(LOG_CFG, LOG_TRACE, "<----- WscSendMessage\n");
}

void WscSendEapFragData(VSMP_ADAPTER *pAd, WSC_CTRL *wsc)
{
    const u32 left = wsc->WscTxBufLen - std::min(wsc->WscTxPos, wsc->WscTxBufLen);
    const u32 len = std::min<u32>(left, wsc->WscFragSize);
    if (!len) // no fragment is left to send
        return;
    const u8 flags = u8((left > len ? MORE_FRAGMENTS : 0) | (wsc->WscTxPos ? 0 : WITH_LENGTH));
    const std::span<const u8> piece{wsc->WscTxBuf + wsc->WscTxPos, len};
    wsc->WscTxPos += len;
    send_wsc_frame(pAd, wsc, wsc->WscTxOpCode, flags, piece, wsc->WscTxBufLen);
}

void WscSendEapFragAck(VSMP_ADAPTER *pAd, WSC_CTRL *wsc) { send_wsc_frame(pAd, wsc, WSC_OPCODE_FRAG_ACK, 0, {}, 0); }

// A BSS sends the frame again with the same EAP identifier. The station then recognizes the retransmission, and repeats
// its last response. With a new identifier, the exchange would end.
void WscResendLastFrame(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, u8 op_code, std::span<const u8> message)
{
    if (!is_link(*wsc))
        wsc->EapId--;
    if (wsc->WscRxBufLen)
        return WscSendEapFragAck(pAd, wsc);
    if (!wsc->WscTxBufLen || !wsc->WscTxPos)
        return WscSendMessage(pAd, wsc, op_code, message);
    wsc->WscTxPos -= (wsc->WscTxPos - 1) % wsc->WscFragSize + 1;
    WscSendEapFragData(pAd, wsc);
}

void WscSendEapolStart(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *root)
{
    const u32 link = root->func_tb_idx;
    if (root->EntryType != ENTRY_TYPE_APCLI_ROOT || link >= MAX_APCLI_NUM)
        return;
    WSC_CTRL &wsc = pAd->ApCfg.ApCliTab[link].WscControl;
    os_move_mem(wsc.EntryAddr, root->Addr, ADDR_LEN);
    send_eapol_frame(pAd, root, make_eapol_header(root, 1, 0));
    wsc.WscStatus = WSC_STATUS_SENT_EAPOL_START;
    wsc.WscState = WSC_STATE_SENT_EAPOL_START;
    if (!wsc.EapolTimerRunning)
        arm_timer(wsc.EapolTimer, &wsc.EapolTimerRunning, WPS_START_TIMEOUT_MS);
}

void WscSendEapReqId(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *station)
{
    static constexpr u8 hello[] = {EAP_IDENTITY, 'h', 'e', 'l', 'l', 'o'};
    WSC_CTRL &wsc = station->pMbss->WscControl;
    const u8 id = RandomByte(pAd);
    wsc.EapId = u8(id + (id == wsc.EapId));
    send_eapol_frame(pAd, station, make_eap_header(station, EAP_REQUEST, wsc.EapId, sizeof hello), hello);
    wsc.EapolRetryCount = 0;
}

void WscSendEapRspId(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *root, WSC_CTRL *wsc)
{
    static constexpr char identity[] = "\1WFA-SimpleConfig-Enrollee-1-0"; // the first byte is EAP_IDENTITY
    wsc->WscConfMode = WSC_ENROLLEE;
    const std::span<const u8> body{reinterpret_cast<const u8 *>(identity), sizeof identity - 1};
    send_eapol_frame(pAd, root, make_eap_header(root, EAP_RESPONSE, wsc->EapId, u32(body.size())), body);
    wsc->EapolRetryCount = 0;
    if (!wsc->EapolTimerRunning)
        arm_timer(wsc->EapolTimer, &wsc->EapolTimerRunning, WPS_RESPONSE_TIMEOUT_MS);
}

// Queues the deauthentication of the peer. An immediate deauthentication would remove the peer from the chip, and the
// chip would then drop the EAP frame that was sent just before. The peer is only deauthenticated immediately if the
// request can't be queued.
static void queue_deauth(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *peer)
{
    DEAUTH_REQ request{.Reason = REASON_LEAVING};
    os_move_mem(request.Addr, peer->Addr, ADDR_LEN);
    if (MlmeEnqueue(pAd, AP_AUTH_STATE_MACHINE, AP_AUTH_MSG_MLME_DEAUTH_REQ, sizeof request, &request, 0))
        MlmeWakeUp(pAd);
    else
        MlmeDeAuthAction(pAd, peer, REASON_LEAVING, FALSE);
}

void WscSendEapFail(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, u8 deauthenticate)
{
    MAC_TABLE_ENTRY *peer = find_wsc_peer(pAd, *wsc);
    if (!peer) {
        os_zero_mem(wsc->EntryAddr, ADDR_LEN);
        return;
    }
    send_eapol_frame(pAd, peer, make_eap_header(peer, EAP_FAILURE, wsc->EapId, 0));
    if (deauthenticate)
        queue_deauth(pAd, peer);
}

void WscSendNACK(VSMP_ADAPTER *pAd, WSC_CTRL *wsc)
{
    const auto send = [&](std::span<const u8> message) { WscSendMessage(pAd, wsc, WSC_OPCODE_NACK, message); };
    if (build_and_send_wps_message(pAd, wsc, BuildMessageNACK, send) == STATUS_NO_RESOURCE)
        LOG(LOG_CFG, LOG_ERROR, "WscSendNACK:: WscData Allocate failed!\n");
    VSMPCancelTimer(&wsc->EapolTimer, nullptr);
    wsc->EapolTimerRunning = FALSE;
    wsc->RegData.ReComputePke = TRUE;
}

// --- peers and their records -----------------------------------------------------------------------------------------
MAC_TABLE_ENTRY *find_wsc_peer(VSMP_ADAPTER *pAd, const WSC_CTRL &wsc)
{
    const u32 idx = wsc_interface_index(wsc);
    WDEV *own = is_link(wsc) ? &pAd->ApCfg.ApCliTab[idx].wdev : &pAd->ApCfg.MBSSID[idx].wdev;
    return MacTableLookup2(pAd, wsc.EntryAddr, own);
}

MAC_TABLE_ENTRY *find_wsc_sender(VSMP_ADAPTER *pAd, const MLME_QUEUE_ELEM *elem, const u8 *addr)
{
    MAC_TABLE_ENTRY *entry = elem->Wcid < MAX_LEN_OF_MAC_TABLE ? &pAd->MacTab.Content[elem->Wcid] : nullptr;
    const bool is_there = entry && !entry->Leaving && os_equal_mem(entry->Addr, addr, ADDR_LEN);
    return is_there && (entry->EntryType == ENTRY_TYPE_STA_CLIENT || entry->EntryType == ENTRY_TYPE_APCLI_ROOT)
               ? entry
               : nullptr;
}

WSC_CTRL *find_wsc_record_of_peer(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *peer)
{
    const u32 idx = peer->func_tb_idx;
    if (peer->EntryType == ENTRY_TYPE_APCLI_ROOT)
        return idx < MAX_APCLI_NUM ? &pAd->ApCfg.ApCliTab[idx].WscControl : nullptr;
    return idx < pAd->ApCfg.BssidNum ? &pAd->ApCfg.MBSSID[idx].WscControl : nullptr;
}

// --- reception -------------------------------------------------------------------------------------------------------
namespace {

constexpr u32 CODE_AT = 36, TYPE_AT = 40, VENDOR_AT = 41, OP_CODE_AT = 48, FLAGS_AT = 49, DATA_AT = 50;

struct MARK {
    // Text that the driver passes to the WPS state machine in place of a received frame without WPS attributes, for
    // example an EAP-Failure. WscRxMsgType() converts the text to msg_type.
    std::string_view text;
    u8 msg_type;
};
constexpr MARK kHello{"hello", WSC_MSG_EAP_REQ_ID}, kFailure{"EAP_FAIL", WSC_MSG_EAP_FAIL},
    kStart{"WSC_START", WSC_MSG_WSC_START}, kFragmentAck{"WSC_FRAG_ACK", WSC_MSG_WSC_FRAG_ACK};

std::span<const u8> bytes_of(std::string_view text) { return {reinterpret_cast<const u8 *>(text.data()), text.size()}; }

// Puts the sender's MAC address in front of the message, and passes both to WscEAPAction(). For a message from the
// daemon, the address is that of the BSS.
void run_wsc_state_machine(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem, const u8 (&sender)[ADDR_LEN],
                           std::span<const u8> body)
{
    elem->MsgLen = ADDR_LEN + u32(body.size());
    os_move_mem(elem->Msg + ADDR_LEN, body.data(), u32(body.size()));
    os_move_mem(elem->Msg, sender, ADDR_LEN);
    StateMachinePerformAction(pAd, &pAd->Mlme.WscMachine, elem, pAd->Mlme.WscMachine.CurrState);
}

// False: the frame is too short for its header, or is not a WPS frame.
bool is_wsc_frame(const FrameView &frame)
{
    const u32 head_len = DATA_AT + (frame.byte(FLAGS_AT) & WITH_LENGTH ? u32(sizeof(be16)) : 0);
    if (!frame.has(head_len)) {
        LOG(LOG_CFG, LOG_TRACE, "Elem->MsgLen(%ld) <= HeaderLen(%d) !!\n", frame.size(), head_len);
        return false;
    }
    const bool fits = os_equal_mem(&frame.left[VENDOR_AT], WFA_VENDOR, sizeof WFA_VENDOR) &&
                      frame.get_be32(VENDOR_AT + sizeof WFA_VENDOR) == SIMPLE_CONFIG;
    if (!fits)
        LOG(LOG_CFG, LOG_ERROR, "ERROR: WscCheckWSCHeader() return FALSE!\n");
    return fits;
}

// Adds a fragment to the message that is being received. Returns the whole message after its last fragment. Empty: more
// fragments follow, or the message is too long or invalid.
std::span<const u8> receive_wsc_fragment(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, const FrameView &frame)
{
    constexpr u32 message_max = MLME_MSG_MAX_LEN - ADDR_LEN;
    const u8 flags = frame.byte(FLAGS_AT);
    if (flags & WITH_LENGTH)
        wsc->WscRxBufLen = 0;
    const std::span<const u8> piece = frame.from(DATA_AT + (flags & WITH_LENGTH ? u32(sizeof(be16)) : 0)).left;
    if (wsc->WscRxBufLen + piece.size() >= message_max) {
        wsc->WscRxBufLen = 0;
        return {};
    }
    os_move_mem(wsc->WscRxBuf + wsc->WscRxBufLen, piece.data(), u32(piece.size()));
    wsc->WscRxBufLen += u32(piece.size());
    if (flags & MORE_FRAGMENTS) {
        WscSendEapFragAck(pAd, wsc);
        return {};
    }
    const std::span<const u8> message{wsc->WscRxBuf, wsc->WscRxBufLen};
    wsc->WscRxBufLen = 0;
    // A message has to begin with a version attribute. Otherwise, a peer could send the text "EAP_FAIL" as a message,
    // and the driver would handle the message as an EAP-Failure (see MARK).
    constexpr u8 version[] = {WSC_ID_VERSION >> 8, WSC_ID_VERSION & 0xFF};
    const bool is_message = message.size() > sizeof version && os_equal_mem(message.data(), version, sizeof version);
    return is_message ? message : std::span<const u8>{};
}

std::span<const u8> receive_wsc_message(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, const FrameView &frame)
{
    if (!is_wsc_frame(frame))
        return {};
    const u8 op_code = frame.byte(OP_CODE_AT);
    if (op_code == WSC_OPCODE_FRAG_ACK)
        return bytes_of(kFragmentAck.text);
    if (op_code == WSC_OPCODE_START && is_link(*wsc))
        return bytes_of(kStart.text);
    return receive_wsc_fragment(pAd, wsc, frame);
}

// Returns the EAP identity that a station has sent. Empty: the identity is not one for WPS. The WPS exchange then ends,
// and the WPA handshake may begin.
std::span<const u8> handle_identity_response(WSC_CTRL *wsc, const FrameView &frame)
{
    const std::span<const u8> text = frame.from(TYPE_AT + 1).left;
    constexpr std::string_view wanted = "SimpleConfig";
    if (std::search(text.begin(), text.end(), wanted.begin(), wanted.end()) != text.end())
        return text;
    LOG(LOG_CFG, LOG_TRACE, "VSMPCancelTimer EapolTimer!!\n");
    clear_wps_exchange(wsc);
    return {};
}

// Returns the content of an EAP frame: an identity or a WPS message. For other frames, returns a text such as
// "EAP_FAIL" (see MARK). Stations may only send responses, and root access points only requests and failures. Empty:
// the frame is dropped, or more fragments follow.
std::span<const u8> receive_eap_body(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *peer, WSC_CTRL *wsc,
                                     const FrameView &frame)
{
    const u8 code = frame.byte(CODE_AT), type = frame.byte(TYPE_AT);
    if (peer->EntryType == ENTRY_TYPE_STA_CLIENT) {
        if (code != EAP_RESPONSE)
            return {};
        return type == EAP_IDENTITY ? handle_identity_response(wsc, frame) : receive_wsc_message(pAd, wsc, frame);
    }
    if (code == EAP_FAILURE)
        return bytes_of(kFailure.text);
    if (code != EAP_REQUEST)
        return {};
    wsc->EapId = frame.byte(CODE_AT + 1);
    return type == EAP_IDENTITY ? bytes_of(kHello.text) : receive_wsc_message(pAd, wsc, frame);
}

} // namespace

static void handle_daemon_message(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem)
{
    constexpr u32 bss_at = 4, body_at = 41;
    u8 bss[ADDR_LEN];
    os_move_mem(bss, elem->Msg + bss_at, ADDR_LEN);
    run_wsc_state_machine(pAd, elem, bss, {elem->Msg + body_at, elem->MsgLen - body_at});
}

void WpsSmProcess(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem)
{
    constexpr u32 daemon_shortest = 42;
    const RepeatedLineFilter log_limit;
    LOG(LOG_CFG, LOG_TRACE, "CurOpMode=0x%02x\n", 0);
    const FrameView frame{{elem->Msg, std::min<u32>(elem->MsgLen, sizeof elem->Msg)}};
    if (elem->MsgType == WSC_MSG_UPNP_EAP && frame.has(daemon_shortest))
        return handle_daemon_message(pAd, elem);

    MAC_TABLE_ENTRY *peer = elem->MsgType != WSC_MSG_UPNP_EAP && frame.has(CODE_AT)
                                ? find_wsc_sender(pAd, elem, elem->Msg + ADDR2_AT)
                                : nullptr;
    WSC_CTRL *wsc = peer ? find_wsc_record_of_peer(pAd, peer) : nullptr;
    if (!wsc) {
        LOG(LOG_CFG, LOG_WARN, "Unknow Message Type (=%lu)\n", elem->MsgType);
        return;
    }
    const bool begins = elem->MsgType == WSC_MSG_PEER_EAPOL_START;
    if (begins ? !may_begin_wps_exchange(*wsc, peer->Addr) : !os_equal_mem(wsc->EntryAddr, peer->Addr, ADDR_LEN))
        return;
    if (begins) {
        if (peer->EntryType == ENTRY_TYPE_STA_CLIENT)
            StateMachinePerformAction(pAd, &pAd->Mlme.WscMachine, elem, pAd->Mlme.WscMachine.CurrState);
        return;
    }
    LOG(LOG_CFG, LOG_ERROR, "%s::  EAPOL Packet.  Code = %d.    Type = %d\n", __func__, frame.byte(CODE_AT),
        frame.byte(TYPE_AT));
    u8 sender[ADDR_LEN];
    os_move_mem(sender, peer->Addr, ADDR_LEN);
    if (const std::span<const u8> body = receive_eap_body(pAd, peer, wsc, frame); !body.empty())
        run_wsc_state_machine(pAd, elem, sender, body);
}

u8 WscRxMsgType(std::span<const u8> body)
{
    const std::string_view text{reinterpret_cast<const char *>(body.data()), body.size()};
    if (text.starts_with("WFA"))
        return text.starts_with("WFA-SimpleConfig-Registrar")  ? u8(WSC_MSG_EAP_RSP_ID_REGISTRAR)
               : text.starts_with("WFA-SimpleConfig-Enrollee") ? u8(WSC_MSG_EAP_RSP_ID_ENROLLEE)
                                                               : u8(WSC_MSG_UNKNOWN);
    for (const MARK &mark : {kHello, kFailure, kStart, kFragmentAck})
        if (text == mark.text)
            return mark.msg_type;
    ATTRIBUTE attribute;
    if (!next_wsc_attribute(body, &attribute) || attribute.type != WSC_ID_VERSION)
        return WSC_MSG_UNKNOWN;
    while (next_wsc_attribute(body, &attribute))
        if (attribute.type == WSC_ID_MSG_TYPE && !attribute.value.empty())
            return attribute.value[0];
    return WSC_MSG_UNKNOWN;
}

bool WscCheckNonce(std::span<const u8> message, u8 of_registrar, const WSC_CTRL &wsc)
{
    constexpr u8 zeros[WSC_NONCE_LEN] = {};
    LOG(LOG_CFG, LOG_TRACE, "-----> WscCheckNonce\n");
    LOG(LOG_CFG, LOG_TRACE, of_registrar ? "check Registrar Nonce\n" : "check Enrollee Nonce\n");
    for (ATTRIBUTE attribute; next_wsc_attribute(message, &attribute);) {
        if (attribute.type != (of_registrar ? WSC_ID_REGISTRAR_NONCE : WSC_ID_ENROLLEE_NONCE) ||
            attribute.value.size() != WSC_NONCE_LEN)
            continue;
        const bool is_ours = os_equal_mem(attribute.value.data(), wsc.RegData.SelfNonce, WSC_NONCE_LEN);
        if (!is_ours && !os_equal_mem(attribute.value.data(), zeros, WSC_NONCE_LEN))
            continue;
        LOG(LOG_CFG, LOG_TRACE, is_ours ? "Nonce match!!\n" : "Zero Enrollee Nonce!!\n");
        LOG(LOG_CFG, LOG_TRACE, "<----- WscCheckNonce\n");
        return true;
    }
    LOG(LOG_CFG, LOG_TRACE, "Nonce mismatch!!\n");
    return false;
}

u16 WscGetConfigErrFromNack(std::span<const u8> message)
{
    for (ATTRIBUTE attribute; next_wsc_attribute(message, &attribute);)
        if (attribute.type == WSC_ID_CONFIG_ERROR) {
            const u16 error = u16(attribute.number());
            LOG(LOG_CFG, LOG_TRACE, "WSC_ID_CONFIG_ERROR: %d\n", error);
            return error;
        }
    LOG(LOG_CFG, LOG_TRACE, "WSC_ID_CONFIG_ERROR is missing\n");
    return 0;
}

bool WscMsgTypeSubst(u8 eapol_type, u8, u32 *msg_type)
{
    enum : u8 { EAP_PACKET = 0, EAPOL_START = 1 };
    if (eapol_type > EAPOL_START) {
        LOG(LOG_CFG, LOG_TRACE, "WscMsgTypeSubst : unsupported EAP Type(%d); \n", eapol_type);
        return false;
    }
    *msg_type = eapol_type == EAP_PACKET ? WSC_MSG_PEER_EAP : WSC_MSG_PEER_EAPOL_START;
    return true;
}
