// Commands to the firmware: access to registers and memory of the chip. Reads wait for the answer. If a read fails, the
// caller's buffer stays unchanged. CmdIORead32() is an exception: it may set the value to 0.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// --- RF registers -----------------------------------------------------------------------------------------------
Status QlCmdRFRegAccessRead(VSMP_ADAPTER *, u32 rf_idx, u32 offset, u32 *value);
Status QlCmdRFRegAccessWrite(VSMP_ADAPTER *, u32 rf_idx, u32 offset, u32 value);

// --- several registers with one command -------------------------------------------------------------------------
struct REG_ACCESS {
    u32 Address, Value;
};
// Reads several registers. The caller sets the Address of each element, and the function fills in the Value.
Status QlCmdMultipleMacRegAccessRead(VSMP_ADAPTER *, REG_ACCESS *list, u32 num);
Status QlCmdMultipleMacRegAccessWrite(VSMP_ADAPTER *, const REG_ACCESS *list, u32 num);
Status QlCmdMultipleRfRegAccessWrite(VSMP_ADAPTER *, u8 rf_idx, const REG_ACCESS *list, u32 num);

// --- one register, also while the firmware is not running -------------------------------------------------------
Status CmdIOWrite32(VSMP_ADAPTER *, u32 address, u32 value);
// Reads a register, and stores its value in *value.
// - While the firmware is running, also returns the value. If the read fails, the value is 0.
// - While the firmware is not running, returns a status.
u32 CmdIORead32(VSMP_ADAPTER *, u32 address, u32 *value);
// CmdInitAccessRegWrite() and CmdInitAccessRegRead() work while the ROM code is running, CmdAccessRegWrite() and
// CmdAccessRegRead() while the firmware is running.
Status CmdInitAccessRegWrite(VSMP_ADAPTER *, u32 address, u32 value);
Status CmdInitAccessRegRead(VSMP_ADAPTER *, u32 address, u32 *value);
Status CmdAccessRegWrite(VSMP_ADAPTER *, u32 address, u32 value);
Status CmdAccessRegRead(VSMP_ADAPTER *, u32 address, u32 *value);

constexpr u32 MEM_DUMP_SIZE = 64;
Status QlCmdMemDump(VSMP_ADAPTER *, u32 address, u8 data[MEM_DUMP_SIZE]);
