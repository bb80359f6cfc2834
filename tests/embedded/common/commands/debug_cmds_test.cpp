// Commands that look into the chip, and those that show what is counted.
#include "tests/fixtures/house.h"

#include "ql_wifi/hw_ctrl/access/registers.h"

#include "platform/air/access_point.h"

#include <gtest/gtest.h>
#include <linux/wireless.h>

struct DebugCommands : testing::Test {
    House house{"SSID=ci\nWirelessMode=9\nChannel=6\n"};
    u8 *user = house.kernel.userMap(4096, 4096, 4096);
    DebugCommands() { EXPECT_EQ(0, house.open("vn0")); }
    ~DebugCommands() override { house.kernel.userUnmap(user); }

    enum : int { MAC = 0x8BE5, SURVEY = 0x8BED, RX = 0x8BFB };
    std::string ask(int number, const std::string &text, int result = 0)
    {
        std::copy(text.begin(), text.end(), user);
        iwreq request{};
        request.u.data = {.pointer = user, .length = u16(text.size())};
        EXPECT_EQ(result, house.kernel.ioctl("vn0", number, request)) << text;
        return result ? "" : std::string(reinterpret_cast<char *>(user), request.u.data.length);
    }
};

TEST_F(DebugCommands, RegistersAreReadAndWrittenWithinBounds)
{
    EXPECT_EQ("[0x21010]:00001234  ", ask(MAC, "21010=1234"));
    EXPECT_EQ("[0x21010]:00001234  ", ask(MAC, " 21010"));
    EXPECT_EQ("", ask(MAC, "0x21010"));
    const std::string all = ask(MAC, "0-ffffffff");
    EXPECT_GE(1024u, all.size());
    EXPECT_EQ("  ", all.substr(all.size() - 2)) << "ends with a whole entry";
}

TEST_F(DebugCommands, ASurveyListsWhoIsOnTheAir)
{
    EXPECT_EQ("No BssInfo\n", ask(SURVEY, ""));
    air::AccessPoint next_door(house.air, 11, air::beaconOf({2, 0, 0, 0, 0, 9}, "next door", 11));
    EXPECT_EQ(0, house.set("vn0", "SiteSurvey="));
    const std::string table = ask(SURVEY, "0");
    EXPECT_NE(std::string::npos, table.find("next door")) << table;
    EXPECT_NE(std::string::npos, table.find("02:00:00:00:00:09")) << table;
    EXPECT_EQ("BssInfo Idx(7) is out of range(0~0)\n", ask(SURVEY, "7"));
}

TEST_F(DebugCommands, CountersAndStates)
{
    EXPECT_NE(std::string::npos, ask(RX, "stat").find("MacFCSOKCount"));
    EXPECT_EQ("\nReset counter !!\n", ask(RX, "stat=0"));
    ask(RX, "nonsense", -T_EINVAL);
    for (const char *command : {"stat", "stat_reset", "stacountinfo", "SCSInfo", "MibBucket", "serinfo", "bcninfo=0",
                                "cn_info", "wtbl_stat", "descinfo=5", "cr4_pdma_probe"})
        EXPECT_EQ(0, house.show("vn0", command)) << command;
    for (const char *command : {"ReCal=0:3", "ReCal=2:0", "tpc_duty=50-60-0-0", "fwset=1", "fwlog=3:1", "pdma_dbg=9"})
        EXPECT_NE(0, house.set("vn0", command)) << command;
    for (const char *command : {"tpc_duty=100-50-50-0", "DumpStaRecHistory=1", "fwlog=0:2", "cut_through=3"})
        EXPECT_EQ(0, house.set("vn0", command)) << command;
}

TEST_F(DebugCommands, TheRadioGoesOffAndComesBackWithItsStations)
{
    EXPECT_EQ(0, house.set("vn0", "RadioOn=0"));
    EXPECT_FALSE(house.station("phone").join("ci"));
    EXPECT_EQ(0, house.set("vn0", "RadioOn=1"));
    EXPECT_TRUE(house.station("phone").join("ci"));
}
