// Scans beside the traffic: how busy the other channels are, and whether another one would be better.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void BackgroundScanInit(VSMP_ADAPTER *);
void BackgroundScanDeInit(VSMP_ADAPTER *);
void BackgroundScanStart(VSMP_ADAPTER *, u32 type); // BGND_SCAN_*; BGND_SCAN_NONE ends a running scan
// Sends BGND_SCAN_MSG_* to the scan's state machine, with BGND_SCAN_* as the type of a scan. False: the queue is full.
bool post_bgnd_scan_message(VSMP_ADAPTER *, u32 message, u32 type = 0);
int BackgroundScanTest(VSMP_ADAPTER *, u32 channel_word, u32 path_word);
void BfSwitch(VSMP_ADAPTER *, u8 on);         // beamforming, which is off during a scan
void ChannelQualityDetection(VSMP_ADAPTER *); // once a second

void BuildBgndScanChList(VSMP_ADAPTER *);
u8 BgndSelectBestChannel(VSMP_ADAPTER *); // the quietest one. 0: all are skipped
void GenerateGroupChannelList(VSMP_ADAPTER *);
