// Tests which firmware commands must succeed when an interface is opened: those for the EEPROM image, the translation
// of received headers, the interface's own MAC address, its BSS and its channel. If the firmware refuses another
// command, the driver only logs this.
#include "ql_wifi/mcu/fw_ids.h"

#include "platform/chip/firmware.h"

#include "tests/fixtures/testbed.h"

#include <gtest/gtest.h>

namespace {

struct FwOpen : testing::Test {
    OneCard card;
    VSMP_ADAPTER *pAd = card.pAd;
    chip::Firmware &firmware = *card.qchip.firmware;

    bool openWithReplyQuirk(u8 ext, const chip::ReplyQuirk &manner)
    {
        firmware.setReplyQuirk(ext, manner);
        const bool opened = card.open("vn0") == 0;
        firmware.setReplyQuirk(ext, {});
        if (opened)
            card.close("vn0");
        return opened;
    }
};

} // namespace

TEST_F(FwOpen, OpenFailsOnlyIfARequiredCommandFails)
{
    const chip::ReplyQuirk refused{.status = 1}, briefly{.status = 1, .brief = true}, lost{.mute = true};
    enum Need { No, IfKnown, Yes };
    const struct {
        u8 ext;
        Need need;
    } commands[] = {
        {EXT_CMD_ID_EFUSE_BUFFER_MODE, IfKnown},
        {EXT_CMD_ID_RX_HDR_TRANS, IfKnown},
        {EXT_CMD_ID_CHANNEL_SWITCH, Yes},
        {EXT_CMD_ID_BSSINFO_UPDATE, Yes},
        {EXT_CMD_ID_DEVINFO_UPDATE, Yes},
        {EXT_CMD_ID_EDCA_SET, No},
        {EXT_CMD_ID_SET_RX_PATH, No},
    };
    for (const auto &c : commands) {
        SCOPED_TRACE(testing::Message() << std::hex << int(c.ext));
        EXPECT_EQ(c.need == No, openWithReplyQuirk(c.ext, refused));
        EXPECT_EQ(c.need == No, openWithReplyQuirk(c.ext, briefly));
        EXPECT_EQ(c.need == No, openWithReplyQuirk(c.ext, lost));
        EXPECT_EQ(c.need != Yes, openWithReplyQuirk(c.ext, {.status = 0xFE})) << "unknown";
    }
    EXPECT_TRUE(openWithReplyQuirk(0, {}));
}

TEST_F(FwOpen, OpenSucceedsIfTheEepromImageIsReadSlowly)
{
    // While the firmware reads the EEPROM image, it replies to no other command, such as the temperature query.
    firmware.setReplyQuirk(EXT_CMD_ID_GET_THERMAL_SENSOR, {.mute = true});
    EXPECT_TRUE(openWithReplyQuirk(EXT_CMD_ID_EFUSE_BUFFER_MODE, {.late_us = 50'000'000}));
}

// The network configuration is locked while an interface is opened. So only the first wait for the chip's processors is
// long. A chip that is not ready until the driver resets it still opens.
TEST_F(FwOpen, OpenWaitsLongForASlowChipButOnlyOnceForADeadChip)
{
    const struct {
        const char *what;
        u64 ready_s;     // time after which the chip reports that its processors run
        int opened;      // result of the open
        u64 open_s_most; // longest duration of the open
    } cases[] = {{"dead", 1000, -1, 60}, {"slow", 25, 0, 30}, {"ready after the reset", 32, 0, 40}};
    for (const auto &c : cases) {
        const u64 begin = kern::now_us(), second = 1'000'000;
        card.qchip.onRead(0x1134, [=](u32 state) { return kern::now_us() - begin < c.ready_s * second ? 0 : state; });
        EXPECT_EQ(c.opened, card.open("vn0")) << c.what;
        EXPECT_GT(c.open_s_most, (kern::now_us() - begin) / second) << c.what;
        if (c.opened == 0)
            card.close("vn0");
    }
}

// The firmware may confirm a setting with the short command result.
TEST_F(FwOpen, ShortCommandResultsAreAccepted)
{
    for (const u8 ext : {EXT_CMD_ID_PM_STATE_CTRL, EXT_CMD_ID_EFUSE_BUFFER_MODE, EXT_CMD_ID_EDCA_SET,
                         EXT_CMD_ID_MAC_ENABLE_CTRL, EXT_CMD_ID_RX_HDR_TRANS, EXT_CMD_ID_CHANNEL_SWITCH})
        firmware.setReplyQuirk(ext, {.brief = true});
    EXPECT_EQ(0, card.open("vn0"));
}

TEST_F(FwOpen, OpenSucceedsIfARetriedCommandSucceeds)
{
    EXPECT_TRUE(openWithReplyQuirk(EXT_CMD_ID_CHANNEL_SWITCH, {.times = 1, .mute = true}));
    EXPECT_TRUE(openWithReplyQuirk(EXT_CMD_ID_CHANNEL_SWITCH, {.times = 1, .status = 1}));
    EXPECT_TRUE(openWithReplyQuirk(EXT_CMD_ID_BSSINFO_UPDATE, {.times = 1, .status = 1}));
    EXPECT_FALSE(openWithReplyQuirk(EXT_CMD_ID_CHANNEL_SWITCH, {.times = 2, .status = 1}));
}

TEST_F(FwOpen, OpenFailsIfTheChannelIsNotSet)
{
    const auto switch_channel = pAd->archOps.archSwitchChannel;
    ASSERT_EQ(0, card.open("vn0"));
    card.close("vn0");
    pAd->archOps.archSwitchChannel = nullptr;
    EXPECT_EQ(-1, card.open("vn0")) << "the channel of the last open counts for nothing";
    pAd->archOps.archSwitchChannel = switch_channel;
    EXPECT_TRUE(openWithReplyQuirk(0, {}));
}

// Without power limits, the card would transmit at full power. So opening an interface must fail if there is no memory
// for the command that enables the limits.
TEST(PowerLimits, OpenFailsIfPowerLimitsCannotBeEnabled)
{
    Testbed testbed("SSID=ci\nSKUenable=1\n");
    u64 &allocations = testbed.kernel.faults.allocations, limits_at = 0;
    testbed.qchip.firmware->watcher = [&](const chip::Command &command) {
        if (command.ext == EXT_CMD_ID_TX_POWER_FEATURE_CTRL && command.byte(0) == 0 && command.byte(1) == 1)
            limits_at = allocations;
    };
    const auto opens = [&](u64 failing) {
        limits_at = allocations = 0;
        testbed.kernel.faults.allocation = failing;
        const bool opened = testbed.open("vn0") == 0;
        testbed.kernel.faults.allocation = 0;
        if (opened)
            testbed.close("vn0");
        return opened;
    };
    ASSERT_TRUE(opens(0) && opens(0)); // opening vn0 for the first time also creates the other network devices
    const u64 told_at = limits_at;
    ASSERT_NE(0u, told_at);
    for (u64 n = told_at - 8; n < told_at; n++)
        EXPECT_FALSE(opens(n) && !limits_at) << n;
}

// While an interface is opened, the kernel holds its network lock. Everything else that needs this lock must wait, so
// opening must not take long.
TEST_F(FwOpen, OpenFailsSoonIfTheFirmwareStopsReplying)
{
    // commands that wait for a reply, counted from the start of the firmware until the interface is up
    u64 commands = 0;
    std::vector<std::pair<u8, u8>> silenced;
    u64 silent_from = ~0ull;
    firmware.watcher = [&](const chip::Command &command) {
        if (!firmware.running() || !command.waits() || ++commands < silent_from)
            return;
        silenced.emplace_back(command.cid, command.ext);
        firmware.setReplyQuirk(command.cid, command.ext, {.mute = true});
    };
    ASSERT_EQ(0, card.open("vn0")); // opening vn0 for the first time also creates the other network devices
    card.close("vn0");
    commands = 0;
    ASSERT_EQ(0, card.open("vn0"));
    const u64 all = commands;
    card.close("vn0");

    for (const u64 n : {u64(1), u64(2), all / 4, all / 2, 3 * all / 4, all}) {
        commands = 0;
        silent_from = n;
        const u64 start = card.qchip.now();
        EXPECT_EQ(-1, card.open("vn0")) << n;
        const bool at_image = silenced[0].second == EXT_CMD_ID_EFUSE_BUFFER_MODE; // this command may take a minute
        EXPECT_GT(at_image ? 70'000'000u : 10'000'000u, card.qchip.now() - start) << n << " of " << all;
        silent_from = ~0ull;
        for (const auto &[cid, ext] : silenced)
            firmware.setReplyQuirk(cid, ext, {});
        silenced.clear();
        EXPECT_TRUE(openWithReplyQuirk(0, {})) << n;
    }
}

// For five seconds, the firmware carries out commands but sends no replies. The second interface may fail to open, but
// the first one must stay up.
TEST(SilentFirmware, OpeningASecondInterfaceKeepsTheFirstUp)
{
    for (const char *device : {"vn1", "apcli0"}) {
        SCOPED_TRACE(device);
        Testbed testbed("BssidNum=2\nSSID1=home\nSSID2=guests\nWirelessMode=9\nChannel=6\nApCliEnable=1\n"
                        "ApCliSsid=north\n");
        ASSERT_EQ(0, testbed.open("vn0"));
        testbed.wait(2500);
        chip::Firmware &firmware = *testbed.qchip.firmware;
        const u64 busy_until = testbed.qchip.now() + 5'000'000;
        firmware.watcher = [&](const chip::Command &command) {
            firmware.setReplyQuirk(command.cid, command.ext, {.mute = testbed.qchip.now() < busy_until});
        };
        testbed.open(device);
        testbed.wait(60'000);
        EXPECT_TRUE(testbed.station("phone").join("home"));
        firmware.watcher = nullptr;
    }
}
