// Formats of received buffers: the descriptor in front of each received frame, and the header of the chip's reports.
#pragma once

#include "ql_wifi/records/hw_field.h"

// RX descriptor. Optional groups of fields follow in the order 4, 1, 2, 3. GroupValid says which groups are present.
struct RMAC_RXD {
    le32 word[4];
};
WIRE_SIZE(RMAC_RXD, 16);

namespace rxd { // fields of RMAC_RXD
// number of bytes: descriptor, padding and frame; or the whole report, if the chip sends a report and no frame
constexpr HwField RxByteCnt{0, 0x0000FFFF};
constexpr HwField EtherTypeOffset{0, 0x007F0000};
constexpr HwField IP{0, 0x00800000};
constexpr HwField UT{0, 0x01000000};
constexpr HwField GroupValid{0, 0x1E000000}; // RXD_GROUP_*
constexpr HwField PktType{0, 0xE0000000};    // RMAC_RX_PKT_TYPE_*

constexpr HwField HTC{1, 0x00000001};
constexpr HwField AddrClass{1, 0x00000006}; // RXD_ADDR_*
constexpr HwField BeaconBMCast{1, 0x00000010};
constexpr HwField BeaconUcast{1, 0x00000020};
constexpr HwField KeyID{1, 0x000000C0};
constexpr HwField ChFrequency{1, 0x0000FF00}; // channel number
constexpr HwField HdrLength{1, 0x003F0000};
constexpr HwField HdrOffset{1, 0x00400000}; // 1: 2 bytes of padding lie between descriptor and frame
constexpr HwField HdrTrans{1, 0x00800000};  // 1: the chip has translated the 802.11 frame to an 802.3 frame
constexpr HwField PayloadFormat{1, 0x03000000};
constexpr HwField BSSID{1, 0xFC000000}; // own-MAC index of the receiving interface, or RXD_BSS_NONE

constexpr HwField WlanIndex{2, 0x000000FF};
constexpr HwField TID{2, 0x00000F00};
constexpr HwField SecMode{2, 0x0000F000};
constexpr HwField SwBit{2, 0x00010000};
constexpr HwField FcsErr{2, 0x00020000};
constexpr HwField CipherMis{2, 0x00040000};
constexpr HwField CipherLenMis{2, 0x00080000};
constexpr HwField IcvErr{2, 0x00100000};
constexpr HwField TkipMicErr{2, 0x00200000};
constexpr HwField CipherErr{2, 0x00300000}; // both bits: IcvErr and TkipMicErr
constexpr HwField LenMis{2, 0x00400000};
constexpr HwField DeAmsduFail{2, 0x00800000};
constexpr HwField ExceedLen{2, 0x01000000};
constexpr HwField HdrTransFail{2, 0x02000000};
constexpr HwField Interested{2, 0x04000000};
constexpr HwField Fragment{2, 0x08000000};
constexpr HwField Null{2, 0x10000000};
constexpr HwField NoData{2, 0x20000000};
constexpr HwField NonAmpduSubframe{2, 0x40000000};
constexpr HwField NonAmpdu{2, 0x80000000};

// Fields in the header of a report of TX status or RX vectors.
constexpr HwField ReportNum{0, 0x001F0000}; // number of entries; the first entry begins at byte 4
// Fields in the header of a report of tokens that the chip returns.
constexpr HwField TokenNum{0, 0x007F0000};    // number of tokens; the first token is at byte 8
constexpr HwField TokenReport{0, 0x1F800000}; // TOKEN_REPORT_*
} // namespace rxd

enum : u8 { // rxd::PktType
    RMAC_RX_PKT_TYPE_RX_TXS = 0,
    RMAC_RX_PKT_TYPE_RX_TXRXV = 1,
    RMAC_RX_PKT_TYPE_RX_NORMAL = 2,
    RMAC_RX_PKT_TYPE_RX_DUP_RFB = 3,
    RMAC_RX_PKT_TYPE_RX_TMR = 4,
    RMAC_RX_PKT_TYPE_TX_FREE_NOTIFY = 6,
    RMAC_RX_PKT_TYPE_RX_EVENT = 7,
};
enum : u8 { RXD_ADDR_UC2ME = 1, RXD_ADDR_MC = 2, RXD_ADDR_BC = 3 };
enum : u8 { TOKEN_REPORT_TX_FREE = 0, TOKEN_REPORT_RX_ORDER = 1 };
constexpr u8 RXD_BSS_NONE = 15;

enum : u8 { RXD_GROUP_1 = 1, RXD_GROUP_2 = 2, RXD_GROUP_3 = 4, RXD_GROUP_4 = 8 };
constexpr u8 RXD_LEN[16] = {16, 32, 24, 40, 40, 56, 48, 64, 32, 48, 40, 56, 56, 72, 64, 80};
constexpr u32 rxd_len(u32 group_valid) { return RXD_LEN[group_valid]; }

struct RXD_HEADER { // group 4: fields of the 802.11 header that the chip has replaced by an 802.3 header
    le16 frame_ctrl;
    u8 ta[ADDR_LEN]; // transmitter address, valid only for a frame with four addresses
    le16 seq_ctrl;
    u8 reserved10[6];
};
WIRE_SIZE(RXD_HEADER, 16);

struct RXD_VECTOR { // group 3: the receive vector, with the frame's rate and signal strength
    le32 word[6];
};
WIRE_SIZE(RXD_VECTOR, 24);
// Converts the signal strength of a receive path from the chip's code (RCPI) to dBm.
constexpr s32 rcpi_to_dbm(u8 rcpi) { return (rcpi - 220) / 2; }

inline const RXD_HEADER *rxd_header(const RMAC_RXD *rxd) { return reinterpret_cast<const RXD_HEADER *>(rxd + 1); }
// Returns the receive vector. This is group 3, which is always the last group.
inline const RXD_VECTOR *rxd_vector(const RMAC_RXD *rxd, u32 group_valid)
{
    return reinterpret_cast<const RXD_VECTOR *>(reinterpret_cast<const u8 *>(rxd) + rxd_len(group_valid)) - 1;
}

// Entry of an RX vector report. Words 2 to 7 are the receive vector, as in RXD_VECTOR. Words 0, 1 and 8 to 10 exist
// only in these reports.
struct RXV_ENTRY {
    le32 word[11];
};
WIRE_SIZE(RXV_ENTRY, 44);
