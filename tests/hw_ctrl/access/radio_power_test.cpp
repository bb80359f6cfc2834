#include "ql_wifi/hw_ctrl/access/radio_power.h"

#include "ql_wifi/mcu/fw_ids.h"

#include "platform/chip/firmware.h"

#include "tests/fixtures/one_card.h"

#include <gtest/gtest.h>

struct LowPower : testing::Test {
    OneCard card;
    VSMP_ADAPTER *pAd = card.pAd;
    WDEV *wdev = &pAd->ApCfg.MBSSID[0].wdev;

    void SetUp() override { ASSERT_EQ(0, card.open("vn0")); }
    std::pair<bool, bool> radios() const { return {card.qchip.state.bands[0].on, card.qchip.state.bands[1].on}; }
};

TEST_F(LowPower, SwitchesBothRadiosAndTellsWhenTheFirmwareDoesNot)
{
    QLMlmeLpEnter(pAd, wdev);
    EXPECT_EQ(std::pair(false, false), radios());
    QLMlmeLpExit(pAd);
    EXPECT_EQ(std::pair(true, true), radios());
    EXPECT_FALSE(card.kernel.logged("the firmware did not switch"));

    card.qchip.firmware->treat(EXT_CMD_ID_PM_STATE_CTRL, {.times = 1, .status = 1});
    QLMlmeLpEnter(pAd, wdev);
    EXPECT_TRUE(card.kernel.logged("the firmware did not switch"));
    QLMlmeLpExit(pAd);
    EXPECT_EQ(0, card.close("vn0"));
}

TEST_F(LowPower, ACloseTakesTheChipBackFirst)
{
    QLMlmeLpEnter(pAd, wdev);
    const u64 start = card.qchip.now();
    EXPECT_EQ(0, card.close("vn0"));
    EXPECT_GT(2'000'000u, card.qchip.now() - start) << "nobody heard the commands of the close";
    EXPECT_EQ(0, card.open("vn0"));
    EXPECT_EQ(0, card.close("vn0"));
}
