// Registers that a test changes, and their values from before. ATE_BK_TYPE_*.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int QlTestModeBkCr(VSMP_ADAPTER *, u32 offset, u32 type); // 0: saved. 2: no such type, 3: no room
int QlTestModeRestoreCr(VSMP_ADAPTER *, u32 offset);      // 0, or 2: it was not saved

constexpr u32 ATE_REG_GOLDEN_DEVICE = 0x82070280; // the other end of a beamforming test writes it
