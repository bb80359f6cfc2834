// Channel load: the BSS load element, and the alarm on a busy channel. Also Green AP, which saves power while no
// station needs more than one receive chain.
#include "tests/fixtures/testbed.h"

#include "ql_wifi/embedded/ap/channel/ap_greenap.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"

#include "platform/air/root_ap.h"

#include <gtest/gtest.h>
#include <utility>

namespace {

const std::string kFirstChannel = "SSID=ci\nWirelessMode=9\nChannel=1\nWmmCapable=1\nHT_BSSCoexistence=0\n";

struct LoadElement {
    u32 stations, utilization, admission_capacity;
};

// Returns the BSS load element that the station read when it found the network.
LoadElement readBssLoadElement(Station &joined)
{
    constexpr u8 bss_load = 11;
    const auto body = air::element(joined.apElements(), bss_load);
    EXPECT_EQ(5u, body.size());
    return body.size() == 5 ? LoadElement{u32(body[0] | body[1] << 8), body[2], u32(body[3] | body[4] << 8)}
                            : LoadElement{};
}
constexpr u32 utilization(u32 busy_percent) { return busy_percent * 255 / 100; }

} // namespace

TEST(ChannelLoad, BssLoadElementHasStationsAndUtilization)
{
    Testbed testbed(kFirstChannel + "HT_BW=0\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    ASSERT_TRUE(testbed.station("phone").join("ci"));
    testbed.air.busy[1] = 40;
    testbed.wait(3000);
    Station &tablet = testbed.station("tablet");
    ASSERT_TRUE(tablet.join("ci"));
    const LoadElement load = readBssLoadElement(tablet);
    EXPECT_EQ(1u, load.stations);
    EXPECT_NEAR(utilization(40), load.utilization, 3);
    EXPECT_EQ(0x7A12u, load.admission_capacity);
}

TEST(ChannelLoad, BusyTimeIsShownPerBeacon)
{
    Testbed testbed(kFirstChannel + "HT_BW=0\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.air.busy[1] = 42;
    testbed.wait(3000);
    ASSERT_EQ(0, testbed.set("vn0", "qloadclr="));
    testbed.wait(2048); // 20 beacon intervals
    EXPECT_EQ(0, testbed.show("vn0", "qload"));
    EXPECT_TRUE(testbed.kernel.logged("\t40ms ~ 45ms\t\t20"));
}

// By default, the alarm needs ten busy beacon intervals. With a limit of one, the alarm comes nine beacons earlier.
TEST(ChannelLoad, AlarmIsRaisedAfterTenBusyBeacons)
{
    const auto beacons_until_alarm = [](u32 busy, const char *limit) {
        Testbed testbed(kFirstChannel + "HT_BW=1\n");
        EXPECT_EQ(0, testbed.open("vn0"));
        EXPECT_EQ(0, testbed.set("vn0", std::string("qloadalarmtimethres=50") + limit));
        u32 wide = 0; // beacons that announce 40 MHz: an alarm narrows the BSS to 20 MHz
        testbed.air.tap = [&](const air::Frame &frame) {
            constexpr u8 ht_operation = 61;
            wide += frame.kind() == air::BEACON && air::element(frame.body().subspan(12), ht_operation)[1] & 0x04;
        };
        testbed.air.busy[1] = busy;
        testbed.wait(5000);
        testbed.air.tap = nullptr;
        return wide;
    };
    EXPECT_EQ(beacons_until_alarm(60, ",qloadalarmnumthres=1") + 9, beacons_until_alarm(60, ""));
    EXPECT_LT(40u, beacons_until_alarm(40, "")) << "no alarm below the limit";
}

// An alarm makes a BSS of 20 MHz choose another channel. The load is not measured until the channel has been chosen.
TEST(ChannelLoad, NewChannelIsMeasuredAfterLoadAlarm)
{
    Testbed testbed(kFirstChannel + "HT_BW=0\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    ASSERT_EQ(0, testbed.set("vn0", "qloadalarmtimethres=50"));
    testbed.air.busy[1] = 60;
    testbed.wait(15'000);
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    EXPECT_NE(1, phone.channel());
    EXPECT_GT(utilization(10), readBssLoadElement(phone).utilization) << "the new channel is quiet";
}

TEST(ChannelLoad, AlarmNarrowsBssTo20MHzAndDisconnectsStations)
{
    Testbed testbed(kFirstChannel + "HT_BW=1\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    WDEV *wdev = &testbed.pAd->ApCfg.MBSSID[0].wdev;
    ASSERT_EQ(HT_BW_40M, wlan_operate_get_ht_bw(wdev));
    testbed.station("phone").join("ci");
    testbed.pAd->MacTab.Content[1].BssCoexistSupport = 1;
    testbed.set("vn0", "qloadalarmtimethres=50");
    testbed.air.busy[1] = 60;
    testbed.wait(3000);
    EXPECT_EQ(HT_BW_20M, wlan_operate_get_ht_bw(wdev));
    EXPECT_FALSE(HcGetQloadCtrl(testbed.pAd)->FlgQloadAlarm);
    EXPECT_EQ(0, testbed.pAd->MacTab.Size);
}

TEST(GreenAp, SavesPowerUntilStationNeedsAllChains)
{
    Testbed testbed("SSID=ci\nHT_BSSCoexistence=0\nGreenAP=1\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    const auto saves = [&] { return IsHcGreenAPActiveByBand(testbed.pAd, 0); };
    EXPECT_TRUE(saves());
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("ci")); // the station has two spatial streams, so it needs more than one receive chain
    EXPECT_FALSE(saves());
    phone.leave();
    testbed.wait(100);
    EXPECT_TRUE(saves());

    // While power saving is suspended, a "GreenAP" command is only stored. It takes effect afterwards.
    GREENAP_CTRL *green = &testbed.pAd->GreenAp;
    greenap_suspend(testbed.pAd, green, GREENAP_REASON_BGND_SCAN);
    EXPECT_FALSE(saves());
    testbed.set("vn0", "GreenAP=0");
    greenap_resume(testbed.pAd, green, GREENAP_REASON_BGND_SCAN);
    EXPECT_FALSE(saves());
    testbed.set("vn0", "GreenAP=1");
    EXPECT_TRUE(saves());
}

namespace {

constexpr const char *kBusy = "SSID1=a\nSSID2=b\nWirelessMode=9\nChannel=6\nWmmCapable=1;1\nHT_BSSCoexistence=0\n";

void raiseLoadAlarm(Testbed &testbed, u64 ms)
{
    testbed.air.busy[6] = 70;
    ASSERT_EQ(0, testbed.set("vn0", "qloadalarmtimethres=50"));
    testbed.wait(ms);
}

} // namespace

TEST(LoadAlarm, ClosedBssDoesNotRestartTheBand)
{
    Testbed testbed(std::string(kBusy) + "BssidNum=2\nHT_BW=1\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.wait(3000);
    u64 last = kern::now_us(), longest = 0; // longest time without a frame, in µs
    testbed.air.tap = [&](const air::Frame &frame) {
        if (frame.tuned)
            longest = std::max(longest, kern::now_us() - std::exchange(last, kern::now_us()));
    };
    // 8 s are too short for a second alarm, which would find the BSS at 20 MHz and switch its channel
    raiseLoadAlarm(testbed, 8000);
    testbed.air.tap = nullptr;
    EXPECT_GT(1'000'000u, longest);
}

TEST(LoadAlarm, StationsAreDisconnectedBeforeChannelSwitch)
{
    Testbed testbed(std::string(kBusy) + "HT_BW=0\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("a"));
    raiseLoadAlarm(testbed, 20'000);
    EXPECT_FALSE(phone.joined());
    EXPECT_NE(6, testbed.qchip.state.bands[0].control_channel);
}

TEST(LoadAlarm, RepeaterStaysConnectedToRootAp)
{
    Testbed testbed(std::string(kBusy) + "HT_BW=0\nApCliEnable=1\nApCliSsid=up\n");
    air::RootAp root(testbed.air, {2, 0, 0, 0, 0, 9}, 6, {.ssid = "up"});
    ASSERT_EQ(0, testbed.open("vn0") | testbed.open("apcli0"));
    testbed.wait(10'000);
    const APCLI_ENTRY &link = testbed.pAd->ApCfg.ApCliTab[0];
    ASSERT_EQ(APCLI_LINK_CONNECTED, link.CtrlState);
    raiseLoadAlarm(testbed, 80'000);
    EXPECT_EQ(APCLI_LINK_CONNECTED, link.CtrlState);
    EXPECT_LT(0u, HcGetQloadCtrl(testbed.pAd)->AlarmTotal);
}
