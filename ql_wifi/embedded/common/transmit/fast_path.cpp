#include "ql_wifi/embedded/common/transmit/fast_path.h"

#include "ql_wifi/embedded/ap/ap_data.h"
#include "ql_wifi/embedded/common/address_translation/cmm_mat.h"
#include "ql_wifi/embedded/common/rings/cmm_data_pci.h"
#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/embedded/common/rings/rx_ring.h"
#include "ql_wifi/hw_ctrl/access/cmm_chip_ql.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mac/ql_dmac.h"
#include "ql_wifi/os/linux/dma.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"

#include <algorithm>

static constexpr u32 ETH_HEADER_LEN = 14;

// --- nodes: a packet on its way to the tasklet. Bottom halves are off ----------------------------------------

static FPTxElement *take_first(ListLink *queue)
{
    if (list_empty(queue))
        return nullptr;
    ListLink *first = queue->next;
    list_del(first);
    return list_entry<&FPTxElement::list>(first);
}

static FPTxElement *take_free_node(VSMP_ADAPTER *pAd)
{
    FPTxElement *node = take_first(&pAd->FastPathTxFreeQue);
    if (!node)
        return nullptr;
    pAd->FPTxElementFreeNum--;
    pAd->MinFPTxElementFreeNum = std::min(pAd->MinFPTxElementFreeNum, pAd->FPTxElementFreeNum);
    return node;
}

static void give_back_node(VSMP_ADAPTER *pAd, FPTxElement *node)
{
    node->pkt = nullptr;
    node->translated = 0;
    list_add_tail(&pAd->FastPathTxFreeQue, &node->list);
    pAd->FPTxElementFreeNum++;
}

static void schedule(VSMP_ADAPTER *pAd)
{
    if (pAd->fp_tasklet_ready)
        tasklet_schedule(pAd->fp_tasklet);
}

// --- the ways in ---------------------------------------------------------------------------------------------

int FullOffloadFrameTx(VSMP_ADAPTER *pAd, NDIS_PACKET *pPacket, u8 que_idx, u8 user_priority)
{
    if (pPacket->len <= ETH_HEADER_LEN) {
        LOG(LOG_HIF, LOG_INFO, "%s: 802.3 Length too small in FastPathTxFreeQue", __func__);
        VSMPFreeNdisPacket(pAd, pPacket);
        return 0;
    }

    BhOff guard;
    FPTxElement *node = take_free_node(pAd);
    if (!node) {
        LOG(LOG_HIF, LOG_INFO, "%s: Not available element in FastPathTxFreeQue", __func__);
        pAd->FPTxElementFullNum++;
        VSMPFreeNdisPacket(pAd, pPacket);
        return 0;
    }
    packet_orphan(pPacket); // its sender need not wait for the air
    node->QueIdx = que_idx;
    node->UserPriority = user_priority;
    node->pkt = pPacket;
    list_add_tail(&pAd->FastPathTxQue, &node->list);
    pAd->FastPathTxQueNum++;
    schedule(pAd);
    return 0;
}

int VsmpPCIMgmtKickOut(VSMP_ADAPTER *pAd, u8 que_idx, NDIS_PACKET *pPacket, u8 *)
{
    BhOff guard;
    FPTxElement *node = take_free_node(pAd);
    if (!node) {
        LOG(LOG_HIF, LOG_ERROR, "%s: Not available element in FastPathTxFreeQue", __func__);
        VSMPFreeNdisPacket(pAd, pPacket);
        return 0;
    }
    packet_marks(pPacket).is_mgmt = 1;
    node->QueIdx = que_idx;
    node->pkt = pPacket;
    list_add_tail(&pAd->FastPathTxMgmtQue, &node->list);
    pAd->FastPathTxMgmtQueNum++;
    schedule(pAd);
    return 0;
}

bool fast_path_holds(VSMP_ADAPTER *pAd, u8 wcid)
{
    BhOff guard;
    for (const FPTxElement &node : ListEach<&FPTxElement::list>(&pAd->FastPathTxQue))
        if (packet_marks(node.pkt).wcid == wcid)
            return true;
    return false;
}

void fast_path_forget(VSMP_ADAPTER *pAd, u8 wcid)
{
    BhOff guard;
    if (!pAd->FastPathTxQueNum)
        return;
    for (FPTxElement &node : ListEach<&FPTxElement::list>(&pAd->FastPathTxQue)) {
        if (packet_marks(node.pkt).wcid != wcid)
            continue;
        list_del(&node.list);
        pAd->FastPathTxQueNum--;
        VSMPFreeNdisPacket(pAd, node.pkt);
        give_back_node(pAd, &node);
    }
}

void fast_path_forget_kind(VSMP_ADAPTER *pAd, u8 kind)
{
    BhOff guard;
    if (!pAd->FastPathTxMgmtQueNum)
        return;
    for (FPTxElement &node : ListEach<&FPTxElement::list>(&pAd->FastPathTxMgmtQue)) {
        if (!(packet_marks(node.pkt).kind & kind))
            continue;
        list_del(&node.list);
        pAd->FastPathTxMgmtQueNum--;
        VSMPFreeNdisPacket(pAd, node.pkt);
        give_back_node(pAd, &node);
    }
}

// --- one frame into a ring -----------------------------------------------------------------------------------

// The fragments of a frame share its packet, which goes with the last of them.
static int drop(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk)
{
    if (pTxBlk->frag_pos == FRAG_NONE || pTxBlk->frag_pos == FRAG_LAST)
        VSMPFreeNdisPacket(pAd, pTxBlk->cur_pkt);
    return 0;
}

static MAC_TABLE_ENTRY *station_of(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt)
{
    const s8 wcid = VSMP_GET_PACKET_WCID(pkt);
    return wcid < 0 ? nullptr : &pAd->MacTab.Content[wcid];
}

static bool refuse(CT_CTRL_BLOCK *pCtCtrl, const TX_BLK *pTxBlk, u8 reason, u32 *count)
{
    cut_through_tx_flow_block(pCtCtrl, pTxBlk->wdev->if_dev, reason, TRUE, pTxBlk->QueIdx);
    (*count)++;
    return false;
}

static bool slot_available(VSMP_ADAPTER *pAd, const TX_BLK *pTxBlk)
{
    CT_CTRL_BLOCK *ctrl = pAd->PktTokenCtrl;
    const u8 ring = pTxBlk->QueIdx;
    if (tx_ring_free(pAd, ring) > ctrl->TxRingLowMark)
        return true;
    VSMPFreeTXDUponTxDmaDone(pAd, ring, ring);
    return tx_ring_free(pAd, ring) || refuse(ctrl, pTxBlk, CT_BLOCK_RING_FULL, &ctrl->TxRingFullNum);
}

static bool token_available(VSMP_ADAPTER *pAd, const TX_BLK *pTxBlk)
{
    CT_CTRL_BLOCK *ctrl = pAd->PktTokenCtrl;
    const CT_TOKEN_LIST *list = ctrl->TxTokenQue.list;
    if (list->FreeTokenNum >= ctrl->TxTokenLowMark)
        return true;
    RxRing1DoneInterruptHandle(pAd); // tokens may wait there
    return list->FreeTokenNum >= ctrl->TxTokenLowMark || refuse(ctrl, pTxBlk, CT_BLOCK_NO_TOKEN, &ctrl->TxTokenFullNum);
}

// The TXP behind the descriptor, and the frame's token.
enum : int {
    TXP_REFUSED = FALSE, // no slot or no token now
    TXP_WRITTEN = TRUE,
    TXP_DROPPED, // can't be sent at all: the packet is gone
};
static inline int write_txp_info_data(VSMP_ADAPTER *pAd, u8 *txp, TX_BLK *pTxBlk, const MAC_TABLE_ENTRY *pEntry)
{
    if (!slot_available(pAd, pTxBlk))
        return TXP_REFUSED;
    if (!tx_tokens_ready(pAd->PktTokenCtrl)) {
        LOG(LOG_HIF, LOG_OFF, "%s(): tx_id_list.token is not prepared!", __func__);
        return TXP_REFUSED;
    }
    if (!token_available(pAd, pTxBlk))
        return TXP_REFUSED;

    const u32 pa = VsmpDrvPciMapSingle(pAd, pTxBlk->pSrcBufData, pTxBlk->SrcBufLen, MAP_BUFFER, OS_DMA_TO_DEVICE);
    if (!pa) {
        drop(pAd, pTxBlk);
        return TXP_DROPPED;
    }
    const bool mgmt = packet_marks(pTxBlk->cur_pkt).is_mgmt;
    const u16 token = cut_through_tx_enq(pAd->PktTokenCtrl, pTxBlk->cur_pkt, mgmt ? CT_TYPE_MGMT : CT_TYPE_DATA, pa,
                                         pTxBlk->SrcBufLen);
    if (token == CT_TOKEN_NONE) {
        linux_pci_unmap_single(pAd->OS_Handle->pci_dev, pa, pTxBlk->SrcBufLen, OS_DMA_TO_DEVICE);
        return TXP_REFUSED;
    }

    u16 flags = mgmt ? TXP_F_MGMT : 0;
    if (pTxBlk->blk_flags & TXBLK_F_MGMT)
        flags |= TXP_F_80211;
    if (pTxBlk->blk_flags & TXBLK_F_NO_ENCRYPT)
        flags |= TXP_F_CLEAR;

    const bool to_root_ap = pEntry && over_client_link(pEntry);
    *reinterpret_cast<CT_TxP_Info *>(txp) = {
        .type_and_flags = flags,
        .msdu_token = token,
        .bss_index = pTxBlk->wdev->bss_info_argument.BssIndex,
        .peer_wcid = to_root_ap ? u8(VSMP_GET_PACKET_WCID(pTxBlk->cur_pkt)) : WCID_NONE,
        .buf_num = 1,
        .buf_ptr = {pa},
        .buf_len = {u16(pTxBlk->SrcBufLen)},
    };

    pTxBlk->ct_token = token;
    pTxBlk->has_token = 1;
    pTxBlk->SrcBufPa = pa;
    pTxBlk->MpduHeaderLen += sizeof(CT_TxP_Info);
    return TXP_WRITTEN;
}

// What the block describes into its ring. REFUSED leaves the packet to the caller.
static int hand_over(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk)
{
    MAC_TABLE_ENTRY *entry = pTxBlk->pMacEntry;
    const int written = write_txp_info_data(pAd, pTxBlk->first_buf + pAd->chipCap.tx_hw_hdr_len, pTxBlk, entry);
    if (written != TXP_WRITTEN)
        return written == TXP_REFUSED ? CT_TX_REFUSED : 0;

    LOG(LOG_TX, LOG_INFO, "%s(): Ring Idx = %d", "CutThroughPktTx", pTxBlk->QueIdx);
    u16 free_num = 0; // counts for those who write several frames at once
    if (VsmpPCI_WriteSingleTxResource(pAd, pTxBlk, TRUE, &free_num) == TX_SLOT_NONE) {
        u8 type;
        VSMPFreeNdisPacket(pAd, cut_through_tx_deq(pAd->PktTokenCtrl, pTxBlk->ct_token, &type));
        pTxBlk->has_token = 0;
        return 0;
    }

    if (entry) {
        entry->TxPackets++;
        entry->OneSecTxCount++;
        entry->TxBytes += pTxBlk->SrcBufLen;
        entry->OneSecTxBytes += pTxBlk->SrcBufLen;
    }
    pAd->TxCutThrough++;
    pAd->TxCutThroughSec++;
    return 0;
}

// An 802.3 frame of the fast path: the chip builds the 802.11 header.
static int send_offloaded(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk)
{
    write_tmac_info_ct(pAd, txd_at(pTxBlk->first_buf), pTxBlk);
    pTxBlk->QueIdx = HcGetTxRingIdx(pAd, pTxBlk->wdev);
    return hand_over(pAd, pTxBlk);
}

// Prepared by the driver, descriptor in front.
static int send_management(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk)
{
    const u32 descriptor_len = pAd->chipCap.tx_hw_hdr_len;
    if (NDIS_PACKET *pkt = packet_list_take(&pTxBlk->TxPacketList))
        pTxBlk->cur_pkt = pkt;
    if (VSMP_OffloadFillTxBlkInfo(pAd, pTxBlk) != 1 || pTxBlk->SrcBufLen <= descriptor_len) {
        LOG(LOG_TX, LOG_TRACE, "<--%s(%d): ##########Fail#########", "CutThroughPktTx", __LINE__);
        return drop(pAd, pTxBlk);
    }

    os_move_mem(pTxBlk->first_buf, pTxBlk->pSrcBufData, descriptor_len);
    pTxBlk->pSrcBufData += descriptor_len;
    pTxBlk->SrcBufLen -= descriptor_len;
    pTxBlk->MpduHeaderLen = pTxBlk->wifi_hdr_len = pTxBlk->HdrPadLen = 0;
    pTxBlk->hw_rsv_len = 0;
    pTxBlk->QueIdx = HcGetTxRingIdx(pAd, pTxBlk->wdev);
    return hand_over(pAd, pTxBlk);
}

// An 802.3 frame of the software queues.
static int send_queued(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk)
{
    LOG(LOG_TX, LOG_INFO, "%s():pSrcBufData=0x%p, pSrcBufHeader=0x%p, SrcBufLen=%d", "CutThroughPktTx",
        pTxBlk->pSrcBufData, pTxBlk->pSrcBufHeader, pTxBlk->SrcBufLen);
    LOG(LOG_TX, LOG_INFO, "%s():802.3 DataFrm, MpduHdrL=%d,WFHdrL=%d,HdrPadL=%d,HwRsvL=%d, wdev_idx=%d",
        "CutThroughPktTx", pTxBlk->MpduHeaderLen, pTxBlk->wifi_hdr_len, pTxBlk->HdrPadLen, pTxBlk->hw_rsv_len,
        pTxBlk->wdev_idx);
    if (write_tmac_info_Data(pAd, txd_at(pTxBlk->first_buf), pTxBlk))
        return drop(pAd, pTxBlk);
    pTxBlk->QueIdx = HcGetTxRingIdx(pAd, pTxBlk->wdev);
    return hand_over(pAd, pTxBlk) == CT_TX_REFUSED ? drop(pAd, pTxBlk) : 0;
}

// A frame or fragment whose 802.11 header the driver built: header and payload become one packet, because a token
// stands for one buffer. Works on a copy: the next fragment needs the block as it is.
static int send_built(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk)
{
    const u32 descriptor_len = pAd->chipCap.tx_hw_hdr_len;
    const u32 header_len = pTxBlk->MpduHeaderLen + pTxBlk->HdrPadLen;
    LOG(LOG_TX, LOG_INFO, "%s():DataFrm, MpduHdrL=%d,WFHdrL=%d,HdrPadL=%d,HwRsvL=%d, NeedCopyHdrLen=%d",
        "CutThroughPktTx", pTxBlk->MpduHeaderLen, pTxBlk->wifi_hdr_len, pTxBlk->HdrPadLen, pTxBlk->hw_rsv_len,
        header_len);
    NDIS_PACKET *whole = nullptr;
    pTxBlk->has_token = 0; // of the fragment before
    if (descriptor_len + header_len > sizeof pTxBlk->first_buf ||
        VSMPAllocateNdisPacket(pAd, &whole, pTxBlk->first_buf + descriptor_len, header_len, pTxBlk->pSrcBufData,
                               pTxBlk->SrcBufLen)) {
        LOG(LOG_TX, LOG_ERROR, "%s():AllocNdisPkt failed!", "CutThroughPktTx");
        return drop(pAd, pTxBlk);
    }
    packet_marks(whole) = packet_marks(pTxBlk->cur_pkt);

    TX_BLK built = *pTxBlk;
    drop(pAd, pTxBlk);
    built.cur_pkt = whole;
    built.blk_flags |= TXBLK_F_MGMT;
    // The descriptor counts header and payload, so it comes before the two are one.
    const bool described = write_tmac_info_Data(pAd, txd_at(built.first_buf), &built) == 0;
    built.frag_pos = FRAG_NONE; // the new packet is this fragment's alone
    built.pSrcBufData = whole->data;
    built.SrcBufLen = whole->len;
    built.MpduHeaderLen = built.wifi_hdr_len = built.HdrPadLen = 0;
    built.hw_rsv_len = 0;
    built.QueIdx = HcGetTxRingIdx(pAd, built.wdev);
    if (!described || hand_over(pAd, &built) == CT_TX_REFUSED)
        return drop(pAd, &built);
    pTxBlk->has_token = built.has_token;
    return 0;
}

// Apart, so that most frames need not pay for it.
[[gnu::noinline]] static int send_prepared(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk)
{
    pTxBlk->WMM_Set = HcGetWmmIdx(pAd, pTxBlk->wdev);
    if (packet_marks(pTxBlk->cur_pkt).is_mgmt)
        return send_management(pAd, pTxBlk);
    if (pTxBlk->blk_flags & TXBLK_F_HDR_TRANS)
        return send_queued(pAd, pTxBlk);
    return send_built(pAd, pTxBlk);
}

int CutThroughPktTx(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk)
{
    ASSERT(pTxBlk);
    if (!pTxBlk)
        return 0;

    WDEV *wdev = pTxBlk->wdev_idx < WDEV_NUM_MAX ? pAd->wdev_list[pTxBlk->wdev_idx] : nullptr;
    const CT_CTRL_BLOCK *ctrl = pAd->PktTokenCtrl;
    if (!wdev || !tx_tokens_ready(ctrl)) {
        LOG(LOG_TX, LOG_ERROR, "%s(): wdev not enable yet! or token not inited!, token=%p,%p,%pS", __func__, ctrl,
            ctrl ? ctrl->TxTokenQue.list : nullptr, __builtin_return_address(0));
        return drop(pAd, pTxBlk);
    }
    pTxBlk->wdev = wdev;
    return pTxBlk->TxFrameType == TX_OFFLOAD_FRAME ? send_offloaded(pAd, pTxBlk) : send_prepared(pAd, pTxBlk);
}

// --- the tasklet ---------------------------------------------------------------------------------------------

NDIS_PACKET *take_own_address(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *pEntry, NDIS_PACKET *pkt)
{
    if (pEntry->EntryType == ENTRY_TYPE_REPEATER_CLI)
        pEntry->Activity = 0;
    u32 mat_idx = pEntry->func_tb_idx;
    const u8 *own = pEntry->pApCli ? pEntry->pApCli->wdev.if_addr : nullptr;
    if (pEntry->EntryType == ENTRY_TYPE_REPEATER_CLI && pAd->ApCfg.RepeaterEnable) {
        mat_idx = MAT_REPEATER_CLIENT + pEntry->ReptCliIdx;
        own = pAd->pRepeaterCliPool && pEntry->ReptCliIdx != CLI_IDX_NONE
                  ? pAd->pRepeaterCliPool[pEntry->ReptCliIdx].FakeMac
                  : nullptr;
    }
    if (!own) {
        LOG(LOG_TX, LOG_OFF, "%s(): pMacAddr == NULL)", "FastPathDequeBh");
        VSMPFreeNdisPacket(pAd, pkt);
        return nullptr;
    }

    pkt = ExpandPacket(pAd, pkt, 0, 0); // somebody else may still use these bytes
    if (!pkt)
        return nullptr;
    if (NDIS_PACKET *translated = MATEngineTxHandle(pAd, pkt, mat_idx)) {
        packet_marks(translated) = packet_marks(pkt);
        VSMPFreeNdisPacket(pAd, pkt);
        pkt = translated;
    }
    os_move_mem(pkt->data + ADDR_LEN, own, ADDR_LEN);
    return pkt;
}

// The frame's station. Null: the packet is gone.
static MAC_TABLE_ENTRY *prepare(VSMP_ADAPTER *pAd, FPTxElement *node, TX_BLK *pTxBlk)
{
    MAC_TABLE_ENTRY *entry = station_of(pAd, node->pkt);
    if (!entry) {
        LOG(LOG_TX, LOG_INFO, "%s(): WCID is invalid", "FastPathDequeBh");
        VSMPFreeNdisPacket(pAd, node->pkt);
        return nullptr;
    }
    if (pTxBlk->TxFrameType == TX_OFFLOAD_FRAME && over_client_link(entry)) {
        if (!node->translated)
            node->pkt = take_own_address(pAd, entry, node->pkt);
        if (!node->pkt)
            return nullptr;
        node->translated = 1; // a refused frame comes here again
        pTxBlk->blk_flags |= TXBLK_F_APCLI_PEER;
    }

    NDIS_PACKET *pkt = node->pkt;
    pTxBlk->pMacEntry = entry;
    pTxBlk->QueIdx = node->QueIdx;
    pTxBlk->UserPriority = node->UserPriority;
    pTxBlk->TotalFrameNum = pTxBlk->TotalFragNum = 1;
    pTxBlk->TotalFrameBytes = u16(pkt->len);
    pTxBlk->cur_pkt = pkt;
    VSMP_OffloadFillTxBlkInfo(pAd, pTxBlk);
    return entry;
}

static void count(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *pEntry, const TX_BLK *pTxBlk)
{
    const bool sent = pTxBlk->has_token;
    NET_COUNTERS *counters = nullptr;
    if (pEntry->EntryType == ENTRY_TYPE_STA_CLIENT && pEntry->pMbss) {
        counters = &pEntry->pMbss->counters;
    } else if (over_client_link(pEntry) && pEntry->pApCli) {
        counters = &pEntry->pApCli->counters;
    } else if (pEntry->EntryType & ENTRY_CAT_MCAST && pTxBlk->TxFrameType == TX_OFFLOAD_FRAME) {
        pAd->MulticastTransmittedFrameCount += sent;
        if (pTxBlk->wdev->wdev_type == WDEV_TYPE_AP) // of the entry, which all share, it would be the first one's
            counters = &static_cast<MBSS_ENTRY *>(pTxBlk->wdev->func_dev)->counters;
    }
    if (!counters)
        return;

    if (sent) {
        counters->TxCount++;
        counters->TransmittedByteCount += pTxBlk->TotalFrameBytes;
    } else if (pEntry->EntryType == ENTRY_TYPE_STA_CLIENT) {
        counters->TxErrorCount++;
        pEntry->TxDropped++;
    }
}

struct Queue {
    ListLink *list;
    u32 *num;
};

static Queue next_queue(VSMP_ADAPTER *pAd) // management goes first
{
    if (!list_empty(&pAd->FastPathTxMgmtQue))
        return {&pAd->FastPathTxMgmtQue, &pAd->FastPathTxMgmtQueNum};
    return {&pAd->FastPathTxQue, &pAd->FastPathTxQueNum};
}

static u8 frame_type(NDIS_PACKET *pkt)
{
    const PacketMarks &marks = packet_marks(pkt);
    if (!marks.is_mgmt)
        return TX_OFFLOAD_FRAME;
    return marks.tx_type == TX_BMC_FRAME ? TX_BMC_FRAME : TX_UNICAST_FRAME;
}

// One frame, with the rings locked. False: nothing more goes now.
static bool send_next(VSMP_ADAPTER *pAd, u32 *rings_used)
{
    const Queue queue = next_queue(pAd);
    FPTxElement *node = take_first(queue.list);
    if (!node)
        return false;
    (*queue.num)--;

    TX_BLK blk;
    os_zero_mem(&blk, sizeof blk);
    blk.TxFrameType = frame_type(node->pkt);
    MAC_TABLE_ENTRY *entry = prepare(pAd, node, &blk);
    if (!entry) {
        give_back_node(pAd, node);
        return false;
    }
    if (CutThroughPktTx(pAd, &blk) == CT_TX_REFUSED) { // it stays the first of its queue
        list_add_head(queue.list, &node->list);
        (*queue.num)++;
        return false;
    }
    count(pAd, entry, &blk);
    if (blk.has_token)
        *rings_used |= 1u << blk.QueIdx;
    give_back_node(pAd, node);
    return true;
}

static void kick(VSMP_ADAPTER *pAd, u32 rings)
{
    for (u32 r = 0; r < TX_RING_NUM; r++)
        if (rings & 1u << r)
            reg_write(pAd, pAd->TxRing[r].RegCpuIdx, pAd->TxRing[r].TxCpuIdx);
}

static bool waiting(const VSMP_ADAPTER *pAd)
{
    return !list_empty(&pAd->FastPathTxMgmtQue) || !list_empty(&pAd->FastPathTxQue);
}

void FastPathDequeBh(uptr data)
{
    auto *pAd = reinterpret_cast<VSMP_ADAPTER *>(data);
    // What waits now is freed with the rings, or goes with the next frame.
    if (flags_any(&pAd->Flags, fVSMP_ADAPTER_GONE) || IsStopingPdma(&pAd->SerCurStat))
        return;

    {
        BhLock guard{pAd->fp_ring_lock}; // once for the whole burst
        u32 rings_used = 0;
        if (pAd->fp_tasklet_ready && tx_tokens_ready(pAd->PktTokenCtrl))
            while (send_next(pAd, &rings_used)) {}
        kick(pAd, rings_used);
    }
    // Nothing else tells when a slot of ring 0 comes free: a refused frame asks again, while there is a card to ask.
    if (waiting(pAd) && read_dma_idx(pAd, pAd->TxRing[0], TX_RING_SIZE) != DMA_IDX_NONE)
        schedule(pAd);
}
