// Beacons on and off, the times at which additional BSSs send theirs, and the clock they go by.
#pragma once

#include "ql_wifi/records/adapter.h"

// Around work on another channel. Off: the BSSs on the band of the interface, or all without one. On: all.
int Ql5290DisableBcnSntReq(VSMP_ADAPTER *, WDEV *);
int Ql5290EnableBcnSntReq(VSMP_ADAPTER *, WDEV *);

// An additional BSS, 1 to 15, beacons a fixed time after the main one.
int QlDmacSetExtMbssEnableCR(VSMP_ADAPTER *, u8 mbss_idx, u8 enable);
int QlDmacSetMbssHwCRSetting(VSMP_ADAPTER *, u8 mbss_idx, u8 enable);
int QlAsicSetMbssLPOffset(VSMP_ADAPTER *, u8 mbss_idx, u8 enable);
int QlDmacSetExtTTTTHwCRSetting(VSMP_ADAPTER *, u8 idx, u8 enable);
int QlAsicSetExtTTTTLPOffset(VSMP_ADAPTER *, u8 idx, u8 enable);

int QlAsicGetTsfTimeByDriver(VSMP_ADAPTER *, u32 *high, u32 *low);
