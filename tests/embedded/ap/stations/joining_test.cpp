#include "tests/fixtures/house.h"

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
