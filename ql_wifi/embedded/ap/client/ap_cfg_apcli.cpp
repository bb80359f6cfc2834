// Private commands for client links, and the ioctl codes by which entry/ opens, closes and connects links.
#include "ql_wifi/embedded/ap/channel/ap_scan.h"
#include "ql_wifi/embedded/ap/client/ap_apcli_inf.h"
#include "ql_wifi/embedded/ap/client/ap_apcli_machines.h"
#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/ap/client/apcli_auto_connect.h"
#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/ap/commands/ap_ioctl.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/channels/scan.h"
#include "ql_wifi/embedded/common/channels/set_channel.h"
#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/embedded/common/commands/request_target.h"
#include "ql_wifi/embedded/common/interfaces/wdev.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys.h"
#include "ql_wifi/embedded/common/wps/wsc_timers.h"
#include "ql_wifi/embedded/security/sec_cmm.h"
#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/private_commands.h"

#include <algorithm>
#include <cstring>

// --- which access point to join -------------------------------------------------------------------------------------
static void set_link_enabled(VSMP_ADAPTER *pAd, APCLI_ENTRY &link, bool enable)
{
    link.Enable = enable;
    link.ScanAgain = FALSE;
    ApCliIfDown(pAd);
    LOG(LOG_CLIENT, LOG_TRACE, "I/F(apcli%d) Set_ApCli_Enable_Proc::(enable = %d)\n", link.ifIndex, link.Enable);
}

// True: the user has changed the authentication mode or cipher since the link joined. The link must then join again:
// otherwise it could stay unencrypted after the user has configured a key. False if the user has set the same values
// again, as scripts often do: the link then stays connected.
static bool has_security_changed_since_join(VSMP_ADAPTER *pAd, const APCLI_ENTRY &link)
{
    const MAC_TABLE_ENTRY *root = root_ap_of(pAd, link);
    const SEC_CONFIG &own = link.wdev.SecConfig;
    return root && !link.MlmeAux.ForWps &&
           (!(root->SecConfig.AuthMode & auth_mode_for_next_start(own)) ||
            !(root->SecConfig.PairwiseCipher & cipher_for_next_start(own)));
}

static bool Set_ApCli_Enable_Proc(VSMP_ADAPTER *pAd, char *text)
{
    APCLI_ENTRY &link = *link_of_request(pAd);
    const bool enable = os_str_tol(text, nullptr, 16) != 0;
    if (!enable)
        link.ApCliAutoConnectRunning = FALSE; // the end of automatic connect would enable the link again
    set_link_enabled(pAd, link, enable);
    if (!enable)
        restore_bss_widths(pAd, link);
    else if (has_security_changed_since_join(pAd, link))
        const ScopedLinkDisconnect hold(pAd, link);
    return true;
}

static bool Set_ApCli_Ssid_Proc(VSMP_ADAPTER *pAd, char *text)
{
    APCLI_ENTRY &link = *link_of_request(pAd);
    const std::size_t len = std::strlen(text);
    if (len > SSID_LEN_MAX)
        return false;
    const ScopedLinkDisconnect hold(pAd, link);
    WSC_CTRL &wsc = link.WscControl; // WPS may still be trying the credentials that it has received
    stop_timer(wsc.WscProfileRetryTimer, &wsc.WscProfileRetryTimerRunning);
    link.PeerExist = FALSE;
    os_zero_mem(link.WantedSsid, sizeof link.WantedSsid);
    os_move_mem(link.WantedSsid, text, u32(len));
    link.WantedSsidLen = u8(len);
    LOG(LOG_CLIENT, LOG_TRACE, "I/F(apcli%d) Set_ApCli_Ssid_Proc::(Len=%d,Ssid=%s)\n", link.ifIndex, link.WantedSsidLen,
        text);
    return true;
}

// A text that is not 17 characters long clears the BSSID: the link then joins any access point with the wanted SSID.
static bool Set_ApCli_Bssid_Proc(VSMP_ADAPTER *pAd, char *text)
{
    constexpr u32 text_len = 17; // length of a MAC address as text
    APCLI_ENTRY &link = *link_of_request(pAd);
    u8 b[ADDR_LEN] = {};
    if (std::strlen(text) == text_len) {
        const char *rest = parse_colon_bytes(text, b);
        if (!rest || *rest)
            return false;
    }
    const ScopedLinkDisconnect hold(pAd, link);
    os_move_mem(link.WantedBssid, b, ADDR_LEN);
    LOG(LOG_CLIENT, LOG_TRACE, "Set_ApCli_Bssid_Proc (%2X:%2X:%2X:%2X:%2X:%2X)\n", b[0], b[1], b[2], b[3], b[4], b[5]);
    return true;
}

// --- rates, channel and mode ----------------------------------------------------------------------------------------
static bool Set_ApCli_TxMode_Proc(VSMP_ADAPTER *pAd, char *text)
{
    APCLI_ENTRY &link = *link_of_request(pAd);
    link.DesiredTxSetting.FixedTxMode = VS_CfgSetFixedTxPhyMode(text) & 7;
    LOG(LOG_CLIENT, LOG_TRACE, "I/F(apcli%d) Set_ApCli_TxMode_Proc = %d\n", link.ifIndex,
        u32(link.DesiredTxSetting.FixedTxMode));
    return true;
}

static bool Set_ApCli_TxMcs_Proc(VSMP_ADAPTER *pAd, char *text)
{
    APCLI_ENTRY &link = *link_of_request(pAd);
    const u8 mcs = VS_CfgSetTxMCSProc(text, &link.wdev.bAutoTxRateSwitch);
    link.DesiredTxSetting.MCS = mcs & 0x7F;
    if (mcs == MCS_AUTO)
        LOG(LOG_CLIENT, LOG_TRACE, "I/F(apcli%d) Set_ApCli_TxMcs_Proc = AUTO\n", link.ifIndex);
    else
        LOG(LOG_CLIENT, LOG_TRACE, "I/F(apcli%d) Set_ApCli_TxMcs_Proc = %d\n", link.ifIndex, mcs);
    return true;
}

// Switches the channel of the whole band: its BSSs switch, too.
static bool Set_ApCli_Channel_Proc(VSMP_ADAPTER *pAd, char *text)
{
    APCLI_ENTRY &link = *link_of_request(pAd);
    const s32 channel = parse_number(text);
    const u8 rf = is_5g_channel(u8(channel)) ? RF_CAP_5G : RF_CAP_2G;
    if (channel < 1 || channel > 0xFF || !IsChannelInList(pAd, u8(channel)) || !(wmode_2_rfic(link.wdev.PhyMode) & rf))
        return false;
    const ScopedLinkDisconnect hold(pAd, link);
    if (!vsmp_set_channel(pAd, &link.wdev, u8(channel)))
        return false;
    LOG(LOG_CLIENT, LOG_TRACE, "I/F(apcli%d) Set_ApCli_Channel_Proc = %d\n", link.ifIndex, channel);
    return true;
}

// Returns the BSS from which the link copies mode, channel and width: the first BSS with this mode or, on a card with
// one radio, the first BSS. Null: no BSS has the mode.
static const MBSS_ENTRY *find_bss_for_link_mode(VSMP_ADAPTER *pAd, u8 mode)
{
    for (const MBSS_ENTRY &bss : bss_list(pAd))
        if (!pAd->CommonCfg.dbdc_mode || bss.wdev.PhyMode == mode)
            return &bss;
    return nullptr;
}

static bool Set_ApCli_WirelessMode_Proc(VSMP_ADAPTER *pAd, char *text)
{
    APCLI_ENTRY &link = *link_of_request(pAd);
    WDEV *wdev = &link.wdev;
    u8 mode = cfgmode_2_wmode(u8(parse_number(text)));
    if (mode) // 0: unknown number, which wmode_valid_and_correct() would replace by all modes
        wmode_valid_and_correct(pAd, &mode);
    const MBSS_ENTRY *model = find_bss_for_link_mode(pAd, mode);
    if (!VsmpOSNetDevIsUp(wdev->if_dev) || (!model && !HcIsRfRun(pAd, wmode_2_rfic(mode))))
        return false;
    const ScopedLinkDisconnect hold(pAd, link);
    WifiSysClose(pAd, wdev); // releases the old radio
    wdev->PhyMode = pAd->CommonCfg.dbdc_mode ? mode : model->wdev.PhyMode;
    wdev->channel = HcGetChannelByRf(pAd, wmode_2_rfic(wdev->PhyMode));
    if (model)
        update_att_from_wdev(wdev, const_cast<WDEV *>(&model->wdev));
    start_link_interface(pAd, link);
    // The queue may be stopped, because the link's previous radio was off.
    if (!HcIsRadioOff(pAd, wdev) && !ate_running(pAd))
        queue_wake(wdev->if_dev);
    LOG(LOG_CLIENT, LOG_TRACE, "I/F(apcli%d) Set_ApCli_WirelessMode_Proc = %d\n", link.ifIndex, wdev->PhyMode);
    LOG(LOG_CLIENT, LOG_OFF, "SupRate[0]=%x\n", wdev->SupRate[0]);
    return check_wdev_accepted_by_fw(pAd, wdev) == STATUS_OK;
}

// --- automatic connect ----------------------------------------------------------------------------------------------
static bool stop_auto_connect(VSMP_ADAPTER *pAd, APCLI_ENTRY &link)
{
    link.AutoConnectFlag = link.ApCliAutoConnectRunning = link.ScanPending = link.ScanAgain = FALSE;
    link.AutoConnectMode = 0;
    if (PARTIAL_SCAN &partial = pAd->ScanCtrl.PartialScan; partial.pwdev == &link.wdev)
        partial.bScanning = FALSE;
    return true;
}

static bool Set_ApCli_AutoConnect_Proc(VSMP_ADAPTER *pAd, char *text)
{
    enum : s32 { OFF = 0, BY_PARTIAL_SCAN = 2, WITH_RESCAN = 3 };
    APCLI_ENTRY &link = *link_of_request(pAd);
    PARTIAL_SCAN &partial = pAd->ScanCtrl.PartialScan;
    const s32 kind = parse_number(text);
    if (ScanRunning(pAd) || (kind != OFF && is_other_partial_scan_running(pAd, &link.wdev))) {
        LOG(LOG_CLIENT, LOG_ERROR, "Set_ApCli_AutoConnect_Proc() is still running\n");
        return false;
    }
    if (kind == OFF)
        return stop_auto_connect(pAd, link);

    const u8 enable = link.Enable; // restored below if no scan begins. A scan enables the link at its end
    set_link_enabled(pAd, link, false);
    link.AutoConnectFlag = link.ApCliAutoConnectRunning = TRUE;
    link.CandidateTab.Nr = link.BwAdjustCnt = 0;
    link.AutoConnectMode = kind == WITH_RESCAN;
    LOG(LOG_CLIENT, LOG_TRACE, "I/F(apcli%d) Set_ApCli_AutoConnect_Proc::(Len=%d,Ssid=%s)\n", link.ifIndex,
        link.WantedSsidLen, SSID_TEXT(link.WantedSsid, link.WantedSsidLen).text);
    partial.bScanning = kind == BY_PARTIAL_SCAN;
    if (kind == BY_PARTIAL_SCAN)
        partial.pwdev = &link.wdev;
    // A link can't scan while it is closed or its radio is off. Its partial scan would never end, and the driver would
    // refuse the scans of all other interfaces.
    const bool begins = kind == BY_PARTIAL_SCAN ? !IsHcRadioCurStatOffByWdev(&link.wdev)
                                                : ApSiteSurvey_by_wdev(pAd, nullptr, SCAN_ACTIVE, FALSE, &link.wdev);
    link.ScanPending = begins;
    if (begins)
        return true;
    stop_auto_connect(pAd, link);
    link.Enable = enable;
    return false;
}

// --- the client link of each BSS (CliLinkMap) -----------------------------------------------------------------------
static bool Set_Cli_Link_Map_Proc(VSMP_ADAPTER *pAd, char *text)
{
    const s32 bss = parse_number(text);
    const u32 link = pAd->OS_Handle->ioctl_if;
    if (!pAd->ApCfg.RepeaterEnable)
        LOG(LOG_CLIENT, LOG_ERROR, "Rept has not been enabled yet.\n");
    else if (link >= MAX_APCLI_NUM)
        LOG(LOG_CLIENT, LOG_ERROR, "wrong cli link idx:%d to set link map.\n", link);
    else if (bss < 0 || bss >= s32(MAX_MBSSID_NUM))
        LOG(LOG_CLIENT, LOG_ERROR, "wrong mbss idx:%d to set link map.\n", bss);
    else {
        UpdateMbssCliLinkMap(pAd, u8(bss), &pAd->ApCfg.ApCliTab[link].wdev, &pAd->ApCfg.MBSSID[bss].wdev);
        return true;
    }
    return false;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"ApCliEnable", Set_ApCli_Enable_Proc, CMD_FOR_LINK},
    {"ApCliSsid", Set_ApCli_Ssid_Proc, CMD_FOR_LINK},
    {"ApCliBssid", Set_ApCli_Bssid_Proc, CMD_FOR_LINK},
    {"ApCliTxMode", Set_ApCli_TxMode_Proc, CMD_FOR_LINK},
    {"ApCliTxMcs", Set_ApCli_TxMcs_Proc, CMD_FOR_LINK},
    {"ApCliChannel", Set_ApCli_Channel_Proc, CMD_FOR_LINK},
    {"ApCliWirelessMode", Set_ApCli_WirelessMode_Proc, CMD_FOR_LINK},
    {"ApCliAutoConnect", Set_ApCli_AutoConnect_Proc, CMD_FOR_LINK},
    {"CliLinkMAP", Set_Cli_Link_Map_Proc, CMD_FOR_LINK},
};

// --- ioctl codes ----------------------------------------------------------------------------------------------------
static int connect_links(VSMP_ADAPTER *pAd, const IOCTL_CALL &)
{
    ApCliIfUp(pAd);
    return 0;
}
static int request_link_disconnect(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    request_link_or_client_disconnect(pAd, u32(call.extra), APCLI_DISCONNECT_SUB_NONE);
    return 0;
}
static int create_link_devices(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    APCli_Init(pAd, static_cast<const NET_DEV_HOOK *>(call.data));
    return 0;
}
static int remove_link_devices(VSMP_ADAPTER *pAd, const IOCTL_CALL &)
{
    ApCli_Remove(pAd);
    return 0;
}
template <bool (*Action)(VSMP_ADAPTER *, NetDevice *)>
static int open_or_close_link_device(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    return Action(pAd, static_cast<NetDevice *>(call.data)) ? 0 : 1;
}

static constexpr IOCTL_CODE_ROW kCodes[] = {
    {CMD_VSPRIV_IOCTL_APC_UP, connect_links},
    {CMD_VSPRIV_IOCTL_APC_DISCONNECT, request_link_disconnect},
    {CMD_VSPRIV_IOCTL_APC_INIT, create_link_devices},
    {CMD_VSPRIV_IOCTL_APC_OPEN, open_or_close_link_device<ApCli_Open>},
    {CMD_VSPRIV_IOCTL_APC_CLOSE, open_or_close_link_device<ApCli_Close>},
    {CMD_VSPRIV_IOCTL_APC_REMOVE, remove_link_devices},
};
const COMMAND_FILE ap_cfg_apcli_cmds{.set = kSet, .codes = kCodes};
