// Calibration results, kept over a restart of the firmware.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct RLM_CAL_CACHE;

int rlmCalCacheInit(VSMP_ADAPTER *, RLM_CAL_CACHE **); // 1, or 0 without memory
int rlmCalCacheDeinit(RLM_CAL_CACHE **);
int rlmCalCacheDone(const RLM_CAL_CACHE *);
