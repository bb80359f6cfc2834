// Starts and stops the BSSs of the access point: all, those of one band, or a single one. Each start of a BSS passes
// through APStartUpForMbss().
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MBSS_ENTRY;
struct WDEV;

// Called when the card opens: initializes what all BSSs share, and starts the main BSS.
void vsmp_ap_init(VSMP_ADAPTER *);
void vsmp_ap_exit(VSMP_ADAPTER *);
void APShutdown(VSMP_ADAPTER *);

// APStartUp() and APStop() start and stop all BSSs. APStartUpByRf() and APStopByRf() start and stop those of some bands
// (rf: RF_CAP_*). Don't call them from the management task: a stop waits until that task has disconnected the client
// links.
void APStartUp(VSMP_ADAPTER *);
void APStop(VSMP_ADAPTER *);
void APStartUpByRf(VSMP_ADAPTER *, u8 rf);
void APStopByRf(VSMP_ADAPTER *, u8 rf);
// True: the firmware has accepted every open BSS of these bands. May sleep.
bool are_bsses_accepted_by_fw(VSMP_ADAPTER *, u8 rf);

void APStartUpForMain(VSMP_ADAPTER *);
// Starts a BSS whose interface is open. check_wdev_accepted_by_fw() tells later whether the start succeeded.
void APStartUpForMbss(VSMP_ADAPTER *, MBSS_ENTRY *);
// Sets up the radio for an interface that starts: a CAC if the channel needs one, power limits, channel width, channel,
// and radar detectors. Does nothing while a channel switch is announced, since the band restarts at the end of the
// switch.
void set_up_radio_and_dfs(VSMP_ADAPTER *, const WDEV *);
// Disables WPS for a hidden BSS, and for a BSS whose only ciphers are WEP or TKIP. Enables WPS for any other BSS. Does
// nothing without WPS 2.0 (bEnableWpsV2).
void update_wps_availability(VSMP_ADAPTER *, MBSS_ENTRY *);
// True: the radio of the interface's band is off, or radar has closed all 5 GHz channels and the non-occupancy period
// of the interface's channel still runs. The interface then starts later, together with its band.
bool is_band_unavailable(VSMP_ADAPTER *, const WDEV &);

// Returns the index of the BSS with this BSSID, or BssidNum if there is no such BSS.
u8 get_apidx_by_addr(const VSMP_ADAPTER *, const u8 *bssid);
