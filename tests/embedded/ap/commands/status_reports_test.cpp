// Reports for the router's web page and for support must show the true state of the card.
#include "tests/fixtures/bytes.h"
#include "tests/fixtures/testbed.h"

#include "board/iwpriv.h"
#include "platform/air/root_ap.h"
#include "platform/chip/mac_tables.h"

#include <gtest/gtest.h>
#include <linux/wireless.h>

using namespace air;

namespace {

constexpr int RECORDS = 0x8BE1;

Bytes queryRecord(Testbed &testbed, const std::string &device, u16 code, u16 length)
{
    u8 *user = testbed.kernel.mapUserMemory(8192, 8192, 8192);
    iwreq request{};
    request.u.data = {.pointer = user, .length = length, .flags = code};
    EXPECT_EQ(0, testbed.kernel.ioctl(device, RECORDS, request)) << std::hex << code;
    const Bytes answer(user, user + request.u.data.length);
    testbed.kernel.unmapUserMemory(user);
    return answer;
}

// Returns the number that follows a name in the output of "iwpriv".
u32 statisticValue(const std::string &text, const std::string &name)
{
    const std::size_t at = text.find(name);
    return at == text.npos ? 0 : u32(std::strtoul(text.c_str() + text.find('=', at) + 1, nullptr, 10));
}

struct UplinkTestbed : Testbed {
    RootAp north{air, {2, 0, 0, 0, 9, 1}, 6, {.ssid = "north"}};
    UplinkTestbed() : Testbed("SSID=ci\nWirelessMode=9\nChannel=6\nApCliEnable=1\nApCliSsid=north\n")
    {
        EXPECT_EQ(0, open("vn0") | open("apcli0"));
        wait(8000);
        EXPECT_EQ(1u, north.clients.size());
    }
};

} // namespace

// In low power mode, the chip's processor sleeps and answers no queries. A report that waited for an answer would hold
// the RTNL lock until the timeout.
TEST(StatusReports, StatisticsAreReturnedAtOnceInLowPower)
{
    Testbed testbed;
    ASSERT_EQ(0, testbed.open("vn0"));
    ASSERT_EQ(0, testbed.set("vn0", "Lp=1"));
    testbed.wait(1000);
    const auto takes_ms = [](auto read) {
        const u64 before = kern::now_us();
        read();
        return (kern::now_us() - before) / 1000;
    };
    EXPECT_GT(100u, takes_ms([&] { iwpriv(testbed.kernel, "vn0", "stat", ""); }));
    EXPECT_GT(100u, takes_ms([&] { queryRecord(testbed, "vn0", 0x60E, 192); })) << "the card's counters";
    EXPECT_GT(100u, takes_ms([&] { testbed.show("vn0", "stat"); }));
    EXPECT_EQ(0, testbed.set("vn0", "Lp=0"));
    EXPECT_TRUE(testbed.station("phone").join("ci"));
}

TEST(StatusReports, AmsduSettingIsReported)
{
    constexpr u16 AMSDU = 0x531;
    Testbed testbed("SSID=ci\nWirelessMode=9\nChannel=6\nHT_AMSDU=1\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    EXPECT_EQ(1, queryRecord(testbed, "vn0", AMSDU, 4)[0]) << "by the profile";
    EXPECT_EQ(0, testbed.set("vn0", "HtAmsdu=0"));
    EXPECT_EQ(0, queryRecord(testbed, "vn0", AMSDU, 4)[0]);
    EXPECT_EQ(0, testbed.set("vn0", "HtAmsdu=1"));
    EXPECT_EQ(1, queryRecord(testbed, "vn0", AMSDU, 4)[0]) << "by a command";
}

TEST(StatusReports, ConnectionTimeOfClientLinkIsReported)
{
    constexpr u16 STATIONS = 0x534;
    UplinkTestbed testbed;
    testbed.wait(60'000);
    const Bytes table = queryRecord(testbed, "vn0", STATIONS, 4096);
    const std::string text(table.begin(), table.end());
    const std::size_t title = text.find("TIME"), line = text.find("02:00:00:00:09:01");
    ASSERT_TRUE(title != text.npos && line != text.npos) << text;
    const std::size_t column = title - text.rfind('\n', title) - 1;
    EXPECT_LE(60, std::atoi(text.c_str() + line + column)) << text;
}

// The receiver's preamble counter restarts every half second, when the airtime statistics read it.
TEST(StatusReports, PreamblesSinceLastReportAreCounted)
{
    Testbed testbed("SSID=ci\nWirelessMode=9\nChannel=6\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    const auto report = [&] { return iwpriv(testbed.kernel, "vn0", "rx", "stat").text; };
    ASSERT_EQ(0, iwpriv(testbed.kernel, "vn0", "rx", "vector=1").result);
    report();
    for (u32 i = 0; i < 40; i++) {
        phone.sendMessage(testbed.stack("vn0").address(), "hello");
        testbed.wait(100);
        EXPECT_EQ(0, testbed.show("vn0", "mibinfo")); // the command "mibinfo" reads the same counters
    }
    testbed.wait(1500); // the driver updates the numbers of this report only at intervals
    const std::string text = report();
    ASSERT_LE(30u, statisticValue(text, "MacMdrdyCount")) << text;
    EXPECT_LE(statisticValue(text, "MacMdrdyCount"), statisticValue(text, "CCK_PD") + statisticValue(text, "OFDM_PD"))
        << text;
}
