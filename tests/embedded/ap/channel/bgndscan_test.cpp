// The second receive path listens elsewhere while the access point serves: for a better channel, or for radar on the
// one that it wants.
#include "tests/fixtures/radar_house.h"

#include "ql_wifi/embedded/ap/channel/ap_bgndscan.h"

#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

namespace {

constexpr u8 PATHS = 0x4E;
constexpr u32 BUSY = 0x24A48; // of the second path

struct BgndScanTestbed : RadarHouse {
    explicit BgndScanTestbed(const std::string &profile) : RadarHouse(profile)
    {
        qchip.firmware->watcher = [this](const chip::Command &command) {
            if (command.ext != PATHS || command.byte(6) != 1)
                return;
            scannedChannels += std::to_string(command.byte(0)) + " ";
            const u32 busy = command.byte(0) == quietChannel ? 1000 : 50000;
            qchip.later(100'000, [this, busy] { qchip.poke(BUSY, busy); }); // the visit lasts twice as long
        };
    }
    bool isRxPathBack() const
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
    BgndScanTestbed house("WirelessMode=9\nChannel=6\nCountryRegionABand=6\nHT_BW=0\nVHT_BW=0\n");
    ASSERT_EQ(0, house.open("vn0"));
    ASSERT_EQ(0, house.set("vn0", "WirelessMode=14"));
    house.set("vn0", "bgndscan=2");
    house.pass(6);
    EXPECT_EQ("36 40 44 48 ", house.scannedChannels);
}

TEST(BackgroundScan, SwitchesToQuietestChannel)
{
    BgndScanTestbed house(
        "WirelessMode=14\nChannel=36\nCountryRegionABand=7\nHT_BW=0\nVHT_BW=0\nBgndScanSkipCh=40;157\n");
    ASSERT_EQ(0, house.open("vn0"));
    house.pass(1);
    house.quietChannel = 153;
    house.set("vn0", "bgndscan=2");
    house.pass(6);
    EXPECT_EQ("36 44 48 52 56 60 64 100 104 108 112 116 120 124 128 132 136 140 149 153 161 165 ",
              house.scannedChannels);
    EXPECT_EQ(153, house.pAd->BgndScanCtrl.BestChannel);
    EXPECT_TRUE(house.isRxPathBack());
    EXPECT_EQ(36, house.channel());

    house.set("vn0", "bgndscan=3");
    house.pass(8);
    EXPECT_EQ(153, house.channel());
    EXPECT_TRUE(house.serves());

    // A step every ten seconds, and an end in the middle.
    house.scannedChannels.clear();
    house.set("vn0", "bgndscan=1");
    house.pass(22);
    EXPECT_EQ("36 44 48 ", house.scannedChannels);
    house.kernel.run(50 * MS);
    house.set("vn0", "bgndscan=2");
    house.set("vn0", "bgndscan=0");
    house.pass(1);
    EXPECT_TRUE(house.isRxPathBack());
    EXPECT_EQ(0, house.pAd->BgndScanCtrl.ScanType);
}

TEST(BackgroundScan, RxPathReturnsThoughFirmwareLosesCommand)
{
    constexpr u8 come_back = 8;
    BgndScanTestbed house("WirelessMode=14\nChannel=36\nCountryRegionABand=7\nHT_BW=0\nVHT_BW=0\n");
    ASSERT_EQ(0, house.open("vn0"));
    house.qchip.firmware->watcher = [&, calls = 0](const chip::Command &command) mutable {
        if (command.ext == PATHS && command.byte(5) == come_back && !calls++)
            house.qchip.firmware->treat(PATHS, {.times = 1, .mute = true, .status = 1});
    };
    house.set("vn0", "bgndscan=2");
    house.pass(12);
    EXPECT_TRUE(house.isRxPathBack());
}

// A number of the chip's table is lent: who comes while the path is away never had the beam that rests.
TEST(BackgroundScan, BeamformingIsRestoredForSameStationOnly)
{
    constexpr u8 BEAMFORMING = 0x1E, APPLY = 2;
    constexpr u32 third_word = 0x30108, explicit_beam = 1u << 26; // of the first station
    BgndScanTestbed house("WirelessMode=14\nChannel=36\nCountryRegionABand=7\nHT_BW=0\nVHT_BW=0\n");
    Station &phone = house.station("phone"), &tablet = house.station("tablet");
    ASSERT_EQ(0, house.open("vn0"));
    house.pass(1);
    ASSERT_TRUE(phone.join("ql5290"));
    std::vector<int> beams; // that were switched on or off
    house.qchip.firmware->watcher = [&](const chip::Command &command) {
        if (command.ext == BEAMFORMING && command.byte(0) == APPLY)
            beams.push_back(command.byte(2));
    };
    const auto scan = [&](auto meanwhile) {
        beams.clear();
        house.qchip.poke(third_word, explicit_beam);
        house.set("vn0", "bgndscan=2");
        house.wait(300);
        house.qchip.poke(third_word, 0);
        meanwhile();
        house.pass(6);
    };
    scan([] {});
    EXPECT_EQ((std::vector<int>{FALSE, TRUE}), beams);
    scan([&] {
        phone.quit();
        house.wait(100);
        ASSERT_TRUE(tablet.join("ql5290"));
    });
    EXPECT_EQ((std::vector<int>{FALSE}), beams);
}

TEST(BackgroundScan, WideChannelIsRatedByItsBusiestPart)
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
        {200, {{36, 38, 0, 1}, {40, 38, 0, 0}, {44, 46, 0, 0}, {48, 46, 0, 1}}, 0}, // no move
        // We sent all the time, and heard nothing: that is no quiet channel.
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

// The access point serves at once, and goes to its channel when that has been listened to.
TEST(ZeroWait, ServesOnOtherChannelDuringCac)
{
    BgndScanTestbed house(kZeroWait + "Channel=52\n");
    ASSERT_EQ(0, house.open("vn0"));
    EXPECT_TRUE(house.serves());
    EXPECT_FALSE(may_have_radar(house.channel()));
    house.pass(80);
    EXPECT_EQ(52, house.channel());
    EXPECT_TRUE(house.serves());

    // Radar there: away, while the next channel is checked; and radar on that one.
    house.radar();
    house.pass(5);
    EXPECT_TRUE(house.serves());
    EXPECT_FALSE(may_have_radar(house.channel()));
    if (const u8 checked = house.qchip.firmware->asked.background.channel) {
        house.radar(checked);
        house.pass(5);
        EXPECT_NE(checked, house.qchip.firmware->asked.background.channel);
        EXPECT_TRUE(house.serves());
    }
    house.pass(90);
    EXPECT_TRUE(house.serves());
    EXPECT_EQ("", house.wrong);
}

// A second BSS joins the first one where it serves, and the check goes on afterwards.
TEST(ZeroWait, OpeningSecondBssDoesNotEndCac)
{
    BgndScanTestbed house(kZeroWait + "Channel=52\nBssidNum=2\nSSID1=one\nSSID2=two\n");
    ASSERT_EQ(0, house.open("vn0"));
    house.pass(20);
    const u8 meanwhile = house.channel();
    EXPECT_FALSE(may_have_radar(meanwhile));
    ASSERT_EQ(0, house.open("vn1"));
    house.pass(5);
    EXPECT_EQ(meanwhile, house.channel());
    EXPECT_EQ(52, house.qchip.firmware->asked.background.channel);
    house.pass(80);
    EXPECT_EQ(52, house.channel());
    EXPECT_TRUE(house.serves());
    EXPECT_EQ("", house.wrong);
}

TEST(ZeroWait, NewChannelSettingEndsCac)
{
    BgndScanTestbed house(kZeroWait + "Channel=52\n");
    ASSERT_EQ(0, house.open("vn0"));
    house.pass(20);
    house.set("vn0", "Channel=100");
    house.pass(10);
    EXPECT_TRUE(house.serves());
    EXPECT_EQ(100, house.qchip.firmware->asked.background.channel);
    const std::string other = house.channel() == 44 ? "48" : "44";
    house.set("vn0", "Channel=" + other);
    house.pass(10);
    EXPECT_TRUE(house.serves());
    EXPECT_EQ(other, std::to_string(house.channel()));
    EXPECT_EQ(0, house.qchip.firmware->asked.background.channel);
    EXPECT_EQ("", house.wrong);
}
