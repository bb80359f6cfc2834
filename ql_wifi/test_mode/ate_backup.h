// Saves and restores what a factory test changes: registers, and settings of the firmware.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

struct VSMP_ADAPTER;

// --- saved registers -----------------------------------------------------------------------------------------------

// Saves the value of a register, unless it is already saved. type: ATE_BK_TYPE_*. Returns:
// - 0 if the value is saved
// - 0 without saving the value, if the type is 6, which is not supported
// - 0 without saving the value, if the driver can't access registers at present. ATE_BK_TYPE_HIF works even then,
//   because the firmware reads the register
// - 2 for an invalid type
// - 3 if the table of saved registers is full
// - the error of the firmware's read command, which only ATE_BK_TYPE_HIF uses
[[nodiscard]] int QlTestModeBkCr(VSMP_ADAPTER *, u32 offset, u32 type);
constexpr int ATE_BK_NOT_SAVED = 2;
// Writes the saved value back to the register, and deletes the saved value. Returns ATE_BK_NOT_SAVED if there is no
// saved value. If the write fails, returns its error and keeps the value, so that a second call can try again.
[[nodiscard]] int QlTestModeRestoreCr(VSMP_ADAPTER *, u32 offset);

// Register that the private command "ATEConTxETxBfGdProc" changes on the golden device of a beamforming test.
constexpr u32 ATE_REG_GOLDEN_DEVICE = 0x82070280;

// --- settings made by the firmware's test command -------------------------------------------------------------------
// Records that a firmware command is about to change a setting, so that the end of the test restores the setting.
// function: number of the test function, or ATE_BK_CLOCKS. param: parameters of the firmware command. Does nothing
// outside a test.
void ate_track_fw_setting(VSMP_ADAPTER *, u8 function, std::span<const u8> param);
// Function number that stands for clock switching, which has a firmware command of its own.
constexpr u8 ATE_BK_CLOCKS = 0xFF;
[[nodiscard]] int ate_restore_fw_settings(VSMP_ADAPTER *); // restores the normal value of each recorded setting
