// What the factory's tool reads about received frames and MU-MIMO.
#include "tests/test_mode/qa_tool/qa_tool_testbed.h"

#include "board/iwpriv.h"

#include <numeric>

TEST(QaRxStatistics, RegistersAreMappedToReportWords)
{
    // Each row contains a register, its value, and the words of the report in which its fields appear.
    struct Row {
        u32 reg, value;
        std::vector<std::pair<u32, u32>> words;
    };
    const std::vector<Row> rows = {
        {0x24814, 0x00010001, {{0, 1}}},
        {0x24830, 0x02000002, {{1, 0x02000002}}},
        {0x10220, 0x00030033, {{14, 0x33}, {15, 3}}},
        {0x1021C, 0x00040044, {{2, 0x44}, {3, 4}}},
        {0x1020C, 0x00050055, {{4, 0x55}, {5, 5}}},
        {0x10210, 0x00060066, {{6, 6}, {7, 0x66}}},
        {0x10214, 0x00070077, {{8, 7}, {9, 0x77}}},
        {0x121A8,
         0xC0C1C2C3,
         {{10, u32(-63)}, {11, u32(-64)}, {12, u32(-61)}, {13, u32(-62)}, {34, u32(-64)}, {38, u32(-63)}}},
        {0x129A8, 0xD0D1D2D3, {{36, u32(-48)}, {37, u32(-46)}, {40, u32(-47)}, {41, u32(-45)}}},
        {0x121B0, 0x00040000, {{42, 1}}},
        {0x129B0, 0xFFFBFFFF, {{43, 0}}},
        {0x24A14, 14, {{24, 14}}},
        {0x24A30, 15, {{25, 15}}},
        {0x24834, 16, {{23, 16}}},
        {0x24A34, 17, {{54, 17}}},
        {0x24818, 0x00120000, {{22, 18}}},
        {0x24A18, 0x00130000, {{53, 19}}},
        {0x10420, 0x00200022, {{61, 0x22}, {62, 0x20}}},
        {0x1040C, 0x00220024, {{55, 0x24}, {56, 0x22}}},
        {0x10410, 0x00230025, {{57, 0x23}, {58, 0x25}}},
        {0x10414, 0x00240026, {{59, 0x24}, {60, 0x26}}},
    };
    QaToolTestbed line;
    for (const Row &row : rows)
        line.qchip.poke(row.reg, row.value);
    ATE_RX_STATISTIC &stat = line.pAd->ATECtrl.RxStat;
    stat.FagcRssiIB[3] = -44;
    stat.RxCount[1] = 9;
    line.pAd->e2p_buffer[304] = 0x80 | 0x40 | 2; // RSSI corrections of paths 0 and 3
    line.pAd->e2p_buffer[307] = 0x80 | 3;
    line.band(1).FagcRssiPath = 3;
    for (const u32 question : {1, 2}) {
        const QaTool::Answer report = line.tool.sendRequest(0x1506);
        for (const Row &row : rows)
            for (const auto &[word, value] : row.words) {
                const u32 corrected = word == 10 || word == 11 || word == 34 || word == 38 ? 2
                                      : word == 37 || word == 41                           ? u32(-3)
                                                                                           : 0;
                EXPECT_EQ(value + corrected, report.word(word)) << word;
            }
        EXPECT_EQ(std::pair(u32(-47), 9u), std::pair(report.word(29), report.word(44))) << question;
        for (const Row &row : rows) // reading may have cleared the counters
            line.qchip.poke(row.reg, row.value);
    }
    EXPECT_EQ(2u + 0x02000000u, stat.Word5[0]);
}

TEST(QaMuMimo, RequestsAreForwardedToFirmware)
{
    QaToolTestbed line;
    QaTool &tool = line.tool;
    auto &asked = line.qchip.firmware->asked.multi_user;
    const auto newest = [&](u32 id) { return asked[{0x40, id}]; };
    // The firmware model answers a request with the data that is stored under its number.
    asked[{0x40, 80}] = chip::Block(16, 0x21);
    asked[{0x40, 78}] = chip::Block(80, 0x22);
    asked[{0x40, 82}] = chip::Block(20, 0x23);
    asked[{0x40, 81}] = chip::Block(56, 0x24);
    EXPECT_EQ(std::vector<u8>(16, 0x21), tool.send(0x1560, {0, 5, 0, 0}).values);
    EXPECT_EQ(std::vector<u8>(80, 0x22), tool.sendRequest(0x1563, {1}).values);
    EXPECT_EQ(std::vector<u8>(20, 0x23), tool.sendRequest(0x1563, {0}).values);
    EXPECT_EQ(std::vector<u8>(56, 0x24), tool.sendRequest(0x1569, {3}).values);

    std::vector<u32> users(14);
    for (u32 i = 0; i < users.size(); i++)
        users[i] = 0x100 + i;
    EXPECT_EQ(0, tool.sendRequest(0x1562, users).status);
    line.wait(1);
    EXPECT_EQ((chip::Block{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 1, 0, 0}), newest(77));
    users[0] = 0;
    EXPECT_EQ(0, tool.sendRequest(0x1562, users).status);
    line.wait(1);
    EXPECT_EQ((chip::Block{1, 2, 3, 7, 11, 12, 0, 0, 13, 1, 0, 0}), newest(83));

    EXPECT_EQ(0, tool.send(0x1567, toBigEndianBytes({1}) + std::vector<u8>(480, 7)).status);
    EXPECT_EQ(0, tool.sendRequest(0x156A, {1}).status);
    EXPECT_EQ(0, tool.sendRequest(0x156B, {1, 2, 3, 4, 5, 6}).status);
    line.wait(1);
    EXPECT_EQ(chip::Block(480, 7), newest(75));
    EXPECT_EQ((chip::Block{1, 0, 0, 0, 2, 0, 0, 0, 3, 0, 0, 0, 4, 0, 0, 0, 5, 0, 0, 0, 6, 0, 0, 0}), newest(60));

    std::vector<u32> group(25);
    std::iota(group.begin(), group.end(), 1);
    EXPECT_EQ(0, tool.send(0x1568, toBigEndianBytes(group) + std::vector<u8>(24, 2)).status);
    EXPECT_EQ(0, tool.sendRequest(0x156C, {0, 1, 100, 101, 102, 103, 5, 1}).status);
    line.wait(1);
    EXPECT_EQ((chip::Block{1, 0, 0, 0, 3, 4, 5, 6, 9, 10, 11, 12, 22, 23, 24, 25, 18, 19, 20, 21, 2, 13, 7, 8}),
              newest(74));
    EXPECT_EQ((chip::Block{1,   1, 0, 0, 2,   0, 0, 0, 5,   0, 0, 0, 100, 0, 0, 0,
                           101, 0, 0, 0, 102, 0, 0, 0, 103, 0, 0, 0, 1,   2, 3, 4}),
              newest(31));
}

// Received frames must be counted on either band, also after a radar test and a reset of the counters.
TEST(QaRxStatistics, CountsReceivedFramesOnEitherBand)
{
    QaToolTestbed line;
    const auto receiveFrame = [&](u8 band) {
        air::Bytes frame(60);
        frame[0] = 0x08, frame[4] = 0x02;
        line.qchip.data->receiveFromAir(5, frame, {.band = band});
        line.wait(5);
    };
    ASSERT_EQ(0, line.tool.sendRequest(0x1000).status);
    EXPECT_EQ(0, line.tool.sendRequest(0x1006).status);
    // starts a radar detector, and the next request stops it
    EXPECT_EQ(0, line.tool.sendRequest(0x152E, {0, 0}).status);
    EXPECT_EQ(0, line.tool.sendRequest(0x152F, {0, 0}).status);
    receiveFrame(0);
    EXPECT_EQ(5u, line.tool.sendRequest(0x1506).word(16));
    EXPECT_EQ(0, line.tool.sendRequest(0x100A).status);
    EXPECT_EQ(0, line.tool.sendRequest(0x1200).status);

    EXPECT_EQ(0, line.second.sendRequest(0x1006).status);
    receiveFrame(1);
    EXPECT_EQ(5u, line.tool.sendRequest(0x1506).word(44));
    const std::string text = iwpriv(line.kernel, "vn1", "stat", "").text;
    EXPECT_NE(std::string::npos, text.find("Rx success                      = 5\n")) << text;
    line.endTest();
}

// A production line tests 5 GHz on the first band, and reads that band's count of received frames.
TEST(QaRxStatistics, FirstBandCountsFramesReceivedOn5GHz)
{
    QaToolTestbed line;
    ASSERT_EQ(0, line.tool.sendRequest(0x1000).status);
    ASSERT_EQ(0, line.tool.sendRequest(0x1100, {36}).status);
    ASSERT_EQ(0, line.tool.sendRequest(0x1006).status);
    air::Bytes frame(60);
    frame[0] = 0x08, frame[4] = 0x02;
    line.qchip.data->receiveFromAir(100, frame, {.band = 0});
    line.wait(50);
    EXPECT_EQ(100u, line.tool.sendRequest(0x1506).word(16));
    line.endTest();
}

// The EEPROM image has an RSSI correction for 2.4 GHz, and another one for 5 GHz.
TEST(QaRxStatistics, RssiIsCorrectedByChannelBand)
{
    constexpr u32 in_band = 26, of_2g = 304, of_5g = 308;
    constexpr u8 adds_5 = 0xC5;
    AteTestbed line("SSID=ci\nWirelessMode=14\nChannel=36\n");
    ASSERT_EQ(0, line.set("vn0", "ATE=ATESTART,ATECHANNEL=36:1,ATE=RXFRAME"));
    line.pAd->e2p_buffer[of_2g] = 0;
    line.pAd->e2p_buffer[of_5g] = adds_5;
    line.pAd->ATECtrl.RxStat.FagcRssiIB[0] = -40;
    EXPECT_EQ(-35, s32(QaTool(line.kernel).sendRequest(0x1506).word(in_band)));
}
