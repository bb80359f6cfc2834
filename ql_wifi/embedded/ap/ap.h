// The access point's start and stop.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MBSS_ENTRY;
struct WDEV;

int vsmp_ap_init(VSMP_ADAPTER *); // at the card's first open: sets up what all BSSs share, and starts the main one
void vsmp_ap_exit(VSMP_ADAPTER *);
void APShutdown(VSMP_ADAPTER *);

// Start and stop all BSSs, or those of one band. Never called from the management task: a stop waits for client links,
// which that task takes down.
void APStartUp(VSMP_ADAPTER *);
void APStop(VSMP_ADAPTER *);
void APStartUpByRf(VSMP_ADAPTER *, u8 rf); // RF_CAP_* of the bands
void APStopByRf(VSMP_ADAPTER *, u8 rf);
int are_bsses_accepted_by_fw(VSMP_ADAPTER *,
                             u8 rf); // FALSE: the firmware did not take all that a start asked for. May sleep

void APStartUpForMain(VSMP_ADAPTER *);
int APStartUpForMbss(VSMP_ADAPTER *, MBSS_ENTRY *); // 0, or 1 without memory for its beacon
// Sets up the radio for an interface that starts: a radar check where needed, power limits, width, channel, detectors.
void set_up_radio_and_dfs(VSMP_ADAPTER *, const WDEV *);
// Switches protected setup off with WEP or TKIP alone, and for a hidden network.
void update_wps_availability(VSMP_ADAPTER *, MBSS_ENTRY *);
// True: its band is off or has no free channel, and the BSS starts later with the band.
bool is_band_unavailable(VSMP_ADAPTER *, const WDEV &);

u8 get_apidx_by_addr(const VSMP_ADAPTER *, const u8 *bssid); // BssidNum: none
