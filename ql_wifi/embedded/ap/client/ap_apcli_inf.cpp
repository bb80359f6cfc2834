#include "ql_wifi/embedded/ap/client/ap_apcli_inf.h"

#include "ql_wifi/embedded/ap/ap.h"
#include "ql_wifi/embedded/ap/ap_restart.h"
#include "ql_wifi/embedded/ap/channel/ap_zero_wait.h"
#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/ap/client/apcli_auto_connect.h"
#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/ap/radar/ap_channel_switch.h"
#include "ql_wifi/embedded/common/address_translation/cmm_mat.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/interfaces/dev_names.h"
#include "ql_wifi/embedded/common/interfaces/net_device.h"
#include "ql_wifi/embedded/common/interfaces/peer_removal.h"
#include "ql_wifi/embedded/common/interfaces/wdev.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys.h"
#include "ql_wifi/embedded/common/modes/phy_mode.h"
#include "ql_wifi/embedded/common/power/radio_power.h"
#include "ql_wifi/embedded/common/profile/multi_profile.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/security/sec_cmm.h"
#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/os/linux/time.h"

static constexpr u32 LINK_DOWN_WAIT_MS = 300;

// --- creating network devices ---------------------------------------------------------------------------------------
static NetDevice *create_link_net_device(VSMP_ADAPTER *pAd, u8 idx)
{
    const char *prefix = get_dev_name_prefix(pAd, IOCTL_IF_TYPE_APCLI);
    if (!prefix) {
        LOG(LOG_CLIENT, LOG_ERROR, "%s(): apcli interface name is null,apcli idx=%d!\n", "APCli_Init", idx);
        return nullptr;
    }
    char name[32];
    os_format(name, "%s", prefix);
    multi_profile_apcli_devname_req(pAd, name, idx);
    const int first_num = pAd->CommonCfg.dbdc_mode ? 0 : idx;
    NetDevice *net_dev = VsmpOSNetDevCreate(0, nullptr, IOCTL_IF_TYPE_APCLI, first_num, sizeof(NET_DEV_PRIV), name);
    if (!net_dev)
        LOG(LOG_CLIENT, LOG_ERROR, "%s(): Create net_device for %s(%d) fail!\n", "APCli_Init", name, idx);
    return net_dev;
}

// Copies channel, width, streams, STBC and LDPC settings from the BSSs on the link's band. On a card with one radio,
// copies them from the first BSS.
static void copy_phy_settings_from_bss(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    const AP_CFG &ap = pAd->ApCfg;
    const u32 bss_num = pAd->CommonCfg.dbdc_mode ? ap.BssidNum : 1;
    for (u32 i = 0; i < bss_num && i < MAX_MBSSID_NUM; i++) {
        WDEV &bss = pAd->ApCfg.MBSSID[i].wdev;
        if (!pAd->CommonCfg.dbdc_mode || wmode_2_rfic(bss.PhyMode) & wmode_2_rfic(wdev->PhyMode))
            update_att_from_wdev(wdev, &bss);
    }
}

static void set_link_address(const VSMP_ADAPTER *pAd, WDEV *wdev)
{
    constexpr u8 locally_administered = 0x02, not_of_a_bss = 0x04, by_link = 0x10;
    u8 *addr = wdev->if_addr;
    os_move_mem(addr, pAd->CurrentAddress, ADDR_LEN);
    addr[0] = u8((addr[0] | locally_administered) ^ not_of_a_bss);
    addr[1] = u8((addr[1] & ~by_link) | (wdev->func_idx ? by_link : 0));
}

static bool register_link_net_device(VSMP_ADAPTER *pAd, APCLI_ENTRY &link, NetDevice *net_dev, NET_DEV_HOOK hook)
{
    WDEV *wdev = &link.wdev;
    copy_phy_settings_from_bss(pAd, wdev);
    VsmpOsSetNetDevPriv(net_dev, pAd);
    VsmpOsSetNetDevWdev(net_dev, wdev);
    set_link_address(pAd, wdev);
    os_move_mem(hook.dev_addr, wdev->if_addr, ADDR_LEN);
    hook.priv_flags = IOCTL_IF_TYPE_APCLI;
    hook.lock_held = TRUE;
    return VsmpOSNetDevAttach(pAd->OpMode, net_dev, &hook) == STATUS_OK;
}

// Called when the card opens again, since its profile and its MAC address may have changed. The link's address is
// derived from the card's address.
static void update_link_address_and_phy_settings(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    copy_phy_settings_from_bss(pAd, wdev);
    set_link_address(pAd, wdev);
    VsmpOSNetDevAddrSet(pAd, wdev->if_dev, wdev->if_addr);
}

static void create_link(VSMP_ADAPTER *pAd, u8 idx, const NET_DEV_HOOK &hook)
{
    APCLI_ENTRY &link = pAd->ApCfg.ApCliTab[idx];
    NetDevice *net_dev = create_link_net_device(pAd, idx);
    if (!net_dev)
        return;
    link.RootWcid = link.pre_entry_alloc = 0;
    link.ifIndex = idx;
    link.pAd = pAd;
    completion_init(link.IfDownDone);
    completion_init(link.LinkDownDone);
    complete(link.IfDownDone); // the first open has no earlier close to wait for
    if (wdev_init(pAd, &link.wdev, WDEV_TYPE_APCLI, net_dev, idx, &link, pAd)) {
        if (register_link_net_device(pAd, link, net_dev, hook)) {
            link.DevCreated = TRUE;
            return;
        }
        wdev_deinit(pAd, &link.wdev);
    } else {
        LOG(LOG_CLIENT, LOG_ERROR, "Assign wdev idx for %s failed, free net device!\n", VsmpOsGetNetDevName(net_dev));
    }
    link.wdev.if_dev = nullptr;
    VsmpOSNetDevFree(net_dev);
}

void APCli_Init(VSMP_ADAPTER *pAd, const NET_DEV_HOOK *hook)
{
    AP_CFG &ap = pAd->ApCfg;
    if (ap.ApCliNum > MAX_APCLI_NUM) {
        LOG(LOG_CLIENT, LOG_ERROR, "ApCliNum(%d) exceeds MAX_APCLI_NUM(%d)!\n", ap.ApCliNum, MAX_APCLI_NUM);
        return;
    }
    bool are_there = true;
    for (u8 idx = 0; idx < ap.ApCliNum; idx++) {
        APCLI_ENTRY &link = ap.ApCliTab[idx];
        if (link.DevCreated)
            update_link_address_and_phy_settings(pAd, &link.wdev);
        else if (!ap.ApCliInfInit && are_there) // links are created in order: each gets the next free name
            create_link(pAd, idx, *hook);
        are_there &= link.DevCreated;
    }
    ap.ApCliInfInit |= are_there; // if a device is missing, the next open of the card tries again
    // Reduces ApCliNum to the existing devices: the profile may now have more links than when they were created.
    while (ap.ApCliNum && !ap.ApCliTab[ap.ApCliNum - 1].DevCreated)
        ap.ApCliNum--;
    CliLinkMapInit(pAd); // assigns a client link to each BSS, for the repeater clients of its stations
}

// --- removing network devices ---------------------------------------------------------------------------------------
void ApCli_Remove(VSMP_ADAPTER *pAd)
{
    for (APCLI_ENTRY &link : pAd->ApCfg.ApCliTab) {
        WDEV *wdev = &link.wdev;
        if (!link.DevCreated)
            continue;
        remove_additional_net_device(pAd, wdev);
        link.DevCreated = pAd->ApCfg.ApCliInfInit = FALSE;
    }
}

// --- opening and closing a link -------------------------------------------------------------------------------------
APCLI_ENTRY *link_of_device(VSMP_ADAPTER *pAd, const NetDevice *net_dev)
{
    for (APCLI_ENTRY &link : pAd->ApCfg.ApCliTab)
        if (net_dev && link.wdev.if_dev == net_dev)
            return &link;
    return nullptr;
}

static void apply_link_security_config(SEC_CONFIG &sec)
{
    if (!sec.PairwiseCipher)
        sec.GroupCipher |= CIPHER_NONE;
    apply_next_auth_mode_and_cipher(&sec);
}

// Copies the channel width and the RTS thresholds from the widest BSS that is up on the link's band. A link that opens
// sets them for the whole radio, and must not change them for the BSSs.
static void copy_width_and_rts_from_widest_bss(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    const auto width = [](const WDEV &bss) {
        return wlan_config_get_configured_ht_bw(&bss) == HT_BW_40M ? 1 + wlan_config_get_vht_bw(&bss) : 0;
    };
    const WDEV *model = nullptr; // BSS from which the values are copied
    for (const MBSS_ENTRY &bss : bss_list(pAd)) {
        const WDEV &other = bss.wdev;
        const bool is_here = HcIsRadioAcq(&other) && HcGetBandByWdev(&other) == HcGetBandByWdev(wdev);
        if (is_here && (!model || width(other) > width(*model)))
            model = &other;
    }
    if (!model)
        return;
    const u8 tuned = HcGetCentralChSide(pAd, model->channel);
    wlan_config_set_next_ext_cha(wdev, tuned == EXT_CHA_NONE ? wlan_config_get_ext_cha(model) : tuned);
    wlan_config_set_ht_bw(wdev, wlan_config_get_configured_ht_bw(model));
    wlan_config_set_vht_bw(wdev, wlan_config_get_vht_bw(model));
    wlan_config_set_rts_pkt_thld(wdev, wlan_operate_get_rts_pkt_thld(model));
    wlan_config_set_rts_len_thld(wdev, wlan_config_get_rts_len_thld(model));
}

// Starts the link's radio if no other open interface uses it, or if the radio isn't tuned to its channel.
static void start_link_radio_if_needed(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    const bool alone = !HcBandHasOtherOpenWdev(pAd, wdev);
    if (!HcIsRadioAcq(wdev) || is_band_unavailable(pAd, *wdev) || (!alone && HcIsBandTuned(pAd, wdev)))
        return;
    if (alone)
        set_band_channel_for_zero_wait(pAd);
    set_up_radio_and_dfs(pAd, wdev);
}

void start_link_interface(VSMP_ADAPTER *pAd, APCLI_ENTRY &link)
{
    WDEV *wdev = &link.wdev;
    apply_link_security_config(wdev->SecConfig);
    copy_width_and_rts_from_widest_bss(pAd, wdev);
    WifiSysOpen(pAd, wdev);
    VSMPSetPhyMode(pAd, wdev, wdev->PhyMode);
    N_ChannelCheck(pAd, wdev->PhyMode, wdev->channel);
    WscUUIDInit(pAd, link.ifIndex, TRUE);
    start_link_radio_if_needed(pAd, wdev);
}

bool ApCli_Open(VSMP_ADAPTER *pAd, NetDevice *net_dev)
{
    APCLI_ENTRY *link = link_of_device(pAd, net_dev);
    if (!link || link->ifIndex >= pAd->ApCfg.ApCliNum) // the profile may now have fewer links than there are devices
        return false;
    if (!wait_for_completion_timeout(link->IfDownDone, VSMPMsecsToJiffies(LINK_DOWN_WAIT_MS)))
        LOG(LOG_CLIENT, LOG_ERROR, "%s: wait ApCli [%d] interface down faild!!\n", __func__, link->ifIndex);
    end_low_power_and_start_bsses(pAd);
    MATEngineInit(pAd); // MAC address translation may have found no memory when the card opened
    start_link_interface(pAd, *link);
    ApCliIfUp(pAd);
    return true;
}

static void wait_for_link_down(APCLI_ENTRY &link)
{
    if (link.bValid && !wait_for_completion_timeout(link.LinkDownDone, VSMPMsecsToJiffies(LINK_DOWN_WAIT_MS)))
        LOG(LOG_CLIENT, LOG_ERROR, "(%s) ApCli [%d] can't done.\n", "ApCliWaitLinkDown", link.ifIndex);
}

// Disconnects the repeater clients over the link one by one, then the link, and waits for each.
static void disconnect_link_and_wait(VSMP_ADAPTER *pAd, APCLI_ENTRY &link, u32 sub_reason)
{
    const RestartLock turn(pAd); // only one thread at a time can wait for a completion
    for_each_repeater_client_of_link(pAd, link, [pAd, sub_reason](const LinkOrClient &client) {
        completion_init(client.client->Done);
        if (request_link_or_client_disconnect(pAd, client.Priv, sub_reason))
            ReptWaitLinkDown(client.client);
    });
    completion_init(link.LinkDownDone);
    if (request_link_or_client_disconnect(pAd, link.ifIndex, sub_reason))
        wait_for_link_down(link);
}

static void wait_until_link_idle(const APCLI_ENTRY &link)
{
    constexpr u32 longest_ms = 5000;
    if (!poll_until(longest_ms, [&link] { return link.CtrlState == APCLI_LINK_IDLE; }))
        LOG(LOG_CLIENT, LOG_ERROR, "Need to debug apcli ctrl state machine(Ctrl State=%lu)\n\r", link.CtrlState);
}

bool ApCli_Close(VSMP_ADAPTER *pAd, NetDevice *net_dev)
{
    APCLI_ENTRY *link = link_of_device(pAd, net_dev);
    if (!link)
        return false;
    handle_close_in_low_power(pAd, net_dev);
    completion_init(link->IfDownDone);
    OS_SET_BIT(0, &link->wdev.ForbidTx);
    link->Holds++; // keeps the link from joining again before WifiSysClose() has released its radio
    cancel_auto_connect_scan(pAd, *link);
    end_scan_and_tune_back(pAd, &link->wdev);
    if (link->Enable || link->CtrlState != APCLI_LINK_IDLE) {
        disconnect_link_and_wait(pAd, *link, APCLI_DISCONNECT_SUB_NONE);
        wait_until_link_idle(*link);
        link->ApCliAutoConnectRunning = FALSE;
    }
    LOG(LOG_CLIENT, LOG_TRACE, "(%s) ApCli interface[%d] startdown.\n", __func__, link->ifIndex);
    wait_for_tx_and_finish_removals(pAd, interface_bit(&link->wdev));
    WifiSysClose(pAd, &link->wdev);
    link->Holds--;
    if (link->WscControl.WscConfMode) {
        WscStop(pAd, TRUE, &link->WscControl);
        link->WscControl.WscConfMode = 0;
    }
    restore_bss_widths(pAd, *link);
    complete(link->IfDownDone);
    return true;
}

// --- connecting -----------------------------------------------------------------------------------------------------
// True: the channel is being checked for radar. Until the check ends, a link may not even send a probe request there.
static bool is_channel_in_cac(VSMP_ADAPTER *pAd, u8 channel)
{
    return is_5g_channel(channel) && pAd->CommonCfg.IEEE80211H && RadarChannelCheck(pAd, channel) &&
           pAd->Dot11_H.RDMode == RD_SILENCE_MODE;
}

// Ends the radar check (CAC) early if the wanted access point was received on the link's channel (PeerExist): an access
// point may send only on a channel without radar.
static void end_cac_if_root_ap_heard(DOT11_H &dot11h, const APCLI_ENTRY &link)
{
    if (link.PeerExist == 1) {
        dot11h.RDCount = dot11h.ChMovingTime;
        LOG(LOG_CLIENT, LOG_TRACE, "ApCliIfUp - PeerExist\n");
    } else {
        LOG(LOG_CLIENT, LOG_TRACE, "ApCliIfUp - Stop probing while Radar state is silent\n");
    }
}

void ApCliIfUp(VSMP_ADAPTER *pAd)
{
    if (!flags_any(&pAd->Flags, fVSMP_ADAPTER_START_UP) || flags_any(&pAd->Flags, fVSMP_ADAPTER_GONE))
        return;
    for (APCLI_ENTRY &link : pAd->ApCfg.ApCliTab) {
        const bool is_open = link.DevCreated && HcIsRadioAcq(&link.wdev) && VsmpOSNetDevIsUp(link.wdev.if_dev);
        // True during a scan, and after it if the firmware has refused to tune the radio back.
        const bool is_radio_away = pAd->LastSwitch[HcGetBandByWdev(&link.wdev)].bScan;
        if (!is_open || !may_connect(link) || link.bValid || is_radio_away || is_band_unavailable(pAd, link.wdev))
            continue;
        if (is_channel_in_cac(pAd, link.wdev.channel)) {
            end_cac_if_root_ap_heard(pAd->Dot11_H, link);
            continue;
        }
        LOG(LOG_CLIENT, LOG_TRACE, "(%s) ApCli interface[%d] startup.\n", __func__, link.ifIndex);
        MlmeEnqueue(pAd, APCLI_CTRL_STATE_MACHINE, APCLI_CTRL_MSG_JOIN_REQ, 0, nullptr, link.ifIndex);
        MlmeWakeUp(pAd);
        link.PeerExist = FALSE;
    }
}

void ApCliIfDown(VSMP_ADAPTER *pAd)
{
    for (APCLI_ENTRY &link : pAd->ApCfg.ApCliTab) {
        LOG(LOG_CLIENT, LOG_TRACE, "%s():ApCli interface[%d] start down.\n", __func__,
            u32(&link - pAd->ApCfg.ApCliTab));
        if (link.DevCreated && !may_connect(link))
            disconnect_link_and_wait(pAd, link, APCLI_DISCONNECT_SUB_APCLI_IF_DOWN);
    }
    if (!pAd->ApCfg.ApCliUpCount)
        clear_repeater_ignore_table(pAd);
}

ScopedLinkDisconnect::ScopedLinkDisconnect(VSMP_ADAPTER *pAd, APCLI_ENTRY &its_link) : link(its_link)
{
    link.Holds++;
    ApCliIfDown(pAd);
}
ScopedLinkDisconnect::~ScopedLinkDisconnect() { link.Holds--; }
