// Stations that roam between our BSS and the root access point, and other devices that use the addresses of stations
// and hosts.
#include "tests/embedded/ap/client/repeater_testbed.h"
#include "tests/fixtures/bytes.h"

#include "platform/air/passphrase.h"
#include "platform/chip/data_path.h"

using namespace air;
using Pmf = Network::Pmf;

namespace {

constexpr Address ROOT = RootApTestbed::ROOT, WIRED = RootApTestbed::WIRED;
const std::string SECRET = "open sesame";

// A connected client link with the repeater function, and two wired hosts behind it.
struct ConnectedRepeaterTestbed : RepeaterTestbed {
    explicit ConnectedRepeaterTestbed(Network network, const std::string &more = "")
        : RepeaterTestbed("MACRepeaterEn=1\n" + more, std::move(network))
    {
        EXPECT_TRUE(join());
        addHosts(2);
    }
    explicit ConnectedRepeaterTestbed(Pmf pmf_mode = Pmf::Never, const std::string &more = "")
        : ConnectedRepeaterTestbed(Network{.ssid = "next door", .passphrase = SECRET, .pmf_mode = pmf_mode}, more)
    {
    }
    bool hostReachesServer(const Endpoint &who) { return hostGetsReplyTo(who, buildArpFrame(1, who, server)); }
};

Endpoint hostOfStation(const Station &phone) { return {.address = phone.address(), .ip = {192, 168, 7, 50}}; }

Bytes buildManagementFrame(u8 kind, const Address &to, const Address &from, const char *body)
{
    return header(kind, 0, {to, from, from == ROOT ? from : to}, 0x7770) + parseHex(body);
}

} // namespace

// Most routers use their BSSID as their own MAC address in the LAN, too.
TEST(ClientLink, StationsReachTheRouterUnderItsBssid)
{
    for (const char *more : {"", "MACRepeaterEn=1\n", "NoForwardingBTNBSSID=1\n"}) {
        RootApTestbed testbed({.ssid = "next door"}, 36, more);
        ASSERT_TRUE(testbed.join());
        Station &phone = testbed.station("phone");
        ASSERT_TRUE(phone.join("ci"));
        testbed.stack("vn0").receivedMessages();
        phone.sendMessage(WIRED, "to a host behind it");
        phone.sendMessage(ROOT, "to the router itself");
        testbed.wait(5);
        EXPECT_EQ((Texts{"to a host behind it", "to the router itself"}), testbed.stack("vn0").receivedMessages())
            << more;
    }
}

// A phone roams from our BSS to the root access point without disassociating. It must reach the hosts behind our link,
// and our stations must reach the phone.
TEST(RepeaterRoaming, StationThatRoamedToTheRootApIsReachable)
{
    for (const char *mode : {"0", "1"}) {
        ConnectedRepeaterTestbed testbed({.ssid = "next door"}, std::string("MACRepeaterOuiMode=") + mode + "\n");
        Station &phone = testbed.station("phone"), &tablet = testbed.station("tablet");
        ASSERT_TRUE(phone.join("ci") && tablet.join("ci"));
        ASSERT_GT(30u, testbed.secondsUntilReply(hostOfStation(phone)));
        phone.leaveSilently();
        ASSERT_TRUE(phone.join("next door"));
        testbed.wait(5000);
        testbed.up.takeReceivedFrames();
        phone.sendMessage(BROADCAST_ADDRESS, "where is the printer");
        testbed.wait(5);
        const std::vector<Bytes> frames = testbed.up.takeReceivedFrames();
        ASSERT_EQ(1u, frames.size()) << mode;
        testbed.stack("vn0").send(frames[0]); // the bridge forwards the broadcast
        testbed.stack("vn0").receivedMessages();
        tablet.sendMessage(phone.address(), "hello");
        testbed.wait(5);
        EXPECT_EQ(Texts{"hello"}, testbed.stack("vn0").receivedMessages())
            << "from where the bridge takes it to the link";
        testbed.wait(1000);
        EXPECT_TRUE(testbed.root.client(phone.address())) << "its old client said goodbye in its name";
        EXPECT_EQ(chip::NO_OWN_MAC, testbed.qchip.data->ownMacIndexOf(phone.address()))
            << "the chip acknowledges frames for the phone";
    }
}

// A phone roams from our BSS to the root access point, and returns. Meanwhile, a station of the root access point has
// used the address of the phone's repeater client: the phone itself (MACRepeaterOuiMode=1), or the phone's client at
// another repeater (0). Our repeater client must join again, because its old keys are no longer valid.
TEST(RepeaterRoaming, StationThatReturnsFromTheRootApIsReachable)
{
    for (const char *mode : {"0", "1"}) {
        ConnectedRepeaterTestbed testbed(Pmf::Never, std::string("MACRepeaterOuiMode=") + mode + "\n");
        Station &phone = testbed.station("phone");
        ASSERT_TRUE(phone.join("ci"));
        ASSERT_GT(30u, testbed.secondsUntilReply(hostOfStation(phone)));
        const Address there = testbed.repeaterClientAddressOf(hostOfStation(phone));
        phone.leaveSilently();
        Station as_seen_there(testbed.air, "the same", there);
        as_seen_there.supplicant = std::make_unique<Passphrase>(SECRET);
        ASSERT_TRUE(as_seen_there.join("next door"));
        as_seen_there.leaveSilently();
        ASSERT_TRUE(phone.join("ci"));
        EXPECT_GT(30u, testbed.secondsUntilReply(hostOfStation(phone))) << mode;
    }
}

// A phone roams from our BSS to a second repeater of this make, which is itself connected to our BSS. The second
// repeater's client for the phone has the same address as our client for the phone. The phone must soon be reachable,
// and not only when its old station entry is removed after eight minutes.
TEST(RepeaterRoaming, StationBehindADownstreamRepeaterIsReachable)
{
    ConnectedRepeaterTestbed testbed;
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    ASSERT_GT(30u, testbed.secondsUntilReply(hostOfStation(phone)));
    const Address there = testbed.repeaterClientAddressOf(hostOfStation(phone));
    phone.leaveSilently();
    phone.changeMacAddress(there);
    ASSERT_TRUE(phone.join("ci"));
    EXPECT_GT(30u, testbed.secondsUntilReply(hostOfStation(phone)));
}

// A phone roams to another card without disassociating. When its next frame comes over the bridge, our stations must
// reach it there.
TEST(RepeaterRoaming, StationThatRoamedToAnotherCardIsReachable)
{
    Testbed testbed;
    testbed.open("vn0");
    Station &phone = testbed.station("phone"), &tablet = testbed.station("tablet");
    ASSERT_TRUE(phone.join("ci") && tablet.join("ci"));
    phone.leaveSilently();
    testbed.wait(2500);
    testbed.stack("vn0").receivedMessages();
    testbed.stack("vn0").send(buildEthernetFrame(BROADCAST_ADDRESS, phone.address(), "where is the printer"));
    tablet.sendMessage(phone.address(), "hello");
    testbed.wait(5);
    EXPECT_EQ(Texts{"hello"}, testbed.stack("vn0").receivedMessages());
}

// A device behind the bridge sends a broadcast with the phone's address. The phone is still associated: it was silent,
// and then talks to the tablet. The device must not receive what the tablet sends to the phone.
TEST(RepeaterRoaming, ForgedBroadcastDoesNotSendStationsFramesToTheBridge)
{
    Testbed testbed;
    testbed.open("vn0");
    Station &phone = testbed.station("phone"), &tablet = testbed.station("tablet");
    ASSERT_TRUE(phone.join("ci") && tablet.join("ci"));
    Stack stack = testbed.stack("vn0");
    testbed.wait(3000);
    stack.send(buildEthernetFrame(BROADCAST_ADDRESS, phone.address(), "who is there"));
    phone.sendMessage(tablet.address(), "any photos?");
    for (u32 i = 0; i < 30; i++) {
        tablet.sendMessage(phone.address(), "photo");
        phone.sendMessage(tablet.address(), "thanks");
        testbed.wait(100);
    }
    EXPECT_EQ(Texts(30, "photo"), phone.receivedMessages());
    EXPECT_EQ(Texts{}, stack.receivedMessages());
}

// The repeater client of a station ends when the station disassociates. It must also end when a command disconnects the
// station.
TEST(RepeaterClient, DisconnectedStationLosesItsClient)
{
    ConnectedRepeaterTestbed testbed;
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    ASSERT_GT(30u, testbed.secondsUntilReply(hostOfStation(phone)));
    ASSERT_EQ(2u, testbed.root.clients.size());
    testbed.set("vn0", "DisConnectSta=" + name(phone.address()));
    testbed.wait(20 * 60 * 1000);
    EXPECT_EQ(1u, testbed.root.clients.size());
}

// The root access point deauthenticates only the link. The repeater clients must then deauthenticate themselves.
// Otherwise, the root access point would start an SA Query when they associate again.
TEST(RepeaterClient, ClientsReconnectSoonAfterTheLinkIsDeauthenticated)
{
    ConnectedRepeaterTestbed testbed(Pmf::Offered);
    ASSERT_GT(30u, testbed.secondsUntilReply(testbed.hosts[0]));
    testbed.root.deauth(testbed.up.address());
    testbed.wait(10);
    EXPECT_GT(7u, testbed.secondsUntilReply(testbed.hosts[0]));
}

// Stations on 2.4 GHz get their repeater clients over the 2.4 GHz link, also with automatic channel selection.
TEST(RepeaterClient, EachBssUsesTheLinkOfItsBand)
{
    Testbed testbed("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nSSID1=a\nSSID2=b\nApCliWirelessMode=9;14\n"
                    "MACRepeaterEn=1\nChannel=0;0\n");
    for (const char *device : {"vn0", "vn1", "apcli0", "apcli1"})
        ASSERT_EQ(0, testbed.open(device)) << device;
    for (u32 i = 0; i < 2; i++)
        EXPECT_EQ(&testbed.pAd->ApCfg.ApCliTab[i].wdev, testbed.pAd->CliLinkMap[i].pCliWdev) << i;
}

// The link and all its repeater clients have the same root access point. An SA Query and its response belong to only
// one of them.
TEST(RepeaterClient, SaQueryIsAnsweredForEachClient)
{
    ConnectedRepeaterTestbed testbed(Pmf::Offered);
    ASSERT_GT(30u, testbed.secondsUntilReply(testbed.hosts[0]));
    const Address client = testbed.repeaterClientAddressOf(testbed.hosts[0]);
    testbed.root.startSaQuery(client);
    testbed.wait(1500);
    EXPECT_TRUE(testbed.root.client(client)) << "it did not answer";

    ASSERT_GT(30u, testbed.secondsUntilReply(testbed.hosts[0]));
    testbed.kernel.log.clear();
    Station &foreign_sta = testbed.station("stranger");
    foreign_sta.tuneTo(36);
    foreign_sta.sendRawFrame(buildManagementFrame(DEAUTHENTICATION, client, ROOT, "0700"));
    testbed.wait(1500);
    EXPECT_FALSE(testbed.kernel.logged("REPEATER CLI LINK DOWN")) << "the access point said that all is well";
}

// An attacker sends two forged frames with the address of a wired host. They must not disconnect the host.
TEST(RepeaterClient, ForgedDeauthDoesNotEndAClient)
{
    ConnectedRepeaterTestbed testbed;
    ASSERT_GT(30u, testbed.secondsUntilReply(testbed.hosts[0]));
    const Address own = testbed.stack("vn0").address();
    Station &foreign_sta = testbed.station("stranger");
    foreign_sta.tuneTo(36);
    testbed.air.watcher.watches = false;
    u32 answers = 0;
    for (u32 i = 0; i < 10; i++) {
        foreign_sta.sendRawFrame(buildManagementFrame(AUTHENTICATION, own, testbed.hosts[0].address, "000001000000"));
        testbed.wait(20);
        foreign_sta.sendRawFrame(
            buildManagementFrame(i % 2 ? DISASSOCIATION : DEAUTHENTICATION, own, testbed.hosts[0].address, "0300"));
        testbed.wait(500);
        answers += testbed.hostReachesServer(testbed.hosts[0]);
    }
    EXPECT_EQ(10u, answers);
}

// Another device starts an authentication with the host's address and never completes it. The host must still get a
// repeater client.
TEST(RepeaterClient, ForgedAuthenticationDoesNotPreventAClient)
{
    ConnectedRepeaterTestbed testbed(Pmf::Never, "AuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\n");
    const Address own = testbed.stack("vn0").address();
    Station &foreign_sta = testbed.station("stranger");
    foreign_sta.tuneTo(36);
    testbed.air.watcher.watches = false;
    u32 answers = 0;
    for (u32 s = 0; s < 30; s++, testbed.wait(1000)) {
        if (s % 3 == 0)
            foreign_sta.sendRawFrame(
                buildManagementFrame(AUTHENTICATION, own, testbed.hosts[0].address, "000001000000"));
        testbed.wait(20);
        answers += testbed.hostReachesServer(testbed.hosts[0]);
    }
    EXPECT_LT(25u, answers);
}

// A host sends one packet with another host's IP address. Frames for the other host must not go to the sender of this
// packet.
TEST(RepeaterClient, SpoofedIpAddressDivertsNoFrames)
{
    ConnectedRepeaterTestbed testbed;
    ASSERT_GT(30u, testbed.secondsUntilReply(testbed.hosts[0]));
    ASSERT_GT(30u, testbed.secondsUntilReply(testbed.hosts[1]));
    const Endpoint there{.address = testbed.repeaterClientAddressOf(testbed.hosts[0]), .ip = testbed.hosts[0].ip},
        posing{.address = testbed.hosts[1].address, .ip = testbed.hosts[0].ip};
    testbed.up.send(buildUdpFrame(posing, testbed.server, 5, 6, Bytes(20)));
    testbed.up.takeReceivedFrames();
    testbed.wire.send(buildUdpFrame(testbed.server, there, 6, 5, Bytes(20)));
    testbed.wait(5);
    const std::vector<Bytes> came = testbed.up.takeReceivedFrames();
    ASSERT_EQ(1u, came.size());
    EXPECT_TRUE(std::equal(testbed.hosts[0].address.begin(), testbed.hosts[0].address.end(), came[0].begin()));
}

// The driver computes the TKIP MIC of a fragmented frame. After two wrong MICs within a minute, a real access point
// disconnects all its stations.
TEST(RepeaterClient, TkipMicOfFragmentsCoversTheClientAddress)
{
    ConnectedRepeaterTestbed testbed({.ssid = "next door",
                                      .passphrase = SECRET,
                                      .wpa = true,
                                      .wpa2 = false,
                                      .ciphers = {Cipher::Tkip},
                                      .group = Cipher::Tkip});
    ASSERT_GT(30u, testbed.secondsUntilReply(testbed.hosts[0]));
    ASSERT_EQ(0, testbed.set("apcli0", "FragThreshold=600"));
    testbed.root.receivedMessages();
    testbed.up.send(buildEthernetFrame(ROOT, testbed.hosts[0].address, TEST_ETHERTYPE, Bytes(900, 'x')));
    testbed.wait(50);
    EXPECT_EQ(0u, testbed.root.counted.unreadable);
    EXPECT_EQ(1u, testbed.root.receivedMessages().size());
}
