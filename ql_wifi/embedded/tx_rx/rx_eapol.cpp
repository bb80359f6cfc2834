#include "ql_wifi/embedded/tx_rx/rx_eapol.h"

#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/security/wpa/wpa.h"
#include "ql_wifi/embedded/tx_rx/rx_dispatch.h"
#include "ql_wifi/embedded/tx_rx/rx_frame.h"
#include "ql_wifi/embedded/tx_rx/rx_indicate.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"

namespace {

constexpr u32 HEADER_LEN = 24;        // 802.11 header without QoS control
constexpr u32 PACKET_TYPE_OFFSET = 9; // offset of the EAPOL packet type in the frame's body

bool is_ap(const WDEV *wdev) { return wdev->wdev_type == WDEV_TYPE_AP || wdev->wdev_type == WDEV_TYPE_GO; }

bool is_eapol(const RX_BLK *pRxBlk)
{
    constexpr u32 shortest = 12;
    constexpr u8 last_type = 4;
    const FrameView body{{pRxBlk->pData, pRxBlk->DataSize}};
    if (!body.has(shortest))
        LOG(LOG_RX, LOG_ERROR, "pkts size too small\n");
    else if (!has_snap_header(body.left, SNAP_802_1H))
        LOG(LOG_RX, LOG_ERROR, "no SNAP_802_1H parameter\n");
    else if (body.get_be16(6) != ETHER_EAPOL)
        LOG(LOG_RX, LOG_ERROR, "no EAPOL parameter\n");
    else if (body.byte(PACKET_TYPE_OFFSET) > last_type)
        LOG(LOG_RX, LOG_ERROR, "Unknown EAP type(%d)\n", body.byte(PACKET_TYPE_OFFSET));
    else
        return true;
    return false;
}

// True: the frame belongs to an 802.1X authentication, which the daemon in user space handles. EAPOL-Key frames of a
// station that is already authorized are for the driver, for example the answer to a new group key. This also holds
// while the station authenticates again.
bool is_for_8021x_daemon(const MAC_TABLE_ENTRY *entry, const RX_BLK *pRxBlk, bool was_authorized)
{
    const SEC_CONFIG &sec = entry->SecConfig;
    if (entry->EntryType != ENTRY_TYPE_STA_CLIENT || sec.Handshake.WpaState >= WPA_STATE_EAP_SUCCESS ||
        (was_authorized && pRxBlk->pData[PACKET_TYPE_OFFSET] == EAPOL_PACKET_KEY))
        return false;
    return sec.AuthMode & AKM_WPA || (sec.AuthMode & AKM_WPA2 && entry->PMKIDCacheIdx == PMKID_CACHE_NONE) ||
           sec.IEEE8021X == 1;
}

// True: the frame is addressed to the access point, or to the group address of 802.1X. Frames of an unauthorized
// station to other addresses must not reach the network stack: bridge and switches would learn the sender's address,
// which may belong to another device.
bool is_for_authenticator(const RX_BLK *pRxBlk, const WDEV *wdev)
{
    constexpr u8 pae_group_address[ADDR_LEN] = {0x01, 0x80, 0xC2, 0, 0, 0x03};
    return same_address(pRxBlk->Addr3, wdev->bssid) || same_address(pRxBlk->Addr3, pae_group_address);
}

// True: the station may have associated only to get the WEP key by WPS. With WEP, no handshake shows when the station
// has the key.
bool may_lack_wep_key(const MAC_TABLE_ENTRY *entry, const WDEV *wdev)
{
    return entry->WscCapable && entry->SecConfig.PairwiseCipher & CIPHER_WEP && !wdev->SecConfig.IEEE8021X;
}

bool has_valid_bss_idx(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    const bool exists = wdev->func_idx < MAX_MBSSID_NUM;
    ASSERT_TEXT(exists, "wdev->func_idx < MAX_MBSSID_NUM(pAd)");
    if (!exists)
        return false;
    ASSERT_TEXT(wdev == &pAd->ApCfg.MBSSID[wdev->func_idx].wdev, "wdev == &pAd->ApCfg.MBSSID[wdev->func_idx].wdev");
    return wdev == &pAd->ApCfg.MBSSID[wdev->func_idx].wdev;
}

void queue_eapol_for_handshake(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, WDEV *wdev)
{
    u8 *frame = pRxBlk->pData - HEADER_LEN;
    os_move_mem(frame, pRxBlk->pHeader, HEADER_LEN);
    pRxBlk->pHeader = frame;
    pRxBlk->Addr1 = frame + 4;
    pRxBlk->Addr2 = frame + 10;
    pRxBlk->Addr3 = frame + 16;

    const auto signal = pack_rx_signal(pRxBlk->rx_signal, 0, wdev->channel);
    MlmeEnqueueForRecv(pAd, pRxBlk->wcid, signal.data(), pRxBlk->DataSize + HEADER_LEN, frame, pAd->OpMode, wdev,
                       u8(rx_vector_rate(pRxBlk->rate_words) >> 13));
    LOG(LOG_RX, LOG_TRACE, "!!! report EAPOL DATA to MLME (len=%d) !!!\n", pRxBlk->DataSize);
}

} // namespace

void rx_eapol_frm_handle(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, RX_BLK *pRxBlk, u8 wdev_idx)
{
    WDEV *wdev = wdev_at(pAd, wdev_idx);
    ASSERT_TEXT(wdev_idx < WDEV_NUM_MAX, "wdev_idx < WDEV_NUM_MAX");
    if (!wdev || !is_eapol(pRxBlk) || (is_ap(wdev) && !has_valid_bss_idx(pAd, wdev))) {
        VSMPFreeNdisPacket(pAd, pRxBlk->pRxPacket);
        return;
    }
    // True: the frame is unencrypted, although the station has a key. Any device could have sent the frame.
    const bool in_clear = pRxBlk->CipherMis;
    const bool was_authorized =
        may_pass_port(pAd->MacTab.tr_entry[entry->wcid], false) && !may_lack_wep_key(entry, wdev);
    // An unencrypted frame with the address of an authorized station is dropped, unless it is an EAPOL-Key frame: the
    // handshake checks the MIC of EAPOL-Key frames.
    if (in_clear && was_authorized && pRxBlk->pData[PACKET_TYPE_OFFSET] != EAPOL_PACKET_KEY) {
        VSMPFreeNdisPacket(pAd, pRxBlk->pRxPacket);
        return;
    }
    if (is_for_8021x_daemon(entry, pRxBlk, was_authorized)) {
        if (!was_authorized && !is_for_authenticator(pRxBlk, wdev))
            VSMPFreeNdisPacket(pAd, pRxBlk->pRxPacket);
        else
            Indicate_Legacy_Packet(pAd, pRxBlk, wdev_idx);
        return;
    }
    queue_eapol_for_handshake(pAd, pRxBlk, wdev);
    if (is_ap(wdev) && was_authorized && !in_clear && !same_address(pRxBlk->Addr3, wdev->bssid))
        Indicate_Legacy_Packet(pAd, pRxBlk, wdev_idx);
    else
        VSMPFreeNdisPacket(pAd, pRxBlk->pRxPacket);
}

void Indicate_EAPOL_Packet(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, u8 wdev_idx)
{
    if (!pAd) {
        LOG(LOG_RX, LOG_WARN, "Indicate_EAPOL_Packet: invalid pAd.\n");
        VSMPFreeNdisPacket(pAd, pRxBlk->pRxPacket);
        return;
    }
    MAC_TABLE_ENTRY *entry = pRxBlk->pEntry;
    if (!entry) {
        LOG(LOG_RX, LOG_WARN, "Indicate_EAPOL_Packet: invalid wcid.\n");
        VSMPFreeNdisPacket(pAd, pRxBlk->pRxPacket);
        return;
    }
    rx_eapol_frm_handle(pAd, entry, pRxBlk, wdev_idx);
}
