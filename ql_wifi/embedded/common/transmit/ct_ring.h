// How a frame gets into a ring, for the fast path and for CutThroughPktTx: in line, since each frame passes here.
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

// What the frames of one run share. Interface, ring and tokens are looked at once for "room" frames, not for each.
struct Burst {
    u32 now;        // ticks
    u32 rings_used; // that got a frame, a bit each
    bool is_mgmt;
    u32 room; // frames of this interface that may follow without another prepare_ring_for_burst()
    u8 wdev_idx, ring_idx, ring_bit, bss_idx;
    const WDEV *wdev; // null: nothing can be sent there
    TX_RING *ring;
    CT_TOKEN_LIST *tokens;
};
inline Burst make_tx_burst() { return {.now = VSMP_GetCurrentSystemTick(nullptr), .wdev_idx = WDEV_NUM_MAX}; }

enum TxResult : u8 { SENT, REFUSED, LOST }; // REFUSED: no room now. LOST: to be dropped. The caller keeps both

// Finds ring and tokens of an interface, and notes in the burst for how many frames there is room.
TxResult prepare_ring_for_burst(VSMP_ADAPTER *, Burst *, u8 wdev_idx);

// A frame that is ready for submit_frame_with_token().
struct OutgoingFrame {
    MAC_TABLE_ENTRY *to; // null: the frame counts for no station
    NDIS_PACKET *pkt;
    u8 *data; // the packet's bytes that are sent
    u32 len;
    u16 flags; // TXP_F_*
    // Over a client link: the root access point's WCID, which the chip can't find by the frame's destination. In a
    // network: WCID_NONE.
    u8 peer_wcid;
};

// What a slot's first buffer holds of each frame, on the fast path and from CutThroughPktTx.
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

// Puts a frame on the ring of the burst, which has room. The token owns packet and mapping until the chip has sent the
// frame. In line, so that "write_txd" writes the descriptor straight into the slot.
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
    // The TXP names the whole payload; the ring carries only its first bytes.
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
