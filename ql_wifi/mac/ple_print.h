// Prints the state of the packet list engine (PLE): which queues of the chip contain frames, and the descriptor of the
// first frame in each queue.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// with_descriptors: null or a hexadecimal number. If the number is not 0, also prints the descriptor of the first frame
// in each queue. Always returns true.
bool ShowPLEInfo(VSMP_ADAPTER *, char *with_descriptors);
bool ShowTXDInfo(VSMP_ADAPTER *, u32 fid); // returns false for a fid above 0xFFE, or if the firmware doesn't answer
