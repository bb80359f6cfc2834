// The descriptor (TXD) in front of every frame that the host passes to the chip, and the functions that fill it in.
#pragma once

#include "ql_wifi/records/hw_field.h"
#include "ql_wifi/records/rates.h"

struct VSMP_ADAPTER;
struct TX_BLK;
struct WDEV;

struct TMAC_TXD { // the short form has only 3 words; its third word has the layout of word 7
    le32 word[8];
};
WIRE_SIZE(TMAC_TXD, 32);
constexpr u32 TXD_LEN = 32, TXD_SHORT_LEN = 12;

// Returns the descriptor of a frame. The frame's buffer begins with space for the descriptor.
inline TMAC_TXD *txd_at(u8 *room) { return reinterpret_cast<TMAC_TXD *>(room); }

namespace txd {                             // fields of TMAC_TXD
constexpr HwField TxByteCnt{0, 0x0000FFFF}; // length of descriptor, header, padding and payload
constexpr HwField QueID{0, 0x7C000000};
constexpr HwField PortID{0, 0x80000000}; // PORT_*

constexpr HwField wlan_idx{1, 0x000000FF};
constexpr HwField HdrInfo{1, 0x00001F00};       // 802.11: header length in 16-bit words; 802.3: HDR_INFO_*
constexpr HwField HdrFmt{1, 0x00006000};        // HDR_FMT_*
constexpr HwField TxDFormatType{1, 0x00008000}; // 1: long form
constexpr HwField txd_len{1, 0x00010000};
constexpr HwField HdrPad{1, 0x00060000}; // HDR_PAD_*
constexpr HwField UNxV{1, 0x00080000};
constexpr HwField UTxB_AMSDU_C{1, 0x00100000};
constexpr HwField TID{1, 0x00E00000};
constexpr HwField pkt_ft{1, 0x03000000}; // PKT_FT_*
constexpr HwField own_mac{1, 0xFC000000};

constexpr HwField sub_type{2, 0x0000000F};
constexpr HwField frm_type{2, 0x00000030};
constexpr HwField NDP{2, 0x00000040};
constexpr HwField NDPA{2, 0x00000080};
constexpr HwField Sounding{2, 0x00000100};
constexpr HwField RTS{2, 0x00000200};
constexpr HwField bc_mc_pkt{2, 0x00000400};
constexpr HwField BIP{2, 0x00000800};
constexpr HwField Duration{2, 0x00001000};
constexpr HwField HE{2, 0x00002000};   // the header contains an HT Control field
constexpr HwField FRAG{2, 0x0000C000}; // FRAG_*
constexpr HwField max_tx_time{2, 0x00FF0000};
constexpr HwField pwr_offset{2, 0x1F000000};
constexpr HwField ba_disable{2, 0x20000000};
constexpr HwField timing_measure{2, 0x40000000};
// 1: the frame is sent at the rate in word 6. 0: it is sent at a rate of the station table
constexpr HwField fix_rate{2, 0x80000000};

constexpr HwField NoAck{3, 0x00000001};
constexpr HwField PF{3, 0x00000002}; // the frame is protected (encrypted)
constexpr HwField tx_cnt{3, 0x000007C0};
constexpr HwField remain_tx_cnt{3, 0x0000F800};
constexpr HwField sn{3, 0x0FFF0000};
constexpr HwField pn_vld{3, 0x40000000};
constexpr HwField sn_vld{3, 0x80000000};

constexpr HwField pn_low{4, 0xFFFFFFFF};

constexpr HwField pid{5, 0x000000FF}; // packet ID, which the TX status report returns
constexpr HwField tx_status_fmt{5, 0x00000100};
constexpr HwField tx_status_2_mcu{5, 0x00000200};
constexpr HwField tx_status_2_host{5, 0x00000400};
constexpr HwField da_select{5, 0x00000800};
constexpr HwField pwr_mgmt{5, 0x00002000};
constexpr HwField pn_high{5, 0xFFFF0000};

constexpr HwField bw{6, 0x00000007}; // bits 0 and 1: BW_*; bit 2: 1 if the width is valid
constexpr HwField dyn_bw{6, 0x00000008};
constexpr HwField ant_id{6, 0x0000FFF0};
constexpr HwField tx_rate{6, 0x0FFF0000}; // 12-bit code of tx_rate_to_tmi_rate()
constexpr HwField TxBF{6, 0x10000000};
constexpr HwField ldpc{6, 0x20000000};
constexpr HwField GI{6, 0x40000000}; // 1: short guard interval
constexpr HwField fix_rate_mode{6, 0x80000000};

constexpr HwField sw_tx_time{7, 0x000003FF};
constexpr HwField spe_idx{7, 0x0000F800}; // spatial extension index
constexpr HwField pse_fid{7, 0x7FFF0000}; // in frames from the host, fid_sub_type and fid_frm_type use these bits
constexpr HwField fid_sub_type{7, 0x000F0000};
constexpr HwField fid_frm_type{7, 0x00300000};
constexpr HwField hif_err{7, 0x80000000};
} // namespace txd

enum : u8 { PORT_LMAC = 0, PORT_MCU = 1 }; // destination: the radio, or the chip's processor
enum : u8 { HDR_FMT_NON_80211 = 0, HDR_FMT_CMD = 1, HDR_FMT_NORMAL_80211 = 2, HDR_FMT_ENHANCED_80211 = 3 };
enum : u8 {
    HDR_INFO_MRD = 0x01,
    HDR_INFO_EOSP = 0x02,
    HDR_INFO_RMVL = 0x04,
    HDR_INFO_VLAN = 0x08,
    HDR_INFO_ETYP = 0x10
};
// Bits of txd::HdrPad. HDR_PAD_BYTES: two padding bytes follow the header. HDR_PAD_MODE: set together with
// HDR_PAD_BYTES in frames of 802.3 format, and alone in QoS frames of the test mode.
enum : u8 { HDR_PAD_BYTES = 1, HDR_PAD_MODE = 2 };
enum : u8 { PKT_FT_CUT_THROUGH = 0, PKT_FT_STORE_FORWARD = 1, PKT_FT_CMD = 2, PKT_FT_PDA_FW_DOWNLOAD = 3 };

// Parameters for the descriptor of a management, control, beacon or TIM frame. Begin with a zeroed record.
struct MGMT_TX_INFO {
    u8 wcid;
    u8 frag; // FRAG_*
    u8 ack_req;
    u8 bm; // 1: group-addressed frame
    u8 tid;
    u32 length;  // bytes, without the descriptor
    u8 hdr_len;  // bytes, an even number
    u8 hdr_pad;  // 1: two padding bytes follow the header
    u8 q_idx;    // QID_BE to QID_VO, or the number of a hardware queue (4 and above)
    u8 prot;     // PROT_*
    u8 ant_pri;  // spatial extension index
    u8 preamble; // only for CCK; 1: long preamble
    u8 type, sub_type;
    u8 psm_by_sw;
    u8 omac_idx, wmm_set;
    // 1: the chip measures the timing of this frame, even if the frame needs no ACK. Only works while the chip is the
    // initiator of timing measurements (TMR_INITIATOR). No code sets this field.
    u8 tmr_req;
    u8 bcn_offload; // 1: the frame is a template that the firmware sends
    u8 auto_rate;   // 1: the rate of the station table is used
};
enum : u8 { PROT_NONE = 0, PROT_PAIRWISE = 1, PROT_GROUP_MGMT = 2 };

// Parameters for the descriptor of a test frame. The caller chooses nearly all fields of the descriptor. Begin with a
// zeroed record and a zeroed descriptor.
struct TEST_TX_INFO {
    u16 PktLen;
    u8 WifiHdrLen, QueIdx, PortIdx, WmmSet, Wcid, NeedAck, UserPriority, OwnMacIdx;
    u32 Protect;
    u8 HdrPad, FragPos, Pid, AntPri, PowerOffset, TimingMeasure;
    u8 ItxBFEnable, EtxBFEnable;
    u8 ShortGI, Ldpc, Stbc, BandWidth, Preamble, Mcs, PhyMode;
    u8 LongFmt, Is8023, MoreData, Eosp, EtherType, Vlan, BmcPkt;
    u8 FixRate, BaDisable, TxS2Host, TxS2Mcu, TxSFmt, RemainTxTime, RemainTxCnt;
    u16 Type, SubType, Sn;
    u8 VhtNss; // number of spatial streams; 0 counts as 1
};

// These functions fill in a descriptor. They fail for a WLAN index of 128 or more. The caller must then drop the frame.
Status write_tmac_info(VSMP_ADAPTER *, TMAC_TXD *, const MGMT_TX_INFO *, TX_RATE_WORD);
Status write_tmac_info_Data(VSMP_ADAPTER *, TMAC_TXD *, TX_BLK *);
Status write_tmac_info_Cache(VSMP_ADAPTER *, TMAC_TXD *, TX_BLK *);
Status QlWriteTMacInfo(VSMP_ADAPTER *, TMAC_TXD *, const TEST_TX_INFO *);
void ql_write_tmac_info_beacon(VSMP_ADAPTER *, WDEV *, TMAC_TXD *, TX_RATE_WORD, u32 frame_len);

// Fills in the fields that an 802.3 frame with a second descriptor (TXP) needs, and leaves all others as they are. The
// chip takes everything else, such as the rate, from its station table.
constexpr void set_txd_802_3(u32 *word, u32 byte_cnt, bool padded)
{
    field_set(word, txd::PortID, PORT_LMAC);
    field_set(word, txd::QueID, 0);
    field_set(word, txd::TxByteCnt, byte_cnt);
    field_set(word, txd::pkt_ft, PKT_FT_CUT_THROUGH);
    field_set(word, txd::TxDFormatType, 1);
    field_set(word, txd::HdrFmt, HDR_FMT_NON_80211);
    field_set(word, txd::HdrInfo, 0);
    field_set(word, txd::txd_len, 0);
    if (padded)
        field_set(word, txd::HdrPad, HDR_PAD_BYTES | HDR_PAD_MODE);
}
inline void write_txd_802_3(TMAC_TXD *txd, u32 frame_len)
{
    u32 word[2] = {};
    set_txd_802_3(word, TXD_LEN + frame_len, false);
    *txd = {.word = {word[0], word[1]}};
}
void write_tmac_info_ct(VSMP_ADAPTER *, TMAC_TXD *, const TX_BLK *);

void dump_tmac_info(VSMP_ADAPTER *, const TMAC_TXD *);

// Initializes the MAC each time the card is brought up. Fails if the card is gone, or if the firmware refuses the list
// of EtherTypes whose frames stay in 802.11 format.
Status ql_nic_asic_init(VSMP_ADAPTER *);
void ql_chip_info_show(VSMP_ADAPTER *);
// does nothing, because QlAsicSwitchChannel() sets the primary channel
inline void ql_mac_set_ctrlch(VSMP_ADAPTER *, u8) {}
