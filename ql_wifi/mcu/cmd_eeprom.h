// Commands to the firmware: the EEPROM image, and the one-time memory behind it. All wait for the answer.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

struct CMD_EFUSE_BUFFER_MODE { // the chip's own operation fills length and content
    u8 from_host, reserved1;
    le16 length;
    u8 content[908];
};
WIRE_SIZE(CMD_EFUSE_BUFFER_MODE, 912);
[[nodiscard]] int QlCmdEfusBufferModeSet(VSMP_ADAPTER *,
                                         u8 mode); // EFUSE_MODE_*: where the firmware takes the image from

constexpr u32 EFUSE_BLOCK_SIZE = 16;
// The block that holds the offset. A block that was never written is not valid.
[[nodiscard]] int QlCmdEfuseAccessRead(VSMP_ADAPTER *, u16 offset, u8 data[EFUSE_BLOCK_SIZE], u32 *valid);
[[nodiscard]] int QlCmdEfuseAccessWrite(VSMP_ADAPTER *, u16 offset, const u8 data[EFUSE_BLOCK_SIZE]);
[[nodiscard]] int QlCmdEfuseFreeBlockCount(VSMP_ADAPTER *, u32 request, u32 *count);
