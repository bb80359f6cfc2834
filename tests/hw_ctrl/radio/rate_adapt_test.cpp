#include "ql_wifi/hw_ctrl/radio/rate_adapt.h"

#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"

#include "platform/chip/mac_tables.h"

#include "tests/embedded/ap/client/root_ap_testbed.h"
#include "tests/fixtures/one_card.h"

#include <gtest/gtest.h>

struct FixedRate : testing::Test {
    OneCard card;
    MAC_TABLE_ENTRY &station = card.pAd->MacTab.Content[1];

    void SetUp() override
    {
        card.open("vn0");
        station.EntryType = ENTRY_TYPE_STA_CLIENT;
        station.wdev = &card.pAd->ApCfg.MBSSID[0].wdev;
        station.wcid = 1;
    }
    void TearDown() override { station.EntryType = ENTRY_TYPE_FREE; }
};

TEST_F(FixedRate, InvalidCommandIsRefused)
{
    const struct {
        const char *numbers;
        const char *complaint; // error message; null: the command is accepted
    } cases[] = {
        {"1-4-2-9-2-1-1-1-1-0", nullptr},
        {"1-2-0-32-1-0-0-0-0-0", nullptr},
        {"1-2-0-33-1-0-0-0-0-0", "Unknow MCS!"},
        {"1-4-2-9-0-1-1-1-1-0", "Unknow VhtNss!"},
        {"1-4-2--1-2-1-1-1-1-0", "Unknow MCS!"},
        {"-1-4-2-9-2-1-1-1-1-0", "WCID exceed"},
        {"1-5-2-9-2-1-1-1-1-0", "Unknow Mode!"},
        {"1-4-5-9-2-1-1-1-1-0", "Unknow BW!"},
        {"1-4-2", "Format Error!"},
        {"", nullptr},
    };
    for (auto &c : cases) {
        card.kernel.log.clear();
        EXPECT_EQ(c.complaint == nullptr, card.set("vn0", std::string("FixedRate=") + c.numbers) == 0) << c.numbers;
        EXPECT_TRUE(!c.complaint || card.kernel.logged(c.complaint)) << c.numbers;
    }
    EXPECT_EQ(-T_EINVAL, card.set("vn0", "FixedRate=2-4-2-9-2-1-1-1-1-0")) << "nobody is there";
}

TEST_F(FixedRate, RateIsWrittenToTheStationEntry)
{
    card.pAd->chipCap.fw_rate_adapt = 0; // the driver chooses the rates, not the firmware
    ASSERT_EQ(0, card.set("vn0", "FixedRate=1-4-2-9-2-1-1-1-1-0"));
    EXPECT_EQ((std::array{0x19, BW_80 + 0, 1, 0}),
              (std::array{int(station.HTPhyMode.MCS), int(station.HTPhyMode.BW), int(station.HTPhyMode.ldpc),
                          int(station.HTPhyMode.STBC)}))
        << "STBC needs a single stream";
    chip::MacTables &mac = *card.qchip.mac;
    EXPECT_EQ((std::array{0x09309309u, 0x93093093u, 0x30930930u}),
              (std::array{mac.wtbl(1, 6), mac.wtbl(1, 7), mac.wtbl(1, 8)}));

    station.wdev->bAutoTxRateSwitch = 1;
    station.Sst = SST_ASSOC;
    BhOff tick;
    APMlmeDynamicTxRateSwitching(card.pAd);
    EXPECT_EQ(0x19, station.HTPhyMode.MCS) << "there is no table to choose another from";
}

TEST(PeerRates, SupportedRatesAndVhtMapBecomeMcsMasks)
{
    OneCard card;
    card.open("vn0");
    WDEV &wdev = card.pAd->ApCfg.MBSSID[0].wdev;
    wdev.DesiredHtPhyInfo.VhtEnable = 1;
    wlan_config_set_tx_stream(&wdev, 4);
    const auto entry = std::make_unique<MAC_TABLE_ENTRY>();
    entry->wdev = &wdev;

    constexpr u8 supported[] = {0x82, 0x84, 0x8B, 0x96, 12, 18, 24, 36}, extended[] = {48, 72, 96, 108, 2, 4, 11, 22};
    PEER_RATES peer{.SupRate = supported,
                    .SupRateLen = sizeof(supported),
                    .ExtRate = extended,
                    .ExtRateLen = sizeof(extended),
                    .VhtCapLen = 12,
                    .VhtRxMcsMap = 2 | 1 << 2 | 3 << 4 | 2 << 6};
    VSMPSetSupportMCS(card.pAd, OPMODE_AP, entry.get(), &peer);
    EXPECT_EQ((std::array{0xF, 0xFF}), (std::array{int(entry->SupportCCKMCS), int(entry->SupportOFDMMCS)}));
    EXPECT_EQ((std::array{0x3FF, 0x1FF, 0, 0x3FF}),
              (std::array{int(entry->SupportVHTMCS1SS), int(entry->SupportVHTMCS2SS), int(entry->SupportVHTMCS3SS),
                          int(entry->SupportVHTMCS4SS)}));

    peer.SupRateLen = 255; // the length is invalid: the driver uses default rates instead
    VSMPSetSupportMCS(card.pAd, OPMODE_AP, entry.get(), &peer);
    EXPECT_EQ(0xF, entry->SupportCCKMCS);
}

// The user fixes a rate. If one of the two peers does not support this rate, the driver uses a rate that both support.
// After a change of the channel width, the driver still uses the fixed rate, unless the new width does not allow it.
TEST(FixedRateOnAir, FramesAreSentAtTheConfiguredRate)
{
    using Rate = std::array<int, 3>; // mode, MCS, width
    const auto rate = [](Testbed &testbed, Stack from, const air::Address &to) {
        Rate seen{};
        testbed.air.tap = [&](const air::Frame &frame) {
            if (frame.carriesData() && frame.address(1) == to)
                seen = {frame.rate.mode, frame.rate.mcs, frame.rate.bandwidth};
        };
        from.send(to, "hello");
        testbed.wait(20);
        testbed.air.tap = nullptr;
        return seen;
    };
    const struct {
        const char *profile;
        u8 channel, width; // channel and width of the root access point
        Rate rate;
    } links[] = {{"WirelessMode=9\nHT_BW=0\nApCliTxMcs=32\n", 6, 0, {MODE_HTMIX, 0, 0}},
                 {"WirelessMode=9\nHT_TxStream=1\nHT_RxStream=1\nApCliTxMcs=15\n", 6, 0, {MODE_HTMIX, 7, 0}},
                 {"WirelessMode=14\nHT_BW=1\nVHT_BW=1\nApCliTxMcs=15\n", 36, 2, {MODE_VHT, 7, 2}},
                 {"WirelessMode=9\nApCliTxMode=OFDM\nApCliTxMcs=2\n", 6, 0, {MODE_OFDM, 2, 0}}};
    for (const auto &c : links) {
        RootApTestbed testbed({.ssid = "next door", .bandwidth = c.width}, c.channel,
                              std::string("HT_BSSCoexistence=0\n") + c.profile);
        ASSERT_TRUE(testbed.join());
        EXPECT_EQ(c.rate, rate(testbed, testbed.up, RootApTestbed::ROOT)) << c.profile;
    }
    const std::pair<const char *, std::array<Rate, 3>> networks[] = {
        {"FixedTxMode=OFDM\nHT_MCS=2\n", {{{MODE_OFDM, 2, 0}, {MODE_OFDM, 2, 0}, {MODE_OFDM, 2, 0}}}},
        {"FixedTxMode=CCK\nHT_MCS=3\n", {{{MODE_VHT, 3, 2}, {MODE_VHT, 3, 0}, {MODE_VHT, 3, 2}}}},
        {"HT_MCS=9\n", {{{MODE_VHT, 9, 2}, {MODE_VHT, 8, 0}, {MODE_VHT, 9, 2}}}}}; // VHT has no MCS 9 at 20 MHz
    for (const auto &[profile, rates] : networks) {
        Testbed testbed(std::string("SSID=ci\nWirelessMode=14\nChannel=36\nHT_BW=1\nVHT_BW=1\n") + profile);
        ASSERT_EQ(0, testbed.open("vn0"));
        Station &phone = testbed.station("phone");
        ASSERT_TRUE(phone.join("ci"));
        EXPECT_EQ(rates[0], rate(testbed, testbed.stack("vn0"), phone.address())) << profile;
        ASSERT_TRUE(phone.action({21, 2, 0x10}));
        EXPECT_EQ(rates[1], rate(testbed, testbed.stack("vn0"), phone.address())) << profile;
        ASSERT_TRUE(phone.action({21, 2, 0x12}));
        ASSERT_TRUE(phone.action({7, 1, 1})); // the phone announces SM power save
        testbed.wait(10);
        EXPECT_EQ(rates[2], rate(testbed, testbed.stack("vn0"), phone.address())) << profile;
    }
}

TEST(FixedRateOnAir, ModeWithoutMcsLeavesRateAdaptationOn)
{
    RootApTestbed testbed({.ssid = "next door"}, 6, "FixedTxMode=CCK\nApCliTxMode=CCK\n");
    ASSERT_TRUE(testbed.join());
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    EXPECT_TRUE(MacTableLookup(testbed.pAd, phone.address().data())->fgAutoTxRateSwitch);
    EXPECT_TRUE(testbed.pAd->MacTab.Content[testbed.link.RootWcid].fgAutoTxRateSwitch);
}
