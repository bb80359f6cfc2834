// Airtime fairness.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;
struct EDCA_SET;

void vow_init(VSMP_ADAPTER *);
void vow_update_om_wmm(VSMP_ADAPTER *, WDEV *, const EDCA_SET *);
