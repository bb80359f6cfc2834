#include "ql_wifi/embedded/ap/channel/ap_coexist.h"

#include "ql_wifi/embedded/ap/ap_radio.h"
#include "ql_wifi/embedded/common/channels/set_channel.h"
#include "ql_wifi/embedded/common/start_stop/bringup.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/adapter.h"

namespace {

constexpr u32 DWELL_MS = 300;               // scan time of each channel
constexpr u32 SCAN_VALID_TICKS = 5 * OS_HZ; // BSSs that start within this time share one scan

s32 channel_list_index(const VSMP_ADAPTER *pAd, u8 channel, u32 count)
{
    for (u32 i = 0; i < count; i++)
        if (pAd->ChannelList[i].Channel == channel)
            return s32(i);
    return -1;
}

s32 at_least_0(s32 i) { return i < 0 ? 0 : i; }

struct ScanRange {
    s32 secondary, first, last;
};

// Returns the channels to scan, as indexes into the channel list: the centre of the 40 MHz block, and five channels on
// each side. p: index of the primary channel, n: number of channels, above: true if the secondary channel is above the
// primary channel.
ScanRange coex_scan_range(s32 p, s32 n, bool above)
{
    ScanRange r;
    r.secondary = above ? (p + 4 < n ? p + 4 : n - 1) : at_least_0(p - 4);
    r.first = at_least_0((above ? p : r.secondary) - 3);
    const s32 last = (above ? r.secondary : p) + 3;
    r.last = last < n ? last : n - 1;
    return r;
}

void scan_channels_passively(VSMP_ADAPTER *pAd, const ScanRange &range)
{
    LOG(LOG_SEC, LOG_TRACE, "Ready to do passive scanning for Channel[%d] to Channel[%d]!\n",
        pAd->ChannelList[range.first].Channel, pAd->ChannelList[range.last].Channel);
    pAd->bBssCoexScanning = TRUE;
    for (s32 i = range.first; i <= range.last; i++) {
        const u8 channel = pAd->ChannelList[i].Channel;
        AsicSetChannel(pAd, channel, BW_20, channel, TRUE);
        LOG(LOG_SEC, LOG_ERROR, "SYNC - BBP R4 to 20MHz.l\n");
        if (may_sleep())
            msleep(DWELL_MS);
        else
            VsmpOsMsDelay(DWELL_MS);
    }
    pAd->bBssCoexScanning = FALSE;
}

bool would_disturb_other_networks(const VSMP_ADAPTER *pAd, const ScanRange &range, s32 p)
{
    bool suffer = false;
    for (s32 i = range.first; i <= range.last; i++) {
        const CHANNEL_ENTRY &entry = pAd->ChannelList[i];
        LOG(LOG_SEC, LOG_TRACE, "Channel[Idx=%d, Ch=%d].bEffectedChannel=0x%x!\n", i, entry.Channel,
            entry.bEffectedChannel);
        if (entry.bEffectedChannel & (OBSS_HT | OBSS_LEGACY) && i != p) {
            LOG(LOG_SEC, LOG_TRACE, "needFallBack=TRUE due to OP/OT!\n");
            suffer = true;
        }
        if (entry.bEffectedChannel & OBSS_SECONDARY && i != range.secondary) {
            LOG(LOG_SEC, LOG_TRACE, "needFallBack=TRUE due to OS!\n");
            suffer = true;
        }
    }
    return suffer;
}

bool was_scanned_recently(const VSMP_ADAPTER *pAd, u8 channel, u8 side)
{
    return pAd->CoexScanChannel == channel && pAd->CoexScanSecondarySide == side &&
           VSMP_GetCurrentSystemTime(nullptr) - pAd->CoexScanTime < SCAN_VALID_TICKS;
}

// Returns another BSS that is up on the same channel and is configured for 40 MHz, or null.
const WDEV *find_40mhz_bss_on_channel(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    for (const MBSS_ENTRY &bss : bss_list(pAd))
        if (&bss.wdev != wdev && bss.wdev.bss_ready && bss.wdev.channel == wdev->channel &&
            wlan_config_get_ht_bw(&bss.wdev) == HT_BW_40M)
            return &bss.wdev;
    return nullptr;
}

void narrow_bss_to_20mhz(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    wlan_operate_set_ht_bw(wdev, HT_BW_20M);
    wlan_operate_set_ext_cha(wdev, EXT_CHA_NONE);
    HcBbpSetBwByChannel(pAd, BW_20, wdev->channel);
}

// Narrows the BSS to 20 MHz, and requests 20 MHz for the other BSSs from the next DTIM beacon on.
void narrow_bss_and_request_20mhz(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    pAd->CoexFallbackTo20 = TRUE;
    pAd->BSSCoexist2040 |= COEX_20M_REQUEST;
    pAd->CoexFlags |= COEX_WIDTH_CHANGED;
    narrow_bss_to_20mhz(pAd, wdev);
}

// Enables interrupts and the DMA rings, which are otherwise off until the start is complete. The scan needs them to
// receive the beacons of other networks.
void enable_rx_and_tx_for_scan(VSMP_ADAPTER *pAd)
{
    if (!flags_any(&pAd->Flags, fVSMP_ADAPTER_START_UP)) {
        LOG(LOG_SEC, LOG_TRACE, "Card still not enable Tx/Rx, enable it now!\n");
        enable_interrupts(pAd);
        flags_set(&pAd->Flags, fVSMP_ADAPTER_START_UP);
    }
    VSMPEnableRxTx(pAd);
}

void scan_for_overlapping_networks(VSMP_ADAPTER *pAd, const ScanRange &range)
{
    for (s32 i = 0; i < pAd->ChannelListNum2G; i++)
        pAd->ChannelList[i].bEffectedChannel = 0;
    pAd->BssCoexApCnt = 0;
    const bool may_have_requests = pAd->MacTab.Size || pAd->CoexFlags & COEX_FALLBACK_RUNNING;
    if (!may_have_requests) // otherwise an old request for 20 MHz would never end
        pAd->BSSCoexist2040 = 0;
    enable_rx_and_tx_for_scan(pAd);
    scan_channels_passively(pAd, range);
}

} // namespace

void APOverlappingBSSScan(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    if (!(wdev->PhyMode & WMODE_2G))
        return;
    if (!(wdev->PhyMode & (WMODE_GN | WMODE_AN)) || wlan_operate_get_ht_bw(wdev) == HT_BW_20M) {
        LOG(LOG_SEC, LOG_TRACE, "The wdev->PhyMode=%d, BW=%d, didn't need channel adjustment!\n", wdev->PhyMode,
            wlan_operate_get_ht_bw(wdev));
        return;
    }
    const s32 n = pAd->ChannelListNum2G, p = channel_list_index(pAd, wdev->channel, u32(n));
    if (p < 0) {
        LOG(LOG_SEC, LOG_ERROR, "2.4GHz: Cannot found the Control Channel(%d) in ChannelList, something wrong?\n",
            wdev->channel);
        return;
    }
    const u8 channel = wdev->channel, side = wlan_operate_get_ext_cha(wdev);
    const WDEV *running = pAd->CoexScanChannel == channel ? find_40mhz_bss_on_channel(pAd, wdev) : nullptr;
    if (running) {
        // The new BSS takes the present width of the running BSS. This width is newer than the result of the last scan,
        // and a new scan would interrupt the running BSS. From 20 MHz, both BSSs return to 40 MHz together.
        if (wlan_operate_get_ht_bw(running) == HT_BW_20M)
            narrow_bss_to_20mhz(pAd, wdev);
        return;
    }
    const ScanRange range = coex_scan_range(p, n, side == EXT_CHA_ABOVE);
    if (!was_scanned_recently(pAd, channel, side)) {
        scan_for_overlapping_networks(pAd, range);
        pAd->CoexScanNeeds20MHz =
            would_disturb_other_networks(pAd, range, p) && pAd->BssCoexApCnt > pAd->CommonCfg.BssCoexApCntThr;
        pAd->CoexScanChannel = channel;
        pAd->CoexScanSecondarySide = side;
        pAd->CoexScanTime = VSMP_GetCurrentSystemTime(nullptr);
    }
    if (pAd->CoexScanNeeds20MHz)
        narrow_bss_and_request_20mhz(pAd, wdev);
}

bool GetBssCoexEffectedChRange(VSMP_ADAPTER *pAd, WDEV *wdev, COEX_RANGE *range, u8 channel)
{
    os_zero_mem(range, sizeof *range);
    const s32 n = pAd->ChannelListNum, i = channel_list_index(pAd, channel, u32(n));
    const bool is_5g = is_5g_channel(channel), above = wlan_operate_get_ext_cha(wdev) == EXT_CHA_ABOVE;
    if (i < 0) {
        if (is_5g)
            LOG(LOG_SEC, LOG_ERROR, "5GHz: Cannot found the CtrlCh(%d) in ChList, something wrong?\n", channel);
        else
            LOG(LOG_SEC, LOG_ERROR, "2.4GHz: Didn't found valid channel range, Ch index=%d, ChListNum=%d, CtrlCh=%d\n",
                i, n, channel);
        return false;
    }
    range->control = u8(i);
    const s32 step = is_5g ? 1 : 4; // distance of the secondary channel in the channel list
    const s32 secondary = above ? i + step : i - step;
    if (secondary < 0 || secondary >= n)
        return true;
    range->secondary = u8(secondary);
    if (is_5g) {
        range->first = u8(above ? i : secondary);
        range->last = u8(above ? secondary : i);
    } else {
        const s32 centre = above ? i + 2 : i - 2;
        range->first = u8(at_least_0(centre - 5));
        range->last = u8(centre + 5 < n ? centre + 5 : n - 1);
    }
    const auto ch = [pAd](u8 index) { return pAd->ChannelList[index].Channel; };
    LOG(LOG_SEC, LOG_TRACE,
        is_5g ? "5.0GHz: Found CtrlCh idx(%d) from the ChList, ExtCh=%s, PriCh=[Idx:%d, CH:%d], SecCh=[Idx:%d, CH:%d], "
                "effected Ch=[CH:%d~CH:%d]!\n"
              : "2.4GHz: Found CtrlCh idx(%d) from the ChList, ExtCh=%s, PriCh=[Idx:%d, CH:%d], SecCh=[Idx:%d, CH:%d], "
                "effected Ch=[CH:%d~CH:%d]!\n",
        i, above ? "ABOVE" : "BELOW", range->control, ch(range->control), range->secondary, ch(range->secondary),
        ch(range->first), ch(range->last));
    return true;
}
