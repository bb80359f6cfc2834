// Configured and operating values of an interface.
#pragma once

#include "ql_wifi/records/wlan.h"

struct VSMP_ADAPTER;

void wpf_config_init(VSMP_ADAPTER *);
void wpf_config_exit(VSMP_ADAPTER *);
void wpf_exit(VSMP_ADAPTER *);

void wlan_operate_init(WDEV *);
void wlan_operate_exit(WDEV *);
u8 wlan_operate_get_state(WDEV *);
u8 wlan_operate_get_bw(WDEV *);
u32 wlan_operate_get_frag_thld(WDEV *);
u8 wlan_operate_get_ht_bw(WDEV *);
int wlan_operate_set_ht_bw(WDEV *, u8 ht_bw);
u8 wlan_operate_get_vht_bw(WDEV *);
int wlan_operate_set_vht_bw(WDEV *, u8 vht_bw);
u8 wlan_operate_get_ext_cha(WDEV *);
void wlan_operate_set_ext_cha(WDEV *, u8 ext_cha);

u8 wlan_config_get_ext_cha(WDEV *);
void wlan_config_set_ext_cha(WDEV *, u8 ext_cha);
u8 wlan_config_get_ht_stbc(WDEV *);
void wlan_config_set_ht_stbc(WDEV *, u8 on);
u8 wlan_config_get_ht_ldpc(WDEV *);
void wlan_config_set_ht_ldpc(WDEV *, u8 on);
u8 wlan_config_get_vht_stbc(WDEV *);
void wlan_config_set_vht_stbc(WDEV *, u8 on);
u8 wlan_config_get_vht_ldpc(WDEV *);
void wlan_config_set_vht_ldpc(WDEV *, u8 on);
u8 wlan_config_get_ht_bw(WDEV *);
void wlan_config_set_ht_bw(WDEV *, u8 ht_bw);
u8 wlan_config_get_vht_bw(WDEV *);
void wlan_config_set_vht_bw(WDEV *, u8 vht_bw);
u8 wlan_config_get_tx_stream(WDEV *);
void wlan_config_set_tx_stream(WDEV *, u8 streams);
u8 wlan_config_get_rx_stream(WDEV *);
void wlan_config_set_rx_stream(WDEV *, u8 streams);
void wlan_config_set_edca_valid(WDEV *, u8 valid);

u8 wlan_operate_get_rts_pkt_thld(WDEV *);
u32 wlan_operate_get_rts_len_thld(WDEV *);
