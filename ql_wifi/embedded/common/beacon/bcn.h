// Composes the beacons of each BSS and passes them to the chip. When a band sends no beacons, BcnCheck() logs an error.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct BCN_BUF;
struct WDEV;

// Starts to send a BSS's beacons. If memory is short, the BSS sends none, and check_wdev_accepted_by_fw() fails.
void LeadTimeForBcn(VSMP_ADAPTER *, WDEV *);
Status bcn_buf_init(VSMP_ADAPTER *, WDEV *); // fails if there is no memory
void bcn_buf_deinit(VSMP_ADAPTER *, BCN_BUF *);

enum : u32 { // reasons to rebuild a beacon
    BCN_REASON_STATE_CHANGE = 0,
    BCN_REASON_IE_CHANGE = 1, // an element has changed: the thread that programs the chip rebuilds the beacon later
    BCN_REASON_RENEW_ALL = 2,
    BCN_REASON_PERIODIC = 3,
};
void UpdateBeaconHandler(VSMP_ADAPTER *, WDEV *, u32 reason);
void MakeBeacon(VSMP_ADAPTER *, WDEV *, u8 is_periodic);
// Narrows a BSS to 20 MHz, or restores its configured HT width and secondary channel. The caller updates the beacon.
void narrow_or_restore_ht_width(WDEV *, bool narrow);
// Restores 40 MHz on 2.4 GHz, unless a neighbouring BSS or a station still does not tolerate 40 MHz, or a factory test
// runs. Called in the command thread.
void restore_40mhz_on_2g_if_allowed(VSMP_ADAPTER *);
// True: a station on 2.4 GHz does not tolerate 40 MHz, and CommonCfg.bBssCoexEnable requires the BSSs to respect this.
bool must_avoid_40mhz_for_station(const VSMP_ADAPTER *);
bool BeaconTransmitRequired(VSMP_ADAPTER *, const WDEV *);

// Logs an error if the band sends no beacons. Called every 100 ms.
void BcnCheck(VSMP_ADAPTER *, u8 band);
void dump_bcn_debug_info(VSMP_ADAPTER *, u32 band);
