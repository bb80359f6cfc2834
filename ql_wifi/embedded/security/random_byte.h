// Random bytes for keys, nonces, addresses and other values that nobody should predict.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

u8 RandomByte(VSMP_ADAPTER *);
u8 RandomByte2(VSMP_ADAPTER *); // always 0: this chip provides no random numbers from receiver noise
