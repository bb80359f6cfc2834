#include "ql_wifi/embedded/common/block_ack/ba_reorder.h"

#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/common/frames/frame_header.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/tx_rx/rx_eapol.h"
#include "ql_wifi/embedded/tx_rx/rx_indicate.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/rxd.h"

namespace {

constexpr u32 GAP_TIMEOUT = 10, FLUSH_ALL_TIMEOUT = 25; // ticks
constexpr u16 NONE_DELIVERED = 0xFFFF;

bool precedes_in_sequence(u32 a, u32 b) { return (a - b) & 0x800; }

// --- pool of blocks for waiting frames ------------------------------------------------------------------------------
REORDERING_MPDU *alloc_reorder_block(VSMP_ADAPTER *pAd)
{
    BhLock guard{pAd->ReorderPoolLock};
    auto &free = pAd->ReorderPool.freelist;
    REORDERING_MPDU *block = free.head;
    if (!block)
        return nullptr;
    free.head = block->next;
    free.count--;
    os_zero_mem(block, sizeof *block);
    return block;
}

void free_reorder_block(VSMP_ADAPTER *pAd, REORDERING_MPDU *block)
{
    BhLock guard{pAd->ReorderPoolLock};
    auto &free = pAd->ReorderPool.freelist;
    block->next = free.head;
    free.head = block;
    free.count++;
}

// --- waiting frames; the caller holds ReorderListLock ---------------------------------------------------------------
template <class Take>
void free_reorder_block_and_pass_packets(VSMP_ADAPTER *pAd, REORDERING_MPDU *block, Take take)
{
    for (REORDERING_MPDU *part = block, *next = block->AmsduList.head; part; part = next) {
        if (part != block)
            next = part->next;
        const REORDERING_MPDU held = *part;
        free_reorder_block(pAd, part);
        take(held);
    }
}

void deliver_reorder_block(VSMP_ADAPTER *pAd, REORDERING_MPDU *block)
{
    free_reorder_block_and_pass_packets(pAd, block, [pAd](const REORDERING_MPDU &held) {
        NDIS_PACKET *pkt = held.pPacket;
        if (held.IsAmsdu)
            deaggregate_AMSDU_announce(pAd, pkt, pkt->data, pkt->len, held.OpMode);
        else
            Announce_or_Forward_802_3_Packet(pAd, pkt, packet_control_block(pkt).wdev_idx, pAd->OpMode);
    });
}

REORDERING_MPDU *remove_first_reorder_block(BARecEntry *ba)
{
    REORDERING_MPDU *block = ba->list.next;
    ba->list.next = block->next;
    if (!ba->list.next)
        ba->list.tail = nullptr;
    ba->list.qlen--;
    if (ba->AmsduBlock == block) // later subframes of this A-MSDU can't be added to the removed block
        ba->AmsduBlock = nullptr;
    return block;
}

u16 ba_indicate_in_order(VSMP_ADAPTER *pAd, BARecEntry *ba, u16 seq)
{
    u16 last = NONE_DELIVERED;
    while (ba->list.next && ba->list.next->Sequence == wrap_sequence_number(seq + 1u)) {
        last = seq = u16(ba->list.next->Sequence);
        deliver_reorder_block(pAd, remove_first_reorder_block(ba));
    }
    return last;
}

void ba_indicate_until(VSMP_ADAPTER *pAd, BARecEntry *ba, u16 seq)
{
    while (ba->list.next && !precedes_in_sequence(seq, ba->list.next->Sequence))
        deliver_reorder_block(pAd, remove_first_reorder_block(ba));
}

// Inserts the block into the list of waiting frames, which is sorted by sequence number. Returns false if the list
// already contains a frame with this sequence number.
bool ba_reordering_mpdu_insertsorted(BARecEntry *ba, REORDERING_MPDU *block)
{
    REORDERING_MPDU **at = &ba->list.next;
    if (ba->list.tail &&
        // Frames behind a gap often arrive in order, so the end of the list is tried first.
        precedes_in_sequence(ba->list.tail->Sequence, block->Sequence))
        at = &ba->list.tail->next;
    while (*at && precedes_in_sequence((*at)->Sequence, block->Sequence))
        at = &(*at)->next;
    if (*at && (*at)->Sequence == block->Sequence)
        return false;
    block->next = *at;
    *at = block;
    if (!block->next)
        ba->list.tail = block;
    ba->list.qlen++;
    return true;
}

// --- receive window ------------------------------------------------------------------------------------------------
// Restarts the timeout for the next gap. The timeout counts from the arrival of the first frame behind this gap. So a
// frame behind several gaps does not wait for a full timeout at each of them.
void restart_gap_timeout(BARecEntry *ba, u32 now)
{
    ba->LastIndTime = ba->list.next ? ba->list.next->HeldSinceTick : now;
}

// Moves the start of the window to the number after "seq". All frames up to "seq" have arrived, or are no longer
// expected. Delivers the waiting frames up to "seq", and those that follow without a gap.
void advance_reorder_window(VSMP_ADAPTER *pAd, BARecEntry *ba, u16 seq, u32 now)
{
    ba->LastIndSeq = seq;
    if (!ba->list.qlen)
        return;
    BhLock guard{pAd->ReorderListLock};
    ba_indicate_until(pAd, ba, seq);
    if (const u16 last = ba_indicate_in_order(pAd, ba, seq); last != NONE_DELIVERED)
        ba->LastIndSeq = last;
    restart_gap_timeout(ba, now);
}

// Ends the previous A-MSDU if a new frame or a BlockAckReq arrives before the A-MSDU's last subframe. If the received
// subframes were delivered, the window moves past the A-MSDU.
void CheckAmsduMiss(VSMP_ADAPTER *pAd, u16 seq, u8 part, BARecEntry *ba, u32 now)
{
    if (ba->PrevAmsduState < SUBFRAME_MIDDLE || (seq == ba->PrevSN && part != SUBFRAME_FIRST))
        return;
    // The last subframe was lost, or the A-MSDU has only one subframe, which is marked as the first.
    LOG(LOG_MGMT, LOG_INFO, "PreviosAmsduMiss or only one MSDU in AMPDU");
    ba->AmsduBlock = nullptr;
    if (ba->LastCheck == PASSED && precedes_in_sequence(ba->LastIndSeq, ba->PrevSN))
        advance_reorder_window(pAd, ba, ba->PrevSN, now);
}

void ba_flush_reordering_timeout_mpdus(VSMP_ADAPTER *pAd, BARecEntry *ba, u32 now)
{
    const u32 waited = now - ba->LastIndTime;
    if (!ba->list.qlen || waited <= GAP_TIMEOUT)
        return;
    if (waited > FLUSH_ALL_TIMEOUT) {
        LOG(LOG_MGMT, LOG_TRACE, "timeout[%d] (%08lx-%08lx = %d > %d): %x, flush all!\n ", ba->list.qlen, now,
            ba->LastIndTime, waited, FLUSH_ALL_TIMEOUT, ba->LastIndSeq);
        do // stops at the first frame that has waited for GAP_TIMEOUT or less
            advance_reorder_window(pAd, ba, u16(ba->list.next->Sequence), now);
        while (ba->list.next && now - ba->list.next->HeldSinceTick > GAP_TIMEOUT);
        return;
    }
    advance_reorder_window(pAd, ba, wrap_sequence_number(ba->LastIndSeq + 1u), now);
    LOG(LOG_MGMT, LOG_TRACE, "%x, flush one!", ba->LastIndSeq);
}

// --- received frame -------------------------------------------------------------------------------------------------
void drop_received_frame(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk) { VSMPFreeNdisPacket(pAd, pRxBlk->pRxPacket); }

inline void deliver_frame(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, u8 wdev_idx)
{
    if (pRxBlk->Flags & fRX_EAP)
        Indicate_EAPOL_Packet(pAd, pRxBlk, wdev_idx);
    else if (pRxBlk->Flags & fRX_HDR_TRANS)
        Indicate_802_3_Packet(pAd, pRxBlk, wdev_idx);
    else if (pRxBlk->Flags & fRX_AMSDU)
        Indicate_AMSDU_Packet(pAd, pRxBlk, wdev_idx);
    else
        Indicate_Legacy_Packet(pAd, pRxBlk, wdev_idx);
}

bool is_whole_amsdu(const RX_BLK *pRxBlk) { return (pRxBlk->Flags & (fRX_AMSDU | fRX_HDR_TRANS)) == fRX_AMSDU; }

// Converts the packet to an Ethernet frame before it waits, because its RX_BLK no longer exists when the packet is
// delivered. An A-MSDU that the chip has not split remains an A-MSDU.
void convert_reordering_packet_to_preAMSDU_or_802_3_packet(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, u8 wdev_idx)
{
    constexpr u8 tpid[2] = {0x81, 0x00};
    ASSERT_TEXT(wdev_idx < WDEV_NUM_MAX, "wdev_idx < WDEV_NUM_MAX");
    const WDEV *wdev = wdev_at(pAd, wdev_idx);
    if (!wdev) { // the packet is dropped later, when it would be delivered
        LOG(LOG_MGMT, LOG_ERROR, "%s(): invalid wdev_idx(%d)", __func__, wdev_idx);
        return;
    }
    NDIS_PACKET *pkt = pRxBlk->pRxPacket;
    if (is_whole_amsdu(pRxBlk)) {
        const std::span<u8> parts = amsdu_body(pRxBlk);
        VsmpOsPktInit(pkt, wdev->if_dev, parts.data(), u32(parts.size()));
        return;
    }
    const bool from_ap = pRxBlk->Flags & fRX_AP;
    if (!from_ap && !(pRxBlk->Flags & fRX_STA))
        LOG(LOG_MGMT, LOG_TRACE, "%s():Un-assigned Peer's Role!", __func__);
    const EthernetFrame frame = to_ethernet(from_ap ? pRxBlk->Addr1 : pRxBlk->Addr3,
                                            from_ap ? pRxBlk->Addr3 : pRxBlk->Addr2, {pRxBlk->pData, pRxBlk->DataSize});
    const MBSS_ENTRY *bss = bss_of(wdev);
    wlan_802_11_to_802_3_packet(wdev->if_dev, pAd->OpMode, bss ? bss->VLAN_VID : 0, bss ? bss->VLAN_Priority : 0, pkt,
                                frame.body.data(), u32(frame.body.size()), frame.header, tpid);
}

void prepare_packet_for_reordering(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, u8 wdev_idx)
{
    packet_control_block(pRxBlk->pRxPacket).wdev_idx = wdev_idx;
    if (pRxBlk->Flags & fRX_HDR_TRANS)
        VsmpOsPktInit(pRxBlk->pRxPacket, get_netdev_from_bssid(pAd, wdev_idx), pRxBlk->pData, pRxBlk->DataSize);
    else
        convert_reordering_packet_to_preAMSDU_or_802_3_packet(pAd, pRxBlk, wdev_idx);
}

struct ReceivedMpdu {
    RX_BLK *pRxBlk;
    u8 wdev_idx;
    u16 seq;
    u8 part;
    u32 now;
    bool completes_mpdu() const { return part < SUBFRAME_MIDDLE; } // True: no further subframe has this sequence number
};

// Delivers a frame that can't wait, after the waiting frames with lower sequence numbers.
void deliver_frames_up_to(VSMP_ADAPTER *pAd, BARecEntry *ba, const ReceivedMpdu &frame)
{
    {
        // ba_indicate_until() also delivers earlier subframes of the same A-MSDU, if they wait.
        BhLock guard{pAd->ReorderListLock};
        ba_indicate_until(pAd, ba, frame.seq);
        ba->LastIndSeq = frame.seq;
        restart_gap_timeout(ba, frame.now);
    }
    deliver_frame(pAd, frame.pRxBlk, frame.wdev_idx);
    if (frame.completes_mpdu())
        advance_reorder_window(pAd, ba, frame.seq, frame.now);
}

void drop_and_count_frame(VSMP_ADAPTER *pAd, BARecEntry *ba, const ReceivedMpdu &frame, u16 why)
{
    ba->DropCount++;
    ba->LastCheck = why;
    pAd->FrameDuplicateCount += why == DUPLICATE;
    drop_received_frame(pAd, frame.pRxBlk);
}

void store_or_deliver_frame(VSMP_ADAPTER *pAd, BARecEntry *ba, const ReceivedMpdu &frame)
{
    ba->LastCheck = HELD;
    const bool is_eapol = frame.pRxBlk->Flags & fRX_EAP;
    REORDERING_MPDU *block = is_eapol ? nullptr : alloc_reorder_block(pAd);
    if (!block) {
        if (!is_eapol)
            LOG(LOG_MGMT, LOG_TRACE, "!!! (used:%d/free:%d) Can't allocate reordering mpdu blk", ba->list.qlen,
                pAd->ReorderPool.freelist.count);
        return deliver_frames_up_to(pAd, ba, frame);
    }

    BhLock guard{pAd->ReorderListLock};
    block->Sequence = frame.seq;
    block->HeldSinceTick = frame.now;
    block->OpMode = frame.pRxBlk->OpMode;
    block->IsAmsdu = is_whole_amsdu(frame.pRxBlk);
    block->pPacket = frame.pRxBlk->pRxPacket;
    if (ba->AmsduBlock) {
        prepare_packet_for_reordering(pAd, frame.pRxBlk, frame.wdev_idx);
        auto &parts = ba->AmsduBlock->AmsduList;
        (parts.tail ? parts.tail->next : parts.head) = block;
        parts.tail = block;
        parts.count++;
        return;
    }
    if (!ba->list.qlen) // no other frame waited, so the timeout starts now
        ba->LastIndTime = frame.now;
    if (!ba_reordering_mpdu_insertsorted(ba, block)) {
        ba->LastCheck = DUPLICATE;
        free_reorder_block(pAd, block);
        drop_received_frame(pAd, frame.pRxBlk);
        return;
    }
    prepare_packet_for_reordering(pAd, frame.pRxBlk, frame.wdev_idx);
    ba->AmsduBlock = block;
    ASSERT_TEXT(ba->list.qlen <= ba->BAWinSize, "(pBAEntry->list.qlen >= 0) && (pBAEntry->list.qlen <= BAWinSize)");
}

// Handles a later subframe of an A-MSDU like the first one: stores, delivers or drops it.
void handle_next_amsdu_subframe(VSMP_ADAPTER *pAd, BARecEntry *ba, const ReceivedMpdu &frame)
{
    if (ba->AmsduBlock)
        return store_or_deliver_frame(pAd, ba, frame);
    if (ba->LastCheck == DUPLICATE || ba->LastCheck == TOO_OLD)
        return drop_and_count_frame(pAd, ba, frame, ba->LastCheck);
    deliver_frame(pAd, frame.pRxBlk, frame.wdev_idx);
    if (!frame.completes_mpdu())
        return;
    advance_reorder_window(pAd, ba, precedes_in_sequence(ba->LastIndSeq, frame.seq) ? frame.seq : ba->LastIndSeq,
                           frame.now);
}

void handle_new_sequence_number(VSMP_ADAPTER *pAd, BARecEntry *ba, const ReceivedMpdu &frame)
{
    const u16 seq = frame.seq;
    // A frame that is newer than all received frames can't be too old. If the window has passed such a frame, a
    // BlockAckReq was forged. The window then returns to the newest received frame.
    if (precedes_in_sequence(ba->NewestSN, seq) && !precedes_in_sequence(ba->LastIndSeq, seq))
        ba->LastIndSeq = ba->NewestSN;
    if (seq == ba->LastIndSeq)
        return drop_and_count_frame(pAd, ba, frame, DUPLICATE);
    if (precedes_in_sequence(seq, ba->LastIndSeq))
        return drop_and_count_frame(pAd, ba, frame, TOO_OLD);
    if (!precedes_in_sequence(seq, ba->LastIndSeq + ba->BAWinSize + 1u)) {
        LOG(LOG_MGMT, LOG_TRACE, "%lu: Refresh. Seq=0x%x, #RxPkt=%d. LastIndSeq=0x%x.", frame.now, seq, ba->list.qlen,
            ba->LastIndSeq);
        advance_reorder_window(pAd, ba, wrap_sequence_number(u32(seq) - ba->BAWinSize), frame.now);
    }
    if (seq != wrap_sequence_number(ba->LastIndSeq + 1u))
        return store_or_deliver_frame(pAd, ba, frame);
    ba->LastCheck = PASSED;
    deliver_frame(pAd, frame.pRxBlk, frame.wdev_idx);
    if (frame.completes_mpdu())
        advance_reorder_window(pAd, ba, seq, frame.now);
}

void reorder_frame(VSMP_ADAPTER *pAd, BARecEntry *ba, const ReceivedMpdu &frame)
{
    if (ba->MissCheck)
        CheckAmsduMiss(pAd, frame.seq, frame.part, ba, frame.now);
    ba->MissCheck = TRUE;
    const bool follows =
        frame.part && frame.part != SUBFRAME_FIRST && ba->PrevAmsduState >= SUBFRAME_MIDDLE && ba->PrevSN == frame.seq;
    if (follows) {
        handle_next_amsdu_subframe(pAd, ba, frame);
    } else {
        ba->AmsduBlock = nullptr;
        handle_new_sequence_number(pAd, ba, frame);
    }
    ba->PrevAmsduState = frame.part;
    ba->PrevSN = frame.seq;
    if (precedes_in_sequence(ba->NewestSN, frame.seq))
        ba->NewestSN = frame.seq;
    if (!frame.completes_mpdu())
        return;
    ba->AmsduBlock = nullptr;
    // Timeouts are checked after the frame was stored or delivered, because it may close the gap that other frames wait
    // for.
    ba_flush_reordering_timeout_mpdus(pAd, ba, frame.now);
}

// Returns the sequence number after which a new session expects its first frame. The ADDBA request announced the start
// of the session. If the peer has sent frames beyond this start meanwhile, the session continues after the last of
// them. If `frame` does not fit into the window that follows, the session starts with `frame`.
u16 sequence_number_before_session(VSMP_ADAPTER *pAd, const BARecEntry *ba, const ReceivedMpdu &frame)
{
    const s32 heard = pAd->MacTab.tr_entry[ba->Wcid].cacheSn[ba->TID];
    // This frame is a retransmission of the last frame before the session. It is dropped as a duplicate.
    if (heard == frame.seq && frame.pRxBlk->pHeader[1] & FC1_RETRY)
        return frame.seq;
    const u16 last =
        heard >= 0 && precedes_in_sequence(ba->PrevSN, u32(heard)) ? wrap_sequence_number(u32(heard)) : ba->PrevSN;
    const bool fits =
        precedes_in_sequence(last, frame.seq) && precedes_in_sequence(frame.seq, last + ba->BAWinSize + 1u);
    return fits ? last : wrap_sequence_number(frame.seq - 1u);
}

void start_reordering(VSMP_ADAPTER *pAd, BARecEntry *ba, const ReceivedMpdu &frame)
{
    ba_indicate_all(pAd, ba);
    if (ba->REC_BA_Status != REC_BA_ACCEPTED)
        return deliver_frame(pAd, frame.pRxBlk, frame.wdev_idx);
    ba->LastIndSeq = ba->NewestSN = sequence_number_before_session(pAd, ba, frame);
    ba->LastIndTime = frame.now;
    ba->REC_BA_Status = REC_BA_ACTIVE;
    reorder_frame(pAd, ba, frame);
}

} // namespace

void ba_indicate_all(VSMP_ADAPTER *pAd, BARecEntry *ba)
{
    BhLock guard{pAd->ReorderListLock};
    while (ba->list.next) {
        ba->LastIndSeq = u16(ba->list.next->Sequence);
        deliver_reorder_block(pAd, remove_first_reorder_block(ba));
    }
    ASSERT_TEXT(ba->list.qlen == 0, "pBAEntry->list.qlen == 0");
    ba->AmsduBlock = nullptr;
}

// Handles the subframes of A-MSDUs, and all frames for which can_deliver_without_reordering() is false. The function is
// not inlined, to keep the path of most frames short.
[[gnu::noinline]] static void reorder_on_slow_path(VSMP_ADAPTER *pAd, BARecEntry *ba, RX_BLK *pRxBlk, u8 wdev_idx)
{
    const ReceivedMpdu frame{.pRxBlk = pRxBlk,
                             .wdev_idx = wdev_idx,
                             .seq = wrap_sequence_number(pRxBlk->SN),
                             .part = pRxBlk->PayloadFormat,
                             .now = VSMP_GetCurrentSystemTime(nullptr)};
    if (ba->REC_BA_Status == REC_BA_ACTIVE) {
        reorder_frame(pAd, ba, frame);
    } else if (ba->REC_BA_Status < REC_BA_ACTIVE) {
        start_reordering(pAd, ba, frame);
    } else {
        LOG(LOG_MGMT, LOG_ERROR, "%s: unknow receipt state = %d", __func__, ba->REC_BA_Status);
        drop_received_frame(pAd, pRxBlk);
    }
}

void ba_flush_session(VSMP_ADAPTER *pAd, BARecEntry *ba)
{
    ba_indicate_all(pAd, ba);
    if (ba->REC_BA_Status == REC_BA_ACTIVE)
        pAd->MacTab.tr_entry[ba->Wcid].cacheSn[ba->TID] = ba->NewestSN;
}

void BAReorder(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, u8 wdev_idx)
{
    const MAC_TABLE_ENTRY *peer = pRxBlk->pEntry;
    ASSERT_TEXT(peer, "Wcid < MaxWcidNum");
    if (!peer)
        return drop_received_frame(pAd, pRxBlk);
    if (BARecEntry *ba = find_rx_ba_session(pAd, *peer, pRxBlk->TID)) {
        const u16 seq = wrap_sequence_number(pRxBlk->SN);
        if (pRxBlk->PayloadFormat || !can_deliver_without_reordering(*ba, seq))
            return reorder_on_slow_path(pAd, ba, pRxBlk, wdev_idx);
        record_in_order_sequence_number(ba, seq);
    }
    deliver_frame(pAd, pRxBlk, wdev_idx);
}

void Indicate_AMPDU_Packet(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, u8 wdev_idx)
{
    constexpr u32 longest = 1520, quiet = 20;
    static u32 too_long;
    if (pRxBlk->Flags & fRX_AMSDU || pRxBlk->DataSize <= longest)
        return BAReorder(pAd, pRxBlk, wdev_idx);
    if (++too_long > quiet) {
        LOG(LOG_MGMT, LOG_ERROR, "AMPDU DataSize = %d", pRxBlk->DataSize);
        hex_dump("802.11 Header", pRxBlk->pHeader, 24);
        hex_dump("Payload", pRxBlk->pData, 64);
        too_long = 0;
    }
    drop_received_frame(pAd, pRxBlk);
}

bool CntlEnqueueForRecv(VSMP_ADAPTER *pAd, u8 wcid, u32 len, const u8 *frame)
{
    constexpr u32 longest = 1600, whole = 20, control_at = 16, start_at = 18, most_skipped = 1024;
    if (flags_any(&pAd->Flags, fVSMP_ADAPTER_GONE))
        return false;
    if (len != whole) {
        LOG(LOG_MGMT, LOG_ERROR,
            len > longest ? "CntlEnqueueForRecv: frame too large, size = %ld "
                          : "CntlEnqueueForRecv: BlockAck Request frame length size = %ld incorrect",
            len);
        return false;
    }
    const FrameView request{{frame, len}};
    BARecEntry *ba = wcid < HcGetMaxStaNum(pAd)
                         ? find_rx_ba_session(pAd, pAd->MacTab.Content[wcid], u8(request.get_le16(control_at) >> 12))
                         : nullptr;
    if (!ba)
        return false;
    const u16 start = request.get_le16(start_at) >> 4;
    const u32 now = VSMP_GetCurrentSystemTime(nullptr);
    CheckAmsduMiss(pAd, start, SUBFRAME_FIRST, ba, now);
    // Ignores a request that is too far ahead of the newest frame. Any device can forge a request, and sequence numbers
    // wrap at 4096: after a large step, old frames would count as new ones.
    const bool is_too_far_ahead = precedes_in_sequence(ba->NewestSN + most_skipped, start);
    if (precedes_in_sequence(ba->LastIndSeq, start) && !is_too_far_ahead)
        advance_reorder_window(pAd, ba, wrap_sequence_number(start - 1u), now);
    return true;
}

// --- timeouts -------------------------------------------------------------------------------------------------------
void ba_timeout_monitor(VSMP_ADAPTER *pAd)
{
    if (pAd->ba_flush_pending || pAd->ReorderPool.freelist.count == pAd->ReorderPool.total)
        return;
    const u32 now = VSMP_GetCurrentSystemTime(nullptr);
    bool any = false;
    for (u32 i = 0; i < BA_ENTRY_NUM; i++) {
        const BARecEntry &ba = pAd->BATable.BARecEntry[i];
        if (ba.REC_BA_Status != REC_BA_ACTIVE || !ba.list.qlen || now - ba.LastIndTime <= GAP_TIMEOUT)
            continue;
        OS_SET_BIT(i, pAd->BATable.timeoutBitmap);
        any = true;
    }
    if (!any)
        return;
    pAd->ba_flush_pending = TRUE;
    tasklet_schedule(pAd->OS_Handle->tasklets.rx_done_tasklet);
}

void ba_timeout_flush(VSMP_ADAPTER *pAd)
{
    const u32 now = VSMP_GetCurrentSystemTime(nullptr);
    for (u32 i = 0; i < BA_ENTRY_NUM; i++) {
        if (!OS_TEST_BIT(i, pAd->BATable.timeoutBitmap))
            continue;
        BARecEntry &ba = pAd->BATable.BARecEntry[i];
        ba_flush_reordering_timeout_mpdus(pAd, &ba, now);
        ba.MissCheck = FALSE;
        OS_CLEAR_BIT(i, pAd->BATable.timeoutBitmap);
    }
    pAd->ba_flush_pending = FALSE;
}

// --- allocation of the pool -----------------------------------------------------------------------------------------
bool ba_reordering_resource_init(VSMP_ADAPTER *pAd, u32 blocks)
{
    REORDER_POOL &pool = pAd->ReorderPool;
    os_zero_mem(&pool, sizeof pool);
    pool.mem = static_cast<REORDERING_MPDU *>(VsmpOsVmalloc(blocks * sizeof *pool.mem));
    if (!pool.mem) {
        LOG(LOG_MGMT, LOG_ERROR, "Can't Allocate Memory for BA Reordering");
        return false;
    }
    pool.total = blocks;
    for (u32 i = blocks; i-- > 0;)
        free_reorder_block(pAd, &pool.mem[i]);
    return true;
}

void ba_reordering_resource_release(VSMP_ADAPTER *pAd)
{
    for (BARecEntry &ba : pAd->BATable.BARecEntry) {
        BhLock guard{pAd->ReorderListLock};
        while (ba.list.next)
            free_reorder_block_and_pass_packets(
                pAd, remove_first_reorder_block(&ba),
                [pAd](const REORDERING_MPDU &held) { VSMPFreeNdisPacket(pAd, held.pPacket); });
    }
    VsmpOsVfree(pAd->ReorderPool.mem);
    os_zero_mem(&pAd->ReorderPool, sizeof pAd->ReorderPool);
}
