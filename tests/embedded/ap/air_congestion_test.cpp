// A station or the network stack sends more data than the access point can transmit. Other stations must still be able
// to join and receive data.
#include "tests/fixtures/testbed.h"

#include "platform/air/passphrase.h"
#include "platform/chip/data_path.h"

#include <gtest/gtest.h>

using namespace air;

namespace {

// A tablet sends a laptop 15 frames in each ms. This is about three times what the access point can forward.
struct AirCongestion : testing::Test {
    void startCongestion(const std::string &profile, bool passphrase, u32 ms)
    {
        testbed = std::make_unique<Testbed>("SSID=ci\n" + profile);
        ASSERT_EQ(0, testbed->open("vn0"));
        for (const char *name : {"tablet", "laptop"}) {
            if (passphrase)
                testbed->station(name).supplicant = std::make_unique<Passphrase>("open sesame");
            ASSERT_TRUE(testbed->station(name).join("ci"));
        }
        testbed->wait(500);
        // Leaves only a few tokens above the low mark, so few frames can be in the chip at once.
        CT_CTRL_BLOCK &ctrl = *testbed->pAd->PktTokenCtrl;
        ctrl.TxTokenLowMark = ctrl.TxTokenQue.list->FreeTokenNum - 5;
        ctrl.TxTokenHighMark = ctrl.TxTokenLowMark + 1;
        testbed->qchip.data->air_us = 1000;
        sendFlood(ms);
    }
    void sendFlood(u32 ms)
    {
        Station &tablet = testbed->station("tablet"), &laptop = testbed->station("laptop");
        const Bytes frame = buildEthernetFrame(laptop.address(), tablet.address(), "a film");
        while (ms--) {
            for (u32 i = 0; i < 15; i++)
                tablet.send(frame);
            testbed->kernel.run(1000);
        }
        laptop.takeReceivedFrames();
    }
    std::unique_ptr<Testbed> testbed;
};

} // namespace

TEST_F(AirCongestion, NewStationCompletesWpaHandshake)
{
    startCongestion("AuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\n", true, 2000);
    Station &phone = testbed->station("phone");
    phone.supplicant = std::make_unique<Passphrase>("open sesame");
    phone.startJoin("ci");
    for (u32 i = 0; i < 50 && !phone.joined(); i++)
        sendFlood(100);
    EXPECT_TRUE(phone.joined());
}

// A fragmented frame is sent only when there is a free token for each of its fragments. The flood's frames need one
// token each, and must not always take the free tokens first.
TEST_F(AirCongestion, FragmentedFramesAreSent)
{
    startCongestion("FragThreshold=600;600\n", false, 20);
    Station &phone = testbed->station("phone");
    ASSERT_TRUE(phone.join("ci"));
    phone.takeReceivedFrames();
    for (u32 i = 0; i < 20; i++) {
        testbed->kernel.send("vn0", buildEthernetFrame(phone.address(), testbed->stack("vn0").address(), TEST_ETHERTYPE,
                                                       Bytes(1400, u8(i))));
        sendFlood(15);
    }
    EXPECT_LT(5u, phone.takeReceivedFrames().size()) << "of twenty in 300 ms";
}

// For 500 ms, the stack sends 50 packets per ms to the 5 GHz band. This is more than the band can send and its queues
// can hold.
TEST(TxFlood, FloodOnOneBandDoesNotStopOtherBand)
{
    Testbed testbed("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=two\nSSID2=five\n");
    for (const char *device : {"vn0", "vn1"})
        ASSERT_EQ(0, testbed.open(device));
    Station &tv = testbed.station("tv"), &phone = testbed.station("phone");
    ASSERT_TRUE(tv.join("five") && phone.join("two"));
    CT_CTRL_BLOCK &ctrl = *testbed.pAd->PktTokenCtrl;
    ctrl.TxTokenLowMark = CT_TOKEN_NUM - 40;
    ctrl.TxTokenHighMark = CT_TOKEN_NUM - 30;
    testbed.qchip.data->air_us = 1000;
    const Bytes multicast_stream =
        buildEthernetFrame(tv.address(), testbed.stack("vn1").address(), TEST_ETHERTYPE, Bytes(1400));
    const Stack lan = testbed.stack("vn0");
    for (u32 ms = 0; ms < 500; ms++) {
        for (u32 i = 0; i < 50; i++)
            testbed.kernel.send("vn1", multicast_stream);
        if (ms % 10 == 0)
            testbed.kernel.send("vn0", buildEthernetFrame(phone.address(), lan.address(), "hello"));
        testbed.kernel.run(1000);
    }
    testbed.wait(100);
    EXPECT_EQ(50u, phone.receivedMessages().size());
    EXPECT_LT(5000u, tv.takeReceivedFrames().size());
    EXPECT_EQ(0u, testbed.pAd->FPTxElementFullNum);
}
