// Client links and the channel of their radio. The rules for CAC, channel width and channel switches apply to a link as
// they do to a BSS.
#include "tests/embedded/ap/client/root_ap_testbed.h"
#include "tests/fixtures/radar_testbed.h"

#include "platform/chip/firmware.h"

namespace {

const std::string kTwoRadios = "DBDC_MODE=1\nBssidNum=2\nWirelessMode=9;14\nChannel=6;36\nSSID1=low\nSSID2=high\n"
                               "ApCliEnable=1;1\nApCliSsid=down;up\nApCliWirelessMode=9;14\nHT_BSSCoexistence=0\n";

bool waitUntilJoined(Testbed &testbed, const char *device, const air::RootAp &root, u32 seconds = 10)
{
    const air::Address own = testbed.stack(device).address();
    for (u32 ms = 0; ms < 1000 * seconds && !(root.client(own) && root.client(own)->talks); ms += 100)
        testbed.wait(100);
    return root.client(own) && root.client(own)->talks;
}

} // namespace

// The client link is on 5 GHz, where no BSS is up. The link starts its radio by itself, also after a factory test.
TEST(LinkChannel, LinkStartsRadioOfBandWithoutBss)
{
    for (const char *more : {"", "IEEE80211H=1\n"}) {
        Testbed testbed(kTwoRadios + more);
        const air::RootAp up(testbed.air, RootApTestbed::ROOT, 36, {.ssid = "up"});
        ASSERT_EQ((std::pair{0, 0}), (std::pair{testbed.open("vn0"), testbed.open("apcli1")}));
        EXPECT_TRUE(waitUntilJoined(testbed, "apcli1", up)) << more;
        ASSERT_EQ(0, testbed.set("vn0", "ATE=ATESTART"));
        ASSERT_EQ(0, testbed.set("vn0", "ATE=ATESTOP"));
        testbed.wait(1000);
        EXPECT_TRUE(waitUntilJoined(testbed, "apcli1", up)) << more;
    }
}

// In low power mode, all radios are off. They must be on again after the link was opened or closed.
TEST(LinkChannel, OpeningOrClosingTheLinkEndsLowPowerMode)
{
    for (const bool opens : {true, false}) {
        RootApTestbed testbed({.ssid = "next door"}, 6);
        ASSERT_EQ(0, testbed.open("vn0"));
        if (!opens) {
            ASSERT_EQ(0, testbed.open("apcli0"));
        }
        ASSERT_EQ(0, testbed.set("vn0", "Lp=1"));
        EXPECT_EQ(0, opens ? testbed.open("apcli0") : testbed.close("apcli0"));
        testbed.wait(3000);
        EXPECT_TRUE(testbed.station("phone").join("ci")) << (opens ? "opened" : "closed");
    }
}

// A root access point on channel 36 must not end the CAC of channel 100.
TEST(LinkChannel, RootApOnAnotherChannelDoesNotEndTheCac)
{
    // the channel switch comes at different moments of the link's attempts to join
    for (const u64 ms : {800, 1200, 1600}) {
        RadarTestbed testbed("SSID=ci\nChannel=36\nWirelessMode=14\nIEEE80211H=1\nDfsEnable=1\nHT_BW=1\nVHT_BW=1\n"
                             "RDRegion=FCC\nCountryRegionABand=7\nApCliEnable=1\nApCliSsid=next door\n"
                             "ApCliAuthMode=WPA2PSK\nApCliEncrypType=AES\nApCliWPAPSK=another key\n");
        const air::RootAp root(testbed.air, RootApTestbed::ROOT, 36,
                               {.ssid = "next door", .passphrase = "open sesame"});
        ASSERT_EQ((std::pair{0, 0}), (std::pair{testbed.open("vn0"), testbed.open("apcli0")}));
        testbed.waitSeconds(5);
        testbed.wait(ms);
        ASSERT_EQ(0, testbed.set("vn0", "Channel=100"));
        testbed.waitSeconds(50);
        EXPECT_EQ(100, testbed.channel());
        EXPECT_EQ("", testbed.wrong.substr(0, 60)) << ms;
    }
}

// Channels 149 and 165 have no room for the configured 160 MHz. The BSS must stay there, with less width. If it
// switched to the first channel of the band, a repeater would never find its root access point again after a power cut.
TEST(LinkChannel, LinkJoinsOnAChannelNarrowerThanConfigured)
{
    for (const char *channel : {"149", "165"}) {
        Testbed testbed(
            "SSID=ci\nWirelessMode=14\nCountryRegionABand=7\nHT_BW=1\nVHT_BW=2\nApCliEnable=1\nApCliSsid=up\n"
            "Channel=" +
            std::string(channel) + '\n');
        const air::RootAp up(testbed.air, RootApTestbed::ROOT, u8(std::stoi(channel)), {.ssid = "up"});
        ASSERT_EQ(0, testbed.open("vn0") | testbed.open("apcli0"));
        EXPECT_TRUE(waitUntilJoined(testbed, "apcli0", up) && testbed.station("phone").join("ci")) << channel;
    }
}

// No station is associated, but wired hosts use the link. The band must therefore keep its channel.
TEST(LinkChannel, AutomaticChannelSelectionKeepsTheChannelOfALink)
{
    RootApTestbed testbed({.ssid = "next door"}, 6, "ACSCheckTime=1\n");
    ASSERT_TRUE(testbed.join());
    testbed.air.busy[6] = 60;
    testbed.wait(3'700'000); // more than the hour after which the driver would select a channel
    EXPECT_EQ(6, testbed.link.wdev.channel);
}

// On a card with one radio, the user changes the wireless mode of the BSS to the other band. The mode of the link must
// change, too. If the link kept its mode and were wider than the BSS, the radio would be tuned between two channels,
// and no station would receive the BSS.
TEST(LinkChannel, LinkSwitchesToTheOtherBandWithItsBss)
{
    RootApTestbed testbed({.ssid = "next door", .bandwidth = 1}, 36, "HT_BW=1\nHT_BSSCoexistence=0\n");
    ASSERT_TRUE(testbed.join());
    for (const char *command : {"WirelessMode=9", "Channel=6", "HtBw=0"})
        ASSERT_EQ(0, testbed.set("vn0", command));
    testbed.root.scheduleChannelSwitch(6, 0, false);
    testbed.wait(10'000);
    testbed.root.removeAllClients();
    testbed.wait(10'000);
    EXPECT_TRUE(testbed.root.client(testbed.up.address()));
    EXPECT_TRUE(testbed.station("phone").join("ci"));
}

// The user configures the secondary channel on the other side of the primary channel, but the radio keeps its secondary
// channel because of another BSS. When the link joins again, the beacons must still announce the radio's secondary
// channel.
TEST(LinkChannel, LinkKeepsTheSecondaryChannelOfItsRadio)
{
    RootApTestbed testbed({.ssid = "next door", .bandwidth = 1}, 6,
                          "HT_BW=1\nHT_BSSCoexistence=0\nBssidNum=2\nSSID2=b\n");
    ASSERT_TRUE(testbed.join() && testbed.open("vn1") == 0);
    for (const char *command : {"HtExtcha=0", "HtBw=0", "HtBw=1"})
        ASSERT_EQ(0, testbed.set("vn0", command));
    testbed.root.removeAllClients();
    testbed.wait(10'000);
    EXPECT_TRUE(testbed.root.client(testbed.up.address()));
    EXPECT_EQ(std::vector<std::string>{}, testbed.air.watcher.violations);
}

// --- channel switches of the root access point -----------------------------------------------------------------------
// The root access point announces its channel switch in an action frame. The BSS must switch as it does after an
// announcement in a beacon: it informs its stations, and uses no channel in its non-occupancy period.
TEST(LinkCsa, CsaInAnActionFrameSwitchesLinkAndBss)
{
    constexpr u8 HT_OPERATION = 61;
    for (const u8 to : {u8{44}, u8{52}}) {
        RootApTestbed testbed({.ssid = "next door"}, 36, "IEEE80211H=1\nDfsEnable=1\nCountryRegionABand=7\n");
        ASSERT_TRUE(testbed.join());
        for (CHANNEL_ENTRY &entry : testbed.pAd->ChannelList)
            if (entry.Channel == 52)
                entry.NonOccupancy = 1800; // there was radar on this channel
        Station &phone = testbed.station("phone");
        ASSERT_TRUE(phone.join("ci"));
        u32 wrong_beacons = 0, on_closed = 0;
        testbed.air.tap = [&](const air::Frame &frame) {
            if (frame.address(2) != testbed.stack("vn0").address())
                return;
            const auto operation = frame.kind() == air::BEACON ? air::element(frame.body().subspan(12), HT_OPERATION)
                                                               : std::span<const u8>{};
            wrong_beacons += !operation.empty() && operation[0] != frame.channel;
            on_closed += frame.channel == 52;
        };
        testbed.root.sendManagement(testbed.up.address(), air::ACTION, std::array<u8, 7>{0, 4, 37, 3, 1, to, 3});
        testbed.root.scheduleChannelSwitch(to, 3, false);
        testbed.wait(8000);
        testbed.air.tap = nullptr;
        EXPECT_EQ((std::pair{0u, 0u}), (std::pair{wrong_beacons, on_closed})) << +to;
        EXPECT_EQ(to == 44 ? 44 : 36, testbed.link.wdev.channel);
        EXPECT_FALSE(to == 44 && phone.joined() && phone.channel() == 36) << "it was not told";
    }
}

// The root access point switches to another channel. The link's band must follow, and keep this channel while the root
// access point restarts. Channel 165 has room for only 20 of the configured 80 MHz. Channel 140 needs a CAC. Despite
// "DfsZeroWait", the band must not use another channel meanwhile: the link would lose its root access point.
TEST(LinkCsa, LinkFollowsToANarrowOrRadarChannel)
{
    for (const u8 to : {u8{165}, u8{140}}) {
        Testbed testbed(
            "SSID=ci\nWirelessMode=14\nChannel=36\nIEEE80211H=1\nDfsEnable=1\nDfsZeroWait=1\nHT_BW=1\nVHT_BW=1\n"
            "CountryRegionABand=7\nApCliEnable=1\nApCliSsid=up\n");
        air::RootAp up(testbed.air, RootApTestbed::ROOT, 36, {.ssid = "up"});
        ASSERT_EQ((std::pair{0, 0}), (std::pair{testbed.open("vn0"), testbed.open("apcli0")}));
        ASSERT_TRUE(waitUntilJoined(testbed, "apcli0", up));
        up.scheduleChannelSwitch(to, 5);
        testbed.wait(8000);
        EXPECT_EQ(to, testbed.qchip.state.bands[0].control_channel);
        ASSERT_EQ(0, testbed.set("vn0", "SSID=ci"));
        testbed.wait(5000);
        EXPECT_EQ(to, testbed.qchip.state.bands[0].control_channel);
        EXPECT_TRUE(waitUntilJoined(testbed, "apcli0", up));

        testbed.wait(5000);
        up.silent = true;
        up.removeAllClients();
        testbed.wait(60'000);
        EXPECT_EQ(to, testbed.qchip.state.bands[0].control_channel) << "while the root access point restarts";
    }
}

// A single forged beacon announces a channel switch, but the root access point keeps its channel. An access point with
// the same SSID is on the new channel. It accepts the link's association, but has another passphrase.
TEST(LinkCsa, LinkReturnsToItsChannelAfterAForgedCsa)
{
    for (const auto &[from, to] : {std::pair{u8{36}, u8{149}}, std::pair{u8{6}, u8{11}}}) {
        RootApTestbed testbed({.ssid = "next door", .passphrase = "open sesame"}, from,
                              "IEEE80211H=1\nHT_BSSCoexistence=0\n");
        const air::RootAp other(testbed.air, {2, 0, 0, 0, 0, 8}, to,
                                {.ssid = "next door", .passphrase = "another key"});
        ASSERT_TRUE(testbed.join());
        Station &foreign_sta = testbed.station("stranger");
        foreign_sta.tuneTo(from);
        foreign_sta.sendRawFrame(air::makeBeacon(RootApTestbed::ROOT, "next door", from, air::Bytes{37, 3, 1, to, 1}));
        testbed.wait(15'000);
        EXPECT_EQ(to, testbed.link.wdev.channel);
        testbed.wait(10'000);
        EXPECT_TRUE(testbed.waitUntilLinkUp());
    }
}

// An access point announces a channel switch during the 4-way handshake. The link must not follow before the handshake
// has shown that the access point knows the passphrase.
TEST(LinkCsa, LinkFollowsOnlyAnAccessPointWithThePassphrase)
{
    for (const auto &[passphrase, channel] : {std::pair{"open sesame", u8{44}}, {"let me in", u8{36}}}) {
        air::Network network{.ssid = "next door", .passphrase = "open sesame"};
        RootApTestbed testbed(network, 36, "IEEE80211H=1\n");
        network.passphrase = passphrase;
        testbed.root.changeNetwork(network);
        testbed.root.quirks.silent_from = 3;
        ASSERT_EQ(0, testbed.open("vn0") | testbed.open("apcli0"));
        for (u32 i = 0; i < 1000 && !testbed.link.bValid; i++)
            testbed.wait(10);
        ASSERT_TRUE(testbed.link.bValid);
        testbed.wait(500);
        testbed.root.quirks.silent_from = 0xFF; // message 3 is sent with the next attempt, half a second from now
        testbed.root.scheduleChannelSwitch(44, 10);
        testbed.wait(200);
        EXPECT_EQ(36, testbed.link.wdev.channel) << passphrase;
        testbed.wait(3000);
        EXPECT_EQ(channel, testbed.link.wdev.channel) << passphrase;
    }
}

// The root access point announces its switch 20 s before. A link that switched at once would lose its root access
// point, and would be back on the old channel when the root access point leaves it.
TEST(LinkCsa, LinkSwitchesWhenTheCountdownEnds)
{
    air::Network network{.ssid = "next door"};
    RootApTestbed testbed(network, 36, "IEEE80211H=1\n");
    ASSERT_TRUE(testbed.join());
    network.more_elements = {37, 3, 0, 44, 200};
    testbed.root.changeNetwork(network);
    testbed.wait(5000);
    testbed.expectTrafficBothWays();
    network.more_elements.clear();
    testbed.root.changeNetwork(network);
    testbed.root.scheduleChannelSwitch(44);
    testbed.wait(1000);
    EXPECT_TRUE(testbed.waitUntilLinkUp());
}

TEST(LinkCsa, LinkSwitchesChannelWhileTheOtherRadioScans)
{
    Testbed testbed(kTwoRadios + "IEEE80211H=1\n");
    air::RootAp down(testbed.air, RootApTestbed::ROOT, 6, {.ssid = "down"});
    for (const char *device : {"vn0", "vn1", "apcli0"})
        ASSERT_EQ(0, testbed.open(device));
    ASSERT_TRUE(waitUntilJoined(testbed, "apcli0", down));
    ASSERT_EQ(0, testbed.set("vn1", "SiteSurvey="));
    testbed.wait(300);
    down.scheduleChannelSwitch(11, 5);
    testbed.wait(20'000);
    EXPECT_EQ(11, testbed.pAd->ApCfg.ApCliTab[0].wdev.channel);
    EXPECT_TRUE(testbed.pAd->ApCfg.ApCliTab[0].bValid);
}
