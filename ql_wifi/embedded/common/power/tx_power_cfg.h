// Commands for the transmit power.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

u8 TxPowerGetChBand(u8 band, u8 central_channel); // 1: 5 GHz
