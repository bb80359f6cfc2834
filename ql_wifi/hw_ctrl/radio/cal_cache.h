// Calibration results, kept for the life of the adapter: a firmware that starts again need not calibrate anew.
#pragma once

#include "ql_wifi/records/cal_cache.h"

struct VSMP_ADAPTER;

int rlmCalCacheInit(VSMP_ADAPTER *, RLM_CAL_CACHE **); // 1, or 0 without memory
int rlmCalCacheDeinit(RLM_CAL_CACHE **);               // 1, or 0 when there was none
int rlmCalCacheDone(const RLM_CAL_CACHE *);            // TRUE: all that a start needs

// An event's payload into the cache. 1, or 0 when it is not one or there is no cache.
int RlmCalCacheTxLpfInfo(RLM_CAL_CACHE *, const void *payload, u32 len);
int RlmCalCacheTxIqInfo(RLM_CAL_CACHE *, const void *payload, u32 len);
int RlmCalCacheTxDcInfo(RLM_CAL_CACHE *, const void *payload, u32 len);
int RlmCalCacheRxFiInfo(RLM_CAL_CACHE *, const void *payload, u32 len);
int RlmCalCacheRxFdInfo(RLM_CAL_CACHE *, const void *payload, u32 len);

// The payload of a restore command: its length, or 0 without one. The caller frees it.
u32 TxLpfCalInfoAlloc(VSMP_ADAPTER *, const RLM_CAL_CACHE *, void **payload);
u32 TxIqCalInfoAlloc(VSMP_ADAPTER *, const RLM_CAL_CACHE *, void **payload);
u32 TxDcCalInfoAlloc(VSMP_ADAPTER *, const RLM_CAL_CACHE *, void **payload);
u32 RxFiCalInfoAlloc(VSMP_ADAPTER *, const RLM_CAL_CACHE *, void **payload);
u32 RxFdCalInfoAlloc(VSMP_ADAPTER *, const RLM_CAL_CACHE *, void **payload, u32 channel_group);
u32 RlmPorCalInfoAlloc(VSMP_ADAPTER *, const RLM_CAL_CACHE *, void **payload);

void rlmCalCacheStatus(const RLM_CAL_CACHE *);
void rlmCalCacheDump(const RLM_CAL_CACHE *);
