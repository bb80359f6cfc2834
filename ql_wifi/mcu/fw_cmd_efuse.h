// Commands to the firmware: the chip's one-time memory, and where the firmware takes the EEPROM image from.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

constexpr u32 EFUSE_BLOCK_SIZE = 16;

// The block that holds the offset. Valid 0: the eFuse has none.
int QlCmdEfuseAccessRead(VSMP_ADAPTER *, u16 offset, u8 *block, u32 *valid);
int QlCmdEfuseAccessWrite(VSMP_ADAPTER *, u16 offset, const u8 *block);
int QlCmdEfuseFreeBlockCount(VSMP_ADAPTER *, u32 request, u32 *count);

struct CMD_EFUSE_BUFFER_MODE { // the chip's own operation fills length and content
    u8 from_host, reserved1;
    le16 length;
    u8 content[908];
};
WIRE_SIZE(CMD_EFUSE_BUFFER_MODE, 912);
int QlCmdEfusBufferModeSet(VSMP_ADAPTER *, u8 mode); // EFUSE_MODE_*
