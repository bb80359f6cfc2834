// One received buffer: a frame or a report.
#pragma once

#include "ql_wifi/records/host_interface.h"
#include "ql_wifi/records/rates.h"

struct MAC_TABLE_ENTRY;
struct RMAC_RXD;

enum : u32 { // Flags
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

struct RX_INFO { // word 3 of hw_rx_info
    u32 BA : 1;
    u32 DATA : 1;
    u32 NULLDATA : 1;
    u32 FRAG : 1;
    u32 U2M : 1;
    u32 Mcast : 1;
    u32 Bcast : 1;
    u32 MyBss : 1;
    u32 Crc : 1;
    u32 CipherErr : 2; // 1: ICV, 2: TKIP MIC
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
}; // PayloadFormat: place in an A-MSDU

struct RX_BLK {
    u32 hw_rx_info[4]; // the slot's descriptor; its last word is rx_info's
    RX_INFO *pRxInfo;
    RMAC_RXD *rmac_info;
    const u8 *pHeader; // the 802.11 header, or group 4 of a translated frame
    u16 Duration;
    u8 FN;
    u16 SN;
    const u8 *Addr1, *Addr2, *Addr3, *Addr4;
    NDIS_PACKET *pRxPacket;
    u8 *pData;
    u16 DataSize; // 0 for a report
    u8 NoFrame;   // 1: it was a report
    u32 Flags;    // fRX_*
    u16 MPDUtotalByteCnt;
    u8 UserPriority;
    u8 OpMode;
    u8 wcid, key_idx, bss_idx, TID;
    MAC_TABLE_ENTRY *pEntry; // the station of that WCID, or null: set_sender() changes both
    s8 rx_signal[6];
    u32 rate_words[2]; // of the receive vector. A data frame's rate is decoded from it when it is needed
    u16 rx_rate;       // rate of all other frames
    u32 rxv_words[3];
    u16 token_id;
    u8 CipherMis, PayloadFormat, DeAmsduFail;
};
