// Saves and restores the registers that a factory test changes.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// Saves the value of a register, unless it is already saved. type: ATE_BK_TYPE_*. Returns:
// - 0 if the value is saved
// - 0 without saving the value, if the type is 6, which is not supported
// - 0 without saving the value, if the driver can't access registers at present. ATE_BK_TYPE_HIF works even then,
//   because the firmware reads the register
// - 2 for an invalid type
// - 3 if the table of saved registers is full
// - the error of the firmware's read command, which only ATE_BK_TYPE_HIF uses
Status QlTestModeBkCr(VSMP_ADAPTER *, u32 offset, u32 type);
constexpr Status ATE_BK_NOT_SAVED = Status(2);
// Writes the saved value back to the register, and deletes the saved value. Returns ATE_BK_NOT_SAVED if there is no
// saved value. If the write fails, returns its error and keeps the value, so that a second call can try again.
Status QlTestModeRestoreCr(VSMP_ADAPTER *, u32 offset);

// Register that the private command "ATEConTxETxBfGdProc" changes on the golden device of a beamforming test.
constexpr u32 ATE_REG_GOLDEN_DEVICE = 0x82070280;
