// Commands to the firmware: its log, its versions, its own checks, and any command that a person types.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

struct VSMP_ADAPTER;

[[nodiscard]] int QlCmdFwLog2Host(VSMP_ADAPTER *, u8 mcu_dest, u32 control); // 0: the N9's lines, else the CR4's
[[nodiscard]] int CmdNicCapability(VSMP_ADAPTER *);                          // prints date and version

// Error detection.
[[nodiscard]] int CmdExtGeneralTestOn(VSMP_ADAPTER *, u8 enable);
[[nodiscard]] int CmdExtGeneralTestMode(VSMP_ADAPTER *, u8 module, u8 sub_module);
[[nodiscard]] int CmdExtGeneralTestAPPWS(VSMP_ADAPTER *, u8 action); // of power save

// Any extended command, its answer printed.
u8 QlCmdSendRaw(VSMP_ADAPTER *, u8 ext_cid, std::span<const u8> payload, u8 set);

[[nodiscard]] int CmdHIFLoopbackReq(VSMP_ADAPTER *, u32 low, u32 high);
