/*
 * Init returns 1 without storing a cache pointer; done always answers FALSE.
 */
#include "ql_wifi/hw_ctrl/rlm_cal_cache.h"

int rlmCalCacheInit(VSMP_ADAPTER *, RLM_CAL_CACHE **) { return 1; }
int rlmCalCacheDeinit(RLM_CAL_CACHE **) { return 0; }
int rlmCalCacheDone(const RLM_CAL_CACHE *) { return FALSE; }
