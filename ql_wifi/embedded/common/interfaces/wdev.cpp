#include "ql_wifi/embedded/common/interfaces/wdev.h"

#include "ql_wifi/embedded/ap/ap_data.h"
#include "ql_wifi/embedded/ap/client/apcli_frames.h"
#include "ql_wifi/embedded/common/channels/scan.h"
#include "ql_wifi/embedded/common/modes/wmode.h"
#include "ql_wifi/embedded/common/transmit/fast_path.h"
#include "ql_wifi/embedded/tx_rx/sta_data.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/links/wlan_config.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/rx_tracking.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/records/adapter.h"

#include <cstring>

// --- list of interfaces ----------------------------------------------------------------------------------------
static u32 find_wdev_slot(const VSMP_ADAPTER *pAd, const WDEV *held)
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
    u32 slot = find_wdev_slot(pAd, wdev);
    if (slot < WDEV_NUM_MAX) {
        LOG(LOG_OS, LOG_WARN, "wdev(type:%d) already registered and idx(%d) %smatch", wdev->wdev_type, wdev->wdev_idx,
            s32(slot) == wdev->wdev_idx ? "" : "mis");
    } else {
        slot = find_wdev_slot(pAd, nullptr);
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
    const u32 slot = wdev ? find_wdev_slot(pAd, wdev) : WDEV_NUM_MAX;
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

// --- data path functions for each type of interface ------------------------------------------------------------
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

// --- finding an interface --------------------------------------------------------------------------------------
template <class Matches>
static WDEV *search_wdev(VSMP_ADAPTER *pAd, const char *caller, u32 level, Matches matches)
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
    return search_wdev(pAd, __func__, LOG_INFO, [addr](const WDEV *wdev) { return same_addr(wdev->if_addr, addr); });
}

WDEV *WdevSearchByBssid(VSMP_ADAPTER *pAd, const u8 *bssid)
{
    return search_wdev(pAd, __func__, LOG_INFO, [bssid](const WDEV *wdev) { return same_addr(wdev->bssid, bssid); });
}

WDEV *WdevSearchByOmacIdx(VSMP_ADAPTER *pAd, u8 omac_idx)
{
    // An interface that is down keeps its OmacIdx, which may belong to another interface by now.
    return search_wdev(pAd, __func__, LOG_ERROR,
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

const char *wdev_type2str(u32 wdev_type)
{
    constexpr const char *names[] = {"AP", "STA", "ADHOC", "WDS",      "MESH",
                                     "GO", "GC",  "APCLI", "REPEATER", "P2P_DEVICE"};
    for (u32 bit = 0; bit < std::size(names); bit++)
        if (wdev_type == 1u << bit)
            return names[bit];
    return "Unknown";
}

// --- channel width and attributes ------------------------------------------------------------------------------
u8 decide_phy_bw_by_channel(VSMP_ADAPTER *pAd, u8 channel)
{
    const u8 rf = channel_2_rfic(channel);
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
    wlan_config_set_ht_bw(dest, wlan_config_get_configured_ht_bw(source));
    wlan_config_set_vht_bw(dest, wlan_config_get_vht_bw(source));
    wlan_config_set_tx_stream(dest, wlan_config_get_tx_stream(source));
    wlan_config_set_rx_stream(dest, wlan_config_get_rx_stream(source));
    dest->channel = source->channel;

    wlan_operate_set_ht_bw(dest, wlan_operate_get_ht_bw(source));
    wlan_operate_set_vht_bw(dest, wlan_operate_get_vht_bw(source));
    wlan_operate_set_ext_cha(dest, wlan_operate_get_ext_cha(source));
}

// --- stations with limited capabilities ------------------------------------------------------------------------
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
