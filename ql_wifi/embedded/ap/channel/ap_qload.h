// Channel load: measures how busy the channel is, for the BSS Load element of beacons. If the channel is too busy for
// some time, an alarm narrows the BSSs to 20 MHz, or selects another channel.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct QLOAD_CTRL;

void QBSS_LoadInit(VSMP_ADAPTER *);
void QBSS_LoadUpdate(VSMP_ADAPTER *, u32 now); // called once per beacon period; now: ticks, or 0 if not known
void QBSS_LoadStatusClear(VSMP_ADAPTER *, u8 channel);
// Writes the BSS Load element. Returns its length of 7 bytes, or 0 while the measurement is off.
u32 QBSS_LoadElementAppend(VSMP_ADAPTER *, u8 *out, const QLOAD_CTRL *);

// --- alarm, on the first band only ----------------------------------------------------------------------------------
// Resets the alarm and its threshold. Also called when the beacon period has changed.
void QBSS_LoadAlarmReset(VSMP_ADAPTER *);
void QBSS_LoadAlarmResume(VSMP_ADAPTER *);
// Returns true if a BSS was narrowed to 20 MHz since the last call, because the channel was too busy.
bool QBSS_LoadIsAlarmIssued(VSMP_ADAPTER *);
bool QBSS_LoadIsBusyTimeAccepted(VSMP_ADAPTER *, u32 busy_time);
