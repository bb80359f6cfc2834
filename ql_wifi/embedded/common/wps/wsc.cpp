#include "ql_wifi/embedded/common/wps/wsc.h"

#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/tasks/state_machine.h"
#include "ql_wifi/embedded/common/tasks/task_queue.h"
#include "ql_wifi/embedded/common/wps/wsc_config.h"
#include "ql_wifi/embedded/common/wps/wsc_daemon.h"
#include "ql_wifi/embedded/common/wps/wsc_end.h"
#include "ql_wifi/embedded/common/wps/wsc_exchange.h"
#include "ql_wifi/embedded/common/wps/wsc_frame.h"
#include "ql_wifi/embedded/common/wps/wsc_pbc.h"
#include "ql_wifi/embedded/common/wps/wsc_peers.h"
#include "ql_wifi/embedded/common/wps/wsc_pin.h"
#include "ql_wifi/embedded/common/wps/wsc_timeout.h"
#include "ql_wifi/embedded/common/wps/wsc_timers.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/task.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

static WSC_CTRL *find_wsc_record(VSMP_ADAPTER *pAd, u8 is_apcli, u32 idx) // null: the index is too high
{
    if (is_apcli)
        return idx < MAX_APCLI_NUM ? &pAd->ApCfg.ApCliTab[idx].WscControl : nullptr;
    return idx < MAX_MBSSID_NUM ? &pAd->ApCfg.MBSSID[idx].WscControl : nullptr;
}

template <class Action>
static void for_each_wsc_record(VSMP_ADAPTER *pAd, Action action)
{
    for (MBSS_ENTRY &bss : pAd->ApCfg.MBSSID)
        action(bss.WscControl);
    for (APCLI_ENTRY &link : pAd->ApCfg.ApCliTab)
        action(link.WscControl);
}

void WscUpdateBeacon(VSMP_ADAPTER *pAd, WSC_CTRL *wsc)
{
    if (is_link(*wsc))
        return;
    const WSC_SELECTED own{.DevPwdId = is_pbc_window_open(*wsc) ? WSC_DPID_PBC : WSC_DPID_PIN,
                           .ConfigMethods = wsc->WscConfigMethods};
    WscUpdateApElements(pAd, wsc_interface_index(*wsc),
                        announces_daemon_registrar(*wsc) ? &wsc->SelectedByDaemon
                        : wsc->bWscTrigger               ? &own
                                                         : nullptr);
    UpdateBeaconHandler(pAd, &pAd->ApCfg.MBSSID[wsc_interface_index(*wsc)].wdev, BCN_REASON_IE_CHANGE);
}

// --- timers ----------------------------------------------------------------------------------------------------------
// Lowers the link's Holds by 1 if WPS by push button has raised this counter (HasLinkHold). The link may then join its
// configured network again.
static void allow_link_reconnect(VSMP_ADAPTER *pAd, WSC_CTRL *wsc)
{
    if (!wsc->HasLinkHold)
        return;
    wsc->HasLinkHold = FALSE;
    pAd->ApCfg.ApCliTab[wsc_interface_index(*wsc)].Holds--;
}

// Closes the WPS window after its two minutes.
static void Wsc2MinsTimeOutAction(VSMP_ADAPTER *pAd, WSC_CTRL *wsc)
{
    LOG(LOG_CFG, LOG_TRACE, "Wsc2MinsTimerRunning is %s\n",
        wsc->Wsc2MinsTimerRunning ? "TRUE, reset WscState to WSC_STATE_OFF" : "FALSE");
    if (!wsc->Wsc2MinsTimerRunning)
        return;
    // If the link has associated for WPS, it has to leave this association, which carries no data. If the command can't
    // be queued, the timer tries again after 1 s.
    if (is_link(*wsc) && is_wps_window_open(*wsc) && !WscApCliLinkDown(pAd, *wsc)) {
        VSMPModTimer(&wsc->Wsc2MinsTimer, 1000);
        return;
    }
    // If a registrar has opened this window, WscMode stays: the user may already have set it for the next window.
    if (!wsc->bConfWithoutTrigger)
        wsc->WscMode = WSC_PIN_MODE;
    close_wps_window(pAd, wsc);
    abort_wps_exchange(pAd, wsc);
    if (!(wsc->WscConfMode & WSC_PROXY))
        wsc->WscState = WSC_STATE_OFF;
    wsc->WscStatus = WSC_STATUS_IDLE;
    stop_timer(wsc->WscScanTimer, &wsc->WscScanTimerRunning);
    stop_timer(wsc->WscPBCTimer, &wsc->WscPBCTimerRunning);
    allow_link_reconnect(pAd, wsc);
}

static void unlock_ap_setup(VSMP_ADAPTER *pAd, WSC_CTRL *wsc) { WscSetupLockTimeout(pAd, wsc_interface_index(*wsc)); }

namespace {

template <void (*Action)(VSMP_ADAPTER *, WSC_CTRL *)>
void handle_wsc_timer(void *, void *context, void *, void *)
{
    WSC_CTRL *wsc = static_cast<WSC_CTRL *>(context);
    if (wsc->pAd)
        Action(wsc->pAd, wsc);
    else
        LOG(LOG_CFG, LOG_ERROR, "pAd is NULL!\n");
}

enum class Of { EACH, BSS, LINK };
struct TIMER_ROW {
    VSMP_TIMER WSC_CTRL::*timer;
    u8 WSC_CTRL::*running;
    void (*trampoline)(uptr);
    Of owner;
};
constexpr TIMER_ROW kTimers[] = {
    {&WSC_CTRL::EapolTimer, &WSC_CTRL::EapolTimerRunning, vsmp_timer_callback<handle_wsc_timer<WscEAPOLTimeOutAction>>,
     Of::EACH},
    {&WSC_CTRL::Wsc2MinsTimer, &WSC_CTRL::Wsc2MinsTimerRunning,
     vsmp_timer_callback<handle_wsc_timer<Wsc2MinsTimeOutAction>>, Of::EACH},
    {&WSC_CTRL::UPnPMsgTimer, &WSC_CTRL::bUPnPMsgTimerRunning,
     vsmp_timer_callback<handle_wsc_timer<WscUPnPMsgTimeOutAction>>, Of::EACH},
    {&WSC_CTRL::M2DTimer, &WSC_CTRL::M2DTimerRunning, vsmp_timer_callback<handle_wsc_timer<WscM2DTimeOutAction>>,
     Of::EACH},
    {&WSC_CTRL::WscUpdatePortCfgTimer, &WSC_CTRL::WscUpdatePortCfgTimerRunning,
     vsmp_timer_callback<handle_wsc_timer<WscUpdatePortCfgTimeout>>, Of::BSS},
    {&WSC_CTRL::WscSetupLockTimer, &WSC_CTRL::WscSetupLockTimerRunning,
     vsmp_timer_callback<handle_wsc_timer<unlock_ap_setup>>, Of::BSS},
    {&WSC_CTRL::WscPBCTimer, &WSC_CTRL::WscPBCTimerRunning, vsmp_timer_callback<handle_wsc_timer<WscPBCTimeOutAction>>,
     Of::LINK},
    {&WSC_CTRL::WscScanTimer, &WSC_CTRL::WscScanTimerRunning,
     vsmp_timer_callback<handle_wsc_timer<WscScanTimeOutAction>>, Of::LINK},
    {&WSC_CTRL::WscProfileRetryTimer, &WSC_CTRL::WscProfileRetryTimerRunning,
     vsmp_timer_callback<handle_wsc_timer<WscProfileRetryTimeout>>, Of::LINK},
};

bool has_wsc_timer(const WSC_CTRL &wsc, const TIMER_ROW &row)
{
    return row.owner == Of::EACH || (row.owner == Of::LINK) == is_link(wsc);
}

} // namespace

void WscStateMachineInit(VSMP_ADAPTER *pAd, STATE_MACHINE *machine, STATE_MACHINE_FUNC *table)
{
    static constexpr StateMachineRow rows[] = {
        {0, WSC_MSG_PEER_EAP, WscEAPAction},
        {0, WSC_MSG_PEER_EAPOL_START, WscEAPOLStartAction},
        {0, WSC_MSG_UPNP_EAP, WscEAPAction},
    };
    init_state_machine(machine, table, 1, WSC_MSG_NUM, rows, 0, WSC_MSG_FIRST);
    for (u32 i = 0; i < MAX_MBSSID_NUM; i++)
        pAd->ApCfg.MBSSID[i].WscControl.EntryIfIdx = u8(i);
    for (u32 i = 0; i < MAX_APCLI_NUM; i++)
        pAd->ApCfg.ApCliTab[i].WscControl.EntryIfIdx = u8(WSC_ENTRY_APCLI | i);
    for_each_wsc_record(pAd, [pAd](WSC_CTRL &wsc) {
        for (const TIMER_ROW &row : kTimers)
            if (has_wsc_timer(wsc, row)) {
                VSMPInitTimer(pAd, &(wsc.*row.timer), row.trampoline, &wsc, FALSE);
                wsc.*row.running = FALSE;
            }
    });
}

// --- UUID and device information -------------------------------------------------------------------------------------
void WscGenerateUUID(VSMP_ADAPTER *pAd, u8 (&uuid)[16], char (&text)[37], u32 idx, u8 use_current_time, u8 is_apcli)
{
    // Both constants are in units of 100 ns. since_1582 is the time from 1582 to 1970.
    constexpr u64 second = 10'000'000, since_1582 = 0x01B21DD213814000;
    constexpr u32 fixed_uuid_time = 5460;
    const u8 *mac = is_apcli ? pAd->ApCfg.ApCliTab[idx].wdev.if_addr : pAd->ApCfg.MBSSID[idx].wdev.if_addr;
    const u64 time = (use_current_time ? VSMP_GetCurrentSystemTime(nullptr) : fixed_uuid_time) * second + since_1582;
    struct {
        be32 time_low;
        be16 time_mid, time_and_version;
        u8 clock[2], node[ADDR_LEN];
    } id{u32(time), u16(time >> 32), u16((time >> 48 & 0x0FFF) | 0x1000), {0x86, 0x01}};
    WIRE_SIZE(decltype(id), 16);
    os_move_mem(id.node, mac, ADDR_LEN);
    os_move_mem(uuid, &id, sizeof uuid);
    os_format(text, "%08x-%04x-%04x-%02x%02x-%02x%02x%02x%02x%02x%02x", u32(id.time_low), u16(id.time_mid),
              u16(id.time_and_version), id.clock[0], id.clock[1], mac[0], mac[1], mac[2], mac[3], mac[4], mac[5]);
    hex_dump("The UUID Hex string is:", uuid, sizeof uuid);
    LOG(LOG_CFG, LOG_TRACE, "The UUID ASCII string is:%s!\n", static_cast<const char *>(text));
}

static void generate_own_uuid(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, u32 idx)
{
    char text[37];
    WscGenerateUUID(pAd, wsc->Wsc_Uuid_E, text, idx, FALSE, is_link(*wsc));
    os_move_mem(wsc->Wsc_Uuid_Str, text, sizeof text);
}

void WscUUIDInit(VSMP_ADAPTER *pAd, u32 idx, u8 is_apcli)
{
    constexpr u8 none[16] = {};
    constexpr u16 fragment_size = 128, methods = 0x238C;
    WSC_CTRL *wsc = find_wsc_record(pAd, is_apcli, idx);
    if (!wsc)
        return;
    if (is_apcli) {
        wsc->pAd = pAd;
        wsc->EntryIfIdx = u8(WSC_ENTRY_APCLI | idx);
        wsc->WscConfigMethods = methods;
        wsc->WscFragSize = fragment_size;
        wsc->bWscFragment = wsc->bSetupLock = wsc->PinAttackCount = wsc->ExtraLen = FALSE;
        wsc->bEnableWpsV2 = TRUE;
        clear_wps_exchange(wsc);
        WscClearPeerList(pAd, &wsc->WscPeerList);
        generate_own_uuid(pAd, wsc, 0); // both client links are one device, and have the UUID of link 0
    } else {
        LOG(LOG_CFG, LOG_TRACE, "Generate UUID for apidx(%d)\n", idx);
        if (os_equal_mem(wsc->Wsc_Uuid_E, none, sizeof none)) // neither the profile nor an earlier call has set a UUID
            generate_own_uuid(pAd, wsc, idx);
        hex_dump("UUID", wsc->Wsc_Uuid_E, sizeof wsc->Wsc_Uuid_E);
    }
    WscInit(pAd, is_apcli, idx);
}

static void copy_text(std::span<char> field, const char *text)
{
    os_zero_mem(field.data(), u32(field.size()));
    os_format(field, "%s", text);
}

static void set_default_device_info(WSC_CTRL *wsc, u32 apidx)
{
    WSC_DEV_INFO &self = wsc->RegData.SelfInfo;
    char name[sizeof self.DeviceName];
    os_format(name, "%s_%d", "VesnorAPS", apidx);
    const struct {
        u8 by_user;
        std::span<char> field;
        const char *text;
    } texts[] = {
        {WSC_USER_DEVICE_NAME, self.DeviceName, name},
        {WSC_USER_MANUFACTURER, self.Manufacturer, "Vesnor Technology, Corp."},
        {WSC_USER_MODEL_NAME, self.ModelName, "Vesnor Wireless Access Point"},
        {WSC_USER_MODEL_NUMBER, self.ModelNumber, "VS5460"},
        {WSC_USER_SERIAL_NUMBER, self.SerialNumber, "12345678"},
    };
    for (const auto &row : texts)
        if (!(wsc->UserSetDeviceInfo & row.by_user))
            copy_text(row.field, row.text);
}

void WscInitRegistrarPair(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, u32 apidx)
{
    constexpr u8 modes_5g = 0x31, modes_2g = 0x0E, band_5g = 2, band_2g = 1;
    constexpr u8 station[] = {0x00, 0x01, 0x00, 0x50, 0xF2, 0x04, 0x00, 0x01};
    constexpr u8 access_point[] = {0x00, 0x06, 0x00, 0x50, 0xF2, 0x04, 0x00, 0x01};
    LOG(LOG_CFG, LOG_TRACE, "-----> WscInitRegistrarPair\n");
    if (apidx >= MAX_MBSSID_NUM) {
        LOG(LOG_CFG, LOG_ERROR, "%s: apidx >= HW_BEACON_MAX_NUM!\n", __func__);
        apidx = 0;
    }
    const MBSS_ENTRY &bss = pAd->ApCfg.MBSSID[apidx];
    const WDEV &own = is_link(*wsc) ? pAd->ApCfg.ApCliTab[wsc_interface_index(*wsc)].wdev : bss.wdev;
    WSC_DEV_INFO &self = wsc->RegData.SelfInfo;
    const auto put = [](u8(&field)[2], u16 value) { os_move_mem(field, be16(value).byte, sizeof field); };

    os_move_mem(self.Uuid, wsc->Wsc_Uuid_E, sizeof self.Uuid);
    os_move_mem(self.MacAddr, own.if_addr, ADDR_LEN);
    set_default_device_info(wsc, apidx);
    put(self.AuthTypeFlags, wsc->bEnableWpsV2 ? 0x0021 : 0x003F);
    put(self.EncrTypeFlags, wsc->bEnableWpsV2 ? 0x0009 : 0x000F);
    put(self.AssocState, 0);
    put(self.ConfigMethods, wsc->WscConfigMethods);
    put(self.DevPwdId, wsc->WscMode == WSC_PIN_MODE ? WSC_DPID_PIN : WSC_DPID_PBC);
    self.ConnTypeFlags = 1;
    self.ConfigError = 0;
    os_move_mem(self.OsVersion, be32(0x80000000).byte, sizeof self.OsVersion);
    self.RfBand = u8((own.PhyMode & modes_5g ? band_5g : 0) | (own.PhyMode & modes_2g ? band_2g : 0));
    self.ScState = wsc->WscConfStatus;
    os_zero_mem(self.Ssid, sizeof self.Ssid);
    os_move_mem(self.Ssid, bss.Ssid, std::min<u32>(bss.SsidLen, sizeof self.Ssid));
    os_move_mem(self.PriDeviceType, is_link(*wsc) ? station : access_point, sizeof self.PriDeviceType);
    LOG(LOG_CFG, LOG_TRACE, "<----- WscInitRegistrarPair\n");
}

// --- start and stop --------------------------------------------------------------------------------------------------
void WscInit(VSMP_ADAPTER *pAd, u8 is_apcli, u32 idx)
{
    WSC_CTRL *wsc = find_wsc_record(pAd, is_apcli, idx);
    if (!wsc)
        return;
    if (!wsc->WscEnrolleePinCode)
        generate_own_pin(pAd, wsc);
    if (!wsc->WscMode)
        wsc->WscMode = WSC_PIN_MODE;
    if (!wsc->WscConfStatus)
        wsc->WscConfStatus = WSC_CONF_STATUS_CONFIGURED;
    wsc->RegData.SelfInfo.Version = 0x10;
    wsc->RegData.SelfInfo.Version2 = 0x20;
    wsc->RegData.ReComputePke = TRUE;
    if (!wsc->bWscTrigger)
        wsc->WscStatus = WSC_STATUS_IDLE;
    wsc->WscTxBufLen = 0;
    if (wsc->WscConfMode) {
        WscInitRegistrarPair(pAd, wsc, idx);
        WscUpdateBeacon(pAd, wsc); // also announces a WPS window that was open before the BSS restarted
    } else if (!is_apcli) {
        wsc->WscIEBeacon.ValueLen = wsc->WscIEProbeResp.ValueLen = 0;
    }
}

void WscApplyPendingSettings(VSMP_ADAPTER *pAd, WSC_CTRL *wsc)
{
    if (!wsc->WscUpdatePortCfgTimerRunning)
        return;
    stop_timer(wsc->WscUpdatePortCfgTimer, &wsc->WscUpdatePortCfgTimerRunning);
    WscUpdatePortCfgTimeout(pAd, wsc);
}

void WscStop(VSMP_ADAPTER *pAd, u8, WSC_CTRL *wsc)
{
    end_external_registrar_exchange(wsc);
    stop_timer(wsc->WscScanTimer, &wsc->WscScanTimerRunning);
    stop_timer(wsc->WscPBCTimer, &wsc->WscPBCTimerRunning);
    WscApplyPendingSettings(pAd, wsc);
    close_wps_window_keep_beacon(wsc);
    abort_wps_exchange(pAd, wsc);
    allow_link_reconnect(pAd, wsc);
    wsc->bUPnPMsgTimerPending = wsc->EapolTimerPending = FALSE;
    wsc->M2DAckBalance = 0;
    wsc->RegistrarID = 0;
    const u32 status = wsc->WscStatus;
    if (status != WSC_STATUS_FAIL && status != WSC_STATUS_CONFIGURED && status != WSC_STATUS_PBC_TOO_MANY_AP)
        wsc->WscStatus = WSC_STATUS_NONE;
    wsc->EapId = 1;
    wsc->WscState = WSC_STATE_OFF;
}

// --- the WPS task ----------------------------------------------------------------------------------------------------
void WscWakeTask(VSMP_ADAPTER *pAd) { VsmpOsTaskWakeUp(&pAd->wscTask); }

static void write_queued_settings_to_profile(VSMP_ADAPTER *pAd)
{
    // Each call writes the settings of one interface. More settings may change meanwhile.
    while (pAd->WriteWscCfgToDatFile)
        WscWriteConfToDatFile(pAd);
}

// Indices of pWscElem. A new message replaces the message in WAITING. The task handles a copy in IN_WORK.
enum : u32 { WAITING, IN_WORK, WSC_ELEMS };

static bool take_pending_wsc_message(VSMP_ADAPTER *pAd)
{
    BhLock guard{pAd->Mlme.Queue.Lock};
    MLME_QUEUE_ELEM *messages = pAd->pWscElem;
    if (!messages || !messages[WAITING].MsgLen)
        return false;
    messages[IN_WORK] = messages[WAITING];
    os_zero_mem(messages[WAITING].Msg, sizeof messages->Msg);
    messages[WAITING].MsgLen = 0;
    return true;
}

static void run_wsc_task_once(VSMP_ADAPTER *pAd)
{
    if (take_pending_wsc_message(pAd))
        WpsSmProcess(pAd, &pAd->pWscElem[IN_WORK]);
    write_queued_settings_to_profile(pAd);
}

static int VsmpWscTask(void *task)
{
    run_task_then_set_halt_flag(task, run_wsc_task_once);
    return 0;
}

Status WscThreadInit(VSMP_ADAPTER *pAd)
{
    LOG(LOG_CFG, LOG_TRACE, "-->WscThreadInit()\n");
    pAd->WriteWscCfgToDatFile = 0;
    const Status status = start_task(pAd, &pAd->wscTask, "VsmpWscTask", VsmpWscTask);
    if (status == STATUS_OK) {
        using MESSAGES = std::array<MLME_QUEUE_ELEM, WSC_ELEMS>;
        MESSAGES *messages = os_alloc_zeroed<MESSAGES>(pAd);
        if (!messages)
            LOG(LOG_CFG, LOG_ERROR, "Wsc HmacData memory alloc failed!\n");
        BhLock guard{pAd->Mlme.Queue.Lock};
        pAd->pWscElem = messages ? messages->data() : nullptr;
    }
    LOG(LOG_CFG, LOG_TRACE, "<--WscThreadInit(), status=%d!\n", status);
    return status;
}

void WscThreadExit(VSMP_ADAPTER *pAd)
{
    if (!stop_task(&pAd->wscTask))
        LOG(LOG_CFG, LOG_ERROR, "kill wsc task failed!\n");
    MLME_QUEUE_ELEM *messages;
    {
        BhLock guard{pAd->Mlme.Queue.Lock};
        messages = pAd->pWscElem;
        pAd->pWscElem = nullptr;
    }
    os_free_mem(messages);
    for_each_wsc_record(pAd, [pAd](WSC_CTRL &wsc) {
        WscStop(pAd, is_link(wsc), &wsc);
        write_queued_settings_to_profile(pAd);
        for (const TIMER_ROW &row : kTimers)
            if (has_wsc_timer(wsc, row))
                VSMPReleaseTimer(&(wsc.*row.timer), nullptr);
        WscClearPeerList(pAd, &wsc.WscPeerList);
    });
    pAd->WscHdrPshBtnCnt = 0;
}
