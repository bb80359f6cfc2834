// RX_BLK describes one buffer received from the chip: a frame with its addresses, length and sender, or a report.
#pragma once

#include "ql_wifi/records/host_interface.h"
#include "ql_wifi/records/rates.h"

struct MAC_TABLE_ENTRY;
struct RMAC_RXD;

enum : u32 { // RX_BLK::Flags
    fRX_AMPDU = 0x1,
    fRX_AMSDU = 0x2,
    fRX_VESNOR_AGG = 0x4,
    fRX_PAD = 0x10,
    fRX_EAP = 0x40,
    fRX_AP = 0x100,
    fRX_STA = 0x200,
    fRX_EVENT_TAKEN = 0x10000,
    fRX_HDR_TRANS = 0x40000,
    fRX_MIC_ERR_ADDR_MISMATCH = 0x80000,
};

// bits of RX_BLK::hw_rx_info[3]. fill_rx_info() sets most of them from the frame's descriptor. The bits AMSDU, RSSI,
// L2PAD, BssIdx3, wapi_kidx and pn_len are never set.
struct RX_INFO {
    u32 BA : 1;
    u32 DATA : 1;
    u32 NULLDATA : 1;
    u32 FRAG : 1;
    u32 U2M : 1;
    u32 Mcast : 1;
    u32 Bcast : 1;
    u32 MyBss : 1;
    u32 Crc : 1;
    u32 CipherErr : 2; // bit 0: ICV error; bit 1: TKIP MIC error
    u32 AMSDU : 1;
    u32 HTC : 1;
    u32 RSSI : 1;
    u32 L2PAD : 1;
    u32 AMPDU : 1;
    u32 Decrypted : 1;
    u32 BssIdx3 : 1;
    u32 wapi_kidx : 1;
    u32 pn_len : 3;
    u32 reserved : 10;
};
static_assert(sizeof(RX_INFO) == 4);

enum : u8 {
    SUBFRAME_NONE = 0,
    SUBFRAME_LAST = 1,
    SUBFRAME_MIDDLE = 2,
    SUBFRAME_FIRST = 3
}; // RX_BLK::PayloadFormat: position of the subframe in its A-MSDU

struct RX_BLK {
    // [0] and [1]: words of the DMA descriptor. [2]: token of the frame. [3]: the RX_INFO to which pRxInfo points
    u32 hw_rx_info[4];
    RX_INFO *pRxInfo;
    RMAC_RXD *rmac_info;
    // The frame's 802.11 header. If the chip has translated the frame to 802.3: the RXD_HEADER from its descriptor,
    // which also begins with the frame control field.
    const u8 *pHeader;
    u16 Duration;
    u8 FN;
    u16 SN;
    const u8 *Addr1, *Addr2, *Addr3, *Addr4;
    NDIS_PACKET *pRxPacket;
    u8 *pData;
    u16 DataSize; // number of bytes at pData; 0: the buffer contained a report or an incomplete frame
    u8 NoFrame;   // 1: the buffer contained a report or an incomplete frame. Only tests read this value
    u32 Flags;    // fRX_*
    u16 MPDUtotalByteCnt;
    u8 UserPriority;
    u8 OpMode;
    u8 wcid, key_idx, bss_idx, TID;
    MAC_TABLE_ENTRY *pEntry; // station table entry of wcid, or null. set_sender() sets wcid and pEntry together
    s8 rx_signal[6];
    // First two words of the receive vector, which contain the rate. rx_vector_rate() decodes them.
    u32 rate_words[2];
    u16 rx_rate; // rate_bits() value. Data frames have no value here, except during a factory test.
    u32 rxv_words[3];
    u16 token_id;
    u8 CipherMis, PayloadFormat, DeAmsduFail;
};
