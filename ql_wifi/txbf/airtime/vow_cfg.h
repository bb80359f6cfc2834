// Configuration of airtime fairness: default values, and the tokens (bytes or airtime) that the limits of a group allow
// in each refill period.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void vow_set_defaults(VSMP_ADAPTER *);

// vow_convert_rate_token and vow_convert_airtime_token return the tokens that a group gets in each refill period.
// "which": 1 for the group's upper limit, else for its lower limit.
u16 vow_convert_rate_token(VSMP_ADAPTER *, u8 which, u8 group); // converts a rate; returns units of 1/8 byte
// converts a share of the airtime; returns units of 1/8 us
u16 vow_convert_airtime_token(VSMP_ADAPTER *, u8 which, u8 group);
