#include "ql_wifi/embedded/ap/stations/ap_pmkid.h"

#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/adapter.h"

s32 VSMPSearchPMKIDCache(VSMP_ADAPTER *pAd, u8 apidx, const u8 *addr)
{
    for (u32 i = 0; i < MAX_PMKID_CACHE; i++) {
        const PMKID_CACHE_ENTRY &entry = pAd->ApCfg.PMKIDCache[i];
        if (!entry.Valid || entry.BssIndex != apidx || !os_equal_mem(entry.MAC, addr, ADDR_LEN))
            continue;
        LOG(LOG_SEC, LOG_TRACE, "%s():%pM cache(%d) from IF(vn%d)\n", __func__, addr, i, apidx);
        return s32(i);
    }
    LOG(LOG_SEC, LOG_TRACE, "%s(): - IF(%d) not found\n", __func__, apidx);
    return -1;
}

s32 VSMPValidatePMKIDCache(VSMP_ADAPTER *pAd, u8 apidx, const u8 *addr, const u8 *pmkid)
{
    const s32 idx = VSMPSearchPMKIDCache(pAd, apidx, addr);
    const PMKID_CACHE_ENTRY *entry = idx < 0 ? nullptr : &pAd->ApCfg.PMKIDCache[idx];
    return entry && os_equal_mem(entry->PMKID, pmkid, sizeof entry->PMKID) ? idx : -1;
}

static PMKID_CACHE_ENTRY *entry_for_new_pmk(std::span<PMKID_CACHE_ENTRY> cache)
{
    const u32 now = VSMP_GetCurrentSystemTime(nullptr);
    PMKID_CACHE_ENTRY *oldest = &cache[0];
    for (PMKID_CACHE_ENTRY &entry : cache) {
        if (!entry.Valid)
            return &entry;
        if (now - entry.AddTime > now - oldest->AddTime)
            oldest = &entry;
    }
    LOG(LOG_SEC, LOG_WARN, "%s():Cache full, replace oldest(%d)\n", "VSMPAddPMKIDCache", s32(oldest - cache.data()));
    return oldest;
}

s32 VSMPAddPMKIDCache(VSMP_ADAPTER *pAd, u8 apidx, const u8 *addr, const u8 *pmkid, const u8 *pmk)
{
    const std::span<PMKID_CACHE_ENTRY> cache = pAd->ApCfg.PMKIDCache;
    const s32 known = VSMPSearchPMKIDCache(pAd, apidx, addr);
    if (known >= 0)
        LOG(LOG_SEC, LOG_TRACE, "%s(): cache found and renew it(%d)\n", __func__, known);
    PMKID_CACHE_ENTRY *entry = known >= 0 ? &cache[u32(known)] : entry_for_new_pmk(cache);
    const s32 idx = s32(entry - cache.data());

    entry->Valid = TRUE;
    entry->BssIndex = apidx;
    entry->AddTime = VSMP_GetCurrentSystemTime(nullptr);
    os_move_mem(entry->MAC, addr, ADDR_LEN);
    os_move_mem(entry->PMKID, pmkid, sizeof entry->PMKID);
    os_move_mem(entry->PMK, pmk, sizeof entry->PMK);
    LOG(LOG_SEC, LOG_TRACE, "%s(): add %pM cache(%d) for vn%d\n", __func__, addr, idx, apidx);
    return idx;
}

void VSMPDeletePMKIDCache(VSMP_ADAPTER *pAd, u8 apidx, s32 idx)
{
    if (idx < 0 || u32(idx) >= MAX_PMKID_CACHE)
        return;
    PMKID_CACHE_ENTRY &entry = pAd->ApCfg.PMKIDCache[idx];
    if (!entry.Valid || entry.BssIndex != apidx)
        return;
    entry.Valid = FALSE;
    os_zero_mem(entry.PMK, sizeof entry.PMK);
    LOG(LOG_SEC, LOG_TRACE, "%s():(IF(%d), del PMKID CacheIdx=%d\n", __func__, apidx, idx);
}

void delete_cached_pmks(VSMP_ADAPTER *pAd, u8 apidx)
{
    for (u32 i = 0; i < MAX_PMKID_CACHE; i++)
        VSMPDeletePMKIDCache(pAd, apidx, s32(i));
}

void VSMPMaintainPMKIDCache(VSMP_ADAPTER *pAd)
{
    const u32 now = VSMP_GetCurrentSystemTime(nullptr);
    for (u32 i = 0; i < MAX_PMKID_CACHE; i++) {
        const PMKID_CACHE_ENTRY &entry = pAd->ApCfg.PMKIDCache[i];
        if (entry.Valid && s32(entry.AddTime + pAd->ApCfg.MBSSID[entry.BssIndex].PMKCachePeriod - now) < 0)
            VSMPDeletePMKIDCache(pAd, entry.BssIndex, s32(i));
    }
}
