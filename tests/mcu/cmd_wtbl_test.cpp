#include "tests/fixtures/fw_board.h"

#include "ql_wifi/mcu/cmd_wtbl.h"
#include "ql_wifi/os/linux/log.h"

#include <gtest/gtest.h>

namespace {

constexpr u16 WTBL = chip::Firmware::id(CMD_ID_EXT_CMD, EXT_CMD_ID_WTBL_UPDATE);

struct WtblCommand : testing::Test {
    WtblCommand()
    {
        board.startFirmware();
        board.firmware.watcher = [this](const chip::Command &command) { operations += char('0' + command.byte(1)); };
    }
    ~WtblCommand() override { EXPECT_EQ(std::vector<std::string>{}, board.firmware.refusals); }

    std::string operations; // operations of the received commands, in the order of arrival
    FwBoard board;
    VSMP_ADAPTER *pAd = board.pAd;
};

} // namespace

// If an element's length field were wrong, the driver and the firmware would read beyond the end of the list.
TEST_F(WtblCommand, OnlyValidElementListsAreSent)
{
    using List = std::vector<u8>;
    const List smps{13, 0, 8, 0, 1, 0, 0, 0};
    const auto with = [&smps](List more) {
        more.insert(more.begin(), smps.begin(), smps.end());
        return more;
    };
    List many = smps;
    while (many.size() <= 304)
        many = with(many);
    const struct {
        const char *what;
        u8 operation;
        List list;
        int status;
    } cases[] = {
        {"a reset alone", WTBL_RESET_AND_SET, {}, 0},
        {"a reset of all", WTBL_RESET_ALL, {}, 0},
        {"one element", WTBL_SET, smps, 0},
        {"nothing to set", WTBL_SET, {}, 1},
        {"nothing to ask", WTBL_QUERY, {}, 1},
        {"a list for a reset of all", WTBL_RESET_ALL, smps, 1},
        {"no operation", 0, smps, 1},
        {"unknown operation", 5, {}, 1},
        {"a second element of length 0", WTBL_SET, with({13, 0, 0, 0}), 2},
        {"one shorter than its header", WTBL_SET, with({13, 0, 3, 0}), 2},
        {"one longer than the list", WTBL_SET, with({13, 0, 8, 0, 1}), 2},
        {"less than a header", WTBL_SET, with({13, 0, 8}), 2},
        {"more than a message takes", WTBL_SET, many, 2},
    };
    for (const auto &c : cases) {
        operations.clear();
        List list = c.list;
        EXPECT_EQ(c.status,
                  CmdExtWtblUpdate(pAd, 3, c.operation, list.empty() ? nullptr : list.data(), u16(list.size())))
            << c.what;
        EXPECT_EQ(c.status ? "" : std::string(1, char('0' + c.operation)), operations) << c.what;
    }
    EXPECT_EQ(2, CmdExtWtblUpdate(pAd, 3, WTBL_SET, nullptr, 8));

    // The driver also sends elements with an unknown tag, because the firmware may support more tags than the driver.
    List unknown{40, 0, 8, 0, 1, 2, 3, 4};
    EXPECT_EQ(0, CmdExtWtblUpdate(pAd, 3, WTBL_SET, unknown.data(), 8));
    EXPECT_EQ((chip::Block{3, 2, 1, 0, 0, 0, 0, 0, 40, 0, 8, 0, 1, 2, 3, 4}), board.firmware.last[WTBL]);
    EXPECT_EQ(1u, std::exchange(board.firmware.refusals, {}).size());
}

TEST_F(WtblCommand, WordsAreReadAndWrittenUnderAMask)
{
    EXPECT_EQ(0, WtblDwSet(pAd, 3, 1, 2, 0, 0x12345678));
    EXPECT_EQ(0, WtblDwSet(pAd, 3, 1, 2, 0xFFFF00FF, 0xA500));
    EXPECT_EQ(0x1234A578u, WtblDwQuery(pAd, 3, 1, 2));
    for (const chip::ReplyQuirk &manner : {chip::ReplyQuirk{.times = 1, .mute = true}, {.times = 1, .length = 40}}) {
        board.firmware.setReplyQuirk(EXT_CMD_ID_WTBL_UPDATE, manner);
        EXPECT_EQ(0u, WtblDwQuery(pAd, 3, 1, 2)) << "no answer, or half of one";
    }

    WtblList<sizeof(WtblDump)> dump;
    dump.add(WtblDump{});
    EXPECT_EQ(0, dump.send(pAd, 3, WTBL_QUERY));
    EXPECT_EQ(0x78, reinterpret_cast<const WtblDump *>(dump.bytes)->words[2 * 4]);

    operations.clear();
    board.firmware.setReplyQuirk(EXT_CMD_ID_WTBL_UPDATE, {.times = 1, .mute = true});
    const WTBL_DW words[] = {{3, 0, 1}, {4, 0, 2}, {5, 0, 3}};
    EXPECT_NE(0, WtblResetAndDWsSet(pAd, 3, 1, words)) << "the first command has no answer";
    EXPECT_EQ("122", operations);
    EXPECT_EQ(0u, WtblDwQuery(pAd, 3, 1, 2)) << "the entry began empty";
    EXPECT_EQ(3u, WtblDwQuery(pAd, 3, 1, 5));
}

TEST_F(WtblCommand, KeyIsNotLogged)
{
    DebugLevel = LOG_INFO;
    WtblSecurityKey key{.rkv = 1, .algorithm = WTBL_CIPHER_CCMP128, .key_id = 2, .key_len = 16};
    std::fill_n(key.key, 16, 0xA7);
    EXPECT_EQ(0, set_wtbl_element(pAd, 3, key));
    std::string told;
    for (const kern::LogLine &line : board.kernel.log)
        told += line.text.starts_with("CmdExtWtblUpdate(") ? line.text : "";
    EXPECT_EQ("CmdExtWtblUpdate(WTBL_SECURITY_KEY), ucAddRemove = 0, ucAlgorithmId = 4, ucKeyId = 2, ucKeyLen = 16",
              told);
}
