// Two client links of one router, on different bands or cards. Also a client link next to the BSSs of its band.
#include "tests/embedded/ap/client/root_ap_testbed.h"
#include "tests/fixtures/bytes.h"

#include "platform/air/passphrase.h"
#include "platform/air/wire.h"
#include "platform/chip/firmware.h"
#include "platform/chip/mac_tables.h"
#include "ql_wifi/entry/netdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mcu/fw_ids.h"
#include "ql_wifi/os/linux/time.h"

#include <linux/wireless.h>
#include <map>

using namespace air;

namespace {

const std::string kTwoRadios = "DBDC_MODE=1\nBssidNum=2\nWirelessMode=9;14\nChannel=6;36\nSSID1=low\nSSID2=high\n"
                               "ApCliEnable=1;1\nApCliSsid=down;up\nApCliWirelessMode=9;14\nHT_BSSCoexistence=0\n";
const std::string kOneRadio = "WirelessMode=14\nChannel=36\nSSID=home\nApCliEnable=1\nApCliSsid=down\n";
constexpr Address OTHER{2, 0, 0, 0, 0, 8};

void openInterfaces(Testbed &testbed, std::initializer_list<const char *> devices)
{
    for (const char *device : devices)
        EXPECT_EQ(0, testbed.open(device)) << device;
}

void markBridgePorts(Testbed &testbed, std::span<const char *const> devices)
{
    for (const char *device : devices)
        testbed.kernel.device(device)->priv_flags |= kern::IFF_BRIDGE_PORT_;
}

bool waitUntilJoined(Testbed &testbed, const char *device, const RootAp &root, u32 seconds = 10)
{
    const Address own = testbed.stack(device).address();
    for (u32 ms = 0; ms < 1000 * seconds && !(root.client(own) && root.client(own)->talks); ms += 100)
        testbed.wait(100);
    return root.client(own) && root.client(own)->talks;
}

// Two links of one bridge, each with a root access point of its own.
struct BridgedLinks : Testbed {
    explicit BridgedLinks(const std::string &more) : Testbed(kTwoRadios + more)
    {
        openInterfaces(*this, {"vn0", "vn1", "apcli0", "apcli1"});
        markBridgePorts(*this, std::array{"apcli0", "apcli1"});
    }
    bool waitUntilLinksJoined()
    {
        return waitUntilJoined(*this, "apcli0", down) && waitUntilJoined(*this, "apcli1", up);
    }

    RootAp down{air, RootApTestbed::ROOT, 6, {.ssid = "down"}}, up{air, OTHER, 36, {.ssid = "up"}};
};

} // namespace

TEST(LinkBand, CommandsOfALinkChangeOnlyItsOwnBand)
{
    Testbed testbed("BssidNum=4\nDBDC_MODE=1\nWirelessMode=9;9;14;14\nChannel=6;6;36;36\nSSID1=a\nSSID2=b\nSSID3=c\n"
                    "SSID4=d\nApCliWirelessMode=9;14\n");
    openInterfaces(testbed, {"vn0", "vn1", "vn2", "vn3", "apcli0", "apcli1"});
    testbed.wait(2500);
    const air::AccessPoint neighbour(testbed.air, 6, makeBeacon(OTHER, "neighbour", 6));
    const auto low = [&] {
        const VSMP_ADAPTER &card = *testbed.pAd;
        return std::array{u32(testbed.qchip.state.bands[0].on), card.CommonCfg.TxPowerPercentage[0],
                          u32(card.SCSCtrl[0].SCSEnable), u32(testbed.qchip.state.bands[0].control_channel)};
    };
    const auto before = low();
    for (const char *command : {"TxPower=40", "SCSEnable=0", "AutoChannelSel=1", "RadioOn=0"}) {
        u32 beacons = 0; // on 2.4 GHz: 146 from each of the two BSSs, and as many from the neighbour
        testbed.air.tap = [&](const Frame &frame) { beacons += frame.kind() == BEACON && frame.channel == 6; };
        testbed.set("apcli1", command);
        testbed.wait(15'000);
        testbed.air.tap = nullptr;
        EXPECT_EQ(before, low()) << command;
        EXPECT_LT(420u, beacons) << command;
    }
    EXPECT_EQ(40u, testbed.pAd->CommonCfg.TxPowerPercentage[1]);
    EXPECT_FALSE(testbed.qchip.state.bands[1].on);
}

// A root access point limits the transmit power of its stations. The limit applies to one band, and only while the
// beacons contain it.
TEST(LinkBand, PowerLimitOfARootApAppliesToItsBandOnly)
{
    Testbed testbed(kTwoRadios);
    const Network limited{.ssid = "down", .more_elements = parseHex("96 06 00 40 96 00 05 00")};
    RootAp down(testbed.air, RootApTestbed::ROOT, 6, limited);
    const auto &power = testbed.pAd->CommonCfg.TxPowerPercentage;
    openInterfaces(testbed, {"vn0", "vn1", "apcli0"});
    ASSERT_TRUE(waitUntilJoined(testbed, "apcli0", down));
    EXPECT_EQ((std::pair{6u, 100u}), (std::pair{power[0], power[1]}));
    // Without the limit in the beacons, the driver uses the configured power again: the earlier beacon with the limit
    // may have been forged.
    down.changeNetwork({.ssid = "down"});
    testbed.wait(1000);
    EXPECT_EQ(100u, power[0]);
    down.changeNetwork(limited);
    testbed.wait(1000);
    EXPECT_EQ(0, testbed.set("apcli0", "ApCliEnable=0"));
    EXPECT_EQ(100u, power[0]);
}

// Two links of one band search for the same SSID. The links must join different root access points. If only one root
// access point is left, only one link joins it.
TEST(LinkBand, TwoLinksNeverJoinTheSameRootAp)
{
    Testbed testbed(kTwoRadios);
    const Network network{.ssid = "down", .passphrase = "open sesame"};
    RootAp near(testbed.air, RootApTestbed::ROOT, 6, network);
    auto far = std::make_unique<RootAp>(testbed.air, OTHER, 6, network, s8(-70));
    openInterfaces(testbed, {"vn0", "vn1", "apcli0", "apcli1"});
    EXPECT_EQ(0, testbed.set("apcli1", "ApCliWirelessMode=9"));
    for (const char *device : {"apcli0", "apcli1"})
        for (const char *command :
             {"ApCliAuthMode=WPA2PSK", "ApCliEncrypType=AES", "ApCliWPAPSK=open sesame", "ApCliSsid=down"})
            EXPECT_EQ(0, testbed.set(device, command));
    const auto talking = [&](const RootAp &root) {
        return std::ranges::count_if(root.clients, [](const auto &client) { return client.second.talks; });
    };
    testbed.wait(10'000);
    EXPECT_EQ(std::tuple(1, 1), std::tuple(talking(near), talking(*far)));
    far.reset();
    testbed.wait(20'000);
    EXPECT_EQ(1, talking(near));
    const std::string first = near.client(testbed.stack("apcli0").address()) ? "apcli0" : "apcli1";
    EXPECT_EQ(0, testbed.set(first, "ApCliEnable=0"));
    EXPECT_TRUE(waitUntilJoined(testbed, first == "apcli0" ? "apcli1" : "apcli0", near));
}

// A bridge connects two client links, of one card or of two, that lead to the same network. A broadcast that comes over
// one link must not return over the other link, or it would loop forever. The neighbour, a host behind the root access
// points, must not get a repeater client: the client could use the neighbour's address, and the neighbour would lose
// its connection.
TEST(LinkLoop, BroadcastsDoNotLoopBetweenTwoLinks)
{
    const Address host{2, 0x0A, 0, 0, 0, 1}, neighbour{2, 0x0B, 0, 0, 0, 1};
    for (u32 i = 0; i < 9; i++) {
        const char *const kinds[] = {"", "MACRepeaterEn=1\n", "MACRepeaterEn=1\nMACRepeaterOuiMode=1\n"},
                          *more = kinds[i % 3];
        const bool neighbour_begins = i > 2, of_two_cards = i > 5;
        SCOPED_TRACE(i);
        Testbed testbed((of_two_cards ? kOneRadio : kTwoRadios) + more, {.cards = 1 + of_two_cards});
        RootAp down(testbed.air, RootApTestbed::ROOT, of_two_cards ? 36 : 6, {.ssid = "down"}),
            up(testbed.air, OTHER, 36, {.ssid = "up"});
        const char *const devices[] = {"apcli0", of_two_cards ? "apclii0" : "apcli1"};
        openInterfaces(testbed, {"vn0", of_two_cards ? "vni0" : "vn1", devices[0], devices[1]});
        markBridgePorts(testbed, devices);
        if (of_two_cards) {
            testbed.chip(1).attachToMedium(testbed.air);
            EXPECT_EQ(0, testbed.set("apclii0", "ApCliSsid=up"));
        }
        ASSERT_TRUE(waitUntilJoined(testbed, devices[0], down) && waitUntilJoined(testbed, devices[1], up));
        std::vector<std::pair<RootAp *, Bytes>> wire;
        down.wired = [&](std::span<const u8> frame) { wire.push_back({&up, {frame.begin(), frame.end()}}); };
        up.wired = [&](std::span<const u8> frame) { wire.push_back({&down, {frame.begin(), frame.end()}}); };
        u32 copies = 0;
        const auto heard_from_us = [&] {
            u32 frames = copies = 0;
            for (u32 ms = 0; ms < 100; ms++, testbed.wait(1)) {
                for (const auto &[other, frame] : std::exchange(wire, {}))
                    frames++, other->send(frame);
                for (u32 i = 0; i < 2; i++)
                    for (const Bytes &frame : testbed.kernel.takeReceivedFrames(devices[i]))
                        copies++, testbed.kernel.send(devices[1 - i], frame);
            }
            return frames;
        };
        const auto sendRequest = [&] {
            for (const char *device : devices)
                testbed.kernel.send(device, buildEthernetFrame(BROADCAST_ADDRESS, host, "where is everybody"));
            return heard_from_us();
        };
        const auto neighbour_speaks = [&] {
            for (RootAp *radio : {&down, &up})
                radio->send(buildEthernetFrame(BROADCAST_ADDRESS, neighbour, "here I am"));
            return heard_from_us();
        };
        if (neighbour_begins) { // the neighbour sends when the tick counter starts again from 0
            EXPECT_TRUE(testbed.kernel.runUntil([] { return !VSMP_GetCurrentSystemTime(nullptr); }, 4'000'000));
            EXPECT_GT(3u, neighbour_speaks());
            testbed.wait(1000);
        }
        sendRequest(); // a repeater client connects, and then the driver detects that both links lead to one network
        EXPECT_GT(10u, sendRequest());
        testbed.wait(1000);
        sendRequest(); // a new repeater client connects
        testbed.wait(1000);
        EXPECT_EQ(1u, sendRequest());
        EXPECT_EQ(0u, neighbour_speaks());
        testbed.wait(120'000);
        EXPECT_EQ(0u, neighbour_speaks()) << "after a silence";
        EXPECT_EQ(1u, copies);
        EXPECT_FALSE(down.client(neighbour) || up.client(neighbour));
    }
}

// Some routers send each station a unicast copy of a broadcast. The driver must recognize the copy as a broadcast.
// Otherwise the copy would come over one link, return over the other link, and loop forever.
TEST(LinkLoop, UnicastCopiesOfBroadcastsDoNotLoop)
{
    for (const char *more : {"", "MACRepeaterEn=1\n"}) {
        Testbed testbed(kTwoRadios + more);
        RootAp down(testbed.air, RootApTestbed::ROOT, 6, {.ssid = "down"}), up(testbed.air, OTHER, 36, {.ssid = "up"});
        const char *const devices[] = {"apcli0", "apcli1"};
        openInterfaces(testbed, {"vn0", "vn1", "apcli0", "apcli1"});
        markBridgePorts(testbed, devices);
        ASSERT_TRUE(waitUntilJoined(testbed, "apcli0", down) && waitUntilJoined(testbed, "apcli1", up));
        const Address own = testbed.stack("apcli0").address(), neighbour{2, 0x0B, 0, 0, 0, 1};
        std::vector<Bytes> wire;
        u32 from_us = 0;
        for (RootAp *radio : {&down, &up}) {
            radio->quirks.echoes = false;
            radio->wired = [&](std::span<const u8> frame) {
                from_us++;
                wire.emplace_back(frame.begin(), frame.end());
            };
        }
        const auto speaks = [&] {
            u32 forwarded = from_us = 0;
            wire.push_back(buildArpFrame(1, {.address = neighbour, .ip = {192, 168, 7, 1}}, {}));
            for (u32 ms = 0; ms < 100; ms++, testbed.wait(1)) {
                for (Bytes &frame : std::exchange(wire, {}))
                    for (RootAp *radio : {&down, &up})
                        for (const auto &[client, its] : radio->clients)
                            if (!std::equal(client.begin(), client.end(), frame.begin() + 6)) {
                                std::ranges::copy(client, frame.begin());
                                radio->send(frame);
                            }
                for (u32 i = 0; i < 2; i++)
                    for (const Bytes &frame : testbed.kernel.takeReceivedFrames(devices[i]))
                        forwarded++, testbed.kernel.send(devices[1 - i], frame);
            }
            return forwarded;
        };
        speaks(); // the driver detects that both links lead to one network
        EXPECT_GT(3u, from_us) << more;
        testbed.wait(1000);
        EXPECT_EQ(1u, speaks()) << more;
        EXPECT_EQ(0u, from_us) << more;
        EXPECT_TRUE(down.client(own)) << more;
    }
}

// A repeater of another maker has the router's SSID, and the link of one band joins it. This repeater puts its own
// address into the frames that it forwards. A phone sends an ARP request to find out whether its new IP address is
// free. If the request returned with another sender, the phone would not take the address.
TEST(LinkLoop, BroadcastsReturnedByAForeignRepeaterAreDropped)
{
    const Endpoint phone{.address = {2, 0x0A, 0, 0, 0, 1}}, wanted{.ip = {192, 168, 7, 44}};
    for (const char *more : {"", "MACRepeaterEn=1\n"})
        for (const bool is_router_near : {true, false}) { // false: both links have joined foreign repeaters
            SCOPED_TRACE(more + std::to_string(is_router_near));
            Testbed testbed(kTwoRadios + more);
            RootAp down(testbed.air, RootApTestbed::ROOT, 6, {.ssid = "down"}),
                up(testbed.air, OTHER, 36, {.ssid = "down"});
            const char *const devices[] = {"apcli0", "apcli1"};
            openInterfaces(testbed, {"vn0", "vn1", "apcli0", "apcli1"});
            markBridgePorts(testbed, devices);
            EXPECT_EQ(0, testbed.set("apcli1", "ApCliSsid=down"));
            ASSERT_TRUE(waitUntilJoined(testbed, "apcli0", down) && waitUntilJoined(testbed, "apcli1", up));
            std::vector<std::pair<RootAp *, Bytes>> wire;
            const auto pass = [&](RootAp &to, const Address &as, std::span<const u8> frame) {
                constexpr std::size_t sender_at = 14 + 8; // offset of the sender's MAC address in an ARP frame
                Bytes passed(frame.begin(), frame.end());
                std::ranges::copy(as, passed.begin() + 6);
                std::ranges::copy(as, passed.begin() + sender_at);
                wire.push_back({&to, passed});
            };
            down.wired = [&](std::span<const u8> frame) { pass(up, RootApTestbed::ROOT, frame); };
            up.wired = [&](std::span<const u8> frame) {
                is_router_near ? wire.push_back({&down, {frame.begin(), frame.end()}}) : pass(down, OTHER, frame);
            };
            for (u32 second = 0; second < 4; second++) {
                u32 forwarded = 0;
                for (const char *device : devices)
                    testbed.kernel.send(device, buildArpFrame(1, phone, wanted));
                for (u32 ms = 0; ms < 1500; ms++, testbed.wait(1)) {
                    for (const auto &[other, frame] : std::exchange(wire, {}))
                        other->send(frame);
                    for (u32 i = 0; i < 2; i++)
                        for (const Bytes &frame : testbed.kernel.takeReceivedFrames(devices[i]))
                            forwarded++, testbed.kernel.send(devices[1 - i], frame);
                }
                EXPECT_GE(second > 1 ? 0u : 2u, forwarded)
                    // in the first two seconds, a client joins, and the driver detects that both links lead to one
                    // network
                    << second;
            }
        }
}

// A bridge connects two links to separate networks. An attacker forges an unencrypted broadcast from the first link's
// root access point, with the second link's address as source. The driver must not conclude that both links lead to one
// network, because it would then forward no more broadcasts for one of the networks.
TEST(LinkLoop, ForgedBroadcastBlocksNoBroadcasts)
{
    Testbed testbed(kTwoRadios + "ApCliAuthMode=WPA2PSK;WPA2PSK\nApCliEncrypType=AES;AES\n"
                                 "ApCliWPAPSK=open sesame\nApCliWPAPSK1=open sesame\n");
    RootAp garden(testbed.air, RootApTestbed::ROOT, 6, {.ssid = "down", .passphrase = "open sesame"}),
        home(testbed.air, OTHER, 36, {.ssid = "up", .passphrase = "open sesame"});
    openInterfaces(testbed, {"vn0", "vn1", "apcli0", "apcli1"});
    markBridgePorts(testbed, std::array{"apcli0", "apcli1"});
    ASSERT_TRUE(waitUntilJoined(testbed, "apcli0", garden) && waitUntilJoined(testbed, "apcli1", home));
    Station &foreign_sta = testbed.station("foreign");
    foreign_sta.tuneTo(6);
    foreign_sta.sendRawFrame(
        header(8, FROM_DS, {BROADCAST_ADDRESS, garden.address(), testbed.stack("apcli1").address()}, 0x7770) +
        parseHex("AAAA03000000 0800") + Bytes(40));
    testbed.wait(20);
    for (auto [device, root] : {std::pair{"apcli0", &garden}, {"apcli1", &home}}) {
        testbed.kernel.takeReceivedFrames(device);
        root->send(buildEthernetFrame(BROADCAST_ADDRESS, {2, 0x0B, 0, 0, 0, 1}, "to all"));
        testbed.wait(20);
        EXPECT_EQ(1u, testbed.kernel.takeReceivedFrames(device).size()) << device;
    }
}

// A bridge connects two links to separate networks, and sends our broadcasts to both. Soon afterwards, the same
// broadcast comes from one network: a phone of ours has roamed there and repeats its ARP request, or a host there sends
// the same IGMP report. The driver must not take this broadcast for our own, returned over the other link. Otherwise,
// no broadcast would reach one of the networks for minutes.
TEST(LinkLoop, RoamingStationBlocksNoBroadcasts)
{
    Testbed testbed(kTwoRadios);
    RootAp garden(testbed.air, RootApTestbed::ROOT, 6, {.ssid = "down"}), home(testbed.air, OTHER, 36, {.ssid = "up"});
    openInterfaces(testbed, {"vn0", "vn1", "apcli0", "apcli1"});
    markBridgePorts(testbed, std::array{"apcli0", "apcli1"});
    ASSERT_TRUE(waitUntilJoined(testbed, "apcli0", garden) && waitUntilJoined(testbed, "apcli1", home));
    const Endpoint phone{.address = {2, 0x0A, 0, 0, 0, 1}, .ip = {192, 168, 7, 44}},
        printer{.address = {2, 0x0A, 0, 0, 0, 2}, .ip = {192, 168, 7, 45}}, camera{.ip = {192, 168, 7, 46}};
    u32 reached = 0;
    garden.wired = home.wired = [&](std::span<const u8>) { reached++; };
    const auto says = [&](const Bytes &frame) {
        for (const char *device : {"apcli0", "apcli1"})
            testbed.kernel.send(device, frame);
        testbed.wait(10);
        return std::exchange(reached, 0);
    };
    const Endpoint routers{.address = {1, 0, 0x5E, 0, 0, 0x16}, .ip = {224, 0, 0, 22}};
    const Bytes groups = parseHex("22 00 00 00 00 00 00 01 04 00 00 00 E0 00 00 FB"); // IGMP
    const struct {
        Bytes ours, theirs;
    } cases[] = {{buildArpFrame(1, phone, camera), buildArpFrame(1, phone, camera)},
                 {buildIpv4Frame({.address = phone.address}, routers, 2, groups),
                  buildIpv4Frame({.address = OTHER}, routers, 2, groups)}};
    for (const auto &[ours, theirs] : cases)
        for (RootAp *there : {&garden, &home}) {
            EXPECT_EQ(2u, says(ours));
            there->send(theirs);
            testbed.wait(10);
            EXPECT_EQ(2u, says(buildArpFrame(1, printer, camera)));
            testbed.wait(2000);
        }
}

// A host behind the router (the neighbour) sends a broadcast. The driver has not detected yet that both links lead to
// this router, so the bridge forwards the broadcast from one link to the other. The neighbour must not get a repeater
// client: with the neighbour's MAC address, the client would receive the frames that the router sends to the neighbour.
TEST(LinkLoop, HostBehindTheRootApGetsNoRepeaterClient)
{
    BridgedLinks testbed("MACRepeaterEn=1\nMACRepeaterOuiMode=1\n");
    ASSERT_TRUE(testbed.waitUntilLinksJoined());
    RootAp &down = testbed.down, &up = testbed.up;
    const Address neighbour{2, 0x0B, 0, 0, 0, 1}, link = testbed.stack("apcli0").address();
    down.wired = [&](std::span<const u8> frame) { up.send(frame); };
    up.send(buildEthernetFrame(BROADCAST_ADDRESS, neighbour, "who is there"));
    testbed.wait(5);
    testbed.kernel.send("apcli0", buildEthernetFrame(BROADCAST_ADDRESS, link, "hello"));
    testbed.wait(5);
    for (const Bytes &frame : testbed.kernel.takeReceivedFrames("apcli1"))
        testbed.kernel.send("apcli0", frame);
    // A host of ours has the same slot as the neighbour in the table of hosts behind the root access point.
    const Address host{2, 0x0B, 0, 0, 1, 0};
    testbed.kernel.send("apcli0", buildEthernetFrame(BROADCAST_ADDRESS, host, "hello"));
    testbed.wait(1000);
    EXPECT_FALSE(down.client(neighbour));
    EXPECT_TRUE(down.client(host));

    testbed.kernel.send("apcli0", buildEthernetFrame(BROADCAST_ADDRESS, neighbour, "hello"));
    testbed.wait(1000);
    EXPECT_TRUE(down.client(neighbour)) << "the neighbour has moved to our side";
}

// Without a bridge, each link has its own IP address or its own hosts, so both links need the broadcasts, even if both
// lead to the same network. Otherwise the second link would get no IP address.
TEST(LinkLoop, LinksWithoutABridgeBothReceiveBroadcasts)
{
    Testbed testbed(kTwoRadios);
    RootAp down(testbed.air, RootApTestbed::ROOT, 6, {.ssid = "down"}), up(testbed.air, OTHER, 36, {.ssid = "up"});
    const Address server{2, 0x0B, 0, 0, 0, 1}, host{2, 0x0A, 0, 0, 0, 1};
    openInterfaces(testbed, {"vn0", "vn1", "apcli0", "apcli1"});
    ASSERT_TRUE(waitUntilJoined(testbed, "apcli0", down) && waitUntilJoined(testbed, "apcli1", up));
    u32 asked = 0;
    down.wired = [&](std::span<const u8> frame) { asked++, up.send(frame); };
    up.wired = [&](std::span<const u8> frame) { asked++, down.send(frame); };
    Stack links[] = {testbed.stack("apcli0"), testbed.stack("apcli1")};
    for (u32 i = 0; i < 3; i++, testbed.wait(500)) {
        for (Stack &link : links)
            link.send(buildEthernetFrame(BROADCAST_ADDRESS, link.address(), "who gives me an address"));
        links[1].send(buildEthernetFrame(BROADCAST_ADDRESS, host, "and me"));
        testbed.wait(5);
        EXPECT_EQ(3u, std::exchange(asked, 0)) << i;
        links[0].receivedMessages(), links[1].receivedMessages();
        for (RootAp *radio : {&down, &up})
            radio->send(buildEthernetFrame(BROADCAST_ADDRESS, server, "here is one"));
        testbed.wait(5);
        EXPECT_EQ(Texts{"here is one"}, links[0].receivedMessages()) << i;
        EXPECT_EQ(Texts{"here is one"}, links[1].receivedMessages()) << i;
    }
}

// Two links lead to the router. The third link leaves the router for a separate network with cameras, and must then
// forward the broadcasts of this network. Otherwise no host would find the cameras, and the cameras would get no IP
// address from the router.
TEST(LinkLoop, ThirdLinkForwardsBroadcastsOfItsOwnNetwork)
{
    Testbed testbed(kOneRadio, {.cards = 3});
    RootAp down(testbed.air, RootApTestbed::ROOT, 36, {.ssid = "down"}), up(testbed.air, OTHER, 36, {.ssid = "up"}),
        barn(testbed.air, {2, 0, 0, 0, 0, 7}, 36, {.ssid = "barn"});
    openInterfaces(testbed, {"vn0", "vni0", "vne0", "apcli0", "apclii0", "apclie0"});
    markBridgePorts(testbed, std::array{"apcli0", "apclii0", "apclie0"});
    testbed.chip(1).attachToMedium(testbed.air), testbed.chip(2).attachToMedium(testbed.air);
    EXPECT_EQ(0, testbed.set("apclii0", "ApCliSsid=up"));
    ASSERT_TRUE(waitUntilJoined(testbed, "apcli0", down) && waitUntilJoined(testbed, "apclii0", up) &&
                waitUntilJoined(testbed, "apclie0", down));
    u32 router = 0, cameras = 0;
    down.wired = [&](std::span<const u8> frame) { router++, up.send(frame); };
    up.wired = [&](std::span<const u8> frame) { router++, down.send(frame); };
    barn.wired = [&](std::span<const u8>) { cameras++; };
    const Address host{2, 0x0A, 0, 0, 0, 1}, camera{2, 0x0C, 0, 0, 0, 1};
    const auto sendRequest = [&] {
        for (const char *device : {"apcli0", "apclii0", "apclie0"})
            testbed.kernel.send(device, buildEthernetFrame(BROADCAST_ADDRESS, host, "where are the cameras"));
        testbed.wait(5);
        return std::exchange(router, 0);
    };
    EXPECT_EQ(2u, sendRequest()) << "the links learn of each other";
    EXPECT_EQ(1u, sendRequest());
    EXPECT_EQ(0, testbed.set("apclie0", "ApCliSsid=barn"));
    ASSERT_TRUE(waitUntilJoined(testbed, "apclie0", barn));
    for (u32 i = 0; i < 3; i++, testbed.wait(2000)) {
        EXPECT_EQ(1u, sendRequest()) << i;
        EXPECT_EQ(1u, std::exchange(cameras, 0)) << i;
        barn.send(buildEthernetFrame(BROADCAST_ADDRESS, camera, "who gives me an address"));
        testbed.wait(5);
        for (const Bytes &frame : testbed.kernel.takeReceivedFrames("apclie0"))
            for (const char *device : {"apcli0", "apclii0"})
                testbed.kernel.send(device, frame);
        testbed.wait(5);
        EXPECT_EQ(1u, std::exchange(router, 0)) << i;
    }
}

// Our two cards have joined the two radios of one router. The router knows a station only at the radio that the station
// has joined last. So only one card may have a repeater client for a host: two clients with the same MAC address would
// disconnect each other forever.
TEST(RepeaterClient, HostHasAClientOnOneCardOnly)
{
    Testbed testbed(kOneRadio + "MACRepeaterEn=1\n", {.cards = 2});
    RootAp down(testbed.air, RootApTestbed::ROOT, 36, {.ssid = "down"}), up(testbed.air, OTHER, 36, {.ssid = "up"});
    const char *const devices[] = {"apcli0", "apclii0"};
    openInterfaces(testbed, {"vn0", "vni0", "apcli0", "apclii0"});
    markBridgePorts(testbed, devices);
    testbed.chip(1).attachToMedium(testbed.air);
    EXPECT_EQ(0, testbed.set("apclii0", "ApCliSsid=up"));
    ASSERT_TRUE(waitUntilJoined(testbed, "apcli0", down) && waitUntilJoined(testbed, "apclii0", up));
    const Address server{2, 0x0B, 0, 0, 0, 1}, host{2, 0x0A, 0, 0, 0, 1}, link = testbed.stack("apcli0").address();
    const Address client{link[0], link[1], link[2], host[3], host[4], host[5]};
    std::vector<std::pair<RootAp *, Bytes>> wire;
    down.wired = [&](std::span<const u8> frame) { wire.push_back({&up, {frame.begin(), frame.end()}}); };
    up.wired = [&](std::span<const u8> frame) { wire.push_back({&down, {frame.begin(), frame.end()}}); };
    RootAp *knows = nullptr;
    u32 sent_away = 0;
    for (u32 i = 0; i < 400; i++, testbed.wait(50)) {
        for (const char *device : devices)
            testbed.kernel.send(device, buildEthernetFrame(i % 10 ? server : BROADCAST_ADDRESS, host, "hello"));
        testbed.wait(5);
        for (const auto &[other, frame] : std::exchange(wire, {}))
            other->send(frame);
        for (RootAp *radio : {&down, &up})
            if (radio != knows && radio->client(client) && radio->client(client)->talks) {
                sent_away += knows && knows->clients.erase(client);
                knows = radio;
            }
    }
    EXPECT_TRUE(knows);
    EXPECT_GE(2u, sent_away);
}

// The bridge sends the phone's unicasts over "apcli1", but only "apcli0" forwards broadcasts. The phone's repeater
// client must use "apcli0", also if the firmware responds slowly. Otherwise the router would receive the phone's
// broadcasts from the link's address.
TEST(RepeaterClient, ClientUsesTheLinkThatForwardsBroadcasts)
{
    for (const u64 late_us : {0, 1000}) {
        BridgedLinks testbed("MACRepeaterEn=1\n");
        testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_STAREC_UPDATE, {.late_us = late_us});
        ASSERT_TRUE(testbed.waitUntilLinksJoined());
        RootAp &down = testbed.down, &up = testbed.up;
        Station &phone = testbed.station("phone");
        ASSERT_TRUE(phone.join("high"));
        const Address host = phone.address(), server{2, 0x0B, 0, 0, 0, 1};
        using Senders = std::vector<std::pair<const RootAp *, Address>>;
        Senders senders;
        const auto pass = [&](const RootAp &radio, RootAp &other, std::span<const u8> frame) {
            if (frame[0] & 1)
                std::copy_n(frame.begin() + 6, 6, senders.emplace_back(&radio, Address{}).second.begin()),
                    other.send(frame);
        };
        down.wired = [&](std::span<const u8> frame) { pass(down, up, frame); };
        up.wired = [&](std::span<const u8> frame) { pass(up, down, frame); };
        // Clients connect, the driver detects that both links lead to one network, and a new client connects.
        const auto speak = [&] {
            for (u32 i = 0; i < 5; i++, testbed.wait(1000)) {
                senders.clear();
                testbed.kernel.send("apcli1", buildEthernetFrame(server, host, "hello"));
                for (const char *device : {"apcli0", "apcli1"})
                    testbed.kernel.send(device, buildEthernetFrame(BROADCAST_ADDRESS, host, "where is the printer"));
                testbed.wait(5);
            }
            return senders;
        };
        const auto clientOver = [&](const char *device) {
            const Address link = testbed.stack(device).address();
            return Address{link[0], link[1], link[2], host[3], host[4], host[5]};
        };
        EXPECT_EQ((Senders{{&down, clientOver("apcli0")}}), speak()) << late_us;
        down.silent = true; // "apcli1" now forwards the broadcasts
        down.removeAllClients();
        testbed.wait(10'000);
        EXPECT_EQ((Senders{{&up, clientOver("apcli1")}}), speak()) << late_us;
        // The client must stay on "apcli1". A second change would make the phone unreachable for up to 28 s.
        down.silent = false;
        ASSERT_TRUE(testbed.waitUntilLinksJoined());
        EXPECT_EQ((Senders{{&up, clientOver("apcli1")}}), speak()) << "the first link is back";
    }
}

// All hosts use the link that has been up longest, here the 2.4 GHz link. A restart of this link moves them to the
// other link.
TEST(RepeaterClient, HostsMoveToTheOtherLinkWhenTheirLinkRestarts)
{
    BridgedLinks testbed("MACRepeaterEn=1\n");
    RootAp &down = testbed.down, &up = testbed.up;
    up.changeNetwork({.ssid = "down"});
    EXPECT_EQ(0, testbed.set("apcli1", "ApCliSsid=down"));
    ASSERT_TRUE(waitUntilJoined(testbed, "apcli0", down) && waitUntilJoined(testbed, "apcli1", up));
    const auto clientsAfterSending = [&] {
        for (u32 i = 0; i < 10; i++, testbed.wait(500))
            for (const char *device : {"apcli0", "apcli1"})
                testbed.kernel.send(device, buildEthernetFrame(BROADCAST_ADDRESS, {2, 0x0A, 0, 0, 0, 1}, "hello"));
        return std::pair{down.clients.size() - 1, up.clients.size() - 1};
    };
    EXPECT_EQ((std::pair<std::size_t, std::size_t>{1, 0}), clientsAfterSending());
    EXPECT_EQ(0, testbed.set("apcli0", "ApCliEnable=0") | testbed.set("apcli0", "ApCliEnable=1"));
    ASSERT_TRUE(waitUntilJoined(testbed, "apcli0", down));
    EXPECT_EQ((std::pair<std::size_t, std::size_t>{0, 1}), clientsAfterSending());
}

// On 2.4 GHz, a radio also receives beacons from the next channel. The link must use the channel that the beacon
// contains.
TEST(LinkScan, LinkJoinsOnTheChannelNamedInTheBeacon)
{
    RootApTestbed testbed({.ssid = "next door"}, 6);
    ASSERT_TRUE(testbed.join());
    ASSERT_EQ(0, testbed.set("apcli0", "ApCliAutoConnect=3"));
    testbed.wait(3000);
    ASSERT_TRUE(testbed.waitUntilLinkUp(20'000));
    testbed.root.scheduleChannelSwitch(7, 0, false);
    const air::AccessPoint leaks(testbed.air, 6, makeBeacon(RootApTestbed::ROOT, "next door", 7));
    testbed.wait(40'000);
    EXPECT_EQ(7, testbed.link.wdev.channel);
}

// While other queues are busy, the client links and the main BSS send no TXOP bursts from the best-effort queue. The
// link is disabled when the other queues become idle. After it has joined again, it must send bursts.
TEST(LinkTxop, ReconnectedLinkGetsItsTxopBack)
{
    RootApTestbed testbed({.ssid = "next door"});
    ASSERT_TRUE(testbed.join());
    const auto burst = [&] {
        return testbed.qchip.firmware->asked.queues[4 * HcGetWmmIdx(testbed.pAd, &testbed.link.wdev) + 1].txop;
    };
    testbed.wait(3000);
    const u16 usual = burst();
    testbed.qchip.firmware->waiting[0][2] = 100; // frames wait in the queue for video
    testbed.wait(3000);
    EXPECT_EQ(0, burst());
    EXPECT_EQ(0, testbed.set("apcli0", "ApCliEnable=0"));
    testbed.qchip.firmware->waiting[0][2] = 0;
    testbed.wait(3000);
    EXPECT_EQ(0, testbed.set("apcli0", "ApCliEnable=1"));
    ASSERT_TRUE(testbed.waitUntilLinkUp());
    testbed.wait(10'000);
    EXPECT_EQ(usual, burst());
}

// A link sends TXOP bursts while its throughput is high. The traffic of its repeater clients counts, too, but not the
// traffic of the other link.
TEST(LinkTxop, BusyRepeaterClientsEnableBurstsOfTheirLink)
{
    Testbed testbed(kTwoRadios + "MACRepeaterEn=1\n");
    const RootAp down(testbed.air, RootApTestbed::ROOT, 6, {.ssid = "down"}),
        up(testbed.air, OTHER, 36, {.ssid = "up"});
    openInterfaces(testbed, {"vn0", "vn1", "apcli0", "apcli1"});
    ASSERT_TRUE(waitUntilJoined(testbed, "apcli0", down) && waitUntilJoined(testbed, "apcli1", up));
    testbed.stack("apcli0").send(buildEthernetFrame(RootApTestbed::ROOT, {2, 0x0A, 0, 0, 1, 7}, "a host's"));
    testbed.wait(3000);
    ASSERT_EQ(2u, down.clients.size());
    const auto &links = testbed.pAd->ApCfg.ApCliTab;
    for (u32 s = 0; s < 8; s++, testbed.wait(1000))
        for (MAC_TABLE_ENTRY &entry : testbed.pAd->MacTab.Content)
            if (entry.EntryType == ENTRY_TYPE_REPEATER_CLI)
                entry.OneSecTxBytes = entry.AvgTxBytes = 115'000'000; // 900 Mbit/s
    constexpr u32 by_link = 1 << 6;
    EXPECT_TRUE(links[0].wdev.asked.TxBurstPrios & by_link);
    EXPECT_FALSE(links[1].wdev.asked.TxBurstPrios & by_link);
}

// A microwave oven disturbs 2.4 GHz. The quality that "iwconfig" shows for the link on 5 GHz must not change.
TEST(LinkBand, WirelessStatisticsIgnoreErrorsOfTheOtherBand)
{
    Testbed testbed(kTwoRadios);
    const RootAp up(testbed.air, OTHER, 36, {.ssid = "up"});
    openInterfaces(testbed, {"vn0", "vn1", "apcli1"});
    ASSERT_TRUE(waitUntilJoined(testbed, "apcli1", up));
    testbed.wait(3000);
    const auto quality_and_dbm = [&] {
        const iw_quality &link = vs54xx_get_wireless_stats(testbed.kernel.device("apcli1"))->qual;
        return std::pair(link.qual, s8(link.level));
    };
    const auto before = quality_and_dbm();
    EXPECT_EQ(-60, before.second);
    constexpr u32 errors = 0x14;
    for (u32 i = 0; i < 50; i++, testbed.wait(100))
        testbed.qchip.mac->addToMibCounter(0, errors, 100);
    EXPECT_EQ(before, quality_and_dbm());
}

// A BSS already uses the 5 GHz radio when the link opens, so the driver doesn't tune the radio again. The firmware must
// still get the centre channel of the link's 80 MHz.
TEST(LinkBand, FirmwareGetsTheCentreChannelOfTheLink)
{
    Testbed testbed(kTwoRadios + "HT_BW=1\nVHT_BW=1\n");
    const RootAp up(testbed.air, OTHER, 36, {.ssid = "up", .bandwidth = 2});
    openInterfaces(testbed, {"vn0", "vn1", "apcli1"});
    ASSERT_TRUE(waitUntilJoined(testbed, "apcli1", up));
    const u32 bss = testbed.pAd->ApCfg.ApCliTab[1].wdev.bss_info_argument.BssIndex;
    EXPECT_EQ(42, testbed.qchip.firmware->asked.bsses[bss].centre);
}

// The 5 GHz link opens after the 2.4 GHz link has closed. The firmware must get the channel of the 5 GHz link, and not
// that of the closed link.
TEST(LinkBand, LinkOpenedAfterTheOtherClosedHasItsOwnChannel)
{
    Testbed testbed(kTwoRadios);
    const RootAp up(testbed.air, OTHER, 36, {.ssid = "up"});
    openInterfaces(testbed, {"vn0", "vn1", "apcli0"});
    testbed.close("apcli0");
    openInterfaces(testbed, {"apcli1"});
    ASSERT_TRUE(waitUntilJoined(testbed, "apcli1", up));
    const u32 bss = testbed.pAd->ApCfg.ApCliTab[1].wdev.bss_info_argument.BssIndex;
    EXPECT_EQ(36, testbed.qchip.firmware->asked.bsses[bss].channel);
}

// While an interface opens and the firmware does not answer, the driver sends no commands. The firmware then keeps the
// BSS of a link that has just closed, and refuses another BSS with the same own-MAC index.
TEST(ClientLink, JoinsAfterFirmwareMissedCloseOfOtherLink)
{
    Testbed testbed(kTwoRadios);
    RootAp down(testbed.air, RootApTestbed::ROOT, 6, {.ssid = "down"}), up(testbed.air, OTHER, 36, {.ssid = "up"});
    openInterfaces(testbed, {"vn0", "vn1", "apcli1", "apcli0"});
    ASSERT_TRUE(waitUntilJoined(testbed, "apcli0", down) && waitUntilJoined(testbed, "apcli1", up));
    testbed.kernel.ifDown("apcli0");

    chip::Firmware &firmware = *testbed.qchip.firmware;
    firmware.watcher = [&](const chip::Command &command) {
        firmware.setReplyQuirk(command.cid, command.ext, {.times = 1, .mute = true});
    };
    testbed.kernel.ifDown("apcli1");
    EXPECT_EQ(-1, testbed.open("apcli0"));
    firmware.watcher = nullptr;
    openInterfaces(testbed, {"apcli0"});
    EXPECT_TRUE(waitUntilJoined(testbed, "apcli0", down));
}

TEST(ClientLink, ReceivedMulticastsAreCounted)
{
    RootApTestbed testbed({.ssid = "next door"});
    ASSERT_TRUE(testbed.join());
    for (u32 i = 0; i < 10; i++)
        testbed.root.send(buildEthernetFrame({1, 0, 0x5E, 1, 1, 1}, RootApTestbed::WIRED, "a picture"));
    testbed.wait(300);
    NetDevice *device = testbed.kernel.device("apcli0");
    EXPECT_EQ(10u, device->netdev_ops->get_stats(device)->multicast);
}

// A station of a BSS with a rate limit leaves. The root access point gets the station's entry in the chip's table, but
// must not get its rate limit.
TEST(ClientLink, LinkDoesNotInheritTheRateLimitOfAStation)
{
    RootApTestbed testbed({.ssid = "next door"}, 36,
                          "BssidNum=2\nSSID2=guests\nVOW_BW_Ctrl=1\nVOW_Rate_Ctrl_En=0;1\nVOW_Group_Max_Rate=1000;5\n");
    std::map<u8, u8> groups; // airtime group of each station, by WCID
    testbed.qchip.firmware->watcher = [&](const chip::Command &command) {
        constexpr u8 airtime = 0x36, group_of_station = 1;
        if (command.cid == chip::kExtended && command.ext == airtime && command.word(0) == group_of_station)
            groups[command.byte(4)] = command.byte(12);
    };
    openInterfaces(testbed, {"vn0", "vn1"});
    Station &sta = testbed.station("guest");
    ASSERT_TRUE(sta.join("guests"));
    sta.deauthenticate();
    testbed.wait(500);
    openInterfaces(testbed, {"apcli0"});
    ASSERT_TRUE(testbed.waitUntilLinkUp());
    testbed.qchip.firmware->watcher = nullptr;
    EXPECT_NE(1, groups[testbed.link.RootWcid]) << "the guests' group, of 5 Mbit/s";
}

TEST(LinkBand, ModeChangeMovesTheLinkToTheOtherRadio)
{
    Testbed testbed(kTwoRadios);
    RootAp root(testbed.air, RootApTestbed::ROOT, 36, {.ssid = "down"});
    openInterfaces(testbed, {"vn0", "vn1", "apcli0"});
    ASSERT_EQ(0, testbed.set("vn0", "RadioOn=0"));
    ASSERT_EQ(0, testbed.set("apcli0", "ApCliWirelessMode=14"));
    ASSERT_TRUE(waitUntilJoined(testbed, "apcli0", root, 60));
    testbed.stack("apcli0").send(RootApTestbed::ROOT, "hello");
    testbed.wait(50);
    EXPECT_EQ(Texts{"hello"}, root.receivedMessages());
}
