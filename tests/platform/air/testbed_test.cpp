#include "tests/fixtures/testbed.h"

#include "platform/air/access_point.h"
#include "platform/chip/data_path.h"

#include <gtest/gtest.h>

TEST(Testbed, CardReceivesOnlyItsOwnChannel)
{
    Testbed testbed;
    ASSERT_EQ(0, testbed.open("vn0"));
    const auto heard_on = [&](u8 channel) {
        const u64 before = testbed.qchip.data->counters.up;
        air::AccessPoint neighbour(testbed.air, channel, air::makeBeacon({2, 0, 0, 0, 0, 9}, "next door", channel));
        testbed.wait(350);
        return testbed.qchip.data->counters.up - before;
    };
    EXPECT_EQ(3u, heard_on(36));
    EXPECT_EQ(0u, heard_on(40));
}

TEST(Testbed, AccessPointAnswersProbesForItsOrAnySsid)
{
    Testbed testbed;
    air::AccessPoint neighbour(testbed.air, 6, air::makeBeacon({2, 0, 0, 0, 0, 9}, "next door", 6), 1000);
    Station &phone = testbed.station("phone");
    for (const char *wanted : {"next door", "", "nobody"})
        phone.join(wanted, 10);
    EXPECT_EQ(2u, neighbour.asked);
    EXPECT_EQ(6, phone.channel());
}

TEST(Testbed, SleepingStationGetsBufferedFramesAfterTheBeacon)
{
    Testbed testbed("SSID=ci\nAPSDCapable=1\n");
    testbed.open("vn0");
    Station &phone = testbed.station("phone"), &watch = testbed.station("watch");
    watch.behaviour.uapsd = 0xF;
    for (Station *station : {&phone, &watch}) {
        ASSERT_TRUE(station->join("ci"));
        station->doze();
        testbed.wait(2);
        testbed.stack("vn0").send(station->address(), "one");
        testbed.stack("vn0").send(station->address(), "two");
        testbed.wait(310);
        EXPECT_EQ((Texts{"one", "two"}), station->receivedMessages()) << station->name();
    }
    testbed.stack("vn0").send(phone.address(), "three");
    testbed.close("vn0"); // closes the interface while a frame for the sleeping station is buffered
}

TEST(Testbed, SleepingStationGetsItsDeauthAfterTheBeacon)
{
    Testbed testbed("SSID=ci\n");
    testbed.open("vn0");
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    phone.doze();
    testbed.wait(2);
    EXPECT_EQ(0, testbed.set("vn0", "DisConnectSta=" + air::name(phone.address())));
    EXPECT_TRUE(phone.joined());
    testbed.wait(300);
    EXPECT_FALSE(phone.joined());
}
