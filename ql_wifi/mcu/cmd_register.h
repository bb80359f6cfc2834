// Commands to the firmware: registers and memory that it reaches for the host. Reads wait for the answer, and leave
// the result as it was when none comes.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// --- registers of the RF parts ----------------------------------------------------------------------------------
[[nodiscard]] int QlCmdRFRegAccessRead(VSMP_ADAPTER *, u32 rf_idx, u32 offset, u32 *value);
[[nodiscard]] int QlCmdRFRegAccessWrite(VSMP_ADAPTER *, u32 rf_idx, u32 offset, u32 value);

// --- several at once --------------------------------------------------------------------------------------------
struct REG_ACCESS {
    u32 Address, Value;
};
[[nodiscard]] int QlCmdMultipleMacRegAccessRead(VSMP_ADAPTER *, REG_ACCESS *list, u32 num); // fills the values
[[nodiscard]] int QlCmdMultipleMacRegAccessWrite(VSMP_ADAPTER *, const REG_ACCESS *list, u32 num);
[[nodiscard]] int QlCmdMultipleRfRegAccessWrite(VSMP_ADAPTER *, u8 rf_idx, const REG_ACCESS *list, u32 num);

// --- one, whether the firmware runs or not ----------------------------------------------------------------------
[[nodiscard]] int CmdIOWrite32(VSMP_ADAPTER *, u32 address, u32 value);
u32 CmdIORead32(VSMP_ADAPTER *, u32 address, u32 *value); // returns the value once the firmware runs, before a status
[[nodiscard]] int CmdInitAccessRegWrite(VSMP_ADAPTER *, u32 address, u32 value); // these two through the ROM code
[[nodiscard]] int CmdInitAccessRegRead(VSMP_ADAPTER *, u32 address, u32 *value);
[[nodiscard]] int CmdAccessRegWrite(VSMP_ADAPTER *, u32 address, u32 value);
[[nodiscard]] int CmdAccessRegRead(VSMP_ADAPTER *, u32 address, u32 *value);

constexpr u32 MEM_DUMP_SIZE = 64;
[[nodiscard]] int QlCmdMemDump(VSMP_ADAPTER *, u32 address, u8 data[MEM_DUMP_SIZE]);
