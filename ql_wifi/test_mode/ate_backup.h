// Registers that a test changes, and their values from before. ATE_BK_TYPE_*.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

[[nodiscard]] int QlTestModeBkCr(VSMP_ADAPTER *, u32 offset, u32 type); // 0: saved. 2: no such type, 3: no room
constexpr int ATE_BK_NOT_SAVED = 2;
[[nodiscard]] int QlTestModeRestoreCr(VSMP_ADAPTER *, u32 offset); // 0 and ATE_BK_NOT_SAVED: nothing is left to do

constexpr u32 ATE_REG_GOLDEN_DEVICE = 0x82070280; // the other end of a beamforming test writes it
