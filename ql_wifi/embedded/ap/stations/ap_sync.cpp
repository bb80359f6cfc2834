#include "ql_wifi/embedded/ap/stations/ap_sync.h"

#include "ql_wifi/embedded/ap/channel/ap_auto_channel.h"
#include "ql_wifi/embedded/ap/channel/ap_scan.h"
#include "ql_wifi/embedded/ap/client/apcli_monitor.h"
#include "ql_wifi/embedded/ap/stations/ap_probe.h"
#include "ql_wifi/embedded/common/channels/bss_table.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/frames/sanity.h"
#include "ql_wifi/embedded/common/power/rssi.h"
#include "ql_wifi/embedded/common/tasks/mlme_periodic.h"
#include "ql_wifi/embedded/common/tasks/state_machine.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/timer.h"
#include "ql_wifi/records/adapter.h"

namespace {

constexpr s8 STRONG_RSSI = -84; // dBm. A weaker BSS neither requires HT protection nor forbids 40 MHz
constexpr u8 MIN_RATES_OF_11G = 5;
enum : u8 { ERP_NON_ERP_PRESENT = 0x01 };

struct ReceivedBeacon {
    BCN_IE_LIST list;
    u16 len;
    u8 elements[MAX_VIE_LEN];
    s8 rssi;
    bool is_good;
};

ReceivedBeacon *parse_beacon(VSMP_ADAPTER *pAd, const MLME_QUEUE_ELEM *Elem)
{
    auto *heard = os_alloc_zeroed<ReceivedBeacon>(pAd);
    if (!heard)
        return nullptr;
    heard->is_good =
        PeerBeaconAndProbeRspSanity(pAd, Elem, Elem->MsgLen, Elem->Channel, &heard->list, &heard->len, heard->elements);
    heard->rssi = strongest_rssi(pAd, Elem);
    return heard;
}

const HT_CAPABILITY *ht_capability_of(const BCN_IE_LIST &list)
{
    return list.HtCapabilityLen ? reinterpret_cast<const HT_CAPABILITY *>(list.HtCapability) : nullptr;
}
const HT_OPERATION *ht_operation_of(const BCN_IE_LIST &list)
{
    return list.AddHtInfoLen ? reinterpret_cast<const HT_OPERATION *>(list.AddHtInfo) : nullptr;
}

bool strong_beacon_forbids_40mhz(const ReceivedBeacon &heard)
{
    const HT_CAPABILITY *ht = ht_capability_of(heard.list);
    return heard.rssi >= STRONG_RSSI && ht && ht->Info & HT_CAP_INTOLERANT_40;
}

void store_bss_for_auto_channel(VSMP_ADAPTER *pAd, const ReceivedBeacon &heard)
{
    store_bss_heard_on_channel(pAd, &heard.list, heard.rssi);
}

// --- during a scan -----------------------------------------------------------------------------------------------

void store_scan_result(VSMP_ADAPTER *pAd, const ReceivedBeacon &heard, const MLME_QUEUE_ELEM *Elem)
{
    const BCN_IE_LIST &list = heard.list;
    const s32 known = BssTableSearch(&pAd->ScanTab, list.Bssid, list.Channel);
    const s8 before = known == BSS_NOT_FOUND ? RSSI_NOT_MEASURED : pAd->ScanTab.BssEntry[known].Rssi;
    const s32 index = BssTableSetEntry(pAd, &pAd->ScanTab, &list, heard.rssi > before ? heard.rssi : before,
                                       std::span(heard.elements).first(heard.len));
    if (index == BSS_NOT_FOUND)
        return;
    BSS_ENTRY &entry = pAd->ScanTab.BssEntry[index];
    os_move_mem(&entry.TimeStampLow, list.TimeStamp, sizeof entry.TimeStampLow);
    entry.LocalTimeLow = u32(Elem->TimeStamp);
}

void APPeerBeaconAtScanAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    ReceivedBeacon *heard = parse_beacon(pAd, Elem);
    if (!heard) {
        LOG(LOG_SEC, LOG_ERROR, "%s: Alloc memory for ie_list fail!!!\n", __func__);
        return;
    }
    if (heard->is_good) {
        const u8 channel = heard->list.Channel;
        const bool counts = channel == pAd->ScanCtrl.Channel || pAd->bBssCoexScanning;
        const WDEV *wdev = pAd->ScanWdev;
        if (counts && strong_beacon_forbids_40mhz(*heard)) {
            if (pAd->ScanCtrl.ScanType == SCAN_2040_BSS_COEXIST && wdev && wdev->wdev_type == WDEV_TYPE_APCLI)
                LOG(LOG_SEC, LOG_TRACE, "%s:Ignore BW 40->20\n", __func__);
            else
                Handle_BSS_Width_Trigger_Events(pAd,
                                                HcGetChannelByRf(pAd, is_5g_channel(channel) ? RF_CAP_5G : RF_CAP_2G));
        }
        store_scan_result(pAd, *heard, Elem);
    }
    store_bss_for_auto_channel(pAd, *heard);
    os_free_mem(heard);
}

// --- outside a scan ----------------------------------------------------------------------------------------------

// Stores the channel with which a received beacon is compared. If the sender is in the station table, this is the
// channel of the sender's interface. Otherwise it is the channel on which the beacon was received. False: the sender's
// entry has been deleted since.
bool find_reference_channel(VSMP_ADAPTER *pAd, const MLME_QUEUE_ELEM *Elem, u8 *channel)
{
    *channel = Elem->Channel;
    if (Elem->Wcid >= HcGetMaxStaNum(pAd))
        return true;
    const MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[Elem->Wcid];
    if (!entry.EntryType || !entry.wdev)
        return false;
    *channel = entry.wdev->channel;
    return true;
}

bool may_affect_bss_channel(VSMP_ADAPTER *pAd, u8 heard_on, u8 reference)
{
    if (HcGetBwByRf(pAd, RF_CAP_2G) != BW_40 || pAd->bBssCoexScanning)
        return true;
    if (is_5g_channel(reference))
        return heard_on == reference;
    const u8 centre = HcGetCentralChByRf(pAd, RF_CAP_2G);
    return heard_on == centre + 2 || heard_on + 2 == centre;
}

void note_neighbour_if_legacy(VSMP_ADAPTER *pAd, const ReceivedBeacon &heard)
{
    const BCN_IE_LIST &list = heard.list;
    const u32 now = pAd->Mlme.Now32 ? pAd->Mlme.Now32 : 1; // 0 would mean "never seen"
    u8 rates[RATES_MAX], highest;
    const u8 count = SupportRate(list.SupRate, list.SupRateLen, list.ExtRate, list.ExtRateLen, rates, &highest);
    const bool is_legacy = !is_5g_channel(list.Channel) && (list.Erp & ERP_NON_ERP_PRESENT || count < MIN_RATES_OF_11G);
    if (is_legacy && pAd->CommonCfg.DisableOLBC != 1)
        pAd->ApCfg.LegacyBssSeenTime = now;
    if (!list.HtCapabilityLen && heard.rssi >= STRONG_RSSI)
        pAd->ApCfg.NonHtBssSeenTime[HcGetBandByChannel(pAd, list.Channel)] = now;
}

void count_coex_ap_once(VSMP_ADAPTER *pAd, const u8 *bssid)
{
    for (u32 i = 0; i < pAd->BssCoexApCnt; i++)
        if (os_equal_mem(pAd->CoexApAddrs[i], bssid, ADDR_LEN))
            return;
    if (pAd->BssCoexApCnt < COEX_AP_MAX)
        os_move_mem(pAd->CoexApAddrs[pAd->BssCoexApCnt++], bssid, ADDR_LEN);
}

void record_coex_neighbour_ap(VSMP_ADAPTER *pAd, const BCN_IE_LIST &list, u8 reference)
{
    if (is_5g_channel(list.Channel))
        return;
    s32 at = -1;
    for (u32 i = 0; i < pAd->ChannelListNum2G && at < 0; i++)
        if (pAd->ChannelList[i].Channel == list.Channel)
            at = s32(i);
    if (at < 0)
        return;
    const HT_OPERATION *op = ht_operation_of(list);
    if (!ht_capability_of(list) || !op) {
        pAd->ChannelList[at].bEffectedChannel |= OBSS_LEGACY;
        count_coex_ap_once(pAd, list.Bssid);
        return;
    }
    pAd->ChannelList[at].bEffectedChannel |= OBSS_HT;
    const u8 offset = op->Info1 & HT_OP_OFFSET;
    const s32 secondary = offset == EXT_CHA_BELOW ? at - 4 : offset == EXT_CHA_ABOVE ? at + 4 : -1;
    if (secondary >= 0 && secondary < pAd->ChannelListNum2G)
        pAd->ChannelList[secondary].bEffectedChannel |= OBSS_SECONDARY;
    if (list.Channel != reference || offset != HcGetExtCha(pAd, reference))
        count_coex_ap_once(pAd, list.Bssid);
}

void adapt_to_neighbour_ap(VSMP_ADAPTER *pAd, const MLME_QUEUE_ELEM *Elem, const ReceivedBeacon &heard)
{
    u8 reference;
    if (!find_reference_channel(pAd, Elem, &reference))
        return;
    const BCN_IE_LIST &list = heard.list;
    const bool scans = pAd->bBssCoexScanning;
    if (list.Channel != reference && !scans)
        return;
    if (strong_beacon_forbids_40mhz(heard))
        Handle_BSS_Width_Trigger_Events(pAd, reference);
    if (!may_affect_bss_channel(pAd, list.Channel, reference))
        return;
    note_neighbour_if_legacy(pAd, heard);
    if (scans)
        record_coex_neighbour_ap(pAd, list, reference);
}

void APPeerBeaconAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    if (!pAd) {
        LOG(LOG_SEC, LOG_ERROR, "%s():Unexpected pAd NULL!\n", __func__);
        return;
    }
    ReceivedBeacon *heard = parse_beacon(pAd, Elem);
    if (!heard) {
        LOG(LOG_SEC, LOG_ERROR, "%s: Allocate ie_list fail!!!\n", __func__);
        return;
    }
    if (heard->is_good) {
        handle_beacon_for_links(pAd, Elem, heard->list, std::span(heard->elements).first(heard->len));
        adapt_to_neighbour_ap(pAd, Elem, *heard);
    }
    store_bss_for_auto_channel(pAd, *heard);
    os_free_mem(heard);
}

void handle_beacon_during_scan(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const bool is_from_other_band =
        pAd->ScanWdev && HcGetBandByChannel(pAd, Elem->Channel) != HcGetBandByWdev(pAd->ScanWdev);
    if (is_from_other_band)
        APPeerBeaconAction(pAd, Elem);
    else
        APPeerBeaconAtScanAction(pAd, Elem);
}

constexpr StateMachineRow kRows[] = {
    {AP_SYNC_ST_IDLE, AP_SYNC_MSG_PEER_PROBE_REQ, APPeerProbeReqAction},
    {AP_SYNC_ST_IDLE, AP_SYNC_MSG_PEER_BEACON, APPeerBeaconAction},
    {AP_SYNC_ST_IDLE, AP_SYNC_MSG_MLME_SCAN_REQ, APMlmeScanReqAction},
    {AP_SYNC_ST_SCANNING, AP_SYNC_MSG_PEER_BEACON, handle_beacon_during_scan},
    {AP_SYNC_ST_SCANNING, AP_SYNC_MSG_PEER_PROBE_RSP, APPeerBeaconAtScanAction},
    {AP_SYNC_ST_SCANNING, AP_SYNC_MSG_MLME_SCAN_REQ, APInvalidStateWhenScan},
    {AP_SYNC_ST_SCANNING, AP_SYNC_MSG_SCAN_TIMEOUT, APScanTimeoutAction},
    {AP_SYNC_ST_SCANNING, AP_SYNC_MSG_SCAN_CNCL, APScanCnclAction},
};

} // namespace

void APSyncStateMachineInit(VSMP_ADAPTER *pAd, STATE_MACHINE *machine, STATE_MACHINE_FUNC *table)
{
    init_state_machine(machine, table, AP_SYNC_ST_NUM, AP_SYNC_MSG_NUM, kRows, AP_SYNC_ST_IDLE);
    VSMPInitTimer(pAd, &pAd->ScanCtrl.ScanTimer, vsmp_timer_callback<APScanTimeout>, pAd, FALSE);
}

MAC_TABLE_ENTRY *PACInquiry(VSMP_ADAPTER *pAd, u8 wcid)
{
    return wcid < HcGetMaxStaNum(pAd) ? &pAd->MacTab.Content[wcid] : nullptr;
}

s8 strongest_rssi(VSMP_ADAPTER *pAd, const MLME_QUEUE_ELEM *Elem)
{
    const auto rssi = [&](u8 chain) { return ConvertToRssi(pAd, Elem->RxSignal, chain, Elem->Channel); };
    return VSMPMaxRssi(pAd, rssi(0), rssi(1), rssi(2), rssi(3));
}

u8 SupportRate(const u8 *rates, u8 len, const u8 *ext_rates, u8 ext_len, u8 (&out)[RATES_MAX], u8 *highest)
{
    if (!len || len > RATES_MAX) {
        LOG(LOG_SEC, LOG_TRACE, "SUPP_RATES., Len=%d\n", len);
        rates = DEFAULT_RATES;
        len = sizeof DEFAULT_RATES;
    }
    u8 count = 0;
    *highest = 0;
    const auto add = [&](const u8 *list, u8 n) {
        for (u8 i = 0; i < n && count < RATES_MAX; i++) {
            out[count++] = list[i];
            if ((list[i] & 0x7F) > *highest)
                *highest = list[i] & 0x7F;
        }
    };
    add(rates, len);
    add(ext_rates, ext_len);
    return count;
}
