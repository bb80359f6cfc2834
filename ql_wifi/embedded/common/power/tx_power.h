// The power that the radio sends with.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

u8 GetMaxTxPwr(const VSMP_ADAPTER *); // half dBm: the highest limit of the channel in use, over all rates
