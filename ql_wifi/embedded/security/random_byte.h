// Random bytes, for example for keys, nonces, MAC addresses and the choice of a channel.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

u8 RandomByte(VSMP_ADAPTER *);
u8 RandomByte2(VSMP_ADAPTER *); // always 0: this chip provides no random numbers from receiver noise
