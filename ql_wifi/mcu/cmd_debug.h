// Commands to the firmware for debugging: its log, its version, its self-tests, and any extended command that the user
// enters.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

struct VSMP_ADAPTER;

// Selects where the firmware writes its log. mcu_dest: 0 for the N9, 2 for the CR4. control: 0 switches the log off, 1
// writes it to the UART, 2 sends it to the driver as events.
Status QlCmdFwLog2Host(VSMP_ADAPTER *, u8 mcu_dest, u32 control);
Status CmdNicCapability(VSMP_ADAPTER *); // logs the firmware's date and version

// Self-tests of the firmware. CmdExtGeneralTestOn() switches its error detection on or off. CmdExtGeneralTestMode()
// selects a module for the error detection.
Status CmdExtGeneralTestOn(VSMP_ADAPTER *, u8 enable);
Status CmdExtGeneralTestMode(VSMP_ADAPTER *, u8 module, u8 sub_module);
// Tests power save. With action 0, the firmware prints its power-save state.
Status CmdExtGeneralTestAPPWS(VSMP_ADAPTER *, u8 action);

// Sends any extended command, and logs the answer. set: 1 if the command changes something, 0 if it only reads.
void QlCmdSendRaw(VSMP_ADAPTER *, u8 ext_cid, std::span<const u8> payload, u8 set);

Status CmdHIFLoopbackReq(VSMP_ADAPTER *, u32 low, u32 high);
