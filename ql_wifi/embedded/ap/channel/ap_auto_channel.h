// Automatic channel selection: measures the channels of a band, counts the access points on them, and selects the best
// channel by the rules in auto_channel_rules.h.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct BCN_IE_LIST;
struct CHANNELINFO;
struct VSMP_ADAPTER;
struct WDEV;

// Measures the channels of the band, and returns the best one. With CHOOSE_ANY on 5 GHz, measures nothing and returns a
// random channel. 0: no channel can be selected. algorithm: CHOOSE_*
u8 APAutoSelectChannel(VSMP_ADAPTER *, u32 algorithm, u8 is_5g);
// Implements APAutoSelectChannel() for this chip.
u8 QLAPAutoSelectChannel(VSMP_ADAPTER *, u32 algorithm, u8 is_5g);
void AutoChSelUpdateChannel(VSMP_ADAPTER *, u8 channel, u8 is_5g); // sets the channel of all BSSs of the band

// Tunes the radio to a channel, with the width in CHANNELINFO. scan: TRUE to measure the channel, FALSE to operate on
// it.
void AutoChSelSwitchChannel(VSMP_ADAPTER *, const CHANNELINFO &, u8 scan);

// --- selection during a normal scan (ap_scan.cpp) -------------------------------------------------------------------
void APAutoChannelInit(VSMP_ADAPTER *, WDEV *); // clears the last results, and begins to measure the first channel
// Stores the measurement of this channel, and begins the measurement of the next channel.
void UpdateChannelInfo(VSMP_ADAPTER *, u8 channel, u32 algorithm, WDEV *);
// Adds the BSS of a beacon to the results if the beacon was received on the measured channel. Each BSS counts once.
void store_bss_heard_on_channel(VSMP_ADAPTER *, const BCN_IE_LIST *, s8 rssi);
u8 SelectBestChannel(VSMP_ADAPTER *, u32 algorithm, WDEV *);

// --- selection by busy time: a state machine measures each channel, then switches the band to the best one ----------
void AutoChSelInit(VSMP_ADAPTER *);
void AutoChSelRelease(VSMP_ADAPTER *);
bool AutoChSelScanStart(VSMP_ADAPTER *, WDEV *); // returns false if no scan can begin now
bool AutoChSelScanRunning(VSMP_ADAPTER *);
// Called once a second. Starts a channel selection each time ACSCheckTime has passed, unless the band has associated
// stations, or a client link that needs the channel.
void AutoChannelSelCheck(VSMP_ADAPTER *);
