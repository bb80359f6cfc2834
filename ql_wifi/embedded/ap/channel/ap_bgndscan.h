// Scans beside the traffic, and channels that wait for their radar check.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void BackgroundScanInit(VSMP_ADAPTER *);
void BackgroundScanDeInit(VSMP_ADAPTER *);
void BfSwitch(VSMP_ADAPTER *, u8 on);         // beamforming rests during a scan
void ChannelQualityDetection(VSMP_ADAPTER *); // once a second
