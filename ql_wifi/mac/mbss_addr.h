// An address of its own for each additional BSS.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// The one that was configured, else one made of the card's: once made, it stays.
void QlAsicSetMbssWdevIfAddrGen2(VSMP_ADAPTER *, int idx, u8 *if_addr, int opmode);
