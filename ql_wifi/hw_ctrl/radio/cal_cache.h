// Cache of the firmware's calibration results. It exists as long as the adapter, so that the firmware need not
// calibrate again after a restart.
#pragma once

#include "ql_wifi/records/cal_cache.h"

struct VSMP_ADAPTER;

bool rlmCalCacheInit(VSMP_ADAPTER *, RLM_CAL_CACHE **); // returns true, or false if there is no memory
bool rlmCalCacheDeinit(RLM_CAL_CACHE **);               // returns true, or false if there was no cache
bool rlmCalCacheDone(const RLM_CAL_CACHE *);            // True: the cache has all results that a firmware start needs

// These functions store the payload of a calibration event in the cache. They return true, or false if the payload is
// invalid or there is no cache.
bool RlmCalCacheTxLpfInfo(RLM_CAL_CACHE *, const void *payload, u32 len);
bool RlmCalCacheTxIqInfo(RLM_CAL_CACHE *, const void *payload, u32 len);
bool RlmCalCacheTxDcInfo(RLM_CAL_CACHE *, const void *payload, u32 len);
bool RlmCalCacheRxFiInfo(RLM_CAL_CACHE *, const void *payload, u32 len);
bool RlmCalCacheRxFdInfo(RLM_CAL_CACHE *, const void *payload, u32 len);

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
