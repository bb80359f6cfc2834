#include "ql_wifi/embedded/common/frames/action.h"

#include "ql_wifi/embedded/common/start_stop/bringup.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "tests/fixtures/one_card.h"
#include "tests/fixtures/station.h"
#include "tests/fixtures/testbed.h"

#include "platform/chip/data_path.h"

#include <gtest/gtest.h>

#include <utility>

using Bytes = std::vector<u8>;

struct ActionFrames : testing::Test {
    OneCard card{{.profile = "WirelessMode=9\nChannel=1\n"}};
    VSMP_ADAPTER *pAd = card.pAd;
    WDEV &wdev = pAd->ApCfg.MBSSID[0].wdev;
    MAC_TABLE_ENTRY *station = nullptr;

    void SetUp() override
    {
        ASSERT_EQ(0, card.open("vn0"));
        station = &add_test_station(pAd);
        card.kernel.run(20000);
    }
    void receiveActionFrame(const Bytes &body)
    {
        Bytes frame = {0xD0, 0, 0, 0};
        frame.insert(frame.end(), wdev.bssid, wdev.bssid + 6);
        frame.insert(frame.end(), 6, STATION_BYTE);
        frame.insert(frame.end(), wdev.bssid, wdev.bssid + 6);
        frame.insert(frame.end(), 2, 0);
        frame.insert(frame.end(), body.begin(), body.end());
        card.qchip.data->receiveFromAir(1, frame, {});
        card.kernel.run(20000);
    }
    // Returns the bodies of the action frames that the driver sends because of send().
    template <class Send>
    std::vector<Bytes> sentActionBodies(Send send)
    {
        card.qchip.data->sent.clear();
        send();
        card.kernel.run(20000);
        std::vector<Bytes> bodies;
        for (const auto &kept : card.qchip.data->sent)
            if (kept.frame[0] == 0xD0)
                bodies.emplace_back(kept.frame.begin() + 24, kept.frame.end());
        return bodies;
    }
};

TEST_F(ActionFrames, ReceivedActionsUpdateWidthStreamsAndSmPowerSave)
{
    wlan_config_set_ht_bw(&wdev, HT_BW_40M);
    station->MaxHTPhyMode.BW = BW_80;
    receiveActionFrame({7, 0, 1});
    EXPECT_EQ(u32(BW_40), station->HTPhyMode.BW);
    receiveActionFrame({7, 0, 0});
    EXPECT_EQ(u32(BW_20), station->HTPhyMode.BW);
    receiveActionFrame({0x87, 0, 1});
    receiveActionFrame({7, 0});
    EXPECT_EQ(u32(BW_20), station->HTPhyMode.BW) << "one came back to us, one has no value";

    const struct {
        u8 control, mode;
    } modes[] = {{3, 1}, {1, 0}, {0, 3}, {2, 3}};
    for (const auto &m : modes) {
        receiveActionFrame({7, 1, m.control});
        EXPECT_EQ(m.mode, station->MmpsMode) << u32(m.control);
    }

    receiveActionFrame({21, 2, 0x92});
    EXPECT_FALSE(station->OpModeNotifyValid) << "for beamforming only";
    receiveActionFrame({21, 2, 0x12});
    EXPECT_EQ((Bytes{1, 2, 1, 0}), (Bytes{station->OpModeNotifyValid, station->OpModeChannelWidth, station->OpModeRxNss,
                                          station->OpModeRxNssType}));
}

// A station in static SM power save has only one receive chain on. It would lose frames with two spatial streams. With
// 802.11ac, a station may also announce the number of its receive chains in an Operating Mode Notification.
TEST(SmPowerSave, StationInStaticModeGetsOneStream)
{
    Testbed testbed("SSID=ci\nWirelessMode=14\nChannel=36\nHT_BW=1\nVHT_BW=1\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    u32 streams = 0;
    testbed.air.tap = [&](const air::Frame &frame) {
        if (frame.carriesData() && frame.address(1) == phone.address())
            streams = frame.rate.streams;
    };
    const struct {
        const char *what;
        Bytes body;
        u32 streams;
    } cases[] = {
        {"SM power save off", {7, 1, 0}, 2},
        {"static SM power save", {7, 1, 1}, 1},
        {"dynamic SM power save", {7, 1, 3}, 2},
        {"operating mode with one stream", {21, 2, 0x02}, 1},
        {"operating mode with two streams", {21, 2, 0x12}, 2},
    };
    for (const auto &c : cases) {
        ASSERT_TRUE(phone.action(c.body));
        testbed.wait(10);
        testbed.stack("vn0").send(phone.address(), "hello");
        EXPECT_EQ(c.streams, streams) << c.what;
    }
    testbed.air.tap = nullptr;
}

TEST_F(ActionFrames, OnlyValidCoexistenceReportNarrowsTheBss)
{
    pAd->CommonCfg.Dot11BssWidthChanTranDelay = 2;
    // the start of the access point normally creates this timer
    if (!pAd->Bss2040CoexistTimer.Valid)
        VSMP_11N_D3_TimerInit(pAd);
    constexpr u8 channel = 1;
    wdev.channel = channel;
    const struct {
        const char *what;
        Bytes body;
        bool narrow;
    } cases[] = {
        {"too short", {4, 0, 72, 1}, false},
        {"nothing to complain of", {4, 0, 72, 1, 0}, false},
        {"wants 20 MHz", {4, 0, 72, 1, 4}, true},
        {"cannot bear 40 MHz", {4, 0, 72, 1, 2}, true},
        {"a network on our channel", {4, 0, 72, 1, 0, 73, 2, 81, channel}, true},
        {"a network far away", {4, 0, 72, 1, 0, 73, 2, 81, 200}, false},
        {"a report that ends before its channels", {4, 0, 72, 1, 0, 73, 9, 81}, false},
        {"another public action", {4, 7, 72, 1, 4}, false},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        wlan_config_set_ht_bw(&wdev, HT_BW_40M);
        wlan_config_set_ext_cha(&wdev, EXT_CHA_ABOVE);
        const auto told = sentActionBodies([&] { receiveActionFrame(c.body); });
        EXPECT_EQ(c.narrow ? HT_BW_20M : HT_BW_40M, wlan_operate_get_ht_bw(&wdev));
        EXPECT_EQ(c.narrow ? 1u : 0u, told.size()) << "everybody hears of it";
        EXPECT_EQ(c.narrow, (pAd->CoexFlags & COEX_FALLBACK_RUNNING) != 0);
        card.kernel.run(c.narrow ? 7'100'000 : 0);
        EXPECT_FALSE(pAd->CoexFlags & COEX_FALLBACK_RUNNING) << "after 2 + 5 seconds";
    }
    station->Sst = SST_AUTH;
    receiveActionFrame({4, 0, 72, 1, 4});
    EXPECT_FALSE(pAd->CoexFlags & COEX_FALLBACK_RUNNING) << "who is not associated has no say";
    station->Sst = SST_ASSOC;
    wdev.channel = 36;
    receiveActionFrame({4, 0, 72, 1, 4});
    EXPECT_FALSE(pAd->CoexFlags & COEX_FALLBACK_RUNNING) << "nor is there such a rule at 5 GHz";
    wdev.channel = channel;
    pAd->CommonCfg.bForty_Mhz_Intolerant = TRUE;
    receiveActionFrame({4, 0, 72, 1, 4});
    EXPECT_FALSE(pAd->CoexFlags & COEX_FALLBACK_RUNNING);
}

TEST_F(ActionFrames, SentBodiesCarryWidthSmPowerSaveAndCoexistence)
{
    wlan_config_set_ht_bw(&wdev, HT_BW_40M);
    pAd->BSSCoexist2040 = 0x5;
    const u8 wcid = station->wcid;
    using List = std::vector<Bytes>;
    EXPECT_EQ((List{{7, 0, 1}}), sentActionBodies([&] { SendNotifyBWActionFrame(pAd, wcid, 0); }));
    EXPECT_EQ((List{{7, 1, 3}, {7, 1, 1}, {7, 1, 0}}), sentActionBodies([&] {
                  for (const u8 mode : {1, 0, 3})
                      SendSMPSAction(pAd, wcid, mode);
                  SendSMPSAction(pAd, u8(wcid + 1), 0);
              }));
    const List coexistence = sentActionBodies([&] { SendBSS2040CoexistMgmtAction(pAd, 0, 0, FALSE); });
    ASSERT_EQ(1u, coexistence.size());
    EXPECT_EQ((Bytes{4, 0, 72, 1, 4, 73, 1}), Bytes(coexistence[0].begin(), coexistence[0].end() - 1));
    EXPECT_EQ((List{{5,  0, 1, 0,    0,    38,   20,   0,    0,    5,    32, 255, 0, 0,
                     10, 0, 1, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFE, 0,  0,   0}}),
              sentActionBodies([&] { SendBeaconRequest(pAd, wcid); }));
}
