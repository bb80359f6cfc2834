// Airtime fairness: the shares of airtime that the firmware receives, and the display of used airtime.
#include "tests/fixtures/testbed.h"

#include "platform/chip/firmware.h"

#include <gtest/gtest.h>
#include <linux/wireless.h>

namespace {

enum : u8 { STATIONS = 0x36, GROUPS = 0x37, FEATURES = 0x38, RECEIVED = 0x4A, MODULES = 0x4B };

struct AirtimeTestbed : Testbed {
    explicit AirtimeTestbed(const std::string &more = "") : Testbed("SSID=ci\nChannel=6\n" + more) {}

    // Returns the payload of the newest command "ext" whose first word is "about". This word says which setting the
    // command changes (see the VOW_*_CTRL_T records in mcu/cmd_airtime.h).
    chip::View lastCommand(u8 ext, u32 about) { return qchip.firmware->asked.airtime[{ext, about}]; }
    u32 countPrintedLines(const char *command, const char *text)
    {
        kernel.log.clear();
        EXPECT_EQ(0, show("vn0", command)) << command;
        return u32(kernel.countLogged(text));
    }
};

} // namespace

TEST(AirtimeFairness, InterfaceUpSendsProfileSettingsToFirmware)
{
    AirtimeTestbed testbed(
        "WirelessMode=9\nShortSlot=1\nVOW_Group_Max_Rate=3000\nVOW_Group_Max_Ratio=300\nVOW_Sta_VO_DWRR_Quantum=3\n");
    // the driver must repeat the refused command
    testbed.qchip.firmware->setReplyQuirk(FEATURES, {.times = 1, .status = 1});
    ASSERT_EQ(0, testbed.open("vn0"));
    EXPECT_EQ(2u << 6 | 2u << 8 | 1u << 10 | 3u << 12, testbed.lastCommand(STATIONS, 0).word(12));
    const chip::View groups = testbed.lastCommand(GROUPS, 0x10);
    EXPECT_EQ(320u | 65535u << 16, groups.word(16)) << "the chip's highest limit is 2047 Mbit/s";
    EXPECT_EQ(16u | 12u << 8 | 1000u << 20, groups.word(20));
    EXPECT_LE(256u, groups.word(24) >> 8 & 0x7FF) << "300 % are no limit: each period has 256 units of 1/8 us";
    const chip::View features = testbed.lastCommand(FEATURES, 0xF231FFFF);
    EXPECT_EQ(0xFFFF, features.half(20));
    EXPECT_EQ(5u | 3u << 4 | 7u << 12, features.half(22));
    EXPECT_EQ(0x7FFF, features.half(24)) << "the last group is that of client links";
    EXPECT_TRUE(testbed.qchip.peek(0x20AFC) >> 27 & 1);

    // The backoff times follow from the EDCA parameters that stations receive: 15 slots of contention window, and an
    // AIFSN of 7 slots for BK and 3 slots for BE.
    EXPECT_EQ(0, testbed.set("vn0", "Channel=11"));
    const chip::View wmm = testbed.lastCommand(RECEIVED, 3 | 3 << 16);
    EXPECT_EQ(0, wmm.byte(40)) << "the set of the first BSS";
    EXPECT_EQ(10 + 9 * (15 + 7), wmm.half(32));
    EXPECT_EQ(10 + 9 * (15 + 3), wmm.half(34));
}

// A group on the wrong band would get its share of the other band's airtime.
TEST(AirtimeFairness, AirtimeGroupIsAssignedToBandOfItsBss)
{
    constexpr u32 band_of_group = 0x82EC;
    Testbed testbed("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=two\nSSID2=five\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    ASSERT_EQ(0, testbed.open("vn1"));
    EXPECT_EQ(0b10u, testbed.qchip.peek(band_of_group) & 0b11);
}

TEST(AirtimeFairness, DisabledFairnessSkipsStationSettings)
{
    AirtimeTestbed off("VOW_Airtime_Fairness_En=0\n");
    ASSERT_EQ(0, off.open("vn0"));
    EXPECT_EQ(1u, off.lastCommand(STATIONS, 0x10).word(12));
    EXPECT_EQ(0u, off.lastCommand(STATIONS, 0).size());
    EXPECT_EQ(0, off.lastCommand(RECEIVED, 1 | 1 << 16).byte(24));
    EXPECT_EQ(0u, off.qchip.peek(0x21000) >> 23 & 1);
}

TEST(AirtimeFairness, InterfaceUpEndsInTimeWithoutFirmwareReplies)
{
    AirtimeTestbed testbed;
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.close("vn0");
    const u64 before = testbed.qchip.now();
    testbed.qchip.firmware->setReplyQuirk(STATIONS, {.mute = true});
    testbed.open("vn0");
    EXPECT_LT(testbed.qchip.now() - before, 20'000'000u);
}

TEST(AirtimeFairness, StationGetsQuantumOfItsWatfLevel)
{
    AirtimeTestbed testbed("VOW_WATF_Enable=1\nVOW_WATF_Q_LV2=40\n");
    Station &phone = testbed.station("phone"), &tablet = testbed.station("tablet");
    ASSERT_EQ(0, testbed.open("vn0"));
    EXPECT_EQ(0, testbed.set("vn0", "vow_watf_add_entry=2-" + air::name(phone.address())));
    ASSERT_TRUE(phone.join("ci"));
    EXPECT_EQ(0x2A80u, testbed.lastCommand(STATIONS, 0).word(12)) << "quantum 2 for each category";
    ASSERT_TRUE(tablet.join("ci"));
    EXPECT_EQ(0u, testbed.lastCommand(STATIONS, 0).word(12));
    EXPECT_EQ(0, testbed.set("vn0", "vow_watf_add_entry=1-" + air::name(tablet.address())));
    tablet.leaveSilently();
    ASSERT_TRUE(tablet.join("ci"));
    EXPECT_EQ(0x1540u, testbed.lastCommand(STATIONS, 0).word(12)) << "listed meanwhile";

    EXPECT_EQ(0, testbed.set("vn0", "vow_watf_q=2-50"));
    EXPECT_EQ(50u, testbed.lastCommand(STATIONS, 0x22).word(12));
    EXPECT_EQ(0, testbed.set("vn0", "Channel=11")); // the lists stay when the channel changes
    EXPECT_EQ(2u, testbed.countPrintedLines("vow_watf_info", "Entry 0: "));
    EXPECT_EQ(0, testbed.set("vn0", "vow_watf_del_entry=2-" + air::name(phone.address())));
    EXPECT_EQ(1u, testbed.countPrintedLines("vow_watf_info", "Entry 0: "));
}

TEST(AirtimeFairness, ValidCommandsAreSentAndInvalidOnesFail)
{
    AirtimeTestbed testbed;
    ASSERT_EQ(0, testbed.open("vn0"));
    const struct {
        const char *text;
        u8 ext;
        u32 about, offset, value;
    } taken[] = {
        {"vow_min_rate=2-100", GROUPS, 1, 12, 3200},
        {"vow_max_ratio=1-50", MODULES, 1 | 3 << 16, 34, 50},
        {"vow_max_rate=1-3000", GROUPS, 2, 12, 65535},
        {"vow_bw_control_en=1-5", FEATURES, 0xF231FFFF, 28, 2},
        {"vow_dbdc_search_rule=5-0", FEATURES, 0xF231FFFF, 20, 0xFFFF | (5 | 2 << 4 | 7 << 12) << 16},
        {"vow_sta_dwrr_quantum_id=5-3-2", STATIONS, 6, 12, 2},
        {"vow_rx_non_qos_backoff=65535", RECEIVED, 3 | 3 << 16, 32, 65535},
        {"vow_rx_wmm_backoff=3-1-7", RECEIVED, 3 | 3 << 16, 34, 7 | 169 << 16},
    };
    for (const auto &c : taken) {
        EXPECT_EQ(0, testbed.set("vn0", c.text)) << c.text;
        EXPECT_EQ(c.value, testbed.lastCommand(c.ext, c.about).word(c.offset)) << c.text;
    }
    for (const char *text : {"vow_min_rate=16-20", "vow_min_rate=3", "vow_min_rate=-1-20", "vow_min_rate=1--20",
                             "vow_max_ratio=1-300", "vow_sta_group=128-0", "vow_rx_non_qos_backoff=70000",
                             "vow_watf_q=1-5", "vow_watf_add_entry=4-1:2:3:4:5:6", "vow_min_rate="})
        EXPECT_NE(0, testbed.set("vn0", text)) << text;

    testbed.qchip.firmware->setReplyQuirk(FEATURES, {.times = 1, .mute = true});
    EXPECT_NE(0, testbed.set("vn0", "vow_refill_en=0"));
    EXPECT_EQ(1u, testbed.countPrintedLines("vow_info", "en_bw_refill: 1"));
    testbed.qchip.firmware->setReplyQuirk(GROUPS, {.times = 1, .status = 1});
    EXPECT_NE(0, testbed.set("vn0", "vow_min_rate=2-200")); // the old rate stays, and is printed below
    EXPECT_EQ(0, testbed.set("vn0", "vow_sta_frr_quantum=4"));

    testbed.qchip.poke(0x215B4, 77);
    testbed.qchip.poke(0x215B8, 88);
    EXPECT_EQ(1u, testbed.countPrintedLines("vow_rx_time", "nonwifi 77/77, obss 88/88."));
    EXPECT_EQ(1u, testbed.countPrintedLines("vow_bss_conf=2", "Rate token --> 120 Byte(960)/400 Byte(3200)"));
    for (const char *text : {"vow_info", "vow_all_sta_conf", "vow_all_bss_conf", "vow_dump_vow", "vow_dump_sta",
                             "vow_dump_bss", "vow_show_sta_dtoken=5", "vow_help"})
        EXPECT_EQ(0, testbed.show("vn0", text)) << text;
    EXPECT_NE(0, testbed.show("vn0", "vow_bss_conf=16"));
    EXPECT_NE(0, testbed.show("vn0", "vow_bss_conf"));
}

TEST(AirtimeFairness, OidSetsOnlyGroupsInPayload)
{
    AirtimeTestbed testbed;
    ASSERT_EQ(0, testbed.open("vn0"));
    u8 *user = testbed.kernel.mapUserMemory(4096, 4096, 4096);
    const auto sendRequest = [&](u16 code, const std::vector<u8> &payload) {
        std::copy(payload.begin(), payload.end(), user);
        iwreq request{};
        request.u.data = {.pointer = user, .length = u16(payload.size()), .flags = u16(0x8000 | code)};
        return testbed.kernel.ioctl("vn0", 0x8BE1, request);
    };
    const VOW_GROUP_CFG *groups = testbed.pAd->vow_bss_cfg;
    EXPECT_EQ(0, sendRequest(0x966, {9, 0, 100, 0, 44, 1})) << "nine values are told, two are there";
    EXPECT_EQ(100, groups[0].min_rate);
    EXPECT_EQ(300, groups[1].min_rate);
    EXPECT_EQ(10, groups[2].min_rate);
    EXPECT_EQ(9600u, testbed.lastCommand(GROUPS, 1).word(12));
    EXPECT_EQ(0, sendRequest(0x967, {1, 0, 50, 0}));
    EXPECT_EQ(50, groups[0].max_ratio);
    EXPECT_EQ(0, sendRequest(0x963, {0}));
    EXPECT_EQ(0u, testbed.lastCommand(FEATURES, 0xF231FFFF).half(22) >> 13 & 1);
    EXPECT_EQ(-T_EINVAL, sendRequest(0x961, {1}));

    std::vector<u8> too_many(2 + 2 * 17, 7);
    too_many[0] = 17;
    EXPECT_EQ(-T_EINVAL, sendRequest(0x965, too_many));
    EXPECT_EQ(0x0707, groups[15].max_rate);
    testbed.kernel.unmapUserMemory(user);
}

TEST(AirtimeDisplay, PrintsAirtimeOfEachStation)
{
    AirtimeTestbed testbed;
    ASSERT_EQ(0, testbed.open("vn0"));
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    EXPECT_EQ(0, testbed.set("vn0", "vow_monitor_sta=2,vow_show_sta=2,vow_avg_num=3,vow_dvt_en=1"));
    testbed.kernel.log.clear();
    for (u32 i = 0; i < 10; i++)
        phone.sendMessage(testbed.stack("vn0").address(), std::string(1000, 'x'));
    testbed.wait(3200);
    EXPECT_EQ(1u, testbed.kernel.countLogged("AVG sta1: tx -> "));
    EXPECT_EQ(0u, testbed.kernel.countLogged("AVG sta1: tx -> 0(0), rx -> 0(0)"));
    EXPECT_EQ(0u, testbed.kernel.countLogged("pkt cnt")) << "no queue holds frames";

    // The average covers the seconds that were counted, also if vow_avg_num becomes smaller meanwhile.
    EXPECT_EQ(0, testbed.set("vn0", "vow_avg_num=100"));
    testbed.qchip.poke(0x2427C, 1000);
    testbed.wait(4000);
    testbed.qchip.poke(0x2427C, 1600);
    EXPECT_EQ(0, testbed.set("vn0", "vow_avg_num=2"));
    testbed.kernel.log.clear();
    testbed.wait(1000);
    EXPECT_EQ(1u, testbed.kernel.countLogged("Total Airtime"));
    EXPECT_EQ(1u, testbed.kernel.countLogged("total interval -> 600, avg interval --> 120"));

    // The counters are lower than before. The driver then assumes that another station has this entry, and counts its
    // airtime from 0.
    for (u32 word = 0x4C; word < 0x6C; word += 4)
        testbed.qchip.poke(0x30100 + word, 3);
    testbed.wait(1000);
    EXPECT_EQ(1u, testbed.kernel.countLogged("sta1: tx -> 12, rx -> 12,"));

    EXPECT_EQ(0, testbed.set("vn0", "Channel=11"));
    testbed.kernel.log.clear();
    testbed.wait(2000);
    EXPECT_EQ(0u, testbed.kernel.countLogged("Total Airtime")) << "stopping a band ends the display";
}

// The chip's counters begin with any number, and continue while the display is off.
TEST(AirtimeDisplay, AmpduCountsExcludeTimeBeforeSwitchOn)
{
    constexpr u32 free_count = 0x2427C, ampdu_count = 0x24838;
    AirtimeTestbed testbed;
    ASSERT_EQ(0, testbed.open("vn0"));
    for (const u32 before : {5000u, 9000u}) {
        testbed.qchip.poke(free_count, before);
        testbed.qchip.poke(ampdu_count, before);
        EXPECT_EQ(0, testbed.set("vn0", "vow_dvt_en=1"));
        testbed.qchip.poke(free_count, before + 7);
        testbed.kernel.log.clear();
        testbed.wait(1000);
        EXPECT_EQ(1u, testbed.kernel.countLogged("free count 7")) << before;
        EXPECT_EQ(1u, testbed.kernel.countLogged("AMPU count 0")) << before;
        EXPECT_EQ(0, testbed.set("vn0", "vow_dvt_en=0"));
    }
}
