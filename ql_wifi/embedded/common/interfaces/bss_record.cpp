#include "ql_wifi/embedded/common/interfaces/bss_record.h"

#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/sec_cipher.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/mcu/fw_cmd.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

static constexpr u8 BSS_IDX_NONE = 0xFF;

// Reserves the BSS's previous index ("last") if it is free, otherwise the lowest free index. When a band restarts,
// frames may still wait in the chip with the previous index of their BSS. If another BSS got this index, the frames
// would be sent with its key, or unencrypted.
static u8 GetBssIdx(VSMP_ADAPTER *pAd, u8 last)
{
    BhLock guard{pAd->BssInfoIdxBitMapLock};
    constexpr u32 bits = 8 * sizeof pAd->BssInfoIdxBitMap;
    const u32 num = std::clamp(pAd->chipCap.max_rept_num + WDEV_NUM_MAX + 1, BSS_INFO_IDX_FIRST_MAP, bits);
    u32 idx = last < num && !OS_TEST_BIT(last, pAd->BssInfoIdxBitMap) ? last : 0;
    while (idx < num && OS_TEST_BIT(idx, pAd->BssInfoIdxBitMap))
        idx++;
    if (idx == num) {
        LOG(LOG_OS, LOG_ERROR, "%s: could not find usable BssInfoIdx", __func__);
        return BSS_IDX_NONE;
    }
    OS_SET_BIT(idx, pAd->BssInfoIdxBitMap);
    LOG(LOG_OS, LOG_TRACE, "%s: found non-used BssInfoIdx: %d", __func__, idx);
    return u8(idx);
}

void ReleaseBssIdx(VSMP_ADAPTER *pAd, u32 idx)
{
    if (idx >= 8 * sizeof pAd->BssInfoIdxBitMap)
        return;
    BhLock guard{pAd->BssInfoIdxBitMapLock};
    OS_CLEAR_BIT(idx, pAd->BssInfoIdxBitMap);
}

struct BSS_KIND {
    u32 wdev_type; // WDEV_TYPE_*; 0: the row applies to all types without a row of their own
    u32 NetworkType, ConnectionType;
    // True if the group frames of the BSS need a WCID for their key (group_key), a TR_ENTRY (tr_entry) or a
    // MAC_TABLE_ENTRY (mac_entry).
    bool group_key, tr_entry, mac_entry;
};
static constexpr BSS_KIND kBssKinds[] = {
    {WDEV_TYPE_STA, NETWORK_INFRA, CONN_TYPE_INFRA_STA, true, true, false},
    {WDEV_TYPE_APCLI, NETWORK_INFRA, CONN_TYPE_INFRA_STA, true, true, false},
    {WDEV_TYPE_ADHOC, NETWORK_IBSS, CONN_TYPE_IBSS_ADHOC, true, false, false},
    {WDEV_TYPE_WDS, NETWORK_WDS, CONN_TYPE_WDS, false, false, false},
    {WDEV_TYPE_GO, NETWORK_INFRA, CONN_TYPE_P2P_GO, true, true, true},
    {WDEV_TYPE_GC, NETWORK_P2P, CONN_TYPE_P2P_GC, true, false, false},
    {0, NETWORK_INFRA, CONN_TYPE_INFRA_AP, true, true, true},
};

static const BSS_KIND &bss_kind(u32 wdev_type)
{
    const BSS_KIND *kind = kBssKinds;
    while (kind->wdev_type && kind->wdev_type != wdev_type)
        kind++;
    return *kind;
}

TX_RATE_WORD configured_group_rate(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    if (!is_5g_channel(wdev->channel))
        return pAd->CommonCfg.McastTransmit2G;
    const TX_RATE_WORD rate = pAd->CommonCfg.McastTransmit5G;
    return rate.MODE == MODE_CCK ? TX_RATE_WORD{.MODE = MODE_OFDM} : rate; // 5 GHz has no CCK
}

struct GROUP_RATES {
    TX_RATE_WORD Broadcast, Multicast;
};

// Returns the rates of broadcast and multicast frames. They are no wider than the current width of the BSS, because its
// stations could not receive wider frames.
static GROUP_RATES current_group_rates(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    constexpr u16 highest_vht_at_20 = 8;
    const bool is_5g = is_5g_channel(wdev->channel), cck = wdev->PhyMode & WMODE_B && !is_5g;
    TX_RATE_WORD rate = configured_group_rate(pAd, wdev);
    rate.BW = std::min<u16>(rate.BW, wlan_operate_get_bw(wdev)) & 3;
    if (rate.MODE == MODE_VHT && rate.BW == BW_20)
        rate.MCS = std::min<u16>(rate.MCS, highest_vht_at_20);
    const bool typed = is_5g ? pAd->CommonCfg.McastByCommand5G : pAd->CommonCfg.McastByCommand2G;
    return {typed ? rate : TX_RATE_WORD{.MODE = cck ? MODE_CCK : MODE_OFDM}, rate};
}

static BSS_RADIO bss_radio_of(const WDEV *wdev)
{
    return {.Channel = wdev->channel, .Centre = wdev->CentralChannel, .Width = wlan_operate_get_bw(wdev)};
}

// True: the radio is on the channel of the BSS. False during a scan, and while a channel switch is announced: the
// caller then leaves the previous channel in the BSS record.
static bool is_radio_on_channel(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    return !wdev->csa_count && pAd->LastSwitch[HcGetBandByWdev(wdev)].ControlChannel == wdev->channel;
}

Status send_bss_record_if_changed(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    BSS_INFO_ARGUMENT &kept = wdev->bss_info_argument;
    const auto [broadcast, multicast] = current_group_rates(pAd, wdev);
    const BSS_RADIO radio = is_radio_on_channel(pAd, wdev) ? bss_radio_of(wdev) : kept.Radio;
    const bool same_rates =
        rate_bits(kept.BcTransmit) == rate_bits(broadcast) && rate_bits(kept.McTransmit) == rate_bits(multicast);
    BSS_INFO_ARGUMENT info = kept;
    info.BcTransmit = broadcast;
    info.McTransmit = multicast;
    info.BssInfoFeature = (same_rates ? 0u : BSS_INFO_BROADCAST_INFO) | (radio == kept.Radio ? 0u : BSS_INFO_RF_CH);
    // Sends no update before the firmware has confirmed the whole record. The response to the update would be taken for
    // this confirmation.
    if (kept.State != BSS_INFO_STATE_ACTIVE_ACKED || !info.BssInfoFeature)
        return STATUS_OK;
    if (const Status status = send_with_one_retry([&] { return AsicBssInfoUpdate(pAd, info); }); status != STATUS_OK)
        return status;
    kept.BcTransmit = broadcast;
    kept.McTransmit = multicast;
    kept.Radio = radio;
    return STATUS_OK;
}

void BssInfoArgumentLinker(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    const BSS_KIND &kind = bss_kind(wdev->wdev_type);
    BSS_INFO_ARGUMENT &bss = wdev->bss_info_argument;
    bss.OwnMacIdx = wdev->OmacIdx;
    bss.BssIndex = GetBssIdx(pAd, bss.BssIndex);
    os_move_mem(bss.Bssid, wdev->bssid, ADDR_LEN);
    bss.CipherSuit = SecHWCipherSuitMapping(wdev->SecConfig.PairwiseCipher);
    bss.WmmIdx = HcGetWmmIdx(pAd, wdev);
    bss.pWdev = wdev;

    bss.BssInfoDest = wdev->wdev_type == WDEV_TYPE_WDS ? 2 : 0;
    bss.NetworkType = kind.NetworkType;
    bss.ConnectionType = kind.ConnectionType;
    if (kind.group_key)
        bss.BcMcWlanIdx = HcAcquireGroupKeyWcid(pAd, wdev);
    if (kind.tr_entry)
        TRTableInsertMcastEntry(pAd, bss.BcMcWlanIdx, wdev);
    if (kind.mac_entry)
        MgmtTableSetMcastEntry(pAd, bss.BcMcWlanIdx);

    const auto [broadcast, multicast] = current_group_rates(pAd, wdev);
    bss.BcTransmit = broadcast;
    bss.McTransmit = multicast;
    bss.Radio = bss_radio_of(wdev);
    bss.State = BSS_INFO_STATE_INACTIVE;
}

u8 BssInfoArgumentUnLink(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    BSS_INFO_ARGUMENT &bss = wdev->bss_info_argument;
    ReleaseBssIdx(pAd, bss.BssIndex);
    const u8 released = HcReleaseGroupKeyWcid(pAd, wdev, bss.BcMcWlanIdx);
    bss.State = BSS_INFO_STATE_NONE;
    return released;
}
