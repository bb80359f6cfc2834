// The software transmit queues: packets by station and access category, and the order in which they came.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void vsmp_tx_swq_init(VSMP_ADAPTER *);
int vsmp_tx_swq_exit(VSMP_ADAPTER *, u8 wcid); // frees what waits there; WCID_NONE: for all stations
