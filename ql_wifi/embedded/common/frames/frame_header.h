// The MAC header of an 802.11 frame, and the values of its Frame Control field.
#pragma once

#include "ql_wifi/os/linux/types.h"

enum : u8 { FRAME_TYPE_MGMT = 0, FRAME_TYPE_CTRL = 1, FRAME_TYPE_DATA = 2 };
enum : u8 { FRAME_SUBTYPE_NULL = 4, FRAME_SUBTYPE_QOS_NULL = 12 }; // subtypes of data frames
enum : u8 {                                                        // values of FrameHeader::fc0: frame type and subtype
    FC_ASSOC_RSP = 0x10,
    FC_REASSOC_RSP = 0x30,
    FC_PROBE_REQ = 0x40,
    FC_NULL_DATA = 0x48,
    FC_PROBE_RSP = 0x50,
    FC_NDPA = 0x54,
    FC_BEACON = 0x80,
    FC_BAR = 0x84,
    FC_DISASSOC = 0xA0,
    FC_PS_POLL = 0xA4,
    FC_AUTH = 0xB0,
    FC_DEAUTH = 0xC0,
    FC_QOS_NULL = 0xC8,
    FC_ACTION = 0xD0,
};
enum : u8 { // flags in FrameHeader::fc1
    FC1_TO_DS = 0x01,
    FC1_FROM_DS = 0x02,
    FC1_RETRY = 0x08,
    FC1_POWER_MGMT = 0x10,
    FC1_MORE_DATA = 0x20,
    FC1_PROTECTED = 0x40,
    FC1_ORDER = 0x80, // the header contains an HT Control field
};

struct FrameHeader {
    u8 fc0, fc1;
    le16 duration;
    u8 addr1[ADDR_LEN], addr2[ADDR_LEN];
    u8 addr3[ADDR_LEN]; // a BlockAckReq has its BAR Control field here, and no third address
    le16 sequence;

    u8 type() const { return fc0 >> 2 & 3; }
    u8 subtype() const { return fc0 >> 4; }
    bool is_group_addressed() const { return addr1[0] & 1; }
    u8 bar_tid() const { return addr3[1] >> 4; }
    bool is_null_data_frame() const { return fc0 == FC_NULL_DATA || fc0 == FC_QOS_NULL; }
};
WIRE_SIZE(FrameHeader, 24);
