#include "ql_wifi/embedded/ap/stations/ap_pmkid.h"

#include "ql_wifi/os/linux/time.h"
#include "tests/fixtures/bare_adapter.h"

#include <gtest/gtest.h>

TEST(PmkidCache, FullCacheReplacesOldestEntryThoughTicksWrap)
{
    BareAdapter board;
    VSMP_ADAPTER *pAd = board.pAd;
    const u8 pmkid[16] = {7}, other[16] = {8}, pmk[32] = {9};
    const auto addr = [](u32 n) { return std::array<u8, 6>{2, 0, 0, 0, 0, u8(n)}; };
    for (u32 n = 0; n < MAX_PMKID_CACHE; n++)
        EXPECT_EQ(s32(n), VSMPAddPMKIDCache(pAd, 0, addr(n).data(), pmkid, pmk));
    const u32 now = VSMP_GetCurrentSystemTime(nullptr);
    pAd->ApCfg.PMKIDCache[5].AddTime = now - 3; // this time may be before the last wrap of the tick counter
    pAd->ApCfg.PMKIDCache[9].AddTime = now - 0x7000'0000;

    EXPECT_EQ(9, VSMPAddPMKIDCache(pAd, 1, addr(3).data(), pmkid, pmk)) << "another BSS: another entry";
    EXPECT_EQ(3, VSMPAddPMKIDCache(pAd, 0, addr(3).data(), other, pmk)) << "renewed in its place";
    EXPECT_EQ(-1, VSMPValidatePMKIDCache(pAd, 0, addr(3).data(), pmkid));
    EXPECT_EQ(3, VSMPValidatePMKIDCache(pAd, 0, addr(3).data(), other));
    EXPECT_EQ(-1, VSMPSearchPMKIDCache(pAd, 0, addr(9).data()));

    pAd->ApCfg.MBSSID[0].PMKCachePeriod = 2;
    pAd->ApCfg.MBSSID[1].PMKCachePeriod = 2;
    VSMPMaintainPMKIDCache(pAd);
    EXPECT_EQ(-1, VSMPSearchPMKIDCache(pAd, 0, addr(5).data()));
    EXPECT_EQ(0, pAd->ApCfg.PMKIDCache[5].PMK[0]);
    EXPECT_EQ(3, VSMPSearchPMKIDCache(pAd, 0, addr(3).data()));
    VSMPDeletePMKIDCache(pAd, 1, 3); // the entry belongs to BSS 0, not to BSS 1
    EXPECT_EQ(3, VSMPSearchPMKIDCache(pAd, 0, addr(3).data()));
}
