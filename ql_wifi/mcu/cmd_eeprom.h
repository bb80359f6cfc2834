// Commands to the firmware: the EEPROM image, and the eFuse (the chip's one-time programmable memory). All commands
// wait for the answer.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// Payload of the command that QlCmdEfusBufferModeSet() sends. CHIP_OPS::FillEfuseBufferMode() fills in `length` and
// `content`.
struct CMD_EFUSE_BUFFER_MODE {
    u8 from_host, reserved1;
    le16 length;
    u8 content[908];
};
WIRE_SIZE(CMD_EFUSE_BUFFER_MODE, 912);
// Selects which EEPROM image the firmware uses. mode: EFUSE_MODE_OWN for the firmware's own image, EFUSE_MODE_BUFFER
// for the image that the driver sends with this command. Fails for any other mode.
Status QlCmdEfusBufferModeSet(VSMP_ADAPTER *, u8 mode);

constexpr u32 EFUSE_BLOCK_SIZE = 16;
// QlCmdEfuseAccessRead() and QlCmdEfuseAccessWrite() read and write the whole block that contains the offset. *valid
// becomes 0 if the block was never written.
Status QlCmdEfuseAccessRead(VSMP_ADAPTER *, u16 offset, u8 data[EFUSE_BLOCK_SIZE], u32 *valid);
Status QlCmdEfuseAccessWrite(VSMP_ADAPTER *, u16 offset, const u8 data[EFUSE_BLOCK_SIZE]);
Status QlCmdEfuseFreeBlockCount(VSMP_ADAPTER *, u32 request, u32 *count);
