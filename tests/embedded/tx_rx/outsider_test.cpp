// What somebody may do who knows a network's name and no more, or stands between two others.
#include "tests/embedded/ap/client/next_door.h"
#include "tests/fixtures/bytes.h"

#include "platform/air/passphrase.h"

using namespace air;

namespace {

const std::string kHome = "SSID=ci\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\n";
constexpr Address ROUTER{0x00, 0x0C, 1, 2, 3, 4}, PRINTER{0x00, 0x0C, 1, 2, 3, 5}; // on the wire

Bytes dataFrame(u8 flags, const Address &to, const Address &from, const Address &third, const char *body,
                u16 number = 0)
{
    return header(DATA, flags, {to, from, third}, u16(number << 4)) + hex(body);
}

Station &joinWithPassphrase(House &house)
{
    Station &phone = house.station("phone");
    phone.supplicant = std::make_unique<Passphrase>("open sesame");
    EXPECT_TRUE(phone.join("ci"));
    return phone;
}

// Associated under any address, and silent in the handshake.
struct UnauthorizedStation {
    Station station;

    UnauthorizedStation(House &house, const Address &address, bool logs_in = false)
        : station(house.air, "outsider", address)
    {
        auto nothing = logs_in ? std::make_unique<Passphrase>(Bytes(32)) : std::make_unique<Passphrase>("no idea");
        nothing->manners.silent_from = 1;
        station.supplicant = std::move(nothing);
        station.seek("ci");
        house.kernel.runUntil([this] { return station.state() == Station::State::Associated; }, 3'000'000);
        EXPECT_EQ(Station::State::Associated, station.state());
        house.wait(20);
    }
};

} // namespace

// Under the router's address: a switch that hears it would send there what is meant for the router.
TEST(UnauthorizedStation, EapolIsNotForwardedToTheWire)
{
    for (const bool logs_in : {false, true}) {
        House house(logs_in ? "SSID=ci\nAuthMode=WPA2\nEncrypType=AES\n" : kHome);
        ASSERT_EQ(0, house.open("vn0"));
        Stack lan = house.stack("vn0");
        UnauthorizedStation villain(house, ROUTER, logs_in);
        lan.received();
        villain.station.raw(dataFrame(TO_DS, lan.address(), ROUTER, PRINTER, "AAAA03000000888E 01010000"));
        house.wait(5);
        EXPECT_EQ(0u, lan.received().size()) << logs_in;
    }
}

TEST(UnauthorizedStation, FramesForAWiredHostAreNotDiverted)
{
    House house(kHome);
    ASSERT_EQ(0, house.open("vn0"));
    Station &phone = joinWithPassphrase(house);
    phone.say(ROUTER, "before");
    const UnauthorizedStation villain(house, ROUTER);
    phone.say(ROUTER, "meanwhile");
    EXPECT_EQ((Texts{"before", "meanwhile"}), house.stack("vn0").heard());
}

TEST(UnauthorizedStation, FragmentsOfOtherStationsAreNotLost)
{
    House house(kHome);
    ASSERT_EQ(0, house.open("vn0"));
    Stack lan = house.stack("vn0");
    Station &phone = joinWithPassphrase(house);
    UnauthorizedStation villain(house, {2, 0, 0, 0, 7, 7});
    phone.habits.fragment_above = 200;
    house.air.tap = [&](const Frame &heard) {
        if (heard.address(2) == phone.address() && heard.carriesData())
            villain.station.raw(dataFrame(TO_DS | MORE_FRAGMENTS, lan.address(), villain.station.address(),
                                          lan.address(), "0102030405060708", 77));
    };
    const std::string text(700, 'x');
    phone.say(lan.address(), text);
    house.wait(10);
    house.air.tap = nullptr;
    EXPECT_EQ(Texts{text}, lan.heard());
}

// One bit of the header, that no cipher guards, says that a body holds several frames. Who stands between two others
// sets it, and what a server far away has put into a packet would become a frame of its own in the house. Such a body
// begins with AA AA 03, where the first receiver would stand.
TEST(RxAmsdu, ForgedAmsduBitInjectsNoFrames)
{
    const auto hidden = [](const Address &from) { // a text of 4 + 2 + 18 bytes, then a frame
        Bytes text = Bytes(4, 'x') + Bytes{0, 18} + Bytes(18, 'y');
        add(text, PRINTER), add(text, from);
        text = text + hex("000E AAAA0300000088B5 666F72676564") + Bytes(40);
        return std::string(text.begin(), text.end());
    };
    const auto stand_between = [](House &house, const Address &from) {
        house.air.fate = [&house, from](const Frame &sent) {
            if (sent.address(2) != from || !sent.qos() || !sent.carriesData() || sent.bytes[24] & TOGETHER)
                return Fate::Arrives;
            Frame changed = sent;
            changed.bytes[24] |= TOGETHER;
            house.air.send(house.station("villain"), changed);
            return Fate::IsLost;
        };
    };
    {
        RootApTestbed house({.ssid = "next door", .passphrase = "open sesame"});
        ASSERT_TRUE(house.join());
        stand_between(house, RootApTestbed::ROOT);
        house.root.send(ethernet(house.up.address(), RootApTestbed::WIRED, hidden(ROUTER)));
        house.wait(10);
        EXPECT_EQ(0u, house.up.received().size()) << "over a link, under any address";
    }
    House house(kHome);
    ASSERT_EQ(0, house.open("vn0"));
    Station &phone = joinWithPassphrase(house);
    Stack lan = house.stack("vn0");
    lan.received();
    stand_between(house, phone.address());
    phone.say(lan.address(), hidden(phone.address()));
    house.wait(10);
    EXPECT_EQ(0u, lan.received().size()) << "from a station, under its own";
}
