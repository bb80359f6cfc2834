// The access point ends for a test, and is back behind it.
#include "tests/test_mode/factory.h"

TEST(FactoryTest, SendsItsFramesAndGivesTheAccessPointBack)
{
    Factory house;
    Station &phone = house.station("phone");
    ASSERT_TRUE(phone.join("ci"));

    ASSERT_EQ(0, QL_ATEStart(house.pAd));
    EXPECT_TRUE(ate_running(house.pAd));
    house.band().Channel = 6;
    ASSERT_EQ(0, QL_ATESetChannel(house.pAd, 0, 0, 0));
    house.band().TxCount = 100;
    ASSERT_EQ(0, QL_ATEStartTx(house.pAd, 0));
    house.wait(500);
    EXPECT_EQ(100u, house.band().TxedCount);
    EXPECT_EQ(100u, house.band().TxDoneCount);
    ASSERT_EQ(0, QL_ATEStopTx(house.pAd, 0));

    ASSERT_EQ(0, QL_ATEStop(house.pAd));
    EXPECT_FALSE(ate_running(house.pAd));
    EXPECT_TRUE(phone.join("ci"));
    ASSERT_TRUE(phone.say(house.stack("vn0").address(), "back"));
    house.wait(50);
    EXPECT_EQ((Texts{"back"}), house.stack("vn0").heard());
    for (const std::string &refusal : house.qchip.firmware->refusals)
        ADD_FAILURE() << refusal;
}
