#include "ql_wifi/embedded/common/wps/wsc_daemon.h"

#include "ql_wifi/embedded/common/interfaces/dev_names.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/common/wps/wsc_end.h"
#include "ql_wifi/embedded/common/wps/wsc_frame.h"
#include "ql_wifi/embedded/common/wps/wsc_messages.h"
#include "ql_wifi/embedded/common/wps/wsc_peers.h"
#include "ql_wifi/embedded/common/wps/wsc_timers.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/os/linux/event.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/mac_address.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

static constexpr u32 REGISTRAR_WAIT_MS = 15000, ACK_WAIT_MS = 5000, BUSY_RETRY_MS = 2000;

// --- events for the daemon -------------------------------------------------------------------------------------------
namespace {

// A wireless event has room for 255 bytes, so a longer message is sent in several events. Each event begins with an
// EventHead. In the first event, a MessageHead follows.
struct EventHead {
    char signature[8];
    le32 time, event_id;
    le32 length; // length of the whole message with its MessageHead
    le16 more, segment;
    u8 device[ADDR_LEN];
};
WIRE_SIZE(EventHead, 30);
struct MessageHead {
    le16 type, flags;
    le32 registrar_id, length;
};
WIRE_SIZE(MessageHead, 12);
constexpr u16 HAS_PEER = 0x100; // flag: the peer's address follows the MessageHead
constexpr u32 SEGMENT_MAX = 225;
constexpr int EVENT_FLAGS = 0x109;

const u8 *wsc_interface_address(const VSMP_ADAPTER *pAd, u8 entry_if_idx)
{
    const u32 idx = entry_if_idx & ~WSC_ENTRY_APCLI;
    if (entry_if_idx & WSC_ENTRY_APCLI)
        return idx < MAX_APCLI_NUM ? pAd->ApCfg.ApCliTab[idx].wdev.if_addr : nullptr;
    return idx < MAX_MBSSID_NUM ? pAd->ApCfg.MBSSID[idx].wdev.bssid : nullptr;
}

} // namespace

bool WscSendUPnPMessage(VSMP_ADAPTER *pAd, u8 entry_if_idx, const WSC_EVENT &event, std::span<const u8> data)
{
    if (!event.peer)
        return false;
    LOG(LOG_CFG, LOG_TRACE, "-----> WscSendUPnPMessage\n");
    const u8 *device = wsc_interface_address(pAd, entry_if_idx);
    if (event.type < WSC_OPCODE_UPNP_DATA || event.type > WSC_OPCODE_UPNP_CTRL || !device)
        return false;

    const bool names_peer = event.type == WSC_OPCODE_UPNP_DATA && event.event_id == 0 && !is_zero_addr(event.peer);
    const u32 peer_len = names_peer ? ADDR_LEN : 0, len = peer_len + u32(data.size());
    const MessageHead message{.type = event.type,
                              .flags = u16(event.flags | (names_peer ? HAS_PEER : 0)),
                              .registrar_id = event.registrar_id,
                              .length = len};
    std::span<const u8> parts[] = {
        {reinterpret_cast<const u8 *>(&message), sizeof message}, {event.peer, peer_len}, data};

    struct {
        EventHead head;
        u8 segment[SEGMENT_MAX];
    } chunk;
    os_zero_mem(&chunk, sizeof chunk);
    os_move_mem(chunk.head.signature, "VNWSCMSG", sizeof chunk.head.signature);
    chunk.head.time = VSMP_GetCurrentSystemTime(nullptr);
    chunk.head.event_id = event.event_id;
    chunk.head.length = u32(sizeof message) + len;
    os_move_mem(chunk.head.device, device, ADDR_LEN);
    for (u32 left = chunk.head.length; left > 0;) {
        const u32 segment = std::min(left, SEGMENT_MAX);
        left -= segment;
        chunk.head.more = left > 0;
        chunk.head.segment = u16(segment);
        u32 filled = 0;
        for (std::span<const u8> &part : parts) {
            const u32 taken = std::min<u32>(u32(part.size()), segment - filled);
            os_move_mem(chunk.segment + filled, part.data(), taken);
            part = part.subspan(taken);
            filled += taken;
        }
        VsmpOSWrielessEventSend(pAd->net_dev, VSMP_OS_WIRELESS_EVENT_CUSTOM, EVENT_FLAGS, nullptr,
                                reinterpret_cast<const u8 *>(&chunk), u32(sizeof chunk.head) + segment);
    }
    LOG(LOG_CFG, LOG_TRACE, "<----- WscSendUPnPMessage\n");
    return true;
}

// Sends nothing, because the message to the WPS daemon has no defined format.
void WscSendUPnPConfReqMsg(VSMP_ADAPTER *, u32) {}

// Only logs the error. The daemon receives no response.
static void WscUPnPErrHandle(u32 event_id)
{
    LOG(LOG_CFG, LOG_TRACE, "Into WscUPnPErrHandle, send WSC_OPCODE_UPNP_CTRL with eventID=0x%x!\n", event_id);
}

// --- relay between an external registrar and a station ---------------------------------------------------------------
static void count_m2d_and_arm_timer(WSC_CTRL &wsc)
{
    wsc.M2DAckBalance++;
    if (wsc.RegistrarID == 0 && !wsc.M2DTimerRunning)
        arm_timer(wsc.M2DTimer, &wsc.M2DTimerRunning, REGISTRAR_WAIT_MS);
}

static void relay_message_to_station(VSMP_ADAPTER *pAd, const MLME_QUEUE_ELEM &elem, u8 msg_type, WSC_CTRL &wsc)
{
    const u32 event_id = u32(elem.TimeStamp), registrar_id = u32(elem.TimeStamp >> 32);
    switch (msg_type) {
    case WSC_MSG_M2D:
        LOG(LOG_CFG, LOG_TRACE, "WscEapApProxyAction: Rx WscMsg M2D(%d) from UPnP, eventID=0x%x!\n", msg_type,
            event_id);
        count_m2d_and_arm_timer(wsc);
        break;
    case WSC_MSG_M2:
        LOG(LOG_CFG, LOG_TRACE, "%s():registrarID=0x%x!\n", "WscEapApProxyAction", registrar_id);
        wsc.RegistrarID = registrar_id;
        wsc.M2DAckBalance = 0;
        stop_timer(wsc.M2DTimer, &wsc.M2DTimerRunning);
        // From now on, EapolTimer ends the exchange if the station does not respond.
        wsc.WscState = WSC_STATE_SENT_M1;
        wsc.EapMsgRunning = TRUE;
        arm_timer(wsc.EapolTimer, &wsc.EapolTimerRunning, WPS_RESPONSE_TIMEOUT_MS);
        [[fallthrough]];
    case WSC_MSG_M4:
    case WSC_MSG_M6:
    case WSC_MSG_M8:
        LOG(LOG_CFG, LOG_TRACE, "WscEapApProxyAction: Rx WscMsg(%d) from UPnP, eventID=0x%x!\n", msg_type, event_id);
    }
    wsc.RelayedMsgType = msg_type;
    wsc.EapolRetryCount = 0; // counts the timeouts since the last new message
    WscSendMessage(pAd, &wsc, WSC_OPCODE_MSG, {elem.Msg, elem.MsgLen});
}

// Ends the WPS exchange and closes the WPS window, because the station has its settings. For the next station, the user
// has to press the push button or enter a PIN again.
static void finish_relayed_wps(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, WSC_CTRL &wsc)
{
    WscSendEapFail(pAd, &wsc, FALSE);
    clear_wps_exchange(&wsc);
    close_wps_windows_after_success(pAd, &wsc);
    wsc.WscStatus = WSC_STATUS_CONFIGURED;
    wsc.RegistrarID = 0;
    entry->WscCapable = FALSE;
}

static void relay_message_to_daemon(VSMP_ADAPTER *pAd, const MLME_QUEUE_ELEM &elem, u8 msg_type, MAC_TABLE_ENTRY *entry,
                                    WSC_CTRL &wsc)
{
    enum : u16 { RELAYED = 1, RELAYED_DONE = 2 };
    const std::span<const u8> message{elem.Msg, elem.MsgLen};
    WSC_EVENT event{.type = WSC_OPCODE_UPNP_DATA, .flags = RELAYED, .peer = entry->Addr};
    switch (msg_type) {
    case WSC_MSG_M1:
        wsc.WscActionMode = WSC_PROXY;
        wsc.WscState = WSC_STATE_SENT_M1;
        wsc.RegistrarID = 0; // any external registrar may respond
        [[fallthrough]];
    case WSC_MSG_M3:
    case WSC_MSG_M5:
    case WSC_MSG_M7:
        LOG(LOG_CFG, LOG_TRACE, "WscEapApProxyAction: Rx WscMsg(%d) from EAP\n", msg_type);
        event.registrar_id = wsc.RegistrarID;
        WscSendUPnPMessage(pAd, wsc.EntryIfIdx, event, message);
        return;
    case WSC_MSG_WSC_DONE:
        LOG(LOG_CFG, LOG_TRACE, "WscEapApProxyAction: Rx WSC_DONE from EAP\n");
        LOG(LOG_CFG, LOG_TRACE, "WscEapApProxyAction: send WSC_DONE to UPnP Registrar!\n");
        event.flags = RELAYED_DONE;
        event.registrar_id = wsc.RegistrarID;
        WscSendUPnPMessage(pAd, wsc.EntryIfIdx, event, message);
        finish_relayed_wps(pAd, entry, wsc);
    }
}

void WscEapApProxyAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem, u8 msg_type, MAC_TABLE_ENTRY *entry, WSC_CTRL *wsc)
{
    const bool is_from_daemon = elem->MsgType == WSC_MSG_UPNP_EAP;
    const u32 event_id = is_from_daemon ? u32(elem->TimeStamp) : 0;
    LOG(LOG_CFG, LOG_TRACE, "WscEapApProxyAction Enter!\n");
    LOG(LOG_CFG, LOG_TRACE, "WscEapApProxyAction():pEntry=%p, ElemMsgType=%ld, MsgType=%d!\n", entry, elem->MsgType,
        msg_type);
    if (is_from_daemon)
        relay_message_to_station(pAd, *elem, msg_type, *wsc);
    else
        relay_message_to_daemon(pAd, *elem, msg_type, entry, *wsc);
    if (event_id) {
        LOG(LOG_CFG, LOG_TRACE, "Need to send UPnP but bUPnPStatus is false!MsgType=%d, regID=0x%x!\n", msg_type,
            event_id);
        WscUPnPErrHandle(event_id);
    }
}

// --- timers of exchanges with external registrars --------------------------------------------------------------------
void WscUPnPMsgTimeOutAction(VSMP_ADAPTER *pAd, WSC_CTRL *wsc)
{
    LOG(LOG_CFG, LOG_TRACE, "-----> WscUPnPMsgTimeOutAction\n");
    LOG(LOG_CFG, LOG_TRACE, "UPnP StateMachine TimeOut(State=%d!)\n", wsc->WscState);
    if (wsc->bUPnPMsgTimerPending) {
        VSMPModTimer(&wsc->UPnPMsgTimer, BUSY_RETRY_MS);
        LOG(LOG_CFG, LOG_TRACE, "UPnPMsgTimer Pending......\n");
        return;
    }
    const auto send = [&](std::span<const u8> message) {
        WscSendUPnPMessage(pAd, wsc->EntryIfIdx, {.type = WSC_OPCODE_UPNP_DATA, .peer = pAd->CurrentAddress}, message);
    };
    ignore_failure(build_and_send_wps_message(pAd, wsc, BuildMessageNACK, send)); // the exchange ends in any case
    end_external_registrar_exchange(wsc);
    wsc->WscState = WSC_STATE_OFF;
    wsc->WscStatus = awaits_enrollee(*wsc) ? WSC_STATUS_TRIGGERED : WSC_STATUS_FAIL;
}

// Ends the WPS exchange with a station if no registrar has responded with M2. A station that has not yet acknowledged
// each M2D first gets five more seconds.
void WscM2DTimeOutAction(VSMP_ADAPTER *pAd, WSC_CTRL *wsc)
{
    LOG(LOG_CFG, LOG_TRACE, "UPnP StateMachine TimeOut(State=%d!)\n", wsc->WscState);
    MAC_TABLE_ENTRY *entry = MacTableLookup2(pAd, wsc->EntryAddr, &pAd->ApCfg.MBSSID[wsc_interface_index(*wsc)].wdev);
    const bool waits = entry && wsc->RegistrarID == 0, has_more = waits && wsc->M2DAckBalance != 0;
    wsc->M2DAckBalance = 0;
    if (has_more) {
        LOG(LOG_CFG, LOG_TRACE, "%s(): waiting for M2DACK balance, extend the time!\n", __func__);
        arm_timer(wsc->M2DTimer, &wsc->M2DTimerRunning, ACK_WAIT_MS);
        return;
    }
    wsc->M2DTimerRunning = FALSE;
    if (!waits) {
        LOG(LOG_CFG, LOG_TRACE, "%s():pEntry maybe gone or already received M2 Packet!\n", __func__);
        return;
    }
    wsc->WscState = WSC_STATE_OFF;
    LOG(LOG_CFG, LOG_TRACE, "%s(): send EAP-Fail to wireless Station!\n", __func__);
    WscSendEapFail(pAd, wsc, TRUE); // also deauthenticates the station
    clear_wps_exchange(wsc);
}

// --- WPS window without push button or PIN ---------------------------------------------------------------------------
bool WscGetConfWithoutTrigger(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, u8 from_daemon)
{
    enum : int { FIRST_CARD = 31, OTHER_CARD = 20 };
    const MBSS_ENTRY &bss = pAd->ApCfg.MBSSID[wsc_interface_index(*wsc)];
    VsmpOSWrielessEventSend(bss.wdev.if_dev, VSMP_OS_WIRELESS_EVENT_CUSTOM,
                            get_dev_config_idx(pAd) == 0 ? FIRST_CARD : OTHER_CARD, nullptr, nullptr, 0);
    if (!wsc->WscConfMode) {
        wsc->bWscTrigger = FALSE;
        LOG(LOG_CFG, LOG_TRACE, "WscGetConfForUpnp:: WPS is disabled.\n");
        return false;
    }
    if (from_daemon)
        WscStop(pAd, FALSE, wsc);
    else
        WscApplyPendingSettings(pAd, wsc);
    arm_timer(wsc->Wsc2MinsTimer, &wsc->Wsc2MinsTimerRunning, WPS_WINDOW_MS);
    wsc->WscStatus = WSC_STATUS_TRIGGERED;
    wsc->bWscTrigger = wsc->bConfWithoutTrigger = TRUE;
    WscUpdateBeacon(pAd, wsc);
    LOG(LOG_CFG, LOG_TRACE, "%s:: trigger WSC state machine\n", __func__);
    return true;
}
