// Spectrum management (802.11h) with stations on 5 GHz: which requests the access point answers, and which reports and
// announcements change its channel or power.
#include "ql_wifi/embedded/common/channels/spectrum.h"

#include "tests/fixtures/radar_testbed.h"

#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/power/tx_power.h"
#include "ql_wifi/mcu/fw_ids.h"

#include "platform/air/passphrase.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

using air::Bytes;
using Answers = std::vector<Bytes>;

struct SpectrumMgmt : testing::Test, Testbed {
    // The phone joins the second BSS, which has a MAC address of its own: responses must come from there.
    SpectrumMgmt()
        : Testbed(
              "BssidNum=2\nSSID1=ci\nSSID2=guests\nWirelessMode=14\nChannel=36\nCountryRegionABand=7\nIEEE80211H=1\n"
              "HT_BW=1\nVHT_BW=1\nTxPower=100\n"),
          phone(station("phone"))
    {
        EXPECT_EQ(0, open("vn0"));
        EXPECT_EQ(0, open("vn1"));
        EXPECT_TRUE(phone.join("guests"));
        EXPECT_EQ(0, set("vn0", "TpcEn=1"));
        entry = &pAd->MacTab.Content[1];
        while (entry->EntryType != ENTRY_TYPE_STA_CLIENT)
            entry++;
    }
    // Returns the spectrum and radio measurement action frames that the phone receives while what() runs, and 50 ms
    // longer.
    template <class What>
    Answers actionFramesDuring(What what)
    {
        wait(50);
        phone.managementFrames.clear();
        what();
        wait(50);
        Answers bodies;
        for (const air::Frame &frame : phone.managementFrames)
            if (frame.kind() == air::ACTION && (frame.body()[0] == 0 || frame.body()[0] == 5))
                bodies.emplace_back(frame.body().begin(), frame.body().end());
        return bodies;
    }
    Answers responsesTo(const Bytes &question)
    {
        return actionFramesDuring([&] { phone.action(question); });
    }
    // Returns the power limit that the firmware received last, or nothing if there is no new limit. The four bytes are:
    // limit in half dBm, band of the card (0 or 1), frequency band (0: 2.4 GHz, 1: 5 GHz), centre channel.
    Bytes takeLastPowerLimit()
    {
        wait(10);
        chip::Block &told = qchip.firmware->last[chip::Firmware::id(CMD_ID_EXT_CMD, EXT_CMD_ID_TX_POWER_FEATURE_CTRL)];
        const Bytes limit = told.size() < 5 ? Bytes{} : Bytes(told.begin() + 1, told.begin() + 5);
        told.clear();
        return limit;
    }
    u16 nonOccupancyOf(u8 channel) { return find_channel_entry(pAd, channel)->NonOccupancy; }

    Station &phone;
    MAC_TABLE_ENTRY *entry;
};

TEST_F(SpectrumMgmt, TpcAndMeasurementRequestsAreAnswered)
{
    pAd->TxPowerSKU[0][7] = 0x3F;
    const Bytes ask_power = {0, 2, 9, 34, 0};
    EXPECT_EQ((Answers{{0, 3, 9, 35, 2, 0x3F, 0}}), responsesTo(ask_power));
    EXPECT_EQ((Answers{{0, 1, 7, 39, 3, 5, 2, 1}}), responsesTo({0, 0, 7, 38, 3, 4, 0, 0, 38, 3, 5, 0, 1}))
        << "once, for the last one";
    for (const Bytes &nothing : Answers{{0, 2, 9}, {0, 2, 9, 34, 1}, {0, 0, 7, 38, 2, 4, 0}, {0, 0}, {0, 9, 1, 34, 0}})
        EXPECT_EQ(Answers{}, responsesTo(nothing));
    EXPECT_EQ(0, set("vn0", "TpcEn=0"));
    EXPECT_EQ(Answers{}, responsesTo(ask_power));
    EXPECT_EQ(0, set("vn0", "TpcEn=1,IEEE80211H=0"));
    EXPECT_EQ(Answers{}, responsesTo(ask_power));
}

TEST_F(SpectrumMgmt, OnlyAuthorizedStationsTpcReportLimitsPower)
{
    const struct {
        const char *what;
        Bytes element;
        Bytes limit;
    } cases[] = {
        {"capped", {35, 2, 20, u8(-15)}, {62}},
        {"in half dBm", {35, 2, 10, 4}, {12}},
        {"not wrapped", {35, 2, u8(-100), 100}, {u8(-128)}},
        {"without its margin", {35, 1, 10}, {}},
        {"no report", {}, {}},
    };
    const auto report = [&](const Bytes &element) {
        Bytes body = {0, 3, 8};
        air::add(body, element);
        takeLastPowerLimit();
        phone.action(body);
        Bytes limit = takeLastPowerLimit();
        limit.resize(std::min<std::size_t>(limit.size(), 1));
        return limit;
    };
    TpcReqInsert(pAd, 8);
    for (const auto &c : cases)
        EXPECT_EQ(c.limit, report(c.element)) << c.what;
    EXPECT_EQ(nullptr, TpcReqLookUp(pAd, 8)) << "it was answered";
    pAd->MacTab.tr_entry[entry->wcid].PortSecured = PORT_NOT_SECURED;
    EXPECT_EQ(Bytes{}, report(cases[0].element));
}

TEST_F(SpectrumMgmt, RadarReportCountsOnlyIfRequested)
{
    const auto report = [&](u8 token, u8 channel, u8 map) {
        phone.action({0, 1, token, 39, 15, 1, 0, 0, channel, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, map});
        wait(10);
    };
    constexpr u8 radar = 8;
    report(0, 100, radar);
    report(3, 100, radar);
    EXPECT_EQ(0, nonOccupancyOf(100)) << "nobody had asked";
    for (const u8 token : {3, 4, 5})
        MeasureReqInsert(pAd, token);
    report(3, 100, 1);
    report(3, 100, radar);
    EXPECT_EQ(0, nonOccupancyOf(100)) << "it found none, and the question was answered";
    report(4, 100, radar);
    report(5, 149, radar);
    EXPECT_GT(nonOccupancyOf(100), 1790);
    EXPECT_EQ(0, nonOccupancyOf(149)) << "there is no radar";
    EXPECT_EQ(RD_NORMAL_MODE, pAd->Dot11_H.RDMode);
}

// After a radar report, the non-occupancy period applies only to the 80 MHz segment that contains the reported channel,
// and the radio leaves this segment. A report for channel 40, which needs no radar detection, must not start this
// period on the channel whose CAC is running.
TEST(SpectrumOnARadarChannel, RadarReportStartsNonOccupancyOfItsSegment)
{
    const struct {
        const char *width;
        u8 reported;
        std::string closed;
    } cases[] = {
        {"VHT_BW=1\n", 64, "52 56 60 64 "},
        {"VHT_BW=3\nVHT_Sec80_Channel=106\n", 108, "100 104 108 112 "},
        {"VHT_BW=1\nDfsZeroWait=1\nAutoChannelSkipList=149;153;157;161;165\n", 40, ""},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.width);
        RadarTestbed testbed("SSID=ci\nWirelessMode=14\nChannel=52\nCountryRegionABand=7\nIEEE80211H=1\nDfsEnable=1\n"
                             "HT_BW=1\nRDRegion=FCC\n" +
                             std::string(c.width));
        ASSERT_EQ(0, testbed.open("vn0"));
        testbed.waitSeconds(c.closed.empty() ? 5 : 75);
        Station &phone = testbed.station("phone");
        ASSERT_TRUE(phone.join("ci"));
        phone.action({0, 1, 0, 39, 15, 1, 0, 0, c.reported, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 8});
        testbed.waitSeconds(3);
        std::string closed;
        for (const CHANNEL_ENTRY &entry : std::span(testbed.pAd->ChannelList, testbed.pAd->ChannelListNum))
            if (entry.NonOccupancy)
                closed += std::to_string(entry.Channel) + ' ';
        EXPECT_EQ(c.closed, closed);
        const auto &radio = testbed.qchip.state.bands[0];
        for (const u8 centre : {radio.central_channel, radio.central_channel2})
            EXPECT_TRUE(closed.empty() || std::abs(centre - c.reported) > 6) << u32(centre);
    }
}

TEST_F(SpectrumMgmt, LinkFollowsCsaOfItsRootApOnly)
{
    const auto channel = [&] {
        wait(2000); // beacons announce the channel switch first
        return qchip.state.bands[0].control_channel;
    };
    const Bytes to_44 = {0, 4, 37, 3, 1, 44, 0, 62, 1, 1};
    phone.action(to_44);
    EXPECT_EQ(36, channel());
    // the driver now takes the phone for the root access point of its client link
    entry->EntryType = ENTRY_TYPE_APCLI_ROOT;
    phone.action({0, 4, 37, 3, 1, 13, 0});
    EXPECT_EQ(36, channel()) << "not a channel of ours";
    phone.action(to_44);
    EXPECT_EQ(44, channel());
    air.watcher.violations.clear(); // the phone is still on channel 36, so no station receives the beacons
    entry->EntryType = ENTRY_TYPE_STA_CLIENT;
}

TEST_F(SpectrumMgmt, FullRequestTableReusesExpiredEntries)
{
    EXPECT_NE(nullptr, TpcReqInsert(pAd, 5));
    EXPECT_NE(TpcReqInsert(pAd, 5), TpcReqInsert(pAd, 37)); // both tokens are in one hash bucket
    TpcReqDelete(pAd, 5);
    EXPECT_EQ(nullptr, TpcReqLookUp(pAd, 5));
    EXPECT_NE(nullptr, TpcReqLookUp(pAd, 37));
    for (u8 token = 100; token < 131; token++)
        EXPECT_NE(nullptr, TpcReqInsert(pAd, token));
    EXPECT_EQ(nullptr, TpcReqInsert(pAd, 131));
    EXPECT_TRUE(kernel.logged("TpcReqInsert: pTpcReqTab tab full."));
    EXPECT_NE(nullptr, MeasureReqInsert(pAd, 131)) << "they have a table of their own";
    wait(5100);
    EXPECT_NE(nullptr, TpcReqInsert(pAd, 131));
    EXPECT_EQ(nullptr, TpcReqLookUp(pAd, 100)) << "its place was the first";
    EXPECT_NE(nullptr, TpcReqLookUp(pAd, 37));
}

TEST_F(SpectrumMgmt, CommandsSendTpcAndMeasurementRequests)
{
    char text[64];
    snprintf(text, sizeof text, "MeasureReq=%x-1-64", entry->wcid);
    Answers asked = actionFramesDuring([&] { EXPECT_EQ(0, set("vn0", text)); });
    ASSERT_EQ(1u, asked.size());
    const u8 token = asked[0].at(2);
    EXPECT_EQ((Bytes{5, 0, token, 1, 0, 38, 14, token, 2, 1, 100, 0, 0, 0, 0, 0, 0, 0, 0, 0xD0, 7}), asked[0]);
    EXPECT_NE(nullptr, MeasureReqLookUp(pAd, token));

    const air::Address &own = phone.address();
    snprintf(text, sizeof text, "TpcReqByAddr=%02x:%02x:%02x:%02x:%02x:%02x", own[0], own[1], own[2], own[3], own[4],
             own[5]);
    asked = actionFramesDuring([&] {
        EXPECT_EQ(0, set("vn0", text));
        EXPECT_EQ(0, set("vn0", "TpcReq=" + std::to_string(entry->wcid)));
    });
    ASSERT_EQ(2u, asked.size());
    for (const Bytes &body : asked) {
        EXPECT_EQ((Bytes{0, 2, body.at(2), 34, 0}), body);
        EXPECT_NE(nullptr, TpcReqLookUp(pAd, body[2]));
    }

    std::vector<air::Address> group_request_senders;
    air.tap = [&](const air::Frame &frame) {
        if (frame.kind() == air::ACTION && frame.isGroupFrame())
            group_request_senders.push_back(frame.address(2));
    };
    for (const char *device : {"vn0", "vn1"})
        for (const char *of_all : {"TpcReq=0", "MeasureReq=0-0-6"})
            EXPECT_EQ(0, set(device, of_all));
    wait(50);
    air.tap = nullptr;
    const air::Address main = stack("vn0").address(), guests = stack("vn1").address();
    EXPECT_EQ((std::vector{main, main, guests, guests}), group_request_senders)
        << "each asks the stations of its own network";

    for (const char *refused : {"MeasureReq=1-4", "MeasureReq=50", "MeasureReq=80", "TpcReq=80", "TpcReq=50",
                                "TpcReqByAddr=02:57:a0:00:00:0", "TpcCtrl=0:62", "PwrConstraint=3"})
        EXPECT_NE(0, set("vn0", refused)) << refused;
}

// With PMF, stations drop group-addressed action frames without a MIC.
TEST(SpectrumWithPmf, GroupRequestsCarryAMic)
{
    Testbed testbed("SSID=ci\nWirelessMode=14\nChannel=36\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\n"
                    "PMFMFPC=1\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    Station &phone = testbed.station("phone");
    phone.supplicant = std::make_unique<air::Passphrase>("open sesame");
    ASSERT_TRUE(phone.join("ci"));
    std::vector<air::Cipher> request_ciphers;
    testbed.air.tap = [&](const air::Frame &frame) {
        if (frame.kind() == air::ACTION && frame.isGroupFrame())
            request_ciphers.push_back(frame.key.cipher);
    };
    for (const char *of_all : {"TpcReq=0", "MeasureReq=0-0-6"})
        EXPECT_EQ(0, testbed.set("vn0", of_all));
    testbed.wait(50);
    testbed.air.tap = nullptr;
    EXPECT_EQ((std::vector{air::Cipher::Bip, air::Cipher::Bip}), request_ciphers);
}

TEST_F(SpectrumMgmt, TxPowerFollowsConstraintAndRootApLimit)
{
    COMMON_CONFIG &cfg = pAd->CommonCfg;
    takeLastPowerLimit();
    EXPECT_EQ(0, set("vn0", "TpcCtrl=0:70:36"));
    EXPECT_EQ((Bytes{63, 0, 1, 36}), takeLastPowerLimit());

    std::copy_n("US", 3, cfg.CountryCode);
    pAd->RegulatoryClass[0] = 2;
    pAd->RegulatoryClass[1] = 1; // regulatory class 1 allows 16 dBm on channel 36
    const struct {
        const char *command;
        bool taken;
        u32 percentage;
        u8 constraint;
    } cases[] = {
        {"PwrConstraint=0", true, 50, 0}, {"PwrConstraint=1", true, 20, 1}, {"PwrConstraint=-3", false, 20, 1}};
    for (const auto &c : cases) {
        EXPECT_EQ(c.taken, set("vn0", c.command) == 0) << c.command;
        EXPECT_EQ((std::pair{c.percentage, c.constraint}), (std::pair{cfg.TxPowerPercentage[0], cfg.PwrConstraint}));
    }
    wait(300);
    const std::span<const u8> beacon = phone.beacons[phone.accessPoint()].body();
    EXPECT_EQ(1, air::element(beacon.subspan(12), 32)[0]) << "the stations hear of it";

    EXPECT_EQ(0, set("vn0", "TxPower=80"));
    const struct {
        u8 cell;
        u32 percentage;
    } cells[] = {{5, 6}, {12, 50}, {255, 80}, {14, 75}, {20, 80}};
    for (const auto &c : cells) {
        ChangeToCellPowerLimit(pAd, 0, c.cell);
        EXPECT_EQ(c.percentage, cfg.TxPowerPercentage[0]) << u32(c.cell);
    }
    pAd->RatePower[0][0][0] = 0x30; // bits 4 to 7: CCK at 1 Mbit/s is sent with 3 dB more
    pAd->RatePower[0][0][1] = 0x100;
    EXPECT_EQ(18 - 1 + 3, VSMP_GetTxPwr(pAd, {.MCS = 0, .MODE = MODE_CCK}, 6));
    EXPECT_EQ(18, VSMP_GetTxPwr(pAd, {.MCS = 9, .MODE = MODE_VHT}, 6));
}
