// What an interface was configured for, and what is in force on the air. The operating values never exceed the
// configured ones. Getters of an interface that is bound to no slot give 0, setters do nothing.
#pragma once

#include "ql_wifi/records/wdev.h"
#include "ql_wifi/records/wlan.h"

struct VSMP_ADAPTER;

void wpf_config_init(VSMP_ADAPTER *); // the slots, with their first values
void wpf_config_exit(VSMP_ADAPTER *);
void wpf_init(VSMP_ADAPTER *); // binds every interface that has none to a slot
void wpf_exit(VSMP_ADAPTER *);

// --- configured. The forms that end in "_all" reach every slot -----------------------------------------------------
u8 wlan_config_get_tx_stream(const WDEV *);
void wlan_config_set_tx_stream(WDEV *, u8 streams);
u8 wlan_config_get_rx_stream(const WDEV *);
void wlan_config_set_rx_stream(WDEV *, u8 streams);
u8 wlan_config_get_ack_policy(const WDEV *, u8 ac);
void wlan_config_set_ack_policy(WDEV *, const u8 *policy); // one for each access category
void wlan_config_set_ack_policy_all(WPF_CTRL *, const u8 *policy);

// The setters of width and side change the operating values, too.
u8 wlan_config_get_ht_bw(const WDEV *); // HT_BW_*: the width that it may use now
// As configured. Not in use while the mode has no HT, or a client link needs 20 MHz.
u8 wlan_config_get_configured_ht_bw(const WDEV *);
void wlan_config_set_ht_bw(WDEV *, u8 ht_bw);
u8 wlan_config_is_narrow_for_link(const WDEV *);
void wlan_config_set_narrow_for_link(WDEV *, u8 narrow);
void wlan_config_set_ht_bw_all(WPF_CTRL *, u8 ht_bw);
u8 wlan_config_get_vht_bw(const WDEV *);
void wlan_config_set_vht_bw(WDEV *, u8 vht_bw); // VHT_BW_*
void wlan_config_set_vht_bw_all(WPF_CTRL *, u8 vht_bw);
u8 wlan_config_get_ext_cha(const WDEV *);
void wlan_config_set_ext_cha(WDEV *, u8 ext_cha);      // EXT_CHA_*
void wlan_config_set_next_ext_cha(WDEV *, u8 ext_cha); // only for its next start

u8 wlan_config_get_ht_stbc(const WDEV *);
void wlan_config_set_ht_stbc(WDEV *, u8 on);
u8 wlan_config_get_ht_ldpc(const WDEV *);
void wlan_config_set_ht_ldpc(WDEV *, u8 on);
u8 wlan_config_get_ht_gi(const WDEV *);
void wlan_config_set_ht_gi(WDEV *, u8 is_short);
u8 wlan_config_get_ht_protect_en(const WDEV *);
void wlan_config_set_ht_protect_en(WDEV *, u8 on);
u8 wlan_config_get_vht_stbc(const WDEV *);
void wlan_config_set_vht_stbc(WDEV *, u8 on);
u8 wlan_config_get_vht_ldpc(const WDEV *);
void wlan_config_set_vht_ldpc(WDEV *, u8 on);

EDCA_SET *wlan_config_get_ht_edca(WDEV *); // null: the interface has none
void wlan_config_set_edca_valid(WDEV *, u8 valid);
void wlan_config_set_edca_valid_all(WPF_CTRL *, u8 valid);

u32 wlan_config_get_frag_thld(const WDEV *);
void wlan_config_set_frag_thld(WDEV *, u32 bytes);
u32 wlan_config_get_rts_len_thld(const WDEV *);
void wlan_config_set_rts_len_thld(WDEV *, u32 bytes);
void wlan_config_set_rts_pkt_thld(WDEV *, u8 packets);

// Combines the widths that HT and VHT have (HT_BW_*, VHT_BW_*) into one code (BW_*). Returns 1.
int freq_cfg_adjust(u8 ht_bw, u8 vht_bw, u8 *bw);

// --- in force -------------------------------------------------------------------------------------------------------
void wlan_operate_init(WDEV *); // from the configuration
void wlan_operate_exit(WDEV *);
u8 wlan_operate_get_state(const WDEV *);      // WLAN_OPER_STATE_*
int wlan_operate_set_state(WDEV *, u8 state); // 0, or 255 without a slot

u8 wlan_operate_get_bw(const WDEV *); // BW_*
void wlan_operate_set_prim_ch(WDEV *, u8 channel);
u8 wlan_operate_get_ht_bw(const WDEV *);
int wlan_operate_set_ht_bw(WDEV *, u8 ht_bw); // 0, or -1 when it had to be lowered
u8 wlan_operate_get_vht_bw(const WDEV *);
int wlan_operate_set_vht_bw(WDEV *, u8 vht_bw);
u8 wlan_operate_get_ext_cha(const WDEV *);
int wlan_operate_set_ext_cha(WDEV *, u8 ext_cha); // wide BSSs of its channel change sides with it, if the band can

inline u32 wlan_operate_get_frag_thld(const WDEV *wdev) { return wdev->wpf_op ? wdev->wpf_op->ht.frag_thld : 0; }
int wlan_operate_set_frag_thld(WDEV *, u32 bytes);
u8 wlan_operate_get_rts_pkt_thld(const WDEV *);
int wlan_operate_set_rts_pkt_thld(WDEV *, u8 packets);
u32 wlan_operate_get_rts_len_thld(const WDEV *);
int wlan_operate_set_rts_len_thld(WDEV *, u32 bytes);
int set_rts_len_thld_of_band(WDEV *, u32 bytes); // for all interfaces of the band, and for their next start

HT_OPERATION *wlan_operate_get_addht(WDEV *); // null without a slot
u16 wlan_operate_get_non_gf_sta(const WDEV *);
void wlan_operate_set_non_gf_sta(WDEV *, u16 stations); // associated ones without greenfield support
