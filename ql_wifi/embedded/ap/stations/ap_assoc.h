// Associations with the access point.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void MbssKickOutStas(VSMP_ADAPTER *, u32 bss_idx, u16 reason); // every station of the BSS
