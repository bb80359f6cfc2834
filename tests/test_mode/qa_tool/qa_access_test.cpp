// Requests by which the factory's tool accesses registers and the EEPROM image, and runs the loop-back test of the host
// interface.
#include "tests/test_mode/qa_tool/qa_tool_testbed.h"

#include "ql_wifi/os/linux/log.h"

TEST(QaAccess, ReadsAndWritesMacAndRfRegisters)
{
    constexpr u32 near = 0x24900, far = 0x820F4000;
    QaToolTestbed line;
    QaTool &tool = line.tool;
    chip::Chip &chip = line.qchip;
    EXPECT_EQ(0, tool.sendRequest(0x1301, {far + 3, 0x12345678}).status);
    EXPECT_EQ(0x12345678u, chip.peekAt(far)) << "the lowest bits are nobody's";
    EXPECT_EQ(0x12345678u, tool.sendRequest(0x1300, {far + 1}).word(0));

    const auto bulk = [&](u32 address, u16 count) {
        return tool.send(0x1302, toBigEndianBytes({address}) + std::vector<u8>{u8(count >> 8), u8(count)});
    };
    for (u32 i = 0; i < 371; i++)
        chip.pokeAt(0x81000000 + 4 * i, i);
    u32 commands = 0;
    chip.firmware->watcher = [&](const chip::Command &) { commands++; };
    DebugLevel = LOG_TRACE;
    const QaTool::Answer whole = bulk(0x81000000, 371);
    EXPECT_EQ(std::tuple(0, 1484u, 370u, 3u), std::tuple(whole.status, whole.values.size(), whole.word(370), commands));
    EXPECT_EQ(1, bulk(0x81000000, 372).status);
    EXPECT_EQ(0u, bulk(0x81000000, 0).values.size());
    chip.poke(near + 4, 7);
    EXPECT_EQ(7u, bulk(near, 2).word(1));
    EXPECT_EQ(3u, commands) << "what the window holds needs no firmware";
    EXPECT_EQ(u32(LOG_TRACE), DebugLevel);
    chip.firmware->watcher = nullptr;

    EXPECT_EQ(0, tool.sendRequest(0x1304, {1, 0x40, 3, 10, 11, 12}).status);
    EXPECT_EQ(12u, tool.sendRequest(0x1303, {1, 0x40, 3}).word(2));
    u32 reads = 0;
    chip.firmware->watcher = [&](const chip::Command &command) {
        if (command.ext == 0x02 && ++reads == 3)
            line.refuseNextCommand(0x02);
    };
    const QaTool::Answer part = tool.sendRequest(0x1303, {1, 0x40, 4});
    EXPECT_GT(part.status, 0);
    EXPECT_EQ(std::tuple(16u, 10u, 11u), std::tuple(part.values.size(), part.word(0), part.word(1)));
    chip.firmware->watcher = nullptr;
}

namespace {

struct EepromTestbed : AteTestbed {
    explicit EepromTestbed(const std::string &store) : AteTestbed("SSID=ci\nE2pAccessMode=" + store + "\n")
    {
        std::filesystem::create_directories(root + "/etc/wlan"); // folder of the EEPROM image's file
    }
    QaTool tool{kernel};
    std::vector<u8> readEeprom(u16 offset, u16 length)
    {
        return tool.send(0x1307, {u8(offset >> 8), u8(offset), u8(length >> 8), u8(length)}).values;
    }
    int writeEeprom(u16 offset, const std::vector<u8> &bytes)
    {
        const auto length = bytes.size();
        return tool.send(0x1308, std::vector<u8>{u8(offset >> 8), u8(offset), u8(length >> 8), u8(length)} + bytes)
            .status;
    }
};

} // namespace

TEST(QaAccess, ReadsAndWritesEepromImageByWordAndBlock)
{
    for (const char *store : {"2", "4"}) { // 2: flash, 4: file
        EepromTestbed card(store);
        EXPECT_EQ(std::strtoul(store, nullptr, 10), card.tool.sendRequest(0x1522).word(0));
        EXPECT_EQ(0, card.writeEeprom(0x100, {0x12, 0x34, 0x56, 0x78}));
        EXPECT_EQ((std::vector<u8>{0x34, 0x12}),
                  (std::vector<u8>{card.pAd->e2p_buffer[0x100], card.pAd->e2p_buffer[0x101]}));
        EXPECT_EQ((std::vector<u8>{0x12, 0x34, 0x78}), card.readEeprom(0x100, 3)) << "a single byte is the image's";
        std::vector<u8> block(16, 0x42);
        block[0] = 0x41;
        EXPECT_EQ(0, card.writeEeprom(1008, block));
        EXPECT_EQ(block, card.readEeprom(1008, 16));
        EXPECT_EQ(0, card.tool.sendRequest(0x1511, {u32(std::atoi(store))}).status);
        EXPECT_EQ(0xFFFF, card.writeEeprom(1020, std::vector<u8>(8)));
        EXPECT_EQ(0xFFFF, card.tool.send(0x1307, {0x03, 0xFC, 0, 8}).status);
        EXPECT_EQ(0xFFFF, card.tool.send(0x1308, {0, 0, 0xF0, 0}).status) << "no byte behind the image leaves";
        EXPECT_EQ(store[0] == '2' ? 0 : 1, card.tool.sendRequest(0x1511, {2}).status) << "there may be no flash";
    }
}

TEST(QaAccess, ReadsChipIdAndSwitchesDbdcMode)
{
    QaToolTestbed line;
    QaTool &tool = line.tool;
    EXPECT_EQ(36u, tool.sendRequest(0x1500).values.size());
    EXPECT_EQ(0x5290u, tool.sendRequest(0x1514).word(0) & 0xFFFF);
    EXPECT_EQ(std::tuple(1u, 2u, 0u),
              std::tuple(tool.sendRequest(0x152D, {0}).word(0), tool.sendRequest(0x152D, {1}).word(0),
                         tool.sendRequest(0x152D, {2}).word(0)));
    EXPECT_EQ(0, tool.sendRequest(0x150F, {1, 100}).status);
    EXPECT_EQ(1, tool.sendRequest(0x150F, {3, 100}).status) << "there is no such role";
    EXPECT_EQ(0, tool.sendRequest(0x152C, {1, 2}).status);
    EXPECT_EQ(2u, tool.sendRequest(0x152D, {1}).word(0)) << "the first network has moved there";
    EXPECT_TRUE(line.station("phone").join("ci") && line.station("phone").channel() == 36);
    EXPECT_EQ(1, tool.send(0x1306, {4, 0, 1, 2}).status) << "behind the image";
}

TEST(QaAccess, LoopbackReportsItsStatusAndPackets)
{
    AteTestbed card;
    QaTool tool(card.kernel);
    EXPECT_EQ(1, tool.sendRequest(0x1524, {32, 40, 1, 1}).status) << "the access point needs its firmware";
    ASSERT_EQ(0, tool.sendRequest(0x1000).status);
    EXPECT_EQ(1, tool.sendRequest(0x1524, {31, 40, 1, 1}).status) << "shorter than a descriptor";
    EXPECT_EQ(0, tool.sendRequest(0x1002, {3, 100 << 16}).status);
    card.wait(20);
    EXPECT_EQ(3u, card.sent.size());
    EXPECT_EQ(3u, tool.sendRequest(0x1313).word(0));
    EXPECT_EQ(0, tool.sendRequest(0x1007).status);

    std::vector<u8> long_one(2044, 0x11);
    EXPECT_EQ(0, tool.send(0x1527, toBigEndianBytes({2044}) + long_one).status);
    EXPECT_EQ(0, tool.sendRequest(0x1524, {64, 64, 1, 0}).status);
    EXPECT_EQ(ATE_TX_DONE_LOOPBACK, card.pAd->ATECtrl.TxDoneMode);
    card.wait(1000);
    EXPECT_EQ((std::pair{2u, 2u}), (std::pair{tool.sendRequest(0x1526).word(0), tool.sendRequest(0x1526).word(1)}))
        << "nothing comes back here";
    EXPECT_EQ(0, tool.sendRequest(0x1525).status);
    EXPECT_EQ(ATE_TX_DONE_NORMAL, card.pAd->ATECtrl.TxDoneMode);

    // The answer contains the sent and the received packet, cut to the length of the tool's frame.
    ATE_LOOPBACK &loop = card.pAd->ATECtrl.Loopback;
    loop.TxRawLen = 3000;
    loop.RxRawLen = 10;
    EXPECT_EQ(std::tuple(2046u, 2038u),
              std::tuple(tool.sendRequest(0x1529).values.size(), tool.sendRequest(0x1529).word(0)));
    loop.TxRawLen = 20;
    const QaTool::Answer both = tool.sendRequest(0x1529);
    EXPECT_EQ((std::tuple{38ul, 20u, 10u}), (std::tuple{both.values.size(), both.word(0), both.word(6)}));
}
