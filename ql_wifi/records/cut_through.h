// Cut-through: the chip gets each frame with a token, and the token owns the packet until the chip returns it.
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
    NDIS_PACKET *pkt; // owned. TX: none while the token is free; RX: none until a packet is assigned
    void *rx_buffer;  // RX: the ring buffer that the token was taken for; never owned
    u32 rxDone, InOrder, DropMark;
    u8 type; // CT_TYPE_*
    u32 rxDone_time, mark_time;
    u32 pkt_pa, pkt_len; // what was mapped
};

struct CT_TOKEN_LIST {
    u16 id_head, id_tail; // take and return positions of the ring of free identifiers
    u16 FreeIdPool[CT_TOKEN_NUM + 1];
    CT_TOKEN PktToken[CT_TOKEN_NUM];
    u32 FreeTokenNum;
    u32 TotalTxUsedTokenNum, TotalTxBackTokenNum;
    u32 TotalTxTokenEventNum, TotalTxTokenNum;
    u16 TxFramesByWcid[256]; // frames that the chip has, by WCID
};

struct CT_TOKEN_QUEUE {
    u8 inited;
    CT_TOKEN_LIST *list;
};

struct TX_BLOCK_DEV { // a device whose transmit queue was stopped for a ring
    ListLink list;
    NetDevice *dev;
};

struct CT_CTRL_BLOCK {
    u32 CtMode; // CT_MODE_*. A change leaves frames in flight and buffers in the ring as they are
    VSMP_ADAPTER *pAd;
    CT_TOKEN_QUEUE TxTokenQue, RxTokenQue;
    u32 TxRingLowMark, TxRingUnblockMark;
    u32 TxTokenLowMark, TxTokenHighMark;
    u8 tx_flow_state[2]; // CT_BLOCK_*, by ring
    ListLink tx_block_list[2];
    u32 RxTokenLowMark, RxTokenHighMark;
    u8 rx_token_short;
    u32 TxRingFullNum, TxTokenFullNum;
};

// The TXP behind the descriptor of a cut-through frame.
struct CT_TxP_Info {
    le16 type_and_flags; // TXP_F_*
    le16 msdu_token;
    u8 bss_index;
    u8 peer_wcid; // 0xFF unless the frame goes to the root access point of a client link
    u8 reserved6;
    u8 buf_num;
    le32 buf_ptr[6];
    le16 buf_len[6];
};
WIRE_SIZE(CT_TxP_Info, 44);
enum : u16 { TXP_F_80211 = 0x1, TXP_F_MGMT = 0x4, TXP_F_CLEAR = 0x8 };

constexpr u32 FP_TX_ELEMENT_NUM = 8192; // packets that may wait in all queues together

struct FastPath {
    CT_CTRL_BLOCK *PktTokenCtrl; // null between close and the next open
    PacketList FastPathTxQue, FastPathTxMgmtQue;
    u32 FPTxElementFreeNum, MinFPTxElementFreeNum; // packets that may still be queued, and the lowest number so far
    u32 FPTxElementFullNum;                        // data frames that were refused because no more may be queued
    u32 WrongWlanIdxNum;                           // frames refused because there is no such station
    Tasklet fp_tasklet;
    u8 fp_tasklet_ready;
    SpinLock fp_ring_lock; // bottom halves
    u64 TxFromStack;       // packets handed down by the network stack
};
