// How busy the channel is, and the alarm when it is too busy.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void QBSS_LoadUpdate(VSMP_ADAPTER *, u32 now); // ticks, or 0
void QBSS_LoadAlarmResume(VSMP_ADAPTER *);
void QBSS_LoadStatusClear(VSMP_ADAPTER *, u8 channel);
