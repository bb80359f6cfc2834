// Private commands that switch WPS and its version 2 on and off ("WscConfMode", "WscV2Support"), and that open and
// close a WPS window ("WscGetConf", "WscStop"). "WscPin" shows the PIN of an interface.
#include "ql_wifi/embedded/ap/ap.h"
#include "ql_wifi/embedded/ap/client/ap_apcli_inf.h"
#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/commands/request_target.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/common/wps/wsc_cmds.h"
#include "ql_wifi/embedded/common/wps/wsc_daemon.h"
#include "ql_wifi/embedded/common/wps/wsc_pbc.h"
#include "ql_wifi/embedded/common/wps/wsc_peers.h"
#include "ql_wifi/embedded/common/wps/wsc_timers.h"
#include "ql_wifi/embedded/common/wps/wsc_types.h"
#include "ql_wifi/embedded/security/random_byte.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/mac_address.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"

// --- WPS on and off --------------------------------------------------------------------------------------------------
// Stops WPS on a client link. If the WPS window was open or the exchange had not ended yet, the link disconnects, and
// then joins its configured network.
static void stop_wps_and_reconnect_link(VSMP_ADAPTER *pAd, WSC_CTRL *wsc)
{
    const bool ran = is_wps_window_open(*wsc) || wsc->WscState == WSC_STATE_WAIT_EAPFAIL;
    stop_timer(wsc->WscProfileRetryTimer, &wsc->WscProfileRetryTimerRunning);
    WscStop(pAd, TRUE, wsc);
    wsc->WscConfMode = 0;
    if (ran)
        WscApCliLinkDownById(pAd, wsc_interface_index(*wsc));
}

static void disable_wps(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, MBSS_ENTRY *bss)
{
    wsc->WscConfMode = 0;
    wsc->WscStatus = WSC_STATUS_NONE;
    LOG(bss ? LOG_CFG : LOG_CLIENT, LOG_TRACE,
        bss ? "IF(vn%d) Set_WscConfMode_Proc:: WPS is disabled.\n"
            : "IF(apcli%d) Set_WscConfMode_Proc:: WPS is disabled.\n",
        pAd->OS_Handle->ioctl_if);
    if (!bss)
        return;
    wsc->WscIEBeacon.ValueLen = wsc->WscIEProbeResp.ValueLen = 0;
    UpdateBeaconHandler(pAd, &bss->wdev, BCN_REASON_IE_CHANGE);
}

static bool Set_AP_WscConfMode_Proc(VSMP_ADAPTER *pAd, char *value)
{
    constexpr u32 all_roles = WSC_ENROLLEE | WSC_PROXY | WSC_REGISTRAR;
    WSC_CTRL *wsc = wsc_of_request(pAd);
    MBSS_ENTRY *bss = bss_of_request(pAd);
    if (!wsc)
        return false;
    log_command_interface(pAd, "Set_WscConfMode_Proc");
    const u32 mode = u32(parse_number(value)), roles = mode & all_roles;
    if (roles && !bss && mode != WSC_ENROLLEE) {
        LOG(LOG_CLIENT, LOG_TRACE,
            "IF(apcli%d) Set_WscConfMode_Proc:: Ap Client only supports Enrollee mode.(ConfModeIdx=%d)\n",
            pAd->OS_Handle->ioctl_if, mode);
        return false;
    }
    if (bss)
        WscStop(pAd, FALSE, wsc);
    else
        stop_wps_and_reconnect_link(pAd, wsc);
    if (roles) {
        wsc->WscConfMode = roles;
        WscInit(pAd, !bss, pAd->OS_Handle->ioctl_if);
        wsc->WscStatus = WSC_STATUS_IDLE;
    } else {
        disable_wps(pAd, wsc, bss);
    }
    log_wps_setting(pAd, "WscConfMode", "WscConfMode(0~7)", roles);
    return true;
}

static bool Set_WscV2Support_Proc(VSMP_ADAPTER *pAd, char *value)
{
    MBSS_ENTRY *bss = bss_of_request(pAd);
    if (!bss)
        return false;
    WSC_CTRL &wsc = bss->WscControl;
    const u32 apidx = bss->wdev.func_idx;
    wsc.bEnableWpsV2 = u8(parse_number(value)) != 0;
    if (wsc.bEnableWpsV2) {
        update_wps_availability(pAd, bss);
        UpdateBeaconHandler(pAd, &bss->wdev, BCN_REASON_IE_CHANGE);
    } else {
        WscOnOff(pAd, apidx, FALSE); // allows WPS again: version 1 also works with a hidden SSID, WEP or TKIP
        WscInit(pAd, FALSE, apidx);
    }
    LOG(LOG_CFG, LOG_TRACE, "Set_WscV2Support_Proc::(bEnableWpsV2=%d)\n", wsc.bEnableWpsV2);
    return true;
}

// --- WPS window ------------------------------------------------------------------------------------------------------
static bool Set_WscStop_Proc(VSMP_ADAPTER *pAd, char *)
{
    WSC_CTRL *wsc = wsc_of_request(pAd);
    const bool of_link = link_of_request(pAd);
    if (!wsc)
        return false;
    log_command_interface(pAd, "Set_WscStop_Proc");
    if (of_link) {
        stop_wps_and_reconnect_link(pAd, wsc);
    } else {
        WscStop(pAd, FALSE, wsc);
        WscUpdateBeacon(pAd, wsc);
    }
    LOG(LOG_CFG, LOG_TRACE, "<===== Set_WscStop_Proc");
    return true;
}

static void open_wps_window(WSC_CTRL *wsc)
{
    arm_timer(wsc->Wsc2MinsTimer, &wsc->Wsc2MinsTimerRunning, WPS_WINDOW_MS);
    wsc->WscStatus = WSC_STATUS_TRIGGERED;
    wsc->bWscTrigger = TRUE;
    wsc->bConfWithoutTrigger = FALSE;
}

static void open_wps_window_on_bss(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, u32 apidx)
{
    open_wps_window(wsc);
    WscUpdateBeacon(pAd, wsc);
    if (wsc->WscMode == WSC_PIN_MODE)
        WscSendUPnPConfReqMsg(pAd, apidx);
    else
        WscClearPeerList(pAd, &wsc->WscPeerList);
}

// Copies the UUID of another client link whose push-button window is open. With different UUIDs, an access point would
// see two devices whose push button was pressed, and would refuse both.
static void copy_uuid_of_pbc_links(WSC_CTRL *wsc)
{
    for_each_card([wsc](const VSMP_ADAPTER *card) {
        for (const APCLI_ENTRY &link : card->ApCfg.ApCliTab)
            if (is_pbc_window_open(link.WscControl))
                os_move_mem(wsc->Wsc_Uuid_E, link.WscControl.Wsc_Uuid_E, sizeof wsc->Wsc_Uuid_E);
    });
}

// Disconnects the link from its network, and opens its WPS window. With a push button, the link joins no network until
// the scan has found an access point or the WPS window closes.
static void disconnect_link_and_begin_wps(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, APCLI_ENTRY *link)
{
    link->Holds++;
    ApCliIfDown(pAd);
    if (wsc->WscMode == WSC_PIN_MODE) {
        if (!is_zero_addr(wsc->WscBssid)) { // SSID and BSSID are from an earlier push-button scan
            os_zero_mem(&wsc->WscSsid, sizeof wsc->WscSsid);
            os_zero_mem(wsc->WscBssid, sizeof wsc->WscBssid);
        }
        link->Holds--;
        os_move_mem(wsc->RegData.SelfInfo.MacAddr, link->wdev.if_addr, ADDR_LEN);
        open_wps_window(wsc);
        return;
    }
    wsc->HasLinkHold = TRUE;
    os_zero_mem(&wsc->WscSsid, sizeof wsc->WscSsid);
    os_zero_mem(wsc->WscBssid, sizeof wsc->WscBssid);
    wsc->WscProfile.ProfileCnt = 0;
    wsc->bConfWithoutTrigger = FALSE;
    copy_uuid_of_pbc_links(wsc);
    WscPushPBCAction(pAd, wsc);
}

static bool Set_AP_WscGetConf_Proc(VSMP_ADAPTER *pAd, char *value)
{
    WSC_CTRL *wsc = wsc_of_request(pAd);
    APCLI_ENTRY *link = link_of_request(pAd);
    const u32 idx = pAd->OS_Handle->ioctl_if;
    if (!wsc)
        return false;
    if (link && !link->wdev.if_dev) {
        LOG(LOG_CLIENT, LOG_TRACE, "IF(apcli%d) Set_AP_WscGetConf_Proc:: ApCli is disabled.\n", idx);
        return false;
    }
    log_command_interface(pAd, "Set_AP_WscGetConf_Proc");
    if (!wsc->WscConfMode || !is_wps_allowed(*wsc)) {
        wsc->bWscTrigger = FALSE;
        LOG(LOG_CFG, LOG_TRACE, "Set_WscGetConf_Proc: WPS is disabled.\n");
        return false;
    }
    WscStop(pAd, link != nullptr, wsc);
    wsc->RegData.ReComputePke = TRUE;
    WscInitRegistrarPair(pAd, wsc, idx);
    for (u8 &byte : wsc->RegData.DhRandom)
        byte = RandomByte(pAd);
    if (link)
        disconnect_link_and_begin_wps(pAd, wsc, link);
    else
        open_wps_window_on_bss(pAd, wsc, idx);
    const u8 *a = wdev_of_request(pAd)->if_addr;
    LOG(LOG_CFG, LOG_TRACE, "IF(%pMU) Set_WscGetConf_Proc trigger WSC state machine, wscGetConfMode=%d\n", a,
        parse_number(value));
    return true;
}

// --- command "WscPin" ------------------------------------------------------------------------------------------------
template <class... Args>
static void print_wps_line(const char *line, const Args &...args)
{
    log_args<log_line>(LOG_ANY, LOG_OFF, line, args...);
}

static void show_credential(const WSC_CREDENTIAL &network, u32 place)
{
    char ssid[SSID_LEN_MAX + 1] = {};
    os_move_mem(ssid, network.Ssid, network.SsidLength < SSID_LEN_MAX ? network.SsidLength : SSID_LEN_MAX);
    print_wps_line("Profile[%d]:\n", place);
    print_wps_line("SSID                            = %s\n", static_cast<const char *>(ssid));
    print_wps_line("AuthType                        = %s\n", WscGetAuthTypeStr(network.AuthType));
    print_wps_line("EncrypType                      = %s\n", WscGetEncryTypeStr(network.EncrType));
    print_wps_line("KeyIndex                        = %d\n", network.KeyIndex);
    if (network.KeyLength)
        print_wps_line("Key                             = present (%d characters)\n", network.KeyLength);
}

static bool WscApShowPin(VSMP_ADAPTER *pAd, char *)
{
    const WSC_CTRL *wsc = wsc_of_request(pAd);
    const u32 idx = pAd->OS_Handle->ioctl_if;
    if (!wsc)
        return false;
    const bool is_short = wsc->WscEnrolleePinCodeLen == 4, of_link = link_of_request(pAd);
    print_wps_line(of_link ? "IF(apcli%d) WPS Information:\n" : "IF(vn%d) WPS Information:\n", idx);
    if (of_link)
        print_wps_line(is_short ? "Enrollee PinCode(ApCli%d)        %04u\n" : "Enrollee PinCode(ApCli%d)        %08u\n",
                       idx, wsc->WscEnrolleePinCode);
    else
        print_wps_line(is_short ? "Enrollee PinCode(vn%d)           %04u\n" : "Enrollee PinCode(vn%d)           %08u\n",
                       idx, wsc->WscEnrolleePinCode);
    if (of_link) {
        const WSC_PROFILE &profile = wsc->WscProfile;
        print_wps_line("Ap Client WPS Profile Count     = %d\n", profile.ProfileCnt);
        for (u32 i = 0; i < profile.ProfileCnt && i < std::size(profile.Profile); i++)
            show_credential(profile.Profile[i], i);
    }
    print_wps_line("\n");
    return true;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"WscConfMode", Set_AP_WscConfMode_Proc},
    {"WscV2Support", Set_WscV2Support_Proc, CMD_FOR_BSS},
    {"WscStop", Set_WscStop_Proc},
    {"WscGetConf", Set_AP_WscGetConf_Proc},
};
static constexpr PRIV_CMD_ENTRY kShow[] = {
    {"WscPin", WscApShowPin, CMD_FOR_ANY, CMD_NEEDS_ADMIN}, // the PIN also gives access to the passphrase
};
const COMMAND_FILE wsc_run_cmds{.set = kSet, .show = kShow};
