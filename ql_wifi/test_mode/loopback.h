// Loopback test of the host interface: the driver sends packets, and the chip's ROM code returns them. PCIe has no
// loopback path: the driver sends no packet, and the test fails because none comes back.
#pragma once

#include "ql_wifi/records/ate.h"

struct VSMP_ADAPTER;

Status LoopBack_Start(VSMP_ADAPTER *, const LOOPBACK_SETTING &);
Status LoopBack_Stop(VSMP_ADAPTER *);
void LoopBack_Status(VSMP_ADAPTER *, LOOPBACK_RESULT *);
// Copies the data that the last test has sent or received, at most "length" bytes. sent: selects the sent data. Returns
// the number of copied bytes, which is always 0 on PCIe.
u32 LoopBack_RawData(VSMP_ADAPTER *, u32 length, bool sent, u8 *dest);
// Stores the data for the packets of a test. PCIe has no loopback path, so no packet is sent, and only the length of
// the data is used. Fails if there is no memory.
Status LoopBack_ExpectTx(VSMP_ADAPTER *, u32 length, const u8 *data);
// Stores the data that a test is to receive. The stored data is never read, because nothing is received on PCIe.
Status LoopBack_ExpectRx(VSMP_ADAPTER *, u32 length, const u8 *data);
void LoopBack_Exit(VSMP_ADAPTER *); // ends the thread and frees the data when the card closes

// True: a loopback test has switched the chip from the firmware to its ROM code, or has tried to. This lasts until the
// card opens again.
bool has_loopback_stopped_firmware(const VSMP_ADAPTER *);
