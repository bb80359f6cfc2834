// Puts a frame with a token on a TX ring, for the fast path and for CutThroughPktTx(). The code is inline, because it
// runs for each frame.
#pragma once

#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/embedded/common/rings/tx_ring.h"
#include "ql_wifi/hw_ctrl/access/cmm_chip_ql.h"
#include "ql_wifi/mac/ql_dmac.h"
#include "ql_wifi/os/linux/dma.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

// Data that the frames of a burst share. Interface, ring and tokens are checked once for `room` frames, not for each
// frame.
struct Burst {
    u32 now;        // ticks
    u32 rings_used; // bit N: the burst has put a frame on ring N
    bool is_mgmt;
    u32 room; // number of frames that the interface may send before the next prepare_ring_for_burst()
    u8 wdev_idx, ring_idx, ring_bit, bss_idx;
    const WDEV *wdev; // null: the interface can't send
    TX_RING *ring;
    CT_TOKEN_LIST *tokens;
};
inline Burst make_tx_burst() { return {.now = VSMP_GetCurrentSystemTick(nullptr), .wdev_idx = WDEV_NUM_MAX}; }

// REFUSED: there is no room at present. LOST: the frame has to be dropped. The caller keeps the packet in both cases.
enum TxResult : u8 { SENT, REFUSED, LOST };

// Prepares the burst for frames of an interface: finds its ring and tokens, and sets `room`.
TxResult prepare_ring_for_burst(VSMP_ADAPTER *, Burst *, u8 wdev_idx);

// A frame that is ready for submit_frame_with_token().
struct OutgoingFrame {
    MAC_TABLE_ENTRY *to; // null: the frame is not counted for any station
    NDIS_PACKET *pkt;
    u8 *data; // the packet's bytes that are sent
    u32 len;
    u16 flags; // TXP_F_*
    // For a frame on a client link, the WCID of the root access point, which the chip can't find by the destination
    // address. For a frame in a BSS, WCID_NONE.
    u8 peer_wcid;
};

// The content of a slot's first buffer: the frame's TX descriptor, and the address of its payload (CT_TxP_Info).
struct FrameHead {
    TMAC_TXD txd;
    CT_TxP_Info txp;
};
static_assert(sizeof(FrameHead) <= TX_FIRST_BUF_SIZE);

inline void write_txp_info_data(CT_TxP_Info *txp, const Burst &burst, const OutgoingFrame &frame, u16 token, u32 pa)
{
    *txp = {.type_and_flags = frame.flags,
            .msdu_token = token,
            .bss_index = burst.bss_idx,
            .peer_wcid = frame.peer_wcid,
            .buf_num = 1,
            .buf_ptr = {pa},
            .buf_len = {u16(frame.len)}};
}

// Puts a frame on the burst's ring, which must have room. A token owns the packet and its mapping until the chip has
// sent the frame. The caller's write_txd() writes the frame's TX descriptor directly into the slot.
template <class WriteTxd>
[[gnu::always_inline]] inline TxResult submit_frame_with_token(VSMP_ADAPTER *pAd, Burst *burst,
                                                               const OutgoingFrame &frame, WriteTxd write_txd)
{
    const u32 pa = map_buffer_to_device(pAd, frame.data, frame.len);
    if (!pa)
        return LOST;
    const u8 type = frame.flags & TXP_F_MGMT ? CT_TYPE_MGMT : CT_TYPE_DATA;
    const u16 token = take_tx_token(pAd, *burst->tokens, frame.pkt, type, pa, frame.len, burst->now);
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
    // The ring's descriptor covers only the first bytes of the payload. head->txp describes the whole payload.
    const u32 along = std::min<u32>(frame.len, pAd->chipCap.tx_first_buf_max);
    submit_tx_slot(pAd, ring, cell, sizeof(FrameHead), along, true);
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
