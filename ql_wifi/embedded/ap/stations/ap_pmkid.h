// Keys of stations that logged in by 802.1X before: a station that comes back with its key need not log in again.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// The entry's place in the cache, or -1.
s32 VSMPSearchPMKIDCache(VSMP_ADAPTER *, u8 apidx, const u8 *addr);
s32 VSMPValidatePMKIDCache(VSMP_ADAPTER *, u8 apidx, const u8 *addr, const u8 *pmkid);
// In a full cache the new key replaces the oldest.
s32 VSMPAddPMKIDCache(VSMP_ADAPTER *, u8 apidx, const u8 *addr, const u8 *pmkid, const u8 *pmk);

void VSMPDeletePMKIDCache(VSMP_ADAPTER *, u8 apidx, s32 idx); // if it is that BSS's
void delete_cached_pmks(VSMP_ADAPTER *, u8 apidx);            // all of a BSS that becomes another network
void VSMPMaintainPMKIDCache(VSMP_ADAPTER *);                  // once a second: deletes those older than PMKCachePeriod
