// The packet list engine: which queues of the chip hold frames, and what frames these are.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int ShowPLEInfo(VSMP_ADAPTER *, char *with_descriptors); // a hexadecimal flag, or null. TRUE
int ShowTXDInfo(VSMP_ADAPTER *, u32 fid);                // FALSE: no such frame, or the firmware does not answer
