#include "ql_wifi/embedded/common/interfaces/wdev.h"

#include "ql_wifi/embedded/ap/ap_data.h"
#include "ql_wifi/embedded/ap/client/ap_apcli_inf.h"
#include "ql_wifi/embedded/common/channels/scan.h"
#include "ql_wifi/embedded/common/modes/wmode.h"
#include "ql_wifi/embedded/common/transmit/fast_path.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/sec_cipher.h"
#include "ql_wifi/embedded/tx_rx/sta_data.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/links/wlan_config.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/hw_ctrl/resources/rx_tracking.h"
#include "ql_wifi/os/linux/event.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>
#include <cstring>

// --- the registry ----------------------------------------------------------------------------------------------
static u32 find_slot(const VSMP_ADAPTER *pAd, const WDEV *held)
{
    u32 slot = 0;
    while (slot < WDEV_NUM_MAX && pAd->wdev_list[slot] != held)
        slot++;
    return slot;
}

int vsmp_wdev_idx_reg(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    if (!wdev)
        return -1;

    BhLock guard{pAd->WdevListLock};
    u32 slot = find_slot(pAd, wdev);
    if (slot < WDEV_NUM_MAX) {
        LOG(LOG_OS, LOG_WARN, "wdev(type:%d) already registered and idx(%d) %smatch", wdev->wdev_type, wdev->wdev_idx,
            s32(slot) == wdev->wdev_idx ? "" : "mis");
    } else {
        slot = find_slot(pAd, nullptr);
        if (slot < WDEV_NUM_MAX) {
            pAd->wdev_list[slot] = wdev;
            RxTrackingInit(wdev);
            LOG(LOG_OS, LOG_ERROR, "%s::Assign wdev_idx=%d with OmacIdx = %d", __func__, slot, wdev->OmacIdx);
        }
    }

    wdev->wdev_idx = s8(slot);
    if (slot == WDEV_NUM_MAX)
        return -1;
    LOG(LOG_OS, LOG_ERROR, "Assign wdev_idx=%d", slot);
    return int(slot);
}

int vsmp_wdev_idx_unreg(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    BhLock guard{pAd->WdevListLock};
    const u32 slot = wdev ? find_slot(pAd, wdev) : WDEV_NUM_MAX;
    if (slot < WDEV_NUM_MAX) {
        pAd->wdev_list[slot] = nullptr;
        LOG(LOG_OS, LOG_WARN, "unregister wdev(type:%d, idx:%d) from wdev_list", wdev->wdev_type, wdev->wdev_idx);
        wdev->wdev_idx = WDEV_NUM_MAX;
        return 0;
    }

    if (wdev)
        LOG(LOG_OS, LOG_ERROR, "Cannot found wdev(%p, type:%d, idx:%d) in wdev_list", wdev, wdev->wdev_type,
            wdev->wdev_idx);
    LOG(LOG_OS, LOG_ERROR, "Dump wdev_list:");
    for (u32 idx = 0; idx < WDEV_NUM_MAX; idx++)
        LOG(LOG_OS, LOG_ERROR, "Idx %d: 0x%p", idx, pAd->wdev_list[idx]);
    return -1;
}

// --- an interface's operations, by type ------------------------------------------------------------------------
static void install_ap_ops(WDEV *wdev)
{
    wdev->tx_pkt_checker = ApAllowToSendPacket;
    wdev->tx_pkt_handle = APSendPacket;
    wdev->wdev_hard_tx = APHardTransmit;
    wdev->rx_pkt_allowed = APRxPktAllow;
    wdev->rx_ps_handle = APRxPsHandle;
    wdev->rx_pkt_foward = APRxFowardHandle;
    wdev->tx_pkt_ct_handle = FullOffloadFrameTx;
}

static void install_apcli_ops(WDEV *wdev)
{
    wdev->tx_pkt_checker = ApCliAllowToSendPacket;
    wdev->tx_pkt_handle = APSendPacket;
    wdev->wdev_hard_tx = APHardTransmit;
    wdev->rx_pkt_allowed = sta_rx_pkt_allow;
    wdev->rx_ps_handle = nullptr;
    wdev->rx_pkt_foward = sta_rx_fwd_hnd;
    wdev->tx_pkt_ct_handle = FullOffloadFrameTx;
}

void wdev_protect_init(WDEV *wdev) { os_zero_mem(wdev->protection, sizeof wdev->protection); }

int wdev_init(VSMP_ADAPTER *pAd, WDEV *wdev, u32 wdev_type, NetDevice *net_dev, s32 func_idx, void *func_dev,
              VSMP_ADAPTER *owner)
{
    wdev->func_idx = u8(func_idx);
    wdev->func_dev = func_dev;
    wdev->sys_handle = owner;
    wdev->wdev_type = wdev_type;
    wdev->if_dev = net_dev;
    wdev->tr_tb_idx = 0xFF;
    wdev->ForbidTx = FORBID_TX_NOT_READY;
    wdev->reset_word = 0;
    wdev->reset_byte = 0;
    wdev_protect_init(wdev);
    wlan_operate_init(wdev);

    switch (wdev_type) {
    case WDEV_TYPE_AP:
    case WDEV_TYPE_GO:
        install_ap_ops(wdev);
        break;
    case WDEV_TYPE_APCLI:
        install_apcli_ops(wdev);
        os_move_mem(wdev->if_addr, pAd->CurrentAddress, ADDR_LEN);
        wdev->rate_mode = 7;
        break;
    default:
        LOG(LOG_OS, LOG_ERROR, "%s: Unknow wdev type(%d)", __func__, wdev_type);
        return FALSE;
    }
    return vsmp_wdev_idx_reg(pAd, wdev) < 0 ? FALSE : TRUE;
}

int wdev_deinit(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    wlan_operate_exit(wdev);
    vsmp_wdev_idx_unreg(pAd, wdev);
    return TRUE;
}

int wdev_attr_update(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    if (wdev->wdev_type == WDEV_TYPE_AP || wdev->wdev_type == WDEV_TYPE_GO) {
        const u8 *addr = wdev->if_addr;
        AsicSetMbssWdevIfAddr(pAd, wdev->func_idx, wdev->if_addr, OPMODE_AP);
        LOG(LOG_OS, LOG_ERROR, "%s(): wdevId%d = %pM", __func__, wdev->wdev_idx, addr);
        VsmpOSNetDevAddrSet(pAd, wdev->if_dev, addr);
        os_move_mem(wdev->bssid, addr, ADDR_LEN);
    }
    HcAcquireRadioForWdev(pAd, wdev);
    return TRUE;
}

int wdev_config_init(VSMP_ADAPTER *pAd)
{
    for (WDEV *wdev : pAd->wdev_list)
        if (wdev)
            wlan_config_set_edca_valid(wdev, FALSE);
    return TRUE;
}

void wdev_if_up_down(VSMP_ADAPTER *pAd, NetDevice *net_dev, u8 up)
{
    const WDEV *scans = pAd->ScanCtrl.PartialScan.pwdev;
    if (!up && scans && scans->if_dev == net_dev)
        PartialScanInit(pAd);
    BhLock guard{pAd->WdevListLock};
    for (WDEV *wdev : pAd->wdev_list)
        if (wdev && wdev->if_dev == net_dev)
            wdev->if_up_down_state = up;
}

// --- the BSS record --------------------------------------------------------------------------------------------
static constexpr u8 BSS_IDX_NONE = 0xFF;

static u8 GetBssIdx(VSMP_ADAPTER *pAd)
{
    BhLock guard{pAd->BssInfoIdxBitMapLock};
    constexpr u32 bits = 8 * sizeof pAd->BssInfoIdxBitMap;
    const u32 num = std::clamp(pAd->chipCap.max_rept_num + WDEV_NUM_MAX + 1, BSS_INFO_IDX_FIRST_MAP, bits);
    for (u32 idx = 0; idx < num; idx++) {
        if (OS_TEST_BIT(idx, pAd->BssInfoIdxBitMap))
            continue;
        OS_SET_BIT(idx, pAd->BssInfoIdxBitMap);
        LOG(LOG_OS, LOG_TRACE, "%s: found non-used BssInfoIdx: %d", __func__, idx);
        return u8(idx);
    }
    LOG(LOG_OS, LOG_ERROR, "%s: could not find usable BssInfoIdx", __func__);
    return BSS_IDX_NONE;
}

void ReleaseBssIdx(VSMP_ADAPTER *pAd, u32 idx)
{
    if (idx >= 8 * sizeof pAd->BssInfoIdxBitMap)
        return;
    BhLock guard{pAd->BssInfoIdxBitMapLock};
    OS_CLEAR_BIT(idx, pAd->BssInfoIdxBitMap);
}

struct BSS_KIND {
    u32 wdev_type; // 0: every other
    u32 NetworkType, ConnectionType;
    bool group_key, tr_entry, mac_entry; // what its group frames need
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

TX_RATE_WORD group_rate(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    if (!is_5g_channel(wdev->channel))
        return pAd->CommonCfg.McastTransmit2G;
    const TX_RATE_WORD rate = pAd->CommonCfg.McastTransmit5G;
    return rate.MODE == MODE_CCK ? TX_RATE_WORD{.MODE = MODE_OFDM} : rate; // CCK can't be sent there
}

struct GROUP_RATES {
    TX_RATE_WORD Broadcast, Multicast;
};

// Nobody in a narrow BSS hears anything wider.
static GROUP_RATES group_rates_in_force(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    constexpr u16 highest_vht_at_20 = 8;
    const bool is_5g = is_5g_channel(wdev->channel), cck = wdev->PhyMode & WMODE_B && !is_5g;
    TX_RATE_WORD rate = group_rate(pAd, wdev);
    rate.BW = std::min<u16>(rate.BW, wlan_operate_get_bw(wdev)) & 3;
    if (rate.MODE == MODE_VHT && rate.BW == BW_20)
        rate.MCS = std::min<u16>(rate.MCS, highest_vht_at_20);
    const bool typed = is_5g ? pAd->CommonCfg.McastTyped5G : pAd->CommonCfg.McastTyped2G;
    return {typed ? rate : TX_RATE_WORD{.MODE = cck ? MODE_CCK : MODE_OFDM}, rate};
}

static BSS_RADIO radio_of(const WDEV *wdev)
{
    return {.Channel = wdev->channel, .Centre = wdev->CentralChannel, .Width = wlan_operate_get_bw(wdev)};
}

// While a move is announced, and during a scan, the radio is somewhere else.
static bool has_arrived(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    return !wdev->csa_count && pAd->LastSwitch[HcGetBandByWdev(wdev)].ControlChannel == wdev->channel;
}

int renew_bss_record(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    BSS_INFO_ARGUMENT &kept = wdev->bss_info_argument;
    const auto [broadcast, multicast] = group_rates_in_force(pAd, wdev);
    const BSS_RADIO radio = has_arrived(pAd, wdev) ? radio_of(wdev) : kept.Radio;
    const bool same_rates =
        rate_bits(kept.BcTransmit) == rate_bits(broadcast) && rate_bits(kept.McTransmit) == rate_bits(multicast);
    BSS_INFO_ARGUMENT info = kept;
    info.BcTransmit = broadcast;
    info.McTransmit = multicast;
    info.BssInfoFeature = (same_rates ? 0u : BSS_INFO_BROADCAST_INFO) | (radio == kept.Radio ? 0u : BSS_INFO_RF_CH);
    if (kept.State < BSS_INFO_STATE_ACTIVE || !info.BssInfoFeature)
        return STATUS_OK;
    if (kept.State == BSS_INFO_STATE_ACTIVE) { // an answer to this would pass for one to the whole record
        wdev->bcn_buf.TellAgain = TRUE;
        return STATUS_OK;
    }
    const int status = AsicBssInfoUpdate(pAd, info);
    if (status != STATUS_OK) { // or its answer was lost
        kept.Radio.Channel = 0;
        wdev->bcn_buf.TellAgain = TRUE;
        return status;
    }
    kept.BcTransmit = broadcast;
    kept.McTransmit = multicast;
    kept.Radio = radio;
    return STATUS_OK;
}

int BssInfoArgumentLinker(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    const BSS_KIND &kind = bss_kind(wdev->wdev_type);
    BSS_INFO_ARGUMENT &bss = wdev->bss_info_argument;
    bss.OwnMacIdx = wdev->OmacIdx;
    bss.BssIndex = GetBssIdx(pAd);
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

    const auto [broadcast, multicast] = group_rates_in_force(pAd, wdev);
    bss.BcTransmit = broadcast;
    bss.McTransmit = multicast;
    bss.Radio = radio_of(wdev);
    bss.State = BSS_INFO_STATE_INACTIVE;
    return TRUE;
}

u8 BssInfoArgumentUnLink(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    BSS_INFO_ARGUMENT &bss = wdev->bss_info_argument;
    ReleaseBssIdx(pAd, bss.BssIndex);
    const u8 released = HcReleaseGroupKeyWcid(pAd, wdev, bss.BcMcWlanIdx);
    bss.State = BSS_INFO_STATE_NONE;
    return released;
}

// --- looking one up --------------------------------------------------------------------------------------------
template <class Matches>
static WDEV *search(VSMP_ADAPTER *pAd, const char *caller, u32 level, Matches matches)
{
    BhLock guard{pAd->WdevListLock};
    for (WDEV *wdev : pAd->wdev_list)
        if (wdev && matches(wdev))
            return wdev;
    LOG(LOG_OS, level, "%s: can not find registered wdev", caller);
    return nullptr;
}

static bool same_addr(const u8 *a, const u8 *b) { return std::memcmp(a, b, ADDR_LEN) == 0; }

WDEV *WdevSearchByAddress(VSMP_ADAPTER *pAd, const u8 *addr)
{
    return search(pAd, __func__, LOG_INFO, [addr](const WDEV *wdev) { return same_addr(wdev->if_addr, addr); });
}

WDEV *WdevSearchByBssid(VSMP_ADAPTER *pAd, const u8 *bssid)
{
    return search(pAd, __func__, LOG_INFO, [bssid](const WDEV *wdev) { return same_addr(wdev->bssid, bssid); });
}

WDEV *WdevSearchByOmacIdx(VSMP_ADAPTER *pAd, u8 omac_idx)
{
    // A closed interface keeps its index, which may be another's by now.
    return search(pAd, __func__, LOG_ERROR,
                  [omac_idx](const WDEV *wdev) { return wdev->pHObj && wdev->OmacIdx == omac_idx; });
}

WDEV *WdevSearchByWcid(VSMP_ADAPTER *pAd, u8 wcid)
{
    if (wcid < MAX_LEN_OF_TR_TABLE)
        return pAd->MacTab.tr_entry[wcid].wdev;
    LOG(LOG_OS, LOG_ERROR, "%s: can not a valid wdev by wcid (%u)", __func__, wcid);
    return nullptr;
}

WDEV *get_wdev_by_idx(VSMP_ADAPTER *pAd, u32 idx)
{
    if (idx >= APCLI_IDX_BASE && idx < APCLI_IDX_BASE + MAX_APCLI_NUM)
        return &pAd->ApCfg.ApCliTab[idx - APCLI_IDX_BASE].wdev;
    if (idx < pAd->ApCfg.BssidNum && idx < pAd->chipCap.bcn_slot_num && idx < MAX_MBSSID_NUM)
        return &pAd->ApCfg.MBSSID[idx].wdev;
    LOG(LOG_MGMT, LOG_ERROR, "get_wdev_by_idx: invalid idx(%d)", idx);
    return nullptr;
}

WDEV *get_wdev_by_ioctl_idx_and_iftype(VSMP_ADAPTER *pAd, u32 idx, u32 if_type)
{
    if (if_type == IOCTL_IF_TYPE_APCLI)
        idx += APCLI_IDX_BASE;
    else if (if_type != IOCTL_IF_TYPE_MAIN && if_type != IOCTL_IF_TYPE_MBSS)
        LOG(LOG_TX, LOG_ERROR, "%s: can not find ioctl_if_type(%d), if_idx(%d)", __func__, if_type, idx);
    return get_wdev_by_idx(pAd, idx);
}

NetDevice *get_netdev_from_bssid(VSMP_ADAPTER *pAd, u32 wdev_idx)
{
    const WDEV *wdev = wdev_at(pAd, wdev_idx);
    NetDevice *dev_p = wdev ? wdev->if_dev : nullptr;
    ASSERT_TEXT(dev_p, "(dev_p != NULL)");
    return dev_p;
}

// --- the target of a request -----------------------------------------------------------------------------------
struct IOCTL_TARGET {
    u32 idx;
    SEC_CONFIG *sec; // null: none
};

static bool find_bss(VSMP_ADAPTER *pAd, const IOCTL_TARGET_QUERY *query, IOCTL_TARGET *target)
{
    if (std::strcmp(VsmpOsGetNetDevName(query->if_dev), VsmpOsGetNetDevName(pAd->net_dev)) == 0)
        return true;

    for (u32 idx = 1; idx < pAd->ApCfg.BssidNum && idx < MAX_MBSSID_NUM; idx++) {
        if (pAd->ApCfg.MBSSID[idx].wdev.if_dev != query->net_dev)
            continue;
        if (idx >= pAd->chipCap.bcn_slot_num) {
            LOG(LOG_OS, LOG_ERROR, "%s> Error! apidx = %d > MAX_MBSSID_NUM!", "VSMP_AP_IoctlPrepare", idx);
            idx = 0;
        }
        *target = {idx, &pAd->ApCfg.MBSSID[idx].wdev.SecConfig};
        return true;
    }
    return false;
}

static bool find_client_link(VSMP_ADAPTER *pAd, const IOCTL_TARGET_QUERY *query, IOCTL_TARGET *target)
{
    for (u32 idx = 0; idx < MAX_APCLI_NUM; idx++) {
        WDEV &wdev = pAd->ApCfg.ApCliTab[idx].wdev;
        if (wdev.if_dev != query->net_dev)
            continue;
        *target = {idx, &wdev.SecConfig};
        return true;
    }
    return false;
}

int VSMP_AP_IoctlPrepare(VSMP_ADAPTER *pAd, IOCTL_TARGET_QUERY *query)
{
    if (query->pData && !flags_any(&pAd->Flags, fVSMP_ADAPTER_INITIALIZED)) {
        VsPrivIoctlSetVal(); // its handler would reach into what a close has taken down
        return -T_ENETDOWN;
    }

    OS_HANDLE *os = pAd->OS_Handle;
    IOCTL_TARGET target = {};
    os->pSecConfig = nullptr;
    switch (query->priv_flags) {
    case IOCTL_IF_TYPE_MAIN:
        target.sec = &pAd->ApCfg.MBSSID[0].wdev.SecConfig;
        break;
    case IOCTL_IF_TYPE_MBSS:
        if (!find_bss(pAd, query, &target))
            return -T_ENETDOWN;
        break;
    case IOCTL_IF_TYPE_APCLI:
        if (!find_client_link(pAd, query, &target))
            return -T_ENETDOWN;
        break;
    default:
        return -T_EOPNOTSUPP;
    }

    os->ioctl_if_type = u16(query->priv_flags);
    os->ioctl_if = u8(target.idx);
    os->pSecConfig = target.sec;
    query->index = target.idx;
    return 0;
}

APCLI_ENTRY *link_of_request(VSMP_ADAPTER *pAd)
{
    const OS_HANDLE &os = *pAd->OS_Handle;
    const bool is_link = os.ioctl_if_type == IOCTL_IF_TYPE_APCLI && os.ioctl_if < MAX_APCLI_NUM;
    return is_link ? &pAd->ApCfg.ApCliTab[os.ioctl_if] : nullptr;
}

MBSS_ENTRY *bss_of_request(VSMP_ADAPTER *pAd)
{
    const OS_HANDLE &os = *pAd->OS_Handle;
    const bool is_bss = os.ioctl_if_type != IOCTL_IF_TYPE_APCLI && os.ioctl_if < MAX_MBSSID_NUM;
    return is_bss ? &pAd->ApCfg.MBSSID[os.ioctl_if] : nullptr;
}

MBSS_ENTRY *bss_numbered_like_request(VSMP_ADAPTER *pAd)
{
    const u32 idx = pAd->OS_Handle->ioctl_if;
    return idx < pAd->ApCfg.BssidNum ? &pAd->ApCfg.MBSSID[idx] : nullptr;
}

WDEV *wdev_of_request(VSMP_ADAPTER *pAd)
{
    if (APCLI_ENTRY *link = link_of_request(pAd))
        return &link->wdev;
    MBSS_ENTRY *bss = bss_of_request(pAd);
    return bss ? &bss->wdev : nullptr;
}

WSC_CTRL *wsc_of_request(VSMP_ADAPTER *pAd)
{
    if (APCLI_ENTRY *link = link_of_request(pAd))
        return &link->WscControl;
    MBSS_ENTRY *bss = bss_of_request(pAd);
    return bss ? &bss->WscControl : nullptr;
}

const char *wdev_type2str(u32 wdev_type)
{
    constexpr const char *names[] = {"AP", "STA", "ADHOC", "WDS",      "MESH",
                                     "GO", "GC",  "APCLI", "REPEATER", "P2P_DEVICE"};
    for (u32 bit = 0; bit < std::size(names); bit++)
        if (wdev_type == 1u << bit)
            return names[bit];
    return "Unknown";
}

// --- bandwidth and attributes ----------------------------------------------------------------------------------
u8 decide_phy_bw_by_channel(VSMP_ADAPTER *pAd, u8 channel)
{
    const u8 rf = is_5g_channel(channel) ? RF_CAP_5G : RF_CAP_2G;
    u8 widest = BW_20;
    for (WDEV *wdev : pAd->wdev_list) {
        if (!wdev || wlan_operate_get_state(wdev) != WLAN_OPER_STATE_OPEN || !(wmode_2_rfic(wdev->PhyMode) & rf))
            continue;
        const u8 bw = wlan_operate_get_bw(wdev);
        if (bw > widest)
            widest = bw;
    }
    return rf == RF_CAP_2G && widest != BW_20 ? u8(BW_40) : widest;
}

void update_att_from_wdev(WDEV *dest, WDEV *source)
{
    if (wlan_config_get_ext_cha(dest) == EXT_CHA_UNASSIGNED)
        wlan_config_set_ext_cha(dest, wlan_config_get_ext_cha(source));
    wlan_config_set_ht_stbc(dest, wlan_config_get_ht_stbc(source));
    wlan_config_set_ht_ldpc(dest, wlan_config_get_ht_ldpc(source));
    wlan_config_set_vht_stbc(dest, wlan_config_get_vht_stbc(source));
    wlan_config_set_vht_ldpc(dest, wlan_config_get_vht_ldpc(source));
    wlan_config_set_ht_bw(dest, wlan_config_get_wanted_ht_bw(source));
    wlan_config_set_vht_bw(dest, wlan_config_get_vht_bw(source));
    wlan_config_set_tx_stream(dest, wlan_config_get_tx_stream(source));
    wlan_config_set_rx_stream(dest, wlan_config_get_rx_stream(source));
    dest->channel = source->channel;

    wlan_operate_set_ht_bw(dest, wlan_operate_get_ht_bw(source));
    wlan_operate_set_vht_bw(dest, wlan_operate_get_vht_bw(source));
    wlan_operate_set_ext_cha(dest, wlan_operate_get_ext_cha(source));
}

// --- stations that need consideration --------------------------------------------------------------------------
int tx_check_for_agg_adjust(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry)
{
    return pAd->TxAggAdjsut && entry && entry->HtMcsSet[3] == 0 && entry->SupportVHTMCS4SS == 0 ? TRUE : FALSE;
}

u16 nonerp_sta_num(MAC_TABLE_ENTRY *entry, u8 leaves)
{
    u16 &count = entry->wdev->non_erp_sta;
    const bool counts = entry->Sst == SST_ASSOC && entry->MaxHTPhyMode.MODE == MODE_CCK;
    if (leaves && entry->NonErpCounted) {
        entry->NonErpCounted = FALSE;
        count--;
    } else if (!leaves && counts && !entry->NonErpCounted) {
        entry->NonErpCounted = TRUE;
        count++;
    }
    return count;
}

int nonerp_protection(const WDEV *wdev) { return wdev->non_erp_sta ? TRUE : FALSE; }
