#include "ql_wifi/embedded/common/wps/wsc_pin.h"

#include "ql_wifi/records/adapter.h"
#include "tests/fixtures/bare_adapter.h"

#include <gtest/gtest.h>

TEST(WscPin, GeneratedPinsHaveValidChecksum)
{
    EXPECT_EQ(0u, ComputeChecksum(1234567));
    EXPECT_EQ(0u, ComputeChecksum(0));

    BareAdapter board;
    VSMP_ADAPTER *pAd = board.pAd;
    const u8 mac[] = {0x12, 1, 2, 3, 0x34, 0x56}, other[] = {0x12, 4, 5, 6, 0x34, 0x56},
             link[] = {0xFE, 0, 0, 0, 0xDC, 0xBA};
    std::copy(mac, mac + 6, pAd->ApCfg.MBSSID[1].wdev.if_addr);
    std::copy(other, other + 6, pAd->ApCfg.MBSSID[2].wdev.if_addr);
    std::copy(link, link + 6, pAd->ApCfg.ApCliTab[1].wdev.if_addr);
    EXPECT_EQ(0x123456u, GenerateWpsPinCode(pAd, FALSE, 1) / 10);
    EXPECT_EQ(GenerateWpsPinCode(pAd, FALSE, 1), GenerateWpsPinCode(pAd, FALSE, 2));
    EXPECT_EQ(0xFEDCBA % 10'000'000u, GenerateWpsPinCode(pAd, TRUE, 1) / 10);

    EXPECT_NE(WscRandomGeneratePinCode(pAd), WscRandomGeneratePinCode(pAd));
    for (u32 i = 0; i < 100; i++) {
        const u32 pin = WscRandomGeneratePinCode(pAd);
        EXPECT_TRUE(ValidateChecksum(pin)) << pin;
        EXPECT_FALSE(ValidateChecksum(pin % 10 == 9 ? pin - 1 : pin + 1)) << pin;
        EXPECT_GT(100'000'000u, pin);
        EXPECT_GT(10'000u, WscRandomGen4digitPinCode(pAd));
    }

    WSC_CTRL &wsc = pAd->ApCfg.MBSSID[1].WscControl;
    wsc.Wsc4digitPinCode = TRUE;
    for (u32 i = 0; i < 100'000; i++) {
        generate_own_pin(pAd, &wsc);
        ASSERT_NE(0u, wsc.WscEnrolleePinCode) << "it would stand for a pushed button";
    }
}
