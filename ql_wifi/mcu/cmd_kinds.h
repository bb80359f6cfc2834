// Descriptions (FwOp) of the usual kinds of firmware commands: read, set, and send without waiting.
#pragma once

#include "ql_wifi/mcu/fw_cmd.h"

enum : u8 { // values of FwOp::flags
    FW_READ = CMD_FLAG_NEED_RSP | CMD_FLAG_RESERVED_02 | CMD_FLAG_NEED_WAIT,
    FW_SET = FW_READ | CMD_FLAG_SET, // the sender waits for the reply, as with FW_READ
    FW_SEND_ONLY = CMD_FLAG_SET,     // the sender does not wait
};

constexpr FwOp fw_read_op(u8 ext, u16 expect, RspHandler rsp)
{
    return {.ext = ext, .flags = FW_READ, .expect = expect, .rsp = rsp};
}
constexpr FwOp fw_set_op(u8 ext)
{
    return {.ext = ext, .flags = FW_SET, .expect = sizeof(ExtCmdResult), .rsp = EventExtCmdResult};
}
constexpr FwOp fw_send_only_op(u8 ext, u16 dest = MCU_DEST_N9)
{
    return {.ext = ext, .flags = FW_SEND_ONLY, .dest = dest};
}
