// Stations of the air join an access point of the air, and no driver runs.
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

struct NextDoor {
    Medium air;
    kern::Kernel kernel;
    RootAp root;
    Station phone{air, "phone", {2, 0x57, 0, 0, 0, 1}}, laptop{air, "laptop", {2, 0x57, 0, 0, 0, 2}};

    explicit NextDoor(Network network, u8 channel = 36) : root(air, ROOT, channel, std::move(network)) {}
    ~NextDoor() { EXPECT_EQ(Texts{}, air.watcher.complaints); }

    bool join(Station &station)
    {
        if (!root.network().passphrase.empty())
            station.supplicant = std::make_unique<Passphrase>(root.network().passphrase);
        return station.join("next door");
    }
    void wait(u64 ms) { kernel.run(1000 * ms); }
    // Each way, and what is for all.
    void talk()
    {
        phone.say(ROOT, "up");
        phone.say(laptop.address(), "across");
        phone.say(EVERYONE, "all");
        wait(2);
        EXPECT_EQ((Texts{"up", "all"}), root.heard());
        EXPECT_EQ((Texts{"across", "all"}), laptop.heard());
        EXPECT_EQ(Texts{}, phone.heard());
        root.send(ethernet(phone.address(), WIRED, "down"));
        wait(2);
        EXPECT_EQ(Texts{"down"}, phone.heard());
    }
};

const std::string SECRET = "open sesame";

} // namespace

TEST(RootAp, TakesClientsWithEachSecurity)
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
        {.ssid = "next door", .passphrase = SECRET + SECRET, .guard = Network::Guard::Offered},
        {.ssid = "next door", .passphrase = std::string(62, 'a') + "F0"}, // the key itself
        {.ssid = "next door", .passphrase = SECRET, .guard = Network::Guard::Demanded},
    };
    for (const Network &network : cases) {
        SCOPED_TRACE(&network - cases);
        NextDoor house(network, network.wpa ? 6 : 36);
        for (Station *station : {&house.phone, &house.laptop}) {
            station->habits.wep_key = network.wep_key;
            station->habits.wep_shared = network.wep_shared;
            ASSERT_TRUE(house.join(*station)) << station->status;
        }
        house.wait(2);
        house.talk();
        house.phone.habits.fragment_above = 30;
        house.phone.say(ROOT, "a long story that travels in parts");
        house.phone.sendTogether({ethernet(ROOT, WIRED, "one"), ethernet(ROOT, WIRED, "two")});
        house.wait(2);
        EXPECT_EQ((Texts{"a long story that travels in parts", "one", "two"}), house.root.heard());
        EXPECT_EQ(Texts{}, house.root.refused);
        EXPECT_EQ(0u, house.root.counted.unreadable + house.phone.counted.unreadable);
    }
}

TEST(RootAp, ChangesItsKeysUnderWorkingLinks)
{
    NextDoor house({.ssid = "next door", .passphrase = SECRET, .guard = Network::Guard::Offered});
    ASSERT_TRUE(house.join(house.phone) && house.join(house.laptop));
    house.wait(2);
    const Key before = house.phone.pairwise;
    house.root.changeGroupKey();
    house.wait(5);
    EXPECT_EQ(2, house.phone.group[2].id);
    house.talk();
    house.root.logInAnew(house.phone.address());
    house.wait(5);
    EXPECT_NE(before.bytes, house.phone.pairwise.bytes);
    house.talk();

    const Key own = std::exchange(house.phone.pairwise, {}); // somebody in its name
    house.phone.say(ROOT, "in clear");
    house.phone.pairwise = own;
    house.wait(2);
    EXPECT_EQ(Texts{}, house.root.heard());

    // Who doesn't answer any more is sent away.
    static_cast<Passphrase &>(*house.laptop.supplicant).manners.silent_from = 5;
    house.root.changeGroupKey();
    house.wait(5000);
    EXPECT_EQ(16, house.laptop.farewell);
    EXPECT_TRUE(house.phone.joined());
}

TEST(RootAp, RefusesForgetsMovesAndFallsSilent)
{
    NextDoor house({.ssid = "next door", .passphrase = SECRET, .guard = Network::Guard::Offered});
    house.root.manners.refuses_association = 17;
    EXPECT_FALSE(house.join(house.phone));
    EXPECT_EQ(17, house.phone.status);
    house.root.manners.refuses_association = 0;
    house.phone.habits.follows = house.laptop.habits.follows = true;
    ASSERT_TRUE(house.join(house.phone) && house.join(house.laptop));

    house.root.move(44);
    house.wait(600);
    EXPECT_EQ(44, house.phone.channel());
    house.talk();

    house.phone.vanish(); // and returns while the access point still holds its keys
    EXPECT_FALSE(house.join(house.phone));
    EXPECT_EQ(30, house.phone.status);
    house.wait(1100);
    EXPECT_TRUE(house.join(house.phone));

    house.root.silent = true;
    EXPECT_FALSE(house.phone.say(ROOT, "hello?"));
    house.wait(2);
    house.root.silent = false;
    house.root.forget();
    house.phone.say(ROOT, "hello?");
    house.wait(1100);
    EXPECT_EQ(1u, house.root.counted.strangers);
    EXPECT_FALSE(house.phone.joined());

    ASSERT_TRUE(house.join(house.phone));
    house.root.farewell(EVERYONE, DISASSOCIATION, 8);
    house.wait(2);
    EXPECT_EQ(8, house.phone.farewell);
}

TEST(RootAp, HostsBehindItAnswerAsRealOnesDo)
{
    NextDoor house({.ssid = "next door", .passphrase = SECRET});
    air::Wire wire(house.root);
    const Wire::Host &server = wire.add("server"), &printer = wire.add("printer");
    ASSERT_TRUE(house.join(house.phone));
    const Party phone{.address = house.phone.address(),
                      .ip = {192, 168, 7, 50},
                      .ip6 = {0xFE, 0x80, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 50}};
    const auto answer = [&](const Bytes &question) {
        house.phone.received();
        house.phone.send(question);
        house.wait(2);
        const auto answers = house.phone.received();
        return answers.size() == 1 ? answers[0] : Bytes{};
    };
    EXPECT_EQ(arp(2, printer, phone), answer(arp(1, phone, printer)));
    EXPECT_EQ(advertisement(printer, phone), answer(solicitation(phone, printer.ip6)));
    const Bytes data = {0, 1, 0, 2, 'h', 'i', '!'};
    EXPECT_EQ(echo(printer, phone, true, data), answer(echo(phone, printer, false, data)));
    EXPECT_EQ(echo6(printer, phone, true, data), answer(echo6(phone, printer, false, data)));

    const Bytes offer = answer(dhcp(phone, 1, 77)), lease = answer(dhcp(phone, 3, 77, 0x8000));
    EXPECT_EQ(2, dhcpType(offer));
    EXPECT_EQ(5, dhcpType(lease));
    EXPECT_EQ(phone.address[5], offer[5]);
    EXPECT_EQ(0xFF, lease[5]) << "it asked for a broadcast";

    const Tags unique = {{0x0103, {7, 7, 7}}};
    const Bytes found = answer(pppoe(phone, EVERYONE, 0x09, 0, unique));
    EXPECT_EQ(unique[0], tagsOf(found).at(1));
    answer(pppoe(phone, server.address, 0x19, 0, unique));
    EXPECT_EQ(phone.address, wire.sessions.at(1));
    const Bytes ping = {0x11, 0, 0, 1, 0, 6, 0xC0, 0x21, 9, 1, 0, 4};
    EXPECT_EQ(10, answer(ethernet(server.address, phone.address, PPPOE_SESSION, ping)).at(22));

    Bytes broken = echo6(phone, printer, false, data);
    broken.back() ^= 1;
    EXPECT_EQ(Bytes{}, answer(broken));
    EXPECT_EQ(1u, wire.refused.size());
}

// Its host sends by hand what a client has to say.
TEST(RootAp, TheCardMayBeItsClientToo)
{
    ScriptedAp card;
    card.chip.state.bsses[0].bssid = ROOT;
    RootAp root(card.air, ROOT, ScriptedAp::CHANNEL, {.ssid = "next door"}),
        other(card.air, {2, 0, 0, 0, 0, 8}, 36, {});
    card.manage(AUTHENTICATION, ROOT, {0, 0, 1, 0, 0, 0});
    card.run(2);
    card.manage(ASSOCIATION_REQUEST, ROOT, {0x21, 4, 5, 0, 0, 0, 1, 2, 0x8C, 0x12});
    card.run(2);
    ASSERT_TRUE(root.client(ScriptedAp::OWN));
    const Bytes &response = card.heard.back().bytes;
    EXPECT_EQ((Bytes{0x21, 4, 0, 0, 1, 0xC0, 1, 8, 0x8C}), Bytes(response.begin() + 24, response.begin() + 33));

    card.know(ROOT);
    card.chip.state.stations[ScriptedAp::ENTRY].own_mac = 0;
    card.chip.firmware->asked.stations[ScriptedAp::ENTRY].connection_type = 0x10002;
    card.heard.clear();
    card.say(ROOT, "up");
    root.say(ScriptedAp::OWN, "down");
    root.say(EVERYONE, "all");
    other.say(EVERYONE, "strangers");
    card.run(3);
    EXPECT_EQ(Texts{"up"}, root.heard());
    Texts said;
    for (const Frame &frame : card.heard)
        if (getNet16(frame.bytes, 12) == PLAIN_TEXT)
            said.push_back(text(frame.bytes));
    EXPECT_EQ((Texts{"down", "all"}), said);
}
