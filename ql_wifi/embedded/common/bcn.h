// Beacons: their frames and how they reach the chip.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct BCN_BUF;

void bcn_buf_deinit(VSMP_ADAPTER *, BCN_BUF *);
