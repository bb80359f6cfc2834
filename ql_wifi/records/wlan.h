// WLAN settings of an interface: the configured values, and the values in use.
#pragma once

#include "ql_wifi/records/capabilities.h"
#include "ql_wifi/records/hdev.h"

struct WDEV;

constexpr u32 WPF_SLOT_NUM = 18;

enum : u8 { HT_BW_20M = 0, HT_BW_40M = 1 };
enum : u8 { VHT_BW_20_40M = 0, VHT_BW_80M = 1, VHT_BW_160M = 2, VHT_BW_80P80M = 3 };
enum : u8 { WLAN_OPER_STATE_CLOSE = 0, WLAN_OPER_STATE_OPEN = 1 };

struct PHY_CFG {
    u8 tx_stream, rx_stream;
    u8 ack_policy[WMM_QUE_NUM];
};
struct HT_CFG {
    // 1: the band uses 20 MHz because the root access point of its client link does. ht_bw still contains the
    // configured width
    u8 narrow_for_link;
    u8 ext_cha, ht_bw, ht_stbc, ht_ldpc, ht_gi, ht_protect_en;
    u32 frag_thld;
    u8 rts_pkt_thld;
    u32 rts_len_thld;
    EDCA_SET edca;
};
struct VHT_CFG {
    u8 vht_bw, vht_stbc, vht_ldpc;
};
struct WLAN_CONFIG {
    PHY_CFG phy;
    HT_CFG ht;
    VHT_CFG vht;
};

struct PHY_OPER {
    u8 prim_ch, bw;
};
struct HT_OPER {
    u8 ext_cha, ht_bw;
    u32 frag_thld;
    u8 rts_pkt_thld;
    u32 rts_len_thld;
};
struct HT_OP_STATUS {
    HT_OPERATION addht;
    u16 non_gf_sta;
};
struct VHT_OPER {
    u8 vht_bw;
};
struct WLAN_OPERATE {
    PHY_OPER phy;
    HT_OPER ht;
    HT_OP_STATUS ht_status;
    VHT_OPER vht;
    u8 state; // WLAN_OPER_STATE_*
};

struct WPF_ENTRY {
    u8 idx;
    WDEV *pWdev; // null: the slot is free
    WLAN_CONFIG config;
    WLAN_OPERATE operate;
};
struct WPF_CTRL {
    WPF_ENTRY entry[WPF_SLOT_NUM];
};
