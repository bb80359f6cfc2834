// The factory's tool tests a card, which must then work as an access point.
#include "tests/test_mode/qa_tool/qa_tool_testbed.h"

#include <random>

TEST(QaSession, StationJoinsAfterCardWasTested)
{
    QaToolTestbed line;
    QaTool &tool = line.tool;
    Station &phone = line.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    // starts frames, stops a radar detector, sets an RX filter for the packet length, sets AIFS
    for (const u16 id : {0x1002, 0x152F, 0x1312, 0x1521})
        EXPECT_EQ(1, tool.sendRequest(id, {10, 100 << 16}).status) << "there is no test yet";
    line.kernel.faults = {.thread = 1};
    EXPECT_EQ(0, tool.sendRequest(0x1000).status);
    line.kernel.faults = {};
    EXPECT_EQ(1, tool.sendRequest(0x1006).status) << "the test did not begin";
    ASSERT_TRUE(phone.joined());

    ASSERT_EQ(0, tool.sendRequest(0x1000).status);
    EXPECT_EQ(0, tool.sendRequest(0x1101, {MODE_OFDM}).status);
    EXPECT_EQ(0, tool.sendRequest(0x1102, {7}).status);
    EXPECT_EQ(0, tool.sendRequest(0x1104, {BW_20}).status);
    EXPECT_EQ(0, tool.sendRequest(0x1100, {11}).status);
    EXPECT_EQ(11, line.qchip.state.bands[0].control_channel);
    EXPECT_EQ(0, tool.send(0x100E, {0, 20}).status);
    EXPECT_EQ(0, tool.sendRequest(0x1200).status);

    EXPECT_EQ(0, tool.sendRequest(0x1002, {16, 1500 << 16}).status);
    line.wait(50);
    EXPECT_EQ(16u, tool.sendRequest(0x1205).word(0));
    ASSERT_EQ(16u, line.sent.size());
    EXPECT_EQ(1500u, line.sent[0].bytes.size());
    EXPECT_EQ(0, tool.sendRequest(0x1007).status);

    EXPECT_EQ(0, line.second.sendRequest(0x1002, {3, 200 << 16}).status) << "the other interface's band";
    line.wait(50);
    EXPECT_EQ(std::pair(3u, 1), std::pair(tool.sendRequest(0x1313).word(1), int(line.sent.back().how.band)));
    EXPECT_EQ(0, line.second.sendRequest(0x1007).status);

    EXPECT_EQ(0, tool.sendRequest(0x1006).status);
    phone.behaviour.rate = {.mode = 2, .mcs = 5};
    phone.tuneTo(11);
    for (u32 i = 0; i < 5; i++)
        phone.sendRawFrame(air::Bytes(100, 0x08));
    line.wait(50);
    const QaTool::Answer report = tool.sendRequest(0x1506);
    EXPECT_EQ(276u, report.values.size());
    EXPECT_EQ(5u, report.word(16));
    EXPECT_EQ(5u, report.word(66)) << "the last one's rate";
    EXPECT_EQ(0, tool.sendRequest(0x100A).status);

    EXPECT_EQ(0, tool.sendRequest(0x150A, {CALIBRATE_ALL, 0}).status);
    EXPECT_EQ(0, tool.send(0x1306, {0x00, 0x58, 0x12, 0x34}).status);
    EXPECT_EQ((std::vector<u8>{0x12, 0x34}), tool.send(0x1305, {0x00, 0x58}).values);
    EXPECT_EQ(0, tool.sendRequest(0x1001).status);
    EXPECT_TRUE(ate_running(line.pAd));

    line.endTest();
    line.expectStationsCanJoin();
}

// The driver answers only requests that it supports. After any other request, the tool's buffer is unchanged.
TEST(QaSession, OnlyValidRequestsAreAnswered)
{
    QaToolTestbed line;
    QaTool &tool = line.tool;
    for (const u16 id : {0x1003, 0x1010, 0x1012, 0x1512, 0x1016, 0x0FFF, 0x1538, 0x1600, 0xFFFF}) {
        const QaTool::Answer answer = tool.sendRequest(id);
        EXPECT_EQ(0, answer.result);
        EXPECT_EQ(QaTool::Answer::kNone, answer.status) << id;
    }
    for (const u32 index : {7, 13})
        EXPECT_EQ(QaTool::Answer::kNone, tool.sendRequest(0x1600, {index}).status);
    EXPECT_EQ(QaTool::Answer::kNone, tool.sendRequest(0x150F, {1, 120}).status);
    EXPECT_EQ(QaTool::Answer::kNone, tool.sendRequest(0x1580, {3}).status);
    for (const u16 id : {0x1013, 0x151B, 0x1520, 0x1535, 0x1402}) {
        EXPECT_EQ(0, tool.sendRequest(id).status) << id;
        EXPECT_EQ(0u, tool.sendRequest(id).values.size());
    }
    line.kernel.runAsUser(false, [&] { EXPECT_EQ(-T_EPERM, tool.sendRequest(0x1013).result); });
    tool.readable = 2000;
    EXPECT_EQ(-T_EFAULT, tool.send(0x1013, std::vector<u8>(2048)).result);
    tool.readable = QaTool::kFrame;
    tool.writable = 13;
    EXPECT_EQ(-T_EFAULT, tool.sendRequest(0x1013).result);
    tool.writable = QaTool::kFrame;
    line.kernel.faults = {.allocation = 1};
    EXPECT_EQ(-T_ENOMEM, tool.sendRequest(0x1013).result);
    line.kernel.faults = {};
    EXPECT_EQ(0, tool.send(0x1013, std::vector<u8>(3000)).status) << "what is too long is cut";
    tool.magic = 0x80281418;
    const QaTool::Answer answer = tool.sendRequest(0x1013);
    EXPECT_EQ(0, answer.result);
    EXPECT_EQ(QaTool::Answer::kNone, answer.status);
}

namespace {

// Sends each request except those in "but" four times, with random parameters and a random length.
void send_commands_with_random_parameters(QaToolTestbed &line, std::mt19937 &random, const std::vector<u16> &but)
{
    std::vector<u16> ids{0x1580}; // 0x1601 to 0x160C stand for the extended requests 1 to 12 of 0x1600
    for (const auto &[first, last] : std::vector<std::pair<u16, u16>>{{0x1000, 0x1015},
                                                                      {0x1100, 0x110B},
                                                                      {0x1200, 0x120A},
                                                                      {0x1300, 0x1314},
                                                                      {0x1400, 0x1402},
                                                                      {0x1500, 0x1537},
                                                                      {0x1540, 0x155A},
                                                                      {0x1560, 0x156C},
                                                                      {0x1600, 0x160C}})
        for (u16 id = first; id <= last; id++)
            if (std::find(but.begin(), but.end(), id) == but.end())
                ids.push_back(id);
    for (const u16 id : ids)
        for (const u32 most : {0u, 3u, 300u, 0xFFFFFFFFu}) {
            std::vector<u32> values(id % 3 ? 24 : 512);
            for (u32 &value : values)
                value = most ? random() % most : 0;
            if (id > 0x1600)
                values[0] = id & 0xF;
            const u16 lengths[] = {0, 3, u16(4 * values.size()), 0xFFFF};
            const QaTool::Answer answer = line.tool.send(id > 0x1600 ? 0x1600 : id, toBigEndianBytes(values),
                                                         lengths[random() % std::size(lengths)]);
            EXPECT_EQ(0, answer.result) << std::hex << id;
        }
}

} // namespace

TEST(QaSession, RandomCommandsWithoutTestKeepApRunning)
{
    QaToolTestbed line;
    std::mt19937 random(1);
    Station &phone = line.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    // Leaves out requests that start a test or change the DBDC mode. Also leaves out requests that write registers or
    // the EEPROM: a wrong value there may stop the card from working, and this is no fault of the driver.
    send_commands_with_random_parameters(line, random,
                                         {0x1000, 0x152C, 0x1608, 0x1301, 0x1304, 0x1306, 0x1308, 0x1511});
    line.wait(100);
    line.qchip.firmware->refusals.clear();
    EXPECT_FALSE(ate_running(line.pAd));
    EXPECT_EQ(ATE_MODE_BIT_STOP, line.band().Mode);
    EXPECT_TRUE(phone.joined());
    line.expectStationsCanJoin();
}

TEST(QaSession, StationsJoinAfterRandomCommandsDuringTest)
{
    QaToolTestbed line;
    std::mt19937 random(2);
    ASSERT_EQ(0, line.tool.sendRequest(0x1000).status);
    send_commands_with_random_parameters(line, random, {0x152C, 0x1301, 0x1304, 0x1306, 0x1308, 0x1511, 0x1524});
    EXPECT_EQ(0, line.tool.sendRequest(0x110B, {0}).status) << "back from low power, where commands wait";
    line.wait(100);
    line.qchip.firmware->refusals.clear();
    line.endTest();
    line.expectStationsCanJoin();
}
