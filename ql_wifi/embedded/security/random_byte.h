// Random material for keys, nonces and addresses.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

u8 RandomByte(VSMP_ADAPTER *);
u8 RandomByte2(VSMP_ADAPTER *); // out of the noise that the PHY hears; this chip's can't be asked: 0
