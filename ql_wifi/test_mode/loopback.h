// Loopback test of the host interface: the driver sends packets, and the chip's ROM code returns them. PCIe has no
// loopback path: no packet is sent or returned, and each test ends as failed.
#pragma once

#include "ql_wifi/records/ate.h"

struct VSMP_ADAPTER;

[[nodiscard]] int LoopBack_Start(VSMP_ADAPTER *, const LOOPBACK_SETTING &); // returns 1 if the start fails
[[nodiscard]] int LoopBack_Stop(VSMP_ADAPTER *);
void LoopBack_Status(VSMP_ADAPTER *, LOOPBACK_RESULT *);
// Copies the last data that was sent or received, at most "length" bytes. Returns the number of bytes, which is always
// 0 on PCIe.
u32 LoopBack_RawData(VSMP_ADAPTER *, u32 length, bool sent, u8 *dest);
// Stores the data to send. Returns 1 without memory.
[[nodiscard]] int LoopBack_ExpectTx(VSMP_ADAPTER *, u32 length, const u8 *data);
// Stores the data that is expected back.
[[nodiscard]] int LoopBack_ExpectRx(VSMP_ADAPTER *, u32 length, const u8 *data);
void LoopBack_Exit(VSMP_ADAPTER *); // ends the thread and frees the data when the card closes

// False: a loopback test has switched the chip from the firmware to its ROM code, or has tried to.
bool is_firmware_running(const VSMP_ADAPTER *);
