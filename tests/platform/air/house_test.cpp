#include "tests/fixtures/house.h"

#include "platform/air/access_point.h"
#include "platform/chip/data_path.h"

#include <gtest/gtest.h>

TEST(House, TheCardHearsItsChannelAlone)
{
    House house;
    ASSERT_EQ(0, house.open("vn0"));
    const auto heard_on = [&](u8 channel) {
        const u64 before = house.qchip.data->counters.up;
        air::AccessPoint neighbour(house.air, channel, air::beaconOf({2, 0, 0, 0, 0, 9}, "next door", channel));
        house.wait(350);
        return house.qchip.data->counters.up - before;
    };
    EXPECT_EQ(3u, heard_on(36));
    EXPECT_EQ(0u, heard_on(40));
}

TEST(House, AStationFindsANeighbourByNameOrByNone)
{
    House house;
    air::AccessPoint neighbour(house.air, 6, air::beaconOf({2, 0, 0, 0, 0, 9}, "next door", 6), 1000);
    Station &phone = house.station("phone");
    for (const char *wanted : {"next door", "", "nobody"})
        phone.join(wanted, 10);
    EXPECT_EQ(2u, neighbour.asked);
    EXPECT_EQ(6, phone.channel());
}

TEST(House, WhoeverDozesIsCalledByTheBeaconAndHoldsNobodyUp)
{
    House house("SSID=ci\nAPSDCapable=1\n");
    house.open("vn0");
    Station &phone = house.station("phone"), &watch = house.station("watch");
    watch.habits.uapsd = 0xF;
    for (Station *station : {&phone, &watch}) {
        ASSERT_TRUE(station->join("ci"));
        station->doze();
        house.wait(2);
        house.stack("vn0").send(station->address(), "one");
        house.stack("vn0").send(station->address(), "two");
        house.wait(310);
        EXPECT_EQ((Texts{"one", "two"}), station->heard()) << station->name();
    }
    house.stack("vn0").send(phone.address(), "three");
    house.close("vn0"); // with a frame that waits
}

TEST(House, WhoeverIsSentAwayAsleepLearnsOfItWithTheNextBeacon)
{
    House house("SSID=ci\n");
    house.open("vn0");
    Station &phone = house.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    phone.doze();
    house.wait(2);
    EXPECT_EQ(0, house.set("vn0", "DisConnectSta=" + air::name(phone.address())));
    EXPECT_TRUE(phone.joined());
    house.wait(300);
    EXPECT_FALSE(phone.joined());
}
