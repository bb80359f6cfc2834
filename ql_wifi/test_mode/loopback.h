// The loop-back of the host interface: the firmware's ROM code gives packets back. On this bus none ever comes, and a
// run ends as failed.
#pragma once

#include "ql_wifi/records/ate.h"

struct VSMP_ADAPTER;

[[nodiscard]] int LoopBack_Start(VSMP_ADAPTER *, const LOOPBACK_SETTING &); // 1: it was refused
[[nodiscard]] int LoopBack_Stop(VSMP_ADAPTER *);
void LoopBack_Status(VSMP_ADAPTER *, LOOPBACK_RESULT *);
// The last data sent, or received: as many bytes as there are, at most "length".
u32 LoopBack_RawData(VSMP_ADAPTER *, u32 length, bool sent, u8 *dest);
[[nodiscard]] int LoopBack_ExpectTx(VSMP_ADAPTER *, u32 length, const u8 *data); // to send. 1: no memory
[[nodiscard]] int LoopBack_ExpectRx(VSMP_ADAPTER *, u32 length, const u8 *data); // the data that has to come back
void LoopBack_Exit(VSMP_ADAPTER *);                                              // with the card

bool is_firmware_running(const VSMP_ADAPTER *); // false: after a loop-back the processors run their ROM code
