// Interfaces are closed, opened or restarted while their radio scans other channels or their band restarts.
#include "tests/fixtures/radar_testbed.h"
#include "tests/fixtures/root_ap_with_hosts.h"

#include "platform/air/passphrase.h"
#include "ql_wifi/embedded/common/channels/set_channel.h"

#include <gtest/gtest.h>

namespace {

struct TwoBandLinkTestbed : Testbed { // a BSS and a client link on each band
    RootApWithHosts low{air, "apcli0", 0, 6, {.ssid = "low"}}, high{air, "apcli1", 1, 36, {.ssid = "high"}};

    TwoBandLinkTestbed()
        : Testbed(
              "BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID=a;b\nHT_BW=1\nVHT_BW=1\nIEEE80211H=0\n"
              "AuthMode=OPEN;WPA2PSK\nEncrypType=NONE;AES\nWPAPSK2=open sesame\n"
              "ApCliEnable=1;1\nApCliSsid=low;high\nApCliWirelessMode=9;14\n")
    {
        for (const char *device : {"vn0", "vn1", "apcli0", "apcli1"})
            EXPECT_EQ(0, open(device)) << device;
        wait(5000);
    }
    bool stationJoinsAndReceivesData(const std::string &name, const char *device)
    {
        Station &sta = station("guest of " + name);
        if (name == "b")
            sta.supplicant = std::make_unique<air::Passphrase>("open sesame");
        sta.join(name);
        wait(1); // the access point opens the port when message 4 arrives
        sta.receivedMessages();
        stack(device).send(sta.address(), "down");
        wait(100);
        return sta.receivedMessages() == Texts{"down"};
    }
};

} // namespace

// The client link on 5 GHz scans for its root access point. Meanwhile, the BSS of this band closes and opens again.
TEST(OffChannel, BssReopenedDuringLinkScanKeepsServing)
{
    TwoBandLinkTestbed testbed;
    EXPECT_EQ(0, testbed.set("apcli1", "ApCliAutoConnect=1"));
    testbed.wait(150);
    EXPECT_EQ(0, testbed.close("vn1"));
    testbed.wait(100);
    EXPECT_EQ(0, testbed.open("vn1"));
    testbed.wait(10'000);
    EXPECT_TRUE(testbed.stationJoinsAndReceivesData("a", "vn0"));
    EXPECT_TRUE(testbed.stationJoinsAndReceivesData("b", "vn1"));
}

// Frames wait while the radio scans other channels. In the first case, memory is short when the scan ends: the radio
// can't return to its channel, and its band restarts. In the second case, a few allocations fail while the BSS closes.
TEST(OffChannel, FramesQueuedDuringScanAreNeverSentUnencrypted)
{
    for (const bool closes : {false, true}) {
        TwoBandLinkTestbed testbed;
        ASSERT_TRUE(testbed.stationJoinsAndReceivesData("b", "vn1"));
        const air::Address sta = testbed.station("guest of b").address();
        u32 in_clear = 0;
        testbed.air.tap = [&](const air::Frame &frame) {
            const auto body = frame.body();
            const std::string text(body.begin(), body.end());
            in_clear += frame.carriesData() && !frame.key && text.find("a secret") != std::string::npos;
        };
        EXPECT_EQ(0, testbed.set("vn1", "SiteSurvey=1"));
        const air::Address own = testbed.stack("vn1").address();
        // The scan begins on the operating channel. The test sends frames for 200 ms, so that some of them come after
        // the radio has left this channel.
        for (u32 ms = 0; ms < 200; ms++) {
            testbed.kernel.send("vn1", air::buildEthernetFrame(ms % 2 ? sta : air::BROADCAST_ADDRESS, own, "a secret"));
            testbed.wait(1);
        }
        testbed.wait(500);
        testbed.kernel.faults.allocation = 1, testbed.kernel.faults.consecutive_failures = closes ? 8 : 1'000'000;
        closes ? void(testbed.close("vn1")) : testbed.wait(4000);
        testbed.kernel.faults = {};
        EXPECT_EQ(0, testbed.open("vn1"));
        testbed.wait(10'000);
        testbed.air.tap = nullptr;
        EXPECT_EQ(0u, in_clear) << closes;
        testbed.air.watcher.violations.clear();
    }
}

// The driver restarts a band by itself: to change its width, after radar, or for a client link. Meanwhile the user
// opens or closes BSSs.
TEST(BandRestart, BssOpensDuringRestartOfItsBand)
{
    Testbed testbed("BssidNum=2\nSSID1=a\nSSID2=b\n");
    ASSERT_EQ(0, testbed.open("vn0") | testbed.open("vn1"));
    const auto restart = [&](u64 us) {
        constexpr u8 where_it_is = 0;
        ASSERT_EQ(0, queue_channel_switch(testbed.pAd, &testbed.pAd->ApCfg.MBSSID[0].wdev, where_it_is));
        testbed.kernel.run(us);
    };
    for (u64 us = 0; us < 8000; us += 1000) {
        testbed.close("vn1");
        restart(us);
        EXPECT_EQ(0, testbed.open("vn1")) << us;
        testbed.wait(50);
        restart(us);
        testbed.close("vn0");
        EXPECT_EQ(0, testbed.open("vn0")) << us;
        testbed.wait(50);
    }
    EXPECT_TRUE(testbed.station("phone").join("a") && testbed.station("tablet").join("b"));
}
