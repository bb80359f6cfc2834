// Sends private commands and ioctls with random values, and private commands while the firmware is silent or refuses
// them. To repeat a random test, set QL_SEED to the seed that it has printed. With QL_TELL set, the first two tests
// print each command before they send it.
#include "tests/fixtures/testbed.h"

#include "ql_wifi/embedded/common/commands/priv_cmd.h"
#include "ql_wifi/mcu/fw_ids.h"

#include "platform/chip/firmware.h"

#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>
#include <linux/wireless.h>
#include <random>
#include <set>

namespace {

// Values for private commands: numbers, words, addresses, and lists with different separators.
constexpr const char *kValues[] = {"",
                                   "0",
                                   "1",
                                   "2",
                                   "3",
                                   "4",
                                   "8",
                                   "36",
                                   "-1",
                                   "100",
                                   "300",
                                   "65537",
                                   "4294967295",
                                   "ci",
                                   "UNITED STATES",
                                   "TIME",
                                   "OPEN",
                                   "WPA2PSK",
                                   "AES",
                                   "12345670",
                                   "0123456789",
                                   "aa",
                                   "zz",
                                   "10.0.0.1;10.0.0.2",
                                   "02:57:A0:00:00:01;02:57:A0:00:00:02",
                                   "02:57:A0:00:00:01",
                                   "02:57:A0:00:00:01-1",
                                   "1-erp+gf",
                                   "1-1",
                                   "0-0-1",
                                   "1-2-3-4-5-6-7-8-9-10-11-12",
                                   "0:1",
                                   "1:0:1",
                                   "1:1:1:1:1:1",
                                   "0:0:0:0:0:0:0:0:0:0:0:0:0:0:0:0",
                                   "ff:ff:ff:ff:ff:ff:ff:ff:ff:ff:ff:ff:ff:ff:ff:ff:ff:ff:ff:ff",
                                   "1_1_1_1_1"};

// True: the keyword belongs to a factory command. Such commands can rewrite the chip's EEPROM data, or switch the radio
// to a laboratory mode. The access point then can't serve stations.
bool isFactoryCommand(const std::string &keyword)
{
    return keyword.starts_with("efuse") || keyword == "bufferWriteBack" || keyword == "Icap_WifiSpec_Switch";
}

// If QL_TELL is set, prints a step before it runs. The last line then shows which step ended the process.
void logStepIfRequested(const std::string &what)
{
    if (!std::getenv("QL_TELL"))
        return;
    printf("%s\n", what.c_str());
    fflush(stdout);
}

struct CommandFuzzer {
    Testbed &testbed;
    std::mt19937 random;
    u8 *user = testbed.kernel.mapUserMemory(4096, 4096, 4096);
    ~CommandFuzzer() { testbed.kernel.unmapUserMemory(user); }

    u32 randomNumberBelow(u32 end) { return u32(random() % end); }
    const char *randomDevice() { return randomNumberBelow(2) ? "vn0" : "vn1"; }
    void sendRandomCommand()
    {
        const COMMAND_FILES files = all_command_files();
        const COMMAND_FILE &file = *files[randomNumberBelow(u32(files.size()))];
        const bool sets = randomNumberBelow(3);
        const auto rows = sets ? file.set : file.show;
        if (rows.empty())
            return;
        std::string text = rows[randomNumberBelow(u32(rows.size()))].keyword;
        if (isFactoryCommand(text))
            return;
        if (sets || randomNumberBelow(2))
            text += std::string("=") + kValues[randomNumberBelow(std::size(kValues))];
        const char *name = randomDevice();
        logStepIfRequested(std::string(name) + (sets ? " set " : " show ") + text);
        sets ? testbed.set(name, text) : testbed.show(name, text);
    }
    void sendRandomIoctl()
    {
        static constexpr int numbers[] = {0x8BE1, 0x8BEE, 0x8BE7, 0x8BE9, 0x8BF6, 0x8BF2, 0x8BF9};
        static constexpr u16 lengths[] = {0, 1, 4, 6, 8, 10, 36, 41, 52, 68, 520, 4095, 5000};
        static constexpr u16 first[] = {0x100, 0x400, 0x500, 0x530, 0x600, 0x670, 0x710, 0x740, 0x750, 0x940};
        for (u32 i = 0; i < 100; i++)
            user[i] = u8(randomNumberBelow(3) ? 0 : random());
        iwreq request = {};
        request.u.data = {.pointer = user,
                          .length = lengths[randomNumberBelow(std::size(lengths))],
                          .flags = u16((first[randomNumberBelow(std::size(first))] + randomNumberBelow(64)) |
                                       (randomNumberBelow(2) ? 0x8000 : 0))};
        const int number = numbers[randomNumberBelow(std::size(numbers))];
        char text[64];
        snprintf(text, sizeof text, "ioctl %x, code %x, %u bytes", unsigned(number), request.u.data.flags,
                 request.u.data.length);
        logStepIfRequested(text);
        testbed.kernel.ioctl(randomDevice(), number, request);
    }
};

} // namespace

TEST(CommandFuzz, StationJoinsAfterRandomCommands)
{
    const char *wish = std::getenv("QL_SEED"); // the seed of a failed test, to repeat it
    const u32 seed = wish ? u32(std::strtoul(wish, nullptr, 0)) : std::random_device{}();
    SCOPED_TRACE("seed " + std::to_string(seed));
    printf("QL_SEED=%u\n", seed); // printed at once, since SCOPED_TRACE prints nothing if a fault ends the process
    fflush(stdout);
    Testbed testbed("BssidNum=2\nSSID=ci;guests\nWirelessMode=9\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    ASSERT_EQ(0, testbed.open("vn1"));
    {
        CommandFuzzer tools{testbed, std::mt19937(seed)};
        for (u32 i = 0; i < 400; i++) {
            tools.randomNumberBelow(4) ? tools.sendRandomCommand() : tools.sendRandomIoctl();
            if (i % 20 == 0)
                testbed.station(i % 40 ? "phone" : "tablet").startJoin("ci");
            testbed.wait(tools.randomNumberBelow(20));
        }
    }
    testbed.close("vn1");
    testbed.close("vn0");
    // A random command may have switched the radio off. Stations then received no deauthentication, and still consider
    // themselves associated.
    for (const char *name : {"phone", "tablet"})
        testbed.station(name).leaveSilently();
    testbed.air.watcher.violations.clear();
    testbed.qchip.firmware->refusals.clear(); // the firmware may refuse random values
    ASSERT_EQ(0, testbed.open("vn0"));
    EXPECT_EQ(0, testbed.set("vn0", "AccessPolicy=0"));
    EXPECT_EQ(0, testbed.set("vn0", "AuthMode=OPEN"));
    EXPECT_EQ(0, testbed.set("vn0", "EncrypType=NONE"));
    EXPECT_EQ(0, testbed.set("vn0", "AssocReqRssiThres=0"));
    EXPECT_EQ(0, testbed.set("vn0", "HideSSID=0"));
    EXPECT_EQ(0, testbed.set("vn0", "SSID=again"));
    EXPECT_TRUE(testbed.station("phone").join("again"));
}

// A private command holds the RTNL lock. Until it returns, no other network device of the router can be configured.
TEST(CommandTimeout, CommandsReturnSoonThoughFirmwareIsSilent)
{
    constexpr u64 a_few_seconds = 8'000'000, a_moment = 100, until_all_is_over = 30'000;
    // tuning the radio takes five firmware commands, and the driver waits for the answer to each
    constexpr u64 five_answers = 16'000'000;
    const std::set<std::string> tunes = {"CountryRegion", "HtBw", "HtExtcha", "TxPower", "VhtBw"};
    const std::set<std::string> may_take_long = {
        "SSID",         "Channel",          "RadioOn",    "Lp",
        "WirelessMode", "MBSSWirelessMode", "HtTxStream", "HtRxStream", // restart the band
        "ATETxBfInit",  "ATETxBfGdInit",                                // stop the access point
        "AP2040Rescan",                                                 // scans other channels
        "bufferMode",   "ThermalReCalMode", // calibrate the radio: an answer may take a minute
    };
    Testbed testbed("SSID=ci\nWirelessMode=9\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    ASSERT_TRUE(testbed.station("phone").join("ci"));
    const auto hears = [&](bool well) {
        for (u32 id = 0; id < 256; id++) {
            testbed.qchip.firmware->setReplyQuirk(u8(id), {.times = well ? 0 : 0xFFFFFFFF, .mute = !well});
            if (id && id != CMD_ID_EXT_CMD)
                testbed.qchip.firmware->setReplyQuirk(u8(id), 0, {.times = well ? 0 : 0xFFFFFFFF, .mute = !well});
        }
    };
    const auto check = [&](const std::string &keyword, const char *value, bool sets) {
        const std::string text = keyword + "=" + value;
        logStepIfRequested(text);
        hears(false);
        const u64 before = kern::now_us();
        sets ? testbed.set("vn0", text) : testbed.show("vn0", text);
        const u64 took = kern::now_us() - before;
        EXPECT_GT(tunes.contains(keyword) ? five_answers : a_few_seconds, took) << text;
        hears(true);
        testbed.wait(took > 1'000'000 ? until_all_is_over : a_moment);
    };
    const bool all = std::getenv("QL_ALL_VALUES");
    for (const COMMAND_FILE *file : all_command_files())
        for (const bool sets : {true, false})
            for (const PRIV_CMD_ENTRY &row : sets ? file->set : file->show) {
                if (isFactoryCommand(row.keyword) || may_take_long.contains(row.keyword))
                    continue;
                for (const char *value : {"1", "1-1-1", "1:1:1:1:1:1"})
                    check(row.keyword, value, sets);
                for (const char *value : kValues)
                    if (all)
                        check(row.keyword, value, sets);
            }
    testbed.air.watcher.violations.clear();
}

// If the firmware refuses one of the requests of a private command, the command fails. The BSS then continues on its
// channel, or works again after its next restart.
TEST(FirmwareRefusal, CommandFailsButStationCanStillJoin)
{
    const struct {
        const char *command;
        u8 refused;
    } cases[] = {
        {"SSID=other", EXT_CMD_ID_BSSINFO_UPDATE},     {"SSID=other", EXT_CMD_ID_DEVINFO_UPDATE},
        {"Channel=11", EXT_CMD_ID_CHANNEL_SWITCH},     {"WirelessMode=7", EXT_CMD_ID_CHANNEL_SWITCH},
        {"HtTxStream=1", EXT_CMD_ID_BSSINFO_UPDATE},   {"RadioOn=0", EXT_CMD_ID_PM_STATE_CTRL},
        {"HtBw=0", EXT_CMD_ID_CHANNEL_SWITCH},         {"HtExtcha=0", EXT_CMD_ID_CHANNEL_SWITCH},
        {"DtimPeriod=3", EXT_CMD_ID_BSSINFO_UPDATE},   {"BeaconPeriod=200", EXT_CMD_ID_BSSINFO_UPDATE},
        {"McastPhyMode=2", EXT_CMD_ID_BSSINFO_UPDATE}, {"ThermalReCalMode=1", EXT_CMD_ID_THERMAL_RECAL_MODE},
    };
    for (const auto &c : cases) {
        Testbed testbed("SSID=ci\nWirelessMode=9\nChannel=6\nHT_BW=1\nHT_BSSCoexistence=0\n");
        ASSERT_EQ(0, testbed.open("vn0"));
        Station &phone = testbed.station("phone");
        ASSERT_TRUE(phone.join("ci"));
        const u8 centre = testbed.pAd->CommonCfg.CentralChannel;
        const chip::Band radio = testbed.qchip.state.bands[0];
        testbed.qchip.firmware->setReplyQuirk(c.refused, {.status = 1});
        EXPECT_NE(0, testbed.set("vn0", c.command)) << c.command;
        testbed.qchip.firmware->setReplyQuirk(c.refused, {.times = 0});
        testbed.wait(300);
        if (phone.joined()) { // the BSS was not restarted, so it must still be on its channel
            EXPECT_EQ(centre, testbed.pAd->CommonCfg.CentralChannel) << c.command;
            EXPECT_EQ(radio.central_channel, testbed.qchip.state.bands[0].central_channel) << c.command;
            EXPECT_EQ(std::vector<std::string>{}, testbed.air.watcher.violations) << c.command;
        }
        EXPECT_EQ(0, testbed.set("vn0", "SSID=ci")) << c.command;
        EXPECT_TRUE(phone.join("ci")) << c.command;
        testbed.air.watcher.violations.clear();
        testbed.qchip.firmware->refusals.clear();
    }
}
