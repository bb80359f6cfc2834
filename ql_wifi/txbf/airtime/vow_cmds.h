// Airtime by command. Others call some of these by name, with a text of their own: "group-value", or a value alone.
#pragma once

struct VSMP_ADAPTER;

// TRUE: stored, and the firmware took it.
int set_vow_airtime_ctrl_en(VSMP_ADAPTER *, char *text);
int set_vow_bw_ctrl_en(VSMP_ADAPTER *, char *text);
int set_vow_airtime_fairness_en(VSMP_ADAPTER *, char *text);
int set_vow_rx_airtime_en(VSMP_ADAPTER *, char *text);
int set_vow_max_rate(VSMP_ADAPTER *, char *text);
int set_vow_min_rate(VSMP_ADAPTER *, char *text);
int set_vow_max_ratio(VSMP_ADAPTER *, char *text);
int set_vow_min_ratio(VSMP_ADAPTER *, char *text);
int set_vow_sta_dwrr_quantum(VSMP_ADAPTER *, char *text); // "quantum id-value"
