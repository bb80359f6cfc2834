#include "ql_wifi/embedded/common/wps/wsc_roles.h"

#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/common/wps/wsc_config.h"
#include "ql_wifi/embedded/common/wps/wsc_daemon.h"
#include "ql_wifi/embedded/common/wps/wsc_end.h"
#include "ql_wifi/embedded/common/wps/wsc_exchange.h"
#include "ql_wifi/embedded/common/wps/wsc_frame.h"
#include "ql_wifi/embedded/common/wps/wsc_keys.h"
#include "ql_wifi/embedded/common/wps/wsc_messages.h"
#include "ql_wifi/embedded/common/wps/wsc_peers.h"
#include "ql_wifi/embedded/common/wps/wsc_pin.h"
#include "ql_wifi/embedded/common/wps/wsc_timers.h"
#include "ql_wifi/embedded/common/wps/wsc_v2.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

static constexpr u32 APPLY_DELAY_MS = 1000, REGISTRAR_WAIT_MS = 15000;

WSC_EVENT make_response_event_for_daemon(const VSMP_ADAPTER *pAd, const MLME_QUEUE_ELEM *elem)
{
    return {.type = WSC_OPCODE_UPNP_DATA,
            .event_id = u32(elem->TimeStamp),
            .registrar_id = u32(elem->TimeStamp >> 32),
            .peer = pAd->CurrentAddress};
}

bool may_admit_enrollee(const WSC_CTRL &wsc)
{
    return awaits_enrollee(wsc) &&
           (wsc.WscMode != WSC_PIN_MODE || (wsc.WscPinCode && !is_pin_disclosed(wsc.WscPinCode)));
}

namespace {

// How a role handles one type of message: it reads the message, sends a response, and enters the next state.
struct STEP {
    u8 msg_type;
    const char *line;
    u32 reading; // WscStatus while the message is handled
    WSC_PARSER read;
    WSC_BUILDER answer;
    u8 op_code;
    u32 status, next;
};

struct EXCHANGE {
    VSMP_ADAPTER *pAd;
    MLME_QUEUE_ELEM *elem;
    MAC_TABLE_ENTRY *entry; // null: the peer is an external registrar
    WSC_CTRL *wsc;
    std::span<const u8> message() const { return {elem->Msg, elem->MsgLen}; }
    bool has_root_ap_peer() const { return entry && entry->EntryType == ENTRY_TYPE_APCLI_ROOT; }
    bool has_station_peer() const { return entry && entry->EntryType == ENTRY_TYPE_STA_CLIENT; }
};

const STEP *find_step_for_message(std::span<const STEP> steps, u8 msg_type)
{
    const auto step = std::find_if(steps.begin(), steps.end(), [=](const STEP &s) { return s.msg_type == msg_type; });
    return step == steps.end() ? nullptr : &*step;
}

// Builds a response and sends it to the peer. Returns 0, or WSC_ERR_* if nothing was sent.
u32 send_wps_response(const EXCHANGE &x, WSC_BUILDER build, u8 op_code)
{
    const auto send = [&](std::span<const u8> message) {
        if (x.entry)
            WscSendMessage(x.pAd, x.wsc, op_code, message);
        else
            WscSendUPnPMessage(x.pAd, x.wsc->EntryIfIdx, make_response_event_for_daemon(x.pAd, x.elem), message);
    };
    const Status status = build_and_send_wps_message(x.pAd, x.wsc, build, send);
    if (status == STATUS_NO_RESOURCE) {
        LOG(LOG_CFG, LOG_ERROR, "WscData Allocate failed!\n");
        return WSC_ERR_NO_MEMORY;
    }
    return status == STATUS_OK ? 0u : WSC_ERR_AUTHENTICATOR; // mostly because the peer's public key is invalid
}

void set_wsc_status_and_state(WSC_CTRL *wsc, u32 status, u32 state)
{
    wsc->WscStatus = status;
    wsc->WscState = state;
}

// --- registrar -------------------------------------------------------------------------------------------------------
constexpr STEP kRegistrar[] = {
    {WSC_MSG_M1, "WscEapRegistrarAction : Rx M1\n", WSC_STATUS_PROC_M1, ProcessMessageM1, BuildMessageM2,
     WSC_OPCODE_MSG, WSC_STATUS_SENT_M2, WSC_STATE_SENT_M2},
    {WSC_MSG_M3, "WscEapRegistrarAction : Rx M3\n", WSC_STATUS_PROC_M3, ProcessMessageM3, BuildMessageM4,
     WSC_OPCODE_MSG, WSC_STATUS_SENT_M4, WSC_STATE_SENT_M4},
    {WSC_MSG_M5, "WscEapRegistrarAction : Rx M5\n", WSC_STATUS_PROC_M5, ProcessMessageM5, BuildMessageM6,
     WSC_OPCODE_MSG, WSC_STATUS_SENT_M6, WSC_STATE_SENT_M6},
    {WSC_MSG_M7, "WscEapRegistrarAction : Rx M7\n", WSC_STATUS_PROC_M7, ProcessMessageM7, BuildMessageM8,
     WSC_OPCODE_MSG, WSC_STATUS_SENT_M8, WSC_STATE_SENT_M8},
    {WSC_MSG_WSC_DONE, "WscEapRegistrarAction : Rx DONE\n", WSC_STATUS_RX_DONE, nullptr, nullptr, 0,
     WSC_STATUS_CONFIGURED, WSC_STATE_CONFIGURED},
};

// Sends M2D: this BSS refuses to admit the station, but an external registrar may admit it, and has 15 s to respond.
u32 send_m2d_and_arm_timer(const EXCHANGE &x)
{
    WSC_CTRL &wsc = *x.wsc;
    if (const u32 error = send_wps_response(x, BuildMessageM2D, WSC_OPCODE_MSG))
        return error;
    wsc.WscState = WSC_STATE_SENT_M2D;
    wsc.M2DAckBalance++;
    if (!wsc.M2DTimerRunning)
        arm_timer(wsc.M2DTimer, &wsc.M2DTimerRunning, REGISTRAR_WAIT_MS);
    return 0;
}

u32 handle_registrar_step(const EXCHANGE &x, const STEP &step)
{
    WSC_CTRL &wsc = *x.wsc;
    if (const u32 error = step.read ? step.read(x.pAd, &wsc, x.message()) : 0)
        return error;
    // Checks the PIN again before M4 discloses half of it. Since M1, another BSS may have disclosed the same PIN.
    if (step.msg_type == WSC_MSG_M3 && !may_admit_enrollee(wsc))
        return WSC_ERR_RHASH;
    if (step.msg_type == WSC_MSG_M1) {
        if (wsc.WscMode == WSC_PBC_MODE && !peer_uses_pin(wsc))
            WscPBC_DPID_FromSTA(x.pAd, x.entry->Addr);
        if (!may_admit_enrollee(wsc))
            return send_m2d_and_arm_timer(x);
        // Refuses a station that uses a push button, because M4 would disclose half of the PIN to this station.
        if (wsc.WscMode == WSC_PIN_MODE && !peer_uses_pin(wsc))
            return WSC_ERR_RHASH;
        WscGetRegDataPIN(&wsc, wsc.WscPinCode, wsc.WscPinCodeLen);
    }
    // The push button may admit only one station. M7 proves that this station uses the push button, so it is counted
    // here, even if it has claimed in M1 to use a PIN.
    if (step.msg_type == WSC_MSG_M7 && wsc.WscMode == WSC_PBC_MODE) {
        WscPBC_DPID_FromSTA(x.pAd, x.entry->Addr);
        WscPBCSessionOverlapCheck(x.pAd);
        if (x.pAd->WscPBCOverlap)
            return WSC_ERR_PBC_OVERLAP;
    }
    if (const u32 error = step.answer ? send_wps_response(x, step.answer, step.op_code) : 0)
        return error;
    set_wsc_status_and_state(&wsc, step.status, step.next);
    // M4 and M6 disclose the PIN to a station that may only be guessing it. After M6, the PIN counts as disclosed,
    // until M7 proves that the station knows it.
    if (wsc.WscMode == WSC_PIN_MODE && step.msg_type >= WSC_MSG_M5)
        wsc.WscPinFailed = step.msg_type == WSC_MSG_M5;
    if (step.msg_type == WSC_MSG_M7) {
        if (wsc.bEnableWpsV2)
            WscAddEntryToAclList(x.pAd, wsc_interface_index(wsc), x.entry->Addr);
        WscDelListEntryByMAC(x.pAd, &wsc.WscPeerList, x.entry->Addr);
    }
    return 0;
}

// Stores the error that the next NACK reports to the peer. Peers only know the configuration errors of the WPS
// standard, so some errors are replaced, and others are not stored.
void store_standard_config_error(WSC_CTRL &wsc, u32 error)
{
    constexpr u32 last_of_standard = 18;
    if (error <= last_of_standard)
        wsc.RegData.SelfInfo.ConfigError = u16(error);
    else if (error == WSC_ERR_EHASH || error == WSC_ERR_AUTHENTICATOR)
        wsc.RegData.SelfInfo.ConfigError = WSC_ERR_DECRYPTION;
}

void abort_exchange_as_registrar(const EXCHANGE &x, u32 error)
{
    WSC_CTRL &wsc = *x.wsc;
    store_standard_config_error(wsc, error);
    wsc.WscStatus = error == WSC_ERR_EHASH           ? WSC_STATUS_ERR_EHASH
                    : error == WSC_ERR_AUTHENTICATOR ? WSC_STATUS_ERR_AUTHENTICATOR
                                                     : WSC_STATUS_FAIL;
    WscSendNACK(x.pAd, &wsc);
    x.entry->WscCapable = FALSE;
    if (wsc.WscState > WSC_STATE_SENT_M5)
        discard_wps_pin_and_mark_disclosed(&wsc);
    wsc.WscState = WSC_STATE_OFF;
}

// Ends the WPS exchange and closes the WPS window. After 1 s, an unconfigured BSS adopts the settings that the station
// has received.
void finish_wps_as_registrar(const EXCHANGE &x)
{
    constexpr u32 own_credential = 0x8000; // flag in ApplyProfileIdx: the BSS adopts the credential that it has sent
    WSC_CTRL &wsc = *x.wsc;
    WscSendEapFail(x.pAd, &wsc, FALSE); // every WPS exchange ends with an EAP-Fail, also a successful one
    clear_wps_exchange(&wsc);
    if (wsc.WscConfStatus == WSC_CONF_STATUS_UNCONFIGURED) {
        wsc.WscConfStatus = WSC_CONF_STATUS_CONFIGURED;
        wsc.WscProfile.ApplyProfileIdx |= own_credential;
        arm_timer(wsc.WscUpdatePortCfgTimer, &wsc.WscUpdatePortCfgTimerRunning, APPLY_DELAY_MS);
    }
    close_wps_windows_after_success(x.pAd, &wsc);
}

} // namespace

void WscEapRegistrarAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem, u8 msg_type, MAC_TABLE_ENTRY *entry, WSC_CTRL *wsc)
{
    const EXCHANGE x{pAd, elem, entry, wsc};
    LOG(LOG_CFG, LOG_TRACE, "WscEapRegistrarAction Enter!\n");
    const STEP *step = find_step_for_message(kRegistrar, msg_type);
    if (!step) {
        LOG(LOG_CFG, LOG_TRACE, "WscEapRegistrarAction : Unsupported Msg Type\n");
        return;
    }
    LOG(LOG_CFG, LOG_TRACE, step->line);
    wsc->WscStatus = step->reading;
    const u32 error = handle_registrar_step(x, *step);
    LOG(LOG_CFG, LOG_TRACE, "WscEapRegistrarAction : rv = %d\n", error);
    if (error)
        abort_exchange_as_registrar(x, error);
    else if (wsc->WscState == WSC_STATE_CONFIGURED)
        finish_wps_as_registrar(x);
}

// --- enrollee --------------------------------------------------------------------------------------------------------
namespace {

constexpr STEP kEnrollee[] = {
    {WSC_MSG_M2, "WscEapEnrolleeAction : Rx M2\n", WSC_STATUS_PROC_M2, ProcessMessageM2, BuildMessageM3, WSC_OPCODE_MSG,
     WSC_STATUS_SENT_M3, WSC_STATE_SENT_M3},
    {WSC_MSG_M2D, "WscEapEnrolleeAction : Rx M2D\n", WSC_STATUS_PROC_M2D, ProcessMessageM2D, BuildMessageACK,
     WSC_OPCODE_ACK, WSC_STATUS_PROC_M2D, WSC_STATE_RX_M2D},
    {WSC_MSG_M4, "WscEapEnrolleeAction : Rx M4\n", WSC_STATUS_PROC_M4, ProcessMessageM4, BuildMessageM5, WSC_OPCODE_MSG,
     WSC_STATUS_SENT_M5, WSC_STATE_SENT_M5},
    {WSC_MSG_M6, "WscEapEnrolleeAction : Rx M6\n", WSC_STATUS_PROC_M6, ProcessMessageM6, BuildMessageM7, WSC_OPCODE_MSG,
     WSC_STATUS_SENT_M7, WSC_STATE_SENT_M7},
    {WSC_MSG_M8, "WscEapEnrolleeAction : Rx M8\n", WSC_STATUS_PROC_M8, ProcessMessageM8, BuildMessageDONE,
     WSC_OPCODE_DONE, WSC_STATUS_PROC_M8, WSC_STATE_SENT_DONE},
    {WSC_MSG_WSC_ACK, "WscEapEnrolleeAction : Rx ACK\n", WSC_STATUS_RX_ACK, nullptr, nullptr, 0, WSC_STATUS_CONFIGURED,
     WSC_STATE_CONFIGURED},
};

// Refuses a WPS exchange, because bWscAutoTriggerDisable is set and no WPS window is open. A station also receives an
// EAP-Fail.
void refuse_exchange_as_enrollee(const EXCHANGE &x)
{
    LOG(LOG_CFG, LOG_TRACE,
        x.has_station_peer() ? "%s(%d): WscAutoTrigger is disabled! Send EapFail to STA.\n"
                             : "%s(%d): WscAutoTrigger is disabled.\n",
        "WscEapEnrolleeAction", __LINE__);
    if (x.has_station_peer())
        WscSendEapFail(x.pAd, x.wsc, TRUE);
}

void begin_exchange_as_enrollee(const EXCHANGE &x, const char *line)
{
    WSC_CTRL &wsc = *x.wsc;
    WSC_REG_DATA &data = wsc.RegData;
    LOG(LOG_CFG, LOG_TRACE, line, data.ReComputePke);
    if (wsc.bWscAutoTriggerDisable && !wsc.bWscTrigger)
        return refuse_exchange_as_enrollee(x);
    if (!x.entry) // an external registrar may begin again before its last exchange has ended
        end_external_registrar_exchange(&wsc);
    if (data.ReComputePke && !make_dh_key_pair(x.pAd, &data, data.Pke))
        return; // the peer will repeat its request
    data.ReComputePke = FALSE;
    begin_wps_exchange(&wsc, WSC_ENROLLEE);
    wsc.WscUseUPnP = !x.entry;
    if (x.has_station_peer())
        wsc.EapMsgRunning = TRUE;
    if (send_wps_response(x, BuildMessageM1, WSC_OPCODE_MSG))
        return;
    if (x.entry || !wsc.bWscTrigger) // a request of the daemon doesn't change WscStatus while the WPS window is open
        wsc.WscStatus = x.entry ? WSC_STATUS_SENT_M1 : WSC_STATUS_IDLE;
    // True: WscState belongs to a WPS exchange with a station. The station may have left after M8, but EapolTimer still
    // has to close the WPS window.
    const bool has_station_exchange = wsc.EapolTimerRunning && wsc.WscState > WSC_STATE_SENT_M1;
    if (x.entry || !has_station_exchange)
        wsc.WscState = WSC_STATE_SENT_M1;
}

// True: the BSS refuses the new settings in M8. It is already configured, and either uses only WPS version 1, or was
// locked after M2 (bSetupLock). The registrar has already received the present settings in M7.
bool refuses_new_settings(const WSC_CTRL &wsc)
{
    return !is_link(wsc) && wsc.WscConfStatus == WSC_CONF_STATUS_CONFIGURED && (!wsc.bEnableWpsV2 || wsc.bSetupLock);
}

u32 handle_enrollee_step(const EXCHANGE &x, const STEP &step)
{
    WSC_CTRL &wsc = *x.wsc;
    if (step.msg_type == WSC_MSG_M2)
        os_move_mem(wsc.RegData.PeerInfo.MacAddr, wsc.EntryAddr, ADDR_LEN);
    u32 error = step.read ? step.read(x.pAd, &wsc, x.message()) : 0;
    if (error && (step.msg_type == WSC_MSG_M4 || step.msg_type == WSC_MSG_M6))
        WscCheckPinAttackCount(x.pAd, &wsc);
    if ((step.msg_type == WSC_MSG_M2 && wsc.bSetupLock) || (step.msg_type == WSC_MSG_M8 && refuses_new_settings(wsc)))
        error = WSC_ERR_NO_CREDENTIAL; // in WPS, this number (15) also reports a locked setup
    if (error)
        return error;
    // A station that sends M2D is a registrar without our PIN: it can't configure the BSS.
    const bool refuses = step.msg_type == WSC_MSG_M2D && x.has_station_peer();
    if (step.answer)
        error = refuses ? send_wps_response(x, BuildMessageNACK, WSC_OPCODE_NACK)
                        : send_wps_response(x, step.answer, step.op_code);
    if (error)
        return error;
    // True: the root access point still has to send its EAP-Fail.
    const bool waits = step.msg_type == WSC_MSG_M8 && x.has_root_ap_peer();
    set_wsc_status_and_state(&wsc, step.status, waits ? u32(WSC_STATE_WAIT_EAPFAIL) : step.next);
    if (step.msg_type == WSC_MSG_M6 && x.entry)
        WscDelListEntryByMAC(x.pAd, &wsc.WscPeerList, x.entry->Addr);
    return 0;
}

void finish_external_registrar_exchange(WSC_CTRL *wsc)
{
    end_external_registrar_exchange(wsc);
    set_wsc_status_and_state(wsc, WSC_STATUS_CONFIGURED, WSC_STATE_CONFIGURED);
    wsc->EapMsgRunning = FALSE;
    wsc->RegistrarID = 0;
}

void abort_exchange_as_enrollee(const EXCHANGE &x, u32 error)
{
    WSC_CTRL &wsc = *x.wsc;
    if (wsc.bSetupLock)
        error = WSC_ERR_NO_CREDENTIAL;
    store_standard_config_error(wsc, error);
    if (x.entry)
        WscSendNACK(x.pAd, &wsc);
    else
        end_external_registrar_exchange(&wsc);
    wsc.WscStatus = awaits_enrollee(wsc)     ? WSC_STATUS_TRIGGERED // the user's WPS window stays open
                    : error == WSC_ERR_RHASH ? WSC_STATUS_ERR_RHASH
                                             : WSC_STATUS_FAIL;
    if (x.has_root_ap_peer()) // EapolTimer ends the exchange if the root access point's EAP-Fail gets lost
        arm_timer(wsc.EapolTimer, &wsc.EapolTimerRunning, WPS_RESPONSE_TIMEOUT_MS);
    wsc.WscState = WSC_STATE_OFF;
}

// Closes the WPS window, and stores the received settings: a client link at once, a BSS after 1 s. If the peer still
// has to send a last message, EapolTimer waits for it.
void finish_wps_as_enrollee(const EXCHANGE &x)
{
    WSC_CTRL &wsc = *x.wsc;
    wsc.RegData.ReComputePke = TRUE;
    close_wps_window(x.pAd, &wsc);
    if (wsc.WscState != WSC_STATE_CONFIGURED)
        arm_timer(wsc.EapolTimer, &wsc.EapolTimerRunning,
                  x.has_root_ap_peer() ? WPS_FINAL_TIMEOUT_MS : WPS_RESPONSE_TIMEOUT_MS);
    else if (x.entry)
        clear_wps_exchange(&wsc);
    wsc.WscStatus = WSC_STATUS_CONFIGURED;
    wsc.WscConfStatus = wsc.RegData.SelfInfo.ScState = WSC_CONF_STATUS_CONFIGURED;
    wsc.WscMode = WSC_PIN_MODE;
    if (x.has_root_ap_peer()) {
        WscWriteConfToApCliCfg(x.pAd, &wsc, &wsc.WscProfile.Profile[0]);
        return;
    }
    arm_timer(wsc.WscUpdatePortCfgTimer, &wsc.WscUpdatePortCfgTimerRunning, APPLY_DELAY_MS);
    WscUpdateBeacon(x.pAd, &wsc);
}

} // namespace

void WscEapEnrolleeAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem, u8 msg_type, MAC_TABLE_ENTRY *entry, WSC_CTRL *wsc)
{
    const EXCHANGE x{pAd, elem, entry, wsc};
    LOG(LOG_CFG, LOG_TRACE, "WscEapEnrolleeAction Enter!\n");
    LOG(LOG_CFG, LOG_TRACE, "MsgType=0x%x, WscState=%d, bUPnPMsg=%d!\n", msg_type, wsc->WscState, !entry);
    if (msg_type == WSC_MSG_EAP_RSP_ID)
        return begin_exchange_as_enrollee(x, "WscEapEnrolleeAction : Rx Identity(ReComputePke=%d)\n");
    if (msg_type == WSC_MSG_WSC_START)
        return begin_exchange_as_enrollee(x, "WscEapEnrolleeAction : Rx Wsc_Start(ReComputePke=%d)\n");
    if (!entry && !wsc->bUPnPExchangeActive) {
        wsc->bUPnPExchangeActive = TRUE;
        arm_timer(wsc->UPnPMsgTimer, &wsc->bUPnPMsgTimerRunning, WPS_DAEMON_TIMEOUT_MS);
    }
    const STEP *step = find_step_for_message(kEnrollee, msg_type);
    if (!step) {
        LOG(LOG_CFG, LOG_TRACE, "WscEapEnrolleeAction : Unsupported Msg Type\n");
        return;
    }
    LOG(LOG_CFG, LOG_TRACE, step->line);
    wsc->WscStatus = step->reading;
    const u32 error = handle_enrollee_step(x, *step);
    LOG(LOG_CFG, LOG_TRACE, "WscEapEnrolleeAction : rv = %d\n", error);
    if (error)
        return abort_exchange_as_enrollee(x, error);
    const bool is_done = msg_type == WSC_MSG_M8 || msg_type == WSC_MSG_WSC_ACK;
    if (!is_done)
        return;
    if (!entry)
        finish_external_registrar_exchange(wsc);
    if (msg_type == WSC_MSG_WSC_ACK && x.has_station_peer())
        WscSendEapFail(pAd, wsc, FALSE);
    finish_wps_as_enrollee(x);
}
