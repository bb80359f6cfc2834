// The choice of a channel by measurement.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

u8 APAutoSelectChannel(VSMP_ADAPTER *, u32 algorithm, u8 is_5g); // 0: none
void AutoChSelInit(VSMP_ADAPTER *);
void AutoChSelRelease(VSMP_ADAPTER *);
u8 QLAPAutoSelectChannel(VSMP_ADAPTER *, u32 algorithm, u8 is_5g); // this chip's way
void AutoChannelSelCheck(VSMP_ADAPTER *);                          // once a second: is it time for another choice?

void AutoChSelUpdateChannel(VSMP_ADAPTER *, u8 channel, u8 is_5g); // all BSSs of the band take it
void AutoChBssTableInit(VSMP_ADAPTER *);
void AutoChBssTableDestroy(VSMP_ADAPTER *);
void ChannelInfoInit(VSMP_ADAPTER *);
void ChannelInfoDestroy(VSMP_ADAPTER *);

// --- a survey that measures the channels on its way -----------------------------------------------------------------
struct BCN_IE_LIST;
struct WDEV;
int AutoChSelScanRunning(VSMP_ADAPTER *);
void APAutoChannelInit(VSMP_ADAPTER *, WDEV *);                            // nothing is measured yet
void UpdateChannelInfo(VSMP_ADAPTER *, u8 channel, u32 algorithm, WDEV *); // the channel was listened to long enough
void AutoChBssHeard(VSMP_ADAPTER *, const BCN_IE_LIST *, s8 rssi);         // counts each BSS of the channel once
u8 SelectBestChannel(VSMP_ADAPTER *, u32 algorithm, WDEV *);
