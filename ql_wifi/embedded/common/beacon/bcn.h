// Beacons: their frames and how they reach the chip.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct BCN_BUF;
struct WDEV;

int LeadTimeForBcn(VSMP_ADAPTER *, WDEV *); // a BSS starts to send beacons; 1: there is no memory for one
int bcn_buf_init(VSMP_ADAPTER *, WDEV *);   // 0, or 1 without memory
void bcn_buf_deinit(VSMP_ADAPTER *, BCN_BUF *);

enum : u32 { // why a beacon is rebuilt
    BCN_REASON_STATE_CHANGE = 0,
    BCN_REASON_IE_CHANGE = 1, // later, by the thread that programs the chip
    BCN_REASON_RENEW_ALL = 2,
    BCN_REASON_PERIODIC = 3,
};
void UpdateBeaconHandler(VSMP_ADAPTER *, WDEV *, u32 reason);
void MakeBeacon(VSMP_ADAPTER *, WDEV *, u8 is_periodic);
void retry_refused_beacon_updates(VSMP_ADAPTER *, u8 band); // once a second: those that the firmware did not take
// Narrows a network to 20 MHz, or gives it back the HT width and the secondary channel that it is configured for. The
// caller updates the beacon.
void narrow_or_restore_ht_width(WDEV *, bool narrow);
// In the command thread: gives 2.4 GHz its 40 MHz back, unless these disturb another network again.
void restore_40mhz_on_2g_if_allowed(VSMP_ADAPTER *);
// True: a station on 2.4 GHz does not tolerate 40 MHz, and CommonCfg.bBssCoexEnable says that this counts.
bool must_avoid_40mhz_for_station(const VSMP_ADAPTER *);
int BeaconTransmitRequired(VSMP_ADAPTER *, const WDEV *);

void BcnCheck(VSMP_ADAPTER *, u8 band); // every 100 ms: checks that beacons are sent
void dump_bcn_debug_info(VSMP_ADAPTER *, u32 band);
