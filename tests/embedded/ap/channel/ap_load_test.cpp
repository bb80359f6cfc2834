// A busy channel is told, and raises an alarm; an idle access point saves power.
#include "tests/fixtures/house.h"

#include "ql_wifi/embedded/ap/channel/ap_greenap.h"
#include "ql_wifi/embedded/ap/channel/ap_qload.h"
#include "ql_wifi/hw_ctrl/links/wlan_config.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"

#include "platform/air/root_ap.h"

#include <gtest/gtest.h>
#include <utility>

namespace {

void beacons(House &house, u32 count, u32 busy_percent)
{
    for (u32 i = 0; i < count; i++) {
        house.pAd->OneSecMibBucket.ChannelBusyTime[0] = busy_percent * 10000;
        QBSS_LoadUpdate(house.pAd, 0);
    }
}

} // namespace

TEST(Load, IsToldAndRaisesAnAlarmAfterTenBusyBeacons)
{
    House house("SSID=ci\nWirelessMode=9\nChannel=1\nHT_BW=0\nWmmCapable=1\nHT_BSSCoexistence=0\n");
    ASSERT_EQ(0, house.open("vn0"));
    QLOAD_CTRL &load = *HcGetQloadCtrl(house.pAd);
    ASSERT_TRUE(load.LoadEnabled);
    QBSS_LoadStatusClear(house.pAd, 1);
    load.SampleCount = 0;
    beacons(house, 5, 40);
    u8 element[7];
    ASSERT_EQ(7, QBSS_LoadElementAppend(house.pAd, element, &load));
    EXPECT_EQ((std::vector<u8>{11, 5, 0, 0, 102, 0x12, 0x7A}), std::vector<u8>(element, element + 7));
    EXPECT_EQ(5, load.PriBusyHistogram[7]) << "a second's busy time is shared out among its beacons";

    EXPECT_EQ(0, house.show("vn0", "qload"));
    house.set("vn0", "qloadalarmtimethres=50");
    beacons(house, 20, 40);
    beacons(house, 9, 60);
    EXPECT_EQ(0, load.AlarmTotal);
    beacons(house, 1, 60);
    EXPECT_EQ(1, load.AlarmTotal);
    EXPECT_TRUE(load.FlgQloadAlarm);
    EXPECT_FALSE(QBSS_LoadIsBusyTimeAccepted(house.pAd, 60 << 10));
    house.wait(10000); // another channel is looked for
    EXPECT_FALSE(load.FlgQloadAlarm);
    EXPECT_TRUE(house.station("phone").join("ci"));
}

TEST(Load, AnAlarmNarrowsAWideBss)
{
    House house("SSID=ci\nWirelessMode=9\nChannel=1\nHT_BW=1\nWmmCapable=1\nHT_BSSCoexistence=0\n");
    ASSERT_EQ(0, house.open("vn0"));
    WDEV *wdev = &house.pAd->ApCfg.MBSSID[0].wdev;
    ASSERT_EQ(HT_BW_40M, wlan_operate_get_ht_bw(wdev));
    house.station("phone").join("ci");
    house.pAd->MacTab.Content[1].BssCoexistSupport = 1;
    house.set("vn0", "qloadalarmtimethres=50");
    beacons(house, 10, 60);
    EXPECT_EQ(HT_BW_20M, wlan_operate_get_ht_bw(wdev));
    EXPECT_FALSE(HcGetQloadCtrl(house.pAd)->FlgQloadAlarm);
    EXPECT_EQ(0, house.pAd->MacTab.Size);
}

TEST(GreenAp, SavesPowerWhileNobodyNeedsAllChains)
{
    House house("SSID=ci\nHT_BSSCoexistence=0\nGreenAP=1\n");
    ASSERT_EQ(0, house.open("vn0"));
    const auto saves = [&] { return IsHcGreenAPActiveByBand(house.pAd, 0) == 1; };
    EXPECT_TRUE(saves());
    Station &phone = house.station("phone");
    ASSERT_TRUE(phone.join("ci")); // two streams
    EXPECT_FALSE(saves());
    phone.leave();
    house.wait(100);
    EXPECT_TRUE(saves());

    // What its user says while it rests holds afterwards.
    GREENAP_CTRL *green = &house.pAd->GreenAp;
    greenap_suspend(house.pAd, green, GREENAP_REASON_BGND_SCAN);
    EXPECT_FALSE(saves());
    house.set("vn0", "GreenAP=0");
    greenap_resume(house.pAd, green, GREENAP_REASON_BGND_SCAN);
    EXPECT_FALSE(saves());
    house.set("vn0", "GreenAP=1");
    EXPECT_TRUE(saves());
}

namespace {

constexpr const char *kBusy = "SSID1=a\nSSID2=b\nWirelessMode=9\nChannel=6\nWmmCapable=1;1\nHT_BSSCoexistence=0\n";

void raise_alarm(House &house, u64 ms)
{
    house.air.busy[6] = 70;
    ASSERT_EQ(0, house.set("vn0", "qloadalarmtimethres=50"));
    house.wait(ms);
}

} // namespace

TEST(LoadAlarm, RestartsNobodyForAClosedNetwork)
{
    House house(std::string(kBusy) + "BssidNum=2\nHT_BW=1\n");
    ASSERT_EQ(0, house.open("vn0"));
    house.wait(3000);
    u64 last = kern::now_us(), longest = 0; // silence
    house.air.tap = [&](const air::Frame &frame) {
        if (frame.tuned)
            longest = std::max(longest, kern::now_us() - std::exchange(last, kern::now_us()));
    };
    raise_alarm(house, 8000); // a later one would find it narrow
    house.air.tap = nullptr;
    EXPECT_GT(1'000'000u, longest);
}

TEST(LoadAlarm, TellsItsStationsThatTheyAreLeft)
{
    House house(std::string(kBusy) + "HT_BW=0\n");
    ASSERT_EQ(0, house.open("vn0"));
    Station &phone = house.station("phone");
    ASSERT_TRUE(phone.join("a"));
    raise_alarm(house, 20'000);
    EXPECT_FALSE(phone.joined());
    EXPECT_NE(6, house.qchip.state.bands[0].control_channel);
}

TEST(LoadAlarm, LeavesNoUplinkBehind)
{
    House house(std::string(kBusy) + "HT_BW=0\nApCliEnable=1\nApCliSsid=up\n");
    air::RootAp root(house.air, {2, 0, 0, 0, 0, 9}, 6, {.ssid = "up"});
    ASSERT_EQ(0, house.open("vn0") | house.open("apcli0"));
    house.wait(10'000);
    const APCLI_ENTRY &link = house.pAd->ApCfg.ApCliTab[0];
    ASSERT_EQ(APCLI_LINK_CONNECTED, link.CtrlState);
    raise_alarm(house, 80'000);
    EXPECT_EQ(APCLI_LINK_CONNECTED, link.CtrlState);
    EXPECT_LT(0u, HcGetQloadCtrl(house.pAd)->AlarmTotal);
}
