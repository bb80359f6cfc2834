// Hosts behind a client link exchange frames with hosts behind its root access point. With the repeater function, up to
// 32 hosts have a repeater client of their own.
#include "tests/embedded/ap/client/repeater_testbed.h"
#include "tests/fixtures/bytes.h"

#include "platform/chip/data_path.h"
#include "platform/chip/firmware.h"
#include "platform/chip/recovery.h"
#include "ql_wifi/embedded/common/address_translation/cmm_mat.h"
#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/embedded/common/tasks/cmd_queue.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"

using namespace air;

// Expects that the host gets an IP address, reaches other hosts by IPv4 and IPv6, and finds a PPPoE server.
static void expectFullConnectivity(RepeaterTestbed &repeater_testbed, const Endpoint &host)
{
    SCOPED_TRACE(int(host.address[5]));
    Endpoint nobody_yet{.address = host.address};
    const std::size_t leases = repeater_testbed.wire.leases.size();
    for (const u8 type : {1, 3})
        EXPECT_TRUE(repeater_testbed.hostGetsDhcpReply(host, buildDhcpClientFrame(nobody_yet, type, host.address[5]),
                                                       type == 1 ? 2 : 5))
            << int(type);
    EXPECT_EQ(leases + 1, repeater_testbed.wire.leases.size());
    EXPECT_TRUE(repeater_testbed.hostGetsReplyTo(host, buildArpFrame(1, host, repeater_testbed.server)));
    EXPECT_TRUE(
        repeater_testbed.hostGetsReplyTo(host, buildIcmpEcho(host, repeater_testbed.printer, false, Bytes(40))));
    EXPECT_TRUE(repeater_testbed.hostGetsReplyTo(host, buildNeighbourSolicitation(host, repeater_testbed.server.ip6)));
    EXPECT_TRUE(
        repeater_testbed.hostGetsReplyTo(host, buildIcmpv6Echo(host, repeater_testbed.server, false, Bytes(40))));
    EXPECT_TRUE(
        repeater_testbed.hostGetsReplyTo(host, buildPppoeDiscovery(host, BROADCAST_ADDRESS, 0x09, 0, {{0x0101, {}}})));
}

TEST(LinkAddressTranslation, EachHostReceivesItsOwnReplies)
{
    RepeaterTestbed repeater_testbed;
    ASSERT_TRUE(repeater_testbed.join());
    repeater_testbed.addHosts(5);
    for (const Endpoint &host : repeater_testbed.hosts)
        expectFullConnectivity(repeater_testbed, host);
    repeater_testbed.expectRepliesForEach(repeater_testbed.hosts);
    EXPECT_EQ(1u, repeater_testbed.root.clients.size());
}

// The link sends a host's broadcast to the root access point as a unicast frame. The root access point then sends the
// broadcast to all stations and hosts.
TEST(LinkAddressTranslation, BroadcastAfterManyUnicastsArrives)
{
    RepeaterTestbed repeater_testbed;
    ASSERT_TRUE(repeater_testbed.join());
    repeater_testbed.addHosts(1);
    repeater_testbed.qchip.data->hold_tokens = true;
    const Address &host = repeater_testbed.hosts[0].address;
    for (u32 i = 0; i < 300; i++)
        repeater_testbed.kernel.send("apcli0",
                                     buildEthernetFrame(repeater_testbed.server.address, host, std::string(1400, '.')));
    repeater_testbed.kernel.send("apcli0", buildEthernetFrame(BROADCAST_ADDRESS, host, "anybody there?"));
    repeater_testbed.wait(100);
    EXPECT_EQ(301u, repeater_testbed.server.receivedMessages().size());
    EXPECT_EQ(Texts{"anybody there?"}, repeater_testbed.printer.receivedMessages());
    repeater_testbed.qchip.data->hold_tokens = false;
    repeater_testbed.qchip.data->scheduleSending();
}

TEST(LinkAddressTranslation, OpeningTheLinkStartsAMissingMatEngine)
{
    RepeaterTestbed repeater_testbed;
    ASSERT_EQ(0, repeater_testbed.open("vn0"));
    MATEngineExit(repeater_testbed.pAd); // as if its allocation had failed when the card opened
    ASSERT_TRUE(repeater_testbed.open("apcli0") == 0 && repeater_testbed.waitUntilLinkUp());
    repeater_testbed.addHosts(1);
    repeater_testbed.expectRepliesForEach(repeater_testbed.hosts);
}

// Depending on the mode, a client's address begins with the link's OUI, is the host's own address, or begins with the
// vendor's OUI.
TEST(RepeaterClient, EachHostGetsAClientInEveryOuiMode)
{
    const std::string secret = "open sesame";
    const struct {
        const char *mode;
        u8 channel;
        Network network;
    } cases[] = {
        {"", 6, {.ssid = "next door"}},
        {"", 36, {.ssid = "next door", .passphrase = secret, .pmf_mode = Network::Pmf::Demanded}},
        {"MACRepeaterOuiMode=1\n", 36, {.ssid = "next door", .passphrase = secret}},
        {"MACRepeaterOuiMode=1\n", 6, {.ssid = "next door", .wep_key = {1, 2, 3, 4, 5}}},
        {"MACRepeaterOuiMode=2\n", 6, {.ssid = "next door", .passphrase = secret, .pmf_mode = Network::Pmf::Offered}},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(&c - cases);
        RepeaterTestbed repeater_testbed(std::string("MACRepeaterEn=1\n") + c.mode, c.network, c.channel);
        ASSERT_TRUE(repeater_testbed.join());
        repeater_testbed.addHosts(3);
        repeater_testbed.sendFromEachHost();
        EXPECT_EQ(4u, repeater_testbed.root.clients.size());
        for (const Endpoint &host : repeater_testbed.hosts)
            expectFullConnectivity(repeater_testbed, host);
        repeater_testbed.expectRepliesForEach(repeater_testbed.hosts);
        EXPECT_EQ(Texts{}, repeater_testbed.root.refused);
    }
}

// With WEPAUTO, each client first asks for a shared key, is refused, and then asks for open system. The root access
// point needs 5 ms for a response, and the next client asks for a shared key meanwhile. No request may need a
// repetition.
TEST(RepeaterClient, ClientsAuthenticateWithDifferentAlgorithmsAtOnce)
{
    RepeaterTestbed testbed("MACRepeaterEn=1\nMACRepeaterOuiMode=2\nApCliEnable=0\n",
                            {.ssid = "next door", .wep_key = {1, 2, 3, 4, 5}}, 6);
    ASSERT_EQ(0, testbed.open("vn0") | testbed.open("apcli0"));
    for (const char *command : {"ApCliAuthMode=WEPAUTO", "ApCliEncrypType=WEP", "ApCliEnable=1"})
        EXPECT_EQ(0, testbed.set("apcli0", command));
    ASSERT_TRUE(testbed.waitUntilLinkUp());
    u32 requests = 0;
    bool is_late = false;
    testbed.air.fate = [&](const Frame &frame) {
        const bool is_response = frame.kind() == AUTHENTICATION && frame.address(2) == RootApTestbed::ROOT;
        requests += frame.kind() == AUTHENTICATION && !is_response;
        if (!is_response || is_late)
            return Fate::Arrives;
        const Bytes body(frame.body().begin(), frame.body().end());
        testbed.air.scheduleAction(&testbed, 5000, [&, body, to = frame.address(1)] {
            is_late = true;
            testbed.root.sendManagement(to, AUTHENTICATION, body);
            is_late = false;
        });
        return Fate::IsLost;
    };
    testbed.addHosts(4);
    for (const Endpoint &host : testbed.hosts) {
        testbed.kernel.send("apcli0", buildEthernetFrame(testbed.server.address, host.address, "knock knock"));
        testbed.wait(7);
    }
    testbed.wait(3000);
    EXPECT_TRUE(testbed.areAllClientsConnected());
    EXPECT_EQ(8u, requests);
    testbed.air.fate = nullptr;
    testbed.air.cancelActions(&testbed);
}

// A virtual machine sends a DHCP request in a frame with its host's MAC address. The request itself contains the
// virtual machine's MAC address, and must keep it. Otherwise the DHCP server would offer the IP address of the host.
TEST(RepeaterClient, VirtualMachineGetsItsOwnDhcpLease)
{
    RepeaterTestbed repeater_testbed("MACRepeaterEn=1\n");
    ASSERT_TRUE(repeater_testbed.join());
    repeater_testbed.addHosts(1);
    repeater_testbed.sendFromEachHost();
    const Endpoint machine{.address = {2, 0x0C, 0, 0, 0, 7}};
    Bytes question = buildDhcpClientFrame(machine, 1, 7);
    std::ranges::copy(repeater_testbed.hosts[0].address, question.begin() + 6);
    EXPECT_TRUE(repeater_testbed.hostGetsDhcpReply(machine, question, 2));

    constexpr std::size_t client_at = 28;
    Bytes renewed(240);
    std::ranges::copy(machine.address, renewed.begin() + client_at);
    const Endpoint client{.address = repeater_testbed.repeaterClientAddressOf(repeater_testbed.hosts[0]),
                          .ip = repeater_testbed.hosts[0].ip};
    repeater_testbed.root.send(buildUdpFrame(repeater_testbed.server, client, 67, 68, renewed));
    const std::vector<Bytes> answers = repeater_testbed.up.takeReceivedFrames();
    ASSERT_EQ(1u, answers.size());
    EXPECT_TRUE(std::equal(machine.address.begin(), machine.address.end(), answers[0].begin() + 42 + client_at));
}

TEST(RepeaterClient, HostAboveTheClientLimitUsesTheLink)
{
    RepeaterTestbed repeater_testbed("MACRepeaterEn=1\n");
    ASSERT_TRUE(repeater_testbed.join());
    repeater_testbed.addHosts(33);
    repeater_testbed.sendFromEachHost();
    EXPECT_EQ(33u, repeater_testbed.root.clients.size());
    for (u32 round = 0; round < 2; round++)
        repeater_testbed.expectRepliesForEach(repeater_testbed.hosts);
    EXPECT_EQ(33u, repeater_testbed.root.clients.size());
}

// A repeater client takes only the last three bytes of its address from its host. These bytes are the same for all 40
// hosts, so only the first host gets a client, and the others must use the link. The driver lists hosts without a
// client in its ignore table, which has room for only 32 addresses.
TEST(RepeaterClient, HostsWithCollidingAddressesUseTheLink)
{
    RepeaterTestbed repeater_testbed("MACRepeaterEn=1\n");
    ASSERT_TRUE(repeater_testbed.join());
    for (u8 i = 0; i < 40; i++)
        repeater_testbed.hosts.push_back({.address = {2, 0x0B, i, 7, 7, 7}, .ip = {192, 168, 7, u8(100 + i)}});
    repeater_testbed.sendFromEachHost();
    repeater_testbed.expectRepliesForEach(repeater_testbed.hosts);
    EXPECT_EQ(2u, repeater_testbed.root.clients.size());
}

// A frame from our hosts must not come back over the link. With MACRepeaterOuiMode=1, a repeater client has its host's
// own address. If the bridge floods a frame for this host to the link, the root access point sends it back to the
// client. Some access points also send each station a unicast copy of a broadcast.
TEST(RepeaterClient, HostDoesNotReceiveItsOwnBroadcast)
{
    for (const char *mode : {"0", "1"}) {
        RepeaterTestbed repeater_testbed(std::string("MACRepeaterEn=1\nMACRepeaterOuiMode=") + mode + "\n");
        ASSERT_TRUE(repeater_testbed.join());
        repeater_testbed.addHosts(2);
        repeater_testbed.sendFromEachHost();
        repeater_testbed.expectRepliesForEach(repeater_testbed.hosts);
        repeater_testbed.up.takeReceivedFrames();
        repeater_testbed.up.send(
            buildEthernetFrame(repeater_testbed.hosts[0].address, repeater_testbed.hosts[1].address, "where are you"));
        const Endpoint asks{.address = repeater_testbed.repeaterClientAddressOf(repeater_testbed.hosts[0])};
        Bytes is_address_free = buildArpFrame(1, asks, repeater_testbed.hosts[0]);
        for (const Address &station :
             {repeater_testbed.up.address(), repeater_testbed.repeaterClientAddressOf(repeater_testbed.hosts[1])}) {
            std::ranges::copy(station, is_address_free.begin());
            repeater_testbed.root.send(is_address_free);
        }
        repeater_testbed.wait(5);
        EXPECT_EQ(0u, repeater_testbed.up.takeReceivedFrames().size()) << mode;
    }
}

// A root access point may refuse a repeater client: because it is full, or accepts only known stations.
TEST(RepeaterClient, HostOfARefusedClientUsesTheLink)
{
    const struct {
        u16 authentication, association;
    } cases[] = {{1, 0}, {0, 17}};
    for (const auto &c : cases) {
        SCOPED_TRACE(&c - cases);
        RepeaterTestbed repeater_testbed("MACRepeaterEn=1\n");
        ASSERT_TRUE(repeater_testbed.join());
        repeater_testbed.addHosts(3);
        repeater_testbed.root.quirks.refuses_authentication = c.authentication;
        repeater_testbed.root.quirks.refuses_association = c.association;
        repeater_testbed.sendFromEachHost(8000);
        repeater_testbed.expectRepliesForEach(repeater_testbed.hosts);
        repeater_testbed.root.quirks = {};
        EXPECT_EQ(0, repeater_testbed.set("apcli0", "ApCliEnable=0") | repeater_testbed.set("apcli0", "ApCliEnable=1"));
        ASSERT_TRUE(repeater_testbed.waitUntilLinkUp());
        repeater_testbed.sendFromEachHost();
        EXPECT_TRUE(repeater_testbed.areAllClientsConnected());
    }
}

// Repeater clients end for many reasons: the root access point deauthenticates or forgets them, the repeater function
// is switched off, or an interface closes. Each time, all clients must soon be connected again.
TEST(RepeaterClient, ClientsReconnectAfterDeauthOrRestart)
{
    RepeaterTestbed repeater_testbed("MACRepeaterEn=1\n");
    ASSERT_TRUE(repeater_testbed.join());
    repeater_testbed.addHosts(8);
    const auto back = [&](const char *after) {
        SCOPED_TRACE(after);
        repeater_testbed.sendFromEachHost(
            100); // the root access point deauthenticates each client that it has forgotten
        for (u32 s = 0;
             s < 40 && (!repeater_testbed.areAllClientsConnected() || repeater_testbed.root.clients.size() != 9); s++)
            repeater_testbed.sendFromEachHost(1000);
        EXPECT_EQ(9u, repeater_testbed.root.clients.size());
        repeater_testbed.expectRepliesForEach(repeater_testbed.hosts);
    };
    back("the start");
    repeater_testbed.root.deauth(repeater_testbed.root.clients.rbegin()->first);
    back("a farewell to one");
    repeater_testbed.root.deauth(BROADCAST_ADDRESS);
    repeater_testbed.root.removeAllClients();
    back("a farewell to all");
    repeater_testbed.root.removeAllClients();
    back("oblivion");
    repeater_testbed.set("vn0", "MACRepeaterEn=0");
    EXPECT_EQ(nullptr, repeater_testbed.pAd->pRepeaterCliPool);
    repeater_testbed.expectRepliesForEach(repeater_testbed.hosts);
    repeater_testbed.root.removeAllClients();
    repeater_testbed.set("vn0", "MACRepeaterEn=1");
    back("the function was off");
    repeater_testbed.kernel.ifDown("apcli0");
    EXPECT_EQ(0, repeater_testbed.pAd->ApCfg.ReptCliCount);
    repeater_testbed.root.removeAllClients();
    repeater_testbed.open("apcli0");
    back("the device was closed");
    for (const char *device : {"vn0", "apcli0"})
        repeater_testbed.kernel.ifDown(device);
    repeater_testbed.root.removeAllClients();
    for (const char *device : {"apcli0", "vn0"})
        EXPECT_EQ(0, repeater_testbed.open(device));
    back("the card was closed");
}

// A bridge sends the frames of our stations over the client link. Each of these stations has a repeater client, until
// it leaves our BSS.
TEST(RepeaterClient, AssociatedStationHasAClientUntilItDisassociates)
{
    RepeaterTestbed repeater_testbed("MACRepeaterEn=1\n");
    ASSERT_TRUE(repeater_testbed.join());
    Station &phone = repeater_testbed.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    const Endpoint caller{.address = phone.address(), .ip = {192, 168, 7, 50}};
    const auto bridge = [&](u64 ms) {
        for (const auto &[from, to] : {std::pair{"vn0", "apcli0"}, {"apcli0", "vn0"}})
            for (const Bytes &frame : repeater_testbed.stack(from).takeReceivedFrames())
                repeater_testbed.stack(to).send(frame);
        repeater_testbed.wait(ms);
    };
    const auto receivesReply = [&](Station &station) {
        station.takeReceivedFrames();
        station.send(buildArpFrame(1, caller, repeater_testbed.server));
        for (u32 i = 0; i < 3; i++)
            bridge(5);
        const auto frames = station.takeReceivedFrames();
        return std::ranges::any_of(frames, [](const Bytes &frame) { return getNet16(frame, 12) == ARP; });
    };
    receivesReply(phone);
    repeater_testbed.wait(1000);
    EXPECT_TRUE(receivesReply(phone));
    const REPT_CLI_ENTRY *client = VSMPLookupRepeaterCliEntry(repeater_testbed.pAd, TRUE, caller.address.data(), TRUE);
    ASSERT_TRUE(client);
    EXPECT_EQ(0, client->bEth);
    EXPECT_EQ(2u, repeater_testbed.root.clients.size());

    phone.leave();
    repeater_testbed.wait(1000);
    EXPECT_EQ(0, repeater_testbed.pAd->ApCfg.ReptCliCount);
    EXPECT_EQ(1u, repeater_testbed.root.clients.size());
}

// Only one repeater client of the card may announce that it is a beamformee. The first association request of each
// client is lost, and the repeated request must announce the same.
TEST(RepeaterClient, OnlyOneClientAnnouncesBeamforming)
{
    constexpr u8 ht_capabilities = 45, beamforming_at = 21, receives_ndps = 1 << 3;
    for (const u8 channel : {6, 36}) {
        RepeaterTestbed testbed("MACRepeaterEn=1\nETxBfEnCond=1\n", {.ssid = "next door"}, channel);
        ASSERT_TRUE(testbed.join());
        for (const char *name : {"phone", "tablet"}) {
            Station &station = testbed.station(name);
            ASSERT_TRUE(station.join("ci"));
            testbed.air.fate = [](const Frame &frame) {
                return frame.kind() == ASSOCIATION_REQUEST ? Fate::IsLost : Fate::Arrives;
            };
            testbed.kernel.send("apcli0", buildEthernetFrame(RootApTestbed::ROOT, station.address(), "hello"));
            testbed.wait(200);
            testbed.air.fate = nullptr;
            testbed.wait(3000);
        }
        ASSERT_EQ(3u, testbed.root.clients.size());
        u32 sounded = 0;
        for (const auto &[address, client] : testbed.root.clients)
            sounded += (element(client.elements, ht_capabilities)[beamforming_at] & receives_ndps) != 0;
        EXPECT_EQ(1u, sounded) << int(channel);
    }
}

TEST(RepeaterClient, LinkKeepsItsTxopWhenAStationLeaves)
{
    RootApTestbed testbed({.ssid = "next door"}, 36, "MACRepeaterEn=1\n");
    ASSERT_TRUE(testbed.join());
    const auto clients_txop_aifsn = [&] {
        const u8 set = testbed.qchip.state.bsses[testbed.link.wdev.bss_info_argument.BssIndex].wmm_set;
        const auto &best_effort = testbed.qchip.firmware->asked.queues[4 * set + 1];
        return std::array<std::size_t, 3>{testbed.root.clients.size(), best_effort.txop, best_effort.aifsn};
    };
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    testbed.kernel.send("apcli0", air::buildEthernetFrame(RootApTestbed::ROOT, phone.address(), "hello"));
    testbed.wait(2000);
    ASSERT_EQ((std::array<std::size_t, 3>{2, 96, 3}), clients_txop_aifsn());
    phone.leave();
    testbed.wait(2000);
    EXPECT_EQ((std::array<std::size_t, 3>{1, 96, 3}), clients_txop_aifsn());
}

// A bridge connects two links to separate networks, and sends a host's broadcast over both. On the first link, the host
// has a repeater client. On the second link, the link itself sends for the host. The bridge also forwards broadcasts
// from one network to the other. The host must receive replies from both networks.
TEST(RepeaterClient, HostIsReachableOverBothLinks)
{
    for (const char *mode : {"0", "1", "2"}) {
        SCOPED_TRACE(mode);
        Testbed testbed("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=a\nSSID2=b\nMACRepeaterEn=1\n"
                        "ApCliEnable=1;1\nApCliSsid=low;high\nMACRepeaterOuiMode=" +
                        std::string(mode) + "\n");
        RootAp low(testbed.air, {2, 0, 0, 0, 0, 6}, 6, {.ssid = "low"}),
            high(testbed.air, {2, 0, 0, 0, 0, 0x36}, 36, {.ssid = "high"});
        air::Wire wires[] = {air::Wire(low), air::Wire(high, 8)};
        Stack links[] = {testbed.stack("apcli0"), testbed.stack("apcli1")};
        for (const char *device : {"vn0", "vn1", "apcli0", "apcli1"})
            ASSERT_EQ(0, testbed.open(device)) << device;
        testbed.wait(4000);

        const Endpoint host{.address = {2, 0x0A, 0, 0, 1, 1}, .ip = {192, 168, 7, 100}};
        const Endpoint neighbours[] = {wires[0].add("low"), wires[1].add("high")};
        for (const u64 pause_ms : {1000, 5})
            for (u32 i = 0; i < 2; i++) {
                SCOPED_TRACE(i);
                const Endpoint &neighbour = neighbours[i], &other = neighbours[1 - i];
                links[i].takeReceivedFrames();
                links[i].send(buildArpFrame(1, host, neighbour));
                links[i].send(buildEthernetFrame(BROADCAST_ADDRESS, other.address, "from the other network"));
                testbed.wait(pause_ms);
                if (pause_ms == 1000) // in the first pass, the repeater clients connect
                    continue;
                const std::vector<Bytes> answers = links[i].takeReceivedFrames();
                ASSERT_EQ(1u, answers.size());
                EXPECT_TRUE(std::equal(host.address.begin(), host.address.end(), answers[0].begin()));
                wires[i].sendMessage(*wires[i].all()[0], BROADCAST_ADDRESS, "to all");
                testbed.wait(5);
                EXPECT_EQ(Texts{"to all"}, links[i].receivedMessages());
            }
    }
}

// A wired host leaves without notice, so its client ends when the host has been idle for too long. An associated
// station keeps its client until it disassociates, and the bridge always keeps its own.
TEST(RepeaterClient, OnlyIdleWiredHostsLoseTheirClient)
{
    RepeaterTestbed repeater_testbed("MACRepeaterEn=1\n");
    ASSERT_TRUE(repeater_testbed.join());
    Station &phone = repeater_testbed.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    repeater_testbed.addHosts(2);
    const Endpoint wired = repeater_testbed.hosts[0], bridge = repeater_testbed.hosts[1];
    std::ranges::copy(bridge.address, repeater_testbed.pAd->BridgeAddr);
    repeater_testbed.hosts.push_back({.address = phone.address(), .ip = {192, 168, 7, 50}});
    repeater_testbed.sendFromEachHost();
    ASSERT_TRUE(repeater_testbed.areAllClientsConnected());
    for (MAC_TABLE_ENTRY &entry : repeater_testbed.pAd->MacTab.Content)
        entry.Activity = 8 * 60;
    repeater_testbed.wait(2000);
    const auto is_in = [&](const Endpoint &host) {
        return VSMPLookupRepeaterCliEntry(repeater_testbed.pAd, TRUE, host.address.data(), TRUE) != nullptr;
    };
    EXPECT_FALSE(is_in(wired));
    EXPECT_TRUE(is_in(bridge));
    EXPECT_TRUE(is_in(repeater_testbed.hosts[2]));
}

// The repeater function is switched on after the link has connected, or before.
TEST(RepeaterClient, OwnInterfaceAddressesGetNoClient)
{
    for (const bool link_first : {true, false}) {
        RepeaterTestbed repeater_testbed("MACRepeaterOuiMode=2\n" + std::string(link_first ? "" : "MACRepeaterEn=1\n"));
        ASSERT_TRUE(repeater_testbed.join());
        repeater_testbed.set("vn0", "MACRepeaterEn=1");
        repeater_testbed.addHosts(1);
        for (const char *device : {"vn0", "apcli0"})
            repeater_testbed.hosts.push_back(
                {.address = repeater_testbed.stack(device).address(), .ip = {192, 168, 7, 9}});
        repeater_testbed.sendFromEachHost();
        EXPECT_EQ(2u, repeater_testbed.root.clients.size()) << link_first;
        repeater_testbed.expectRepliesForEach(repeater_testbed.hosts);
    }
}

TEST(RepeaterClient, ShowCommandsListClientsAndHosts)
{
    RepeaterTestbed repeater_testbed("MACRepeaterEn=1\n");
    ASSERT_TRUE(repeater_testbed.join());
    repeater_testbed.addHosts(2);
    repeater_testbed.sendFromEachHost();
    repeater_testbed.expectRepliesForEach(repeater_testbed.hosts);
    const auto table = [&](const char *name) {
        repeater_testbed.kernel.log.clear();
        EXPECT_EQ(0, repeater_testbed.show("apcli0", name)) << name;
        std::string text;
        for (const kern::LogLine &line : repeater_testbed.kernel.log)
            text += line.text;
        return text;
    };
    const REPT_CLI_ENTRY *client =
        VSMPLookupRepeaterCliEntry(repeater_testbed.pAd, TRUE, repeater_testbed.hosts[1].address.data(), TRUE);
    Address own;
    std::copy_n(client->FakeMac, own.size(), own.begin());
    EXPECT_NE(std::string::npos, table("rept_table").find(name(own) + "  " + name(RootApTestbed::ROOT)));
    std::string capitals = name(own);
    std::ranges::transform(capitals, capitals.begin(), [](char ch) { return char(std::toupper(ch)); });
    const std::string connections = table("reptinfo");
    EXPECT_NE(std::string::npos, connections.find(capitals));
    EXPECT_NE(std::string::npos, connections.find(", 100%")) << "delivered frames";
    EXPECT_NE(std::string::npos, table("matinfo").find("Mac=" + name(repeater_testbed.hosts[1].address)));
    capitals = name(repeater_testbed.hosts[1].address);
    std::ranges::transform(capitals, capitals.begin(), [](char ch) { return char(std::toupper(ch)); });
    EXPECT_NE(std::string::npos, table("stacountinfo").find(capitals + " (0,"));
    repeater_testbed.set("vn0", "MACRepeaterEn=0");
    EXPECT_EQ("", table("rept_table") + table("reptinfo"));
}

// The driver restarts the band by itself. At the same time, the chip recovers from an error and the user enters a
// command.
TEST(RepeaterClient, LinkReconnectsAfterACommandDuringBandRestart)
{
    void (*const deeds[])(RepeaterTestbed &) = {
        [](RepeaterTestbed &h) { EXPECT_EQ(0, h.set("vn0", "SSID=ci")); },
        [](RepeaterTestbed &h) { EXPECT_EQ(0, h.close("apcli0") | h.open("apcli0")); },
        [](RepeaterTestbed &h) { EXPECT_EQ(0, h.set("vn0", "MACRepeaterEn=0")); },
    };
    for (const auto deed : deeds) {
        RepeaterTestbed testbed("MACRepeaterEn=1\n");
        ASSERT_TRUE(testbed.join());
        testbed.addHosts(2);
        testbed.sendFromEachHost();
        testbed.qchip.recovery->start();
        const u8 rf = RF_CAP_5G;
        ignore_failure(VSEnqueueInternalCmd(testbed.pAd, CMDTHREAD_AP_SOFT_RESTART, &rf, sizeof rf));
        testbed.wait(1);
        deed(testbed);
        EXPECT_TRUE(testbed.waitUntilLinkUp());
        EXPECT_TRUE(testbed.station("phone").join("ci"));
    }
}

// In the driver's queue, a client's association request follows the request that ends this client. The driver must
// ignore the association request. Otherwise it would take the root access point's next responses to the link for
// responses to the client.
TEST(RepeaterClient, LinkReconnectsAfterClientIsRemovedWhileAssociating)
{
    RepeaterTestbed testbed("MACRepeaterEn=1\n");
    ASSERT_TRUE(testbed.join());
    testbed.addHosts(1);
    testbed.sendFromEachHost();
    MLME_ASSOC_REQ request;
    AssocParmFill(testbed.pAd, &request, RootApTestbed::ROOT.data(), 1, 300, 3);
    MlmeEnqueue(testbed.pAd, APCLI_CTRL_STATE_MACHINE, APCLI_CTRL_MSG_DISCONNECT_REQ, 0, nullptr, REPT_PRIV_BASE);
    MlmeEnqueue(testbed.pAd, APCLI_ASSOC_STATE_MACHINE, APCLI_ASSOC_MSG_MLME_ASSOC_REQ, sizeof request, &request,
                REPT_PRIV_BASE);
    MlmeWakeUp(testbed.pAd);
    testbed.wait(100);
    EXPECT_EQ(0, testbed.set("vn0", "SSID=ci"));
    testbed.wait(5000);
    EXPECT_TRUE(testbed.waitUntilLinkUp());
}

// When the link joins again, its port opens while the driver is still sending commands for the link to the chip. Frames
// that arrive between these commands must reach the host.
TEST(LinkAddressTranslation, HostReceivesTheFirstFramesAfterReconnect)
{
    RepeaterTestbed repeater_testbed("", {.ssid = "next door"});
    ASSERT_TRUE(repeater_testbed.join());
    repeater_testbed.addHosts(1);
    const Endpoint &host = repeater_testbed.hosts[0];
    ASSERT_TRUE(repeater_testbed.hostGetsReplyTo(host, buildArpFrame(1, host, repeater_testbed.server)));

    // the host as the hosts behind the root access point see it: with the MAC address of the link
    Endpoint as_seen = host;
    as_seen.address = repeater_testbed.up.address();
    u32 sent = 0, found = 0;
    repeater_testbed.qchip.firmware->watcher = [&](const chip::Command &) {
        if (repeater_testbed.link.bValid)
            sent += repeater_testbed.root.send(buildIcmpEcho(repeater_testbed.server, as_seen, false, Bytes(40)));
    };
    repeater_testbed.root.deauth(repeater_testbed.up.address());
    repeater_testbed.wait(10);
    ASSERT_TRUE(repeater_testbed.waitUntilLinkUp());
    repeater_testbed.wait(10);
    repeater_testbed.qchip.firmware->watcher = nullptr;
    for (const Bytes &frame : repeater_testbed.up.takeReceivedFrames())
        found += std::equal(host.address.begin(), host.address.end(), frame.begin());
    EXPECT_LT(0u, sent);
    EXPECT_EQ(sent, found);
}

// Two hosts connect by PPPoE. First, both send the same Host-Uniq tag. Later, each gets a session ID that the other
// host has used.
TEST(LinkAddressTranslation, PppoeReplyGoesToTheLastRequester)
{
    RootApTestbed testbed({.ssid = "next door"});
    ASSERT_TRUE(testbed.join());
    const Address hosts[] = {{2, 0x0A, 0, 0, 1, 7}, {2, 0x0A, 0, 0, 1, 8}}, own = testbed.up.address();
    const auto packet = [](const Address &to, const Address &from, const std::string &body) {
        Bytes frame(to.begin(), to.end());
        add(frame, from);
        return frame + parseHex(body);
    };
    const auto comesTo = [&](const std::string &body) {
        testbed.up.takeReceivedFrames();
        testbed.root.send(packet(own, RootApTestbed::WIRED, body));
        testbed.wait(5);
        const auto came = testbed.up.takeReceivedFrames();
        Address to{};
        if (came.size() == 1)
            std::copy_n(came[0].begin(), 6, to.begin());
        return to;
    };
    for (const u32 who : {0, 1, 0, 1}) {
        testbed.up.send(packet(BROADCAST_ADDRESS, hosts[who], "8863 1109 0000 0008 0103 0004 00000001"));
        EXPECT_EQ(hosts[who], comesTo("8863 1107 0000 0008 0103 0004 00000001"));
    }
    const std::string tags[] = {"0103 0006 020A00000107", "0103 0006 020A00000108"};
    for (const auto &[who, session] : {std::pair{0, "01"}, {1, "02"}, {1, "01"}, {0, "02"}, {0, "01"}, {1, "02"}}) {
        testbed.up.send(packet(RootApTestbed::WIRED, hosts[who], "8863 1119 0000 000A" + tags[who]));
        comesTo(std::string("8863 1165 00") + session + "000A" + tags[who]);
        EXPECT_EQ(hosts[who], comesTo(std::string("8864 1100 00") + session + "0004 C0210901")) << session;
    }
}

// For a BSS, "VLANTag" decides whether fragmented frames keep their VLAN tag. A link has no such setting. Its frames
// must always keep the tag.
TEST(LinkAddressTranslation, FragmentedFramesKeepTheirVlanTag)
{
    RootApTestbed testbed({.ssid = "next door"});
    ASSERT_TRUE(testbed.join());
    std::vector<std::pair<std::size_t, u16>> came; // length and EtherType
    testbed.root.wired = [&](std::span<const u8> frame) { came.push_back({frame.size(), getNet16(frame, 12)}); };
    EXPECT_EQ(0, testbed.set("apcli0", "FragThreshold=600"));
    for (const std::size_t size : {100u, 1400u}) {
        Bytes frame(RootApTestbed::WIRED.begin(), RootApTestbed::WIRED.end());
        add(frame, testbed.up.address());
        frame = frame + parseHex("81000005 88B5");
        frame.resize(size, 7);
        testbed.up.send(frame);
    }
    testbed.wait(20);
    EXPECT_EQ((std::vector<std::pair<std::size_t, u16>>{{100, 0x8100}, {1400, 0x8100}}), came);
}
