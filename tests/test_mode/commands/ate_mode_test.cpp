// The private command "ATE=...": starts and stops tests, transmissions and calibrations.
#include "tests/test_mode/commands/ate_dual_band_testbed.h"

constexpr u8 RF_TEST = 0x04, CHANNEL_SWITCH = 0x08;

TEST(AteMode, ApServesStationsAfterTestOnEachBand)
{
    AteDualBandTestbed testbed;
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    ASSERT_TRUE(testbed.runCommands(0, "ATE=ATESTART"));
    for (const u8 band : {0, 1}) {
        ASSERT_TRUE(testbed.runCommands(band, band ? "ATECHANNEL=100:1" : "ATECHANNEL=11"));
        EXPECT_EQ(band ? 100 : 11, testbed.qchip.state.bands[band].control_channel);
        EXPECT_TRUE(testbed.runCommands(band, "ATETXMODE=2,ATETXMCS=7,ATETXLEN=500,ATETXCNT=100,ATE=TXFRAME"));
        testbed.wait(500);
        EXPECT_EQ(100u, testbed.band(band).TxDoneCount);
        EXPECT_TRUE(testbed.runCommands(band, "ATE=TXSTOP,ATE=RXFRAME"));
    }
    EXPECT_TRUE(testbed.runCommands(1, "ATE=ATESTOP"));
    ASSERT_TRUE(phone.join("ci"));
    ASSERT_TRUE(phone.sendMessage(testbed.stack("vn0").address(), "back"));
    testbed.wait(50);
    EXPECT_EQ((Texts{"back"}), testbed.stack("vn0").receivedMessages());
}

TEST(AteMode, AteCommandIsIgnoredInWrongTestState)
{
    AteDualBandTestbed testbed;
    const auto does_nothing = [&](u8 band, const std::string &mode) {
        testbed.kernel.log.clear();
        EXPECT_TRUE(testbed.runCommands(band, "ATE=" + mode));
        return testbed.kernel.logged("do nothing(param = (" + mode + ")");
    };
    for (const char *mode : {"ATESTOP", "APSTART", "TXFRAME", "TXCONT", "RXSELFTEST", "PATRIM-1", "nonsense", ""})
        EXPECT_TRUE(does_nothing(0, mode)) << mode;
    EXPECT_FALSE(does_nothing(1, "APSTOP"));
    for (const char *mode : {"ATESTART", "APSTOP", "PRECAL", "PRECALTX", "PATRIM"})
        EXPECT_TRUE(does_nothing(0, mode)) << mode;

    testbed.pAd->E2pAccessMode = E2P_BIN_MODE; // a card that can store calibration results
    EXPECT_TRUE(testbed.runCommands(0, "ATE=PRECALTX-1"));
    EXPECT_TRUE(testbed.kernel.logged("Cal Id = 1, ChGrpId = 1"));
    EXPECT_TRUE(testbed.runCommands(0, "ATE=PRECAL-0"));
    EXPECT_TRUE(testbed.kernel.logged("Cal Id = 0, ChGrpId = 0"));
    EXPECT_TRUE(testbed.runCommands(0, "ATE=PATRIM-11223344-5-6-7-8"));
    EXPECT_EQ(0x44, testbed.pAd->e2p_buffer[824]);
    EXPECT_EQ(0x11, testbed.pAd->e2p_buffer[827]);
}

TEST(AteMode, ContinuousTxStartsAndStopsOnlyOnItsBand)
{
    AteDualBandTestbed testbed;
    ASSERT_TRUE(testbed.runCommands(0, "ATE=ATESTART"));
    chip::Firmware &firmware = *testbed.qchip.firmware;
    const auto carrier = [&](u8 band) { return firmware.asked.bands[band].test.carrier; };

    firmware.setReplyQuirk(RF_TEST, {.times = 1, .status = 1});
    EXPECT_FALSE(testbed.runCommands(1, "ATE=TXCONT"));
    EXPECT_EQ(ATE_MODE_BIT_START, testbed.band(1).Mode);
    EXPECT_TRUE(testbed.runCommands(1, "ATE=TXCONT"));
    EXPECT_EQ(0x0Bu, testbed.band(1).Mode);
    EXPECT_TRUE(carrier(1) && !carrier(0));
    EXPECT_TRUE(testbed.runCommands(0, "ATE=TXCONTSTOP"));
    EXPECT_TRUE(carrier(1));
    // A second ATESTART stops all transmissions if the command's own band transmits, and otherwise does nothing.
    EXPECT_TRUE(testbed.runCommands(0, "ATE=ATESTART"));
    EXPECT_TRUE(carrier(1));
    EXPECT_TRUE(testbed.runCommands(1, "ATE=ATESTART"));
    EXPECT_FALSE(carrier(1));

    // When continuous transmission starts, some test frames are still in the chip. No new test frames may follow them.
    EXPECT_TRUE(testbed.runCommands(0, "ATETXCNT=0,ATE=TXFRAME"));
    testbed.wait(20);
    EXPECT_TRUE(testbed.runCommands(0, "ATE=TXSTOP,ATE=TXCONT"));
    EXPECT_EQ(0u, testbed.band(0).TxedCount);
    testbed.wait(50);
    EXPECT_EQ(0u, testbed.band(0).TxedCount);
    EXPECT_TRUE(testbed.runCommands(0, "ATE=ATESTOP"));
    EXPECT_FALSE(carrier(0));
}

TEST(AteMode, ExtendedCommandsUseBandInParameters)
{
    AteDualBandTestbed testbed;
    ASSERT_TRUE(testbed.runCommands(0, "ATE=ATESTART"));
    // The band is a parameter, so the interface of the command doesn't matter.
    EXPECT_FALSE(testbed.runCommands(0, "ATECHANNELEXT=1:42:0:2:2:0:0"));
    EXPECT_FALSE(testbed.runCommands(0, "ATECHANNELEXT=2:42:0:2:2:0:0:1"));
    EXPECT_TRUE(testbed.runCommands(0, "ATECHANNELEXT=1:42:0:2:1:1:0:1"));
    const chip::Band &tuned = testbed.qchip.state.bands[1];
    EXPECT_EQ((std::vector<int>{40, 42}), (std::vector<int>{tuned.control_channel, tuned.central_channel}));
    EXPECT_EQ(BW_80, testbed.band(1).BW);
    EXPECT_EQ(BW_40, testbed.band(1).PerPktBW);

    testbed.qchip.firmware->setReplyQuirk(CHANNEL_SWITCH, {.times = 1, .status = 1});
    // a refused channel switch is an error: later measurements would be made on another channel
    EXPECT_FALSE(testbed.runCommands(1, "ATECHANNEL=36:1"));

    EXPECT_FALSE(testbed.runCommands(0, "ATESTARTTXEXT=0:10:2:32:0:0:0:0:0:1:9:0:1:0")); // MCS 32 needs 40 MHz
    EXPECT_TRUE(testbed.runCommands(0, "ATESTARTTXEXT=1:10:4:8:20:0:1:0:0:1:9:1:1:1"));
    testbed.wait(100);
    EXPECT_EQ(10u, testbed.band(1).TxDoneCount);
    EXPECT_EQ(0u, testbed.band(0).TxDoneCount);
}

// A scan during a test would move the radio to another channel. A scan that is postponed until the test ends would
// interrupt the BSS.
TEST(AteMode, ScanAndChannelSelectionAreRefusedDuringTest)
{
    AteDualBandTestbed testbed;
    ASSERT_TRUE(testbed.runCommands(0, "ATE=ATESTART,ATECHANNEL=11"));
    for (const char *command :
         {"AP2040Rescan=1", "SiteSurvey=", "AutoChannelSel=1", "AutoChannelSel=3", "PartialScan=1"})
        EXPECT_FALSE(testbed.runCommands(0, command)) << command;
    testbed.wait(5000);
    EXPECT_EQ(11, testbed.qchip.state.bands[0].control_channel);
    EXPECT_TRUE(testbed.runCommands(0, "ATE=ATESTOP"));
    testbed.wait(5000);
    testbed.expectStationsCanJoin();
}
