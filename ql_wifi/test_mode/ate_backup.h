// Restores what a factory test has changed: registers, and settings of the firmware.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

struct VSMP_ADAPTER;

// --- saved registers -----------------------------------------------------------------------------------------------

// Saves a register's value. type: ATE_BK_TYPE_*. Returns 0, 2 for an invalid type, 3 if the table is full, or the error
// of the read. Also returns 0 without saving the value for type 6, and while the driver can't access registers.
[[nodiscard]] int QlTestModeBkCr(VSMP_ADAPTER *, u32 offset, u32 type);
constexpr int ATE_BK_NOT_SAVED = 2;
// Restores a register. Returns 0, ATE_BK_NOT_SAVED, or the error of the write. After such an error, a second call tries
// again.
[[nodiscard]] int QlTestModeRestoreCr(VSMP_ADAPTER *, u32 offset);

// Register that a command changes on the golden device of a beamforming test.
constexpr u32 ATE_REG_GOLDEN_DEVICE = 0x82070280;

// --- settings made by the firmware's test command -------------------------------------------------------------------
// Records that a setting is about to change. Does nothing outside a test.
void ate_track_fw_setting(VSMP_ADAPTER *, u8 function, std::span<const u8> param);
constexpr u8 ATE_BK_CLOCKS = 0xFF; // function number of the clock switching, which has a firmware command of its own
[[nodiscard]] int ate_restore_fw_settings(VSMP_ADAPTER *); // sends the normal value of each recorded setting
