// The queue of management messages and the thread that runs them.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

int MlmeInit(VSMP_ADAPTER *); // 0 or a status
void MlmeHalt(VSMP_ADAPTER *);
s8 VSMPMaxRssi(VSMP_ADAPTER *, s8 rssi0, s8 rssi1, s8 rssi2);
s8 VSMPMinSnr(VSMP_ADAPTER *, s8 snr0, s8 snr1);

// Data rests while the radio is on another channel.
void VSMPSuspendMsduTransmission(VSMP_ADAPTER *, WDEV *);
void VSMPResumeMsduTransmission(VSMP_ADAPTER *, WDEV *);
