// The channel width of data frames and beacons. It depends on the configuration of a BSS or a client link, on its
// peers, and on neighbouring access points.
#include "tests/embedded/ap/client/root_ap_testbed.h"
#include "tests/fixtures/bytes.h"

#include "platform/chip/firmware.h"
#include "ql_wifi/mcu/fw_ids.h"

#include <set>

using namespace air;

namespace {

const std::string kNoCoexistence = "HT_BSSCoexistence=0\n", kWide = "HT_BW=1\nVHT_BW=1\nHT_EXTCHA=1\n" + kNoCoexistence;
constexpr Address OTHER{2, 0, 0, 0, 0, 8}, HOST{2, 0x0A, 0, 0, 1, 7};

using Widths = std::set<u32>; // channel widths: 0 to 3 for 20, 40, 80 and 160 MHz

// Returns the widths of the data frames that "to" receives while send() runs ten times.
template <class Send>
Widths collectDataFrameWidths(Testbed &testbed, const Address &to, Send send)
{
    Widths seen;
    testbed.air.tap = [&](const Frame &frame) {
        if (frame.carriesData() && frame.address(1) == to)
            seen.insert(frame.rate.bandwidth);
    };
    for (u32 i = 0; i < 10; i++) {
        send();
        testbed.wait(10);
    }
    testbed.air.tap = nullptr;
    return seen;
}
Widths collectDataFrameWidths(Testbed &testbed, Stack from, const Address &to)
{
    return collectDataFrameWidths(testbed, to, [&] { from.send(to, "how wide"); });
}

bool openDevicesAndJoin(Testbed &testbed, std::initializer_list<const char *> devices)
{
    for (const char *device : devices)
        EXPECT_EQ(0, testbed.open(device)) << device;
    return testbed.station("phone").join("ci");
}

// Returns the widths at which a broadcast and a multicast stream are sent.
Widths widthsOfGroupFrames(Testbed &testbed, const char *device)
{
    constexpr Address television{0x01, 0x00, 0x5E, 1, 2, 3};
    Stack lan = testbed.stack(device);
    Widths all = collectDataFrameWidths(testbed, BROADCAST_ADDRESS, [&] { lan.send(BROADCAST_ADDRESS, "all"); });
    all.merge(collectDataFrameWidths(testbed, television, [&] { lan.send(television, "some"); }));
    return all;
}

u8 widthAnnouncedTo(const Station &phone)
{
    constexpr u8 ht_operation = 61, vht_operation = 192;
    return announcedWidth(phone.channel(), element(phone.apElements(), ht_operation),
                          element(phone.apElements(), vht_operation))
        .bandwidth;
}

} // namespace

// --- a link and its root access point -------------------------------------------------------------------------------
// The root access point narrows its channel and widens it again. On 5 GHz, it also announces that it receives only 20
// MHz (operating mode notification). The link uses the same width for itself and for a repeater client. Frames to
// stations of the card's own BSS keep their width.
TEST(ChannelWidths, LinkFollowsTheWidthOfItsRootAp)
{
    const Network wide{.ssid = "next door", .bandwidth = 2}, half{.ssid = "next door", .bandwidth = 1},
        narrow{.ssid = "next door"};
    Network deaf = wide, hears = wide;
    deaf.more_elements = parseHex("C7 01 00");
    hears.more_elements = parseHex("C7 01 02");
    const struct {
        u8 channel;
        std::vector<std::pair<Network, u32>> life;
    } cases[] = {{6, {{half, 1}, {narrow, 0}, {half, 1}}},
                 {36, {{wide, 2}, {narrow, 0}, {half, 1}, {wide, 2}, {deaf, 0}, {hears, 2}}}};
    for (const auto &c : cases) {
        RootApTestbed testbed(c.life[0].first, c.channel, kWide + "MACRepeaterEn=1\n");
        ASSERT_TRUE(testbed.join());
        Station &phone = testbed.station("phone");
        ASSERT_TRUE(phone.join("ci"));
        const Bytes hosts = buildEthernetFrame(RootApTestbed::ROOT, HOST, "how wide");
        testbed.up.send(hosts); // a repeater client joins for this host
        testbed.wait(3000);
        for (const auto &[now, width] : c.life) {
            SCOPED_TRACE(std::to_string(c.channel) + ": " + std::to_string(now.bandwidth));
            testbed.root.changeNetwork(now);
            testbed.wait(500);
            EXPECT_EQ(Widths{width}, collectDataFrameWidths(testbed, testbed.up, RootApTestbed::ROOT));
            EXPECT_EQ(Widths{width},
                      collectDataFrameWidths(testbed, RootApTestbed::ROOT, [&] { testbed.up.send(hosts); }))
                << "for a host";
            EXPECT_EQ(Widths{c.life[0].second}, collectDataFrameWidths(testbed, testbed.stack("vn0"), phone.address()));
        }
    }
}

// The root access point widens its channel after the link has joined. The link stays connected with its width, and uses
// the new width when it joins again.
TEST(ChannelWidths, NextJoinUsesTheWiderChannelOfTheRootAp)
{
    for (const auto &[channel, wide] : {std::pair{u8{6}, u8{1}}, std::pair{u8{36}, u8{2}}}) {
        SCOPED_TRACE(+channel);
        RootApTestbed testbed({.ssid = "next door"}, channel, kWide);
        ASSERT_TRUE(testbed.join());
        testbed.root.changeNetwork({.ssid = "next door", .bandwidth = wide});
        testbed.wait(1000);
        EXPECT_EQ(Widths{0}, collectDataFrameWidths(testbed, testbed.up, RootApTestbed::ROOT));
        testbed.root.removeAllClients();
        testbed.wait(3000);
        ASSERT_TRUE(testbed.waitUntilLinkUp());
        EXPECT_EQ(Widths{wide}, collectDataFrameWidths(testbed, testbed.up, RootApTestbed::ROOT));
    }
}

// The link uses the width of the root access point that it joins, even if its scan has also found a narrower one. If
// this root access point refuses the first authentication and then widens its channel, the link uses the new width.
TEST(ChannelWidths, LinkTakesTheWidthOfTheRootApThatItJoins)
{
    for (const u8 channel : {u8{36}, u8{6}}) {
        const u32 wide = channel > 14 ? 2 : 1;
        {
            RootApTestbed testbed({.ssid = "next door"}, channel, kWide);
            testbed.root.dbm = -80;
            const RootAp loud(testbed.air, OTHER, channel, {.ssid = "next door", .bandwidth = 2}, -30);
            ASSERT_TRUE(testbed.join());
            EXPECT_EQ(Widths{wide}, collectDataFrameWidths(testbed, testbed.up, OTHER));
        }
        RootApTestbed testbed({.ssid = "next door"}, channel, kWide);
        testbed.root.quirks.refuses_authentication = 1;
        ASSERT_EQ(0, testbed.open("vn0") | testbed.open("apcli0"));
        testbed.wait(3000);
        testbed.root.quirks.refuses_authentication = 0;
        testbed.root.changeNetwork({.ssid = "next door", .bandwidth = 2});
        ASSERT_TRUE(testbed.waitUntilLinkUp());
        EXPECT_EQ(Widths{wide}, collectDataFrameWidths(testbed, testbed.up, RootApTestbed::ROOT));
    }
}

// All interfaces of a band share one secondary channel, because the radio receives only there. A link that goes up or
// widens its channel must not change the secondary channel.
TEST(ChannelWidths, LinkKeepsTheSecondaryChannelOfTheBand)
{
    RootApTestbed testbed({.ssid = "next door", .bandwidth = 1}, 6, kWide + "BssidNum=2\nSSID2=guests\n");
    ASSERT_TRUE(testbed.join());
    ASSERT_EQ(0, testbed.open("vn1"));
    for (const auto &[device, command] :
         {std::pair{"vn0", "HtExtcha=0"}, std::pair{"apcli0", "HtBw=0"}, std::pair{"apcli0", "HtBw=1"}}) {
        EXPECT_EQ(0, testbed.set(device, command)) << device;
        testbed.wait(3000); // the air watcher checks that the radio covers the channel and width in the beacons
    }
    EXPECT_EQ(4, testbed.qchip.state.bands[0].central_channel);
}

// In the new region the channels end at 11, so channel 9 can have its secondary channel only below. Beacons must not
// announce this while the radio still has the secondary channel above.
TEST(ChannelWidths, NewCountryRegionCorrectsTheSecondaryChannel)
{
    Testbed testbed("WirelessMode=9\nCountryRegion=1\nChannel=9\nHT_BW=1\nHT_EXTCHA=1\n" + kNoCoexistence);
    ASSERT_EQ((std::pair{0, 0}), (std::pair{testbed.open("vn0"), testbed.set("vn0", "CountryRegion=0")}));
    testbed.wait(1000); // the air watcher checks that the radio covers the channel and width in the beacons
    EXPECT_EQ(7, testbed.qchip.state.bands[0].central_channel);
}

// The neighbouring access point announces in each beacon that it does not tolerate 40 MHz. The driver must not send its
// own beacons to the firmware again for each of these beacons.
TEST(ChannelWidths, IntolerantNeighbourCausesFewBeaconUpdates)
{
    u32 beacons = 0;
    Testbed testbed("SSID=ci\nWirelessMode=9\nChannel=6\nHT_BW=1\nHT_BSSCoexistence=1\n");
    ASSERT_TRUE(openDevicesAndJoin(testbed, {"vn0"}));
    Bytes intolerant = parseHex("2D 1A 0C 40 03 FF");
    intolerant.resize(28);
    const air::AccessPoint neighbour(testbed.air, 6, makeBeacon(OTHER, "neighbour", 6, intolerant));
    testbed.qchip.firmware->watcher = [&](const chip::Command &command) {
        beacons += command.ext == EXT_CMD_ID_BCN_OFFLOAD;
    };
    testbed.wait(2000);
    EXPECT_GT(5u, beacons);
    ASSERT_TRUE(testbed.station("tablet").join("ci"));
    EXPECT_EQ(0, widthAnnouncedTo(testbed.station("tablet")));
}

// A network on 2.4 GHz, and a station that does not tolerate 40 MHz. The station has not joined yet.
struct TestbedWithIntolerantStation : Testbed {
    Station &intolerant_station = station("visitor");
    TestbedWithIntolerantStation() : Testbed("SSID=ci\nWirelessMode=9\nChannel=6\nHT_BW=1\nHT_BSSCoexistence=1\n")
    {
        EXPECT_TRUE(openDevicesAndJoin(*this, {"vn0"}));
        pAd->CommonCfg.Dot11BssWidthChanTranDelay = 1;
        intolerant_station.behaviour.ht[1] |= 0x40;
    }
};

// Many phones announce that they do not tolerate 40 MHz. The BSS is narrow only while such a station is associated, and
// must then return to 40 MHz.
TEST(ChannelWidths, IntolerantStationForces20MhzUntilItHasLeft)
{
    TestbedWithIntolerantStation testbed;
    Station &intolerant_station = testbed.intolerant_station, &tablet = testbed.station("tablet");
    Station &television = testbed.station("television"); // joins while the intolerant station is there, and stays
    for (const bool is_here : {true, false}) {
        is_here ? void(intolerant_station.join("ci") && television.join("ci")) : intolerant_station.leave();
        testbed.wait(20'000);
        ASSERT_TRUE(tablet.join("ci"));
        EXPECT_EQ(is_here ? 0 : 1, widthAnnouncedTo(tablet));
        EXPECT_EQ(Widths{is_here ? 0u : 1u},
                  collectDataFrameWidths(testbed, testbed.stack("vn0"), television.address()));
        tablet.leave();
    }
}

// A user disables coexistence while an intolerant station is associated. The BSS returns to 40 MHz, and must not become
// narrow again later.
TEST(ChannelWidths, IntolerantStationIsIgnoredWithoutCoexistence)
{
    TestbedWithIntolerantStation testbed;
    Station &intolerant_station = testbed.intolerant_station, &tablet = testbed.station("tablet");
    ASSERT_TRUE(intolerant_station.join("ci"));
    ASSERT_EQ(0, testbed.set("vn0", "HtBssCoex=0"));
    testbed.wait(20'000);
    ASSERT_TRUE(tablet.join("ci"));
    EXPECT_EQ(1, widthAnnouncedTo(tablet));
}

// Both BSSs of the band use 20 MHz, because a station has requested it. Meanwhile, a command configures the second BSS
// for 20 MHz. When the station's request expires, the radio must return to 40 MHz for the first BSS.
TEST(ChannelWidths, RadioReturnsTo40MhzWhenCoexTriggerExpires)
{
    Testbed testbed("BssidNum=2\nSSID1=ci\nSSID2=guests\nWirelessMode=9\nChannel=6\nHT_BW=1\nHT_EXTCHA=1\n"
                    "HT_BSSCoexistence=1\n");
    ASSERT_TRUE(openDevicesAndJoin(testbed, {"vn0", "vn1"}));
    testbed.pAd->CommonCfg.Dot11BssWidthChanTranDelay = 1;
    const chip::Band &radio = testbed.qchip.state.bands[0];
    testbed.station("phone").action({4, 0, 72, 1, 4});
    testbed.wait(500);
    EXPECT_EQ(0, testbed.set("vn1", "HtBw=0"));
    testbed.wait(500);
    EXPECT_EQ(0, radio.bandwidth);
    testbed.wait(10'000); // the air watcher checks that the radio covers the channel and width in the beacons
    EXPECT_EQ(1, radio.bandwidth);
}

// The root access point supports 160 MHz, as its VHT capabilities say, but operates at 40 or 80 MHz. The link must use
// the width in operation.
TEST(ChannelWidths, LinkUsesVhtOperationNotVhtCapability)
{
    constexpr u8 VHT_ABILITY = 191;
    const std::pair<const char *, u8> cases[] = {{"VHT_BW=1\n", 1}, {"VHT_BW=2\n", 1}, {"VHT_BW=2\n", 2}};
    for (const auto &[own, runs] : cases) {
        RootApTestbed testbed({.ssid = "next door", .bandwidth = runs}, 36, "HT_BW=1\n" + kNoCoexistence + own);
        testbed.air.fate = [](const Frame &frame) {
            if (frame.kind() == ASSOCIATION_RESPONSE && frame.address(2) == RootApTestbed::ROOT) {
                auto &bytes = const_cast<Frame &>(frame).bytes;
                for (std::size_t at = 30; at + 2 < bytes.size(); at += 2u + bytes[at + 1])
                    bytes[at + 2] |= bytes[at] == VHT_ABILITY ? 0x04 : 0;
            }
            return Fate::Arrives;
        };
        ASSERT_TRUE(testbed.join());
        EXPECT_EQ(Widths{runs}, collectDataFrameWidths(testbed, testbed.up, RootApTestbed::ROOT)) << own;
        testbed.air.fate = nullptr;
    }
}

// A BSS and a client link on one band. While the root access point is narrow, the BSS has to be as narrow.
struct BssBesideLink : RootApTestbed {
    const u8 channel, wide = channel > 14 ? 2 : 1;
    Station &phone = station("phone"), &neighbour = station("neighbour");
    u32 early_width_beacons = 0; // beacons that announce a channel switch and already the new width

    explicit BssBesideLink(u8 its_channel)
        : RootApTestbed({.ssid = "next door"}, its_channel, kWide + "IEEE80211H=1\n"), channel(its_channel)
    {
        EXPECT_EQ(0, open("vn0") | open("apcli0"));
        neighbour.tuneTo(channel);
        neighbour.onFrame = [this, own = stack("vn0").address()](const Frame &frame) {
            constexpr u8 channel_switch = 37, ht_operation = 61;
            if (frame.kind() != BEACON || frame.address(2) != own)
                return;
            const auto elements = frame.body().subspan(12);
            early_width_beacons += hasElement(elements, channel_switch) && element(elements, ht_operation)[1] & 0x04;
        };
    }
    ~BssBesideLink()
    {
        neighbour.onFrame = nullptr;
        EXPECT_EQ(0u, early_width_beacons);
    }

    // Changes the width of the root access point, and makes the link scan and join. True: the link is up.
    bool setRootApWidthAndJoin(u8 width)
    {
        root.changeNetwork({.ssid = "next door", .bandwidth = width});
        EXPECT_EQ(0, set("apcli0", "ApCliAutoConnect=1"));
        wait(10'000);
        return waitUntilLinkUp(20'000);
    }
    Widths rejoinPhoneAndCollectWidths()
    {
        phone.leaveSilently();
        EXPECT_TRUE(phone.join("ci"));
        return collectDataFrameWidths(*this, stack("vn0"), phone.address());
    }
};

TEST(ChannelWidths, BssFollowsRootApWidthWhenLinkRejoins)
{
    for (const u8 channel : {u8{36}, u8{6}}) {
        BssBesideLink testbed(channel);
        for (const u8 width : {u8{0}, testbed.wide}) {
            ASSERT_TRUE(testbed.setRootApWidthAndJoin(width));
            EXPECT_EQ(Widths{width}, testbed.rejoinPhoneAndCollectWidths()) << +channel;
        }
    }
}

TEST(ChannelWidths, ClosedLinkRestoresTheBssWidth)
{
    for (const u8 channel : {u8{36}, u8{6}}) {
        BssBesideLink testbed(channel);
        ASSERT_TRUE(testbed.setRootApWidthAndJoin(0));
        ASSERT_EQ(0, testbed.close("apcli0"));
        testbed.wait(2000);
        EXPECT_EQ(Widths{testbed.wide}, testbed.rejoinPhoneAndCollectWidths()) << +channel;
    }
}

// The link had narrowed the BSS. A command changes the channel before the BSS has its own width again.
TEST(ChannelWidths, DisablingTheLinkRestoresTheBssWidth)
{
    for (const auto &[channel, next] : {std::pair{u8{36}, 40}, std::pair{u8{6}, 11}}) {
        BssBesideLink testbed(channel);
        ASSERT_TRUE(testbed.setRootApWidthAndJoin(0));
        ASSERT_EQ(0, testbed.set("apcli0", "ApCliEnable=0"));
        ASSERT_EQ(0, testbed.set("vn0", "Channel=" + std::to_string(next)));
        testbed.wait(2000);
        EXPECT_EQ(Widths{testbed.wide}, testbed.rejoinPhoneAndCollectWidths()) << +channel;
        EXPECT_EQ(next, testbed.phone.channel());
    }
}

// HT is not allowed with TKIP. A link that changes from TKIP to AES must use HT, and not stay at 54 Mbit/s.
TEST(ChannelWidths, LinkChangedFromTkipToAesUsesHt)
{
    RootApTestbed testbed({.ssid = "next door",
                           .passphrase = "open sesame",
                           .wpa = true,
                           .wpa2 = false,
                           .ciphers = {Cipher::Tkip},
                           .group = Cipher::Tkip},
                          36, kNoCoexistence);
    ASSERT_TRUE(testbed.join());
    testbed.root.changeNetwork({.ssid = "next door", .passphrase = "open sesame"});
    for (const char *command :
         {"ApCliEnable=0", "ApCliAuthMode=WPA2PSK", "ApCliEncrypType=AES", "ApCliWPAPSK=open sesame", "ApCliEnable=1"})
        ASSERT_EQ(0, testbed.set("apcli0", command)) << command;
    ASSERT_TRUE(testbed.waitUntilLinkUp());
    u8 mode = 0;
    testbed.air.tap = [&](const Frame &frame) {
        mode = frame.carriesData() && frame.address(1) == RootApTestbed::ROOT ? frame.rate.mode : mode;
    };
    testbed.up.send(RootApTestbed::ROOT, "how fast");
    testbed.wait(10);
    testbed.air.tap = nullptr;
    EXPECT_LE(MODE_HTMIX, mode);
}

// --- a BSS and its stations -----------------------------------------------------------------------------------------
// Data frames to the phone must not be wider than the phone receives, or than its BSS. The width changes after the
// phone has joined: the phone announces that it receives only 20 MHz, another station requests 20 MHz for the BSS, or a
// command narrows this BSS while another BSS keeps the radio wide.
TEST(ChannelWidths, DataFramesAreNoWiderThanTheStationReceives)
{
    const struct {
        const char *profile, *command;
        Bytes action; // action frame of the station "phone" if "own" is true, otherwise of the station "guest"
        bool own;
        u32 width;
    } cases[] = {{"WirelessMode=9\nChannel=6\n", nullptr, {7, 0, 0}, true, 0},
                 {"WirelessMode=9\nChannel=6\n", nullptr, {4, 0, 72, 1, 4}, false, 0},
                 {"WirelessMode=9\nChannel=6\nHT_BSSCoexistence=0\n", "HtBw=0", {}, false, 0},
                 {"WirelessMode=14\nChannel=36\nVHT_BW=1\n", "VhtBw=0", {}, false, 1}};
    for (const auto &c : cases) {
        SCOPED_TRACE(c.command ? c.command : c.own ? "its own wish" : "a guest's wish");
        Testbed testbed(std::string("BssidNum=2\nSSID1=ci\nSSID2=other\nHT_BW=1\n") + c.profile);
        ASSERT_TRUE(openDevicesAndJoin(testbed, {"vn0", "vn1"}));
        Station &phone = testbed.station("phone"), &sta = testbed.station("guest");
        ASSERT_TRUE(sta.join("ci"));
        EXPECT_NE(Widths{c.width}, collectDataFrameWidths(testbed, testbed.stack("vn0"), phone.address()));
        if (c.command)
            ASSERT_EQ(0, testbed.set("vn0", c.command));
        else
            ASSERT_TRUE((c.own ? phone : sta).action(c.action));
        testbed.wait(3000);
        ASSERT_TRUE(phone.joined() || phone.join("ci"));
        EXPECT_EQ(Widths{c.width}, collectDataFrameWidths(testbed, testbed.stack("vn0"), phone.address()));
    }
    // The phone announces a new width, and the firmware refuses the phone's new record once.
    Testbed testbed("SSID=ci\nWirelessMode=14\nChannel=36\n" + kWide);
    ASSERT_TRUE(openDevicesAndJoin(testbed, {"vn0"}));
    Station &phone = testbed.station("phone");
    for (const u8 width : {u8{0}, u8{2}}) {
        testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_STAREC_UPDATE, {.times = 1, .status = 1});
        ASSERT_TRUE(phone.action({21, 2, u8(0x10 | width)}));
        testbed.wait(3000);
        EXPECT_EQ(Widths{width}, collectDataFrameWidths(testbed, testbed.stack("vn0"), phone.address()))
            << "it was refused once";
    }
    testbed.qchip.firmware->refusals.clear();
}

// A busy channel narrows the BSS to 20 MHz, and the driver deauthenticates stations that support 20/40 MHz coexistence.
// On 5 GHz the next beacon must not widen the BSS again.
TEST(ChannelWidths, BusyChannelKeepsA5GBssAt20Mhz)
{
    Testbed testbed("SSID=ci\nWirelessMode=14\nChannel=36\nHT_BW=1\nVHT_BW=0\nWmmCapable=1\n" + kNoCoexistence);
    ASSERT_EQ(0, testbed.open("vn0"));
    ASSERT_EQ(0, testbed.set("vn0", "qloadalarmtimethres=50"));
    testbed.air.busy[36] = 60;
    testbed.wait(5000);
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    EXPECT_EQ(Widths{0}, collectDataFrameWidths(testbed, testbed.stack("vn0"), phone.address()));
}

// Stations do not receive group frames that are wider than the BSS, so multicast streams would be lost. After the
// command McastPhyMode, broadcast frames have the same rate: ARP and DHCP would then fail, too.
TEST(ChannelWidths, GroupFramesAreNoWiderThanTheirBss)
{
    const struct {
        const char *profile, *commands;
    } cases[] = {
        // the neighbouring access point narrows the BSS
        {"WirelessMode=9\nChannel=6\nHT_BSSCoexistence=1\nMcastPhyMode=3\n", ""},
        {"WirelessMode=14\nChannel=36\nVHT_BW=1\n", "McastPhyMode=3,HtBw=0"},
        {"WirelessMode=14\nChannel=36\nVHT_BW=1\n", "HtBw=0,McastPhyMode=4"},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(std::string(c.profile) + c.commands);
        Testbed testbed(std::string("SSID=ci\nHT_BW=1\n") + c.profile);
        const air::AccessPoint neighbour(testbed.air, 8, makeBeacon(OTHER, "neighbour", 8));
        ASSERT_EQ(0, testbed.open("vn0"));
        ASSERT_TRUE(!*c.commands || testbed.set("vn0", c.commands) == 0);
        testbed.wait(5000);
        ASSERT_TRUE(testbed.station("phone").join("ci"));
        EXPECT_EQ(Widths{0}, widthsOfGroupFrames(testbed, "vn0"));
        if (*c.commands) {
            ASSERT_EQ(0, testbed.set("vn0", "HtBw=1"));
            testbed.wait(1000);
            EXPECT_EQ(Widths{1}, widthsOfGroupFrames(testbed, "vn0")) << "as they were asked for";
        }
    }
}

// --- settings -------------------------------------------------------------------------------------------------------
// One command sets a mode without HT, and a later command restores the mode with HT. The BSS gets its configured width
// back, or the width that was set meanwhile.
TEST(ChannelWidths, HtModeRestoresTheConfiguredWidth)
{
    const struct {
        const char *mode, *channel, *mode_without_ht;
        std::string meanwhile;
        u8 width;
    } cases[] = {{"WirelessMode=14", "Channel=36", "WirelessMode=2", "", 2},
                 {"WirelessMode=9", "Channel=6", "WirelessMode=0", "", 1},
                 {"WirelessMode=9", "Channel=6", "WirelessMode=0", "HtBw=0", 0}};
    for (const auto &c : cases) {
        Testbed testbed("SSID=ci\n" + kWide + c.mode + '\n' + c.channel + '\n');
        ASSERT_EQ(0, testbed.open("vn0"));
        for (const std::string &command : {std::string(c.mode_without_ht), c.meanwhile, std::string(c.mode)})
            ASSERT_TRUE(command.empty() || testbed.set("vn0", command) == 0) << command;
        testbed.wait(1000);
        Station &phone = testbed.station("phone");
        ASSERT_TRUE(phone.join("ci"));
        EXPECT_EQ(c.width, widthAnnouncedTo(phone)) << c.mode << c.meanwhile;
    }
}

// An access point with HT is there on another channel before the band starts, so both BSSs begin with 20 MHz.
TEST(ChannelWidths, DisablingCoexistenceRestores40Mhz)
{
    Testbed testbed("BssidNum=2\nSSID1=a\nSSID2=b\nWirelessMode=9\nChannel=6\nHT_BW=1\nHT_BSSCoexistence=1\n");
    const air::RootAp neighbour(testbed.air, OTHER, 8, {.ssid = "neighbour"});
    ASSERT_EQ(0, testbed.open("vn0") | testbed.open("vn1"));
    Station &phone = testbed.station("phone");
    for (const u8 width : {0, 1}) {
        ASSERT_TRUE(width == 0 || testbed.set("vn0", "HtBssCoex=0") == 0);
        testbed.wait(5000);
        for (const char *network : {"a", "b"}) {
            ASSERT_TRUE(phone.join(network));
            EXPECT_EQ(width, widthAnnouncedTo(phone)) << network;
            phone.deauthenticate();
        }
    }
}

// A neighbouring access point appears, and then the BSS restarts. It must scan for neighbours and narrow to 20 MHz.
// Only another BSS that is up on the same channel makes this scan unnecessary, not a closed BSS and not a BSS on 5 GHz.
TEST(ChannelWidths, BssRestartingBesideNeighbourSendsWith20Mhz)
{
    const struct {
        const char *other_bss, *profile;
        bool closes;
    } cases[] = {{"closed", "WirelessMode=9\nChannel=6\n", true},
                 {"on 5 GHz", "DBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nIEEE80211H=0\n", false}};
    for (const auto &c : cases) {
        SCOPED_TRACE(c.other_bss);
        Testbed testbed("BssidNum=2\nSSID1=ci\nSSID2=b\nHT_BW=1\nHT_BSSCoexistence=1\n" + std::string(c.profile));
        ASSERT_TRUE(openDevicesAndJoin(testbed, {"vn0", "vn1"}));
        Station &phone = testbed.station("phone");
        EXPECT_EQ(Widths{1}, collectDataFrameWidths(testbed, testbed.stack("vn0"), phone.address()));
        if (c.closes)
            testbed.close("vn1");
        const air::AccessPoint neighbour(testbed.air, 8, makeBeacon(OTHER, "neighbour", 8));
        testbed.wait(6000); // the result of the last scan is valid for 5 s
        ASSERT_EQ(0, testbed.set("vn0", "SSID=ci"));
        ASSERT_TRUE(phone.join("ci"));
        EXPECT_EQ(0, widthAnnouncedTo(phone));
        EXPECT_EQ(Widths{0}, collectDataFrameWidths(testbed, testbed.stack("vn0"), phone.address()));
    }
}

// The widest BSS has closed, but the radio keeps its width of 160 MHz. After a scan the radio must return to 160 MHz. A
// width of 80 MHz around the centre of the 160 MHz would be no valid channel.
TEST(ChannelWidths, ScanRestoresRadioWidthAndCentre)
{
    Testbed testbed("BssidNum=2\nSSID1=a\nSSID2=b\nWirelessMode=14\nChannel=36\nHT_BW=1\nVHT_BW=1\nIEEE80211H=0\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    ASSERT_EQ(0, testbed.open("vn1"));
    ASSERT_EQ(0, testbed.set("vn1", "VhtBw=2"));
    testbed.close("vn1");
    ASSERT_EQ(0, testbed.set("vn0", "SiteSurvey="));
    testbed.wait(5000);
    const chip::Band &radio = testbed.qchip.state.bands[0];
    EXPECT_EQ(std::pair(u8{3}, u8{50}), std::pair(radio.bandwidth, radio.central_channel));
}

// The BSS is narrow because of a neighbouring access point, while the client link is configured for 40 MHz. After a
// scan the radio must return to 20 MHz, and not to 40 MHz around the primary channel.
TEST(ChannelWidths, ScanKeeps20MhzForcedByCoexistence)
{
    Testbed testbed("WirelessMode=9\nChannel=6\nHT_BW=1\nHT_BSSCoexistence=1\n");
    const air::AccessPoint neighbour(testbed.air, 8, makeBeacon(OTHER, "neighbour", 8));
    ASSERT_EQ(0, testbed.open("vn0") | testbed.open("apcli0"));
    ASSERT_EQ(0, testbed.set("vn0", "SiteSurvey="));
    testbed.wait(5000);
    const chip::Band &radio = testbed.qchip.state.bands[0];
    EXPECT_EQ(std::pair(u8{0}, u8{6}), std::pair(radio.bandwidth, radio.central_channel));
}

// The firmware refuses one BSS when the band restarts with the new width. The beacons of the other BSS must not return
// to the old width.
TEST(ChannelWidths, BeaconsMatchTheRadioAfterARefusedWidth)
{
    Testbed testbed("BssidNum=2\nSSID1=a\nSSID2=b\nWirelessMode=14\nChannel=36\nHT_BW=1\nVHT_BW=2\nIEEE80211H=1\n"
                    "DfsEnable=1\nRDRegion=FCC\nCountryRegionABand=7\nVHT_Sec80_Channel=106\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    ASSERT_EQ(0, testbed.open("vn1"));
    testbed.wait(70'000);
    testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_DEVINFO_UPDATE, {.times = 6, .status = 1});
    EXPECT_NE(0, testbed.set("vn0", "VhtBw=3"));
    testbed.wait(90'000); // the air watcher checks that the radio covers the channel and width in the beacons
    testbed.qchip.firmware->refusals.clear();
}

// A user chooses 802.11b/g for a station that does not work with 802.11n. The second BSS of the band has HT and opens
// last, but must not change the rates of the first BSS.
TEST(ChannelWidths, BssWithoutHtSendsOnlyOfdm)
{
    Testbed testbed("BssidNum=2\nWirelessMode=0;9\nChannel=6\nSSID1=ci\nSSID2=b\n");
    ASSERT_TRUE(openDevicesAndJoin(testbed, {"vn0", "vn1"}));
    const Address phone = testbed.station("phone").address();
    std::set<u8> modes;
    testbed.air.tap = [&](const Frame &frame) {
        if (frame.carriesData() && frame.address(1) == phone)
            modes.insert(frame.rate.mode);
    };
    testbed.stack("vn0").send(phone, "one");
    testbed.wait(300);
    testbed.air.tap = nullptr;
    EXPECT_EQ(std::set<u8>{MODE_OFDM}, modes);
}

// The profile and a command configure VHT for BSSs and client link, but the chip has no VHT.
TEST(ChannelWidths, ChipWithoutVhtOffersNoVht)
{
    constexpr u8 vht_capability = 191;
    const struct {
        const char *profile, *link;
        u32 band;
    } cases[] = {{"WirelessMode=14;14\nChannel=36\nApCliWirelessMode=14\n", "apcli0", 0},
                 {"DBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nApCliWirelessMode=9;14\n", "apcli1", 1}};
    for (const auto &c : cases) {
        SCOPED_TRACE(c.profile);
        Testbed testbed("BssidNum=2\nSSID1=a\nSSID2=b\nApCliEnable=1;1\nApCliSsid=next door;next door\n" + kWide +
                        c.profile);
        RootAp root(testbed.air, OTHER, 36, {.ssid = "next door", .bandwidth = 2});
        testbed.pAd->chipCap.phy_feature_flags &= ~u32(PHY_CAP_VHT | PHY_CAP_BW160);
        u32 beacons = 0, requests = 0, with_vht = 0;
        testbed.air.tap = [&](const Frame &frame) {
            const bool is_beacon = frame.kind() == BEACON;
            if (frame.address(2) == OTHER || (!is_beacon && frame.kind() != ASSOCIATION_REQUEST))
                return;
            (is_beacon ? beacons : requests)++;
            with_vht += !element(frame.body().subspan(is_beacon ? 12 : 4), vht_capability).empty();
        };
        for (const char *device : {"vn0", "vn1", c.link})
            ASSERT_EQ(0, testbed.open(device));
        testbed.wait(5000);
        EXPECT_EQ(1u, requests);
        EXPECT_EQ(0, testbed.set(c.link, "ApCliWirelessMode=14"));
        testbed.wait(5000);
        testbed.air.tap = nullptr;
        EXPECT_EQ(2u, requests);
        EXPECT_LT(0u, beacons);
        EXPECT_EQ(0u, with_vht);
        EXPECT_EQ(1, testbed.qchip.state.bands[c.band].bandwidth);
    }
}
