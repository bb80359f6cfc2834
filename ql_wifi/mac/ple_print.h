// Prints the state of the packet list engine (PLE): which queues of the chip contain frames, and the descriptors of
// these frames.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// with_descriptors: null or a hexadecimal number. If the number is not 0, the descriptors are printed as well. Always
// returns TRUE.
int ShowPLEInfo(VSMP_ADAPTER *, char *with_descriptors);
int ShowTXDInfo(VSMP_ADAPTER *, u32 fid); // returns FALSE if there is no such frame, or if the firmware doesn't answer
