// Tokens of frames. The driver sends each frame to the chip with a TX token, and keeps the packet until the chip
// returns the token. With cut-through RX, each buffer in RX ring 0 has an RX token. Also flow control: while TX tokens
// or ring slots are short, the transmit queues of network devices are stopped.
#pragma once

#include "ql_wifi/os/linux/dma.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/netdev.h"

#include <array>

// Creates the control block with its tokens, and prepares the queues and the tasklet of the fast path. False: no
// memory, and everything was freed again.
bool cut_through_init(CT_CTRL_BLOCK **, VSMP_ADAPTER *);
// Frees the control block, the packets that tokens own and the packets in the queues of the fast path. Wakes the
// stopped devices.
void cut_through_deinit(CT_CTRL_BLOCK **);

void cut_through_set_mode(u32 *CtMode, u32 mode); // CT_MODE_*
u32 cut_through_get_mode(const u32 *CtMode);

// Returns a token, which now owns the packet and its DMA mapping. CT_TOKEN_NONE: there is no free token, and the caller
// keeps the packet.
u16 cut_through_tx_enq(CT_CTRL_BLOCK *, NDIS_PACKET *, u8 type, u32 pkt_pa, u32 pkt_len);
// Frees the token. Unmaps and returns its packet, and stores the packet's CT_TYPE_* in *type. Null: the token is
// invalid or has no packet, and nothing has changed.
NDIS_PACKET *cut_through_tx_deq(CT_CTRL_BLOCK *, u32 token, u8 *type);

using WcidCounts = std::array<u16, 256>;
WcidCounts count_tx_frames_by_wcid(const CT_CTRL_BLOCK *); // returns the number of frames in the chip for each WCID
// Counts the frames that the chip still holds for this WCID as frames of WCID 0. The next station with this WCID then
// begins with none.
void detach_tx_tokens_from_wcid(const CT_CTRL_BLOCK *, u8 wcid);

// Tokens of received frames. cut_through_rx_enq() takes a token for a ring buffer, which still belongs to the ring.
// Later, cut_through_rx_pkt_assign() gives the token a packet, which the token then owns. cut_through_rx_in_order() and
// cut_through_rx_drop() always return 0, because no code sets InOrder and DropMark.
u16 cut_through_rx_enq(CT_CTRL_BLOCK *, void *buffer, u8 type);
void cut_through_rx_pkt_assign(CT_CTRL_BLOCK *, u32 token, NDIS_PACKET *);
bool cut_through_rx_mark_rxdone(CT_CTRL_BLOCK *, u32 token); // False: there is no such token
u32 cut_through_rx_in_order(CT_CTRL_BLOCK *, u32 token);
u32 cut_through_rx_drop(CT_CTRL_BLOCK *, u32 token);
NDIS_PACKET *cut_through_rx_deq(CT_CTRL_BLOCK *, u32 token, u8 *type);

// Flow control of a TX ring. The CT_BLOCK_* bits are the reasons for which the ring's network devices are stopped. When
// the last bit is cleared, the devices' queues are woken.
//
// cut_through_tx_state() returns true if all of the given bits are set for the ring. With CT_BOTH_RINGS, one ring with
// all of these bits is enough.
bool cut_through_tx_state(const CT_CTRL_BLOCK *, u8 bits, u8 ring);
// block 1: sets `bits` (CT_BLOCK_*) for the ring, and stops the device's transmit queue. If there is no memory to
// remember the device, its queue keeps running. block 0: clears `bits`.
void cut_through_tx_flow_block(CT_CTRL_BLOCK *, NetDevice *, u8 bits, u8 block, u8 ring);
// Wakes the devices that were stopped for lack of tokens, if enough tokens are free again.
void wake_devices_when_tokens_are_free(CT_CTRL_BLOCK *);
// Removes a device from the lists of stopped devices when the device is deleted, so that its queue is not woken later.
void cut_through_remove_stopped_device(CT_CTRL_BLOCK *, const NetDevice *);

void dump_ct_token_list(CT_CTRL_BLOCK *, u32 type); // type: 1 for TX tokens, 2 for RX tokens, 3 for both

bool Set_CtLowWaterMark_Proc(VSMP_ADAPTER *, char *value);

inline bool is_tx_token_list_ready(const CT_CTRL_BLOCK *pCtCtrl)
{
    return pCtCtrl && pCtCtrl->TxTokenQue.inited && pCtCtrl->TxTokenQue.list;
}

// Returns how many more frames get a token before transmission stops at TxTokenLowMark.
inline u32 tx_tokens_above_low_mark(const CT_CTRL_BLOCK *pCtCtrl)
{
    const u32 low = pCtCtrl->TxTokenLowMark, free = pCtCtrl->TxTokenQue.list->FreeTokenNum;
    return free < low ? 0 : free - low + 1;
}

// --- tokens of single frames, inline for speed. Bottom halves are disabled, and the list exists ---------------

// Returns the position after `at` in FreeIdPool, a ring with CT_TOKEN_NUM + 1 positions.
inline u16 next_token_id_index(u16 at) { return at == CT_TOKEN_NUM ? 0 : at + 1; }

inline u16 take_token_id(CT_TOKEN_LIST &list)
{
    const u16 id = list.FreeIdPool[list.id_head];
    if (id >= CT_TOKEN_NUM)
        return CT_TOKEN_NONE;
    list.FreeIdPool[list.id_head] = CT_TOKEN_NONE;
    list.id_head = next_token_id_index(list.id_head);
    list.FreeTokenNum--;
    list.TotalTxUsedTokenNum++;
    return id;
}

inline void return_token_id(CT_TOKEN_LIST &list, u16 id)
{
    list.FreeIdPool[list.id_tail] = id;
    list.id_tail = next_token_id_index(list.id_tail);
    list.FreeTokenNum++;
    list.TotalTxBackTokenNum++;
}

void free_token_packet(VSMP_ADAPTER *, CT_TOKEN &);

// Takes a token for a packet whose payload is mapped for DMA. CT_TOKEN_NONE: no token is free.
inline u16 take_tx_token(VSMP_ADAPTER *pAd, CT_TOKEN_LIST &list, NDIS_PACKET *pkt, u8 type, u32 pa, u32 len, u32 now)
{
    const u16 id = take_token_id(list);
    if (id == CT_TOKEN_NONE)
        return id;
    CT_TOKEN &token = list.PktToken[id];
    if (token.pkt) // not expected: release_token() has cleared `pkt` of each free token
        free_token_packet(pAd, token);
    token.pkt = pkt;
    token.type = type;
    token.pkt_pa = pa;
    token.pkt_len = len;
    token.mark_time = now;
    list.TxFramesByWcid[packet_control_block(pkt).wcid]++;
    return id;
}

// Frees a token that owns a packet. Unmaps and returns the packet. For a TX token, the caller then decrements
// TxFramesByWcid.
inline NDIS_PACKET *release_token(VSMP_ADAPTER *pAd, CT_TOKEN_LIST &list, u16 id)
{
    CT_TOKEN &token = list.PktToken[id];
    NDIS_PACKET *pkt = token.pkt;
    const u32 pa = token.pkt_pa, len = token.pkt_len;
    token.pkt = nullptr;
    token.type = 0;
    return_token_id(list, id);
    linux_pci_unmap_single(pAd->OS_Handle->pci_dev, pa, len, OS_DMA_TO_DEVICE);
    return pkt;
}
