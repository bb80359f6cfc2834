// Commands to the firmware: the EEPROM image, and the eFuse (the chip's one-time programmable memory). All of them wait
// for the answer.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// CHIP_OPS::FillEfuseBufferMode() fills in the length and the content.
struct CMD_EFUSE_BUFFER_MODE {
    u8 from_host, reserved1;
    le16 length;
    u8 content[908];
};
WIRE_SIZE(CMD_EFUSE_BUFFER_MODE, 912);
// Selects the EEPROM image that the firmware uses: its own, or the image that the driver sends with this command.
// mode: EFUSE_MODE_*.
[[nodiscard]] int QlCmdEfusBufferModeSet(VSMP_ADAPTER *, u8 mode);

constexpr u32 EFUSE_BLOCK_SIZE = 16;
// QlCmdEfuseAccessRead() and QlCmdEfuseAccessWrite() access the block that contains the offset. valid: 0 if the block
// was never written.
[[nodiscard]] int QlCmdEfuseAccessRead(VSMP_ADAPTER *, u16 offset, u8 data[EFUSE_BLOCK_SIZE], u32 *valid);
[[nodiscard]] int QlCmdEfuseAccessWrite(VSMP_ADAPTER *, u16 offset, const u8 data[EFUSE_BLOCK_SIZE]);
[[nodiscard]] int QlCmdEfuseFreeBlockCount(VSMP_ADAPTER *, u32 request, u32 *count);
