// Networks that share a radio open, close and ask for a channel while their band moves.
#include "tests/fixtures/bytes.h"
#include "tests/fixtures/radar_house.h"

#include "ql_wifi/os/linux/time.h"

#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

namespace {

enum : u8 { ON_CHANNEL = 3, CHANNEL_SWITCH = 37, ERP = 42, HT = 61, WRAPPER = 196 }; // elements

// Of the beacon that the firmware sends for a BSS.
Bytes element(OneCard &card, u32 bss, u8 id)
{
    constexpr std::size_t in_front = 32 + 24 + 12; // descriptor, header, fixed fields
    const std::span<const u8> frame =
        card.qchip.firmware->asked.beacons[card.pAd->ApCfg.MBSSID[bss].wdev.OmacIdx].frame;
    const auto found = air::element(frame.subspan(std::min(in_front, frame.size())), id);
    return {found.begin(), found.end()};
}

const std::string kTwoOn5G = "BssidNum=2\nSSID1=a\nSSID2=b\nWirelessMode=14\nIEEE80211H=1\nDfsEnable=1\nHT_BW=1\n"
                             "VHT_BW=1\nRDRegion=FCC\nCountryRegionABand=7\n";

struct SharedChannelSwitch : testing::Test {
    RadarHouse house{"Channel=36\n" + kTwoOn5G};

    void SetUp() override
    {
        ASSERT_EQ(0, house.open("vn0"));
        ASSERT_EQ(0, house.open("vn1"));
        house.pass(1);
    }
    void TearDown() override { house.air.watcher.complaints.clear(); } // they say the same once more
};

} // namespace

TEST_F(SharedChannelSwitch, OpeningMainBssEndsAnnouncement)
{
    house.close("vn0");
    ASSERT_EQ(0, house.set("vn1", "Channel=149"));
    ASSERT_EQ(0, house.open("vn0"));
    house.pass(30);
    EXPECT_EQ(Bytes{149}, element(house, 1, ON_CHANNEL));
    EXPECT_EQ(Bytes{}, element(house, 1, CHANNEL_SWITCH));
}

TEST_F(SharedChannelSwitch, CacRunsThoughMainBssReopens)
{
    ASSERT_EQ(0, house.set("vn0", "Channel=100"));
    house.wait(50);
    house.close("vn0");
    ASSERT_EQ(0, house.open("vn0"));
    house.pass(10);
    EXPECT_EQ("", house.wrong);
}

TEST_F(SharedChannelSwitch, AnnouncesBandwidthOfEachNetwork)
{
    ASSERT_EQ(0, house.set("vn1", "VhtBw=0"));
    ASSERT_EQ(0, house.set("vn0", "Channel=149"));
    for (const u32 bss : {0u, 1u}) {
        const Bytes wrapper = element(house, bss, WRAPPER);
        ASSERT_LT(4u, wrapper.size());
        EXPECT_EQ((Bytes{194, 3, u8(bss == 0), u8(bss == 0 ? 155 : 0)}), Bytes(wrapper.begin(), wrapper.begin() + 4));
    }
}

TEST_F(SharedChannelSwitch, CoexistenceRescanDoesNotSkipCac)
{
    ASSERT_EQ(0, house.set("vn0", "Channel=52"));
    house.wait(20);
    house.set("vn0", "AP2040Rescan=1");
    house.pass(10);
    EXPECT_EQ("", house.wrong);
}

TEST_F(SharedChannelSwitch, CountdownRunsOnOldChannel)
{
    for (u8 channel = 36; channel <= 165; channel++)
        house.air.busy[channel] = channel < 149 ? 50 : 5;
    ASSERT_EQ(0, house.set("vn0", "AutoChannelSel=3"));
    house.pass(8);
    EXPECT_EQ(149, house.channel());
    EXPECT_EQ(std::vector<std::string>{}, std::exchange(house.qchip.complaints, {}));
}

// Where they serve there is no room for its width.
TEST_F(SharedChannelSwitch, OpeningWideNetworkDoesNotMoveOthers)
{
    house.close("vn1"); // 80 MHz
    ASSERT_EQ(0, house.set("vn0", "HtBw=0"));
    ASSERT_EQ(0, house.set("vn0", "Channel=165"));
    house.pass(3);
    ASSERT_EQ(0, house.open("vn1"));
    house.pass(1);
    EXPECT_EQ(165, house.channel());
    EXPECT_TRUE(house.station("phone").join("b"));

    ASSERT_EQ(0, house.set("vn1", "VhtBw=2")); // 160 MHz
    ASSERT_EQ(0, house.set("vn0", "Channel=149"));
    house.pass(3);
    EXPECT_EQ(149, house.channel());
}

TEST(ZeroWait, MainBssOpensDuringCac)
{
    RadarHouse house("DfsZeroWait=1\nChannel=52\n" + kTwoOn5G);
    ASSERT_EQ(0, house.open("vn0")); // makes the other device
    house.close("vn0");
    ASSERT_EQ(0, house.open("vn1"));
    house.pass(20);
    ASSERT_EQ(0, house.open("vn0"));
    house.pass(120);
    EXPECT_EQ(0, house.qchip.firmware->asked.background.channel);
    EXPECT_EQ(52, house.channel());
}

// Ticks wrap after 497 days.
TEST(Protection, EndsAfterNeighbourApLeftThoughTicksWrap)
{
    House house("SSID=ci\nWirelessMode=9\nChannel=6\nHT_BSSCoexistence=0\n");
    ASSERT_EQ(0, house.open("vn0"));
    house.wait(2000);
    constexpr u32 days_250 = 250u * 24 * 3600 * OS_HZ;
    house.pAd->ApCfg.LegacyBssSeenTime = house.pAd->ApCfg.NonHtBssSeenTime[0] = house.pAd->Mlme.Now32 - days_250;
    house.wait(2000);
    EXPECT_EQ(Bytes{0}, element(house, 0, ERP));
    const Bytes operation = element(house, 0, HT);
    ASSERT_LT(2u, operation.size());
    EXPECT_EQ(0, operation[2] & 3) << "HT protection";
}

// A command restarts a band while its detector reports: nobody sends on the closed channel, nor on a new one that was
// not listened to.
TEST(SharedRadar, ChannelIsLeftThoughCommandRestartsBand)
{
    for (const char *command : {"SSID=ci", "Channel=60", "HtBw=0"})
        for (const u64 ms : {0, 1, 3, 8, 20, 50, 120, 300}) {
            RadarHouse house("Channel=52\n" + kTwoOn5G);
            ASSERT_EQ((std::pair{0, 0}), (std::pair{house.open("vn0"), house.open("vn1")}));
            house.pass(70);
            ASSERT_TRUE(house.serves());
            house.qchip.later(ms * MS, [&] { house.radar(); });
            house.set("vn0", command);
            house.pass(75);
            EXPECT_EQ("", house.wrong) << command << " " << ms << " ms";
            EXPECT_TRUE(house.serves()) << command << " " << ms << " ms";
            house.air.watcher.complaints.clear();
        }
}
