// Random material for keys, nonces and addresses.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

u8 RandomByte(VSMP_ADAPTER *);
