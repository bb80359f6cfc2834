// A client link with hosts behind it, and with other hosts behind its root access point.
//
//     RepeaterTestbed testbed("MACRepeaterEn=1\n");
//     ASSERT_TRUE(testbed.join());
//     testbed.addHosts(2);
//     testbed.expectRepliesForEach(testbed.hosts);
#pragma once

#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "tests/embedded/ap/client/root_ap_testbed.h"

#include "platform/air/wire.h"

struct RepeaterTestbed : RootApTestbed {
    air::Wire wire{root};
    air::Wire::Host &server = wire.add("server"), &printer = wire.add("printer");
    std::vector<air::Endpoint> hosts;

    explicit RepeaterTestbed(const std::string &more = "",
                             air::Network network = {.ssid = "next door", .passphrase = "open sesame"}, u8 channel = 36)
        : RootApTestbed(std::move(network), channel, more)
    {
    }
    void addHosts(u32 number)
    {
        for (u32 i = u32(hosts.size()); number--; i++)
            hosts.push_back({.address = {2, 0x0A, 0, 0, 1, u8(i)},
                             .ip = {192, 168, 7, u8(100 + i)},
                             .ip6 = {0xFE, 0x80, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, u8(i)}});
    }
    // True: the frame gets at least one reply, and all replies are for this host.
    bool hostGetsReplyTo(const air::Endpoint &host, const air::Bytes &question)
    {
        up.takeReceivedFrames();
        up.send(question);
        wait(5);
        const std::vector<air::Bytes> answers = up.takeReceivedFrames();
        for (const air::Bytes &answer : answers)
            if (!std::equal(host.address.begin(), host.address.end(), answer.begin()))
                return false;
        return !answers.empty();
    }
    // True: the DHCP message gets a reply of this type, for a client with the host's own MAC address.
    bool hostGetsDhcpReply(const air::Endpoint &host, const air::Bytes &question, u8 type)
    {
        constexpr std::size_t client_at = 14 + 20 + 8 + 28;
        up.takeReceivedFrames();
        up.send(question);
        wait(5);
        for (const air::Bytes &answer : up.takeReceivedFrames())
            if (air::parseDhcpMessageType(answer) == type)
                return std::equal(host.address.begin(), host.address.end(), answer.begin() + client_at) &&
                       !std::ranges::search(std::span(answer).subspan(client_at + 6), host.address).empty();
        return false;
    }
    // Sends an ARP request every second until the host gets a reply. Returns the number of seconds. The host's repeater
    // client may first have to connect.
    u32 secondsUntilReply(const air::Endpoint &host, u32 patience = 60)
    {
        u32 s = 0;
        for (; s < patience && !hostGetsReplyTo(host, air::buildArpFrame(1, host, server)); s++)
            wait(1000);
        return s;
    }
    // Returns the address with which the host's repeater client has joined the root access point.
    air::Address repeaterClientAddressOf(const air::Endpoint &host) const
    {
        const REPT_CLI_ENTRY *client = VSMPLookupRepeaterCliEntry(pAd, TRUE, host.address.data(), TRUE);
        EXPECT_TRUE(client && client->bValid);
        air::Address own{};
        if (client)
            std::copy_n(client->FakeMac, own.size(), own.begin());
        return own;
    }
    void sendFromEachHost(u64 ms = 5000)
    {
        for (const air::Endpoint &host : hosts)
            up.send(air::buildEthernetFrame(server.address, host.address, "knock knock"));
        wait(ms);
    }
    bool areAllClientsConnected() const
    {
        return std::ranges::all_of(hosts, [this](const air::Endpoint &host) {
            const REPT_CLI_ENTRY *client = VSMPLookupRepeaterCliEntry(pAd, TRUE, host.address.data(), TRUE);
            return client && client->bValid && pAd->MacTab.tr_entry[client->RootWcid].PortSecured == PORT_SECURED;
        });
    }
    void expectRepliesForEach(std::span<const air::Endpoint> some)
    {
        for (const air::Endpoint &host : some) {
            SCOPED_TRACE(int(host.address[5]));
            EXPECT_TRUE(hostGetsReplyTo(host, air::buildArpFrame(1, host, server)));
            EXPECT_TRUE(hostGetsReplyTo(host, air::buildIcmpEcho(host, printer, false, air::Bytes(40))));
        }
        EXPECT_EQ(Texts{}, wire.refused);
    }
};
