// A client link and its radio's channel: what holds for the networks of a band holds for the link, too.
#include "tests/embedded/ap/client/next_door.h"
#include "tests/fixtures/bytes.h"
#include "tests/fixtures/radar_house.h"

#include "platform/chip/firmware.h"

namespace {

const std::string kTwoRadios = "DBDC_MODE=1\nBssidNum=2\nWirelessMode=9;14\nChannel=6;36\nSSID1=low\nSSID2=high\n"
                               "ApCliEnable=1;1\nApCliSsid=down;up\nApCliWirelessMode=9;14\nHT_BSSCoexistence=0\n";

bool waitUntilJoined(House &house, const char *device, const air::RootAp &root, u32 seconds = 10)
{
    const air::Address own = house.stack(device).address();
    for (u32 ms = 0; ms < 1000 * seconds && !(root.client(own) && root.client(own)->talks); ms += 100)
        house.wait(100);
    return root.client(own) && root.client(own)->talks;
}

} // namespace

// The way up is on 5 GHz, where the house has no network of its own. Its radio comes back from a pause, too.
TEST(LinkChannel, LinkWithoutABssStartsItsRadio)
{
    for (const char *more : {"", "IEEE80211H=1\n"}) {
        House house(kTwoRadios + more);
        const air::RootAp up(house.air, RootApTestbed::ROOT, 36, {.ssid = "up"});
        ASSERT_EQ((std::pair{0, 0}), (std::pair{house.open("vn0"), house.open("apcli1")}));
        EXPECT_TRUE(waitUntilJoined(house, "apcli1", up)) << more;
        ASSERT_EQ(0, house.set("vn0", "ATE=ATESTART"));
        ASSERT_EQ(0, house.set("vn0", "ATE=ATESTOP"));
        house.wait(1000);
        EXPECT_TRUE(waitUntilJoined(house, "apcli1", up)) << more;
    }
}

// A link that opened in low power failed, and all radios stayed off until the card was closed.
TEST(LinkChannel, OpenOrCloseInLowPowerRestartsTheRadios)
{
    for (const bool opens : {true, false}) {
        RootApTestbed house({.ssid = "next door"}, 6);
        ASSERT_EQ(0, house.open("vn0"));
        if (!opens) {
            ASSERT_EQ(0, house.open("apcli0"));
        }
        ASSERT_EQ(0, house.set("vn0", "Lp=1"));
        EXPECT_EQ(0, opens ? house.open("apcli0") : house.close("apcli0"));
        house.wait(3000);
        EXPECT_TRUE(house.station("phone").join("ci")) << (opens ? "opened" : "closed");
    }
}

// An access point that was heard on channel 36 ended the wait for radar on channel 100.
TEST(LinkChannel, RootApOnAnotherChannelDoesNotEndTheCac)
{
    for (const u64 ms : {800, 1200, 1600}) { // of the link's attempts
        RadarHouse house("SSID=ci\nChannel=36\nWirelessMode=14\nIEEE80211H=1\nDfsEnable=1\nHT_BW=1\nVHT_BW=1\n"
                         "RDRegion=FCC\nCountryRegionABand=7\nApCliEnable=1\nApCliSsid=next door\n"
                         "ApCliAuthMode=WPA2PSK\nApCliEncrypType=AES\nApCliWPAPSK=another key\n");
        const air::RootAp root(house.air, RootApTestbed::ROOT, 36, {.ssid = "next door", .passphrase = "open sesame"});
        ASSERT_EQ((std::pair{0, 0}), (std::pair{house.open("vn0"), house.open("apcli0")}));
        house.pass(5);
        house.wait(ms);
        ASSERT_EQ(0, house.set("vn0", "Channel=100"));
        house.pass(50);
        EXPECT_EQ(100, house.channel());
        EXPECT_EQ("", house.wrong.substr(0, 60)) << ms;
    }
}

// It is too narrow for what the profile wants. The network took the band to the first channel before the link opened: a
// repeater never found its access point again behind a power cut.
TEST(LinkChannel, StartsOnANarrowChannel)
{
    for (const char *channel : {"149", "165"}) {
        House house("SSID=ci\nWirelessMode=14\nCountryRegionABand=7\nHT_BW=1\nVHT_BW=2\nApCliEnable=1\nApCliSsid=up\n"
                    "Channel=" +
                    std::string(channel) + '\n');
        const air::RootAp up(house.air, RootApTestbed::ROOT, u8(std::stoi(channel)), {.ssid = "up"});
        ASSERT_EQ(0, house.open("vn0") | house.open("apcli0"));
        EXPECT_TRUE(waitUntilJoined(house, "apcli0", up) && house.station("phone").join("ci")) << channel;
    }
}

// Nobody is associated, but hosts on the wire use the link.
TEST(LinkChannel, AutomaticChannelSelectionKeepsTheChannelOfALink)
{
    RootApTestbed house({.ssid = "next door"}, 6, "ACSCheckTime=1\n");
    ASSERT_TRUE(house.join());
    house.air.busy[6] = 60;
    house.wait(3'700'000); // an hour
    EXPECT_EQ(6, house.link.wdev.channel);
}

// Its owner types another mode on a card with one radio. The link stayed behind with the old one, and as soon as it was
// wider than its network, the radio stood between two channels, and nobody heard it any more.
TEST(LinkChannel, LinkFollowsItsBssToTheOtherBand)
{
    RootApTestbed house({.ssid = "next door", .bandwidth = 1}, 36, "HT_BW=1\nHT_BSSCoexistence=0\n");
    ASSERT_TRUE(house.join());
    for (const char *command : {"WirelessMode=9", "Channel=6", "HtBw=0"})
        ASSERT_EQ(0, house.set("vn0", command));
    house.root.move(6, 0, false);
    house.wait(10'000);
    house.root.forget();
    house.wait(10'000);
    EXPECT_TRUE(house.root.client(house.up.address()));
    EXPECT_TRUE(house.station("phone").join("ci"));
}

// Its owner types the other side for the secondary channel, while another network keeps the radio where it is. As soon
// as the link joined anew, all beacons promised a side that the radio didn't have.
TEST(LinkChannel, LinkKeepsTheSecondaryChannelOfItsRadio)
{
    RootApTestbed house({.ssid = "next door", .bandwidth = 1}, 6,
                        "HT_BW=1\nHT_BSSCoexistence=0\nBssidNum=2\nSSID2=b\n");
    ASSERT_TRUE(house.join() && house.open("vn1") == 0);
    for (const char *command : {"HtExtcha=0", "HtBw=0", "HtBw=1"})
        ASSERT_EQ(0, house.set("vn0", command));
    house.root.forget();
    house.wait(10'000);
    EXPECT_TRUE(house.root.client(house.up.address()));
    EXPECT_EQ(std::vector<std::string>{}, house.air.watcher.complaints);
}

// --- its access point moves ------------------------------------------------------------------------------------------
// In an action frame it says so. The house's own network follows as it does after a beacon: its stations are told, and
// no channel is used that radar has closed.
TEST(LinkCsa, ActionFrameIsFollowedLikeABeacon)
{
    constexpr u8 HT_OPERATION = 61;
    for (const u8 to : {u8{44}, u8{52}}) {
        RootApTestbed house({.ssid = "next door"}, 36, "IEEE80211H=1\nDfsEnable=1\nCountryRegionABand=7\n");
        ASSERT_TRUE(house.join());
        for (CHANNEL_ENTRY &entry : house.pAd->ChannelList)
            if (entry.Channel == 52)
                entry.NonOccupancy = 1800; // radar was there
        Station &phone = house.station("phone");
        ASSERT_TRUE(phone.join("ci"));
        u32 wrong_beacons = 0, on_closed = 0;
        house.air.tap = [&](const air::Frame &frame) {
            if (frame.address(2) != house.stack("vn0").address())
                return;
            const auto operation = frame.kind() == air::BEACON ? air::element(frame.body().subspan(12), HT_OPERATION)
                                                               : std::span<const u8>{};
            wrong_beacons += !operation.empty() && operation[0] != frame.channel;
            on_closed += frame.channel == 52;
        };
        house.root.manage(house.up.address(), air::ACTION, std::array<u8, 7>{0, 4, 37, 3, 1, to, 3});
        house.root.move(to, 3, false);
        house.wait(8000);
        house.air.tap = nullptr;
        EXPECT_EQ((std::pair{0u, 0u}), (std::pair{wrong_beacons, on_closed})) << +to;
        EXPECT_EQ(to == 44 ? 44 : 36, house.link.wdev.channel);
        EXPECT_FALSE(to == 44 && phone.joined() && phone.channel() == 36) << "it was not told";
    }
}

// There is room for 20 MHz, and the house's own networks have 80: they stay there when they restart. Where there may be
// radar nobody waits elsewhere, since the access point is heard.
TEST(LinkCsa, LinkFollowsToANarrowOrRadarChannel)
{
    for (const u8 to : {u8{165}, u8{140}}) {
        House house(
            "SSID=ci\nWirelessMode=14\nChannel=36\nIEEE80211H=1\nDfsEnable=1\nDfsZeroWait=1\nHT_BW=1\nVHT_BW=1\n"
            "CountryRegionABand=7\nApCliEnable=1\nApCliSsid=up\n");
        air::RootAp up(house.air, RootApTestbed::ROOT, 36, {.ssid = "up"});
        ASSERT_EQ((std::pair{0, 0}), (std::pair{house.open("vn0"), house.open("apcli0")}));
        ASSERT_TRUE(waitUntilJoined(house, "apcli0", up));
        up.move(to, 5);
        house.wait(8000);
        EXPECT_EQ(to, house.qchip.state.bands[0].control_channel);
        ASSERT_EQ(0, house.set("vn0", "SSID=ci"));
        house.wait(5000);
        EXPECT_EQ(to, house.qchip.state.bands[0].control_channel);
        EXPECT_TRUE(waitUntilJoined(house, "apcli0", up));
    }
}

// One beacon, which anybody can forge, announces a move. The access point stays.
TEST(LinkCsa, LinkReturnsAfterAForgedCsa)
{
    for (const u8 from : {u8{36}, u8{6}}) {
        RootApTestbed house({.ssid = "next door", .passphrase = "open sesame"}, from,
                            "IEEE80211H=1\nHT_BSSCoexistence=0\n");
        ASSERT_TRUE(house.join());
        Station &stranger = house.station("stranger");
        stranger.follow(from);
        const Bytes moves = from == 6 ? hex("25 03 00 0B 01") : hex("25 03 01 95 01"); // to 11, to 149
        stranger.raw(air::beaconOf(RootApTestbed::ROOT, "next door", from, moves));
        house.wait(2000);
        EXPECT_NE(from, house.link.wdev.channel);
        EXPECT_TRUE(house.waitUntilUp(30'000));
    }
}

// It says so twenty seconds before. Whoever goes at once has nobody to talk to, and is back when the other one leaves.
TEST(LinkCsa, LinkSwitchesWhenTheCountdownEnds)
{
    air::Network network{.ssid = "next door"};
    RootApTestbed house(network, 36, "IEEE80211H=1\n");
    ASSERT_TRUE(house.join());
    network.more_elements = {37, 3, 0, 44, 200};
    house.root.become(network);
    house.wait(5000);
    house.expectTrafficBothWays();
    network.more_elements.clear();
    house.root.become(network);
    house.root.move(44);
    house.wait(1000);
    EXPECT_TRUE(house.waitUntilUp());
}

// It goes on before the link is back, and was lost for good; also one whose beacons hide its name.
TEST(LinkCsa, LinkFollowsTwoSwitchesInARow)
{
    for (const bool hides : {false, true}) {
        RootApTestbed house({.ssid = "next door", .passphrase = "open sesame"}, 36, "IEEE80211H=1\n");
        house.air.fate = [hides](const air::Frame &frame) {
            constexpr std::size_t length = 37, name = 38;
            auto &bytes = const_cast<air::Frame &>(frame).bytes;
            if (hides && frame.kind() == air::BEACON && frame.address(2) == RootApTestbed::ROOT)
                std::fill_n(bytes.begin() + name, bytes[length], u8{0});
            return air::Fate::Arrives;
        };
        ASSERT_TRUE(house.join());
        house.root.move(149);
        house.wait(1500);
        ASSERT_FALSE(house.link.bValid);
        house.root.move(44);
        house.wait(1000);
        EXPECT_TRUE(house.waitUntilUp()) << hides;
    }
}

TEST(LinkCsa, LinkFollowsWhileTheOtherRadioScans)
{
    House house(kTwoRadios + "IEEE80211H=1\n");
    air::RootAp down(house.air, RootApTestbed::ROOT, 6, {.ssid = "down"});
    for (const char *device : {"vn0", "vn1", "apcli0"})
        ASSERT_EQ(0, house.open(device));
    ASSERT_TRUE(waitUntilJoined(house, "apcli0", down));
    ASSERT_EQ(0, house.set("vn1", "SiteSurvey="));
    house.wait(300);
    down.move(11, 5);
    house.wait(20'000);
    EXPECT_EQ(11, house.pAd->ApCfg.ApCliTab[0].wdev.channel);
    EXPECT_TRUE(house.pAd->ApCfg.ApCliTab[0].bValid);
}
