// Weighted stations: those of a level's list get the level's share of the air, all others that of level 0. The profile
// and commands fill the lists: "2-11:22:33:44:55:66" is a level, and a station for its list.
#pragma once

struct VSMP_ADAPTER;

int set_vow_watf_add_entry(VSMP_ADAPTER *, char *text);
int set_vow_watf_del_entry(VSMP_ADAPTER *, char *text);
int set_vow_watf_q(VSMP_ADAPTER *, char *text); // "level-quantum"
int show_vow_watf_info(VSMP_ADAPTER *, char *);
void vow_reset_watf(VSMP_ADAPTER *);
