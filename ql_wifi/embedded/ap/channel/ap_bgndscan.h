// Background scan: the second receive path measures how busy other channels are, while the BSSs stay on their channel.
// The BSSs can then switch to the best channel.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void BackgroundScanInit(VSMP_ADAPTER *);
void BackgroundScanDeInit(VSMP_ADAPTER *);
// Starts a scan of this type (BGND_SCAN_*), unless a background scan or a CAC for zero wait is running. BGND_SCAN_NONE
// ends a running scan.
void BackgroundScanStart(VSMP_ADAPTER *, u32 type);
// Queues a message (BGND_SCAN_MSG_*) for the state machine of the background scan. type: BGND_SCAN_*, for a start
// message. Returns false if the queue is full.
bool post_bgnd_scan_message(VSMP_ADAPTER *, u32 message, u32 type = 0);
Status BackgroundScanTest(VSMP_ADAPTER *, u32 channel_word, u32 path_word);
// Switches beamforming off for all stations while the second receive path is on another channel, and on again
// afterwards.
void BfSwitch(VSMP_ADAPTER *, u8 on);
// Called once a second. Measures the noise on the channel: strong noise starts a scan if DriverTriggerSupport is set.
// Also continues a partial scan.
void ChannelQualityDetection(VSMP_ADAPTER *);

void BuildBgndScanChList(VSMP_ADAPTER *);
u8 BgndSelectBestChannel(VSMP_ADAPTER *); // returns the quietest channel, or 0 if all channels are skipped
void GenerateGroupChannelList(VSMP_ADAPTER *);
