// Keys of stations that were here before.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void VSMPMaintainPMKIDCache(VSMP_ADAPTER *);                                           // once a second: old ones go
s32 VSMPValidatePMKIDCache(VSMP_ADAPTER *, u8 apidx, const u8 *addr, const u8 *pmkid); // its place, or -1
