// Whole exchanges of protected setup, with partners on the air that do their own cryptography.
#include "tests/fixtures/house.h"

#include "platform/air/protected_setup.h"
#include "ql_wifi/records/wsc.h"

#include <gtest/gtest.h>

struct SetupExchange : testing::Test, House {
    SetupExchange()
        : House("BssidNum=2\nSSID=ci;guests\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK1=open sesame\nWPAPSK2=other key\n"
                "WscConfMode=7;7\nWscConfStatus=2;2\n")
    {
        EXPECT_EQ(0, open("vn0"));
    }
    WSC_CTRL &wsc = pAd->ApCfg.MBSSID[0].WscControl;
};

TEST_F(SetupExchange, Pin)
{
    EXPECT_EQ(0, set("vn0", "WscMode=1"));
    EXPECT_EQ(0, set("vn0", "WscPinCode=12345670"));
    EXPECT_EQ(0, set("vn0", "WscGetConf=1"));
    EXPECT_TRUE(air::setUp(station("phone"), "ci", "12345670"));
}
