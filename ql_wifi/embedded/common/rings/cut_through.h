// Tokens: the chip knows a frame by its token while the packet waits here. Also the flow control that stops the queues
// of network devices when tokens or ring slots run short.
#pragma once

#include "ql_wifi/os/linux/dma.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/netdev.h"

#include <array>

// Makes the control block with its tokens, the fast path's queues and its tasklet. TRUE, or FALSE with nothing made.
int cut_through_init(CT_CTRL_BLOCK **, VSMP_ADAPTER *);
void cut_through_deinit(CT_CTRL_BLOCK **); // also frees every packet that a token holds

void cut_through_set_mode(u32 *CtMode, u32 mode); // CT_MODE_*
u32 cut_through_get_mode(const u32 *CtMode);

// A token owns its packet and what of it is mapped. CT_TOKEN_NONE: the packet stays the caller's.
u16 cut_through_tx_enq(CT_CTRL_BLOCK *, NDIS_PACKET *, u8 type, u32 pkt_pa, u32 pkt_len);
// The packet, no longer mapped, and the kind of frame that it was. Null for a token that holds none.
NDIS_PACKET *cut_through_tx_deq(CT_CTRL_BLOCK *, u32 token, u8 *type);

using WcidCounts = std::array<u16, 256>;
WcidCounts count_tx_frames_by_wcid(const CT_CTRL_BLOCK *); // frames that the chip has for each
// Its frames in the chip no longer count for this WCID, which gets a new owner.
void detach_tx_tokens_from_wcid(const CT_CTRL_BLOCK *, u8 wcid);

// Received frames: a token is taken for a ring buffer, which stays the ring's, and owns the packet assigned later.
u16 cut_through_rx_enq(CT_CTRL_BLOCK *, void *buffer, u8 type);
void cut_through_rx_pkt_assign(CT_CTRL_BLOCK *, u32 token, NDIS_PACKET *);
int cut_through_rx_mark_rxdone(CT_CTRL_BLOCK *, u32 token); // TRUE: marked
u32 cut_through_rx_in_order(CT_CTRL_BLOCK *, u32 token);
u32 cut_through_rx_drop(CT_CTRL_BLOCK *, u32 token);
NDIS_PACKET *cut_through_rx_deq(CT_CTRL_BLOCK *, u32 token, u8 *type);

// Flow control of a TX ring, by CT_BLOCK_* bits. Devices that were stopped for it run again when the last bit goes.
int cut_through_tx_state(const CT_CTRL_BLOCK *, u8 bits, u8 ring); // TRUE: all are set; CT_BOTH_RINGS: on either one
int cut_through_tx_flow_block(CT_CTRL_BLOCK *, NetDevice *, u8 bits, u8 block, u8 ring); // -1: a block was not recorded
void cut_through_tx_resume(CT_CTRL_BLOCK *);                                             // after tokens came back
// The device is deleted, and must not be woken any more.
void cut_through_remove_stopped_device(CT_CTRL_BLOCK *, const NetDevice *);

void dump_ct_token_list(CT_CTRL_BLOCK *, u32 type); // 1: TX, 2: RX

int Set_CtLowWaterMark_Proc(VSMP_ADAPTER *, char *value);

inline bool is_tx_token_list_ready(const CT_CTRL_BLOCK *pCtCtrl)
{
    return pCtCtrl && pCtCtrl->TxTokenQue.inited && pCtCtrl->TxTokenQue.list;
}

// How many more frames find a token before sending stops.
inline u32 tx_tokens_above_low_mark(const CT_CTRL_BLOCK *pCtCtrl)
{
    const u32 low = pCtCtrl->TxTokenLowMark, free = pCtCtrl->TxTokenQue.list->FreeTokenNum;
    return free < low ? 0 : free - low + 1;
}

// --- one frame's token: in line, since each frame passes here. Bottom halves are off, and the list is there ---

// Free identifiers are a ring with one position more than there are tokens.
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

// Takes a token for a packet whose payload is mapped. CT_TOKEN_NONE: none is free.
inline u16 take_tx_token(VSMP_ADAPTER *pAd, CT_TOKEN_LIST &list, NDIS_PACKET *pkt, u8 type, u32 pa, u32 len, u32 now)
{
    const u16 id = take_token_id(list);
    if (id == CT_TOKEN_NONE)
        return id;
    CT_TOKEN &token = list.PktToken[id];
    if (token.pkt) // of a frame whose return was lost
        free_token_packet(pAd, token);
    token.pkt = pkt;
    token.type = type;
    token.pkt_pa = pa;
    token.pkt_len = len;
    token.mark_time = now;
    list.TxFramesByWcid[packet_control_block(pkt).wcid]++;
    return id;
}

// Frees a token that holds a packet. Returns the packet, no longer mapped. For a TX token the caller lowers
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
