// Cache of the PMKs of stations that have passed an 802.1X authentication. A station that returns with a cached PMK
// needs no new authentication.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// Both functions return the index of the station's cache entry, or -1. VSMPValidatePMKIDCache also returns -1 if the
// entry has another PMKID.
s32 VSMPSearchPMKIDCache(VSMP_ADAPTER *, u8 apidx, const u8 *addr);
s32 VSMPValidatePMKIDCache(VSMP_ADAPTER *, u8 apidx, const u8 *addr, const u8 *pmkid);
// Stores a PMK, and returns the index of its cache entry. In a full cache, the new PMK replaces the oldest.
s32 VSMPAddPMKIDCache(VSMP_ADAPTER *, u8 apidx, const u8 *addr, const u8 *pmkid, const u8 *pmk);

void VSMPDeletePMKIDCache(VSMP_ADAPTER *, u8 apidx, s32 idx); // does nothing if the entry belongs to another BSS
void delete_cached_pmks(VSMP_ADAPTER *, u8 apidx); // deletes all PMKs of the BSS, for example because its SSID changes
// Called once a second. Deletes the PMKs that are older than PMKCachePeriod.
void VSMPMaintainPMKIDCache(VSMP_ADAPTER *);
