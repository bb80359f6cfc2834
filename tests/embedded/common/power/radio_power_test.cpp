#include "ql_wifi/embedded/common/power/radio_power.h"

#include "ql_wifi/mcu/fw_ids.h"

#include "platform/chip/firmware.h"
#include "platform/chip/recovery.h"

#include "tests/fixtures/testbed.h"

#include <gtest/gtest.h>

struct LowPower : testing::Test {
    OneCard card;
    VSMP_ADAPTER *pAd = card.pAd;
    WDEV *wdev = &pAd->ApCfg.MBSSID[0].wdev;

    void SetUp() override { ASSERT_EQ(0, card.open("vn0")); }
    std::pair<bool, bool> radioOnStates() const { return {card.qchip.state.bands[0].on, card.qchip.state.bands[1].on}; }
};

TEST_F(LowPower, SwitchesBothRadiosAndLogsAFirmwareRefusal)
{
    QLMlmeLpEnter(pAd, wdev);
    EXPECT_EQ(std::pair(false, false), radioOnStates());
    ignore_failure(QLMlmeLpExit(pAd));
    EXPECT_EQ(std::pair(true, true), radioOnStates());
    EXPECT_FALSE(card.kernel.logged("the firmware did not switch"));

    card.qchip.firmware->setReplyQuirk(EXT_CMD_ID_PM_STATE_CTRL, {.times = 1, .status = 1});
    QLMlmeLpEnter(pAd, wdev);
    EXPECT_TRUE(card.kernel.logged("the firmware did not switch"));
    ignore_failure(QLMlmeLpExit(pAd));
    EXPECT_EQ(0, card.close("vn0"));
}

TEST_F(LowPower, CloseInLowPowerTakesUnderTwoSeconds)
{
    QLMlmeLpEnter(pAd, wdev);
    const u64 start = card.qchip.now();
    EXPECT_EQ(0, card.close("vn0"));
    EXPECT_GT(2'000'000u, card.qchip.now() - start) << "nobody heard the commands of the close";
    EXPECT_EQ(0, card.open("vn0"));
    EXPECT_EQ(0, card.close("vn0"));
}

TEST(LowPowerExit, LowPowerCanBeSwitchedOffAfterOneInterfaceCloses)
{
    const struct {
        const char *closed, *other;
    } cases[] = {{"vn0", "vn1"}, {"vn1", "vn0"}};
    for (const auto &c : cases) {
        Testbed testbed("BssidNum=2\nSSID1=ci\nSSID2=guests\n");
        ASSERT_EQ((std::pair{0, 0}), (std::pair{testbed.open("vn0"), testbed.open("vn1")}));
        ASSERT_EQ(0, testbed.set("vn0", "Lp=1"));
        ASSERT_EQ(0, testbed.close(c.closed));
        const bool opened = testbed.open(c.closed) == 0;
        EXPECT_EQ(0, testbed.set(c.other, "Lp=0")) << c.closed;
        if (!opened) { // the interface may refuse to start while low power is on
            EXPECT_EQ(0, testbed.open(c.closed)) << c.closed;
        }
        EXPECT_TRUE(testbed.station("phone").join("ci")) << c.closed;
        EXPECT_TRUE(testbed.station("guest").join("guests")) << c.closed;
    }
}

TEST(LowPowerExit, ExitRefusedByFirmwareFailsAndCanBeRepeated)
{
    Testbed testbed;
    ASSERT_EQ(0, testbed.open("vn0"));
    ASSERT_EQ(0, testbed.set("vn0", "Lp=1"));
    testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_PM_STATE_CTRL, {.status = 1});
    EXPECT_NE(0, testbed.set("vn0", "Lp=0"));
    testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_PM_STATE_CTRL, {});
    EXPECT_EQ(0, testbed.set("vn0", "Lp=0"));
    EXPECT_TRUE(testbed.station("phone").join("ci"));
}

TEST(LowPowerExit, LowPowerCanBeSwitchedOffAfterErrorRecovery)
{
    Testbed testbed;
    ASSERT_EQ(0, testbed.open("vn0"));
    ASSERT_EQ(0, testbed.set("vn0", "Lp=1"));
    testbed.qchip.recovery->start();
    testbed.wait(1000);
    EXPECT_EQ(0, testbed.set("vn0", "Lp=0"));
    EXPECT_TRUE(testbed.station("phone").join("ci"));
}

// The network would stay silent if the driver did not repeat the refused command.
TEST(RadioOn, CommandRefusedOnceAtCardOpenIsRepeated)
{
    Testbed testbed;
    chip::Firmware &firmware = *testbed.qchip.firmware;
    u32 requests = 0;
    firmware.watcher = [&](const chip::Command &command) {
        if (command.ext == EXT_CMD_ID_PM_STATE_CTRL && requests++ == 0)
            testbed.qchip.state.bands[0].on = false; // this firmware starts with the radio off
    };
    firmware.setReplyQuirk(EXT_CMD_ID_PM_STATE_CTRL, {.times = 1, .status = 1});
    ASSERT_EQ(0, testbed.open("vn0"));
    firmware.watcher = nullptr;
    EXPECT_EQ(2u, requests);
    EXPECT_TRUE(testbed.station("phone").join("ci"));
}
