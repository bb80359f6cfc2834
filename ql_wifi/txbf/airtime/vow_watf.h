// Weighted airtime fairness (WATF). A station in the list of a level gets the airtime share of this level, and any
// other station the share of level 0. The profile and private commands fill the lists. The text of a command, such as
// "2-11:22:33:44:55:66", contains a level, and the station to add or remove.
#pragma once

struct VSMP_ADAPTER;

bool set_vow_watf_add_entry(VSMP_ADAPTER *, char *text);
bool set_vow_watf_del_entry(VSMP_ADAPTER *, char *text);
bool set_vow_watf_q(VSMP_ADAPTER *, char *text); // text: "level-quantum"
bool show_vow_watf_info(VSMP_ADAPTER *, char *);
void vow_reset_watf(VSMP_ADAPTER *);
