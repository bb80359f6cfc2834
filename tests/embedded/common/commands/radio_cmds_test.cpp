// Private commands for radio settings: thresholds, transmit power, slot time, protection and counters.
#include "tests/fixtures/testbed.h"

#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/mcu/fw_ids.h"

#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

struct RadioCommands : testing::Test, OneCard {
    RadioCommands() : OneCard({.profile = "WirelessMode=9\nChannel=6\nShortSlot=0\n"})
    {
        EXPECT_EQ(0, open("vn0"));
        kernel.run(100'000);
    }
    WDEV *wdev = &pAd->ApCfg.MBSSID[0].wdev;
};

TEST_F(RadioCommands, ValuesAreValidatedBeforeStoring)
{
    const struct {
        const char *command;
        bool taken;
        s64 value;
        std::function<s64()> stored;
    } cases[] = {
        {"FragThreshold=255", true, 2346, [&] { return wlan_operate_get_frag_thld(wdev); }},
        {"FragThreshold=2345", true, 2344, [&] { return wlan_operate_get_frag_thld(wdev); }},
        {"RTSThreshold=500", true, 500, [&] { return wlan_operate_get_rts_len_thld(wdev); }},
        {"RTSThreshold=", false, 500, [&] { return wlan_operate_get_rts_len_thld(wdev); }},
        {"RTSThreshold=5000000", true, 0xFFFFF, [&] { return wlan_operate_get_rts_len_thld(wdev); }},
        {"TxPower=101", false, 100, [&] { return pAd->CommonCfg.TxPowerPercentage[0]; }},
        {"TxPower=-5", true, -5, [&] { return s32(pAd->CommonCfg.TxPowerPercentage[0]); }},
        {"BGProtection=3", false, 0, [&] { return pAd->CommonCfg.UseBGProtection; }},
        {"BGProtection=1", true, 3, [&] { return pAd->ApCfg.ErpIeContent | 1; }},
        {"DebugMntAddr=02:11:22:33:44:55", true, 0x55, [&] { return pAd->MonitorAddr[5]; }},
        {"DebugMntAddr=02:11:22:33:44:5", false, 0x55, [&] { return pAd->MonitorAddr[5]; }},
        {"CountryRegion=5", true, 14, [&] { return pAd->ChannelListNum; }},
        {"CountryRegion=8", false, 14, [&] { return pAd->ChannelListNum; }},
        {"LanNatSpeedUpEn=256", true, 0, [&] { return pAd->LanNatSpeedUpEn; }},
    };
    pAd->CommonCfg.TxPowerPercentage[0] = 100;
    for (const auto &c : cases) {
        EXPECT_EQ(c.taken, set("vn0", c.command) == 0) << c.command;
        EXPECT_EQ(c.value, c.stored()) << c.command;
    }
}

TEST_F(RadioCommands, BeaconAndChipHaveTheSameSlotTime)
{
    for (const u8 us : {9, 20, 9}) {
        EXPECT_EQ(0, set("vn0", us == 9 ? "ShortSlot=1" : "ShortSlot=0"));
        kernel.run(2'000'000); // the driver updates slot time and beacon once a second
        EXPECT_EQ(us, qchip.firmware->asked.bands[0].slot_time);
        const auto &frame = qchip.firmware->asked.beacons[0].frame;
        EXPECT_EQ(us == 9 ? 4 : 0, frame.at(32 + 35) & 4);
    }
}

// ResetCounter must not clear the total of the channel's busy time (ChBusyTotal). Programs subtract their last reading
// from the new one, and would get a negative difference.
TEST_F(RadioCommands, ResetCounterKeepsRunningTotals)
{
    pAd->TxSuccessCount = pAd->RxIcvErrorCount[1] = 7;
    pAd->ChBusyTotal[0] += 1000;
    const u64 total = pAd->ChBusyTotal[0];
    EXPECT_EQ(0, set("vn0", "ResetCounter=1"));
    EXPECT_EQ(0u, pAd->TxSuccessCount + pAd->RxIcvErrorCount[1]);
    EXPECT_LE(total, pAd->ChBusyTotal[0]);
    EXPECT_TRUE(pAd->MibBucket.Enabled);
    EXPECT_EQ(0, set("vn0", "DriverVersion=1"));
    EXPECT_TRUE(kernel.logged("Driver version-4.4.1.2"));
    EXPECT_TRUE(kernel.logged("fw version:"));
}

TEST(TxPowerCommand, OtherBandKeepsItsPower)
{
    constexpr u8 half = 3; // TxPower=50 reduces the power by 3 dB
    Testbed testbed("BssidNum=3\nDBDC_MODE=1\nWirelessMode=9;14;14\nChannel=6;36;36\nSSID=a;b;c\n");
    ASSERT_EQ(0, testbed.open("vn0") | testbed.open("vn1"));
    testbed.wait(1000);
    const auto drop = [&](u32 band) { return testbed.qchip.firmware->asked.bands[band].channel.power_drop; };
    for (const u32 band : {0, 1}) {
        ASSERT_EQ(0, testbed.set(band ? "vn1" : "vn0", "TxPower=50"));
        EXPECT_EQ(half, drop(band)) << band;
    }
    testbed.close("vn1");
    ASSERT_EQ(0, testbed.open("vn2"));
    ASSERT_EQ(0, testbed.set("vn1", "TxPower=5"));
    EXPECT_LT(half, drop(1)) << "the radio has another network";
    ASSERT_EQ(0, testbed.open("vn1"));
    ASSERT_EQ(0, testbed.set("vn1", "TxPower=50"));

    // Beacons on 5 GHz announce the power constraint, so only the 5 GHz radio reduces its power.
    std::copy_n("US", 3, testbed.pAd->CommonCfg.CountryCode);
    testbed.pAd->RegulatoryClass[0] = 1; // regulatory class 1 allows 16 dBm on channel 36
    ASSERT_EQ(0, testbed.set("vn1", "PwrConstraint=3"));
    EXPECT_EQ(half, drop(0));
    EXPECT_LT(half, drop(1));
    ASSERT_EQ(0, testbed.set("vn1", "TxPower=5"));
    const u8 quiet = drop(1);
    ASSERT_EQ(0, testbed.set("vn1", "PwrConstraint=0"));
    EXPECT_EQ(quiet, drop(1)) << "no louder than was typed";

    testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_CHANNEL_SWITCH, {.status = 1});
    EXPECT_NE(0, testbed.set("vn0", "TxPower=100"));
    testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_CHANNEL_SWITCH, {});
    for (const char *network : {"a", "b"})
        EXPECT_TRUE(testbed.station(network).join(network));
    testbed.qchip.firmware->refusals.clear();
}
