#include "ql_wifi/hw_ctrl/radio/cal_cache.h"

#include "ql_wifi/os/linux/memory.h"
#include "tests/fixtures/bare_adapter.h"

#include <gtest/gtest.h>

// Calibration results come from firmware events. An event with a wrong size or channel group must not overwrite other
// results.
TEST(CalCache, StoresResultsOfValidSizeAndReturnsThem)
{
    BareAdapter board;
    VSMP_ADAPTER *pAd = board.pAd;
    RLM_CAL_CACHE *cache;
    ASSERT_EQ(1, rlmCalCacheInit(pAd, &cache));

    std::vector<u8> rxfi(sizeof(RXFI_CAL_INFO_T), 0x11);
    EXPECT_EQ(0, RlmCalCacheRxFiInfo(cache, nullptr, sizeof(RXFI_CAL_INFO_T)));
    EXPECT_EQ(1, RlmCalCacheRxFiInfo(cache, rxfi.data(), u32(rxfi.size())));
    EXPECT_EQ(0, RlmCalCacheTxDcInfo(nullptr, rxfi.data(), sizeof(TXDC_CAL_INFO_T)));
    EXPECT_EQ(0, RlmCalCacheTxIqInfo(cache, rxfi.data(), u32(rxfi.size())));

    RXFD_CAL_INFO_T rxfd{};
    for (u32 group = 0; group <= CAL_GROUP_NUM; group++) {
        EXPECT_FALSE(group < CAL_GROUP_NUM && rlmCalCacheDone(cache));
        rxfd.channel_group = group;
        rxfd.data[1343] = u8(group);
        EXPECT_EQ(group < CAL_GROUP_NUM, RlmCalCacheRxFdInfo(cache, &rxfd, sizeof rxfd));
    }
    EXPECT_TRUE(rlmCalCacheDone(cache)); // the cache is complete without the transmitter's results
    EXPECT_EQ(0x1FF8u, cache->done);

    void *payload;
    EXPECT_EQ(0u, TxLpfCalInfoAlloc(pAd, cache, &payload));
    EXPECT_EQ(0u, RxFdCalInfoAlloc(pAd, cache, &payload, CAL_GROUP_NUM));
    ASSERT_EQ(1352u, RxFdCalInfoAlloc(pAd, cache, &payload, 8));
    EXPECT_EQ(8, static_cast<RXFD_CAL_INFO_T *>(payload)->data[1343]);
    os_free_mem(payload);
    ASSERT_EQ(4u, RlmPorCalInfoAlloc(pAd, nullptr, &payload));
    EXPECT_EQ(1, *static_cast<u8 *>(payload));
    os_free_mem(payload);

    rlmCalCacheStatus(cache);
    EXPECT_TRUE(board.kernel.logged("TxLPF Cal Done::(F)"));
    EXPECT_TRUE(board.kernel.logged("RxFD(8) Cal Done::(T)"));
    EXPECT_EQ(1, rlmCalCacheDeinit(&cache));
    EXPECT_EQ(0, rlmCalCacheDeinit(&cache));
}
