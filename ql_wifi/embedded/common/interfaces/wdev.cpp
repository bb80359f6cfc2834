#include "ql_wifi/embedded/common/interfaces/wdev.h"

#include "ql_wifi/embedded/ap/ap_data.h"
#include "ql_wifi/embedded/ap/client/apcli_frames.h"
#include "ql_wifi/embedded/common/channels/scan.h"
#include "ql_wifi/embedded/common/transmit/fast_path.h"
#include "ql_wifi/embedded/tx_rx/sta_data.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/records/adapter.h"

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

bool wdev_init(VSMP_ADAPTER *pAd, WDEV *wdev, u32 wdev_type, NetDevice *net_dev, s32 func_idx, void *func_dev,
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
        return false;
    }
    return vsmp_wdev_idx_reg(pAd, wdev) >= 0;
}

void wdev_deinit(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    wlan_operate_exit(wdev);
    vsmp_wdev_idx_unreg(pAd, wdev);
}

void wdev_attr_update(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    if (wdev->wdev_type == WDEV_TYPE_AP || wdev->wdev_type == WDEV_TYPE_GO) {
        const u8 *addr = wdev->if_addr;
        AsicSetMbssWdevIfAddr(pAd, wdev->func_idx, wdev->if_addr, OPMODE_AP);
        LOG(LOG_OS, LOG_ERROR, "%s(): wdevId%d = %pM", __func__, wdev->wdev_idx, addr);
        VsmpOSNetDevAddrSet(pAd, wdev->if_dev, addr);
        os_move_mem(wdev->bssid, addr, ADDR_LEN);
    }
    HcAcquireRadioForWdev(pAd, wdev);
}

void wdev_config_init(VSMP_ADAPTER *pAd)
{
    for (WDEV *wdev : pAd->wdev_list)
        if (wdev)
            wlan_config_set_edca_valid(wdev, FALSE);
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

// --- attributes ---------------------------------------------------------------------------------------------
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

// --- stations that support only 802.11b ------------------------------------------------------------------------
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
