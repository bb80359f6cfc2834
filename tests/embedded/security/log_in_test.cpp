// Who gets in, who stays, and who may speak for others.
#include "ql_wifi/embedded/security/dot1x.h"
#include "ql_wifi/mcu/fw_ids.h"
#include "tests/fixtures/bytes.h"
#include "tests/fixtures/house.h"

#include "platform/air/passphrase.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

namespace {

using air::Address;
using air::Passphrase;

// With one station, that its daemon has logged in.
struct Enterprise : House {
    // Both members need the House base, which is built before them. The constructor body then
    // opens vn0.
    Station &phone = station("phone");
    Stack lan = stack("vn0");

    explicit Enterprise(const std::string &more = "") : House("SSID=ci\nAuthMode=WPA2\nEncrypType=AES\n" + more)
    {
        EXPECT_EQ(0, open("vn0"));
        // These must be the same 32 bytes that let_in() hands to the driver, or the two sides
        // would hold different keys.
        phone.supplicant = std::make_unique<Passphrase>(Bytes(32, 0x5A));
        phone.seek("ci");
        wait(500);
        ask();
        let_in();
        EXPECT_TRUE(phone.joined());
    }
    void ask() { say("01000005 0107000501"); } // who it is
    void let_in()
    {
        const Address &a = phone.address();
        // The payload is 4 zero bytes, the station's address (6), 6 zero bytes, the key length 32
        // with its low byte first (4) and the key (32), 52 bytes in all.
        request(Dot1xIoctlAddWPAKey,
                Bytes(4) + Bytes(a.begin(), a.end()) + Bytes(6) + Bytes{32, 0, 0, 0} + Bytes(32, 0x5A));
        say("01000004 03070004");
        wait(500);
    }
    // Older texts are dropped first, so the result holds just what this call brought. There is no
    // wait after the send, so a text counts only if it has arrived when send() returns.
    Texts hears(const Address &to)
    {
        phone.heard();
        lan.send(to, "hello");
        return phone.heard();
    }

  private:
    void say(const char *eapol)
    {
        request(Dot1xIoctlRadiusData, air::ethernet(phone.address(), lan.address(), air::EAPOL, hex(eapol)));
        wait(20);
    }
    // Calls an ioctl handler directly, with the payload in mapped user memory as a daemon would
    // pass it. The mapping ends when the handler returns. The length field has 16 bits, so a
    // payload must stay below 65536 bytes.
    void request(void (*serve)(VSMP_ADAPTER *, IOCTL_REQ_DATA *), const Bytes &payload)
    {
        u8 *user = kernel.userMap(payload.size(), payload.size(), payload.size());
        std::copy(payload.begin(), payload.end(), user);
        IOCTL_REQ_DATA data{.pointer = user, .length = u16(payload.size())};
        // No ioctl dispatch runs here, so the interface index is set by hand; 0 goes with vn0.
        pAd->OS_Handle->ioctl_if = 0;
        serve(pAd, &data);
        kernel.userUnmap(user);
    }
};

} // namespace

TEST(LogIn, NobodyElseAnswersTheDaemonForASecuredStation)
{
    Enterprise house;
    Station &villain = house.station("villain");
    villain.follow(house.phone.channel());
    // Each frame gets a new number (1, 2, 3), so that none is dropped merely as a repeat of the
    // one before.
    u8 number = 0;
    const auto arrives = [&](const char *eapol) {
        house.lan.received();
        Bytes frame = hex("08010000"); // data, to the access point
        // In a frame to the access point these are receiver, sender and destination. The villain
        // thus puts the phone's address in the sender's place.
        for (const Address &address : {house.lan.address(), house.phone.address(), house.lan.address()})
            air::add(frame, address);
        villain.raw(frame + Bytes{0x10, ++number} + hex("AAAA03000000888E") + hex(eapol));
        house.wait(3);
        return house.lan.received().size();
    };
    EXPECT_EQ(0u, arrives("01020000 00000000"));
    // From here on an answer from the phone is due, which is when a forged one would matter most.
    house.ask();
    EXPECT_EQ(0u, arrives("01020000 00000000"));
    EXPECT_EQ(0u, arrives("01000006 020700060178"));
}

// Else anybody could take the address of the printer next door.
TEST(LogIn, TheBridgeLearnsAnAddressOnceItsStationHasTheKey)
{
    House house("SSID=ci\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\n");
    ASSERT_EQ(0, house.open("vn0"));
    const Address printer{0x00, 0x0C, 1, 2, 3, 4};
    Station villain{house.air, "villain", printer};
    // The wrong passphrase lets the station associate but not complete the key handshake.
    villain.supplicant = std::make_unique<Passphrase>("no idea");
    villain.seek("ci");
    house.wait(1000);
    // Bytes 6 to 11 of an Ethernet frame are its source address. No frame that reached the stack
    // may carry the printer's there.
    for (const Bytes &frame : house.stack("vn0").received())
        EXPECT_FALSE(std::equal(printer.begin(), printer.end(), &frame[6]));
}

// Servers ask for one every hour or so.
TEST(LogIn, AnotherOneKeepsAWorkingLink)
{
    Enterprise house;
    EXPECT_EQ(Texts{"hello"}, house.hears(house.phone.address()));
    // The second login runs over the working link and brings the same key again.
    house.ask();
    house.let_in();
    house.wait(4000);
    EXPECT_EQ(0, house.phone.farewell);
    EXPECT_TRUE(house.phone.joined());
    EXPECT_EQ(Texts{"hello"}, house.hears(house.phone.address()));
}

// The server may be away for long.
TEST(LogIn, WhoWasAskedForAnotherOneGetsTheNextGroupKey)
{
    Enterprise house("RekeyMethod=TIME\nRekeyInterval=10\n");
    // There is no let_in() after this, so the new login stays pending while the group key is
    // renewed.
    house.ask();
    EXPECT_EQ(Texts{"hello"}, house.hears(air::EVERYONE));
    // 14 s is past the RekeyInterval of 10 s, so the broadcast below needs the renewed key.
    house.wait(14'000);
    EXPECT_EQ(Texts{"hello"}, house.hears(house.phone.address()));
    EXPECT_EQ(Texts{"hello"}, house.hears(air::EVERYONE));
}

TEST(LogIn, AGuestWithoutTkipCanNotCallForCounterMeasures)
{
    House house("SSID1=ci\nSSID2=guests\nBssidNum=2\nWPAPSK1=open sesame\nWPAPSK2=for guests\n"
                "AuthMode=WPA2PSK;WPA2PSK\nEncrypType=AES;AES\n");
    Station &phone = house.station("phone"), &guest = house.station("guest");
    phone.supplicant = std::make_unique<Passphrase>("open sesame");
    guest.supplicant = std::make_unique<Passphrase>("for guests");
    // The single | runs both calls even if the first one fails, and the result is 0 only if both
    // return 0.
    ASSERT_EQ(0, house.open("vn0") | house.open("vn1"));
    ASSERT_TRUE(phone.join("ci") && guest.join("guests"));
    // Two Michael failures within 60 s are what starts TKIP countermeasures. These two come about
    // 20 ms apart, but from a network that uses AES only.
    for (u32 i = 0; i < 2; i++) {
        static_cast<Passphrase &>(*guest.supplicant).reportMicFailure(guest);
        house.wait(20);
    }
    EXPECT_TRUE(phone.joined());
    EXPECT_EQ(0, phone.farewell);
}

// The station returns during its farewell.
TEST(LogIn, AFarewellThatTheFirmwareRefusedLocksNobodyOut)
{
    // With shuffle on, each seed gives another order of events, so the return meets the farewell
    // in different ways.
    for (const u64 seed : {4, 14, 24}) {
        House house("SSID=ci\nWPAPSK=open sesame\nAuthMode=WPA2PSK\nEncrypType=AES\nPMFMFPC=1\nChannel=36\n"
                    "CountryRegionABand=7\n",
                    {.seed = seed, .shuffle = true});
        ASSERT_EQ(0, house.open("vn0"));
        Station &phone = house.station("phone");
        phone.supplicant = std::make_unique<Passphrase>("open sesame");
        phone.seek("ci");
        house.kernel.runUntil([&] { return phone.state() == Station::State::Associating; }, 1'000'000);
        house.kernel.run(39);
        // The refusal is armed before the phone leaves, so it hits the first key table command
        // that follows.
        house.qchip.firmware->treat(EXT_CMD_ID_WTBL_UPDATE, {.times = 1, .status = 1});
        phone.leave();
        phone.seek("ci");
        house.wait(10'000);
        // The refusal above was provoked on purpose, so its record is cleared.
        house.qchip.firmware->refusals.clear();
        // The phone may still be out after 10 s, but then a new attempt must succeed.
        EXPECT_TRUE(phone.joined() || phone.join("ci"));
        house.stack("vn0").send(phone.address(), "hello");
        EXPECT_EQ(Texts{"hello"}, phone.heard()) << "seed " << seed;
    }
}

// The firmware is silent just when somebody else leaves.
TEST(LogIn, NothingLeavesInClearUntilTheChipHasTheKey)
{
    constexpr u8 any_data = 0x08;
    constexpr const char *kWpa = "SSID=ci\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\n";
    const struct {
        std::string profile;
        bool wpa;
        u8 with; // the kind of frame for the newcomer with which another guest leaves
    } cases[] = {{kWpa, true, any_data},
                 {"SSID=ci\nAuthMode=OPEN\nEncrypType=WEP\nDefaultKeyID=1\nKey1Type=1\nKey1Str=abcde\n", false,
                  air::AUTHENTICATION}};
    for (const auto &c : cases) {
        House house(c.profile);
        ASSERT_EQ(0, house.open("vn0"));
        Station &phone = house.station("phone"), &laptop = house.station("laptop");
        for (Station *guest : {&phone, &laptop}) {
            if (c.wpa)
                guest->supplicant = std::make_unique<Passphrase>("open sesame");
            else
                guest->habits.wep_key = {'a', 'b', 'c', 'd', 'e'};
        }
        ASSERT_TRUE(phone.join("ci"));
        bool has_left = false;
        u32 in_clear = 0;
        house.air.tap = [&](const air::Frame &frame) {
            if (frame.address(1) != laptop.address())
                return;
            // Handshake frames may go in clear, since they come before the key. The protocol type
            // follows six bytes of LLC/SNAP header, and it is read only from frames without a key,
            // where the body is plain.
            in_clear += frame.carriesData() && !frame.key && air::getNet16(frame.body(), 6) != air::EAPOL;
            // The exchange runs only for a frame of the wanted kind, so the phone quits once, at
            // the first such frame.
            if (frame.kind() == c.with && !std::exchange(has_left, true)) {
                // Muting comes before quit(), so that the silence is in place when the phone's
                // leaving causes commands.
                house.qchip.firmware->muteNth(1);
                phone.quit();
            }
        };
        laptop.seek("ci");
        // One frame goes out each millisecond for 5 s, so that some fall into the gap between
        // joining and the installed key.
        for (u32 i = 0; i < 5000; i++) {
            house.kernel.send("vn0", air::ethernet(laptop.address(), house.stack("vn0").address(), "secret"));
            house.wait(1);
        }
        // The tap refers to has_left and in_clear, which are destroyed before the house, so it
        // must not outlast them.
        house.air.tap = nullptr;
        house.air.watcher.complaints.clear(); // of the same
        // If the phone never left, the silence never happened and the count of clear frames would
        // say little.
        EXPECT_TRUE(has_left);
        EXPECT_EQ(0u, in_clear) << c.profile;
        EXPECT_TRUE(laptop.joined() || laptop.join("ci")) << c.profile; // it may have been sent away
        laptop.heard();
        house.stack("vn0").send(laptop.address(), "hello");
        EXPECT_EQ(Texts{"hello"}, laptop.heard()) << c.profile;
    }
}

// Phones say that they know protected setup also where there is none.
TEST(LogIn, WhoSpeaksOfProtectedSetupJoinsLikeOthersWhereItIsOff)
{
    // The empty text covers the profile's default, the other one an explicit setting.
    for (const char *setup : {"", "WscV2Support=0\n"}) {
        House house(std::string("SSID=ci\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\n") + setup);
        ASSERT_EQ(0, house.open("vn0"));
        Station &phone = house.station("phone");
        phone.supplicant = std::make_unique<Passphrase>("open sesame");
        phone.habits.more_elements = hex("DD09 0050F204 104A000110");
        EXPECT_TRUE(phone.join("ci")) << setup;
    }
}
