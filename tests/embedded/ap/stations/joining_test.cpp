#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "tests/fixtures/house.h"

#include "platform/air/passphrase.h"

#include <gtest/gtest.h>

TEST(Joining, AStationJoinsTalksAndLeaves)
{
    House house;
    house.open("vn0");
    Station &phone = house.station("phone");
    phone.join("ci");
    ASSERT_TRUE(phone.joined());

    Stack stack = house.stack("vn0");
    stack.send(phone.address(), "hello");
    phone.say(stack.address(), "good morning");
    house.wait(10);
    EXPECT_EQ(Texts{"hello"}, phone.heard());
    EXPECT_EQ(Texts{"good morning"}, stack.heard());

    phone.leave();
    house.wait(10);
    EXPECT_EQ(0, house.pAd->MacTab.Size);
}

TEST(Joining, WhoMissedHisFarewellIsToldAgain)
{
    House house("SSID=ci\nWPAPSK=open sesame\nAuthMode=WPA2PSK\nEncrypType=AES\n");
    house.open("vn0");
    Station &phone = house.station("phone");
    phone.supplicant = std::make_unique<air::Passphrase>("open sesame");
    ASSERT_TRUE(phone.join("ci"));
    house.air.fate = [](const air::Frame &) { return air::Fate::IsLost; };
    MacTableReset(house.pAd);
    house.wait(100);
    house.air.fate = nullptr;
    ASSERT_EQ(Station::State::Associated, phone.state());
    phone.say(house.stack("vn0").address(), "under a key that nobody has any more");
    house.wait(50);
    EXPECT_EQ(Station::State::Away, phone.state());
    EXPECT_EQ(Texts{}, house.stack("vn0").heard());
}
