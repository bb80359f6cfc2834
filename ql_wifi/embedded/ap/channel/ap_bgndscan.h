// Background scan: the second receive path measures how busy other channels are, while the BSSs stay on theirs. The
// BSSs can then switch to the best channel.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void BackgroundScanInit(VSMP_ADAPTER *);
void BackgroundScanDeInit(VSMP_ADAPTER *);
// type: BGND_SCAN_*. BGND_SCAN_NONE ends a running scan.
void BackgroundScanStart(VSMP_ADAPTER *, u32 type);
// Queues a message (BGND_SCAN_MSG_*) for the state machine of the background scan. type: BGND_SCAN_*, for a start
// message. Returns false if the queue is full.
bool post_bgnd_scan_message(VSMP_ADAPTER *, u32 message, u32 type = 0);
int BackgroundScanTest(VSMP_ADAPTER *, u32 channel_word, u32 path_word);
// Ends the beamforming of all stations for a scan, or restores it.
void BfSwitch(VSMP_ADAPTER *, u8 on);
// Called once a second. Measures the noise, and starts a scan if there is too much.
void ChannelQualityDetection(VSMP_ADAPTER *);

void BuildBgndScanChList(VSMP_ADAPTER *);
u8 BgndSelectBestChannel(VSMP_ADAPTER *); // returns the quietest channel, or 0 if all are skipped
void GenerateGroupChannelList(VSMP_ADAPTER *);
