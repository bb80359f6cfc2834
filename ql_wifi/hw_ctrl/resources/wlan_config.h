// Radio settings of each interface: the configured values (wlan_config_*), and the values in use (wlan_operate_*). A
// channel width in use never exceeds the configured width. The settings are stored in slots. For an interface without a
// slot, getters return 0 and setters do nothing.
#pragma once

#include "ql_wifi/records/wdev.h"
#include "ql_wifi/records/wlan.h"

struct VSMP_ADAPTER;

void wpf_config_init(VSMP_ADAPTER *); // sets the settings in all slots to default values
void wpf_config_exit(VSMP_ADAPTER *);
void wpf_init(VSMP_ADAPTER *); // gives each interface a slot for its settings, unless it has one
void wpf_exit(VSMP_ADAPTER *);

// --- configured values; functions that end in "_all" change them for all interfaces --------------------------------
u8 wlan_config_get_tx_stream(const WDEV *);
void wlan_config_set_tx_stream(WDEV *, u8 streams);
u8 wlan_config_get_rx_stream(const WDEV *);
void wlan_config_set_rx_stream(WDEV *, u8 streams);
u8 wlan_config_get_ack_policy(const WDEV *, u8 ac);
void wlan_config_set_ack_policy(WDEV *, const u8 *policy); // policy: one value for each access category
void wlan_config_set_ack_policy_all(WPF_CTRL *, const u8 *policy);

// The setters of channel width and extension channel change both the configured value and the value in use.
u8 wlan_config_get_ht_bw(const WDEV *); // HT_BW_*: the width that the interface may use at present
// Returns the configured width. It is not in use while the interface's mode has no HT, or while a client link needs 20
// MHz.
u8 wlan_config_get_configured_ht_bw(const WDEV *);
void wlan_config_set_ht_bw(WDEV *, u8 ht_bw);
bool wlan_config_is_narrow_for_link(const WDEV *);
void wlan_config_set_narrow_for_link(WDEV *, u8 narrow);
void wlan_config_set_ht_bw_all(WPF_CTRL *, u8 ht_bw);
u8 wlan_config_get_vht_bw(const WDEV *);
void wlan_config_set_vht_bw(WDEV *, u8 vht_bw); // VHT_BW_*
void wlan_config_set_vht_bw_all(WPF_CTRL *, u8 vht_bw);
u8 wlan_config_get_ext_cha(const WDEV *);
void wlan_config_set_ext_cha(WDEV *, u8 ext_cha); // EXT_CHA_*
// Changes only the configured value. The new value takes effect when the interface comes up next, or when its 40 MHz
// width is restored.
void wlan_config_set_next_ext_cha(WDEV *, u8 ext_cha);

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

EDCA_SET *wlan_config_get_ht_edca(WDEV *); // returns null if the interface has no slot for its settings
void wlan_config_set_edca_valid(WDEV *, u8 valid);
void wlan_config_set_edca_valid_all(WPF_CTRL *, u8 valid);

u32 wlan_config_get_frag_thld(const WDEV *);
void wlan_config_set_frag_thld(WDEV *, u32 bytes);
u32 wlan_config_get_rts_len_thld(const WDEV *);
void wlan_config_set_rts_len_thld(WDEV *, u32 bytes);
void wlan_config_set_rts_pkt_thld(WDEV *, u8 packets);

// Combines the channel widths for HT and VHT (HT_BW_*, VHT_BW_*) into one value (BW_*).
void freq_cfg_adjust(u8 ht_bw, u8 vht_bw, u8 *bw);

// --- values in use --------------------------------------------------------------------------------------------------
void wlan_operate_init(WDEV *); // sets the values in use to the configured values
void wlan_operate_exit(WDEV *);
u8 wlan_operate_get_state(const WDEV *); // WLAN_OPER_STATE_*
void wlan_operate_set_state(WDEV *, u8 state);

u8 wlan_operate_get_bw(const WDEV *); // BW_*
void wlan_operate_set_prim_ch(WDEV *, u8 channel);
u8 wlan_operate_get_ht_bw(const WDEV *);
void wlan_operate_set_ht_bw(WDEV *, u8 ht_bw); // ht_bw is limited to wlan_config_get_ht_bw()
u8 wlan_operate_get_vht_bw(const WDEV *);
void wlan_operate_set_vht_bw(WDEV *, u8 vht_bw); // vht_bw is limited to the configured width
u8 wlan_operate_get_ext_cha(const WDEV *);
// Sets the extension channel of the interface, of its band, and of all 40 MHz interfaces on the channel. Changes only
// the interface itself if it has no band, or if other interfaces would get a narrower channel.
void wlan_operate_set_ext_cha(WDEV *, u8 ext_cha);

inline u32 wlan_operate_get_frag_thld(const WDEV *wdev) { return wdev->wpf_op ? wdev->wpf_op->ht.frag_thld : 0; }
void wlan_operate_set_frag_thld(WDEV *, u32 bytes);
u8 wlan_operate_get_rts_pkt_thld(const WDEV *);
void wlan_operate_set_rts_pkt_thld(WDEV *, u8 packets);
u32 wlan_operate_get_rts_len_thld(const WDEV *);
void wlan_operate_set_rts_len_thld(WDEV *, u32 bytes);
// Sets the RTS threshold of all interfaces on the band, including those that are down. If the firmware refuses the
// threshold, the old threshold stays.
Status set_rts_len_thld_of_band(WDEV *, u32 bytes);

HT_OPERATION *wlan_operate_get_addht(WDEV *); // returns null if the interface has no slot for its settings
u16 wlan_operate_get_non_gf_sta(const WDEV *);
// stations: number of associated stations without greenfield support
void wlan_operate_set_non_gf_sta(WDEV *, u16 stations);
