// Tests what an attacker without the passphrase can do: associate under any address and send unencrypted frames, or
// change frames between two other devices.
#include "tests/embedded/ap/client/root_ap_testbed.h"
#include "tests/fixtures/bytes.h"

#include "platform/air/passphrase.h"

using namespace air;

namespace {

const std::string kHome = "SSID=ci\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\n";
// ROUTER and PRINTER are hosts on the wire
constexpr Address ROUTER{0x00, 0x0C, 1, 2, 3, 4}, PRINTER{0x00, 0x0C, 1, 2, 3, 5};

Bytes dataFrame(u8 flags, const Address &to, const Address &from, const Address &third, const char *body,
                u16 number = 0)
{
    return header(DATA, flags, {to, from, third}, u16(number << 4)) + parseHex(body);
}

Station &joinPhoneWithPassphrase(Testbed &testbed)
{
    Station &phone = testbed.station("phone");
    phone.supplicant = std::make_unique<Passphrase>("open sesame");
    EXPECT_TRUE(phone.join("ci"));
    return phone;
}

// Device that associates under the given address, and sends no answer in the WPA handshake.
struct UnauthorizedStation {
    Station station;

    UnauthorizedStation(Testbed &testbed, const Address &address, bool uses_8021x = false)
        : station(testbed.air, "outsider", address)
    {
        auto nothing = uses_8021x ? std::make_unique<Passphrase>(Bytes(32)) : std::make_unique<Passphrase>("no idea");
        nothing->quirks.silent_from = 1;
        station.supplicant = std::move(nothing);
        station.startJoin("ci");
        testbed.kernel.runUntil([this] { return station.state() == Station::State::Associated; }, 3'000'000);
        EXPECT_EQ(Station::State::Associated, station.state());
        testbed.wait(20);
    }
};

} // namespace

// The unauthorized station uses the router's address. If one of its frames reached a switch, the switch would send the
// router's packets to this station.
TEST(UnauthorizedStation, EapolIsNotForwardedToTheWire)
{
    for (const bool uses_8021x : {false, true}) {
        Testbed testbed(uses_8021x ? "SSID=ci\nAuthMode=WPA2\nEncrypType=AES\n" : kHome);
        ASSERT_EQ(0, testbed.open("vn0"));
        Stack lan = testbed.stack("vn0");
        UnauthorizedStation attacker(testbed, ROUTER, uses_8021x);
        lan.takeReceivedFrames();
        attacker.station.sendRawFrame(dataFrame(TO_DS, lan.address(), ROUTER, PRINTER, "AAAA03000000888E 01010000"));
        testbed.wait(5);
        EXPECT_EQ(0u, lan.takeReceivedFrames().size()) << uses_8021x;
    }
}

TEST(UnauthorizedStation, FramesForAWiredHostAreNotDiverted)
{
    Testbed testbed(kHome);
    ASSERT_EQ(0, testbed.open("vn0"));
    Station &phone = joinPhoneWithPassphrase(testbed);
    phone.sendMessage(ROUTER, "before");
    const UnauthorizedStation attacker(testbed, ROUTER);
    phone.sendMessage(ROUTER, "meanwhile");
    EXPECT_EQ((Texts{"before", "meanwhile"}), testbed.stack("vn0").receivedMessages());
}

TEST(UnauthorizedStation, FragmentsOfOtherStationsAreNotLost)
{
    Testbed testbed(kHome);
    ASSERT_EQ(0, testbed.open("vn0"));
    Stack lan = testbed.stack("vn0");
    Station &phone = joinPhoneWithPassphrase(testbed);
    UnauthorizedStation attacker(testbed, {2, 0, 0, 0, 7, 7});
    phone.behaviour.fragment_above = 200;
    testbed.air.tap = [&](const Frame &frame) {
        if (frame.address(2) == phone.address() && frame.carriesData())
            attacker.station.sendRawFrame(dataFrame(TO_DS | MORE_FRAGMENTS, lan.address(), attacker.station.address(),
                                                    lan.address(), "0102030405060708", 77));
    };
    const std::string text(700, 'x');
    phone.sendMessage(lan.address(), text);
    testbed.wait(10);
    testbed.air.tap = nullptr;
    EXPECT_EQ(Texts{text}, lan.receivedMessages());
}

// The A-MSDU bit in the QoS header is neither encrypted nor protected by the MIC. An attacker between two devices can
// set it. A packet from a distant server would then be split into subframes, and its text could contain a forged frame
// for the local network. The driver recognises such a body by its first bytes AA AA 03: an A-MSDU begins with a
// receiver address.
TEST(RxAmsdu, ForgedAmsduBitInjectsNoFrames)
{
    // Returns a text that contains a forged subframe. If the driver splits the frame into subframes, the first one ends
    // after 24 bytes of the text, and the forged one follows.
    const auto hidden = [](const Address &from) {
        Bytes text = Bytes(4, 'x') + Bytes{0, 18} + Bytes(18, 'y');
        add(text, PRINTER), add(text, from);
        text = text + parseHex("000E AAAA0300000088B5 666F72676564") + Bytes(40);
        return std::string(text.begin(), text.end());
    };
    const auto set_amsdu_bit = [](Testbed &testbed, const Address &from) {
        testbed.air.fate = [&testbed, from](const Frame &sent) {
            if (sent.address(2) != from || !sent.qos() || !sent.carriesData() || sent.bytes[24] & QOS_AMSDU_PRESENT)
                return Fate::Arrives;
            Frame changed = sent;
            changed.bytes[24] |= QOS_AMSDU_PRESENT;
            testbed.air.send(testbed.station("villain"), changed);
            return Fate::IsLost;
        };
    };
    {
        RootApTestbed testbed({.ssid = "next door", .passphrase = "open sesame"});
        ASSERT_TRUE(testbed.join());
        set_amsdu_bit(testbed, RootApTestbed::ROOT);
        testbed.root.send(buildEthernetFrame(testbed.up.address(), RootApTestbed::WIRED, hidden(ROUTER)));
        testbed.wait(10);
        EXPECT_EQ(0u, testbed.up.takeReceivedFrames().size()) << "over a link, under any address";
    }
    Testbed testbed(kHome);
    ASSERT_EQ(0, testbed.open("vn0"));
    Station &phone = joinPhoneWithPassphrase(testbed);
    Stack lan = testbed.stack("vn0");
    lan.takeReceivedFrames();
    set_amsdu_bit(testbed, phone.address());
    phone.sendMessage(lan.address(), hidden(phone.address()));
    testbed.wait(10);
    EXPECT_EQ(0u, lan.takeReceivedFrames().size()) << "from a station, under its own";
}
