// The choice of a channel by measurement.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct BCN_IE_LIST;
struct CHANNELINFO;
struct VSMP_ADAPTER;
struct WDEV;

u8 APAutoSelectChannel(VSMP_ADAPTER *, u32 algorithm, u8 is_5g);   // listens to each channel; 0: none
u8 QLAPAutoSelectChannel(VSMP_ADAPTER *, u32 algorithm, u8 is_5g); // this chip's way
void AutoChSelUpdateChannel(VSMP_ADAPTER *, u8 channel, u8 is_5g); // all BSSs of the band take it

// Tunes the radio to this channel and its width: for a visit ("scan"), or to stay.
void AutoChSelSwitchChannel(VSMP_ADAPTER *, const CHANNELINFO &, u8 scan);

// --- a survey that measures the channels on its way -----------------------------------------------------------------
void APAutoChannelInit(VSMP_ADAPTER *, WDEV *);                            // nothing is measured yet
void UpdateChannelInfo(VSMP_ADAPTER *, u8 channel, u32 algorithm, WDEV *); // notes what was measured on this channel
void store_bss_heard_on_channel(VSMP_ADAPTER *, const BCN_IE_LIST *, s8 rssi); // counts each BSS of the channel once
u8 SelectBestChannel(VSMP_ADAPTER *, u32 algorithm, WDEV *);

// --- a machine that goes from channel to channel by itself, and moves the band to the quietest ----------------------
void AutoChSelInit(VSMP_ADAPTER *);
void AutoChSelRelease(VSMP_ADAPTER *);
int AutoChSelScanStart(VSMP_ADAPTER *, WDEV *); // FALSE: it can't begin
int AutoChSelScanRunning(VSMP_ADAPTER *);
void AutoChannelSelCheck(VSMP_ADAPTER *); // once a second: begins another choice when its time has come
