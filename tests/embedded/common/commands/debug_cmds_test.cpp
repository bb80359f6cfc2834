// Private commands and ioctls for debugging: registers, counters, scan results, low-power mode, and recovery of the
// MAC.
#include "tests/fixtures/testbed.h"

#include "ql_wifi/hw_ctrl/access/registers.h"

#include "platform/air/access_point.h"
#include "platform/chip/data_path.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>
#include <linux/wireless.h>

struct DebugCommands : testing::Test {
    Testbed testbed{"SSID=ci\nWirelessMode=9\nChannel=6\n"};
    u8 *user = testbed.kernel.mapUserMemory(4096, 4096, 4096);
    DebugCommands() { EXPECT_EQ(0, testbed.open("vn0")); }
    ~DebugCommands() override { testbed.kernel.unmapUserMemory(user); }

    enum : int { MAC = 0x8BE5, SURVEY = 0x8BED, RX = 0x8BFB };
    std::string runIoctl(int number, const std::string &text, int result = 0)
    {
        std::copy(text.begin(), text.end(), user);
        iwreq request{};
        request.u.data = {.pointer = user, .length = u16(text.size())};
        EXPECT_EQ(result, testbed.kernel.ioctl("vn0", number, request)) << text;
        return result ? "" : std::string(reinterpret_cast<char *>(user), request.u.data.length);
    }
};

TEST_F(DebugCommands, RegistersAreReadAndWrittenWithinBounds)
{
    EXPECT_EQ("[0x21010]:00001234  ", runIoctl(MAC, "21010=1234"));
    EXPECT_EQ("[0x21010]:00001234  ", runIoctl(MAC, " 21010"));
    EXPECT_EQ("", runIoctl(MAC, "0x21010"));
    const std::string all = runIoctl(MAC, "0-ffffffff");
    EXPECT_GE(1024u, all.size());
    EXPECT_EQ("  ", all.substr(all.size() - 2)) << "ends with a whole entry";
}

TEST_F(DebugCommands, SiteSurveyListsAccessPoints)
{
    EXPECT_EQ("No BssInfo\n", runIoctl(SURVEY, ""));
    const air::Bytes reports_beacons = {70, 5, 0x70, 0, 0, 0, 0};
    air::AccessPoint next_door(testbed.air, 11, air::makeBeacon({2, 0, 0, 0, 0, 9}, "next door", 11));
    air::AccessPoint opposite(testbed.air, 1, air::makeBeacon({2, 0, 0, 0, 0, 8}, "opposite", 1, reports_beacons));
    air::AccessPoint far(testbed.air, 6, air::makeBeacon({2, 0, 0, 0, 0, 7}, "far", 6), 100, -92);
    EXPECT_EQ(0, testbed.set("vn0", "SiteSurvey="));
    const std::string table = runIoctl(SURVEY, "0");
    const auto row = [&](const char *of) {
        const std::size_t at = table.find(of);
        return at == std::string::npos ? "" : table.substr(at, table.find('\n', at) - at);
    };
    EXPECT_NE(std::string::npos, row("next door").find("02:00:00:00:00:09")) << table;
    EXPECT_TRUE(row("next door").ends_with(" NO    ")) << table;
    EXPECT_TRUE(row("opposite").ends_with(" YES   ")) << table;
    EXPECT_NE(std::string::npos, row("far").find(" 0        11")) << "signal in percent: " << table;
    EXPECT_EQ("BssInfo Idx(7) is out of range(0~2)\n", runIoctl(SURVEY, "7"));
}

TEST_F(DebugCommands, ArgumentsAreValidated)
{
    EXPECT_NE(std::string::npos, runIoctl(RX, "stat").find("MacFCSOKCount"));
    EXPECT_EQ("\nReset counter !!\n", runIoctl(RX, "stat=0"));
    runIoctl(RX, "nonsense", -T_EINVAL);
    for (const char *command : {"stat", "stat_reset", "stacountinfo", "SCSInfo", "MibBucket", "serinfo", "bcninfo=0",
                                "cn_info", "wtbl_stat", "descinfo=5", "cr4_pdma_probe"})
        EXPECT_EQ(0, testbed.show("vn0", command)) << command;
    EXPECT_EQ(2u, testbed.kernel.countLogged("Channel Busy Time")) << "MibBucket and bcninfo";
    for (const char *command : {"ReCal=0:3", "ReCal=2:0", "tpc_duty=50-60-0-0", "fwset=1", "fwlog=3:1", "pdma_dbg=9"})
        EXPECT_NE(0, testbed.set("vn0", command)) << command;
    for (const char *command : {"tpc_duty=100-50-50-0", "DumpStaRecHistory=1", "fwlog=0:2", "cut_through=3"})
        EXPECT_EQ(0, testbed.set("vn0", command)) << command;
}

TEST_F(DebugCommands, ReceiveStatisticsCountFramesSinceTheirReset)
{
    const auto receive = [this](u32 frames, u8 snr) {
        air::Bytes frame(60);
        frame[0] = 0x08;
        std::fill_n(&frame[4], 6, 0xFF); // receiver: broadcast. The chip would drop a frame to another station
        testbed.qchip.data->receiveFromAir(frames, frame, {.snr = snr});
        testbed.qchip.data->receiveFromAir(1, frame, {.fcs_error = true, .snr = snr});
        testbed.wait(1500); // the driver reads the counters once a second
    };
    runIoctl(RX, "vector=1");
    receive(5, 80);
    runIoctl(RX, "stat=0");
    receive(2, 120);
    testbed.qchip.poke(0x10210, 7 << 16 | 4);
    testbed.qchip.poke(0x121A8, 0xC0'01'C1'02); // RSSI of paths 0 and 1: in-band and wide-band value of each path
    testbed.qchip.poke(0x129A8, 0xC2'03'C3'04); // RSSI of paths 2 and 3
    const std::string text = runIoctl(RX, "stat");
    for (const char *line : {"SNR                = 14\n", "MacMdrdyCount      = 3\n", "MacFCSErrCount     = 1\n",
                             "MacFCSOKCount      = 2\n", "CCK_SFD_Err        = 4\n", "CCK_SIG_Err        = 7\n",
                             "Inst_IB_RSSI_0     = -64\nInst_IB_RSSI_1     = -63\nInst_IB_RSSI_2     = -62\n"
                             "Inst_IB_RSSI_3     = -61\n"})
        EXPECT_NE(std::string::npos, text.find(line)) << line << text;
}

TEST_F(DebugCommands, StationsJoinAfterRadioOffAndOn)
{
    EXPECT_EQ(0, testbed.set("vn0", "RadioOn=0"));
    EXPECT_FALSE(testbed.station("phone").join("ci"));
    EXPECT_EQ(0, testbed.set("vn0", "RadioOn=1"));
    EXPECT_TRUE(testbed.station("phone").join("ci"));
}

TEST_F(DebugCommands, LowPowerModeEndsByCommandOrClose)
{
    const auto takes_ms = [this](auto step) {
        const u64 before = testbed.qchip.now();
        step();
        return (testbed.qchip.now() - before) / 1000;
    };
    EXPECT_EQ(0, testbed.set("vn0", "Lp=1"));
    EXPECT_FALSE(testbed.pAd->bDrvOwn);
    EXPECT_GT(100u, takes_ms([this] { EXPECT_EQ(0, testbed.set("vn0", "Lp=1")); }));
    EXPECT_EQ(0, testbed.set("vn0", "Lp=0"));
    EXPECT_TRUE(testbed.station("phone").join("ci"));

    EXPECT_EQ(0, testbed.set("vn0", "Lp=1"));
    EXPECT_GT(5000u, takes_ms([this] { testbed.close("vn0"); }));
    EXPECT_EQ(0, testbed.open("vn0"));
    EXPECT_TRUE(testbed.station("tablet").join("ci"));
}

TEST_F(DebugCommands, StationsStayAssociatedAfterMacRecovery)
{
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    const auto modes = [this] {
        std::vector<u32> words;
        for (u32 offset : {0x20C00, 0x20C70, 0x20C80, 0x20200, 0x20D00, 0x20D1C, 0x8118})
            words.push_back(testbed.qchip.peek(offset));
        return words;
    };
    const auto before = modes();
    EXPECT_EQ(0, testbed.set("vn0", "recover_lmac=1"));
    EXPECT_EQ(before, modes());
    EXPECT_EQ(1u, testbed.kernel.countLogged("exit loop cause reset done!"));
    testbed.stack("vn0").send(phone.address(), "still there?");
    EXPECT_EQ((Texts{"still there?"}), phone.receivedMessages());
}

TEST_F(DebugCommands, RemappedAndRfRegistersAreAccessible)
{
    testbed.qchip.pokeAt(0x81000010, 0xABCD);
    const u32 window = testbed.qchip.peek(0x2500);
    EXPECT_EQ(0, testbed.set("vn0", "dump_remap_cr=1:81000012")) << "the word that holds this byte";
    EXPECT_EQ(1u, testbed.kernel.countLogged("0x40010 = 0xabcd"));
    EXPECT_EQ(window, testbed.qchip.peek(0x2500));

    EXPECT_EQ(0, testbed.set("vn0", "rf=0-10-5"));
    EXPECT_EQ(0, testbed.set("vn0", "rf=0-10"));
    EXPECT_EQ(2u, testbed.kernel.countLogged("SetQLRF():0 0x0010 0x00000005"));

    constexpr u8 RF_REGISTER = 0x02;
    testbed.qchip.firmware->setReplyQuirk(RF_REGISTER, {.mute = true});
    const u64 before = testbed.qchip.now();
    EXPECT_NE(0, testbed.show("vn0", "rfinfo"));
    EXPECT_GT(10'000'000u, testbed.qchip.now() - before) << "one question, not five hundred";
}

TEST_F(DebugCommands, OnlyValidSettingsAreStored)
{
    const struct {
        const char *text;
        bool taken;
    } cases[] = {
        {"ThermalReCalMode=0", true}, {"ThermalReCalMode=2", false}, {"ThermalReCalMode=1", true},
        {"ThermalReCalMode=2", true}, {"ThermalReCalMode=3", false}, {"tssi_enable=1", true},
        {"tssi_enable=2", false},     {"ra_interval=700:70", true},  {"ra_interval=500", false},
        {"ra_interval=:100", false},  {"ra_interval=500:", false},   {"VcoPeriod=9", true},
        {"pdma_dbg=4", true},         {"rdg=1-1-10-1-0", false},     {"rdg=1-1", false},
        {"dump_remap_cr=3:0", false}, {"dump_remap_cr=1:", false},   {"DumpTime=1", true},
        {"cn_update=1", true},
    };
    // as if an earlier collection of condition numbers were complete
    testbed.pAd->ConditionNumberCount = CONDITION_NUMBER_NUM;
    for (const auto &c : cases)
        EXPECT_EQ(c.taken, testbed.set("vn0", c.text) == 0) << c.text;
    const VSMP_ADAPTER &ad = *testbed.pAd;
    EXPECT_EQ((std::vector<u32>{2, 1, 700, 70, 9, 1}),
              (std::vector<u32>{ad.ThermalReCalMode, ad.TssiEnable, ad.RateAdaptInterval, ad.QuickResponseInterval,
                                ad.VcoPeriod, ad.PDMAWatchDogDbg}));
    EXPECT_EQ(0, ad.ConditionNumberCount);
    EXPECT_EQ(0, testbed.show("vn0", "TmrCal"));
}
