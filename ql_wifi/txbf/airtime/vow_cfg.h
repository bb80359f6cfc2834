// The configuration of airtime fairness: defaults, and what the profile and the private commands compute.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void vow_set_defaults(VSMP_ADAPTER *);

// What a group may send in a refill period. "which": 1 the most, else the least.
u16 vow_convert_rate_token(VSMP_ADAPTER *, u8 which, u8 group);    // by its rate
u16 vow_convert_airtime_token(VSMP_ADAPTER *, u8 which, u8 group); // by its share of the air
