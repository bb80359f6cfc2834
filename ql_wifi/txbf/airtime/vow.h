// Airtime fairness.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;
struct EDCA_SET;

void vow_init(VSMP_ADAPTER *);
void vow_update_om_wmm(VSMP_ADAPTER *, WDEV *, const EDCA_SET *);
int vow_set_client(VSMP_ADAPTER *, u8 group, u8 wcid);
int vow_set_sta(VSMP_ADAPTER *, u8 wcid, u32 subcmd);
int vow_watf_is_enabled(VSMP_ADAPTER *);
void set_vow_watf_sta_dwrr(VSMP_ADAPTER *, const u8 *addr, u8 wcid); // by the level that lists the address
void vow_display_info_periodic(VSMP_ADAPTER *); // once a second
void vow_mbss_init(VSMP_ADAPTER *, WDEV *);
void vow_reset(VSMP_ADAPTER *);
