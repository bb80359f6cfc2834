#include "ql_wifi/embedded/common/rings/rx_ring.h"

#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/embedded/tx_rx/rx_dispatch.h"
#include "ql_wifi/embedded/tx_rx/rx_fast_path.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/os/linux/rx_buffer.h"

namespace {

constexpr u32 FRAME_LEN_MAX = 16383;
// in a long burst, the driver returns this number of slots to the chip at a time
constexpr u32 CPU_IDX_UPDATE_INTERVAL = 32;
static_assert(std::has_single_bit(CPU_IDX_UPDATE_INTERVAL));

struct Buffer {  // a receive buffer
    void *owner; // the page fragment (ring 0) or packet (ring 1) that contains the buffer
    u8 *va;
    u32 pa;
};

struct RingFrame {
    u32 segments; // number of the frame's slots. 0: the chip has not finished the frame.
    u32 len;
    u32 word1; // copy of word1 in the first slot's descriptor, which is slow to read
    bool is_valid_frame;
    u32 first_len() const { return desc_len0(word1); }
};

void copy_rx_descriptor_info(RX_BLK *pRxBlk, const PCI_DMA_DESC &desc)
{
    u32 *info = pRxBlk->hw_rx_info;
    info[0] = desc.SDPtr0;
    info[1] = desc.word1;
    info[2] = pRxBlk->token_id;
    info[3] = desc.RxInfo;
}

enum class RingContent { Frames, FramesWithTokens, Events };

// Reads a ring. The content of the ring is a template parameter, because this code runs for each frame and has to be
// fast. Must be used with bottom halves disabled.
template <RingContent What>
struct RxRingReader {
    // True: the ring contains frames, whose buffers are page fragments. False: the ring contains events, whose buffers
    // are packets.
    static constexpr bool frames = What != RingContent::Events;
    // Size of the RX_BLK in front of each buffer's data, or 0 if there is no RX_BLK.
    static constexpr u32 room = What == RingContent::FramesWithTokens ? sizeof(RX_BLK) : 0;
    static constexpr u32 data_size = frames ? RX_RING0_BUFFER_SIZE : RX_RING1_BUFFER_SIZE;
    static constexpr u32 buffer_size = room + data_size;

    VSMP_ADAPTER *pAd;
    RX_RING &ring;

    explicit RxRingReader(VSMP_ADAPTER *pAd) : pAd(pAd), ring(pAd->RxRing[frames ? 0 : 1]) {}

    static u32 next_rx_slot(u32 idx) { return (idx + 1) % RX_RING_SIZE; }
    RING_CELL &head() { return ring.Cell[ring.RxSwReadIdx]; }
    static u32 word1(const RING_CELL &cell) { return __atomic_load_n(&cell.AllocVa->word1, __ATOMIC_ACQUIRE); }

    // --- filled slots ----------------------------------------------------------------------------------------

    u32 read_done_slot_count()
    {
        const u32 idx = reg_read(pAd, ring.RegDmaIdx);
        const bool gone = idx >= ring.RingSize;
        ring.RxDmaIdx = gone ? ring.RxSwReadIdx : idx;
        if (gone)
            return 0;
        return idx >= ring.RxSwReadIdx ? idx - ring.RxSwReadIdx : idx + ring.RingSize - ring.RxSwReadIdx;
    }

    // True: the frame has a single slot, as most frames have.
    bool is_single_slot(u32 word) const
    {
        return word & DESC_DMADONE && (word & DESC_LASTSEC0 || !pAd->chipCap.rx_ddone_check);
    }
    static bool fits_buffer(u32 word) { return desc_len0(word) <= data_size; }
    RingFrame describe_single_slot(u32 word) const
    {
        return {.segments = 1, .len = desc_len0(word), .word1 = word, .is_valid_frame = fits_buffer(word)};
    }
    RingFrame measure_frame(u32 done)
    {
        const u32 word = word1(head());
        return is_single_slot(word) ? describe_single_slot(word) : measure_scattered_frame(done);
    }
    RingFrame measure_scattered_frame(u32 done) const
    {
        RingFrame frame{.is_valid_frame = true};
        for (u32 idx = ring.RxSwReadIdx; frame.segments < done; idx = next_rx_slot(idx)) {
            const u32 word = word1(ring.Cell[idx]);
            if (!(word & DESC_DMADONE)) {
                LOG(LOG_HIF, LOG_INFO, "DDONE=0!");
                return {};
            }
            if (frame.segments++ == 0)
                frame.word1 = word;
            frame.len += desc_len0(word);
            if (desc_len0(word) > data_size || frame.len > FRAME_LEN_MAX)
                frame.is_valid_frame = false;
            if (word & DESC_LASTSEC0)
                return frame;
        }
        frame.is_valid_frame = false;
        // true: the frame fills the ring, and still has no last slot
        const bool without_end = frame.segments + 1 == RX_RING_SIZE;
        return without_end ? frame : RingFrame{};
    }

    bool update_rx_token_shortage() const
    {
        if (!room)
            return false;
        CT_CTRL_BLOCK *ctrl = pAd->PktTokenCtrl;
        const u32 free = ctrl->RxTokenQue.list->FreeTokenNum;
        if (free < ctrl->RxTokenLowMark)
            ctrl->rx_token_short = 1;
        else if (free > ctrl->RxTokenHighMark)
            ctrl->rx_token_short = 0;
        return ctrl->rx_token_short;
    }

    // --- buffers -----------------------------------------------------------------------------------------

    // Allocates a receive buffer. If there is no memory, the owner of the returned buffer is null.
    Buffer alloc_buffer()
    {
        kern::PciDev *dev = pAd->OS_Handle->pci_dev;
        void *owner, *va;
        u32 pa;
        if (frames)
            owner = VSMP_AllocateRxPacketBufferOnly(pAd, dev, buffer_size, FALSE, &va, &pa);
        else
            owner = VSMP_AllocateRxPacketBuffer(pAd, dev, buffer_size, FALSE, &va, &pa);
        if (!owner)
            return {};
        return {.owner = owner, .va = static_cast<u8 *>(va) + room, .pa = pa + room};
    }

    void free_buffer(void *owner)
    {
        if (frames)
            free_rx_page_frag(static_cast<u8 *>(owner));
        else
            VSMPFreeNdisPacket(pAd, static_cast<NDIS_PACKET *>(owner));
    }

    // Puts a fresh buffer into the slot. Unmaps and returns the old buffer.
    Buffer replace_slot_buffer(RING_CELL &cell, const Buffer &fresh)
    {
        const Buffer old{.owner = cell.pNdisPacket, .va = cell.DmaBuf.AllocVa};
        unmap_slot_buffer(cell);
        install_buffer(cell, fresh);
        return old;
    }

    void install_buffer(RING_CELL &cell, const Buffer &buffer)
    {
        cell.pNdisPacket = buffer.owner;
        cell.DmaBuf.AllocVa = buffer.va;
        cell.DmaBuf.AllocPa = buffer.pa;
        cell.AllocVa->SDPtr0 = buffer.pa;
    }

    void unmap_slot_buffer(RING_CELL &cell)
    {
        linux_pci_unmap_single(pAd->OS_Handle->pci_dev, cell.DmaBuf.AllocPa - room, buffer_size, OS_DMA_FROM_DEVICE);
    }

    bool map_slot_buffer(RING_CELL &cell)
    {
        const u32 pa = linux_pci_map_single(pAd->OS_Handle->pci_dev, cell.DmaBuf.AllocVa - room, buffer_size, 0,
                                            OS_DMA_FROM_DEVICE);
        if (dma_mapping_error(pa))
            return false;
        cell.DmaBuf.AllocPa = cell.AllocVa->SDPtr0 = pa + room;
        return true;
    }

    // --- reading one frame -----------------------------------------------------------------------------------

    // Drops the frame or event in a slot, so that the slot can be used again. If the chip returns tokens in it, frees
    // these tokens. False: the buffer can't be mapped for DMA yet. Its AllocPa is then 0, so that the next call does
    // not free the tokens a second time.
    bool recycle_slot(RING_CELL &cell, u32 len, Buffer fresh)
    {
        if (cell.DmaBuf.AllocPa) {
            unmap_slot_buffer(cell);
            cell.DmaBuf.AllocPa = 0;
            free_tokens_of_unread_buffer(pAd, {cell.DmaBuf.AllocVa, len});
        }
        if (!fresh.owner)
            return map_slot_buffer(cell);
        free_buffer(cell.pNdisPacket);
        install_buffer(cell, fresh);
        return true;
    }

    // Turns the first slot's buffer into a packet with room for the other slots of the frame. Null: no memory, and the
    // buffer was freed.
    NDIS_PACKET *build_packet_from_slot(const Buffer &buffer, const RingFrame &frame)
    {
        return frames ? build_frame_packet(static_cast<u8 *>(buffer.owner), frame) : build_event_packet(buffer, frame);
    }

    NDIS_PACKET *build_frame_packet(u8 *fragment, const RingFrame &frame)
    {
        u32 size = buffer_size;
        if (frame.segments > 1) {
            fragment = ExpandPacketBuffer(pAd, fragment, frame.first_len(), room, frame.len);
            size = room + frame.len;
            if (!fragment)
                return nullptr;
        }
        u8 *data = fragment + RX_FRAG_HEADROOM + room;
        NDIS_PACKET *pkt = wrap_rx_page_frag(fragment, size);
        if (!pkt) {
            LOG(LOG_RX, LOG_WARN, "%s, build_skb return NULL", "GetPacketFromRxRing");
            free_tokens_of_unread_buffer(pAd, {data, frame.first_len()});
            free_rx_page_frag(fragment);
            return nullptr;
        }
        VsmpOsPktInit(pkt, nullptr, data, frame.first_len());
        return pkt;
    }

    NDIS_PACKET *build_event_packet(const Buffer &buffer, const RingFrame &frame)
    {
        NDIS_PACKET *first = static_cast<NDIS_PACKET *>(buffer.owner);
        VsmpOsPktInit(first, nullptr, buffer.va, frame.first_len());
        if (frame.segments == 1)
            return first;
        NDIS_PACKET *pkt = VsmpOSNetPktAlloc(pAd, frame.len);
        if (pkt)
            os_move_mem(packet_append(pkt, first->len), first->data, first->len);
        VSMPFreeNdisPacket(pAd, first);
        return pkt;
    }

    // Appends the slot's bytes to the packet. False: no memory for a fresh buffer, and the slot keeps its old buffer.
    bool append_slot_to_packet(NDIS_PACKET *pkt, RING_CELL &cell)
    {
        const Buffer fresh = alloc_buffer();
        if (!fresh.owner)
            return false;
        const u32 len = desc_len0(word1(cell));
        unmap_slot_buffer(cell);
        os_move_mem(packet_append(pkt, len), cell.DmaBuf.AllocVa, len);
        free_buffer(cell.pNdisPacket);
        install_buffer(cell, fresh);
        return true;
    }

    // Appends the frame's other slots to the packet. Null: no memory for a fresh buffer, and the packet was freed.
    NDIS_PACKET *append_remaining_slots(NDIS_PACKET *pkt, u32 segments)
    {
        u32 idx = ring.RxSwReadIdx;
        for (u32 segment = 1; pkt && segment < segments; segment++) {
            idx = next_rx_slot(idx);
            if (append_slot_to_packet(pkt, ring.Cell[idx]))
                continue;
            VSMPFreeNdisPacket(pAd, pkt);
            pkt = nullptr;
        }
        if (!pkt)
            LOG(LOG_RX, LOG_WARN, "%s, Allocate buffer error, RxSwReadIdx[%d]", "rx_scatter_gather_buf_only", idx);
        return pkt;
    }

    [[gnu::always_inline]] NDIS_PACKET *take_rx_packet(RING_CELL &cell, const RingFrame &frame, const Buffer &fresh,
                                                       RX_BLK **pRxBlk)
    {
        const PCI_DMA_DESC desc = *cell.AllocVa;
        NDIS_PACKET *pkt = build_packet_from_slot(replace_slot_buffer(cell, fresh), frame);
        if (frame.segments > 1)
            pkt = append_remaining_slots(pkt, frame.segments);
        if (!pkt)
            return nullptr;
        if (room)
            *pRxBlk = assign_and_renew_rx_token(cell, pkt);
        copy_rx_descriptor_info(*pRxBlk, desc);
        return pkt;
    }

    // Assigns the packet to the frame's token, and takes a new token for the slot. Returns the frame's RX_BLK, which is
    // in the packet's buffer, in front of the data.
    RX_BLK *assign_and_renew_rx_token(RING_CELL &cell, NDIS_PACKET *pkt)
    {
        RX_BLK *pRxBlk = reinterpret_cast<RX_BLK *>(pkt->data - sizeof(RX_BLK));
        os_zero_mem(pRxBlk, sizeof(*pRxBlk));
        pRxBlk->token_id = cell.TokenId;
        cut_through_rx_pkt_assign(pAd->PktTokenCtrl, cell.TokenId, pkt);
        cell.TokenId = cut_through_rx_enq(pAd->PktTokenCtrl, cell.pNdisPacket, CT_TYPE_RX);
        cell.AllocVa->SDPtr1 = cell.TokenId;
        return pRxBlk;
    }

    // Loads the beginning of the next frame into the cache, if the chip has already written the frame. The chip's index
    // can run ahead of the frames. If a buffer were loaded too early, the driver would later read old bytes, because
    // linux_pci_unmap_single() discards no cache lines on the board's processor. Returns word1 of the frame's
    // descriptor.
    u32 prefetch_next_frame()
    {
        const RING_CELL &next = head();
        const u32 word = word1(next);
        if (word & DESC_DMADONE)
            __builtin_prefetch(next.DmaBuf.AllocVa);
        return word;
    }

    void reset_rx_descriptor(u32 idx, u32 last_sec)
    {
        __atomic_store_n(&ring.Cell[idx].AllocVa->word1, last_sec | u32(data_size) << 16, __ATOMIC_RELAXED);
    }

    void return_slots_to_chip(u32 slots, u32 *pending)
    {
        const u32 first = ring.RxSwReadIdx;
        u32 last = first;
        for (u32 left = slots; left > 1; left--, last = next_rx_slot(last))
            reset_rx_descriptor(last, 0);
        reset_rx_descriptor(last, DESC_LASTSEC0); // the descriptor of a frame's last slot keeps this bit

        const u32 following = next_rx_slot(last);
        ring.RxCpuIdx = last;
        ring.RxSwReadIdx = following;
        *pending -= slots;
        // Notifies the chip after the last pending frame, and when the index passes a multiple of
        // CPU_IDX_UPDATE_INTERVAL: one of its higher bits has then changed.
        if (*pending == 0 || (following ^ first) >= CPU_IDX_UPDATE_INTERVAL) {
            write_barrier();
            reg_write(pAd, ring.RegCpuIdx, last);
        }
    }
};

void end_dma_reset_after_drops(VSMP_ADAPTER *pAd)
{
    if (++pAd->RxDropCount < PDMA_RESET_DROPS)
        return;
    pAd->bPdmaReset = 0;
    pAd->RxDropCount = 0;
}

template <RingContent What>
void recycle_done_rx_slots(VSMP_ADAPTER *pAd)
{
    RxRingReader<What> reader(pAd);
    for (u32 pending = reader.read_done_slot_count(); pending;) {
        const RingFrame frame = reader.measure_frame(pending);
        if (!frame.segments)
            return;
        if (frame.is_valid_frame && !reader.recycle_slot(reader.head(), frame.first_len(), {}))
            return;
        reader.return_slots_to_chip(frame.segments, &pending);
    }
}

NDIS_PACKET *request_rx_reschedule(u8 *bReschedule, u32 *pRxPending)
{
    *bReschedule = 1;
    *pRxPending = 0;
    return nullptr;
}

// Drops a frame or event that is invalid, must not be read during a DMA reset, or has no usable buffer. Returns its
// slots to the chip. If the slot's buffer can't be mapped for DMA, the driver keeps the slots, and a later read tries
// again.
template <RingContent What>
[[gnu::noinline]] NDIS_PACKET *drop_frame_and_return_slots(VSMP_ADAPTER *pAd, const RingFrame frame, const Buffer fresh,
                                                           u8 *bReschedule, u32 *pRxPending)
{
    RxRingReader<What> reader(pAd);
    *bReschedule = 1;
    if (!frame.is_valid_frame) {
        LOG(LOG_RX, LOG_WARN, "%s: %d bytes in %d buffers are no frame", "GetPacketFromRxRing", frame.len,
            frame.segments);
    } else if (reader.recycle_slot(reader.head(), frame.first_len(), fresh)) {
        end_dma_reset_after_drops(pAd);
    } else {
        return request_rx_reschedule(bReschedule, pRxPending);
    }
    reader.return_slots_to_chip(frame.segments, pRxPending);
    return nullptr;
}

template <RingContent What>
[[gnu::always_inline]] inline NDIS_PACKET *take_frame(VSMP_ADAPTER *pAd, const RingFrame frame, RX_BLK **pRxBlk,
                                                      u8 *bReschedule, u32 *pRxPending)
{
    RxRingReader<What> reader(pAd);
    if (!frame.segments || reader.update_rx_token_shortage())
        return request_rx_reschedule(bReschedule, pRxPending);
    if (!frame.is_valid_frame)
        return drop_frame_and_return_slots<What>(pAd, frame, {}, bReschedule, pRxPending);
    RING_CELL &cell = reader.head();
    const Buffer fresh = reader.alloc_buffer();
    // During a reset of the DMA engine, received frames are dropped unread. Events are read even then, because the
    // firmware sends each event only once.
    const bool unread = pAd->bPdmaReset && reader.frames;
    if (!fresh.owner || unread || !cell.DmaBuf.AllocPa)
        return drop_frame_and_return_slots<What>(pAd, frame, fresh, bReschedule, pRxPending);

    NDIS_PACKET *pkt = reader.take_rx_packet(cell, frame, fresh, pRxBlk);
    reader.return_slots_to_chip(frame.segments, pRxPending);
    *bReschedule = !pkt;
    if (!pkt)
        return nullptr;
    if (*pRxPending && reader.frames)
        reader.prefetch_next_frame();

    AsicFillRxBlkAndPktProcess(pAd, *pRxBlk, pkt);
    if (!reader.frames || flags_any(&pAd->Flags, fVSMP_ADAPTER_MLME_INITIALIZED))
        return pkt;
    LOG(LOG_RX, LOG_INFO, "%s(): system is not ready, rx pkt drop it!!len=%d", "GetPacketFromRxRing", frame.len);
    free_received_frame(pAd, *pRxBlk, pkt);
    *bReschedule = 1;
    return nullptr;
}

template <RingContent What>
[[gnu::noinline]] NDIS_PACKET *take_scattered_frame(VSMP_ADAPTER *pAd, RX_BLK **pRxBlk, u8 *bReschedule,
                                                    u32 *pRxPending)
{
    const RingFrame frame = RxRingReader<What>(pAd).measure_scattered_frame(*pRxPending);
    return take_frame<What>(pAd, frame, pRxBlk, bReschedule, pRxPending);
}

// Reads the next frame or event. Frames in several slots are left to take_scattered_frame(), which contains its own
// inlined copy of take_frame(). This keeps the code for a single slot short.
template <RingContent What>
NDIS_PACKET *take_next_frame(VSMP_ADAPTER *pAd, RX_BLK **pRxBlk, u8 *bReschedule, u32 *pRxPending)
{
    RxRingReader<What> reader(pAd);
    *bReschedule = 0;
    if (*pRxPending == 0)
        *pRxPending = reader.read_done_slot_count();
    if (*pRxPending == 0)
        return nullptr;
    const u32 word = reader.word1(reader.head());
    if (!reader.is_single_slot(word))
        return take_scattered_frame<What>(pAd, pRxBlk, bReschedule, pRxPending);
    return take_frame<What>(pAd, reader.describe_single_slot(word), pRxBlk, bReschedule, pRxPending);
}

} // namespace

NDIS_PACKET *rx_ring_next_frame(VSMP_ADAPTER *pAd, RX_BLK **pRxBlk, u8 *bReschedule, u32 *pRxPending)
{
    return pAd->RxRing[0].CutThroughRx
               ? take_next_frame<RingContent::FramesWithTokens>(pAd, pRxBlk, bReschedule, pRxPending)
               : take_next_frame<RingContent::Frames>(pAd, pRxBlk, bReschedule, pRxPending);
}
NDIS_PACKET *rx_ring_next_event(VSMP_ADAPTER *pAd, RX_BLK **pRxBlk, u8 *bReschedule, u32 *pRxPending)
{
    return take_next_frame<RingContent::Events>(pAd, pRxBlk, bReschedule, pRxPending);
}

// Reads the next frame of ring 0 by take_next_frame(), which handles what rx_ring_run_fast_path() does not: frames in
// several slots, frames that are too long, DMA resets, and buffers that are not mapped.
[[gnu::noinline]] static NDIS_PACKET *take_frame_for_slow_path(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, u32 *pRxPending)
{
    u8 reschedule;
    os_zero_mem(pRxBlk, sizeof *pRxBlk);
    return take_next_frame<RingContent::Frames>(pAd, &pRxBlk, &reschedule, pRxPending);
}

static inline NDIS_PACKET *fill_rx_blk_from_descriptor(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, NDIS_PACKET *pkt,
                                                       const PCI_DMA_DESC &desc)
{
    os_zero_mem(pRxBlk, sizeof *pRxBlk);
    copy_rx_descriptor_info(pRxBlk, desc);
    AsicFillRxBlkAndPktProcess(pAd, pRxBlk, pkt);
    return pkt;
}

NDIS_PACKET *rx_ring_run_fast_path(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, u32 *pRxPending, u32 *left)
{
    BhOff guard;
    RxRingReader<RingContent::Frames> reader(pAd);
    u32 word = 0; // word1 of the next descriptor. Without DESC_DMADONE, the descriptor is read again
    do {
        if (!*pRxPending) {
            if (!(*pRxPending = reader.read_done_slot_count()))
                return nullptr;
            word = 0;
        }
        RING_CELL &cell = reader.head();
        if (!(word & DESC_DMADONE))
            word = reader.word1(cell);
        if (!reader.is_single_slot(word) || !reader.fits_buffer(word) || pAd->bPdmaReset || !cell.DmaBuf.AllocPa)
            return take_frame_for_slow_path(pAd, pRxBlk, pRxPending);

        const RingFrame frame = reader.describe_single_slot(word);
        reader.unmap_slot_buffer(cell);
        // A token report needs no packet: its buffer stays in the ring.
        if (is_token_report({cell.DmaBuf.AllocVa, frame.len})) {
            free_tokens_of_unread_buffer(pAd, {cell.DmaBuf.AllocVa, frame.len});
            LOG(LOG_RX, LOG_TRACE, "%s():Packet Length is zero!\n", "header_packet_process");
            cell.DmaBuf.AllocPa = 0;
            if (!reader.map_slot_buffer(cell)) {
                *pRxPending = 0;
                return nullptr;
            }
            reader.return_slots_to_chip(1, pRxPending);
            word = 0;
            continue;
        }
        const Buffer fresh = reader.alloc_buffer();
        if (!fresh.owner) {
            cell.DmaBuf.AllocPa = 0;
            u8 reschedule;
            return drop_frame_and_return_slots<RingContent::Frames>(pAd, frame, fresh, &reschedule, pRxPending);
        }
        const PCI_DMA_DESC desc = *cell.AllocVa;
        const Buffer old{.owner = cell.pNdisPacket, .va = cell.DmaBuf.AllocVa};
        reader.install_buffer(cell, fresh);
        NDIS_PACKET *pkt = reader.build_packet_from_slot(old, frame);
        reader.return_slots_to_chip(1, pRxPending);
        if (!pkt)
            return nullptr;
        if (*pRxPending)
            word = reader.prefetch_next_frame();
        if (!rx_try_fast_path(pAd, pkt))
            return fill_rx_blk_from_descriptor(pAd, pRxBlk, pkt, desc);
    } while (--*left && is_rx_fast_path_on(pAd));
    return nullptr;
}

u8 *ExpandPacketBuffer(VSMP_ADAPTER *, u8 *buffer, u32 first_len, u32 headroom, u32 total_len)
{
    u8 *expanded = alloc_rx_page_frag(headroom + total_len);
    if (expanded)
        os_move_mem(expanded + RX_FRAG_HEADROOM + headroom, buffer + RX_FRAG_HEADROOM + headroom, first_len);
    else
        LOG(LOG_RX, LOG_WARN, "Extend Rx buffer %d size packet failed! drop pkt.", headroom + total_len);
    free_rx_page_frag(buffer);
    return expanded;
}

void free_received_frame(VSMP_ADAPTER *pAd, const RX_BLK *pRxBlk, NDIS_PACKET *pkt)
{
    u8 type;
    if (pAd->RxRing[0].CutThroughRx)
        pkt = cut_through_rx_deq(pAd->PktTokenCtrl, pRxBlk->token_id, &type);
    VSMPFreeNdisPacket(pAd, pkt);
}

// Reads and handles the next event. False: there are no more events to read.
static bool handle_next_event(VSMP_ADAPTER *pAd, u8 *reschedule, u32 *pending)
{
    RX_BLK block;
    RX_BLK *pRxBlk = &block;
    os_zero_mem(pRxBlk, sizeof(*pRxBlk));
    NDIS_PACKET *pkt = GetPacketFromRxRing(pAd, &pRxBlk, reschedule, pending, 1);
    VSMPFreeNdisPacket(pAd, pkt); // the event's handler has copied what it needs
    return pkt || *pending;
}

bool RxRing1DoneInterruptHandle(VSMP_ADAPTER *pAd)
{
    u8 reschedule = FALSE;
    u32 pending = 0;
    for (u32 events = 0; events < RING_MAX_PER_RUN; events++) {
        if (!flags_any(&pAd->Flags, fVSMP_ADAPTER_START_UP) || IsStopingPdma(&pAd->SerCurStat))
            return reschedule;
        if (!handle_next_event(pAd, &reschedule, &pending))
            return reschedule;
    }
    return true;
}

void VSMPHandleRxCoherentInterrupt(VSMP_ADAPTER *) { LOG(LOG_HIF, LOG_TRACE, "==> VSMPHandleRxCoherentInterrupt "); }

void drain_rx_ring(VSMP_ADAPTER *pAd, u8 RxRingNo)
{
    BhOff guard;
    if (RxRingNo == 1) {
        u8 reschedule;
        u32 pending = 0;
        while (handle_next_event(pAd, &reschedule, &pending)) {}
    } else if (pAd->RxRing[0].CutThroughRx) {
        recycle_done_rx_slots<RingContent::FramesWithTokens>(pAd);
    } else {
        recycle_done_rx_slots<RingContent::Frames>(pAd);
    }
}
