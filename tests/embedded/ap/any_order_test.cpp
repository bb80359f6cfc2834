// Whatever tools send, and in whatever order: stations come and go meanwhile, and the next open works.
#include "tests/fixtures/house.h"

#include "ql_wifi/embedded/common/commands/priv_cmd.h"

#include <cstring>
#include <gtest/gtest.h>
#include <linux/wireless.h>
#include <random>

namespace {

struct Tools {
    House &house;
    std::mt19937 random;
    u8 *user = house.kernel.userMap(4096, 4096, 4096);
    ~Tools() { house.kernel.userUnmap(user); }

    u32 below(u32 end) { return u32(random() % end); }
    const char *device() { return below(2) ? "vn0" : "vn1"; }

    void command()
    {
        static constexpr const COMMAND_FILE *files[] = {&ap_cfg_cmds,         &ap_cfg_acl_cmds,   &ap_cfg_bss_cmds,
                                                        &ap_cfg_country_cmds, &ap_cfg_mcast_cmds, &ap_cfg_security_cmds,
                                                        &ap_cfg_sta_cmds,     &protect_cmds,      &wsc_cmds};
        static constexpr const char *values[] = {"",
                                                 "0",
                                                 "1",
                                                 "2",
                                                 "3",
                                                 "4",
                                                 "8",
                                                 "-1",
                                                 "100",
                                                 "300",
                                                 "65537",
                                                 "ci",
                                                 "UNITED STATES",
                                                 "TIME",
                                                 "12345670",
                                                 "aa",
                                                 "10.0.0.1;10.0.0.2",
                                                 "02:57:A0:00:00:01;02:57:A0:00:00:02",
                                                 "02:57:A0:00:00:01",
                                                 "1-erp+gf",
                                                 "1-1"};
        const auto rows = files[below(std::size(files))]->set;
        const std::string text = rows[below(u32(rows.size()))].keyword;
        house.set(device(), text + "=" + values[below(std::size(values))]);
    }
    void code()
    {
        static constexpr int numbers[] = {0x8BE1, 0x8BEE, 0x8BE7, 0x8BE9, 0x8BF6, 0x8BF2, 0x8BF9};
        static constexpr u16 lengths[] = {0, 1, 4, 6, 8, 10, 36, 52, 68, 520, 4095, 5000};
        static constexpr u16 first[] = {0x100, 0x400, 0x500, 0x530, 0x600, 0x670, 0x710, 0x740, 0x750};
        for (u32 i = 0; i < 100; i++)
            user[i] = u8(below(3) ? 0 : random());
        iwreq request = {};
        request.u.data = {.pointer = user,
                          .length = lengths[below(std::size(lengths))],
                          .flags = u16((first[below(std::size(first))] + below(64)) | (below(2) ? 0x8000 : 0))};
        house.kernel.ioctl(device(), numbers[below(std::size(numbers))], request);
    }
};

} // namespace

TEST(Tools, MaySendAnythingInAnyOrder)
{
    const u32 seed = std::random_device{}();
    SCOPED_TRACE("seed " + std::to_string(seed));
    RecordProperty("seed", std::to_string(seed));
    printf("seed %u\n", seed); // also for a fault that ends the process
    fflush(stdout);
    House house("BssidNum=2\nSSID=ci;guests\nWirelessMode=9\n");
    ASSERT_EQ(0, house.open("vn0"));
    ASSERT_EQ(0, house.open("vn1"));
    {
        Tools tools{house, std::mt19937(seed)};
        for (u32 i = 0; i < 400; i++) {
            tools.below(3) ? tools.command() : tools.code();
            if (i % 20 == 0)
                house.station(i % 40 ? "phone" : "tablet").seek("ci");
            house.wait(tools.below(20));
        }
    }
    house.close("vn1");
    house.close("vn0");
    ASSERT_EQ(0, house.open("vn0"));
    EXPECT_EQ(0, house.set("vn0", "AccessPolicy=0"));
    EXPECT_EQ(0, house.set("vn0", "AuthMode=OPEN"));
    EXPECT_EQ(0, house.set("vn0", "EncrypType=NONE"));
    EXPECT_EQ(0, house.set("vn0", "AssocReqRssiThres=0"));
    EXPECT_EQ(0, house.set("vn0", "HideSSID=0"));
    EXPECT_EQ(0, house.set("vn0", "SSID=again"));
    EXPECT_TRUE(house.station("phone").join("again"));
}
