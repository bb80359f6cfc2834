// HT and VHT capabilities: the bodies of HT and VHT elements in 802.11 frames, and the CapFlags of a peer.
#pragma once

#include "ql_wifi/os/linux/types.h"

enum : u16 { // bits and fields of HT_CAPABILITY::Info
    HT_CAP_LDPC = 0x0001,
    HT_CAP_WIDTH_40 = 0x0002,
    HT_CAP_SMPS = 0x000C, // SM power save: 0 static, 1 dynamic, 3 disabled
    HT_CAP_GREENFIELD = 0x0010,
    HT_CAP_SGI20 = 0x0020,
    HT_CAP_SGI40 = 0x0040,
    HT_CAP_TX_STBC = 0x0080,
    HT_CAP_RX_STBC = 0x0300,
    HT_CAP_AMSDU_SIZE = 0x0800, // 1: A-MSDUs have up to 7935 bytes, 0: up to 3839
    HT_CAP_DSSS_40 = 0x1000,
    HT_CAP_INTOLERANT_40 = 0x4000,
};
enum : u8 { HT_PARM_MAX_AMPDU = 0x03, HT_PARM_MPDU_DENSITY = 0x1C };
enum : u16 { HT_EXT_MCS_FEEDBACK = 0x0300, HT_EXT_HTC = 0x0400, HT_EXT_RD_RESPONDER = 0x0800 };

struct HT_CAPABILITY {
    le16 Info;     // HT_CAP_*
    u8 Parm;       // HT_PARM_*
    u8 MCSSet[16]; // one bit for each MCS that the device receives, followed by the device's highest receive rate
    le16 ExtInfo;  // HT_EXT_*
    le32 TxBFCap;
    u8 AntSel;
};
WIRE_SIZE(HT_CAPABILITY, 26);

enum : u8 { HT_OP_OFFSET = 0x03, HT_OP_STA_WIDTH = 0x04 };                            // HT_OPERATION::Info1
enum : u16 { HT_OP_PROTECTION = 0x0003, HT_OP_NON_GF = 0x0004, HT_OP_OBSS = 0x0010 }; // HT_OPERATION::Info2

struct HT_OPERATION {
    u8 Channel;
    u8 Info1; // HT_OP_*: position of the secondary channel, and whether stations may use 40 MHz
    le16 Info2;
    le16 Info3;
    u8 MCSSet[16];
};
WIRE_SIZE(HT_OPERATION, 22);

enum : u32 { // bits and fields of VHT_CAPABILITY::Info
    VHT_CAP_MAX_MPDU = 0x00000003,
    VHT_CAP_WIDTH_SET = 0x0000000C, // 1: 160 MHz, 2: 160 and 80+80 MHz
    VHT_CAP_LDPC = 0x00000010,
    VHT_CAP_SGI80 = 0x00000020,
    VHT_CAP_SGI160 = 0x00000040,
    VHT_CAP_TX_STBC = 0x00000080,
    VHT_CAP_RX_STBC = 0x00000700,
    VHT_CAP_TXBF = 0x001FF800,
    VHT_CAP_HTC = 0x00400000,
    VHT_CAP_MAX_AMPDU = 0x03800000,
    VHT_CAP_RX_ANT_PATTERN = 0x10000000,
    VHT_CAP_TX_ANT_PATTERN = 0x20000000,
};

struct VHT_CAPABILITY {
    le32 Info; // VHT_CAP_*
    // RxMcsMap, TxMcsMap: two bits for each number of spatial streams. 0: up to MCS 7, 1: up to MCS 8, 2: up to MCS 9,
    // 3: not supported. RxMaxRate, TxMaxRate: highest data rate in Mbit/s.
    le16 RxMcsMap, RxMaxRate;
    le16 TxMcsMap, TxMaxRate;
};
WIRE_SIZE(VHT_CAPABILITY, 12);

struct VHT_OPERATION {
    u8 Width; // 0: 20 or 40 MHz, as in the HT Operation element
    u8 Centre0, Centre1;
    le16 BasicMcsMap;
};
WIRE_SIZE(VHT_OPERATION, 5);

enum : u32 { // MAC_TABLE_ENTRY::CapFlags: features that can be used with a peer
    STA_CAP_WMM = 0x1,
    // At CCK and OFDM rates, the peer may send two frames as one. The Order bit in the 802.11 header marks such frames.
    STA_CAP_AGGREGATION = 0x2,
    STA_CAP_PIGGYBACK = 0x4,
    STA_CAP_AMSDU = 0x8,
    STA_CAP_SGI20 = 0x10,
    STA_CAP_SGI40 = 0x20,
    STA_CAP_TX_STBC = 0x40,
    STA_CAP_RX_STBC = 0x80,
    STA_CAP_HTC = 0x100,
    STA_CAP_RDG = 0x200,
    STA_CAP_MCS_FEEDBACK = 0x400,
    STA_CAP_APSD = 0x800, // U-APSD is enabled for at least one access category
    STA_CAP_VHT_SGI80 = 0x10000,
    STA_CAP_VHT_SGI160 = 0x20000,
    STA_CAP_VHT_TX_STBC = 0x40000,
    STA_CAP_VHT_RX_STBC = 0x80000,
    STA_CAP_VENDOR_CHIP = 0x100000, // the peer has sent the vendor element with VENDOR_OUI_FORMER
    STA_CAP_VHT_LDPC = 0x800000,
    STA_CAP_LDPC = 0x1000000,
    STA_CAP_HT = 0x4000000,
    STA_CAP_VHT = 0x8000000,
};
