#include "tests/test_mode/commands/ate_dual_band_testbed.h"

#include <filesystem>
#include <fstream>

TEST(AteCommands, SetFieldsOfTheirBandOrRejectValue)
{
    AteDualBandTestbed testbed;
    ASSERT_TRUE(testbed.runCommands(0, "ATE=ATESTART"));
    ATE_CTRL &test = testbed.pAd->ATECtrl;
    const auto item = [](const ATE_BAND_INFO &band, u32 idx) {
        return band.Mps.mps_setting ? s64(band.Mps.mps_setting[idx].pkt_len) : -1;
    };
    const struct {
        const char *command;
        bool taken;
        s64 value;
        std::function<s64(ATE_BAND_INFO &)> stored;
    } cases[] = {
        {"ATETXLEN=800", true, 800, [](auto &band) { return band.TxLength; }},
        {"ATETXCNT=0", true, 0xFFFFFFFF, [](auto &band) { return band.TxCount; }},
        {"ATEVHTNSS=2", true, 2, [](auto &band) { return band.Nss; }},
        {"ATETXSTBC=1", true, 1, [](auto &band) { return band.Stbc; }},
        {"ATETXSTBC=2", false, 1, [](auto &band) { return band.Stbc; }},
        {"ATETXGI=3", false, 0, [](auto &band) { return band.Sgi; }},
        {"ATETXMODE=0,ATETXMCS=9", true, 9, [](auto &band) { return band.Mcs; }},
        {"ATETXMCS=4", false, 9, [](auto &band) { return band.Mcs; }},
        {"ATETXMODE=2,ATETXMCS=32", true, 32, [](auto &band) { return band.Mcs; }},
        {"ATETXMODE=4,ATETXMCS=10", false, 32, [](auto &band) { return band.Mcs; }},
        {"ATETXBW=6", true, BW_160, [](auto &band) { return band.PerPktBW; }},
        {"ATETXBW=6", true, BW_8080, [](auto &band) { return band.BW; }},
        {"ATEDUTYCYCLE=100", true, 100, [](auto &band) { return band.DutyCycle; }},
        {"ATEDUTYCYCLE=-1", false, 100, [](auto &band) { return band.DutyCycle; }},
        {"ATEPKTTXTIME=", false, 0, [](auto &band) { return band.PktTxTime; }},
        {"ATETXANT=1:5", true, 0x80000005, [](auto &band) { return u32(band.TxAntennaSel); }},
        {"ATETXANT=0:7", true, 0x80000005, [](auto &band) { return u32(band.TxAntennaSel); }},
        {"ATERXANT=3", true, 3, [](auto &band) { return band.RxAntennaSel; }},
        {"ATEPowerDropLevel=101", false, 100, [](auto &band) { return band.PowerPercent; }},
        {"ATEMPSLEN=3:100:200", false, -1, [=](auto &band) { return item(band, 1); }},
        {"ATEMPSLEN=1073741825:1:2", false, -1, [=](auto &band) { return item(band, 1); }},
        {"ATEMPSLEN=2:100::200:300", true, 200, [=](auto &band) { return item(band, 2); }},
        {"ATELOGDUMP=4", false, 0, [](auto &) { return 0; }},
        {"ATELOGDUMP=3", true, 0, [](auto &) { return 0; }},
        {"ATETXSOUNDING=1", false, 0, [](auto &) { return 0; }},
        {"ADCDump=", true, 0, [](auto &) { return 0; }},
    };
    for (const auto &c : cases)
        for (const u8 band : {0, 1}) {
            EXPECT_EQ(c.taken, testbed.runCommands(band, c.command)) << c.command << " of band " << int(band);
            EXPECT_EQ(c.value, c.stored(test.Band[band])) << c.command << " of band " << int(band);
        }

    // On any interface, these commands set the power of the whole card, and the frame of the first band.
    EXPECT_TRUE(testbed.runCommands(1, "ATETXPOW1=-3,ATEPAYLOAD=5a,ATEFIXEDPAYLOAD=0,ATEBSSID=00:01:02:03:04:05"));
    EXPECT_TRUE(testbed.runCommands(1, "ATETXPOW1=0")); // a power of 0 sends no command, so the chip keeps its power
    EXPECT_EQ(-3, test.TxPower[1]);
    EXPECT_EQ(0x5A, test.Band[0].Payload[0]);
    EXPECT_EQ(2u, test.Band[0].FixedPayload);
    EXPECT_EQ(5, test.Band[0].Addr2[5]);
    EXPECT_FALSE(testbed.runCommands(0, "ATEPAYLOAD=5"));
    EXPECT_FALSE(testbed.runCommands(0, "ATEBSSID=00:01:02:03:04:0g"));
}

TEST(AteCommands, PowerControlFeaturesAreSwitchedPerBand)
{
    AteDualBandTestbed testbed;
    ASSERT_TRUE(testbed.runCommands(0, "ATE=ATESTART"));
    const struct {
        const char *command;
        u8 function;
    } cases[] = {
        {"ATETSSI=", 5}, {"ATETempComp=", 8}, {"ATESINGLESKU=", 24}, {"ATEPowerPercent=", 25}, {"ATEBFBackoff=", 26}};
    for (const auto &c : cases)
        for (const u8 band : {0, 1}) {
            EXPECT_TRUE(testbed.runCommands(band, c.command + std::to_string(2 + band)));
            testbed.wait(1);
            const chip::Block &told = testbed.qchip.firmware->asked.test_functions[c.function];
            EXPECT_EQ((std::vector<u8>{u8(2 + band), band}), (std::vector<u8>{told.at(4), told.at(5)})) << c.command;
        }
    for (const u8 band : {0, 1}) {
        EXPECT_EQ(2 + band, testbed.pAd->TestSkuOn[band]);
        EXPECT_EQ(2 + band, testbed.band(band).BFBackoffEn);
    }
}

TEST(AteCommands, AddressCommandsReachChipOnlyDuringTest)
{
    AteDualBandTestbed testbed;
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    EXPECT_TRUE(testbed.runCommands(0, "ATEDA=00:11:22:33:44:55,ATESA=00:11:22:33:44:66"));
    ASSERT_TRUE(phone.sendMessage(testbed.stack("vn0").address(), "still here"));
    testbed.wait(50);
    EXPECT_EQ((Texts{"still here"}), testbed.stack("vn0").receivedMessages());

    ASSERT_TRUE(testbed.runCommands(0, "ATE=ATESTART,ATEDA=00:11:22:33:44:55,ATESA=00:11:22:33:44:66"));
    EXPECT_FALSE(testbed.runCommands(0, "ATEDA=22:11:22:33:44:55-9"));
    EXPECT_EQ(0, testbed.pAd->ATECtrl.Band[0].Addr1[0]) << "a refused one";
    EXPECT_EQ((chip::Address{0x00, 0x11, 0x22, 0x33, 0x44, 0x55}), testbed.qchip.state.stations[1].address);
    EXPECT_EQ((chip::Address{0x00, 0x11, 0x22, 0x33, 0x44, 0x66}), testbed.qchip.state.own_macs[0].address);
    ASSERT_TRUE(testbed.runCommands(0, "ATE=ATESTOP"));
    EXPECT_TRUE(phone.join("ci"));
}

TEST(AteCommands, RadioCommandsAreRefusedWithoutTest)
{
    AteDualBandTestbed testbed; // its destructor reports lost memory
    for (const u8 band : {0, 1}) {
        const u8 before = testbed.qchip.state.bands[band].control_channel;
        EXPECT_FALSE(testbed.runCommands(band, "ATECHANNEL=44:1"));
        EXPECT_EQ(before, testbed.qchip.state.bands[band].control_channel);
        EXPECT_FALSE(testbed.runCommands(band, "ATE=TXFRAME,ATETXEBF=1"));
        EXPECT_FALSE(testbed.runCommands(band, "ATEIPG=200")) << "stations would be answered too late";
        EXPECT_FALSE(testbed.runCommands(band, "ATEMACTRX=2:0"));
        testbed.wait(1);
        EXPECT_TRUE(testbed.qchip.data->isReceiverOn(band));
        EXPECT_FALSE(testbed.runCommands(band, "ATEDEQCNT=0")) << "no test would send any more";
        EXPECT_TRUE(testbed.runCommands(band, "ATEMPSLEN=2:100:200,ATELOGEN=1"));
    }
    EXPECT_TRUE(testbed.runCommands(0, "ATE=ATESTART,ATE=ATESTOP"));
    EXPECT_TRUE(testbed.runCommands(1, "ATEMPSLEN=2:100:200,ATELOGEN=1"));
}

// ATESTART must remove a sequence that was set before. Otherwise, a new sequence with more items would be refused.
TEST(AteCommands, StartRemovesEarlierSequencesAndLogs)
{
    AteDualBandTestbed testbed;
    for (const u8 band : {0, 1})
        EXPECT_TRUE(testbed.runCommands(band, "ATEMPSLEN=2:100:200,ATELOGEN=1"));
    ASSERT_TRUE(testbed.runCommands(0, "ATE=ATESTART"));
    for (const u8 band : {0, 1})
        EXPECT_TRUE(testbed.runCommands(band, "ATEMPSLEN=3:100:200:300")) << u32(band);
    EXPECT_TRUE(testbed.runCommands(0, "ATELOGDUMP=1"));
    EXPECT_FALSE(testbed.kernel.logged("DUMP START"));
}

TEST(AteCommands, ShowPrintsSettingsOfRequestedBand)
{
    AteDualBandTestbed testbed;
    ASSERT_TRUE(testbed.runCommands(0, "ATE=ATESTART,ATETXPOW3=9,ATETXLEN=100"));
    const auto shows = [&](u8 band, const char *value, const char *line) {
        testbed.kernel.log.clear();
        EXPECT_EQ(*value != 0, testbed.runCommands(band, std::string("ATESHOW=") + value));
        return testbed.kernel.logged(line);
    };
    EXPECT_TRUE(shows(0, "0", "TxLength = 100"));
    EXPECT_TRUE(shows(1, "0", "TxLength = 1024"));
    EXPECT_TRUE(shows(0, "0", "Payload = 0xaa"));
    EXPECT_FALSE(shows(1, "0", "Payload = 0xaa"));
    EXPECT_TRUE(shows(1, "0", "TxPower3 = 9"));
    EXPECT_FALSE(shows(0, "0", "wcid_ref="));
    EXPECT_TRUE(shows(0, "1:2", "wcid_ref="));
    EXPECT_TRUE(shows(0, "", "No parameters!!"));
}

TEST(AteCommands, OnlyCompleteEepromFileIsLoaded)
{
    AteDualBandTestbed testbed;
    const std::filesystem::path folder = std::filesystem::path(testbed.root) / "etc/wireless/VS5460AP";
    std::filesystem::create_directories(folder);
    const auto write = [&](std::size_t length) {
        std::ofstream(folder / "e2p.bin", std::ios::binary) << std::string(length, '\x5A');
    };
    const u8 before = testbed.pAd->e2p_buffer[300];
    EXPECT_FALSE(testbed.runCommands(0, "ATELDE2P=1")); // there is no file yet
    write(1023);
    EXPECT_FALSE(testbed.runCommands(0, "ATELDE2P=1"));
    EXPECT_EQ(before, testbed.pAd->e2p_buffer[300]);
    write(1024);
    EXPECT_FALSE(testbed.runCommands(0, "ATELDE2P=0"));
    EXPECT_TRUE(testbed.runCommands(0, "ATELDE2P=1,ATERE2P=1"));
    EXPECT_EQ(0x5A, testbed.pAd->e2p_buffer[511]);
    EXPECT_NE(0x5A, testbed.pAd->e2p_buffer[512]);
}
