// Hosts behind our link, and others behind the access point next door.
//
//     Street street("MACRepeaterEn=1\n");
//     ASSERT_TRUE(street.join());
//     street.addHosts(2);
//     street.expectRepliesForEach(street.hosts);
#pragma once

#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "tests/embedded/ap/client/root_ap_testbed.h"

#include "platform/air/wire.h"

struct RepeaterTestbed : RootApTestbed {
    air::Wire wire{root};
    air::Wire::Host &server = wire.addHost("server"), &printer = wire.addHost("printer");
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
    // Something comes back, and all of it for this host alone.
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
    // The host's DHCP message gets an answer of this type, to the host's own address and name.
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
    // A host that was away, or whose client has to begin anew, asks every second.
    u32 secondsUntilReply(const air::Endpoint &host, u32 patience = 60)
    {
        u32 s = 0;
        for (; s < patience && !hostGetsReplyTo(host, air::buildArpFrame(1, host, server)); s++)
            wait(1000);
        return s;
    }
    // Under which the host is a client next door.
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
