// What a test changes, and what held before.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

struct VSMP_ADAPTER;

// --- registers: ATE_BK_TYPE_* --------------------------------------------------------------------------------------

[[nodiscard]] int QlTestModeBkCr(VSMP_ADAPTER *, u32 offset, u32 type); // 0: saved. 2: no such type, 3: no room
constexpr int ATE_BK_NOT_SAVED = 2;
[[nodiscard]] int QlTestModeRestoreCr(VSMP_ADAPTER *, u32 offset); // 0 and ATE_BK_NOT_SAVED: nothing is left to do

constexpr u32 ATE_REG_GOLDEN_DEVICE = 0x82070280; // the other end of a beamforming test writes it

// --- functions of the firmware's test command -----------------------------------------------------------------------
void ate_track_fw_setting(VSMP_ADAPTER *, u8 function, std::span<const u8> param); // during a test, before it is told
constexpr u8 ATE_BK_CLOCKS = 0xFF;                         // the switching of clocks, a command of its own
[[nodiscard]] int ate_restore_fw_settings(VSMP_ADAPTER *); // tells the normal state of each that was noted
