/*
 * Describes each device by constants: closed, 20 MHz wide, one stream each way, with STBC and LDPC
 * on. The setters discard their value, so a get after a set still returns the constant.
 */
#include "ql_wifi/hw_ctrl/wlan_config.h"

#include "ql_wifi/records/rates.h"

void wpf_config_init(VSMP_ADAPTER *) {}
void wpf_config_exit(VSMP_ADAPTER *) {}
void wpf_exit(VSMP_ADAPTER *) {}

void wlan_operate_init(WDEV *) {}
void wlan_operate_exit(WDEV *) {}
// The state stays closed even after wlan_operate_init.
u8 wlan_operate_get_state(WDEV *) { return WLAN_OPER_STATE_CLOSE; }
u8 wlan_operate_get_bw(WDEV *) { return BW_20; }
// 2346 is the classic upper limit of the 802.11 fragmentation threshold, which in effect turns
// fragmentation off.
u32 wlan_operate_get_frag_thld(WDEV *) { return 2346; }
u8 wlan_operate_get_ht_bw(WDEV *) { return HT_BW_20M; }
int wlan_operate_set_ht_bw(WDEV *, u8) { return 0; }
// VHT has one code for both 20 and 40 MHz; the HT width, here 20 MHz, tells them apart.
u8 wlan_operate_get_vht_bw(WDEV *) { return VHT_BW_20_40M; }
int wlan_operate_set_vht_bw(WDEV *, u8) { return 0; }
u8 wlan_operate_get_ext_cha(WDEV *) { return EXT_CHA_NONE; }
void wlan_operate_set_ext_cha(WDEV *, u8) {}

u8 wlan_config_get_ext_cha(WDEV *) { return EXT_CHA_NONE; }
void wlan_config_set_ext_cha(WDEV *, u8) {}
u8 wlan_config_get_ht_stbc(WDEV *) { return 1; }
void wlan_config_set_ht_stbc(WDEV *, u8) {}
u8 wlan_config_get_ht_ldpc(WDEV *) { return 1; }
void wlan_config_set_ht_ldpc(WDEV *, u8) {}
u8 wlan_config_get_vht_stbc(WDEV *) { return 1; }
void wlan_config_set_vht_stbc(WDEV *, u8) {}
u8 wlan_config_get_vht_ldpc(WDEV *) { return 1; }
void wlan_config_set_vht_ldpc(WDEV *, u8) {}
u8 wlan_config_get_ht_bw(WDEV *) { return HT_BW_20M; }
void wlan_config_set_ht_bw(WDEV *, u8) {}
u8 wlan_config_get_vht_bw(WDEV *) { return VHT_BW_20_40M; }
void wlan_config_set_vht_bw(WDEV *, u8) {}
u8 wlan_config_get_tx_stream(WDEV *) { return 1; }
void wlan_config_set_tx_stream(WDEV *, u8) {}
u8 wlan_config_get_rx_stream(WDEV *) { return 1; }
void wlan_config_set_rx_stream(WDEV *, u8) {}
void wlan_config_set_edca_valid(WDEV *, u8) {}

// RTS has two separate thresholds, one for the packet count and one for the length.
u8 wlan_operate_get_rts_pkt_thld(WDEV *) { return 3; }
u32 wlan_operate_get_rts_len_thld(WDEV *) { return 1000; }
