// The rates of frames that leave at a fixed rate. CCK rates exist only on 2.4 GHz.
#include "tests/fixtures/testbed.h"

#include "platform/chip/data_path.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

namespace {

// Returns the number of frames that are sent on 5 GHz at a fixed CCK rate while talk() runs.
u32 countCckFramesOn5GHz(Testbed &testbed, const std::function<void()> &talk)
{
    u32 cck = 0;
    testbed.qchip.data->onAir = [&](const chip::Sent &sent, std::span<const u8>) {
        const bool is_fixed = sent.rate & 0xFFFF;
        cck += testbed.qchip.state.bands[sent.band].control_channel > 14 && is_fixed && !(sent.rate >> 22 & 7);
    };
    talk();
    testbed.qchip.data->onAir = nullptr;
    return cck;
}

} // namespace

TEST(TxRateOfBand, GroupFramesUseNoCckOn5GHzAfterMcastMcs)
{
    Testbed testbed("SSID=ci\nWirelessMode=14\nChannel=36\nFragThreshold=600;600\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    ASSERT_TRUE(testbed.station("phone").join("ci"));
    testbed.set("vn0", "McastMcs=3");
    const u8 bss = testbed.pAd->ApCfg.MBSSID[0].wdev.bss_info_argument.BssIndex;
    EXPECT_NE(0, testbed.qchip.firmware->asked.bsses[bss].broadcast_rate >> 13) << "what the firmware sends with";
    EXPECT_EQ(0u, countCckFramesOn5GHz(
                      testbed, [&] { testbed.stack("vn0").send(air::BROADCAST_ADDRESS, std::string(1400, 'x')); }));
}

TEST(TxRateOfBand, ArpUsesNoCckOn5GHzAfterTheOtherBandSwitches)
{
    Testbed testbed(
        "BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=low\nSSID2=ci\nFragThreshold=600;600\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    ASSERT_EQ(0, testbed.open("vn1"));
    Station &phone = testbed.station("phone"), &laptop = testbed.station("laptop");
    ASSERT_TRUE(phone.join("ci") && laptop.join("ci"));
    ASSERT_EQ(0, testbed.set("vn0", "Channel=11"));
    testbed.wait(500);
    CT_CTRL_BLOCK &tokens = *testbed.pAd->PktTokenCtrl;
    const auto low_mark = tokens.TxTokenLowMark;
    EXPECT_EQ(0u, countCckFramesOn5GHz(testbed, [&] {
                  tokens.TxTokenLowMark = tokens.TxTokenQue.list->FreeTokenNum - 1;
                  testbed.kernel.send("vn1", air::buildEthernetFrame(phone.address(), testbed.stack("vn1").address(),
                                                                     std::string(1400, 'x')));
                  laptop.send(air::buildEthernetFrame(phone.address(), laptop.address(), 0x0806, air::Bytes(46, 1)));
                  testbed.kernel.run(300);
                  tokens.TxTokenLowMark = low_mark;
                  testbed.wait(20);
              }));
    EXPECT_EQ(2u, phone.takeReceivedFrames().size());
}

// A long broadcast passes through the driver's own queue, and its descriptor contains the rate. 1 Mbit/s has no short
// preamble.
TEST(TxRateOfBand, BroadcastUsesEachCckRateWithShortAndLongPreamble)
{
    for (const auto &[preamble, codes] :
         {std::pair{"TxPreamble=0\n", std::vector<u32>{0, 1, 2, 3, 3}}, {"TxPreamble=1\n", {0, 5, 6, 7, 7}}}) {
        Testbed testbed(std::string("SSID=ci\nWirelessMode=9\nChannel=6\nFragThreshold=600\n") + preamble);
        ASSERT_EQ(0, testbed.open("vn0"));
        ASSERT_TRUE(testbed.station("phone").join("ci"));
        ASSERT_EQ(0, testbed.set("vn0", "McastPhyMode=1"));
        std::vector<u32> sent_codes;
        testbed.qchip.data->onAir = [&](const chip::Sent &sent, std::span<const u8> frame) {
            if (frame.size() > 1400)
                sent_codes.push_back(sent.rate >> 16 & 0xFFF);
        };
        for (const char *rate : {"McastMcs=0", "McastMcs=1", "McastMcs=2", "McastMcs=3", "McastMcs=11"}) {
            ASSERT_EQ(0, testbed.set("vn0", rate));
            testbed.stack("vn0").send(air::BROADCAST_ADDRESS, std::string(1400, 'x'));
            testbed.wait(100);
        }
        testbed.qchip.data->onAir = nullptr;
        EXPECT_EQ(codes, sent_codes) << preamble;
    }
}
