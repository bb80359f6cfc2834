// With "DfsZeroWait=1", a band uses another channel during the CAC of its configured channel. A CAC is valid only for
// the channel width that it covered, and only as long as a radar detector stays on.
#include "tests/fixtures/radar_testbed.h"

#include "platform/air/root_ap.h"
#include "platform/chip/efuse.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <memory>

namespace {

const std::string kNarrow = "HT_BW=0\nVHT_BW=0\n", kWide = "HT_BW=1\nVHT_BW=1\n",
                  kZeroWait = "SSID=a\nWirelessMode=14\nIEEE80211H=1\nDfsEnable=1\nDfsZeroWait=1\nRDRegion=FCC\n"
                              "CountryRegion=1\nCountryRegionABand=7\nWmmCapable=1\n";

constexpr struct {
    const char *off, *on;
} kRadioOffCommands[] = {{"RadioOn=0", "RadioOn=1"}, {"ATE=ATESTART", "ATE=ATESTOP"}, {"Lp=1", "Lp=0"}};

struct ZeroWaitTestbed : RadarTestbed {
    explicit ZeroWaitTestbed(const std::string &profile) : RadarTestbed(kZeroWait + profile)
    {
        EXPECT_EQ(0, open("vn0"));
    }
    ~ZeroWaitTestbed() { EXPECT_EQ("", wrong.substr(0, 60)); } // prints only the beginning of `wrong`
    void expectSetSucceeds(const char *command) { EXPECT_EQ(0, set("vn0", command)) << command; }
};

} // namespace

// All channels without radar detection are busy, so the driver selects a channel that needs a CAC.
TEST(ZeroWait, AutomaticallyChosenChannelNeedsCac)
{
    for (const char *command : {"AutoChannelSel=1", "AutoChannelSel=2", "qloadalarmtimethres=50"}) {
        SCOPED_TRACE(command);
        ZeroWaitTestbed testbed(kNarrow + "Channel=36\n");
        testbed.waitSeconds(3);
        std::vector<std::unique_ptr<air::RootAp>> crowd;
        for (const u8 channel : {36, 40, 44, 48, 149, 153, 157, 161, 165}) {
            testbed.air.busy[channel] = 80;
            crowd.push_back(std::make_unique<air::RootAp>(testbed.air, air::Address{2, 0, 0, 0, 7, channel}, channel,
                                                          air::Network{.ssid = "other"}));
        }
        testbed.expectSetSucceeds(command);
        testbed.waitSeconds(40);
    }
}

TEST(ZeroWait, CacIsRepeatedAfterRadioWasOff)
{
    for (const auto &pause : kRadioOffCommands) {
        SCOPED_TRACE(pause.off);
        ZeroWaitTestbed testbed(kWide + "Channel=52\n");
        testbed.waitSeconds(90);
        ASSERT_EQ(52, testbed.channel());
        testbed.expectSetSucceeds(pause.off);
        testbed.wait(100'000);
        testbed.expectSetSucceeds(pause.on);
        testbed.waitSeconds(10);
        EXPECT_TRUE(testbed.beaconsAfterOneSecond()) << "elsewhere";
    }
}

// Switching the radio off ends the CAC and returns all antennas to the band. When the radio is on again, a new CAC
// begins, and then the band switches to its configured channel.
TEST(ZeroWait, CacInterruptedByRadioOffStartsAgain)
{
    for (const auto &pause : kRadioOffCommands) {
        SCOPED_TRACE(pause.off);
        ZeroWaitTestbed testbed(kWide + "Channel=52\n");
        testbed.waitSeconds(10);
        testbed.expectSetSucceeds(pause.off);
        EXPECT_EQ(0, testbed.qchip.firmware->asked.background.channel);
        testbed.wait(80'000);
        testbed.expectSetSucceeds(pause.on);
        testbed.waitSeconds(150);
        EXPECT_EQ(52, testbed.channel());
    }
}

TEST(ZeroWait, CacCoversWholeBandwidth)
{
    {
        ZeroWaitTestbed testbed(kNarrow + "Channel=36\n");
        testbed.waitSeconds(3);
        for (const char *command : {"HtBw=1", "VhtBw=1", "Channel=52"})
            testbed.expectSetSucceeds(command);
        testbed.waitSeconds(30);
        testbed.radar(64); // channel 64 is the upper end of the 80 MHz channel whose CAC is running
        testbed.waitSeconds(60);
    }
    ZeroWaitTestbed testbed("HT_BW=1\nVHT_BW=0\nChannel=52\n");
    testbed.waitSeconds(90);
    testbed.expectSetSucceeds("VhtBw=1"); // adds 40 MHz, which have had no CAC yet
    testbed.waitSeconds(3);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond() && testbed.channel() != 52);
    testbed.waitSeconds(90);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond() && testbed.channel() == 52 &&
                testbed.qchip.state.bands[0].bandwidth == 2);
}

// During the CAC of channel 52, the band uses channel 36. At 160 MHz, channel 36 also needs a CAC, so the band must be
// silent.
TEST(ZeroWait, WiderRadioIsSilentDuringCac)
{
    ZeroWaitTestbed testbed(kWide + "Channel=52\n");
    testbed.waitSeconds(20);
    testbed.expectSetSucceeds("VhtBw=2");
    EXPECT_FALSE(testbed.beaconsAfterOneSecond());
    testbed.waitSeconds(70);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
}

// If the firmware refuses the second receive path only once, the CAC of channel 52 still takes place. If the firmware
// always refuses it, the band stays on a channel without radar detection.
TEST(ZeroWait, BssBeaconsThoughFirmwareRefusesOffChannelRxPath)
{
    constexpr u8 paths = 0x4E;
    for (const bool for_good : {false, true}) {
        SCOPED_TRACE(for_good);
        ZeroWaitTestbed testbed(kWide + "Channel=36\n");
        testbed.waitSeconds(3);
        testbed.qchip.firmware->setReplyQuirk(paths, {.times = for_good ? 100u : 1u, .status = 1});
        testbed.expectSetSucceeds("Channel=52");
        testbed.waitSeconds(30);
        EXPECT_TRUE(testbed.beaconsAfterOneSecond());
        testbed.waitSeconds(60);
        EXPECT_TRUE(testbed.beaconsAfterOneSecond());
        EXPECT_EQ(for_good, !is_5g_dfs_channel(testbed.channel()));
    }
}

TEST(ZeroWait, RadarDuringChannelSwitchDoesNotSkipCac)
{
    for (const u64 later_ms : {20, 400}) {
        SCOPED_TRACE(later_ms);
        ZeroWaitTestbed testbed(kWide + "Channel=52\nAutoChannelSkipList=40;44;48;149;153;157;161;165\n");
        testbed.waitSeconds(90);
        testbed.expectSetSucceeds("Channel=60");
        testbed.wait(later_ms);
        testbed.radar();
        testbed.waitSeconds(90);
        EXPECT_FALSE(testbed.qchip.firmware->asked.bands[0].silenced_by_radar) << "data may leave again";
    }
}

TEST(ZeroWait, EndsWhenDfsIsSwitchedOff)
{
    ZeroWaitTestbed testbed(kWide + "Channel=52\n");
    testbed.waitSeconds(90);
    testbed.expectSetSucceeds("IEEE80211H=0");
    testbed.waitSeconds(3);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_FALSE(testbed.qchip.firmware->asked.detectors[0]) << "what it hears would stop all data";
}

// The second receive path uses the third and fourth antenna. On a card without these antennas, this path would miss all
// radar. The band itself must therefore do the CAC, and the BSS must be silent meanwhile.
TEST(ZeroWait, CardWithTwoAntennasIsSilentDuringItsCac)
{
    RadarTestbed testbed(kZeroWait + kWide + "Channel=52\nE2pAccessMode=4\n");
    constexpr u32 antennas = 0x34;
    std::vector<u8> image = chip::Efuse::buildDefaultEfuseImage(0);
    image[antennas] = 0x22;
    std::filesystem::create_directories(testbed.root + "/etc/wlan");
    std::ofstream(testbed.root + "/etc/wlan/QL5290E_EEPROM1.bin", std::ios::binary)
        .write(reinterpret_cast<const char *>(image.data()), long(image.size()));
    ASSERT_EQ(0, testbed.open("vn0"));
    ASSERT_EQ(0x22, testbed.pAd->Antenna & 0xFF);
    testbed.waitSeconds(5);
    EXPECT_FALSE(testbed.beaconsAfterOneSecond());
    testbed.waitSeconds(90);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_EQ(52, testbed.channel());

    // The last value asks for a CAC on the second receive path. The command can't enable a path that the card lacks.
    testbed.set("vn0", "bgndscancfg=200-10-85-600000-80000-0-1");
    testbed.set("vn0", "Channel=100");
    testbed.waitSeconds(90);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_EQ(100, testbed.channel());
    EXPECT_EQ("", testbed.wrong);
}
