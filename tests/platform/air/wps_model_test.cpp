// Tests of the WPS model. Both peers of a WPS exchange belong to the model. They exchange their messages directly, or
// by way of the air and a root access point.
#include "platform/air/wps_peer.h"

#include "platform/air/root_ap.h"
#include "platform/kernel/world.h"
#include "tests/fixtures/bytes.h"

#include <gtest/gtest.h>

namespace {

using air::WpsPeer;
using Role = WpsPeer::Role;
using Place = WpsPeer::Place;

const air::Credential HOME{.ssid = "next door", .key = "open sesame"}, OTHER{.ssid = "new", .key = "a key of its own"};

// Runs a WPS exchange until a peer has no answer. twice: after the first messages, each message is delivered twice, as
// if the answer had been lost.
void runWpsExchange(WpsPeer &station, WpsPeer &access_point, bool twice = false)
{
    station.own = {2, 0x57, 0, 0, 0, 1};
    Bytes packet = station.startExchange();
    for (u32 i = 0; i < 200 && !packet.empty(); i++) {
        WpsPeer &hears = i % 2 ? station : access_point;
        Bytes answer = hears.answer(packet);
        if (twice && i > 5 && !answer.empty()) // the answer was lost, so the same message arrives again
            answer = hears.answer(packet);
        packet = answer;
    }
}

} // namespace

TEST(WpsModel, ExchangeSucceedsUnlessPinIsWrongOrPeerMisbehaves)
{
    const struct {
        const char *what, *pin, *its_pin;
        u8 wrong_in, silent_from;
        u32 parts;
        bool twice;
        u16 error;
    } cases[] = {
        {"a button", "", "", 0, 99, 0, false, 0},
        {"a PIN", "12345670", "12345670", 0, 99, 0, false, 0},
        {"four digits, in parts", "1234", "1234", 0, 99, 128, false, 0},
        {"each answer lost once", "12345670", "12345670", 0, 99, 0, true, 0},
        {"its first half is wrong", "12345670", "99995670", 0, 99, 0, false, 18},
        {"its second half is wrong", "12345670", "12349999", 0, 99, 0, false, 18},
        {"message 3 is forged", "1234", "1234", 3, 99, 0, false, 2},
        {"message 7 is forged", "1234", "1234", 7, 99, 0, false, 2},
        {"silent from message 5 on", "1234", "1234", 0, 5, 0, false, 0},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        WpsPeer phone(Role::Enrollee, Place::Station, c.pin);
        WpsPeer root(Role::Registrar, Place::AccessPoint, c.its_pin, HOME);
        phone.quirks = {.silent_from = c.silent_from, .wrong_in = c.wrong_in, .fragment_above = c.parts};
        root.quirks.fragment_above = c.parts;
        runWpsExchange(phone, root, c.twice);
        const bool good = !c.error && c.silent_from == 99;
        EXPECT_EQ(good, phone.finished && root.finished);
        EXPECT_EQ(c.error, std::max(phone.error, root.error));
        ASSERT_EQ(good, phone.learned.has_value());
        if (good) {
            EXPECT_EQ(HOME.key, phone.learned->key);
            EXPECT_EQ((std::vector<u8>{2, 4, 6, 8}), phone.receivedMessages);
        }
    }
}

TEST(WpsModel, RegistrarReadsAndConfiguresAnAccessPoint)
{
    for (const bool uses_wps : {false, true}) {
        WpsPeer laptop(Role::Registrar, Place::Station, "12345670", uses_wps ? OTHER : air::Credential{});
        WpsPeer access_point(Role::Enrollee, Place::AccessPoint, "12345670", HOME);
        runWpsExchange(laptop, access_point);
        ASSERT_TRUE(laptop.learned);
        EXPECT_EQ(HOME.key, laptop.learned->key);
        EXPECT_EQ(uses_wps, laptop.finished && access_point.finished);
        EXPECT_EQ(uses_wps ? OTHER.ssid : "", access_point.learned.value_or(air::Credential{}).ssid);
    }
}

TEST(WpsModel, ElementsAndMessagesMatchKnownBytes)
{
    air::Medium air;
    air::Station phone(air, "phone", {2, 0x57, 0, 0, 0, 1});
    air::WpsSupplicant button, registrar("12345670", OTHER);
    EXPECT_EQ(parseHex("DD 0E 00 50 F2 04 10 4A 00 01 10 10 3A 00 01 01"), button.buildAssociationElements(phone));
    EXPECT_EQ(parseHex("DD 14 00 50 F2 04 10 4A 00 01 10 10 3A 00 01 01 10 12 00 02 00 04"),
              button.buildProbeElements(phone));
    EXPECT_EQ(parseHex("DD 28 00 50 F2 04 10 4A 00 01 10 10 41 00 01 01 10 12 00 02 00 04"
                       "10 47 00 10 5E 70 00 00 00 00 00 00 00 00 00 00 00 00 00 00"),
              buildWpsBeaconElement(button.partner));
    const Bytes asks = parseHex("01 00 00 05 01 07 00 05 01");
    EXPECT_EQ(parseHex("01 01 00 00"), button.partner.startExchange());
    EXPECT_EQ(parseHex("01 00 00 22 02 07 00 22 01 57 46 41 2D"), [&] {
        Bytes identity = button.partner.answer(asks);
        EXPECT_EQ(38u, identity.size());
        identity.resize(13);
        return identity;
    }());
    EXPECT_EQ(39u, registrar.partner.answer(asks).size());
    const Bytes m1 = button.partner.answer(parseHex("01 00 00 0E 01 08 00 0E FE 00 37 2A 00 00 00 01 01 00"));
    EXPECT_EQ(parseHex("FE 00 37 2A 00 00 00 01 04 00 10 4A 00 01 10 10 22 00 01 04"),
              Bytes(m1.begin() + 8, m1.begin() + 28));
}

TEST(WpsModel, StationJoinsTheRootApByPushButton)
{
    air::Medium air;
    kern::Kernel kernel;
    WpsPeer partner(Role::Registrar, Place::AccessPoint, "", HOME);
    air::RootAp root(
        air, {2, 0, 0, 0, 0, 9}, 36,
        {.ssid = "next door", .passphrase = "open sesame", .more_elements = buildWpsBeaconElement(partner)});
    root.answer = [&](auto eapol) { return partner.answer(eapol); };
    air::Station phone(air, "phone", {2, 0x57, 0, 0, 0, 1});
    EXPECT_TRUE(joinByWps(phone, "next door"));
    EXPECT_TRUE(root.client(phone.address()));
    phone.sendMessage(root.address(), "hello");
    kernel.run(2000);
    EXPECT_EQ(std::vector<std::string>{"hello"}, root.receivedMessages());
    EXPECT_FALSE(joinByWps(phone, "next door", "12345670")) << "it waits for a button";
}
