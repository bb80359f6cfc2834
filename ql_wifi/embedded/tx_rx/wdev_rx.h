// From RX ring 0 to the frame's own path.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int vsmp_rx_done_handle(VSMP_ADAPTER *); // TRUE: there is more to do
