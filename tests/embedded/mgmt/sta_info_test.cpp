// Tests the commands that show stations, tables and queues ("show stainfo", "stat", "pleinfo", ...), and the ioctl that
// returns the station table.
#include "ql_wifi/embedded/common/interfaces/table_dump.h"
#include "ql_wifi/embedded/common/modes/rate_text.h"
#include "tests/fixtures/testbed.h"

#include "platform/air/passphrase.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

#include <linux/wireless.h>
#include <regex>

TEST(Rates, RateWordsConvertToStandardMbps)
{
    const struct {
        u16 word;
        u32 rate_mbps;
    } cases[] = {
        {rate_bits(3, 0, 0, 0, 0, MODE_CCK), 11},          {rate_bits(5, 0, 0, 0, 0, MODE_CCK), 2},
        {rate_bits(11, 0, 0, 0, 0, MODE_OFDM), 6},         {rate_bits(7, 0, 0, 0, 0, MODE_OFDM), 54},
        {rate_bits(15, 0, BW_40, 1, 0, MODE_HTMIX), 300},  {rate_bits(32, 0, BW_40, 0, 0, MODE_HTMIX), 6},
        {rate_bits(0x29, 0, BW_80, 0, 0, MODE_VHT), 1170}, {rate_bits(9, 0, BW_20, 0, 0, MODE_VHT), 0},
    };
    for (const auto &c : cases)
        EXPECT_EQ(c.rate_mbps, rate_mbps(rate_word_from_bits(c.word))) << c.word;
}

struct StationInfo : testing::Test {
    Testbed testbed{"SSID=ci\nWirelessMode=9\nChannel=6\n"};
    void SetUp() override
    {
        ASSERT_EQ(0, testbed.open("vn0"));
        Station &phone = testbed.station("phone");
        phone.behaviour.rate = {.mode = 1, .mcs = 4};
        ASSERT_TRUE(phone.join("ci"));
        phone.sendMessage(testbed.stack("vn0").address(), "hello");
        testbed.wait(100);
    }
    int clearLogAndShow(const std::string &text)
    {
        testbed.kernel.log.clear();
        return testbed.show("vn0", text);
    }
    bool logged(std::string_view part) { return testbed.kernel.logged(part); }
    std::string phoneAddressText()
    {
        char text[18];
        const air::Address &a = testbed.station("phone").address();
        std::snprintf(text, sizeof text, "%02x:%02x:%02x:%02x:%02x:%02x", a[0], a[1], a[2], a[3], a[4], a[5]);
        return text;
    }
};

TEST_F(StationInfo, StainfoShowsRatesOfBothDirections)
{
    EXPECT_EQ(0, clearLogAndShow("stainfo"));
    EXPECT_TRUE(logged("/OFDM")) << "received";
    EXPECT_TRUE(logged("/24 ")) << "Mbit/s";
}

TEST_F(StationInfo, StainfoCountsEntriesOfRequestedType)
{
    EXPECT_EQ(0, clearLogAndShow("stainfo"));
    EXPECT_TRUE(logged("sta_cnt=1"));
    EXPECT_EQ(0, clearLogAndShow("stainfo=ap"));
    EXPECT_TRUE(logged("sta_cnt=0"));
}

TEST_F(StationInfo, PeerinfoNeedsOneMacAddress)
{
    EXPECT_EQ(0, clearLogAndShow("peerinfo=" + phoneAddressText()));
    EXPECT_NE(0, clearLogAndShow("peerinfo=" + phoneAddressText() + ":00"));
    EXPECT_NE(0, clearLogAndShow("peerinfo"));
}

// The stations range from 802.11b to 802.11ac. They are on both bands, near and far, and one is in power save. Each
// band uses two of the four receive chains, so each station has two RSSI values.
TEST(StationInfoRows, StainfoShowsModeAndRatesOfEachStation)
{
    Testbed testbed(
        "BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nCountryRegionABand=7\nHT_BW=1\nVHT_BW=1\n"
        "HT_EXTCHA=1\nSSID1=two\nSSID2=five\nAuthMode=WPA2PSK;WPA2PSK\nEncrypType=AES;AES\n"
        "WPAPSK1=open sesame\nWPAPSK2=open sesame\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    ASSERT_EQ(0, testbed.open("vn1"));
    enum Kind { B, G, N, AC };
    const struct {
        const char *device, *network;
        Kind kind;
        air::Rate rate;
        s8 dbm;
        bool dozes;
        // row: the columns of "stainfo" from the entry type to STBC. rate_mbps: transmit rate/receive rate
        const char *row, *rate_mbps;
    } stations[] = {
        {"vn0",
         "two",
         B,
         {.mode = 0, .mcs = 3},
         -80,
         false,
         "20001 1 0 0 0 0 -80/-81 CCK/CCK 20M/20M 3/3 0/0 0/0",
         "11/11"},
        {"vn0",
         "two",
         G,
         {.mode = 1, .mcs = 7},
         -60,
         false,
         "20001 2 0 0 0 0 -60/-61 OFDM/OFDM 20M/20M 7/7 0/0 0/0",
         "54/54"},
        {"vn0",
         "two",
         N,
         {.mode = 2, .mcs = 7, .streams = 2, .bandwidth = 1, .short_gi = true},
         -40,
         true,
         "20001 3 0 1 1 3 -40/-41 HTMIX/HTMIX 40M/40M 15/15 1/1 0/0",
         "300/300"},
        {"vn1",
         "five",
         G,
         {.mode = 1, .mcs = 0},
         -70,
         false,
         "20001 4 1 0 0 0 -72/-73 OFDM/OFDM 20M/20M 7/0 0/0 0/0",
         "54/6"},
        {"vn1",
         "five",
         AC,
         {.mode = 4, .mcs = 9, .streams = 2, .bandwidth = 2, .short_gi = true},
         -35,
         false,
         "20001 5 1 0 1 3 -37/-38 VHT/VHT 80M/80M 2S-M9/2S-M9 0/1 0/0",
         "780/866"},
        {"vn1",
         "five",
         AC,
         {.mode = 4, .mcs = 0},
         -88,
         false,
         "20001 6 1 0 1 3 -90/-91 VHT/VHT 80M/20M 2S-M9/1S-M0 0/0 0/0",
         "780/6"},
    };
    for (const auto &s : stations) {
        Station &station = testbed.station(s.row);
        station.supplicant = std::make_unique<air::Passphrase>("open sesame");
        air::StationBehaviour &behaviour = station.behaviour;
        behaviour.rate = s.rate;
        for (u8 chain = 0; chain < 4; chain++)
            behaviour.dbm[chain] = s8(s.dbm - chain);
        behaviour.wmm = s.kind >= N;
        if (s.kind < N)
            behaviour.ht.clear();
        if (s.kind < AC)
            behaviour.vht.clear();
        if (s.kind == B)
            behaviour.rates = {0x82, 0x84, 0x8B, 0x96}, behaviour.more_rates.clear();
        ASSERT_TRUE(station.join(s.network)) << s.row;
        for (u32 i = 0; i < 2; i++) // some frames come without a receive vector
            station.sendMessage(testbed.stack(s.device).address(), "hello");
        testbed.wait(20);
        if (s.dozes)
            station.doze();
    }
    testbed.wait(20);

    std::vector<std::string> lines; // output of "stainfo", with one blank between columns
    for (const char *device : {"vn0", "vn1"}) {
        testbed.kernel.log.clear();
        EXPECT_EQ(0, testbed.show(device, "stainfo"));
        for (const kern::LogLine &line : testbed.kernel.log) {
            std::string &text = lines.emplace_back(line.text + ' ');
            const auto same = [](char a, char b) { return a == ' ' && b == ' '; };
            text.erase(std::unique(text.begin(), text.end(), same), text.end());
            // removes the RSSI of chains that the band does not use: -110 or -127
            text = std::regex_replace(text, std::regex("-1[12][07]/|/-1[12][07]"), "");
        }
    }
    for (const auto &s : stations) {
        const auto of_it = [&](const std::string &line) { return line.find(s.row) != std::string::npos; };
        const auto line = std::find_if(lines.begin(), lines.end(), of_it);
        ASSERT_NE(lines.end(), line) << s.row;
        EXPECT_NE(std::string::npos, line->find(std::string(" ") + s.rate_mbps + ' ')) << *line;
    }
    EXPECT_EQ(0, testbed.set("vn0", "HtBw=0")); // the driver now sends frames of 20 MHz to stations that support 40 MHz
    testbed.wait(100);
    EXPECT_EQ(0, testbed.show("vn0", "stainfo"));
    EXPECT_TRUE(testbed.kernel.logged("HTMIX/HTMIX 20M/40M "));
}

// The counts come from the chip, and include the two responses by which the station joined. A frame that the chip sent
// without receiving an acknowledgement counts as failed.
TEST_F(StationInfo, StainfoCountsDeliveredFrames)
{
    Station &phone = testbed.station("phone");
    const auto talk = [&](u32 frames) {
        for (u32 i = 0; i < frames; i++)
            testbed.stack("vn0").send(phone.address(), "hello");
    };
    talk(6);
    testbed.air.fate = [&](const air::Frame &frame) {
        return frame.address(1) == phone.address() ? air::Fate::IsLost : air::Fate::Arrives;
    };
    talk(2);
    testbed.air.fate = nullptr;
    EXPECT_EQ(0, clearLogAndShow("stainfo"));
    EXPECT_TRUE(logged("2         , 10, 80%"));
    talk(2);
    EXPECT_EQ(0, clearLogAndShow("stainfo"));
    EXPECT_TRUE(logged("2         , 12, 83%"));
}

// The chip's counters start again at 0 when the driver reads them, and several commands do so. The driver adds up the
// readings.
TEST_F(StationInfo, StatCountsEachSentFrameOnce)
{
    Station &phone = testbed.station("phone");
    const auto talk = [&](u32 frames) {
        for (u32 i = 0; i < frames; i++)
            testbed.stack("vn0").send(phone.address(), "hello");
    };
    EXPECT_EQ(0, testbed.set("vn0", "BASetup=" + phoneAddressText() + "-0"));
    testbed.wait(3000);
    EXPECT_EQ(0, testbed.set("vn0", "ResetCounter=1"));
    testbed.pAd->RxNoResource = 3;
    EXPECT_EQ(0, clearLogAndShow("stat_reset"));
    talk(4);
    testbed.air.fate = [&](const air::Frame &) { return air::Fate::IsLost; };
    talk(1);
    testbed.air.fate = nullptr;
    testbed.stack("vn0").send(air::BROADCAST_ADDRESS, "all of you");
    testbed.wait(3000); // the periodic tasks run several times: they must not change the totals
    EXPECT_EQ(0, clearLogAndShow("stainfo=all"));
    EXPECT_EQ(0, clearLogAndShow("stat"));
    EXPECT_TRUE(logged("MulticastTransmittedFrameCount = 1"));
    EXPECT_TRUE(logged("Rx drop due to out of resource  = 0"));
    EXPECT_TRUE(logged("TransmittedMPDUsInAMPDUCount = 5"));
    EXPECT_TRUE(logged("TransmittedFrameCount = 4"));
    EXPECT_TRUE(logged("FailedCount = 1"));
    EXPECT_TRUE(logged("MCS[15]: Expected 5, Successful 4 (80%), Failed 1"));

    // with a fixed rate, the driver counts the frames by MCS when the periodic task reads the station's counters
    EXPECT_EQ(0, testbed.set("vn0", "HtMcs=3"));
    phone.leave();
    ASSERT_TRUE(phone.join("ci"));
    EXPECT_EQ(0, clearLogAndShow("stat_reset"));
    talk(5);
    testbed.wait(2000);
    EXPECT_EQ(0, clearLogAndShow("stat"));
    EXPECT_TRUE(logged("TransmittedFrameCount = 5"));
    EXPECT_TRUE(logged("MCS[03]: Expected 5, Successful 5 (100%), Failed 0"));
}

TEST_F(StationInfo, PleinfoShowsFramesBufferedForSleepingStation)
{
    Station &phone = testbed.station("phone");
    phone.doze();
    testbed.wait(10);
    for (u32 i = 0; i < 3; i++)
        testbed.stack("vn0").send(phone.address(), "later");
    testbed.stack("vn0").send(air::BROADCAST_ADDRESS, "all of you");
    EXPECT_EQ(0, clearLogAndShow("pleinfo"));
    EXPECT_TRUE(logged("Nonempty AC1 Q of STA#: 1 "));
    EXPECT_TRUE(logged("pkt cnt = 3 ctrl = PAUSE (wmmidx=0)"));
    EXPECT_TRUE(logged("BMC Q0: "));
    EXPECT_EQ(0, clearLogAndShow("psinfo"));
    EXPECT_TRUE(logged("00000002 00000000 00000000 00000000"));
    EXPECT_TRUE(logged("BMC(11)1 "));
    phone.wake();
    testbed.wait(300);
    EXPECT_EQ(0, clearLogAndShow("pleinfo"));
    EXPECT_FALSE(logged("pkt cnt"));
}

TEST_F(StationInfo, IoctlReturnsStationTable)
{
    constexpr int get_mac_table = 0x8BEF;
    testbed.wait(10'000);
    testbed.station("phone").leaveSilently();
    ASSERT_TRUE(testbed.station("phone").join("ci"));
    u8 *user = testbed.kernel.mapUserMemory(4096, 4096, 4096);
    iwreq request{};
    request.u.data = {.pointer = user, .length = 0};
    EXPECT_EQ(0, testbed.kernel.ioctl("vn0", get_mac_table, request));
    EXPECT_EQ(1, user[0]);
    EXPECT_TRUE(std::equal(user + 5, user + 11, testbed.station("phone").address().begin()));
    EXPECT_EQ(1, user[11]) << "its association id";
    EXPECT_GE(1, user[20]) << "seconds since its last association";
    testbed.kernel.unmapUserMemory(user);
}

// A valid command prints its report and returns 0. A command with a missing or invalid argument returns an error. The
// commands "tmacinfo", "agginfo", "ccainfo" and "psedata" return an error even after they have printed their reports.
TEST_F(StationInfo, OnlyValidShowCommandsSucceed)
{
    for (const char *command :
         {"psinfo",    "bainfo",      "wtbl=1",  "mibinfo",      "dbdcinfo",       "devinfo",       "sysinfo",
          "tpinfo",    "trinfo",      "txqinfo", "txopinfo",     "wifi_sys",       "manual_txop",   "pseinfo",
          "pleinfo=1", "protectinfo", "ctinfo",  "txdinfo=0010", "dumpmem=100000", "wtbltlv=1:0:2", "sta_tr"}) {
        EXPECT_EQ(0, clearLogAndShow(command)) << command;
        EXPECT_FALSE(testbed.kernel.log.empty()) << command;
    }
    for (const char *command : {"tmacinfo", "agginfo", "ccainfo", "psedata=1:1", "psedata=1", "txdinfo=fff", "txdinfo",
                                "dumpmem", "wtbl=300", "wtbltlv=1:2", "wtbltlv=1:99:2", "wtbltlv=200:0:2"})
        EXPECT_NE(0, clearLogAndShow(command)) << command;
    // The firmware has refused "wtbltlv=200:0:2", since it has no station with WCID 200. The test expects this.
    testbed.qchip.firmware->refusals.clear();
    EXPECT_EQ(0, testbed.set("vn0", "ShortSlot=1"));
    testbed.wait(2000);
    clearLogAndShow("tmacinfo");
    EXPECT_TRUE(logged("SLOT Time, Band0 (unit: 1us) = 9"));
    EXPECT_TRUE(logged("AC3 TXOP = 0x2f "));
    testbed.kernel.log.clear();
    wifi_dump_info();
    EXPECT_TRUE(logged("--------VN0--------"));
}

// The driver waits seconds for the reply to a command that the firmware does not answer. So after the first command
// without a reply, "stainfo" and "psinfo" send no such commands for further stations and queues.
TEST_F(StationInfo, SilentFirmwareIsQueriedOnce)
{
    testbed.qchip.firmware->setReplyQuirk(0x30, {.mute = true});
    const u64 before = kern::now_us();
    EXPECT_EQ(0, clearLogAndShow("stainfo"));
    EXPECT_GT(10'000'000u, kern::now_us() - before);
    testbed.qchip.firmware->setReplyQuirk(0x41, {.mute = true});
    EXPECT_NE(0, clearLogAndShow("psinfo"));
}
