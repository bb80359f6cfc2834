// Private commands for airtime fairness. Other code of the driver calls the handlers below, too, with a text such as
// "group-value" or a single value.
#pragma once

struct VSMP_ADAPTER;

// These handlers return true if the value was stored, and the firmware has accepted it.
bool set_vow_airtime_ctrl_en(VSMP_ADAPTER *, char *text);
bool set_vow_bw_ctrl_en(VSMP_ADAPTER *, char *text);
bool set_vow_airtime_fairness_en(VSMP_ADAPTER *, char *text);
bool set_vow_rx_airtime_en(VSMP_ADAPTER *, char *text);
bool set_vow_max_rate(VSMP_ADAPTER *, char *text);
bool set_vow_min_rate(VSMP_ADAPTER *, char *text);
bool set_vow_max_ratio(VSMP_ADAPTER *, char *text);
bool set_vow_min_ratio(VSMP_ADAPTER *, char *text);
bool set_vow_sta_dwrr_quantum(VSMP_ADAPTER *, char *text); // "3-20" sets quantum 3 to 20 units of 256 us
