#include "ql_wifi/chip/ql5290_scs.h"

#include "tests/fixtures/bare_adapter.h"
#include "tests/fixtures/testbed.h"

#include "platform/chip/mac_tables.h"

#include <gtest/gtest.h>

TEST(CarrierSense, ThresholdsDependOnFalseAlarmsAndTheWeakestStation)
{
    constexpr u32 noisy = 600, quiet = 10, between = 200;
    constexpr u32 answered = 100 | 10 << 16, retried = 10 | 100 << 16, silent = 0;
    struct Thresholds {
        s32 cck, ofdm;
        bool operator==(const Thresholds &) const = default;
    };
    const struct {
        const char *what;
        u32 alarms, rts;
        s8 weakest;
        Thresholds before, after;
        u32 enable = 1;
    } cases[] = {
        {"disturbed: a jump at first", noisy, answered, -76, {146, 316}, {166, 334}},
        {"then step by step", noisy, answered, -76, {166, 334}, {168, 336}},
        {"up to the weakest station", noisy, answered, -76, {170, 340}, {170, 340}},
        {"which has come closer to the edge", between, answered, -110, {146, 316}, {136, 272}},
        {"no station: up to the fixed bounds", noisy, answered, 0, {184, 368}, {184, 368}},
        {"nothing disturbs any more", quiet, answered, 0, {168, 336}, {166, 334}},
        {"but not below the default", quiet, answered, 0, {146, 316}, {146, 316}},
        {"frames are lost", noisy, retried, 0, {168, 336}, {168, 336}},
        {"no traffic", noisy, silent, 0, {168, 336}, {146, 316}},
        {"off", noisy, answered, 0, {168, 336}, {146, 316}, 0},
        {"frozen", noisy, answered, 0, {168, 336}, {168, 336}, 2},
    };
    for (auto &c : cases) {
        BareAdapter bare;
        ql5290_scs_set_defaults(bare.pAd);
        SMART_CARRIER_SENSE_CTRL &ctrl = bare.pAd->SCSCtrl[0];
        ctrl.SCSEnable = u8(c.enable);
        ctrl.SCSMinRssi = c.weakest;
        ctrl.CckPdBlkTh = c.before.cck;
        ctrl.OfdmPdBlkTh = c.before.ofdm;
        bare.card.registers[0x24910] = c.rts;
        bare.pAd->MibBucket.PdCount[0][0] = c.alarms | c.alarms << 16;

        ql5290_SmartCarrierSense(bare.pAd);
        EXPECT_EQ(c.after, (Thresholds{ctrl.CckPdBlkTh, ctrl.OfdmPdBlkTh}))
            << c.what << ": " << ctrl.CckPdBlkTh << ", " << ctrl.OfdmPdBlkTh;
        if (c.after.cck != c.before.cck) {
            EXPECT_EQ(u32(c.after.cck), bare.card.registers[0x12310] >> 1 & 0xFF) << c.what;
            EXPECT_EQ(u32(c.after.ofdm), bare.card.registers[0x1229C] >> 20 & 0x1FF) << c.what;
        }
    }
}

// Thresholds that were set before the card closed may be too high for a weak station. If they stayed, the card would
// not receive this station after the next open.
TEST(CarrierSense, EachOpenRestoresTheDefaultThresholds)
{
    OneCard card;
    ASSERT_EQ(0, card.open("vn0"));
    ASSERT_EQ(0, card.set("vn0", "SCSPd=40-40"));
    card.close("vn0");
    ASSERT_EQ(0, card.open("vn0"));
    EXPECT_EQ(146u, card.qchip.peek(0x12310) >> 1 & 0xFF);
    EXPECT_EQ(316u, card.qchip.peek(0x1229C) >> 20 & 0x1FF);
}

// Exchanges data with a station for 5 s, on a channel with many false alarms.
static void exchangeDataDespiteNoise(Testbed &testbed, Station &station, bool card_sends = true)
{
    // detected: a register. rts_sent: an offset in the band's counters
    constexpr u32 detected = 0x1020C, rts_sent = 0x100;
    Stack lan = testbed.stack("vn0");
    for (u32 i = 0; i < 50; i++) {
        testbed.qchip.poke(detected, 2000 | 2000 << 16);
        // 100 RTS frames, of which 10 were repeated
        testbed.qchip.mac->addToMibCounter(0, rts_sent, 100 | 10 << 16);
        station.sendMessage(lan.address(), "up");
        if (card_sends)
            lan.send(station.address(), "down");
        testbed.wait(100);
    }
    EXPECT_EQ(50u, lan.receivedMessages().size());
}

// False alarms are preambles that the receiver detects without a packet behind them, as on a noisy channel. The
// thresholds stay 10 dB below the signal of the weakest station, so that the card still receives its frames.
TEST(CarrierSense, ThresholdsRiseWithFalseAlarmsUnlessTheCardOnlyReceives)
{
    for (const char *radios : {"WirelessMode=9\nChannel=6\n", "DBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\n"}) {
        SCOPED_TRACE(radios);
        Testbed testbed("SSID=ci\n" + std::string(radios));
        ASSERT_EQ(0, testbed.open("vn0"));
        Station &phone = testbed.station("phone");
        phone.behaviour.dbm.fill(-80);
        ASSERT_TRUE(phone.join("ci"));
        for (const bool sends : {true, false}) {
            exchangeDataDespiteNoise(testbed, phone, sends);
            EXPECT_EQ(sends, 146 < (testbed.qchip.peek(0x12310) >> 1 & 0xFF)) << "CCK";
            EXPECT_EQ(sends, 316 < (testbed.qchip.peek(0x1229C) >> 20 & 0x1FF)) << "OFDM";
        }
    }
}

// A distant sensor joins and sends nothing yet, while a near phone exchanges data. The carrier-sense threshold for OFDM
// must stay at its default. With a higher threshold, the card would miss the sensor's first message. A lower threshold
// would only cause more false alarms.
TEST(CarrierSense, DistantStationThatHasSentNothingYetIsReceived)
{
    Testbed testbed("SSID=ci\nWirelessMode=9\nChannel=6\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    Station &phone = testbed.station("phone"), &sensor = testbed.station("sensor");
    phone.behaviour.dbm.fill(-40), sensor.behaviour.dbm.fill(-95);
    ASSERT_TRUE(sensor.join("ci") && phone.join("ci"));
    exchangeDataDespiteNoise(testbed, phone);
    EXPECT_EQ(316u, testbed.qchip.peek(0x1229C) >> 20 & 0x1FF) << "OFDM";
    Stack lan = testbed.stack("vn0");
    sensor.sendMessage(lan.address(), "alarm");
    testbed.wait(5);
    EXPECT_EQ(Texts{"alarm"}, lan.receivedMessages());
}
