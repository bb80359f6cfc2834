// The software transmit queues and what empties them.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct TR_ENTRY;
struct WDEV;

void VSMPDeQueuePacket(VSMP_ADAPTER *, u8 in_irq, u8 queue, u8 wcid, u32 max); // queue 4: all, WCID_NONE: all

// TRUE to send. Marks the packet and finds its priority and queue.
int VSMPCheckEtherType(VSMP_ADAPTER *, NDIS_PACKET *, TR_ENTRY *, WDEV *, u8 *user_priority, u8 *que_idx);
