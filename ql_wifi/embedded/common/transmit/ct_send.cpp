#include "ql_wifi/embedded/common/transmit/ct_send.h"

#include "ql_wifi/embedded/ap/ap_data.h"
#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/embedded/common/rings/rx_ring.h"
#include "ql_wifi/embedded/common/rings/tx_ring.h"
#include "ql_wifi/embedded/common/transmit/ct_ring.h"
#include "ql_wifi/embedded/common/transmit/wdev_tx.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mac/ql_dmac.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"

#include <algorithm>

// Stops the interface's transmit queue until slots or tokens are free again. Returns REFUSED.
static TxResult stop_interface_queue(CT_CTRL_BLOCK *pCtCtrl, const WDEV *wdev, u8 ring, u8 reason, u32 *count)
{
    cut_through_tx_flow_block(pCtCtrl, wdev->if_dev, reason, TRUE, ring);
    (*count)++;
    return REFUSED;
}

// Reclaims sent slots if few slots are free. False: the ring is still full.
static bool reclaim_tx_slots(VSMP_ADAPTER *pAd, u8 ring)
{
    if (count_free_tx_slots(pAd, ring) > pAd->PktTokenCtrl->TxRingLowMark)
        return true;
    VSMPFreeTXDUponTxDmaDone(pAd, ring, ring);
    return count_free_tx_slots(pAd, ring);
}

// Handles waiting firmware events if fewer than TxTokenLowMark tokens are free, because events may return tokens.
// False: there are still too few free tokens.
static bool reclaim_tx_tokens(VSMP_ADAPTER *pAd)
{
    const CT_CTRL_BLOCK *ctrl = pAd->PktTokenCtrl;
    if (tx_tokens_above_low_mark(ctrl))
        return true;
    RxRing1DoneInterruptHandle(pAd);
    return tx_tokens_above_low_mark(ctrl);
}

static WDEV *find_ready_interface(VSMP_ADAPTER *pAd, u8 wdev_idx) // returns null if the interface can't send
{
    const CT_CTRL_BLOCK *ctrl = pAd->PktTokenCtrl;
    WDEV *wdev = wdev_at(pAd, wdev_idx);
    if (wdev && is_tx_token_list_ready(ctrl))
        return wdev;
    LOG(LOG_TX, LOG_ERROR, "%s(): wdev not enable yet! or token not inited!, token=%p,%p,%pS", "CutThroughPktTx", ctrl,
        ctrl ? ctrl->TxTokenQue.list : nullptr, __builtin_return_address(0));
    return nullptr;
}

// Returns how many frames can be sent before slots or tokens have to be reclaimed. Returns 0 if reclaim_tx_slots() and
// reclaim_tx_tokens() have to be called for each frame.
static u32 count_frames_until_low_marks(const VSMP_ADAPTER *pAd, u8 ring)
{
    const CT_CTRL_BLOCK *ctrl = pAd->PktTokenCtrl;
    const u32 slots = count_free_tx_slots(pAd, ring);
    return slots <= ctrl->TxRingLowMark ? 0 : std::min(slots - ctrl->TxRingLowMark, tx_tokens_above_low_mark(ctrl));
}

TxResult prepare_ring_for_burst(VSMP_ADAPTER *pAd, Burst *burst, u8 wdev_idx)
{
    const WDEV *wdev = find_ready_interface(pAd, wdev_idx);
    burst->wdev_idx = wdev_idx;
    burst->wdev = wdev;
    burst->room = 0;
    if (!wdev)
        return LOST;
    burst->bss_idx = wdev->bss_info_argument.BssIndex;
    burst->ring_idx = HcGetTxRingIdx(pAd, wdev);
    burst->ring_bit = u8(1u << burst->ring_idx);
    burst->ring = &pAd->TxRing[burst->ring_idx];
    burst->tokens = pAd->PktTokenCtrl->TxTokenQue.list;
    // While a band switches its channel or performs a CAC, its data frames are dropped here, before the check for room.
    // If they waited for room, the other band's frames would wait behind them.
    if (!burst->is_mgmt && is_tx_paused_by_csa_or_cac(pAd, wdev))
        return LOST;
    burst->room = count_frames_until_low_marks(pAd, burst->ring_idx);
    if (burst->room)
        return SENT;
    CT_CTRL_BLOCK *ctrl = pAd->PktTokenCtrl;
    if (!reclaim_tx_slots(pAd, burst->ring_idx))
        return stop_interface_queue(ctrl, wdev, burst->ring_idx, CT_BLOCK_RING_FULL, &ctrl->TxRingFullNum);
    if (!is_tx_token_list_ready(ctrl)) {
        LOG(LOG_HIF, LOG_OFF, "%s(): tx_id_list.token is not prepared!", "write_txp_info_data");
        return REFUSED;
    }
    if (!reclaim_tx_tokens(pAd))
        return stop_interface_queue(ctrl, wdev, burst->ring_idx, CT_BLOCK_NO_TOKEN, &ctrl->TxTokenFullNum);
    burst->room = 1;
    return SENT;
}

// --- one frame or fragment ------------------------------------------------------------------------------------
// Frees the packet, unless further fragments of the frame share it.
static void free_packet_unless_shared(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk)
{
    if (pTxBlk->frag_pos == FRAG_NONE || pTxBlk->frag_pos == FRAG_LAST)
        VSMPFreeNdisPacket(pAd, pTxBlk->cur_pkt);
}

static u8 root_ap_wcid_of(const MAC_TABLE_ENTRY *to, NDIS_PACKET *pkt)
{
    return to && is_root_ap(to) ? packet_control_block(pkt).wcid : WCID_NONE;
}

// Puts the frame that the TX_BLK describes on the ring of its interface. The frame's TX descriptor is in first_buf.
// False: the frame can't be queued now, and the caller still owns the packet.
static bool submit_frame(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk)
{
    u16 flags = packet_control_block(pTxBlk->cur_pkt).is_mgmt ? TXP_F_MGMT : 0;
    if (pTxBlk->blk_flags & TXBLK_F_MGMT)
        flags |= TXP_F_80211;
    if (pTxBlk->blk_flags & TXBLK_F_NO_ENCRYPT)
        flags |= TXP_F_CLEAR;
    Burst alone = make_tx_burst();
    alone.is_mgmt = flags & TXP_F_MGMT;
    TxResult fate = prepare_ring_for_burst(pAd, &alone, pTxBlk->wdev_idx);
    if (fate == SENT)
        fate = submit_frame_with_token(pAd, &alone,
                                       {pTxBlk->pMacEntry, pTxBlk->cur_pkt, pTxBlk->pSrcBufData, pTxBlk->SrcBufLen,
                                        flags, root_ap_wcid_of(pTxBlk->pMacEntry, pTxBlk->cur_pkt)},
                                       [pTxBlk](TMAC_TXD *txd) { *txd = *txd_at(pTxBlk->first_buf); });
    pTxBlk->QueIdx = alone.ring_idx;
    pTxBlk->has_token = fate == SENT;
    if (fate == LOST)
        free_packet_unless_shared(pAd, pTxBlk);
    return fate != REFUSED;
}

// Sends a management frame, whose packet begins with the descriptor. False: there is no room for the frame, and the
// caller keeps the packet.
static bool send_mgmt_frame(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk)
{
    const u32 descriptor_len = pAd->chipCap.tx_hw_hdr_len;
    if (NDIS_PACKET *pkt = packet_list_remove_head(&pTxBlk->TxPacketList))
        pTxBlk->cur_pkt = pkt;
    if (!VSMP_OffloadFillTxBlkInfo(pAd, pTxBlk) || pTxBlk->SrcBufLen <= descriptor_len) {
        LOG(LOG_TX, LOG_TRACE, "<--%s(%d): ##########Fail#########", "CutThroughPktTx", __LINE__);
        free_packet_unless_shared(pAd, pTxBlk);
        return true;
    }

    os_move_mem(pTxBlk->first_buf, pTxBlk->pSrcBufData, descriptor_len);
    pTxBlk->pSrcBufData += descriptor_len;
    pTxBlk->SrcBufLen -= descriptor_len;
    return submit_frame(pAd, pTxBlk);
}

// Sends an 802.3 frame from the software queues. The chip translates it to 802.11.
static void send_802_3_frame(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk)
{
    LOG(LOG_TX, LOG_INFO, "%s():pSrcBufData=0x%p, pSrcBufHeader=0x%p, SrcBufLen=%d", "CutThroughPktTx",
        pTxBlk->pSrcBufData, pTxBlk->pSrcBufHeader, pTxBlk->SrcBufLen);
    LOG(LOG_TX, LOG_INFO, "%s():802.3 DataFrm, MpduHdrL=%d,WFHdrL=%d,HdrPadL=%d,HwRsvL=%d, wdev_idx=%d",
        "CutThroughPktTx", pTxBlk->MpduHeaderLen, pTxBlk->wifi_hdr_len, pTxBlk->HdrPadLen, pTxBlk->hw_rsv_len,
        pTxBlk->wdev_idx);
    if (write_tmac_info_Data(pAd, txd_at(pTxBlk->first_buf), pTxBlk) != STATUS_OK || !submit_frame(pAd, pTxBlk))
        free_packet_unless_shared(pAd, pTxBlk);
}

// Sends a frame or fragment whose 802.11 header the driver has built. Copies header and payload into one packet,
// because a token stands for one buffer. Describes this packet in a copy of *pTxBlk: the caller builds the next
// fragment from *pTxBlk.
static void send_802_11_frame(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk)
{
    const u32 descriptor_len = pAd->chipCap.tx_hw_hdr_len;
    const u32 header_len = pTxBlk->MpduHeaderLen + pTxBlk->HdrPadLen;
    LOG(LOG_TX, LOG_INFO, "%s():DataFrm, MpduHdrL=%d,WFHdrL=%d,HdrPadL=%d,HwRsvL=%d, NeedCopyHdrLen=%d",
        "CutThroughPktTx", pTxBlk->MpduHeaderLen, pTxBlk->wifi_hdr_len, pTxBlk->HdrPadLen, pTxBlk->hw_rsv_len,
        header_len);
    NDIS_PACKET *whole = nullptr;
    pTxBlk->has_token = 0; // may still be set from the previous fragment
    if (descriptor_len + header_len > sizeof pTxBlk->first_buf ||
        VSMPAllocateNdisPacket(pAd, &whole, pTxBlk->first_buf + descriptor_len, header_len, pTxBlk->pSrcBufData,
                               pTxBlk->SrcBufLen) != STATUS_OK) {
        LOG(LOG_TX, LOG_ERROR, "%s():AllocNdisPkt failed!", "CutThroughPktTx");
        return free_packet_unless_shared(pAd, pTxBlk);
    }
    packet_control_block(whole) = packet_control_block(pTxBlk->cur_pkt);

    TX_BLK built = *pTxBlk;
    free_packet_unless_shared(pAd, pTxBlk);
    built.cur_pkt = whole;
    built.blk_flags |= TXBLK_F_MGMT;
    // write_tmac_info_Data() adds the lengths of header and payload, so it is called before SrcBufLen includes the
    // header.
    const bool described = write_tmac_info_Data(pAd, txd_at(built.first_buf), &built) == STATUS_OK;
    built.frag_pos = FRAG_NONE; // no other fragment shares the new packet
    built.pSrcBufData = whole->data;
    built.SrcBufLen = whole->len;
    if (!described || !submit_frame(pAd, &built))
        return free_packet_unless_shared(pAd, &built);
    pTxBlk->has_token = built.has_token;
}

bool CutThroughPktTx(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk)
{
    ASSERT(pTxBlk);
    if (!pTxBlk)
        return true;

    pTxBlk->wdev = find_ready_interface(pAd, pTxBlk->wdev_idx);
    if (!pTxBlk->wdev) {
        free_packet_unless_shared(pAd, pTxBlk);
        return true;
    }
    pTxBlk->WMM_Set = HcGetWmmIdx(pAd, pTxBlk->wdev);
    if (packet_control_block(pTxBlk->cur_pkt).is_mgmt)
        return send_mgmt_frame(pAd, pTxBlk);
    if (pTxBlk->blk_flags & TXBLK_F_HDR_TRANS)
        send_802_3_frame(pAd, pTxBlk);
    else
        send_802_11_frame(pAd, pTxBlk);
    return true;
}
