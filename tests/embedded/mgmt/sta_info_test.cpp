// What the driver shows of its stations, tables and queues.
#include "ql_wifi/embedded/common/interfaces/table_dump.h"
#include "ql_wifi/embedded/common/modes/rate_text.h"
#include "tests/fixtures/house.h"

#include "platform/chip/firmware.h"

#include <gtest/gtest.h>
#include <linux/wireless.h>

TEST(Rates, AreThoseOfTheStandard)
{
    const struct {
        u16 word;
        u32 mbps;
    } cases[] = {
        {rate_bits(3, 0, 0, 0, 0, MODE_CCK), 11},          {rate_bits(5, 0, 0, 0, 0, MODE_CCK), 2},
        {rate_bits(11, 0, 0, 0, 0, MODE_OFDM), 6},         {rate_bits(7, 0, 0, 0, 0, MODE_OFDM), 54},
        {rate_bits(15, 0, BW_40, 1, 0, MODE_HTMIX), 300},  {rate_bits(32, 0, BW_40, 0, 0, MODE_HTMIX), 6},
        {rate_bits(0x29, 0, BW_80, 0, 0, MODE_VHT), 1170}, {rate_bits(9, 0, BW_20, 0, 0, MODE_VHT), 0},
    };
    for (const auto &c : cases)
        EXPECT_EQ(c.mbps, mbps(rate_word(c.word))) << c.word;
}

struct Shows : testing::Test {
    House house{"SSID=ci\nWirelessMode=9\nChannel=6\n"};
    void SetUp() override
    {
        ASSERT_EQ(0, house.open("vn0"));
        Station &phone = house.station("phone");
        phone.habits.rate = {.mode = 1, .mcs = 4};
        ASSERT_TRUE(phone.join("ci"));
        phone.say(house.stack("vn0").address(), "hello");
        house.wait(100);
    }
    int show(const std::string &text)
    {
        house.kernel.log.clear();
        return house.show("vn0", text);
    }
    bool logged(std::string_view part) { return house.kernel.logged(part); }
};

TEST_F(Shows, StationsWithTheirRatesInBothDirections)
{
    EXPECT_EQ(0, show("stainfo"));
    EXPECT_TRUE(logged("/OFDM")) << "received";
    EXPECT_TRUE(logged("/24 ")) << "Mbit/s";
    EXPECT_TRUE(logged("sta_cnt=1"));
    EXPECT_EQ(0, show("stainfo=ap"));
    EXPECT_TRUE(logged("sta_cnt=0"));

    char address[18];
    const air::Address &a = house.station("phone").address();
    std::snprintf(address, sizeof address, "%02x:%02x:%02x:%02x:%02x:%02x", a[0], a[1], a[2], a[3], a[4], a[5]);
    EXPECT_EQ(0, show(std::string("peerinfo=") + address));
    EXPECT_NE(0, show(std::string("peerinfo=") + address + ":00"));
    EXPECT_NE(0, show("peerinfo"));
}

// What the air took, not what the driver was given.
TEST_F(Shows, HowManyFramesReachedAStation)
{
    Station &phone = house.station("phone");
    EXPECT_EQ(0, show("stainfo"));
    EXPECT_EQ(0, house.set("vn0", "ResetCounter=1"));
    const auto talk = [&](u32 frames) {
        for (u32 i = 0; i < frames; i++)
            house.stack("vn0").send(phone.address(), "hello");
    };
    talk(6);
    house.air.fate = [&](const air::Frame &frame) {
        return frame.address(1) == phone.address() ? air::Fate::IsLost : air::Fate::Arrives;
    };
    talk(2);
    house.air.fate = nullptr;
    EXPECT_EQ(0, show("stainfo"));
    EXPECT_TRUE(logged("2         , 8, 75%"));
    talk(2);
    EXPECT_EQ(0, show("stainfo"));
    EXPECT_TRUE(logged("2         , 10, 80%"));
    EXPECT_EQ(0, house.set("vn0", "ResetCounter=1"));
    EXPECT_EQ(0, show("stainfo"));
    EXPECT_TRUE(logged("0         , 0, 0%"));
}

TEST_F(Shows, TheWholeTableToTools)
{
    constexpr int get_mac_table = 0x8BEF;
    u8 *user = house.kernel.userMap(4096, 4096, 4096);
    iwreq request{};
    request.u.data = {.pointer = user, .length = 0};
    EXPECT_EQ(0, house.kernel.ioctl("vn0", get_mac_table, request));
    EXPECT_EQ(1, user[0]);
    EXPECT_TRUE(std::equal(user + 5, user + 11, house.station("phone").address().begin()));
    EXPECT_EQ(1, user[11]) << "its association id";
    house.kernel.userUnmap(user);
}

// What works prints and says so; what is refused touches nothing.
TEST_F(Shows, EveryTableAndRegister)
{
    for (const char *command :
         {"psinfo",    "bainfo",      "wtbl=1",  "mibinfo",      "dbdcinfo",       "devinfo",      "sysinfo",
          "tpinfo",    "trinfo",      "txqinfo", "txopinfo",     "wifi_sys",       "manual_txop",  "pseinfo",
          "pleinfo=1", "protectinfo", "ctinfo",  "txdinfo=0010", "dumpmem=100000", "wtbltlv=1:0:2"}) {
        EXPECT_EQ(0, show(command)) << command;
        EXPECT_FALSE(house.kernel.log.empty()) << command;
    }
    EXPECT_EQ(0, show("sta_tr")) << "in a category that is off";
    for (const char *command : {"tmacinfo", "agginfo", "ccainfo", "psedata=1:1", "psedata=1", "txdinfo=fff", "txdinfo",
                                "dumpmem", "wtbl=300", "wtbltlv=1:2"})
        EXPECT_NE(0, show(command)) << command;
    house.kernel.log.clear();
    wifi_dump_info();
    EXPECT_TRUE(logged("--------VN0--------"));
}

// Its time-out would come for every station and queue.
TEST_F(Shows, ADeafFirmwareIsAskedOnce)
{
    house.qchip.firmware->treat(0x30, {.mute = true});
    const u64 before = kern::now_us();
    EXPECT_EQ(0, show("stainfo"));
    EXPECT_GT(10'000'000u, kern::now_us() - before);
}
