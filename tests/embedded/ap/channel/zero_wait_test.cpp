// With "DfsZeroWait=1" the band serves elsewhere while its channel is checked. A channel is free for the width and the
// time that somebody listened.
#include "tests/fixtures/radar_house.h"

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

struct ZeroWaitTestbed : RadarHouse {
    explicit ZeroWaitTestbed(const std::string &profile) : RadarHouse(kZeroWait + profile)
    {
        EXPECT_EQ(0, open("vn0"));
    }
    ~ZeroWaitTestbed() { EXPECT_EQ("", wrong.substr(0, 60)); } // the first rule that it broke
    void type(const char *command) { EXPECT_EQ(0, set("vn0", command)) << command; }
};

} // namespace

// Chosen by the card itself, since all others are busy.
TEST(ZeroWait, AutomaticallyChosenChannelNeedsCac)
{
    for (const char *command : {"AutoChannelSel=1", "AutoChannelSel=2", "qloadalarmtimethres=50"}) {
        SCOPED_TRACE(command);
        ZeroWaitTestbed house(kNarrow + "Channel=36\n");
        house.pass(3);
        std::vector<std::unique_ptr<air::RootAp>> crowd;
        for (const u8 channel : {36, 40, 44, 48, 149, 153, 157, 161, 165}) {
            house.air.busy[channel] = 80;
            crowd.push_back(std::make_unique<air::RootAp>(house.air, air::Address{2, 0, 0, 0, 7, channel}, channel,
                                                          air::Network{.ssid = "other"}));
        }
        house.type(command);
        house.pass(40);
    }
}

TEST(ZeroWait, CacIsRepeatedAfterRadioWasOff)
{
    for (const auto &pause : kRadioOffCommands) {
        SCOPED_TRACE(pause.off);
        ZeroWaitTestbed house(kWide + "Channel=52\n");
        house.pass(90);
        ASSERT_EQ(52, house.channel());
        house.type(pause.off);
        house.wait(100'000);
        house.type(pause.on);
        house.pass(10);
        EXPECT_TRUE(house.serves()) << "elsewhere";
    }
}

// A pause has all antennas, and the channel that its owner wants comes later.
TEST(ZeroWait, CacInterruptedByRadioOffStartsAgain)
{
    for (const auto &pause : kRadioOffCommands) {
        SCOPED_TRACE(pause.off);
        ZeroWaitTestbed house(kWide + "Channel=52\n");
        house.pass(10);
        house.type(pause.off);
        EXPECT_EQ(0, house.qchip.firmware->asked.background.channel);
        house.wait(80'000);
        house.type(pause.on);
        house.pass(150);
        EXPECT_EQ(52, house.channel());
    }
}

// Radar is at the far end of the 80 MHz that are used next; and a checked channel that gets wider has a part that
// nobody has listened to.
TEST(ZeroWait, CacCoversWholeBandwidth)
{
    {
        ZeroWaitTestbed house(kNarrow + "Channel=36\n");
        house.pass(3);
        for (const char *command : {"HtBw=1", "VhtBw=1", "Channel=52"})
            house.type(command);
        house.pass(30);
        house.radar(64);
        house.pass(60);
    }
    ZeroWaitTestbed house("HT_BW=1\nVHT_BW=0\nChannel=52\n");
    house.pass(90);
    house.type("VhtBw=1");
    house.pass(3);
    EXPECT_TRUE(house.serves() && house.channel() != 52);
    house.pass(90);
    EXPECT_TRUE(house.serves() && house.channel() == 52 && house.qchip.state.bands[0].bandwidth == 2);
}

// It still serves on channel 36, and 160 MHz of that have radar, too.
TEST(ZeroWait, WiderRadioIsSilentDuringCac)
{
    ZeroWaitTestbed house(kWide + "Channel=52\n");
    house.pass(20);
    house.type("VhtBw=2");
    EXPECT_FALSE(house.serves());
    house.pass(70);
    EXPECT_TRUE(house.serves());
}

// Refused once, the second path listens all the same. Refused for good, the band stays on a free channel.
TEST(ZeroWait, ServesThoughFirmwareRefusesRxPath)
{
    constexpr u8 paths = 0x4E;
    for (const bool for_good : {false, true}) {
        SCOPED_TRACE(for_good);
        ZeroWaitTestbed house(kWide + "Channel=36\n");
        house.pass(3);
        house.qchip.firmware->treat(paths, {.times = for_good ? 100u : 1u, .status = 1});
        house.type("Channel=52");
        house.pass(30);
        EXPECT_TRUE(house.serves());
        house.pass(60);
        EXPECT_TRUE(house.serves());
        EXPECT_EQ(for_good, !may_have_radar(house.channel()));
    }
}

TEST(ZeroWait, RadarDuringChannelSwitchDoesNotSkipCac)
{
    for (const u64 later_ms : {20, 400}) {
        SCOPED_TRACE(later_ms);
        ZeroWaitTestbed house(kWide + "Channel=52\nAutoChannelSkipList=40;44;48;149;153;157;161;165\n");
        house.pass(90);
        house.type("Channel=60");
        house.wait(later_ms);
        house.radar();
        house.pass(90);
        EXPECT_FALSE(house.qchip.firmware->asked.bands[0].hushed) << "data may leave again";
    }
}

TEST(ZeroWait, EndsWhenDfsIsSwitchedOff)
{
    ZeroWaitTestbed house(kWide + "Channel=52\n");
    house.pass(90);
    house.type("IEEE80211H=0");
    house.pass(3);
    EXPECT_TRUE(house.serves());
    EXPECT_FALSE(house.qchip.firmware->asked.detectors[0]) << "what it hears would stop all data";
}

// The second receive path uses the third and fourth antenna. A card without them received nothing in its CAC, and then
// sent on a channel that may have radar.
TEST(ZeroWait, CardWithTwoAntennasIsSilentDuringItsCac)
{
    RadarHouse house(kZeroWait + kWide + "Channel=52\nE2pAccessMode=4\n");
    constexpr u32 antennas = 0x34;
    std::vector<u8> image = chip::Efuse::defaultImage(0);
    image[antennas] = 0x22;
    std::filesystem::create_directories(house.root + "/etc/wlan");
    std::ofstream(house.root + "/etc/wlan/QL5290E_EEPROM1.bin", std::ios::binary)
        .write(reinterpret_cast<const char *>(image.data()), long(image.size()));
    ASSERT_EQ(0, house.open("vn0"));
    ASSERT_EQ(0x22, house.pAd->Antenna & 0xFF);
    house.pass(5);
    EXPECT_FALSE(house.serves());
    house.pass(90);
    EXPECT_TRUE(house.serves());
    EXPECT_EQ(52, house.channel());
    EXPECT_EQ("", house.wrong);
}
