// Configuration of airtime fairness: default values, and the tokens (bytes or airtime) that the limits of a group allow
// in each refill period.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void vow_set_defaults(VSMP_ADAPTER *);

// The next two functions convert a limit of a group into a token: the data or the airtime that the group gets in each
// refill period. "which": 1 for the upper limit, else for the lower limit.
u16 vow_convert_rate_token(VSMP_ADAPTER *, u8 which, u8 group);    // limit: Mbit/s. Token: bits
u16 vow_convert_airtime_token(VSMP_ADAPTER *, u8 which, u8 group); // limit: percent of the airtime. Token: 1/8 us
