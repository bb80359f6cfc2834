// The second receive path listens on other channels while the access point serves its stations. It measures how busy
// these channels are, or does the CAC of the channel that the access point is to use.
#include "tests/fixtures/radar_testbed.h"

#include "ql_wifi/embedded/ap/channel/ap_bgndscan.h"

#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

namespace {

constexpr u8 PATHS = 0x4E;
constexpr u32 BUSY = 0x24A48; // register with the busy time of the second receive path

struct BgndScanTestbed : RadarTestbed {
    explicit BgndScanTestbed(const std::string &profile) : RadarTestbed(profile)
    {
        qchip.firmware->watcher = [this](const chip::Command &command) {
            if (command.ext != PATHS || command.byte(6) != 1)
                return;
            scannedChannels += std::to_string(command.byte(0)) + " ";
            const u32 busy = command.byte(0) == quietChannel ? 1000 : 50000;
            // The scan of a channel takes 200 ms. The busy time is set in the middle of it.
            qchip.scheduleAction(100'000, [this, busy] { qchip.poke(BUSY, busy); });
        };
    }
    bool isRxPathRestored() const
    {
        const auto &path = qchip.firmware->asked.bands[0].path;
        return qchip.firmware->asked.background.channel == 0 && path.reason == 8 && path.rx_path == 0xF;
    }
    u8 quietChannel = 0;
    std::string scannedChannels;
};

const std::string kZeroWait = "WirelessMode=14\nIEEE80211H=1\nDfsEnable=1\nDfsZeroWait=1\nHT_BW=1\nVHT_BW=1\n"
                              "RDRegion=FCC\nCountryRegionABand=7\n";

} // namespace

TEST(BackgroundScan, ScansChannelsOfCurrentBand)
{
    BgndScanTestbed testbed("WirelessMode=9\nChannel=6\nCountryRegionABand=6\nHT_BW=0\nVHT_BW=0\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    ASSERT_EQ(0, testbed.set("vn0", "WirelessMode=14"));
    testbed.set("vn0", "bgndscan=2");
    testbed.waitSeconds(6);
    EXPECT_EQ("36 40 44 48 ", testbed.scannedChannels);
}

TEST(BackgroundScan, SwitchesToQuietestChannel)
{
    BgndScanTestbed testbed(
        "WirelessMode=14\nChannel=36\nCountryRegionABand=7\nHT_BW=0\nVHT_BW=0\nBgndScanSkipCh=40;157\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(1);
    testbed.quietChannel = 153;
    testbed.set("vn0", "bgndscan=2");
    testbed.waitSeconds(6);
    EXPECT_EQ("36 44 48 52 56 60 64 100 104 108 112 116 120 124 128 132 136 140 149 153 161 165 ",
              testbed.scannedChannels);
    EXPECT_EQ(153, testbed.pAd->BgndScanCtrl.BestChannel);
    EXPECT_TRUE(testbed.isRxPathRestored());
    EXPECT_EQ(36, testbed.channel());

    testbed.set("vn0", "bgndscan=3");
    testbed.waitSeconds(8);
    EXPECT_EQ(153, testbed.channel());
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());

    // bgndscan=1 scans one channel every ten seconds, and bgndscan=0 ends a running scan.
    testbed.scannedChannels.clear();
    testbed.set("vn0", "bgndscan=1");
    testbed.waitSeconds(22);
    EXPECT_EQ("36 44 48 ", testbed.scannedChannels);
    testbed.kernel.run(50 * MS);
    testbed.set("vn0", "bgndscan=2");
    testbed.set("vn0", "bgndscan=0");
    testbed.waitSeconds(1);
    EXPECT_TRUE(testbed.isRxPathRestored());
    EXPECT_EQ(0, testbed.pAd->BgndScanCtrl.ScanType);
}

TEST(BackgroundScan, RxPathIsRestoredThoughFirmwareLosesCommand)
{
    constexpr u8 come_back = 8;
    BgndScanTestbed testbed("WirelessMode=14\nChannel=36\nCountryRegionABand=7\nHT_BW=0\nVHT_BW=0\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.qchip.firmware->watcher = [&, calls = 0](const chip::Command &command) mutable {
        if (command.ext == PATHS && command.byte(5) == come_back && !calls++)
            testbed.qchip.firmware->setReplyQuirk(PATHS, {.times = 1, .mute = true, .status = 1});
    };
    testbed.set("vn0", "bgndscan=2");
    testbed.waitSeconds(12);
    EXPECT_TRUE(testbed.isRxPathRestored());
}

// During a scan, beamforming is off. A station that joins meanwhile may get the WCID of a station that has left. The
// end of the scan must not switch beamforming on for the new station.
TEST(BackgroundScan, BeamformingIsRestoredForSameStationOnly)
{
    constexpr u8 BEAMFORMING = 0x1E, APPLY = 2;
    // address of the third word of the first entry in the chip's station table, and the word's bit for explicit
    // beamforming
    constexpr u32 third_word = 0x30108, explicit_beam = 1u << 26;
    BgndScanTestbed testbed("WirelessMode=14\nChannel=36\nCountryRegionABand=7\nHT_BW=0\nVHT_BW=0\n");
    Station &phone = testbed.station("phone"), &tablet = testbed.station("tablet");
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(1);
    ASSERT_TRUE(phone.join("ci"));
    std::vector<int> beams; // commands that switched beamforming on (TRUE) or off (FALSE)
    testbed.qchip.firmware->watcher = [&](const chip::Command &command) {
        if (command.ext == BEAMFORMING && command.byte(0) == APPLY)
            beams.push_back(command.byte(2));
    };
    const auto scan = [&](auto meanwhile) {
        beams.clear();
        testbed.qchip.poke(third_word, explicit_beam);
        testbed.set("vn0", "bgndscan=2");
        testbed.wait(300);
        testbed.qchip.poke(third_word, 0);
        meanwhile();
        testbed.waitSeconds(6);
    };
    scan([] {});
    EXPECT_EQ((std::vector<int>{FALSE, TRUE}), beams);
    scan([&] {
        phone.deauthenticate();
        testbed.wait(100);
        ASSERT_TRUE(tablet.join("ci"));
    });
    EXPECT_EQ((std::vector<int>{FALSE}), beams);
}

TEST(BackgroundScan, WideChannelIsRatedByItsBusiestSubchannel)
{
    OneCard card{{.profile = "WirelessMode=14\nChannel=36\n"}};
    ASSERT_EQ(0, card.open("vn0"));
    BGND_SCAN_CTRL &scan = card.pAd->BgndScanCtrl;
    const struct {
        u16 duration;
        BGND_SCAN_CHANNEL channel[4];
        u8 best;
    } cases[] = {
        {200, {{36, 38, 0, 0, 100}, {40, 38, 0, 0, 60000}, {44, 46, 0, 0, 50000}, {48, 46, 0, 0, 40000}}, 48},
        {200, {{36, 38, 0, 1, 0}, {40, 38, 0, 0, 0}, {44, 46, 0, 0, 50000}, {48, 46, 0, 0, 60000}}, 44},
        // each 40 MHz block contains a skipped channel, so no channel is selected
        {200, {{36, 38, 0, 1}, {40, 38, 0, 0}, {44, 46, 0, 0}, {48, 46, 0, 1}}, 0},
        // On channel 40, the access point itself sent all the time, so the short busy time doesn't mean that the
        // channel is quiet.
        {200, {{36, 36, 0, 0, 90000}, {40, 40, 0, 0, 10, 0, 0, 300000}, {44, 44, 0, 1}, {48, 48, 0, 1}}, 36},
        {0, {{36, 36, 0, 0, 9}, {40, 40, 0, 0, 9}, {44, 44, 0, 1}, {48, 48, 0, 1}}, 40},
    };
    for (const auto &c : cases) {
        scan.ScanDuration = c.duration;
        scan.ChannelListNum = 4;
        std::copy_n(c.channel, 4, scan.ScanCh);
        GenerateGroupChannelList(card.pAd);
        EXPECT_EQ(c.best, BgndSelectBestChannel(card.pAd));
    }
}

// The BSS starts at once, on a channel without radar detection. It switches to its configured channel when the CAC has
// ended.
TEST(ZeroWait, BssBeaconsOnOtherChannelDuringCac)
{
    BgndScanTestbed testbed(kZeroWait + "Channel=52\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_FALSE(is_5g_dfs_channel(testbed.channel()));
    testbed.waitSeconds(80);
    EXPECT_EQ(52, testbed.channel());
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());

    // Radar on the operating channel makes the BSS switch at once, and another channel gets its CAC. Then radar is
    // detected on the channel of this CAC, too.
    testbed.radar();
    testbed.waitSeconds(5);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_FALSE(is_5g_dfs_channel(testbed.channel()));
    if (const u8 checked = testbed.qchip.firmware->asked.background.channel) {
        testbed.radar(checked);
        testbed.waitSeconds(5);
        EXPECT_NE(checked, testbed.qchip.firmware->asked.background.channel);
        EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    }
    testbed.waitSeconds(90);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_EQ("", testbed.wrong);
}

// While channel 52 has its CAC, the first BSS uses another channel. A second BSS opens there, and the driver begins the
// CAC again. At its end, the band must switch to channel 52.
TEST(ZeroWait, OpeningSecondBssDoesNotEndCac)
{
    BgndScanTestbed testbed(kZeroWait + "Channel=52\nBssidNum=2\nSSID1=one\nSSID2=two\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(20);
    const u8 meanwhile = testbed.channel();
    EXPECT_FALSE(is_5g_dfs_channel(meanwhile));
    ASSERT_EQ(0, testbed.open("vn1"));
    testbed.waitSeconds(5);
    EXPECT_EQ(meanwhile, testbed.channel());
    EXPECT_EQ(52, testbed.qchip.firmware->asked.background.channel);
    testbed.waitSeconds(80);
    EXPECT_EQ(52, testbed.channel());
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_EQ("", testbed.wrong);
}

TEST(ZeroWait, NewChannelSettingEndsCac)
{
    BgndScanTestbed testbed(kZeroWait + "Channel=52\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(20);
    testbed.set("vn0", "Channel=100");
    testbed.waitSeconds(10);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_EQ(100, testbed.qchip.firmware->asked.background.channel);
    const std::string other = testbed.channel() == 44 ? "48" : "44";
    testbed.set("vn0", "Channel=" + other);
    testbed.waitSeconds(10);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_EQ(other, std::to_string(testbed.channel()));
    EXPECT_EQ(0, testbed.qchip.firmware->asked.background.channel);
    EXPECT_EQ("", testbed.wrong);
}
