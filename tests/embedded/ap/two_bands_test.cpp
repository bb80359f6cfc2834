// Each band of a card has its own channel, protection and RTS thresholds. The BSSs of one band share them.
#include "tests/fixtures/testbed.h"

#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mcu/fw_ids.h"

#include "platform/chip/data_path.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

namespace {

const std::string kBands = "BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nSSID1=two\nSSID2=five\nCountryRegionABand=7\n"
                           "HT_BW=1\nVHT_BW=1\nHT_BSSCoexistence=0\nChannel=6;36\n";

struct TwoBands : testing::Test {
    Testbed testbed{kBands};
    chip::Firmware &firmware = *testbed.qchip.firmware;

    void SetUp() override
    {
        ASSERT_EQ(0, testbed.open("vn0"));
        ASSERT_EQ(0, testbed.open("vn1"));
        testbed.wait(2500);
    }
    const chip::Asked::Band &band(u32 index) const { return firmware.asked.bands[index]; }
};

Station &makeLegacyStation(Testbed &testbed)
{
    Station &old = testbed.station("old");
    old.behaviour.ht.clear();
    return old;
}

} // namespace

// Only a station without OFDM rates needs ERP protection.
TEST_F(TwoBands, LegacyStationChangesProtectionOfItsBandOnly)
{
    constexpr u32 erp = 11; // index of the ERP modes in the firmware's protection settings
    ASSERT_TRUE(testbed.station("laptop").join("five"));
    testbed.wait(2500);
    const auto two = band(0).protection, five = band(1).protection;
    EXPECT_EQ(std::pair(0, 0), std::pair(int(two[erp]), int(five[erp])));
    Station &old = makeLegacyStation(testbed);
    old.behaviour.rates = {0x82, 0x84, 0x8B, 0x96};
    old.behaviour.more_rates.clear();
    ASSERT_TRUE(old.join("two"));
    testbed.wait(2500);
    EXPECT_EQ(31, band(0).protection[erp]);
    EXPECT_EQ(five, band(1).protection);
    old.leave();
    testbed.wait(5000);
    EXPECT_EQ(two, band(0).protection) << "it has left";
}

TEST_F(TwoBands, BandWithTxErrorsUsesRts)
{
    constexpr u32 rts_control_5g = 0x210BC, on = 0x400, off = 0x4B;
    Station &phone = testbed.station("phone"), &laptop = testbed.station("laptop");
    ASSERT_TRUE(phone.join("two") && laptop.join("five"));
    const auto busy = [&](u32 index, u32 good, u32 bad) {
        MAC_TABLE_ENTRY *entry = MacTableLookup(testbed.pAd, (index ? laptop : phone).address().data());
        ASSERT_TRUE(entry);
        for (u32 i = 0; i < 30; i++) {
            entry->OneSecTxCount = 4000;
            entry->OneSecTxBytes = 4'000'000;
            testbed.pAd->Ampdu[index].Success += good;
            testbed.pAd->Ampdu[index].Fail += bad;
            testbed.wait(100);
        }
        testbed.wait(20'000); // 20 s without traffic
    };
    busy(1, 100, 0);
    EXPECT_EQ(off, testbed.qchip.peek(rts_control_5g));
    busy(0, 100, 50);
    busy(1, 100, 100);
    EXPECT_EQ(on, testbed.qchip.peek(rts_control_5g));
}

TEST_F(TwoBands, RtsThresholdsAreRestoredAfterBurst)
{
    testbed.set("vn0", "RTSThreshold=500");
    testbed.wait(100);
    const auto before = std::pair{band(0).rts, band(1).rts};
    firmware.reportThroughputBurst(1);
    testbed.wait(100);
    EXPECT_NE(before.first, band(0).rts);
    testbed.set("vn1", "HideSSID=0"); // a command for the other band must not change the thresholds that are restored
    firmware.reportThroughputBurst(0);
    testbed.wait(100);
    EXPECT_EQ(before, (std::pair{band(0).rts, band(1).rts}));
}

// When a throughput burst ends, the driver has no memory for the request that restores the RTS thresholds, and its
// reserve of requests is empty. The firmware's next burst event must then restore the thresholds.
TEST_F(TwoBands, RtsThresholdsAreRestoredAtNextBurstEventAfterFailedAllocation)
{
    testbed.set("vn0", "RTSThreshold=500");
    testbed.wait(100);
    const auto before = band(0).rts;
    firmware.reportThroughputBurst(1);
    testbed.wait(100);
    ASSERT_NE(before, band(0).rts);

    HWCTRL_REQ *reserve = std::exchange(testbed.pAd->HwCtrl.ReserveHead, nullptr);
    testbed.kernel.faults.consecutive_failures = 1000;
    testbed.kernel.faults.allocation = 1;
    firmware.reportThroughputBurst(0);
    testbed.wait(1);
    testbed.kernel.faults = {};
    testbed.pAd->HwCtrl.ReserveHead = reserve;
    testbed.wait(100);
    ASSERT_NE(before, band(0).rts);

    firmware.reportThroughputBurst(0);
    testbed.wait(100);
    EXPECT_EQ(before, band(0).rts);
}

TEST_F(TwoBands, RefusedChannelSwitchIsRetried)
{
    firmware.setReplyQuirk(EXT_CMD_ID_CHANNEL_SWITCH, {.times = 1, .status = 1});
    EXPECT_EQ(0, testbed.set("vn0", "Channel=11"));
    EXPECT_EQ(11, testbed.qchip.state.bands[0].control_channel);
    EXPECT_TRUE(testbed.station("phone").join("two"));
}

TEST_F(TwoBands, DurationFieldOfResponsesCoversAckOfTheirBand)
{
    std::set<std::pair<u8, u32>> reserved; // band, and the frame's Duration field in µs
    testbed.qchip.data->onAir = [&](const chip::Sent &sent, std::span<const u8> frame) {
        if (frame.size() > 24 && (frame[0] == air::AUTHENTICATION || frame[0] == air::ASSOCIATION_RESPONSE))
            reserved.emplace(sent.band, frame[2] | frame[3] << 8);
    };
    EXPECT_TRUE(testbed.station("phone").join("two"));
    EXPECT_TRUE(testbed.station("laptop").join("five"));
    testbed.qchip.data->onAir = nullptr;
    EXPECT_EQ((std::set<std::pair<u8, u32>>{{0, 304}, {1, 50}}), reserved);
}

TEST(ClosedInterface, CommandChangesSettingsOfItsOwnBand)
{
    Testbed testbed(kBands);
    ASSERT_EQ(0, testbed.open("vn0"));
    const VSMP_ADAPTER &card = *testbed.pAd;
    const auto settings = [&](u32 band) {
        return std::array{u32(card.CommonCfg.TxPowerPercentage[band]), u32(card.SCSCtrl[band].SCSEnable),
                          u32(card.ApCfg.ACSCheckTime[band])};
    };
    const auto before = settings(0);
    for (const char *command : {"TxPower=40", "SCSEnable=0", "ACSCheckTime=1"})
        EXPECT_EQ(0, testbed.set("vn1", command)) << command;
    EXPECT_EQ(before, settings(0));
    EXPECT_EQ((std::array{40u, 0u, 3600u}), settings(1));
}

TEST(TpcReport, ChannelSwitchOnOtherBandDoesNotChangeTxPower)
{
    constexpr u8 tpc_report = 35;
    Testbed testbed(kBands + "IEEE80211H=1\n");
    const auto row = [](std::string text, const char *limit) {
        for (u32 i = 0; i < 35; i++)
            text += std::string(" ") + limit;
        return text + " 0 0 0 0 0 0 0\n";
    };
    const std::filesystem::path folder = std::filesystem::path(testbed.root) / "etc/wireless/ql5290";
    std::filesystem::create_directories(folder);
    std::ofstream(folder / "ql5290-sku.dat") << row("Ch6", "8") + row("Ch11", "9") + "Band: 5\n" + row("Ch36", "20");
    std::set<u8> told;
    testbed.air.tap = [&](const air::Frame &frame) {
        if (frame.tuned && frame.kind() == air::BEACON && frame.channel == 36)
            if (const auto report = air::element(frame.body().subspan(12), tpc_report); !report.empty())
                told.insert(report[0]);
    };
    ASSERT_EQ(0, testbed.open("vn0"));
    ASSERT_EQ(0, testbed.open("vn1"));
    testbed.wait(500);
    testbed.set("vn0", "Channel=11");
    testbed.wait(500);
    testbed.air.tap = nullptr;
    EXPECT_EQ(1u, told.size());
}

// --- two BSSs of one band --------------------------------------------------------------------------------------------
TEST(SharedBand, ProtectionSlotTimeAndThresholdsAreShared)
{
    Testbed testbed("BssidNum=2\nSSID1=one\nSSID2=two\nWirelessMode=9\nChannel=6\nHT_BW=1\nHT_BSSCoexistence=0\n"
                    "ShortSlot=1\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    ASSERT_EQ(0, testbed.open("vn1"));
    testbed.wait(2500);
    const chip::Asked::Band &band = testbed.qchip.firmware->asked.bands[0];
    EXPECT_EQ(9, band.slot_time) << "as its beacons promise";
    const auto before = band.protection;
    testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_PROTECT_CTRL, {.times = 1, .status = 1});
    Station &old = makeLegacyStation(testbed);
    ASSERT_TRUE(old.join("one"));
    testbed.wait(2500);
    EXPECT_NE(before, band.protection);
    old.leave();
    testbed.wait(5000);
    EXPECT_EQ(before, band.protection);

    EXPECT_EQ(0, testbed.set("vn1", "RTSThreshold=500"));
    EXPECT_EQ(0, testbed.set("vn1", "FragThreshold=800"));
    testbed.wait(100);
    const auto rts = band.rts;
    ASSERT_EQ(0, testbed.close("vn0"));
    ASSERT_EQ(0, testbed.open("vn0")); // opening a BSS must not reset the band's RTS and fragmentation thresholds
    EXPECT_EQ(0, testbed.set("vn0", "SSID=eins"));
    testbed.wait(1500);
    EXPECT_EQ(rts, band.rts);
    ASSERT_TRUE(old.join("two"));
    old.counted = {};
    testbed.stack("vn1").send(old.address(), std::string(1400, 'x'));
    EXPECT_EQ(2u, old.counted.fragments);
}

// The third BSS uses only 802.11a, and stays alone on 5 GHz.
TEST(SharedBand, BssTakesItsModesToOtherBand)
{
    Testbed testbed("BssidNum=3\nDBDC_MODE=1\nWirelessMode=9;14;2\nChannel=6;36;36\nSSID=two;five;old\n"
                    "CountryRegionABand=7\nIEEE80211H=0\n");
    for (const char *device : {"vn0", "vn1", "vn2"})
        ASSERT_EQ(0, testbed.open(device));
    ASSERT_EQ(0, testbed.set("vn1", "WirelessMode=9"));
    EXPECT_EQ(WMODE_A, HcGetPhyModeByRf(testbed.pAd, RF_CAP_5G));
    EXPECT_TRUE(testbed.station("phone").join("five"));
    EXPECT_TRUE(testbed.station("laptop").join("old"));
}

TEST(SharedBand, ClosedBssChangesItsBandWithoutRestart)
{
    Testbed testbed("BssidNum=3\nDBDC_MODE=1\nWirelessMode=9;14;9\nChannel=6;36;6\nSSID=two;five;guests\n"
                    "CountryRegionABand=7\nIEEE80211H=0\n");
    ASSERT_EQ(0, testbed.open("vn0") | testbed.open("vn1"));
    Station &phone = testbed.station("phone"), &laptop = testbed.station("laptop"), &guest = testbed.station("guest");
    ASSERT_TRUE(phone.join("two") && laptop.join("five"));
    EXPECT_EQ(0, testbed.set("vn2", "WirelessMode=14"));
    testbed.wait(1000);
    ASSERT_EQ(0, testbed.open("vn2"));
    EXPECT_TRUE(phone.joined() && laptop.joined());
    EXPECT_TRUE(guest.join("guests"));
    EXPECT_EQ(36, guest.channel());
}

TEST(SharedBand, TxBurstSurvivesClosingOfOtherBss)
{
    constexpr u32 best_effort = 1;
    Testbed testbed("BssidNum=2\nSSID1=one\nSSID2=two\nTxBurst=1\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    ASSERT_EQ(0, testbed.open("vn1"));
    ASSERT_TRUE(testbed.station("phone").join("two"));
    const u16 &burst = testbed.qchip.firmware->asked.queues[best_effort].txop;
    const u16 before = burst;
    EXPECT_NE(0, before);
    ASSERT_EQ(0, testbed.close("vn0"));
    testbed.wait(500);
    EXPECT_EQ(before, burst);
}

// --- transmit rates --------------------------------------------------------------------------------------------------
TEST(Mcs, FixedMcsIsLimitedToCommonCapabilities)
{
    const struct {
        const char *profile;
        u32 mcs; // MCS index; VHT adds 16 for each spatial stream after the first
    } cases[] = {{"Channel=6\nWirelessMode=9\nHT_BW=0\nHT_MCS=32\n", 0},
                 {"Channel=6\nWirelessMode=9\nHT_MCS=15\nHT_TxStream=1\nHT_RxStream=1\n", 7},
                 {"Channel=6\nWirelessMode=9\nHT_MCS=15\n", 15},
                 {"Channel=36\nWirelessMode=14\nHT_BW=1\nVHT_BW=1\nHT_MCS=7\n", 16 + 7}};
    for (const auto &c : cases) {
        Testbed testbed(std::string("SSID=ci\nHT_BSSCoexistence=0\n") + c.profile);
        ASSERT_EQ(0, testbed.open("vn0"));
        Station &phone = testbed.station("phone"); // supports two spatial streams
        ASSERT_TRUE(phone.join("ci"));
        const MAC_TABLE_ENTRY *entry = MacTableLookup(testbed.pAd, phone.address().data());
        ASSERT_TRUE(entry);
        EXPECT_EQ(c.mcs, entry->HTPhyMode.MCS) << c.profile;
    }
}

TEST(Mcs, StaysAutomaticWhenTheFirmwareRefusesAFixedRate)
{
    Testbed testbed("SSID=ci\nWirelessMode=14\nChannel=36\nHT_BW=1\nVHT_BW=1\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    testbed.wait(500);
    const MAC_TABLE_ENTRY *entry = MacTableLookup(testbed.pAd, phone.address().data());
    const u16 before = rate_bits(entry->HTPhyMode);
    testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_STAREC_UPDATE, {.status = 1});
    EXPECT_NE(0, testbed.set("vn0", "FixedRate=1-4-2-5-1-0-1-0-0-0"));
    EXPECT_TRUE(entry->fgAutoTxRateSwitch);
    EXPECT_EQ(before, rate_bits(entry->HTPhyMode));
    testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_STAREC_UPDATE, {.times = 0});
    EXPECT_EQ(0, testbed.set("vn0", "FixedRate=1-4-2-5-1-0-1-0-0-0"));
    EXPECT_FALSE(entry->fgAutoTxRateSwitch);
}
