// Switches beacons on and off, sets the times at which additional BSSs send their beacons and TIM frames, and reads the
// TSF timer.
#pragma once

#include "ql_wifi/records/adapter.h"

// A scan stops the beacons, and later starts them again. Ql5290DisableBcnSntReq() stops the beacons on the interface's
// band, or on all bands if the interface is null. Ql5290EnableBcnSntReq() starts the beacons of all BSSs that are up.
// It leaves out a band whose radio is on another channel for a scan.
void Ql5290DisableBcnSntReq(VSMP_ADAPTER *, WDEV *);
void Ql5290EnableBcnSntReq(VSMP_ADAPTER *, WDEV *);

// These functions enable or disable a feature of an additional BSS (index 1 to 15):
// - QlDmacSetExtMbssEnableCR(): the BSS itself
// - QlDmacSetMbssHwCRSetting() and QlAsicSetMbssLPOffset(): the delay of its beacons after those of the main BSS
// - QlDmacSetExtTTTTHwCRSetting() and QlAsicSetExtTTTTLPOffset(): the delay of its TIM frames
void QlDmacSetExtMbssEnableCR(VSMP_ADAPTER *, u8 mbss_idx, u8 enable);
bool QlDmacSetMbssHwCRSetting(VSMP_ADAPTER *, u8 mbss_idx, u8 enable);
bool QlAsicSetMbssLPOffset(VSMP_ADAPTER *, u8 mbss_idx, u8 enable);
bool QlDmacSetExtTTTTHwCRSetting(VSMP_ADAPTER *, u8 idx, u8 enable);
bool QlAsicSetExtTTTTLPOffset(VSMP_ADAPTER *, u8 idx, u8 enable);

void QlAsicGetTsfTimeByDriver(VSMP_ADAPTER *, u32 *high, u32 *low);
