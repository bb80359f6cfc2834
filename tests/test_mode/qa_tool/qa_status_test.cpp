// The status in each answer to the factory's tool: 0 only if the request was carried out.
#include "tests/test_mode/qa_tool/qa_tool_testbed.h"

namespace {

struct FirmwareRequest {
    u8 ext; // extended number of the firmware command that the driver sends for this request
    u16 id;
    std::vector<u32> parameters;
};

struct InvalidRequest {
    u16 id;
    std::vector<u32> parameters;
    u16 length;
};

} // namespace

TEST(QaCommand, ReportsErrorIfFirmwareRefuses)
{
    const std::vector<FirmwareRequest> questions = {
        {0x04, 0x1008, {}},
        {0x04, 0x1208, {1, 0}},
        {0x04, 0x150A, {1, 0}},
        {0x04, 0x1501, {1, 0, 6, 7, 0}},
        {0x04, 0x1311, {0, 1, 1, 1, 0, 6, 7, 6, 3}},
        {0x04, 0x1310, {0, 1, 0, 0, 0, 0, 0, 0, 1, 1}},
        {0x04, 0x1509, {1, 0}},
        {0x04, 0x1580, {1}},
        {0x08, 0x1100, {6}},
        {0x08, 0x1600, {1, 10, 0, 6, 0, 0, 0, 0, 0, 0, 0}},
        {0x2C, 0x1401, {}},
        {0x1C, 0x130D, {6, 0, 0}},
        {0x3D, 0x130F, {}},
        {0x3D, 0x1314, {0, 0}},
        {0x0E, 0x1302, {0x81000000, 4 << 16}},
        {0x40, 0x1560, {1}},
        {0x40, 0x1563, {1}},
        {0x40, 0x1569, {1}},
    };
    QaToolTestbed line;
    ASSERT_EQ(0, line.tool.sendRequest(0x1000).status);
    for (const FirmwareRequest &question : questions) {
        line.refuseNextCommand(question.ext);
        const QaTool::Answer refused = line.tool.sendRequest(question.id, question.parameters);
        EXPECT_GT(refused.status, 0) << std::hex << question.id;
        EXPECT_EQ(question.id == 0x1600 ? 4u : 0u, refused.values.size()) << "values that nobody gave";
        line.qchip.firmware->setReplyQuirk(question.ext, {});
        EXPECT_EQ(0, line.tool.sendRequest(question.id, question.parameters).status) << std::hex << question.id;
    }
    const auto peer = [&] { return line.tool.sendRequest(0x155A, {0, 3, 0, 2, 0, 1, 4, 9, 24, 1}).status; };
    const u32 entries = std::exchange(line.pAd->chipCap.wtbl_entry_num, 0);
    EXPECT_EQ(1, peer()) << "the chip has no place for it";
    line.pAd->chipCap.wtbl_entry_num = entries;
    EXPECT_EQ(0, peer());
    line.tool.sendRequest(0x1310, {0, 0});
    line.tool.sendRequest(0x1509, {0, 0});
    line.endTest();
}

TEST(QaCommand, RejectsInvalidLengthOrBand)
{
    const std::vector<InvalidRequest> invalid_requests = {
        {0x1524, {32, 40, 1, 1}, 45},
        {0x1545, {}, 33},
        {0x1546, {}, 25},
        {0x1547, {}, 17},
        {0x154B, {}, 25},
        {0x1552, {1, 0, 1}, 19},
        {0x1552, {5, 0, 1}, 18},
        {0x1553, {}, 93},
        {0x1555, {}, 73},
        {0x1556, {}, 33},
        {0x155A, {0, 128}, 46},
        {0x1515, {0, 1}, 2049},
        {0x1567, {0}, 2049},
        {0x1567, {0}, 3},
        {0x1303, {0, 0, 512}, 12},
        {0x1304, {0, 0, 510}, 12},
        {0x1527, {2045}, 4},
        {0x1528, {0xFFFFFFFF}, 4},
        {0x1554, {1, 1, 0, 102}, 16},
        {0x1554, {1, 1, 5, 4}, 16},
        {0x1511, {5}, 4},
        {0x1308, {3}, 7}, // odd number of bytes
        // The card has only bands 0 and 1.
        {0x1011, {20, 2, 6, 0, 0}, 20},
        {0x1208, {1, 2}, 8},
        {0x1209, {2, 0, 0}, 12},
        {0x120A, {0x100, 1}, 8},
        {0x130D, {6, 2, 0}, 12},
        {0x130E, {0, 0, 2}, 12},
        {0x1310, {0, 1, 0, 0, 0, 0, 0, 2}, 40},
        {0x1311, {2, 1}, 36},
        {0x1312, {2, 1, 1}, 12},
        {0x1314, {0, 2}, 8},
        {0x1517, {2, 1}, 8},
        {0x1519, {2}, 4},
        {0x151A, {2}, 4},
        {0x1532, {2, 0}, 14},
        {0x1556, {0, 0, 0, 0, 0, 0, 0, 2}, 32},
    };
    QaToolTestbed line;
    ASSERT_EQ(0, line.tool.sendRequest(0x1000).status);
    for (const InvalidRequest &invalid_request : invalid_requests) {
        const u64 commands_with_reply = line.qchip.firmware->commands_with_reply;
        const QaTool::Answer answer =
            line.tool.send(invalid_request.id, toBigEndianBytes(invalid_request.parameters), invalid_request.length);
        EXPECT_EQ(2, answer.status) << std::hex << invalid_request.id;
        EXPECT_EQ(0u, answer.values.size());
        EXPECT_EQ(commands_with_reply, line.qchip.firmware->commands_with_reply) << std::hex << invalid_request.id;
    }
    for (const u32 index : {1, 2, 3, 4, 5, 6})
        EXPECT_EQ(2, line.tool.sendRequest(0x1600, {index, 2, 2}).status) << index;
    EXPECT_EQ(0, line.tool.sendRequest(0x1517, {0}).status) << "a band without values sets nothing";
    EXPECT_EQ(0xFFFF, line.tool.sendRequest(0x152C, {1, 3}).status);
    line.endTest();
}
