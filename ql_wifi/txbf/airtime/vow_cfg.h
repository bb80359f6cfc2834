// Configuration of airtime fairness: default values, and the conversion of limits to tokens of the chip.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void vow_set_defaults(VSMP_ADAPTER *);

// Return the tokens that a group gets in each refill period. "which": 1 for its upper limit, else for its lower limit.
u16 vow_convert_rate_token(VSMP_ADAPTER *, u8 which, u8 group);    // from its rate, in units of 1/8 byte
u16 vow_convert_airtime_token(VSMP_ADAPTER *, u8 which, u8 group); // from its share of the airtime, in units of 1/8 us
