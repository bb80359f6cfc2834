// Who gets in, who stays, and who may speak for others.
#include "ql_wifi/embedded/security/dot1x.h"
#include "tests/fixtures/bytes.h"
#include "tests/fixtures/house.h"

#include "platform/air/passphrase.h"

#include <gtest/gtest.h>

namespace {

using air::Address;
using air::Passphrase;

// With one station, that its daemon has logged in.
struct Enterprise : House {
    Station &phone = station("phone");
    Stack lan = stack("vn0");

    explicit Enterprise(const std::string &more = "") : House("SSID=ci\nAuthMode=WPA2\nEncrypType=AES\n" + more)
    {
        EXPECT_EQ(0, open("vn0"));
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
        request(Dot1xIoctlAddWPAKey,
                Bytes(4) + Bytes(a.begin(), a.end()) + Bytes(6) + Bytes{32, 0, 0, 0} + Bytes(32, 0x5A));
        say("01000004 03070004");
        wait(500);
    }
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
    void request(void (*serve)(VSMP_ADAPTER *, IOCTL_REQ_DATA *), const Bytes &payload)
    {
        u8 *user = kernel.userMap(payload.size(), payload.size(), payload.size());
        std::copy(payload.begin(), payload.end(), user);
        IOCTL_REQ_DATA data{.pointer = user, .length = u16(payload.size())};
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
    u8 number = 0;
    const auto arrives = [&](const char *eapol) {
        house.lan.received();
        Bytes frame = hex("08010000"); // data, to the access point
        for (const Address &address : {house.lan.address(), house.phone.address(), house.lan.address()})
            air::add(frame, address);
        villain.raw(frame + Bytes{0x10, ++number} + hex("AAAA03000000888E") + hex(eapol));
        house.wait(3);
        return house.lan.received().size();
    };
    EXPECT_EQ(0u, arrives("01020000 00000000"));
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
    villain.supplicant = std::make_unique<Passphrase>("no idea");
    villain.seek("ci");
    house.wait(1000);
    for (const Bytes &frame : house.stack("vn0").received())
        EXPECT_FALSE(std::equal(printer.begin(), printer.end(), &frame[6]));
}
