#include "ql_wifi/embedded/common/wps/wsc_pbc.h"

#include "ql_wifi/embedded/ap/channel/ap_scan.h"
#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/common/channels/scan.h"
#include "ql_wifi/embedded/common/channels/set_channel.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/tasks/cmd_queue.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/common/wps/wsc_config.h"
#include "ql_wifi/embedded/common/wps/wsc_timers.h"
#include "ql_wifi/embedded/common/wps/wsc_tlv.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

static constexpr u32 SCAN_TIMEOUT_MS = 10000, PARTIAL_SCAN_TIMEOUT_MS = 60000, RETRY_MS = 1000;
// Pause between two scans. During the pause, the band serves its own stations, and there is time for a WPS exchange
// with one of them.
static constexpr u32 SCAN_PAUSE_MS = 8000;

static APCLI_ENTRY *find_link_of_wsc(VSMP_ADAPTER *pAd, const WSC_CTRL &wsc)
{
    return is_link(wsc) && wsc_interface_index(wsc) < MAX_APCLI_NUM ? &pAd->ApCfg.ApCliTab[wsc_interface_index(wsc)]
                                                                    : nullptr;
}

// --- channel switches for WPS ----------------------------------------------------------------------------------------
Status switch_to_wps_channel(VSMP_ADAPTER *pAd, APCLI_ENTRY &link, u8 channel)
{
    WSC_CTRL &wsc = link.WscControl;
    const Status status = queue_channel_switch(pAd, &link.wdev, channel);
    if (status != STATUS_OK)
        return status;
    // HomeChannel is the channel before the first switch. It stays the same if the band is still on the channel of an
    // earlier WPS network.
    if (!wsc.HomeChannel || link.wdev.channel != wsc.WpsChannel)
        wsc.HomeChannel = link.wdev.channel;
    wsc.WpsChannel = channel;
    return STATUS_OK;
}

void restore_channel_if_wps_ended(VSMP_ADAPTER *pAd, APCLI_ENTRY &link)
{
    WSC_CTRL &wsc = link.WscControl;
    const bool lasts = wsc.WscConfMode && wsc.Wsc2MinsTimerRunning; // also true between two attempts to join
    const bool has_radio = HcIsRadioAcq(&link.wdev) || first_open_bss(pAd, HcGetBandByWdev(&link.wdev));
    // Does not queue the switch while interfaces start or stop: the switch would be lost if all interfaces of the band
    // closed meanwhile. The next call queues it.
    if (!wsc.HomeChannel || lasts || link.Holds || !has_radio || pAd->ApCfg.IsRestarting)
        return;
    const bool is_away = link.wdev.channel == wsc.WpsChannel && link.wdev.channel != wsc.HomeChannel;
    // If the switch can't be queued, the next call tries again.
    if (!is_away || queue_channel_switch(pAd, &link.wdev, wsc.HomeChannel) == STATUS_OK)
        wsc.HomeChannel = 0;
}

// --- scans -----------------------------------------------------------------------------------------------------------
// Starts a scan for access points whose push button was pressed. If the scan is refused, the next attempt follows after
// 1 s.
static void WscScanExec(VSMP_ADAPTER *pAd, WSC_CTRL &wsc)
{
    APCLI_ENTRY *link = find_link_of_wsc(pAd, wsc);
    if (wsc.WscStatus == WSC_STATUS_FAIL || wsc.WscState == WSC_STATE_OFF || !link)
        return;
    LOG(LOG_CFG, LOG_TRACE, "!!! WscScanExec !!!\n");
    wsc.WscStatus = WSC_STATUS_PBC_SCAN;
    PARTIAL_SCAN &partial = pAd->ScanCtrl.PartialScan;
    // Requests a partial scan, unless another scan is running: that scan would become a partial one. While the radio is
    // off, a partial scan would never end.
    if (wsc.WscApCliScanMode && !partial.bScanning && !ScanRunning(pAd) && !IsHcRadioCurStatOffByWdev(&link->wdev)) {
        partial.bScanning = TRUE;
        partial.pwdev = &link->wdev;
    }
    if (!ApSiteSurvey_by_wdev(pAd, nullptr, SCAN_WSC_ACTIVE, FALSE, &link->wdev))
        arm_timer(wsc.WscScanTimer, &wsc.WscScanTimerRunning, RETRY_MS);
    else // WscPBCTimer expires when the scan ends. The timeout only matters if the scan is aborted
        arm_timer(wsc.WscPBCTimer, &wsc.WscPBCTimerRunning,
                  wsc.WscApCliScanMode ? PARTIAL_SCAN_TIMEOUT_MS : SCAN_TIMEOUT_MS);
}

void WscPushPBCAction(VSMP_ADAPTER *pAd, WSC_CTRL *wsc)
{
    LOG(LOG_CFG, LOG_TRACE, "-----> WscPushPBCAction\n");
    stop_timer(wsc->WscScanTimer, &wsc->WscScanTimerRunning);
    stop_timer(wsc->WscPBCTimer, &wsc->WscPBCTimerRunning);
    wsc->WscState = WSC_STATE_PBC_SCAN;
    wsc->WscStatus = WSC_STATUS_PBC_SCAN;
    WscInitRegistrarPair(pAd, wsc, 0);
    arm_timer(wsc->Wsc2MinsTimer, &wsc->Wsc2MinsTimerRunning, WPS_WINDOW_MS);
    wsc->bWscTrigger = TRUE;
    WscScanExec(pAd, *wsc);
}

void WscScanTimeOutAction(VSMP_ADAPTER *pAd, WSC_CTRL *wsc)
{
    wsc->WscScanTimerRunning = FALSE;
    WscScanExec(pAd, *wsc);
    LOG(LOG_CFG, LOG_TRACE, "!!! WscScanTimeOutAction !!!\n");
    MlmeWakeUp(pAd);
}

// --- access points whose push button was pressed ---------------------------------------------------------------------
namespace {

struct PBC_BSS {
    u8 uuid[16], bssid[ADDR_LEN];
    u8 channel, is_5g;
    u8 in_reach; // 1: the link's band can switch to the channel of the BSS
    NDIS_802_11_SSID ssid;
};
struct PBC_BSS_LIST {
    u8 num;
    PBC_BSS bss[8];
};

bool is_uuid_set(const u8 (&uuid)[16]) // False: the UUID is all zeros
{
    return std::any_of(std::begin(uuid), std::end(uuid), [](u8 byte) { return byte != 0; });
}

// True: both BSSs belong to the same device. Compares the UUIDs. If a UUID is missing, the BSSs must be on different
// bands, and their BSSIDs may differ only in the last byte.
bool is_same_device(const PBC_BSS &a, const PBC_BSS &b)
{
    if (is_uuid_set(a.uuid) && is_uuid_set(b.uuid))
        return os_equal_mem(a.uuid, b.uuid, sizeof a.uuid);
    return a.is_5g != b.is_5g && os_equal_mem(a.bssid, b.bssid, ADDR_LEN - 1);
}

void add_or_replace_pbc_bss(PBC_BSS_LIST &list, const PBC_BSS &found, u8 preference)
{
    enum : u8 { PREFER_2G = 0, PREFER_5G = 1 };
    PBC_BSS *known =
        std::find_if(list.bss, list.bss + list.num, [&](const PBC_BSS &b) { return is_same_device(b, found); });
    const bool is_new = known == list.bss + list.num;
    const bool is_preferred = preference == (found.is_5g ? PREFER_5G : PREFER_2G);
    const bool is_better = !is_new && (found.in_reach != known->in_reach ? found.in_reach != 0
                                                                         : is_preferred && known->is_5g != found.is_5g);
    if (is_new && list.num == std::size(list.bss))
        return;
    if (is_new)
        hex_dump("UUID-E= ", found.uuid, sizeof found.uuid);
    if (is_new || is_better)
        *known = found;
    list.num = u8(list.num + is_new);
}

// Reads the UUID from the WPS element of a scanned BSS into "found". True: the push button of the access point was
// pressed.
bool WscBssWpsIESearchForPBC(const WSC_CTRL &wsc, const BSS_ENTRY &entry, PBC_BSS *found)
{
    constexpr u32 pbc_mode = 2, other_pbc_mode = 3, other_pbc_id = 6;
    FrameView rest{{entry.VarIEs, std::min<u32>(entry.VarIELen, sizeof entry.VarIEs)}};
    for (FrameElement element = next_element(&rest); element.valid(); element = next_element(&rest)) {
        if (element.id != IE_VENDOR || !starts_with_bytes(element.body, OUI_WPS))
            continue;
        u32 selected = 0, id = ~0u;
        os_zero_mem(found, sizeof *found);
        std::span<const u8> attributes = element.body.subspan(sizeof OUI_WPS);
        for (ATTRIBUTE attribute; next_wsc_attribute(attributes, &attribute);) {
            if (attribute.type == WSC_ID_SEL_REGISTRAR) {
                selected = attribute.number();
                hex_dump("SelReg:", attribute.value.data(), u32(attribute.value.size()));
                LOG(LOG_CFG, LOG_TRACE, "bSelReg = %d\n", selected);
            } else if (attribute.type == WSC_ID_DEVICE_PWD_ID) {
                id = attribute.number();
                LOG(LOG_CFG, LOG_TRACE, "WscPBCBssTableSort : DevicePasswordID = 0x%04x\n", id);
            } else if (attribute.type == WSC_ID_UUID_E && attribute.value.size() == sizeof found->uuid) {
                os_move_mem(found->uuid, attribute.value.data(), sizeof found->uuid);
            }
        }
        const bool pushed =
            (wsc.WscMode == pbc_mode && id == WSC_DPID_PBC) || (wsc.WscMode == other_pbc_mode && id == other_pbc_id);
        if (pushed && selected == 1)
            return true;
    }
    return false;
}

void WscPBCBssTableSort(VSMP_ADAPTER *pAd, WSC_CTRL &wsc, const WDEV &own, PBC_BSS_LIST &list)
{
    os_zero_mem(&list, sizeof list);
    for (const BSS_ENTRY &entry : std::span(pAd->ScanTab.BssEntry, pAd->ScanTab.BssNr)) {
        PBC_BSS found;
        if (is_local_netdev_address(entry.Bssid) || !WscBssWpsIESearchForPBC(wsc, entry, &found))
            continue;
        LOG(LOG_CFG, LOG_TRACE, "DPID=PBC Found --> \n");
        LOG(LOG_CFG, LOG_TRACE, "#  Bssid %pM\n", entry.Bssid);
        os_move_mem(found.bssid, entry.Bssid, ADDR_LEN);
        found.channel = entry.Channel;
        found.is_5g = is_5g_channel(entry.Channel);
        found.in_reach = is_channel_allowed(pAd, &own, entry.Channel);
        found.ssid.SsidLength = std::min<u32>(entry.SsidLen, SSID_LEN_MAX);
        os_move_mem(found.ssid.Ssid, entry.Ssid, found.ssid.SsidLength);
        add_or_replace_pbc_bss(list, found, wsc.WscPBCBandPref);
    }
    wsc.WscPBCBssCount = list.num;
    LOG(LOG_CFG, LOG_TRACE, "WscPBCBssTableSort : Total %d PBC Registrar Found\n", list.num);
}

// Switches the band to the channel of the network, and lets the link join the network.
void join_pbc_network(VSMP_ADAPTER *pAd, WSC_CTRL &wsc, APCLI_ENTRY &link, const PBC_BSS &bss)
{
    const u8 idx = wsc_interface_index(wsc);
    wsc.WscSsid = bss.ssid;
    os_move_mem(wsc.WscBssid, bss.bssid, ADDR_LEN);
    os_move_mem(wsc.RegData.SelfInfo.MacAddr, link.wdev.if_addr, ADDR_LEN);
    // True: the band needs no channel switch, which would disturb its stations.
    const bool is_there = bss.channel == link.wdev.channel;
    const Status moves = is_there ? STATUS_OK : switch_to_wps_channel(pAd, link, bss.channel);
    LOG(LOG_CFG, LOG_TRACE,
        "!!! WscPBCExec --> Goto CMDTHREAD_APCLI_IF_DOWN!, pAd->ApCfg.ApCliTab[%d].Enable=%d  !!!\n", idx, link.Enable);
    link.Enable = TRUE;
    if (moves != STATUS_OK || VSEnqueueInternalCmd(pAd, CMDTHREAD_APCLI_IF_DOWN, &idx, sizeof idx) != STATUS_OK)
        // A command could not be queued: the link scans again after 1 s.
        arm_timer(wsc.WscScanTimer, &wsc.WscScanTimerRunning, RETRY_MS);
}

void WscPBCExec(VSMP_ADAPTER *pAd, WSC_CTRL &wsc)
{
    APCLI_ENTRY *link = find_link_of_wsc(pAd, wsc);
    if (!link || !is_wps_window_open(wsc))
        return;
    LOG(LOG_CFG, LOG_TRACE, "-----> WscPBCExec !!!\n");
    PBC_BSS_LIST list;
    WscPBCBssTableSort(pAd, wsc, link->wdev, list);
    if (list.num == 1 && list.bss[0].in_reach) {
        join_pbc_network(pAd, wsc, *link, list.bss[0]);
        return;
    }
    wsc.WscState = WSC_STATE_READY;
    if (list.num <= 1) {
        wsc.WscStatus = WSC_STATUS_PBC_NO_AP;
        LOG(LOG_CFG, LOG_TRACE, "WscPBCExec --> AP list is %d, wait for next time\n", list.num);
        arm_timer(wsc.WscScanTimer, &wsc.WscScanTimerRunning, SCAN_PAUSE_MS);
        return;
    }
    wsc.WscStatus = WSC_STATUS_PBC_TOO_MANY_AP;
    LOG(LOG_CFG, LOG_TRACE, "WscPBCExec --> AP list is %d, stop WPS process!\n", list.num);
    WscStop(pAd, TRUE, &wsc);
    wsc.WscConfMode = 0;
}

} // namespace

void WscPBCTimeOutAction(VSMP_ADAPTER *pAd, WSC_CTRL *wsc)
{
    stop_timer(wsc->WscPBCTimer, &wsc->WscPBCTimerRunning);
    WscPBCExec(pAd, *wsc);
    MlmeWakeUp(pAd);
}

// --- several credentials from one access point -----------------------------------------------------------------------
void WscProfileRetryTimeout(VSMP_ADAPTER *pAd, WSC_CTRL *wsc)
{
    const u8 idx = wsc_interface_index(*wsc);
    const APCLI_ENTRY *link = find_link_of_wsc(pAd, *wsc);
    WSC_PROFILE &profile = wsc->WscProfile;
    wsc->WscProfileRetryTimerRunning = FALSE;
    LOG(LOG_CFG, LOG_TRACE, "WscProfileRetryTimeout:: WSC profile retry timeout index: %d\n", profile.ApplyProfileIdx);
    if (!link || is_authorized(pAd, *link) || profile.ProfileCnt == 0 ||
        is_wps_window_open(*wsc)) // a new WPS window will bring new credentials
        return;
    const u32 num = std::min<u32>(profile.ProfileCnt, std::size(profile.Profile));
    profile.ApplyProfileIdx = profile.ApplyProfileIdx + 1 < num ? profile.ApplyProfileIdx + 1 : 0;
    WscWriteConfToApCliCfg(pAd, wsc, &profile.Profile[profile.ApplyProfileIdx]);
    // If there is no memory for this command, the next credential is still tried after 10 s.
    ignore_failure(VSEnqueueInternalCmd(pAd, CMDTHREAD_APCLI_IF_DOWN, &idx, sizeof idx));
    LOG(LOG_CFG, LOG_TRACE, "WscProfileRetryTimeout:: WSC profile retry index: %d\n", profile.ApplyProfileIdx);
}

// --- push button of the card -----------------------------------------------------------------------------------------
void WSC_HDR_BTN_Init(VSMP_ADAPTER *pAd) { pAd->WscHdrPshBtnCnt = 0; }

void WSC_HDR_BTN_CheckHandler(VSMP_ADAPTER *pAd) // a push button of the card is not supported with this chip
{
    LOG(LOG_CFG, LOG_ERROR, "%s(%d): Not support for HIF_QL yet!\n", __func__, __LINE__);
    pAd->WscHdrPshBtnCnt = 0;
}
