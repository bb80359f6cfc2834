// Frames that any device can send must not flood the kernel log.
#include "tests/fixtures/bytes.h"
#include "tests/fixtures/testbed.h"

#include "platform/air/passphrase.h"

#include <gtest/gtest.h>

// The driver writes a line to the log for a forged deauthentication. On a router with a serial console, the driver
// waits until the line is written. Equal lines are therefore limited to ten per second, unless the user raises the log
// level.
TEST(LogLimit, RepeatedForgedDeauthsDoNotFloodTheLog)
{
    Testbed testbed("SSID=ci\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\nPMFMFPC=1\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    Station &phone = testbed.station("phone"), &attacker = testbed.station("villain");
    phone.supplicant = std::make_unique<air::Passphrase>("open sesame");
    ASSERT_TRUE(phone.join("ci"));
    attacker.tuneTo(phone.channel());
    const auto lines_of_a_second = [&] {
        const std::size_t before = testbed.kernel.log.size();
        for (u32 i = 0; i < 500; i++) {
            air::Bytes deauth =
                air::header(air::DEAUTHENTICATION, 0, {phone.accessPoint(), phone.address(), phone.accessPoint()});
            air::add16(deauth, 3);
            attacker.sendRawFrame(deauth);
            testbed.wait(2);
        }
        return testbed.kernel.log.size() - before;
    };
    EXPECT_GT(60u, lines_of_a_second());
    testbed.set("vn0", "Debug=2");
    EXPECT_LE(500u, lines_of_a_second()) << "somebody wants to see them all";
    EXPECT_TRUE(phone.joined());
}

// IP datagrams without payload can come from any device behind the bridge, also from a station of a guest network.
TEST(LogLimit, EmptyDatagramsDoNotFloodTheLog)
{
    Testbed testbed;
    ASSERT_EQ(0, testbed.open("vn0"));
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    Stack lan = testbed.stack("vn0");
    phone.takeReceivedFrames();
    const std::size_t before = testbed.kernel.log.size();
    const Bytes header = parseHex("45000014 00010000 403B0000 01010101 02020202");
    for (u32 i = 0; i < 100; i++)
        lan.send(air::buildEthernetFrame(phone.address(), lan.address(), 0x0800, header));
    EXPECT_EQ(100u, phone.takeReceivedFrames().size());
    EXPECT_GT(1000u, testbed.kernel.log.size() - before);
}
