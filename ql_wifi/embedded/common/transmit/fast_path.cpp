#include "ql_wifi/embedded/common/transmit/fast_path.h"

#include "ql_wifi/embedded/ap/ap_data.h"
#include "ql_wifi/embedded/common/address_translation/cmm_mat.h"
#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/embedded/common/rings/rx_ring.h"
#include "ql_wifi/embedded/common/rings/tx_ring.h"
#include "ql_wifi/embedded/common/transmit/wdev_tx.h"
#include "ql_wifi/hw_ctrl/access/cmm_chip_ql.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mac/ql_dmac.h"
#include "ql_wifi/os/linux/dma.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/os/linux/time.h"

#include <algorithm>

// --- what waits for the tasklet. Bottom halves are off --------------------------------------------------------

static void schedule(VSMP_ADAPTER *pAd)
{
    if (pAd->fp_tasklet_ready)
        tasklet_schedule(pAd->fp_tasklet);
}

static void enqueue(VSMP_ADAPTER *pAd, PacketList *queue, NDIS_PACKET *pkt)
{
    pAd->FPTxElementFreeNum--;
    pAd->MinFPTxElementFreeNum = std::min(pAd->MinFPTxElementFreeNum, pAd->FPTxElementFreeNum);
    packet_list_add_tail(queue, pkt);
    schedule(pAd);
}

static NDIS_PACKET *take(VSMP_ADAPTER *pAd, PacketList *queue)
{
    NDIS_PACKET *pkt = packet_list_take(queue);
    pAd->FPTxElementFreeNum += pkt != nullptr;
    return pkt;
}

static void put_back(VSMP_ADAPTER *pAd, PacketList *queue, NDIS_PACKET *pkt)
{
    pAd->FPTxElementFreeNum--;
    packet_list_add_head(queue, pkt);
}

template <class Leaves>
static void forget(VSMP_ADAPTER *pAd, PacketList *queue, Leaves leaves)
{
    BhOff guard;
    PacketList all = *queue;
    packet_list_init(queue);
    while (NDIS_PACKET *pkt = packet_list_take(&all)) {
        if (!leaves(packet_marks(pkt))) {
            packet_list_add_tail(queue, pkt);
            continue;
        }
        pAd->FPTxElementFreeNum++;
        VSMPFreeNdisPacket(pAd, pkt);
    }
}

// --- the ways in ---------------------------------------------------------------------------------------------

static FrameView linear_part(const NDIS_PACKET *pkt) { return {{pkt->data, pkt->len - pkt->data_len}}; }

int FullOffloadFrameTx(VSMP_ADAPTER *pAd, NDIS_PACKET *pPacket, u8, u8)
{
    if (pPacket->len <= ETH_HEADER_LEN) {
        LOG(LOG_HIF, LOG_INFO, "%s: 802.3 Length too small in FastPathTxFreeQue", __func__);
        VSMPFreeNdisPacket(pAd, pPacket);
        return 0;
    }

    BhOff guard;
    if (!pAd->FPTxElementFreeNum) {
        LOG(LOG_HIF, LOG_INFO, "%s: Not available element in FastPathTxFreeQue", __func__);
        pAd->FPTxElementFullNum++;
        VSMPFreeNdisPacket(pAd, pPacket);
        return 0;
    }
    enqueue(pAd, &pAd->FastPathTxQue, pPacket);
    packet_orphan(pPacket); // its sender need not wait for the air
    return 0;
}

int VsmpPCIMgmtKickOut(VSMP_ADAPTER *pAd, u8, NDIS_PACKET *pPacket, u8 *)
{
    BhOff guard;
    if (!pAd->FPTxElementFreeNum) {
        LOG(LOG_HIF, LOG_ERROR, "%s: Not available element in FastPathTxFreeQue", __func__);
        VSMPFreeNdisPacket(pAd, pPacket);
        return 0;
    }
    packet_marks(pPacket).is_mgmt = 1;
    enqueue(pAd, &pAd->FastPathTxMgmtQue, pPacket);
    return 0;
}

bool fast_path_holds(VSMP_ADAPTER *pAd, u8 wcid)
{
    BhOff guard;
    for (NDIS_PACKET *pkt = pAd->FastPathTxQue.head; pkt; pkt = pkt->next)
        if (packet_marks(pkt).wcid == wcid)
            return true;
    return false;
}

void fast_path_forget(VSMP_ADAPTER *pAd, u8 wcid)
{
    forget(pAd, &pAd->FastPathTxQue, [wcid](const PacketMarks &marks) { return marks.wcid == wcid; });
}

void fast_path_forget_kind(VSMP_ADAPTER *pAd, u8 kind)
{
    forget(pAd, &pAd->FastPathTxMgmtQue, [kind](const PacketMarks &marks) { return marks.kind & kind; });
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

static bool refuse(CT_CTRL_BLOCK *pCtCtrl, const WDEV *wdev, u8 ring, u8 reason, u32 *count)
{
    cut_through_tx_flow_block(pCtCtrl, wdev->if_dev, reason, TRUE, ring);
    (*count)++;
    return false;
}

static bool slot_available(VSMP_ADAPTER *pAd, const WDEV *wdev, u8 ring)
{
    CT_CTRL_BLOCK *ctrl = pAd->PktTokenCtrl;
    if (tx_ring_free(pAd, ring) > ctrl->TxRingLowMark)
        return true;
    VSMPFreeTXDUponTxDmaDone(pAd, ring, ring);
    return tx_ring_free(pAd, ring) || refuse(ctrl, wdev, ring, CT_BLOCK_RING_FULL, &ctrl->TxRingFullNum);
}

static bool token_available(VSMP_ADAPTER *pAd, const WDEV *wdev, u8 ring)
{
    CT_CTRL_BLOCK *ctrl = pAd->PktTokenCtrl;
    if (tx_tokens_left(ctrl))
        return true;
    RxRing1DoneInterruptHandle(pAd); // tokens may wait there
    return tx_tokens_left(ctrl) || refuse(ctrl, wdev, ring, CT_BLOCK_NO_TOKEN, &ctrl->TxTokenFullNum);
}

static WDEV *interface_of(VSMP_ADAPTER *pAd, u8 wdev_idx) // null: nothing can be sent there
{
    const CT_CTRL_BLOCK *ctrl = pAd->PktTokenCtrl;
    WDEV *wdev = wdev_at(pAd, wdev_idx);
    if (wdev && tx_tokens_ready(ctrl))
        return wdev;
    LOG(LOG_TX, LOG_ERROR, "%s(): wdev not enable yet! or token not inited!, token=%p,%p,%pS", "CutThroughPktTx", ctrl,
        ctrl ? ctrl->TxTokenQue.list : nullptr, __builtin_return_address(0));
    return nullptr;
}

// Frames for which ring and tokens have room without a further look.
static u32 room_above_marks(const VSMP_ADAPTER *pAd, u8 ring)
{
    const CT_CTRL_BLOCK *ctrl = pAd->PktTokenCtrl;
    const u32 slots = tx_ring_free(pAd, ring);
    return slots <= ctrl->TxRingLowMark ? 0 : std::min(slots - ctrl->TxRingLowMark, tx_tokens_left(ctrl));
}

// What the frames of one run share. One look at interface, ring and tokens serves as many as there is room for.
struct Burst {
    u32 now;        // ticks
    u32 rings_used; // a bit each
    bool is_mgmt;
    u32 room; // more frames of this interface, before somebody looks again
    u8 wdev_idx, ring_idx, ring_bit, bss_idx;
    const WDEV *wdev; // null: nothing can be sent there
    TX_RING *ring;
    CT_TOKEN_LIST *tokens;
};
static Burst begin_burst() { return {.now = VSMP_GetCurrentSystemTick(nullptr), .wdev_idx = WDEV_NUM_MAX}; }

enum Fate : u8 { SENT, REFUSED, LOST }; // of a refused or lost frame the packet is still the caller's

[[gnu::noinline]] static Fate look_for_room(VSMP_ADAPTER *pAd, Burst *burst, u8 wdev_idx)
{
    const WDEV *wdev = interface_of(pAd, wdev_idx);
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
    // Data for a band that leaves its channel is dropped before it asks for room: if it waited, the other band's frames
    // would wait behind it.
    if (!burst->is_mgmt && leaves_channel(pAd, wdev))
        return LOST;
    burst->room = room_above_marks(pAd, burst->ring_idx);
    if (burst->room)
        return SENT;
    if (!slot_available(pAd, wdev, burst->ring_idx))
        return REFUSED;
    if (!tx_tokens_ready(pAd->PktTokenCtrl)) {
        LOG(LOG_HIF, LOG_OFF, "%s(): tx_id_list.token is not prepared!", "write_txp_info_data");
        return REFUSED;
    }
    if (!token_available(pAd, wdev, burst->ring_idx))
        return REFUSED;
    burst->room = 1;
    return SENT;
}

// A frame that has its descriptor.
struct Outgoing {
    MAC_TABLE_ENTRY *to; // null: nobody counts it
    NDIS_PACKET *pkt;
    u8 *data; // the packet's bytes that leave
    u32 len;
    u16 flags;    // TXP_F_*
    u8 peer_wcid; // of an access point whose client we are: the chip can't find it by the destination. Else WCID_NONE
};
static u8 root_wcid(const MAC_TABLE_ENTRY *to, NDIS_PACKET *pkt)
{
    return to && over_client_link(to) ? packet_marks(pkt).wcid : WCID_NONE;
}

// What a slot's first buffer holds of each frame, whoever made it.
struct FrameHead {
    TMAC_TXD txd;
    CT_TxP_Info txp;
};
static_assert(sizeof(FrameHead) <= TX_FIRST_BUF_SIZE);

static inline void write_txp_info_data(CT_TxP_Info *txp, const Burst &burst, const Outgoing &frame, u16 token, u32 pa)
{
    *txp = {.type_and_flags = frame.flags,
            .msdu_token = token,
            .bss_index = burst.bss_idx,
            .peer_wcid = frame.peer_wcid,
            .buf_num = 1,
            .buf_ptr = {pa},
            .buf_len = {u16(frame.len)}};
}

// Into the ring of the burst, which has room. The token owns packet and mapping until the chip has sent the frame.
// In line, so that the descriptor is made in its place.
template <class WriteTxd>
[[gnu::always_inline]] static inline Fate put_on_ring(VSMP_ADAPTER *pAd, Burst *burst, const Outgoing &frame,
                                                      WriteTxd write_txd)
{
    const u32 pa = map_to_device(pAd, frame.data, frame.len);
    if (!pa)
        return LOST;
    const u8 type = frame.flags & TXP_F_MGMT ? CT_TYPE_MGMT : CT_TYPE_DATA;
    const u16 token = tx_token_take(pAd, *burst->tokens, frame.pkt, type, pa, frame.len, burst->now);
    if (token == CT_TOKEN_NONE) {
        linux_pci_unmap_single(pAd->OS_Handle->pci_dev, pa, frame.len, OS_DMA_TO_DEVICE);
        return REFUSED;
    }

    TX_RING &ring = *burst->ring;
    RING_CELL &cell = ring.Cell[ring.TxCpuIdx];
    cell.TokenId = token;
    cell.PacketPa = pa;
    auto *head = reinterpret_cast<FrameHead *>(cell.DmaBuf.AllocVa);
    write_txd(&head->txd);
    write_txp_info_data(&head->txp, *burst, frame, token, pa);
    LOG(LOG_TX, LOG_INFO, "%s(): Ring Idx = %d", "CutThroughPktTx", burst->ring_idx);
    // The TXP names the whole payload; only its first bytes travel along.
    const u32 along = std::min<u32>(frame.len, pAd->chipCap.tx_first_buf_max);
    tx_slot_hand_over(pAd, ring, cell, sizeof(FrameHead), along, true);
    burst->room--;
    burst->rings_used |= burst->ring_bit;

    if (MAC_TABLE_ENTRY *to = frame.to) {
        to->TxPackets++;
        to->OneSecTxCount++;
        to->TxBytes += frame.len;
        to->OneSecTxBytes += frame.len;
    }
    return SENT;
}

// What the block describes, its descriptor built. REFUSED leaves the packet to the caller.
static int hand_over(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk)
{
    u16 flags = packet_marks(pTxBlk->cur_pkt).is_mgmt ? TXP_F_MGMT : 0;
    if (pTxBlk->blk_flags & TXBLK_F_MGMT)
        flags |= TXP_F_80211;
    if (pTxBlk->blk_flags & TXBLK_F_NO_ENCRYPT)
        flags |= TXP_F_CLEAR;
    Burst alone = begin_burst();
    alone.is_mgmt = flags & TXP_F_MGMT;
    Fate fate = look_for_room(pAd, &alone, pTxBlk->wdev_idx);
    if (fate == SENT)
        fate = put_on_ring(pAd, &alone,
                           {pTxBlk->pMacEntry, pTxBlk->cur_pkt, pTxBlk->pSrcBufData, pTxBlk->SrcBufLen, flags,
                            root_wcid(pTxBlk->pMacEntry, pTxBlk->cur_pkt)},
                           [pTxBlk](TMAC_TXD *txd) { *txd = *txd_at(pTxBlk->first_buf); });
    pTxBlk->QueIdx = alone.ring_idx;
    pTxBlk->has_token = fate == SENT;
    if (fate == LOST)
        drop(pAd, pTxBlk);
    return fate == REFUSED ? CT_TX_REFUSED : 0;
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
    if (!described || hand_over(pAd, &built) == CT_TX_REFUSED)
        return drop(pAd, &built);
    pTxBlk->has_token = built.has_token;
    return 0;
}

int CutThroughPktTx(VSMP_ADAPTER *pAd, TX_BLK *pTxBlk)
{
    ASSERT(pTxBlk);
    if (!pTxBlk)
        return 0;

    pTxBlk->wdev = interface_of(pAd, pTxBlk->wdev_idx);
    if (!pTxBlk->wdev)
        return drop(pAd, pTxBlk);
    pTxBlk->WMM_Set = HcGetWmmIdx(pAd, pTxBlk->wdev);
    if (packet_marks(pTxBlk->cur_pkt).is_mgmt)
        return send_management(pAd, pTxBlk);
    if (pTxBlk->blk_flags & TXBLK_F_HDR_TRANS)
        return send_queued(pAd, pTxBlk);
    return send_built(pAd, pTxBlk);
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

static NET_COUNTERS *counters_of(const MAC_TABLE_ENTRY *to, const WDEV *wdev) // null: nobody counts
{
    if (to->EntryType == ENTRY_TYPE_STA_CLIENT)
        return to->pMbss ? &to->pMbss->counters : nullptr;
    if (over_client_link(to))
        return to->pApCli ? &to->pApCli->counters : nullptr;
    // Of the entry for groups, which all share, it would be the first one's.
    MBSS_ENTRY *bss = to->EntryType & ENTRY_CAT_MCAST && wdev ? bss_of(wdev) : nullptr;
    return bss ? &bss->counters : nullptr;
}

static inline void count(MAC_TABLE_ENTRY *to, NET_COUNTERS *counters, u32 len, bool sent)
{
    if (!counters)
        return;
    if (sent) {
        counters->TxCount++;
        counters->TransmittedByteCount += u16(len);
    } else if (to->EntryType == ENTRY_TYPE_STA_CLIENT) {
        counters->TxErrorCount++;
        to->TxDropped++;
    }
}

// The packet is still there: the chip hears of a burst when it is whole.
static void count_group_frame(VSMP_ADAPTER *pAd, const WDEV *wdev, const u8 *dest)
{
    pAd->MulticastTransmittedFrameCount++;
    if (MBSS_ENTRY *bss = bss_of(wdev))
        (is_broadcast(dest) ? bss->cast.BroadcastTx : bss->cast.MulticastTx)++;
}

static void nobody(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt)
{
    LOG(LOG_TX, LOG_INFO, "%s(): WCID is invalid", "FastPathDequeBh");
    VSMPFreeNdisPacket(pAd, pkt);
}

// True when a receiver that has more than 64 frames in the chip may get no more:
// - The groups of a network never do. Bridges flood films into the Wi-Fi, and all group frames must be out while the
//   network closes. Those over a client link go to its access point, whose entry is none of a group.
// - A station or link may have half as many as there are tokens left, and four times that for IPv4 frames of priority 4
//   and above: a call beside a download on the same phone would lose one frame in twenty.
// - A station that is alone on the card has no limit, and ARP and EAPOL always pass.
[[gnu::noinline]] static bool is_too_many(VSMP_ADAPTER *pAd, u32 has, NDIS_PACKET *pkt)
{
    constexpr u8 priority4 = 0x80;
    const FrameView frame = linear_part(pkt);
    const u16 type = frame.get_be16(12);
    if (type == ETHER_ARP || type == ETHER_EAPOL)
        return false;
    if (pAd->MacTab.tr_entry[packet_marks(pkt).wcid].EntryType == ENTRY_CAT_MCAST)
        return true;
    const u32 left = tx_tokens_left(pAd->PktTokenCtrl);
    const bool is_urgent = type == ETHER_IPV4 && frame.byte(15) >= priority4;
    return pAd->MacTab.Size > 1 && has > (is_urgent ? 2 * left : left / 2);
}

static inline bool exceeds_share(VSMP_ADAPTER *pAd, const CT_TOKEN_LIST &tokens, NDIS_PACKET *pkt)
{
    constexpr u32 never_too_many = 64;
    const u32 has = tokens.TxFramesFor[packet_marks(pkt).wcid];
    return has > never_too_many && is_too_many(pAd, has, pkt);
}

bool exceeds_share(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt)
{
    return tx_tokens_ready(pAd->PktTokenCtrl) && exceeds_share(pAd, *pAd->PktTokenCtrl->TxTokenQue.list, pkt);
}

static inline Fate send_802_3(VSMP_ADAPTER *pAd, Burst *burst, MAC_TABLE_ENTRY *to, NDIS_PACKET *pkt, u8 peer_wcid)
{
    const PacketMarks &marks = packet_marks(pkt);
    if (marks.wdev_idx != burst->wdev_idx || !burst->room)
        if (const Fate fate = look_for_room(pAd, burst, marks.wdev_idx); fate != SENT)
            return fate;
    if (exceeds_share(pAd, *burst->tokens, pkt))
        return LOST;
    const u16 flags = marks.clear_frame ? TXP_F_CLEAR : 0;
    const u32 len = pkt->len;
    return put_on_ring(pAd, burst, {to, pkt, pkt->data, len, flags, peer_wcid},
                       [len](TMAC_TXD *txd) { write_txd_802_3(txd, len); });
}

// Sends one frame of data, with the rings locked. False: it found no room, and waits in front of its queue.
[[gnu::always_inline]] static inline bool send_data(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt, Burst *burst)
{
    MAC_TABLE_ENTRY *to = station_of(pAd, pkt);
    if (!to) {
        nobody(pAd, pkt);
        return true;
    }
    u8 peer_wcid = WCID_NONE;
    if (over_client_link(to)) {
        if (!packet_marks(pkt).translated) // a refused frame comes here again
            pkt = take_own_address(pAd, to, pkt);
        if (!pkt)
            return true;
        packet_marks(pkt).translated = 1;
        peer_wcid = packet_marks(pkt).wcid;
    }

    const u32 len = pkt->len;
    const Fate fate = send_802_3(pAd, burst, to, pkt, peer_wcid);
    if (fate == REFUSED) {
        put_back(pAd, &pAd->FastPathTxQue, pkt);
        return false;
    }
    if (fate == LOST)
        VSMPFreeNdisPacket(pAd, pkt);
    if (to->EntryType & ENTRY_CAT_MCAST && fate == SENT)
        count_group_frame(pAd, burst->wdev, pkt->data);
    count(to, counters_of(to, burst->wdev), len, fate == SENT);
    return true;
}

// False: there is no room for it now, and it is still the caller's.
static bool send_mgmt(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt, Burst *burst)
{
    MAC_TABLE_ENTRY *to = station_of(pAd, pkt);
    if (!to) {
        nobody(pAd, pkt);
        return true;
    }
    TX_BLK blk;
    os_zero_mem(&blk, sizeof blk);
    blk.TxFrameType = packet_marks(pkt).tx_type == TX_BMC_FRAME ? TX_BMC_FRAME : TX_UNICAST_FRAME;
    blk.pMacEntry = to;
    blk.TotalFrameNum = blk.TotalFragNum = 1;
    blk.TotalFrameBytes = u16(pkt->len);
    blk.cur_pkt = pkt;
    VSMP_OffloadFillTxBlkInfo(pAd, &blk);
    burst->room = 0; // it takes of the same slots and tokens
    if (CutThroughPktTx(pAd, &blk) == CT_TX_REFUSED)
        return false;
    if (!(to->EntryType & ENTRY_CAT_MCAST))
        count(to, counters_of(to, nullptr), blk.TotalFrameBytes, blk.has_token);
    if (blk.has_token)
        burst->rings_used |= 1u << blk.QueIdx;
    return true;
}

// Sends management, then data. A frame that finds no room stays in front of its queue, and all others wait behind it.
static void send_all(VSMP_ADAPTER *pAd, Burst *burst)
{
    while (NDIS_PACKET *pkt = take(pAd, &pAd->FastPathTxMgmtQue))
        if (!send_mgmt(pAd, pkt, burst))
            return put_back(pAd, &pAd->FastPathTxMgmtQue, pkt);
    while (NDIS_PACKET *pkt = take(pAd, &pAd->FastPathTxQue))
        if (!send_data(pAd, pkt, burst))
            return;
}

static void kick(VSMP_ADAPTER *pAd, u32 rings)
{
    for (u32 r = 0; r < TX_RING_NUM; r++)
        if (rings & 1u << r)
            reg_write(pAd, pAd->TxRing[r].RegCpuIdx, pAd->TxRing[r].TxCpuIdx);
}

void FastPathDequeBh(uptr data)
{
    auto *pAd = reinterpret_cast<VSMP_ADAPTER *>(data);
    // What waits now is freed with the rings, or goes with the next frame.
    if (flags_any(&pAd->Flags, fVSMP_ADAPTER_GONE) || IsStopingPdma(&pAd->SerCurStat))
        return;

    {
        BhLock guard{pAd->fp_ring_lock}; // once for the whole burst
        Burst burst = begin_burst();
        if (pAd->fp_tasklet_ready && tx_tokens_ready(pAd->PktTokenCtrl))
            send_all(pAd, &burst);
        kick(pAd, burst.rings_used);
    }
    // Nothing else tells when a slot of ring 0 comes free: a refused frame asks again, while there is a card to ask.
    if (fast_path_length(pAd) && read_dma_idx(pAd, pAd->TxRing[0], TX_RING_SIZE) != DMA_IDX_NONE)
        schedule(pAd);
}
