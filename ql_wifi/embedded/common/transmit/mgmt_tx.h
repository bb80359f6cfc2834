// Management frames on their way to the chip.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// Copies the frame: the buffer stays the caller's. 0: handed on. Bits 0-5 of the first byte name the access category.
int MiniportMMRequest(VSMP_ADAPTER *, u8 queue, const u8 *frame, u32 length);
