#include "ql_wifi/embedded/ap/ap_mbss.h"

#include "ql_wifi/embedded/ap/ap.h"
#include "ql_wifi/embedded/ap/ap_restart.h"
#include "ql_wifi/embedded/ap/channel/ap_zero_wait.h"
#include "ql_wifi/embedded/ap/stations/ap_security.h"
#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/interfaces/dev_names.h"
#include "ql_wifi/embedded/common/interfaces/net_device.h"
#include "ql_wifi/embedded/common/interfaces/wdev.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys.h"
#include "ql_wifi/embedded/common/power/radio_power.h"
#include "ql_wifi/embedded/common/profile/multi_profile.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/ate.h"

#include <algorithm>

// --- creation of network devices ------------------------------------------------------------------------------------
static NetDevice *create_bss_net_device(VSMP_ADAPTER *pAd, u8 idx)
{
    const char *prefix = get_dev_name_prefix(pAd, IOCTL_IF_TYPE_MBSS);
    if (!prefix) {
        LOG(LOG_SEC, LOG_ERROR, "get_dev_name_prefix error!\n");
        return nullptr;
    }
    char name[32];
    os_format(name, "%s", prefix);
    // The BSSs of the 2.4 GHz profile may have their own name prefix. Their devices are then numbered from 0 on.
    multi_profile_devname_req(pAd, name, &idx);
    return VsmpOSNetDevCreate(0, nullptr, IOCTL_IF_TYPE_MBSS, idx, sizeof(NET_DEV_PRIV), name);
}

static bool init_and_attach_bss_net_device(VSMP_ADAPTER *pAd, WDEV *wdev, NetDevice *net_dev, NET_DEV_HOOK hook)
{
    VsmpOsSetNetDevPriv(net_dev, pAd);
    VsmpOsSetNetDevWdev(net_dev, wdev);
    AsicSetMbssWdevIfAddr(pAd, wdev->func_idx, wdev->if_addr, OPMODE_AP);
    os_move_mem(wdev->bssid, wdev->if_addr, ADDR_LEN);
    os_move_mem(hook.dev_addr, wdev->bssid, ADDR_LEN);
    hook.priv_flags = IOCTL_IF_TYPE_MBSS;
    hook.lock_held = TRUE;
    if (VsmpOSNetDevAttach(pAd->OpMode, net_dev, &hook) != STATUS_OK)
        return false;
    if (pAd->CommonCfg.NetTxqLen)
        net_dev->tx_queue_len = pAd->CommonCfg.NetTxqLen;
    return true;
}

static bool add_bss_net_device(VSMP_ADAPTER *pAd, u8 idx, const NET_DEV_HOOK &hook)
{
    MBSS_ENTRY &mbss = pAd->ApCfg.MBSSID[idx];
    NetDevice *net_dev = create_bss_net_device(pAd, idx);
    if (!net_dev)
        return false;
    const char *name = VsmpOsGetNetDevName(net_dev);
    LOG(LOG_SEC, LOG_TRACE, "Register MBSSID IF (%s)\n", name);
    if (wdev_init(pAd, &mbss.wdev, WDEV_TYPE_AP, net_dev, idx, &mbss, pAd)) {
        if (init_and_attach_bss_net_device(pAd, &mbss.wdev, net_dev, hook))
            return true;
        wdev_deinit(pAd, &mbss.wdev);
    } else {
        LOG(LOG_SEC, LOG_ERROR, "Assign wdev idx for %s failed, free net device!\n", name);
    }
    mbss.wdev.if_dev = nullptr;
    VsmpOSNetDevFree(net_dev);
    return false;
}

// Limits the number of BSSs to those with a network device. The profile may contain more BSSs than at the first open,
// when the devices were created.
static void limit_bss_count_to_devices(AP_CFG &ap)
{
    u8 idx = 1;
    while (idx < ap.BssidNum && idx < MAX_MBSSID_NUM && ap.MBSSID[idx].wdev.if_dev)
        idx++;
    if (ap.BssidNum > idx)
        LOG(LOG_OS, LOG_ERROR, "The profile has %d networks, and there are devices for %d: load the driver anew\n",
            ap.BssidNum, idx);
    ap.BssidNum = std::min(ap.BssidNum, idx);
}

void MBSS_Init(VSMP_ADAPTER *pAd, const NET_DEV_HOOK *hook)
{
    AP_CFG &ap = pAd->ApCfg;
    if (!ap.MbssIfInitDone) {
        if (!ap.MBSSID[1].wdev.if_dev)
            ap.MbssNumOf5GProfile = multi_profile_get_pf1_num(pAd);
        ap.MbssIfInitDone = TRUE;
        for (u8 idx = 1; ap.MbssIfInitDone && idx < ap.BssidNum && idx < MAX_MBSSID_NUM; idx++)
            if (!ap.MBSSID[idx].wdev.if_dev && !add_bss_net_device(pAd, idx, *hook))
                ap.MbssIfInitDone = FALSE; // the next open of the card creates the missing devices
    }
    limit_bss_count_to_devices(ap);
}

// --- removal of network devices -------------------------------------------------------------------------------------
void MBSS_Remove(VSMP_ADAPTER *pAd)
{
    if (!pAd)
        return;
    for (u32 idx = 1; idx < MAX_MBSSID_NUM; idx++) { // not BssidNum: an earlier profile may have had more BSSs
        WDEV *wdev = &pAd->ApCfg.MBSSID[idx].wdev;
        if (wdev->if_dev)
            remove_additional_net_device(pAd, wdev); // closes the device first if it is up
        bcn_buf_deinit(pAd, &wdev->bcn_buf);
    }
}

// --- start and stop of one BSS --------------------------------------------------------------------------------------
// True: the device must not be used, because it would now serve another BSS than before. The number of BSSs in the
// 5 GHz profile has changed, and with it the indexes of all following BSSs. The device is still in its old bridge, and
// could connect a guest network to the home network.
static bool is_mapped_to_other_bss(const VSMP_ADAPTER *pAd, s32 idx)
{
    const u8 before = pAd->ApCfg.MbssNumOf5GProfile, now = multi_profile_get_pf1_num(pAd);
    return before != now && idx > 0 && idx >= std::min(before, now);
}

s32 VS54xx_MBSS_IdxGet(const VSMP_ADAPTER *pAd, const NetDevice *net_dev)
{
    if (!pAd || !net_dev)
        return -1;
    for (s32 idx = 0; idx < pAd->ApCfg.BssidNum && idx < s32(MAX_MBSSID_NUM); idx++)
        if (pAd->ApCfg.MBSSID[idx].wdev.if_dev == net_dev)
            return is_mapped_to_other_bss(pAd, idx) ? -1 : idx;
    return -1;
}

void start_bss_on_running_card(VSMP_ADAPTER *pAd, u32 idx)
{
    MBSS_ENTRY *mbss = &pAd->ApCfg.MBSSID[idx];
    WDEV *wdev = &mbss->wdev;
    end_low_power_and_start_bsses(pAd);
    // Ends an announced channel switch before the start, which tunes the radio to the band's new channel.
    finish_announced_channel_switch(pAd, wdev);
    wdev->allow_beacon = TRUE;
    mbss->mbss_idx = idx;
    if (ate_running(pAd) || is_band_unavailable(pAd, *wdev)) // the BSS starts later, with the whole band
        return;
    // After radar has stopped the whole band, all its BSSs start together.
    if (pAd->DfsParameter.DfsStopWifi && is_5g_channel(wdev->channel)) {
        APStartUpByRf(pAd, RF_CAP_5G);
        return;
    }
    const bool joins = HcBandHasOtherOpenWdev(pAd, wdev);
    pAd->DfsParameter.MbssOpening = joins;
    WifiSysOpen(pAd, wdev);
    if (!joins)
        set_band_channel_for_zero_wait(pAd);
    const u8 channel = wdev->channel;
    APStartUpForMbss(pAd, mbss);
    // If the start has changed the channel of the whole band, all BSSs need new beacons. This happens, for example,
    // when a new region lacks the old channel.
    if (wdev->channel != channel)
        UpdateBeaconHandler(pAd, nullptr, BCN_REASON_RENEW_ALL);
    APStartRekeyTimer(pAd, wdev);
    finish_announced_channel_switch(pAd, wdev); // switches at once if radar was detected during the start
}

void open_bss_on_running_card(VSMP_ADAPTER *pAd, u32 idx)
{
    const RestartLock turn(pAd); // waits while another thread restarts a band
    pAd->ApCfg.MBSSID[idx].wdev.IgmpSnoopByCommand = IGMP_SNOOP_AS_PROFILE;
    start_bss_on_running_card(pAd, idx);
}

Status MBSS_Open(NetDevice *net_dev)
{
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(net_dev);
    const s32 idx = VS54xx_MBSS_IdxGet(pAd, net_dev);
    if (idx < 0) {
        LOG(LOG_OS, LOG_ERROR, "%s has no network in this profile: load the driver anew\n",
            VsmpOsGetNetDevName(net_dev));
        return STATUS_INVALID;
    }
    LOG(LOG_OS, LOG_TRACE, "AP interface up for vn_%x\n", idx);
    open_bss_on_running_card(pAd, u32(idx));
    WscUUIDInit(pAd, u32(idx), FALSE);
    return STATUS_OK;
}

Status MBSS_Close(NetDevice *net_dev)
{
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(net_dev);
    const s32 idx = VS54xx_MBSS_IdxGet(pAd, net_dev);
    if (idx < 0) {
        LOG(LOG_OS, LOG_ERROR, "%s - invalid Bssid %x\n", __func__, idx);
        return STATUS_INVALID;
    }
    const RestartLock turn(pAd);
    WDEV *wdev = &pAd->ApCfg.MBSSID[idx].wdev;
    // After radar, the chip holds the frames of the BSS until the band has switched its channel. If the BSS closed
    // before this switch, its key would be deleted, and the chip would send the frames unencrypted.
    finish_announced_channel_switch(pAd, wdev);
    handle_close_in_low_power(pAd, net_dev);
    queue_stop(net_dev);
    wdev->allow_beacon = FALSE;
    end_scan_and_tune_back(pAd, wdev);
    WifiSysApLinkDown(pAd, wdev);
    WifiSysClose(pAd, wdev);
    return STATUS_OK;
}

// --- beacon timing of additional BSSs in the MAC --------------------------------------------------------------------
Status ext_mbss_hw_cr_enable(NetDevice *net_dev)
{
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(net_dev);
    const s32 idx = VS54xx_MBSS_IdxGet(pAd, net_dev);
    LOG(LOG_SEC, LOG_OFF, "##### %s, BssId = %d\n", __func__, idx);
    if (idx < 0)
        return STATUS_INVALID;
    AsicSetExtMbssEnableCR(pAd, u8(idx), TRUE);
    AsicSetMbssHwCRSetting(pAd, u8(idx), TRUE);
    return STATUS_OK;
}

Status ext_mbss_hw_cr_disable(NetDevice *net_dev)
{
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(net_dev);
    const s32 idx = VS54xx_MBSS_IdxGet(pAd, net_dev);
    if (idx < 0)
        return STATUS_INVALID;
    AsicSetMbssHwCRSetting(pAd, u8(idx), FALSE);
    AsicSetExtMbssEnableCR(pAd, u8(idx), FALSE);
    return STATUS_OK;
}
