// Tests of the air model's root access point. Stations, wired hosts and a card without its driver connect to it.
#include "platform/air/root_ap.h"

#include "platform/air/passphrase.h"
#include "platform/air/wire.h"
#include "platform/kernel/world.h"
#include "tests/platform/air/scripted_ap.h"

#include <gtest/gtest.h>

namespace {

using namespace air;
using Texts = std::vector<std::string>;

constexpr Address ROOT{2, 0, 0, 0, 0, 9}, WIRED{2, 0, 0, 0, 1, 1};

struct RootApNetwork {
    Medium air;
    kern::Kernel kernel;
    RootAp root;
    Station phone{air, "phone", {2, 0x57, 0, 0, 0, 1}}, laptop{air, "laptop", {2, 0x57, 0, 0, 0, 2}};

    explicit RootApNetwork(Network network, u8 channel = 36) : root(air, ROOT, channel, std::move(network)) {}
    ~RootApNetwork() { EXPECT_EQ(Texts{}, air.watcher.violations); }

    bool join(Station &station)
    {
        if (!root.network().passphrase.empty())
            station.supplicant = std::make_unique<Passphrase>(root.network().passphrase);
        return station.join("next door");
    }
    void wait(u64 ms) { kernel.run(1000 * ms); }
    // Sends messages from a station to the access point, to another station and to all, and from the access point to a
    // station.
    void exchangeMessages()
    {
        phone.sendMessage(ROOT, "up");
        phone.sendMessage(laptop.address(), "across");
        phone.sendMessage(BROADCAST_ADDRESS, "all");
        wait(2);
        EXPECT_EQ((Texts{"up", "all"}), root.receivedMessages());
        EXPECT_EQ((Texts{"across", "all"}), laptop.receivedMessages());
        EXPECT_EQ(Texts{}, phone.receivedMessages());
        root.send(buildEthernetFrame(phone.address(), WIRED, "down"));
        wait(2);
        EXPECT_EQ(Texts{"down"}, phone.receivedMessages());
    }
};

const std::string SECRET = "open sesame";

} // namespace

TEST(RootAp, StationsJoinWithEachSecurityMode)
{
    const Network cases[] = {
        {.ssid = "next door"},
        {.ssid = "next door", .wep_key = {1, 2, 3, 4, 5}, .wep_shared = true},
        {.ssid = "next door", .passphrase = SECRET},
        {.ssid = "next door",
         .passphrase = SECRET,
         .wpa = true,
         .wpa2 = false,
         .ciphers = {Cipher::Tkip},
         .group = Cipher::Tkip},
        {.ssid = "next door",
         .passphrase = SECRET,
         .wpa = true,
         .ciphers = {Cipher::Tkip, Cipher::Ccmp},
         .group = Cipher::Tkip},
        {.ssid = "next door", .passphrase = SECRET + SECRET, .pmf_mode = Network::Pmf::Offered},
        {.ssid = "next door", .passphrase = std::string(62, 'a') + "F0"}, // 64 hexadecimal digits are the key itself
        {.ssid = "next door", .passphrase = SECRET, .pmf_mode = Network::Pmf::Demanded},
    };
    for (const Network &network : cases) {
        SCOPED_TRACE(&network - cases);
        RootApNetwork testbed(network, network.wpa ? 6 : 36);
        for (Station *station : {&testbed.phone, &testbed.laptop}) {
            station->behaviour.wep_key = network.wep_key;
            station->behaviour.wep_shared = network.wep_shared;
            ASSERT_TRUE(testbed.join(*station)) << station->status;
        }
        testbed.wait(2);
        testbed.exchangeMessages();
        testbed.phone.behaviour.fragment_above = 30;
        testbed.phone.sendMessage(ROOT, "a long story that travels in parts");
        testbed.phone.sendAmsdu({buildEthernetFrame(ROOT, WIRED, "one"), buildEthernetFrame(ROOT, WIRED, "two")});
        testbed.wait(2);
        EXPECT_EQ((Texts{"a long story that travels in parts", "one", "two"}), testbed.root.receivedMessages());
        EXPECT_EQ(Texts{}, testbed.root.refused);
        EXPECT_EQ(0u, testbed.root.counted.unreadable + testbed.phone.counted.unreadable);
    }
}

TEST(RootAp, RekeyingKeepsLinksWorking)
{
    RootApNetwork testbed({.ssid = "next door", .passphrase = SECRET, .pmf_mode = Network::Pmf::Offered});
    ASSERT_TRUE(testbed.join(testbed.phone) && testbed.join(testbed.laptop));
    testbed.wait(2);
    const Key before = testbed.phone.pairwise;
    testbed.root.changeGroupKey();
    testbed.wait(5);
    EXPECT_EQ(2, testbed.phone.group[2].id);
    testbed.exchangeMessages();
    testbed.root.restartFourWayHandshake(testbed.phone.address());
    testbed.wait(5);
    EXPECT_NE(before.bytes, testbed.phone.pairwise.bytes);
    testbed.exchangeMessages();

    // Another device sends in clear, with the phone's address.
    const Key own = std::exchange(testbed.phone.pairwise, {});
    testbed.phone.sendMessage(ROOT, "in clear");
    testbed.phone.pairwise = own;
    testbed.wait(2);
    EXPECT_EQ(Texts{}, testbed.root.receivedMessages());

    // A station that does not answer the handshake is deauthenticated.
    static_cast<Passphrase &>(*testbed.laptop.supplicant).quirks.silent_from = 5;
    testbed.root.changeGroupKey();
    testbed.wait(5000);
    EXPECT_EQ(16, testbed.laptop.deauth);
    EXPECT_TRUE(testbed.phone.joined());
}

TEST(RootAp, StationFollowsCsaAndNoticesRefusalAndDeauth)
{
    RootApNetwork testbed({.ssid = "next door", .passphrase = SECRET, .pmf_mode = Network::Pmf::Offered});
    testbed.root.quirks.refuses_association = 17;
    EXPECT_FALSE(testbed.join(testbed.phone));
    EXPECT_EQ(17, testbed.phone.status);
    testbed.root.quirks.refuses_association = 0;
    testbed.phone.behaviour.follows = testbed.laptop.behaviour.follows = true;
    ASSERT_TRUE(testbed.join(testbed.phone) && testbed.join(testbed.laptop));

    testbed.root.scheduleChannelSwitch(44);
    testbed.wait(600);
    EXPECT_EQ(44, testbed.phone.channel());
    testbed.exchangeMessages();

    // The phone leaves without a frame, and joins again while the access point still has the phone's keys.
    testbed.phone.leaveSilently();
    EXPECT_FALSE(testbed.join(testbed.phone));
    EXPECT_EQ(30, testbed.phone.status);
    testbed.wait(1100);
    EXPECT_TRUE(testbed.join(testbed.phone));

    testbed.root.silent = true;
    EXPECT_FALSE(testbed.phone.sendMessage(ROOT, "hello?"));
    testbed.wait(2);
    testbed.root.silent = false;
    testbed.root.removeAllClients();
    testbed.phone.sendMessage(ROOT, "hello?");
    testbed.wait(1100);
    EXPECT_EQ(1u, testbed.root.counted.unassociated_senders);
    EXPECT_FALSE(testbed.phone.joined());

    ASSERT_TRUE(testbed.join(testbed.phone));
    testbed.root.deauth(BROADCAST_ADDRESS, DISASSOCIATION, 8);
    testbed.wait(2);
    EXPECT_EQ(8, testbed.phone.deauth);
}

TEST(RootAp, WiredHostsAnswerArpPingDhcpAndPppoe)
{
    RootApNetwork testbed({.ssid = "next door", .passphrase = SECRET});
    air::Wire wire(testbed.root);
    const Wire::Host &server = wire.add("server"), &printer = wire.add("printer");
    ASSERT_TRUE(testbed.join(testbed.phone));
    const Endpoint phone{.address = testbed.phone.address(),
                         .ip = {192, 168, 7, 50},
                         .ip6 = {0xFE, 0x80, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 50}};
    const auto answer = [&](const Bytes &question) {
        testbed.phone.takeReceivedFrames();
        testbed.phone.send(question);
        testbed.wait(2);
        const auto answers = testbed.phone.takeReceivedFrames();
        return answers.size() == 1 ? answers[0] : Bytes{};
    };
    EXPECT_EQ(buildArpFrame(2, printer, phone), answer(buildArpFrame(1, phone, printer)));
    EXPECT_EQ(buildNeighbourAdvertisement(printer, phone), answer(buildNeighbourSolicitation(phone, printer.ip6)));
    const Bytes data = {0, 1, 0, 2, 'h', 'i', '!'};
    EXPECT_EQ(buildIcmpEcho(printer, phone, true, data), answer(buildIcmpEcho(phone, printer, false, data)));
    EXPECT_EQ(buildIcmpv6Echo(printer, phone, true, data), answer(buildIcmpv6Echo(phone, printer, false, data)));

    const Bytes offer = answer(buildDhcpClientFrame(phone, 1, 77)),
                lease = answer(buildDhcpClientFrame(phone, 3, 77, 0x8000));
    EXPECT_EQ(2, parseDhcpMessageType(offer));
    EXPECT_EQ(5, parseDhcpMessageType(lease));
    EXPECT_EQ(phone.address[5], offer[5]);
    EXPECT_EQ(0xFF, lease[5]) << "it asked for a broadcast";

    const Tags unique = {{0x0103, {7, 7, 7}}};
    const Bytes found = answer(buildPppoeDiscovery(phone, BROADCAST_ADDRESS, 0x09, 0, unique));
    EXPECT_EQ(unique[0], parsePppoeTags(found).at(1));
    answer(buildPppoeDiscovery(phone, server.address, 0x19, 0, unique));
    EXPECT_EQ(phone.address, wire.sessions.at(1));
    const Bytes ping = {0x11, 0, 0, 1, 0, 6, 0xC0, 0x21, 9, 1, 0, 4};
    EXPECT_EQ(10, answer(buildEthernetFrame(server.address, phone.address, PPPOE_SESSION, ping)).at(22));

    Bytes broken = buildIcmpv6Echo(phone, printer, false, data);
    broken.back() ^= 1;
    EXPECT_EQ(Bytes{}, answer(broken));
    const std::array<u8, 4> ports = {0, 68, 0, 67}; // the rest of the UDP header is missing
    EXPECT_EQ(Bytes{}, answer(buildIpv4Frame(phone, server, UDP, ports)));
    EXPECT_EQ(2u, wire.refused.size());
}

// The card is a station here. Its host sends each frame of the station itself, because no driver runs.
TEST(RootAp, CardJoinsTheRootApAsStation)
{
    ScriptedAp card;
    card.chip.state.bsses[0].bssid = ROOT;
    RootAp root(card.air, ROOT, ScriptedAp::CHANNEL, {.ssid = "next door"}),
        other(card.air, {2, 0, 0, 0, 0, 8}, 36, {});
    card.sendManagement(AUTHENTICATION, ROOT, {0, 0, 1, 0, 0, 0});
    card.run(2);
    card.sendManagement(ASSOCIATION_REQUEST, ROOT, {0x21, 4, 5, 0, 0, 0, 1, 2, 0x8C, 0x12});
    card.run(2);
    ASSERT_TRUE(root.client(ScriptedAp::OWN));
    const Bytes &response = card.received_frames.back().bytes;
    EXPECT_EQ((Bytes{0x21, 4, 0, 0, 1, 0xC0, 1, 8, 0x8C}), Bytes(response.begin() + 24, response.begin() + 33));

    card.registerStation(ROOT);
    card.chip.state.stations[ScriptedAp::ENTRY].own_mac = 0;
    card.chip.firmware->asked.stations[ScriptedAp::ENTRY].connection_type = 0x10002;
    card.received_frames.clear();
    card.sendMessage(ROOT, "up");
    root.sendMessage(ScriptedAp::OWN, "down");
    root.sendMessage(BROADCAST_ADDRESS, "all");
    other.sendMessage(BROADCAST_ADDRESS, "strangers");
    card.run(3);
    EXPECT_EQ(Texts{"up"}, root.receivedMessages());
    Texts said;
    for (const Frame &frame : card.received_frames)
        if (getNet16(frame.bytes, 12) == TEST_ETHERTYPE)
            said.push_back(text(frame.bytes));
    EXPECT_EQ((Texts{"down", "all"}), said);
}
