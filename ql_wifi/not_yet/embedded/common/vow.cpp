/*
 * Setup and WMM updates are accepted without effect.
 */
#include "ql_wifi/embedded/common/vow.h"

void vow_init(VSMP_ADAPTER *) {}

void vow_update_om_wmm(VSMP_ADAPTER *, WDEV *, const EDCA_SET *) {}
