#include "ql_wifi/embedded/ap/ap_data.h"
#include "ql_wifi/embedded/ap/stations/ap_auth.h"
#include "ql_wifi/embedded/ap/stations/ap_counter_measure.h"
#include "ql_wifi/embedded/ap/stations/ap_disconnect.h"
#include "ql_wifi/embedded/common/frames/frame_header.h"
#include "ql_wifi/embedded/common/transmit/fast_path.h"
#include "ql_wifi/embedded/common/transmit/tx_dequeue.h"
#include "ql_wifi/embedded/common/transmit/wdev_tx.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/tx_rx/rx_frame.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/mac_address.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"

namespace {

constexpr u32 HEADER_LEN = 24;
constexpr u8 BOTH_DS = FC1_TO_DS | FC1_FROM_DS;

void count_received_frame(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry, const RX_BLK *pRxBlk)
{
    const bool to_multicast = pRxBlk->Addr3[0] & 1 && !is_broadcast(pRxBlk->Addr3);
    pAd->MulticastReceivedFrameCount += to_multicast;
    if (!pRxBlk->pRxInfo->U2M || !entry->pMbss)
        return;
    count_bss_rx(entry->pMbss, pRxBlk->MPDUtotalByteCnt);
    entry->pMbss->counters.mcPktsRx += to_multicast;
}

// --- forwarding from station to station -----------------------------------------------------------------------------

// Sends a copy of a station's frame to another station, or to all stations. Drops the copy while a channel switch or a
// CAC pauses transmission, or while more than 1,000 frames wait in the fast path. With more frames, the 802.1X
// authentication of another station would wait too long.
void forward_frame_copy(VSMP_ADAPTER *pAd, WDEV *wdev, NDIS_PACKET *pkt, u8 wcid)
{
    constexpr u32 max_waiting = 1000;
    if (is_tx_paused_by_csa_or_cac(pAd, wdev) || fast_path_queue_length(pAd) > max_waiting)
        return;
    NDIS_PACKET *copy = DuplicatePacket(wdev->if_dev, pkt);
    if (!copy)
        return;
    // Overwrites the copied control block, which still describes the received frame.
    packet_control_block(copy) = {.wcid = wcid, .wdev_idx = u8(wdev->wdev_idx)};
    if (send_packet_to_known_wcid(pAd, wdev, copy, PacketSource::Station))
        dequeue_all_tx_queues(pAd);
}

bool forward_group_frame(VSMP_ADAPTER *pAd, WDEV *wdev, NDIS_PACKET *pkt)
{
    const MBSS_ENTRY *bss = bss_of(wdev);
    if (bss->StaCount >= 2 && !bss->NoForwarding && wdev->PortSecured == PORT_SECURED)
        forward_frame_copy(pAd, wdev, pkt, wdev->tr_tb_idx);
    return true;
}

bool forward_to_station_or_bridge(VSMP_ADAPTER *pAd, WDEV *wdev, NDIS_PACKET *pkt, const MAC_TABLE_ENTRY *to)
{
    if (to->wdev != wdev) {
        const MBSS_ENTRY *other = bss_of(to->wdev);
        const bool reachable = !pAd->ApCfg.NoForwardingBTNBSSID && other && other->VLAN_VID == bss_of(wdev)->VLAN_VID;
        return reachable; // True: the bridge forwards the frame to the other BSS
    }
    if (bss_of(wdev)->NoForwarding)
        return false;
    forward_frame_copy(pAd, wdev, pkt, to->wcid);
    // True: the bridge also forwards the frame, because the station seems to have moved to a neighbouring access point.
    // A station that still sends to us has not moved: another device has used its address. SilentSeconds is updated
    // only once a second, so OneSecRxBytes is checked, too.
    return to->IsBehindNeighbourAp && to->SilentSeconds && !to->OneSecRxBytes;
}

bool is_sender_authorized(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt)
{
    const u8 wcid = packet_control_block(pkt).wcid;
    return wcid < MAX_LEN_OF_TR_TABLE && may_pass_port(pAd->MacTab.tr_entry[wcid], false);
}

// Returns the associated station with this address if its port is open, else null. Before its authentication a station
// gets no frames of other stations, since any device can associate with any address.
const MAC_TABLE_ENTRY *find_authorized_station(VSMP_ADAPTER *pAd, const u8 *addr)
{
    const MAC_TABLE_ENTRY *entry = MacTableLookup(pAd, addr);
    const bool is_in = entry && entry->EntryType == ENTRY_TYPE_STA_CLIENT && entry->Sst == SST_ASSOC && entry->wdev &&
                       may_pass_port(pAd->MacTab.tr_entry[entry->wcid], false);
    return is_in ? entry : nullptr;
}

} // namespace

bool APRxFowardHandle(VSMP_ADAPTER *pAd, WDEV *wdev, NDIS_PACKET *pkt)
{
    if (wdev->func_idx >= MAX_MBSSID_NUM) {
        LOG(LOG_SEC, LOG_ERROR, "%s():Invalid func_idx(%d), type(%d)!\n", __func__, wdev->func_idx, wdev->wdev_type);
        return false;
    }
    const u8 *dest = pkt->data;
    if (pAd->MacTab.Size < 2 || same_address(dest, wdev->if_addr) || !is_sender_authorized(pAd, pkt))
        return true;
    if (dest[0] & 1)
        return forward_group_frame(pAd, wdev, pkt);
    const MAC_TABLE_ENTRY *to = find_authorized_station(pAd, dest);
    return to ? forward_to_station_or_bridge(pAd, wdev, pkt, to) : true;
}

// --- checking the sender --------------------------------------------------------------------------------------------

// Called for a frame that was sent to "bssid" from the station's address. If true, the station has moved from another
// BSS, or another device uses its address. The sender is then deauthenticated, so that it joins again.
bool is_on_other_bss(const MAC_TABLE_ENTRY *entry, const u8 *bssid)
{
    return entry->EntryType == ENTRY_TYPE_STA_CLIENT && entry->wdev && !same_address(entry->wdev->bssid, bssid);
}

bool sender_has_no_entry_on_bss(VSMP_ADAPTER *pAd, const RX_BLK *pRxBlk)
{
    const MAC_TABLE_ENTRY *entry = MacTableLookup(pAd, pRxBlk->Addr2);
    return !entry || is_on_other_bss(entry, pRxBlk->Addr1);
}

bool APChkCls2Cls3Err(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    if (const MAC_TABLE_ENTRY *entry = pRxBlk->pEntry) {
        if (entry->Sst == SST_ASSOC)
            return false;
        if (entry->Sst == SST_AUTH)
            APCls3errAction(pAd, pRxBlk);
        else
            APCls2errAction(pAd, pRxBlk);
        return true;
    }
    const u8 *from = pRxBlk->Addr2;
    if (!sender_has_no_entry_on_bss(pAd, pRxBlk))
        return false;
    LOG(LOG_SEC, LOG_INFO, "%s():Rx a frame from %pM with WCID(%d) > %d\n", __func__, from, pRxBlk->wcid,
        HcGetMaxStaNum(pAd));
    APCls2errAction(pAd, pRxBlk);
    return true;
}

int APRxPktAllow(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    const MAC_TABLE_ENTRY *entry = pRxBlk->pEntry;
    if (!entry) {
        LOG(LOG_SEC, LOG_ERROR, "%s(): pEntry is NULL!\n", __func__);
        return 0;
    }
    if ((pRxBlk->pHeader[1] & BOTH_DS) != FC1_TO_DS || APChkCls2Cls3Err(pAd, pRxBlk))
        return 0;
    if (pAd->ApCfg.CmAssocBlocked) {
        LOG(LOG_SEC, LOG_TRACE, "%s(): BanClass3Data\n", __func__);
        return 0;
    }
    ASSERT_TEXT(entry->wcid == pRxBlk->wcid, "pEntry->wcid == pRxBlk->wcid");
    count_received_frame(pAd, entry, pRxBlk);
    pRxBlk->Flags |= fRX_STA;
    return HEADER_LEN;
}

void APRxErrorHandle(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    enum : u32 { ICV_ERROR = 1, MIC_ERROR = 2 };
    const RX_INFO &info = *pRxBlk->pRxInfo;
    if (!info.CipherErr)
        return;
    pAd->WEPUndecryptableCount++;
    MAC_TABLE_ENTRY *entry = pRxBlk->pEntry;
    if (!info.U2M || !entry)
        return;
    if (entry->SecConfig.PairwiseCipher & CIPHER_TKIP && info.CipherErr == MIC_ERROR &&
        !(pRxBlk->Flags & fRX_MIC_ERR_ADDR_MISMATCH))
        HandleCounterMeasure(pAd, entry);
    LOG(LOG_SEC, LOG_TRACE, "Rx u2me Cipher Err(MPDUsize=%d, WCID=%d, CipherErr=%d)\n", pRxBlk->MPDUtotalByteCnt,
        pRxBlk->wcid, info.CipherErr);
}

// --- power save, which the firmware handles -------------------------------------------------------------------------

void VsmpPsIndicate(VSMP_ADAPTER *, const u8 *, u8, u8) {}
void VsmpHandleRxPsPoll(VSMP_ADAPTER *, const u8 *, u8, u8) {}

void APRxPsHandle(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    VsmpPsIndicate(pAd, pRxBlk->Addr2, pRxBlk->wcid, (pRxBlk->pHeader[1] & FC1_POWER_MGMT) != 0);
}
