// Tokens for cut-through mode. A TX token owns the packet of a frame that the chip holds, until the chip returns the
// token. An RX token stands for a receive buffer. Also the queues of the transmit fast path.
#pragma once

#include "ql_wifi/records/lists.h"

struct VSMP_ADAPTER;

constexpr u32 CT_TOKEN_NUM = 4096;
constexpr u16 CT_TOKEN_NONE = 4096;

enum : u32 { CT_MODE_TX = 0x1, CT_MODE_RX = 0x2 };
enum : u8 { CT_TYPE_DATA = 1, CT_TYPE_MGMT = 2, CT_TYPE_RX = 3 };
enum : u8 { CT_BLOCK_NO_TOKEN = 0x1, CT_BLOCK_RING_FULL = 0x2 };
constexpr u8 CT_BOTH_RINGS = 2;

struct CT_TOKEN {
    // The packet that the token owns. Null in a free token, and in an RX token until cut_through_rx_pkt_assign() sets
    // the packet.
    NDIS_PACKET *pkt;
    void *rx_buffer; // RX: the receive buffer for which the token was taken. This pointer is never read
    u32 rxDone, InOrder, DropMark;
    u8 type; // CT_TYPE_*
    u32 rxDone_time, mark_time;
    u32 pkt_pa, pkt_len; // DMA address and length of the mapped payload; 0 for RX
};

struct CT_TOKEN_LIST {
    // Indexes into FreeIdPool, a ring with the numbers of the free tokens: the next token is taken at id_head, and a
    // returned token is stored at id_tail.
    u16 id_head, id_tail;
    u16 FreeIdPool[CT_TOKEN_NUM + 1];
    CT_TOKEN PktToken[CT_TOKEN_NUM];
    u32 FreeTokenNum;
    u32 TotalTxUsedTokenNum, TotalTxBackTokenNum;
    u32 TotalTxTokenEventNum, TotalTxTokenNum;
    // number of frames that the chip holds for each WCID. Index 0 also counts the frames of deleted peers
    u16 TxFramesByWcid[256];
};

struct CT_TOKEN_QUEUE {
    u8 inited;
    CT_TOKEN_LIST *list;
};

// a network device whose transmit queue is stopped, because a TX ring is full or too few tokens are free
struct TX_BLOCK_DEV {
    ListLink list;
    NetDevice *dev;
};

struct CT_CTRL_BLOCK {
    // CT_MODE_*. CT_MODE_RX takes effect only if it is set before the card opens for the first time. Frames are sent
    // with tokens even without CT_MODE_TX.
    u32 CtMode;
    VSMP_ADAPTER *pAd;
    CT_TOKEN_QUEUE TxTokenQue, RxTokenQue;
    u32 TxRingLowMark, TxRingUnblockMark;
    u32 TxTokenLowMark, TxTokenHighMark;
    u8 tx_flow_state[2]; // CT_BLOCK_* bits of each TX ring
    ListLink tx_block_list[2];
    u32 RxTokenLowMark, RxTokenHighMark;
    u8 rx_token_short;
    u32 TxRingFullNum, TxTokenFullNum;
};

// The TXP follows the TX descriptor of a cut-through frame. The TXP contains the frame's token and the addresses of its
// payload.
struct CT_TxP_Info {
    le16 type_and_flags; // TXP_F_*
    le16 msdu_token;
    u8 bss_index;
    u8 peer_wcid; // WCID of the receiver if it is a root access point, else 0xFF
    u8 reserved6;
    u8 buf_num;
    le32 buf_ptr[6];
    le16 buf_len[6];
};
WIRE_SIZE(CT_TxP_Info, 44);
enum : u16 { TXP_F_80211 = 0x1, TXP_F_MGMT = 0x4, TXP_F_CLEAR = 0x8 };

constexpr u32 FP_TX_ELEMENT_NUM = 8192; // highest number of packets in FastPathTxQue and FastPathTxMgmtQue together

struct FastPath {
    CT_CTRL_BLOCK *PktTokenCtrl; // null after a reset of the DMA rings, until they are initialized again
    PacketList FastPathTxQue, FastPathTxMgmtQue;
    // FPTxElementFreeNum is the number of packets that may still be queued. MinFPTxElementFreeNum is its lowest value
    // since the last reset of the DMA rings.
    u32 FPTxElementFreeNum, MinFPTxElementFreeNum;
    u32 FPTxElementFullNum; // number of data frames that were dropped because FPTxElementFreeNum was 0
    u32 WrongWlanIdxNum;    // number of frames that were refused because their WCID is out of range
    Tasklet fp_tasklet;
    u8 fp_tasklet_ready;
    SpinLock fp_ring_lock; // protects the TX rings; taken with BhLock
    u64 TxFromStack;       // number of packets received from the network stack
};
