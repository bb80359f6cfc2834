// Reads frames from RX ring 0, and passes each to the fast path or to the handler for its type.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

bool vsmp_rx_done_handle(VSMP_ADAPTER *); // returns true if the ring may contain more frames
