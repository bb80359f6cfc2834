// The software transmit queues and what empties them.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void VSMPDeQueuePacket(VSMP_ADAPTER *, u8 in_irq, u8 queue, u8 wcid, u32 max); // queue 4: all, WCID_NONE: all
