// TX_BLK describes a management frame, or a data frame from the software queues, while the driver builds and sends the
// frame. The block is on the stack of the function that takes the frame from its queue. Data frames of the fast path
// need no TX_BLK.
#pragma once

#include "ql_wifi/records/host_interface.h"
#include "ql_wifi/records/rates.h"

struct MAC_TABLE_ENTRY;
struct TR_ENTRY;
struct APCLI_ENTRY;
struct MBSS_ENTRY;
struct WDEV;

enum : u8 { // TxFrameType
    TX_UNCLASSIFIED_FRAME = 0,
    TX_BMC_FRAME = 0x01,
    TX_UNICAST_FRAME = 0x02,
    TX_BA_FRAME = 0x04,
    TX_AMSDU_FRAME = 0x08,
    TX_VESNOR_FRAME = 0x10,
    TX_FRAGMENT_FRAME = 0x20,
    TX_NDPA_FRAME = 0x40,
    TX_OFFLOAD_FRAME = 0x80,
};

enum : u32 { // blk_flags
    TXBLK_F_NEED_ACK = 0x2,
    TXBLK_F_PIGGYBACK = 0x4,
    TXBLK_F_QOS = 0x10,
    TXBLK_F_CAN_FRAG = 0x20,
    TXBLK_F_MORE_DATA = 0x40,
    TXBLK_F_NO_ENCRYPT = 0x100,
    TXBLK_F_APCLI_PEER = 0x200,
    TXBLK_F_EOSP = 0x800,
    TXBLK_F_FIXED_RATE = 0x80000,
    TXBLK_F_MGMT = 0x100000, // the payload buffer contains a complete 802.11 frame, not always a management frame
    TXBLK_F_PRINT_FIRST_BUF = 0x400000,
    TXBLK_F_HDR_TRANS = 0x800000,
};

enum : u8 { FRAG_NONE = 0, FRAG_FIRST = 1, FRAG_MIDDLE = 2, FRAG_LAST = 3 };

struct TX_BLK {
    u8 QueIdx; // WMM queue of the frame. After the driver has tried to send the frame: number of its transmit ring
    u8 TxFrameType;
    u8 TotalFrameNum;
    u8 frag_pos; // FRAG_*
    u8 WMM_Set;
    u8 frame_type, frame_subtype; // type and subtype in the frame's 802.11 header
    u16 TotalFragNum;
    u16 TotalFrameBytes;
    PacketList TxPacketList;
    MAC_TABLE_ENTRY *pMacEntry;
    TR_ENTRY *TR_Entry;
    const TX_RATE_WORD *pTxRate;
    NDIS_PACKET *cur_pkt;
    u8 *pSrcBufHeader;
    u8 *pSrcBufData;
    u32 SrcBufLen;
    u32 SrcBufPa; // DMA address of the payload; valid while bSrcBufMapped is 1
    u8 bSrcBufMapped;
    const u8 *pLlcSnap;
    u32 hw_rsv_len;
    u8 first_buf[TX_FIRST_BUF_SIZE]; // buffer in which the descriptor and the 802.11 header are built
    u8 *txd;                         // descriptor, at the start of first_buf
    u8 *wifi_hdr;                    // 802.11 header within first_buf
    u8 MpduHeaderLen;
    u8 wifi_hdr_len;
    u8 HdrPadLen;
    u8 UserPriority;
    u8 TxRate;      // legacy rate index; never used
    u32 blk_cipher; // CIPHER_*
    const u8 *pKey;
    u8 KeyIdx;
    u8 OpMode;
    u8 WCID;
    u8 wdev_idx;
    u8 txs_pid;   // packet ID that selects TX status reports; always 0, which stands for no ID
    u32 txs_priv; // stored in TXS_STATUS::priv; always 0
    // 1: the frame has a token, which owns the packet and its DMA mapping.
    u8 has_token;
    u16 ct_token;
    APCLI_ENTRY *pApCliEntry;
    MBSS_ENTRY *pMbss;
    u32 blk_flags; // TXBLK_F_*
    WDEV *wdev;
};
