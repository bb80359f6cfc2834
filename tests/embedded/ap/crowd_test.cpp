// Two stations fill the air, and everybody else gets his turn all the same.
#include "tests/fixtures/house.h"

#include "platform/air/passphrase.h"
#include "platform/chip/data_path.h"

#include <gtest/gtest.h>

using namespace air;

namespace {

// A station sends its neighbour three times what the air carries.
struct AirCongestion : testing::Test {
    void startCongestion(const std::string &profile, bool passphrase, u32 ms)
    {
        house = std::make_unique<House>("SSID=ci\n" + profile);
        ASSERT_EQ(0, house->open("vn0"));
        for (const char *name : {"tablet", "laptop"}) {
            if (passphrase)
                house->station(name).supplicant = std::make_unique<Passphrase>("open sesame");
            ASSERT_TRUE(house->station(name).join("ci"));
        }
        house->wait(500);
        CT_CTRL_BLOCK &ctrl = *house->pAd->PktTokenCtrl; // so few frames may be on their way at once
        ctrl.TxTokenLowMark = ctrl.TxTokenQue.list->FreeTokenNum - 5;
        ctrl.TxTokenHighMark = ctrl.TxTokenLowMark + 1;
        house->qchip.data->air_us = 1000;
        sendFlood(ms);
    }
    void sendFlood(u32 ms)
    {
        Station &tablet = house->station("tablet"), &laptop = house->station("laptop");
        const Bytes frame = ethernet(laptop.address(), tablet.address(), "a film");
        while (ms--) {
            for (u32 i = 0; i < 15; i++)
                tablet.send(frame);
            house->kernel.run(1000);
        }
        laptop.received();
    }
    std::unique_ptr<House> house;
};

} // namespace

TEST_F(AirCongestion, NewStationCompletesWpaHandshake)
{
    startCongestion("AuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\n", true, 2000);
    Station &phone = house->station("phone");
    phone.supplicant = std::make_unique<Passphrase>("open sesame");
    phone.seek("ci");
    for (u32 i = 0; i < 50 && !phone.joined(); i++)
        sendFlood(100);
    EXPECT_TRUE(phone.joined());
}

// Those that are cut need more free tokens than the others leave.
TEST_F(AirCongestion, FragmentedFramesAreSent)
{
    startCongestion("FragThreshold=600;600\n", false, 20);
    Station &phone = house->station("phone");
    ASSERT_TRUE(phone.join("ci"));
    phone.received();
    for (u32 i = 0; i < 20; i++) {
        house->kernel.send("vn0",
                           ethernet(phone.address(), house->stack("vn0").address(), PLAIN_TEXT, Bytes(1400, u8(i))));
        sendFlood(15);
    }
    EXPECT_LT(5u, phone.received().size()) << "of twenty in 300 ms";
}

// More than its band can carry, and for longer than there are places to wait.
TEST(TxFlood, FloodOnOneBandDoesNotStopOtherBand)
{
    House house("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=two\nSSID2=five\n");
    for (const char *device : {"vn0", "vn1"})
        ASSERT_EQ(0, house.open(device));
    Station &tv = house.station("tv"), &phone = house.station("phone");
    ASSERT_TRUE(tv.join("five") && phone.join("two"));
    CT_CTRL_BLOCK &ctrl = *house.pAd->PktTokenCtrl;
    ctrl.TxTokenLowMark = CT_TOKEN_NUM - 40;
    ctrl.TxTokenHighMark = CT_TOKEN_NUM - 30;
    house.qchip.data->air_us = 1000;
    const Bytes film = ethernet(tv.address(), house.stack("vn1").address(), PLAIN_TEXT, Bytes(1400));
    const Stack lan = house.stack("vn0");
    for (u32 ms = 0; ms < 500; ms++) {
        for (u32 i = 0; i < 50; i++)
            house.kernel.send("vn1", film);
        if (ms % 10 == 0)
            house.kernel.send("vn0", ethernet(phone.address(), lan.address(), "hello"));
        house.kernel.run(1000);
    }
    house.wait(100);
    EXPECT_EQ(50u, phone.heard().size());
    EXPECT_LT(5000u, tv.received().size());
    EXPECT_EQ(0u, house.pAd->FPTxElementFullNum);
}
