#include "ql_wifi/txbf/airtime/vow.h"

void vow_init(VSMP_ADAPTER *) {}

void vow_update_om_wmm(VSMP_ADAPTER *, WDEV *, const EDCA_SET *) {}
int vow_set_client(VSMP_ADAPTER *, u8, u8) { return 0; }
int vow_set_sta(VSMP_ADAPTER *, u8, u32) { return 0; }
int vow_watf_is_enabled(VSMP_ADAPTER *) { return FALSE; }
void set_vow_watf_sta_dwrr(VSMP_ADAPTER *, const u8 *, u8) {}
void vow_display_info_periodic(VSMP_ADAPTER *) {}
void vow_mbss_init(VSMP_ADAPTER *, WDEV *) {}
void vow_reset(VSMP_ADAPTER *) {}
