// Cache of the firmware's calibration results. It exists as long as the adapter, so that the firmware need not
// calibrate again after a restart.
#pragma once

#include "ql_wifi/records/cal_cache.h"

struct VSMP_ADAPTER;

int rlmCalCacheInit(VSMP_ADAPTER *, RLM_CAL_CACHE **); // returns 1, or 0 if there is no memory
int rlmCalCacheDeinit(RLM_CAL_CACHE **);               // returns 1, or 0 if there was no cache
int rlmCalCacheDone(const RLM_CAL_CACHE *);            // TRUE: the cache has all results that a firmware start needs

// These functions store the payload of a calibration event in the cache. They return 1, or 0 if the payload is invalid
// or there is no cache.
int RlmCalCacheTxLpfInfo(RLM_CAL_CACHE *, const void *payload, u32 len);
int RlmCalCacheTxIqInfo(RLM_CAL_CACHE *, const void *payload, u32 len);
int RlmCalCacheTxDcInfo(RLM_CAL_CACHE *, const void *payload, u32 len);
int RlmCalCacheRxFiInfo(RLM_CAL_CACHE *, const void *payload, u32 len);
int RlmCalCacheRxFdInfo(RLM_CAL_CACHE *, const void *payload, u32 len);

// These functions allocate the payload of a command that restores a calibration result. They return the length of this
// payload, or 0 if there is no result or no memory. The caller frees the payload. RlmPorCalInfoAlloc() needs no result:
// its payload reports a cold boot.
u32 TxLpfCalInfoAlloc(VSMP_ADAPTER *, const RLM_CAL_CACHE *, void **payload);
u32 TxIqCalInfoAlloc(VSMP_ADAPTER *, const RLM_CAL_CACHE *, void **payload);
u32 TxDcCalInfoAlloc(VSMP_ADAPTER *, const RLM_CAL_CACHE *, void **payload);
u32 RxFiCalInfoAlloc(VSMP_ADAPTER *, const RLM_CAL_CACHE *, void **payload);
u32 RxFdCalInfoAlloc(VSMP_ADAPTER *, const RLM_CAL_CACHE *, void **payload, u32 channel_group);
u32 RlmPorCalInfoAlloc(VSMP_ADAPTER *, const RLM_CAL_CACHE *, void **payload);

void rlmCalCacheStatus(const RLM_CAL_CACHE *);
void rlmCalCacheDump(const RLM_CAL_CACHE *);
