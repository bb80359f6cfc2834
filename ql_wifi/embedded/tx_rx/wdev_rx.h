// From a received frame to its delivery.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int vsmp_rx_done_handle(VSMP_ADAPTER *); // RX ring 0; TRUE: there is more to do
