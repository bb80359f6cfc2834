// The start of a test stops the access point, and the stop of the test starts it again.
#include "tests/fixtures/radar_testbed.h"
#include "tests/test_mode/ate_testbed.h"

#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mcu/cmd_register.h"
#include "ql_wifi/mcu/cmd_sta_rec.h"
#include "ql_wifi/mcu/fw_cmd.h"
#include "ql_wifi/mcu/fw_ids.h"
#include "ql_wifi/test_mode/ate_backup.h"

TEST(AteSession, ApServesStationsAfterTestFrames)
{
    AteTestbed testbed;
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("ci"));

    ASSERT_EQ(0, QL_ATEStart(testbed.pAd));
    EXPECT_TRUE(ate_running(testbed.pAd));
    testbed.band().Channel = 6;
    ASSERT_EQ(0, QL_ATESetChannel(testbed.pAd, 0, 0, 0));
    testbed.band().TxCount = 100;
    ASSERT_EQ(0, QL_ATEStartTx(testbed.pAd, 0));
    testbed.wait(500);
    EXPECT_EQ(100u, testbed.sent.size());
    EXPECT_EQ(100u, testbed.band().TxedCount);
    EXPECT_EQ(100u, testbed.band().TxDoneCount);
    ASSERT_EQ(0, QL_ATEStopTx(testbed.pAd, 0));

    ASSERT_EQ(0, QL_ATEStop(testbed.pAd));
    EXPECT_FALSE(ate_running(testbed.pAd));
    EXPECT_TRUE(phone.join("ci"));
    ASSERT_TRUE(phone.sendMessage(testbed.stack("vn0").address(), "back"));
    testbed.wait(50);
    EXPECT_EQ((Texts{"back"}), testbed.stack("vn0").receivedMessages());
}

namespace {

struct TestActivity {
    const char *what;
    Status (*start)(VSMP_ADAPTER *, u8 band);
};
constexpr TestActivity kActivities[] = {
    {"a carrier", [](VSMP_ADAPTER *pAd, u8 band) { return QL_ATEStartContinousTx(pAd, 3, band); }},
    {"a tone",
     [](VSMP_ADAPTER *pAd, u8 band) { return QL_ATEDBDCTxTone(pAd, {.Start = 1, .BandIdx = band, .Band = band}); }},
    {"frames", [](VSMP_ADAPTER *pAd, u8 band) { return QL_ATEStartTx(pAd, band); }},
    {"frames queued ahead", [](VSMP_ADAPTER *pAd, u8 band) { return QL_ATEStartTxSKB(pAd, band); }},
    {"a burst",
     [](VSMP_ADAPTER *pAd, u8 band) {
         pAd->ATECtrl.Band[band].PktTxTime = 5000;
         pAd->ATECtrl.Band[band].TxCount = 1000;
         pAd->ATECtrl.Band[band].TxMode = MODE_VHT;
         return QL_ATEStartTx(pAd, band);
     }},
    {"a sequence",
     [](VSMP_ADAPTER *pAd, u8 band) {
         const u32 lengths[] = {100, 200}, counts[] = {1'000'000, 1};
         const Status status = first_failure(QL_MPSSetParm(pAd, ATE_MPS_PARAM_PAYLOAD_LEN, band, lengths),
                                             QL_MPSSetParm(pAd, ATE_MPS_PARAM_PKT_CNT, band, counts));
         return first_failure(status, QL_MPSTxStart(pAd, band));
     }},
    {"reception", QL_ATEStartRx},
};

} // namespace

// When a test stops or starts again, the card no longer transmits or reports frames. After the stop, registers and
// resources are as before the test.
TEST(AteSession, RestartAndStopEndAllTransmissions)
{
    AteTestbed testbed(DBDC_PROFILE, {"vn0", "vn1"});
    const auto registers = [&] {
        std::vector<u32> values;
        for (u32 at : {0x20A58, 0x20A5C, 0x20B5C, 0x20A40, 0x20A44, 0x20A48, 0x20A4C, 0x20A50, 0x20A54, 0x8360, 0x8364,
                       0x8368, 0x836C, 0x20A7C, 0x4208, 0x4204})
            values.push_back(testbed.qchip.peek(at));
        return values;
    };
    const auto silent = [&](const char *what, u8 band) {
        testbed.wait(20);
        testbed.sent.clear();
        testbed.wait(20);
        EXPECT_EQ(0u, testbed.sent.size()) << what;
        EXPECT_FALSE(testbed.radio_of_band(band).test.carrier || testbed.radio_of_band(band).test.tone ||
                     testbed.radio_of_band(band).test.vectors)
            << what;
        EXPECT_TRUE(testbed.radio_of_band(band).test.sends) << what;
    };
    const auto once = [&] {
        ASSERT_EQ(0, QL_ATEStart(testbed.pAd));
        ASSERT_EQ(0, QL_ATEStop(testbed.pAd));
        testbed.wait(200);
    };
    once();
    const auto before = registers();
    const kern::Ledger ledger = testbed.kernel.ledger();
    u8 band = 0;
    for (const TestActivity &run : kActivities) {
        ASSERT_EQ(0, QL_ATEStart(testbed.pAd));
        EXPECT_EQ(0, run.start(testbed.pAd, band)) << run.what;
        testbed.wait(3);
        EXPECT_EQ(0, QL_ATEStart(testbed.pAd)) << run.what;
        EXPECT_EQ(ATE_MODE_BIT_START, testbed.band(band).Mode) << run.what;
        silent(run.what, band);
        EXPECT_EQ(0, run.start(testbed.pAd, band)) << run.what << ", again";
        testbed.wait(3);
        EXPECT_EQ(0, QL_ATEStop(testbed.pAd)) << run.what;
        EXPECT_EQ(ATE_MODE_BIT_STOP, testbed.band(band).Mode) << run.what;
        silent(run.what, band);
        testbed.wait(200);
        EXPECT_EQ(before, registers()) << run.what;
        EXPECT_EQ(ledger, testbed.kernel.ledger()) << run.what;
        band = !band; // the next activity runs on the other band
    }
}

// When the interfaces close, the test ends. When they open again, the access point works.
TEST(AteSession, InterfaceDownEndsTest)
{
    AteTestbed testbed(DBDC_PROFILE, {"vn0", "vn1"});
    for (const TestActivity &run : kActivities) {
        ASSERT_EQ(0, QL_ATEStart(testbed.pAd));
        testbed.band(1).TxMode = MODE_OFDM;
        EXPECT_EQ(0, run.start(testbed.pAd, 1)) << run.what;
        testbed.wait(3);
        EXPECT_EQ(0, testbed.close("vn1"));
        EXPECT_EQ(0, testbed.close("vn0"));
        EXPECT_FALSE(ate_running(testbed.pAd));
        ASSERT_EQ(0, testbed.open("vn0")) << run.what;
        ASSERT_EQ(0, testbed.open("vn1"));
        testbed.selectCommandInterface();
    }
    EXPECT_TRUE(testbed.station("phone").join("ci"));
    EXPECT_TRUE(testbed.station("tv").join("low"));
}

TEST(AteSession, BssStartsOnlyAfterTestStops)
{
    AteTestbed testbed("BssidNum=2\nSSID1=ci\nSSID2=guests\n");
    ASSERT_EQ(0, QL_ATEStart(testbed.pAd));
    const auto up = [&] {
        const auto &bsses = testbed.qchip.state.bsses;
        return std::count_if(bsses.begin(), bsses.end(), [](const chip::Bss &bss) { return bss.active; });
    };
    ASSERT_EQ(0, QL_ATEStop(testbed.pAd));
    EXPECT_EQ(1, up()) << "the other one is closed";
    ASSERT_EQ(0, QL_ATEStart(testbed.pAd));
    EXPECT_EQ(0, testbed.set("vn0", "SSID=home"));
    EXPECT_EQ(0, testbed.open("vn1"));
    EXPECT_EQ(0, testbed.close("vn1"));
    EXPECT_EQ(0, testbed.open("vn1"));
    testbed.wait(100);
    EXPECT_EQ(0, up());
    EXPECT_TRUE(ate_running(testbed.pAd));
    testbed.selectCommandInterface();
    ASSERT_EQ(0, QL_ATEStop(testbed.pAd));
    EXPECT_EQ(2, up());
    EXPECT_TRUE(testbed.station("phone").join("home"));
    EXPECT_TRUE(testbed.station("tv").join("guests"));
}

TEST(AteSession, StartFailsForUnknownInterfaceType)
{
    AteTestbed testbed;
    testbed.pAd->OS_Handle->ioctl_if_type = 0x800;
    const u64 commands = testbed.qchip.firmware->commands_with_reply;
    EXPECT_NE(0, QL_ATEStart(testbed.pAd));
    EXPECT_EQ(commands, testbed.qchip.firmware->commands_with_reply);
    EXPECT_TRUE(testbed.station("phone").join("ci"));
    EXPECT_EQ(0, QL_ATEStop(testbed.pAd)) << "there is none to stop";
    EXPECT_TRUE(testbed.station("phone").joined());
}

// The 2.4 GHz band has only a client link. Without a BSS on its band, the link has no PHY mode and can't use the radio.
// The test must start nevertheless.
TEST(AteSession, SendsOnBothBandsIfAllBssesAreOn5GHz)
{
    AteTestbed testbed("SSID=ci\nDBDC_MODE=1\nWirelessMode=14\nChannel=36\n");
    ASSERT_EQ(0, QL_ATEStart(testbed.pAd));
    for (const u8 band : {0, 1}) {
        testbed.band(band).TxCount = 10;
        EXPECT_EQ(0, QL_ATEStartTx(testbed.pAd, band));
        testbed.wait(100);
        EXPECT_EQ(10u, testbed.sent.size());
        EXPECT_EQ(10, std::ranges::count(testbed.sent, band, [](const auto &frame) { return frame.how.band; }));
        testbed.sent.clear();
    }
    EXPECT_EQ(0, QL_ATEStop(testbed.pAd));
    EXPECT_TRUE(testbed.station("phone").join("ci"));
}

// The test's thread can't be created: both BSSs go on, each on its band.
TEST(AteSession, FailedStartKeepsApRunning)
{
    AteTestbed testbed(DBDC_PROFILE, {"vn0", "vn1"});
    testbed.kernel.faults.thread = 1;
    EXPECT_NE(0, QL_ATEStart(testbed.pAd));
    EXPECT_FALSE(ate_running(testbed.pAd));
    for (const u8 bss : {0, 1})
        EXPECT_TRUE(HcIsRadioAcq(&testbed.pAd->ApCfg.MBSSID[bss].wdev)) << int(bss);
    EXPECT_TRUE(testbed.station("phone").join("ci"));
    EXPECT_TRUE(testbed.station("tv").join("low"));
}

// Some DMA mappings fail while the test stops, so some commands don't reach the firmware. If the stop still reports
// success, both bands must work. Otherwise, they must work after the interfaces have closed and opened.
TEST(AteSession, StopReportsFailedDmaMappingOrRestoresBothBands)
{
    AteTestbed testbed(DBDC_PROFILE, {"vn0", "vn1"});
    Station &phone = testbed.station("phone"), &tv = testbed.station("tv");
    kern::Faults &faults = testbed.kernel.faults;
    u64 mappings = 1;
    for (u64 n = 1; n <= mappings; n += 10) {
        ASSERT_EQ(0, QL_ATEStart(testbed.pAd)) << n;
        faults = {.mapping = n, .consecutive_failures = 12};
        const bool stopped = QL_ATEStop(testbed.pAd) == 0;
        mappings = faults.mappings;
        faults = {};
        if (!stopped) {
            for (const char *device : {"vn0", "vn1"})
                EXPECT_EQ(0, testbed.close(device)) << n;
            for (const char *device : {"vn0", "vn1"})
                ASSERT_EQ(0, testbed.open(device)) << n;
            testbed.selectCommandInterface();
        }
        EXPECT_TRUE(phone.join("ci")) << n;
        EXPECT_TRUE(tv.join("low")) << n;
    }
    testbed.qchip.firmware->refusals.clear(); // refused commands that depended on a lost command
}

// During a CAC, the firmware lets the band send nothing. The start of a test ends the CAC, so that test frames are
// sent. The stop of the test begins a new CAC.
TEST(AteSession, CacIsRestartedAfterTest)
{
    AteTestbed testbed(
        "SSID=ci\nWirelessMode=14\nChannel=60\nCountryRegionABand=7\nIEEE80211H=1\nDfsEnable=1\nHT_BW=0\n");
    ASSERT_EQ(RD_SILENCE_MODE, testbed.pAd->Dot11_H.RDMode);
    ASSERT_EQ(0, QL_ATEStart(testbed.pAd));
    testbed.band().TxCount = 5;
    testbed.band().Channel = 60;
    EXPECT_EQ(0, QL_ATESetChannel(testbed.pAd, 0, 0, 1));
    EXPECT_EQ(0, QL_ATEStartTx(testbed.pAd, 0));
    testbed.wait(20);
    EXPECT_EQ(5u, testbed.sent.size());
    ASSERT_EQ(0, QL_ATEStop(testbed.pAd));
    EXPECT_EQ(RD_SILENCE_MODE, testbed.pAd->Dot11_H.RDMode);
    testbed.wait(70'000);
    EXPECT_TRUE(testbed.station("phone").join("ci"));
}

// After radar, the access point switches to another channel that may have radar, and frames for its station wait in the
// chip. The start of a test must not send them before a CAC, even if the firmware refuses to switch the radio off
// first.
TEST(AteSession, NoFrameIsSentOnDfsChannelBeforeCac)
{
    constexpr struct {
        const char *region; // in region 22, all channels may have radar
        u32 refused;        // number of commands to switch the radio off that the firmware refuses
    } cases[] = {{"7", 0}, {"22", 0}, {"7", 1}, {"7", 2}};
    for (const auto &[region, refused] : cases) {
        bool is_silent = false;
        for (u64 seed = 1; !is_silent && seed < 20; seed++) { // the seed chooses the new channel
            RadarTestbed testbed(std::string("SSID=ci\nWirelessMode=14\nChannel=100\nIEEE80211H=1\nDfsEnable=1\n"
                                             "RDRegion=FCC\nCountryRegionABand=") +
                                     region + "\n",
                                 0, {.seed = seed});
            testbed.open("vn0");
            testbed.waitSeconds(70);
            Station &phone = testbed.station("phone");
            EXPECT_TRUE(phone.join("ci"));
            testbed.radar();
            for (u32 i = 0; i < 100; i++) {
                testbed.stack("vn0").send(phone.address(), "are you there?");
                testbed.wait(100);
            }
            is_silent = is_5g_dfs_channel(testbed.channel());
            testbed.qchip.data->air_us = 10'000; // a busy channel: frames leave the chip late
            if (refused)
                testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_PM_STATE_CTRL, {.times = refused, .status = 1});
            EXPECT_EQ(is_silent && refused == 2, testbed.set("vn0", "ATE=ATESTART") != 0) << refused;
            testbed.wait(1000);
            EXPECT_EQ("", testbed.wrong) << region << " " << refused;
        }
        EXPECT_TRUE(is_silent);
    }

    // A client link may not send probe requests before the CAC either. Here the second 80 MHz segment may have radar.
    RadarTestbed testbed("SSID=ci\nWirelessMode=14\nChannel=149\nCountryRegionABand=7\nIEEE80211H=1\nDfsEnable=1\n"
                         "RDRegion=FCC\nHT_BW=1\nVHT_BW=3\nVHT_Sec80_Channel=106\nApCliEnable=1\nApCliSsid=nowhere\n");
    EXPECT_EQ((std::pair{0, 0}), (std::pair{testbed.open("vn0"), testbed.open("apcli0")}));
    testbed.waitSeconds(2);
    EXPECT_EQ(0, testbed.set("vn0", "ATE=ATESTART"));
    EXPECT_EQ("", testbed.wrong.substr(0, 60));
}

// Beamforming tests write registers. In the firmware, they also create MAC addresses, BSSs and stations, with indices
// that the access point itself needs after the test.
TEST(AteSession, StopRemovesTestBssesAndRestoresRegisters)
{
    AteTestbed testbed(DBDC_PROFILE, {"vn0", "vn1"});
    VSMP_ADAPTER *pAd = testbed.pAd;
    constexpr u8 addr[ADDR_LEN] = {0x00, 0x22, 0x22, 0x22, 0x22, 0x22};
    constexpr u32 golden = 0x82070280, frequency = 0x81021234;
    testbed.qchip.pokeAt(golden, 0x1234);
    testbed.qchip.pokeAt(frequency, 0x5678);
    constexpr u32 power_of_each_path[] = {0x10D04, 0x11D04, 0x10D18, 0x11D18, 0x10A08, 0x11A08};
    for (const u32 offset : power_of_each_path)
        testbed.qchip.poke(offset, offset + 1);
    ASSERT_EQ(0, QL_ATEStart(pAd));
    EXPECT_EQ(0, QL_ATESetTSSI(pAd, 2, FALSE) | QL_ATESetDPD(pAd, 2, FALSE));
    for (u8 band : {0, 1}) {
        const u8 own_mac = band ? 17 : 0;
        ASSERT_EQ(0, QL_ATEDevInfoUpdate(pAd, band, own_mac, addr));
        ASSERT_EQ(0, QL_ATEBssInfoUpdate(pAd, own_mac, band, addr));
        ate_mark_station_for_cleanup(pAd, u8(1 + band));
        ASSERT_EQ(0, CmdExtStaRecUpdate(pAd, {.BssIndex = band,
                                              .WlanIdx = u8(1 + band),
                                              .ConnectionState = STA_REC_STATE_CONNECT,
                                              .EnableFeature = STA_REC_BASIC,
                                              .IsNewSta = TRUE}));
    }
    for (int twice = 0; twice < 2; twice++) { // the second call must not replace the value that the first one saved
        EXPECT_EQ(0, QlTestModeBkCr(pAd, golden, ATE_BK_TYPE_MAC));
        EXPECT_EQ(0, QlTestModeBkCr(pAd, frequency, ATE_BK_TYPE_HIF));
        testbed.qchip.pokeAt(golden, 1);
        EXPECT_EQ(0, CmdIOWrite32(pAd, frequency, 2));
    }
    pAd->ATECtrl.ManualFreqSet = 1;
    EXPECT_EQ(0, QL_ATEStop(pAd));
    EXPECT_EQ(0x1234u, testbed.qchip.peekAt(golden));
    EXPECT_EQ(0x5678u, testbed.qchip.peekAt(frequency));
    for (const u32 offset : power_of_each_path)
        EXPECT_EQ(offset + 1, testbed.qchip.peek(offset));
    EXPECT_TRUE(testbed.station("phone").join("ci"));
    EXPECT_TRUE(testbed.station("tv").join("low"));
}

// The radio may be off before a test, by command or because of heat. The test switches the radio on, since a good card
// would fail otherwise. After the test the radio is off again, unless a command has switched it on meanwhile.
TEST(AteSession, SendsFramesEvenIfRadioWasOff)
{
    AteTestbed testbed(DBDC_PROFILE, {"vn0", "vn1"});
    constexpr air::Address receiver{0x00, 0x11, 0x22, 0xAA, 0xBB, 0xCC};
    for (const char *meanwhile : {"", "RadioOn=1"}) {
        ASSERT_EQ(0, testbed.set("vn0", "RadioOn=0"));
        u32 frames = 0;
        testbed.air.tap = [&](const air::Frame &frame) { frames += frame.address(1) == receiver; };
        EXPECT_EQ(0, testbed.set("vn0", "ATE=ATESTART,ATECHANNEL=11,ATETXCNT=20,ATE=TXFRAME"));
        testbed.wait(50);
        testbed.air.tap = nullptr;
        EXPECT_EQ(20u, frames);
        EXPECT_TRUE(!*meanwhile || testbed.set("vn0", meanwhile) == 0);
        EXPECT_EQ(0, testbed.set("vn0", "ATE=ATESTOP"));
        EXPECT_EQ(*meanwhile != 0, testbed.qchip.state.bands[0].on);
    }
    EXPECT_TRUE(testbed.station("phone").join("ci"));
    EXPECT_TRUE(testbed.station("tv").join("low"));
}

// A test starts while a channel switch is being announced. The station is disconnected, and after the test the BSS
// works at once.
TEST(AteSession, StartsDuringCsaCountdown)
{
    AteTestbed testbed(
        "SSID=ci\nWirelessMode=14\nChannel=36\nCountryRegionABand=7\nIEEE80211H=1\nCSPeriod=10\nHT_BW=0\n");
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    ASSERT_EQ(0, testbed.set("vn0", "Channel=44"));
    testbed.wait(300);
    ASSERT_EQ(0, QL_ATEStart(testbed.pAd));
    EXPECT_FALSE(phone.joined());
    testbed.wait(1000);
    ASSERT_EQ(0, QL_ATEStop(testbed.pAd));
    EXPECT_TRUE(phone.join("ci"));
}

// If continuous transmission can't be stopped, the test goes on and the access point stays off. The next stop can end
// the test.
TEST(AteSession, StopFailsWhileContinuousTxCannotBeStopped)
{
    AteTestbed testbed;
    ASSERT_EQ(0, QL_ATEStart(testbed.pAd));
    ASSERT_EQ(0, QL_ATEStartContinousTx(testbed.pAd, 3, 0));
    testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_RF_TEST, {.times = 1000, .status = 1});
    EXPECT_NE(0, QL_ATEStop(testbed.pAd));
    EXPECT_TRUE(ate_running(testbed.pAd));
    testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_RF_TEST, {});
    EXPECT_EQ(0, QL_ATEStop(testbed.pAd));
    EXPECT_FALSE(testbed.radio_of_band(0).test.carrier);
    EXPECT_TRUE(testbed.station("phone").join("ci"));
}

TEST(AteSession, LostContinuousTxStopIsRetried)
{
    AteTestbed testbed;
    ASSERT_EQ(0, QL_ATEStart(testbed.pAd));
    ASSERT_EQ(0, QL_ATEStartContinousTx(testbed.pAd, 3, 0));
    ASSERT_TRUE(testbed.radio_of_band(0).test.carrier);
    testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_RF_TEST, {.times = 1, .mute = true, .status = 1});
    EXPECT_EQ(0, QL_ATEStop(testbed.pAd));
    EXPECT_FALSE(testbed.radio_of_band(0).test.carrier);
}

// The firmware may not know the command for the EEPROM image. An interface opens nevertheless, so a test must also stop
// without an error.
TEST(AteSession, StopSucceedsWithoutEepromImageCommand)
{
    AteTestbed card;
    card.qchip.firmware->setReplyQuirk(EXT_CMD_ID_EFUSE_BUFFER_MODE, {.status = FW_STATUS_UNSUPPORTED});
    ASSERT_EQ(0, card.set("vn0", "ATE=ATESTART"));
    EXPECT_EQ(0, card.set("vn0", "ATE=ATESTOP"));
    card.qchip.firmware->refusals.clear();
}
