// How busy the channel is, and the alarm when it is too busy.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct QLOAD_CTRL;

void QBSS_LoadInit(VSMP_ADAPTER *);
void QBSS_LoadUpdate(VSMP_ADAPTER *, u32 now); // with each beacon; ticks, or 0
void QBSS_LoadStatusClear(VSMP_ADAPTER *, u8 channel);
u32 QBSS_LoadElementAppend(VSMP_ADAPTER *, u8 *out, const QLOAD_CTRL *); // 7 bytes, or 0 while it is off

// --- the alarm: the first band's alone ------------------------------------------------------------------------------
void QBSS_LoadAlarmReset(VSMP_ADAPTER *); // also after another beacon period
void QBSS_LoadAlarmResume(VSMP_ADAPTER *);
u8 QBSS_LoadIsAlarmIssued(VSMP_ADAPTER *); // clears the flag, too
int QBSS_LoadIsBusyTimeAccepted(VSMP_ADAPTER *, u32 busy_time);
