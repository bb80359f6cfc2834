// Requests of the factory's tool that start transmission or reception, and requests that end them.
#include "tests/test_mode/qa_tool/qa_tool_testbed.h"

TEST(QaRadio, StopEndsTransmissionsAndRemovesTestBss)
{
    QaToolTestbed line;
    QaTool &tool = line.tool;
    const auto air = [&](u8 band) { return line.qchip.firmware->asked.bands[band].test; };
    ASSERT_EQ(0, tool.sendRequest(0x1000).status);
    EXPECT_EQ(0, tool.sendRequest(0x1501, {MODE_OFDM, BW_20, 6, 7, 0}).status);
    EXPECT_EQ(0, tool.sendRequest(0x1310, {0, 1, 0, 0, 0, 0, 0, 1, 10, 10}).status);
    EXPECT_TRUE(air(0).carrier && air(1).tone);
    EXPECT_EQ(0, tool.sendRequest(0x1007).status) << "frames stop";
    EXPECT_TRUE(air(0).carrier);
    EXPECT_EQ(0, tool.sendRequest(0x1008).status);
    EXPECT_FALSE(air(0).carrier);
    EXPECT_EQ(0, tool.sendRequest(0x1311, {1, 1, 1, MODE_OFDM, BW_20, 36, 7, 36, 3}).status);
    EXPECT_TRUE(air(1).carrier);

    // Creates a MAC address, a BSS and a station in the firmware. The access point needs all three itself after the
    // test.
    const std::vector<u8> address{0x02, 1, 2, 3, 4, 5};
    EXPECT_EQ(0, tool.send(0x1532, toBigEndianBytes({0, 0}) + address).status);
    EXPECT_EQ(0, tool.send(0x1531, toBigEndianBytes({0, 0}) + address).status);
    EXPECT_EQ(0, tool.send(0x1552, toBigEndianBytes({2, 0, 1}) + address).status);
    EXPECT_EQ(0, tool.send(0x155A, toBigEndianBytes({0, 3, 0, 2, 5, 1, 4, 9, 24, 1}) + address).status);
    EXPECT_EQ(std::tuple(0x31, BW_160, 1), std::tuple(line.pAd->ManualPeer.PhyMode, line.pAd->ManualPeer.BW, 1));
    EXPECT_EQ(5, line.pAd->ATECtrl.Peer[2].Addr[5]);

    line.endTest();
    for (const u8 band : {0, 1})
        EXPECT_FALSE(air(band).carrier || air(band).tone);
    line.expectStationsCanJoin();
}

TEST(QaRadio, TestFramesAreAtMostAsWideAsTheChannel)
{
    QaToolTestbed line;
    QaTool &tool = line.tool;
    ASSERT_EQ(0, tool.sendRequest(0x1000).status);
    EXPECT_EQ(0, tool.sendRequest(0x1101, {MODE_HTMIX}).status);
    EXPECT_EQ(0, tool.sendRequest(0x1104, {BW_40}).status);
    for (const u32 width : {BW_20, BW_40, BW_80}) {
        line.sent.clear();
        EXPECT_EQ(0, tool.sendRequest(0x1105, {width}).status);
        EXPECT_EQ(0, tool.sendRequest(0x1002, {1, 200 << 16}).status);
        line.wait(20);
        ASSERT_EQ(1u, line.sent.size()) << width;
        EXPECT_EQ(std::min<u32>(width, BW_40), line.sent[0].how.rate & 3) << width;
    }
    line.endTest();
}

TEST(QaRadio, MpsStartsAgainAfterStop)
{
    QaToolTestbed line;
    QaTool &tool = line.tool;
    ASSERT_EQ(0, tool.sendRequest(0x1000).status);
    EXPECT_EQ(1, tool.sendRequest(0x1519, {0}).status) << "there are no items";
    const auto begin = [&](u32 frames) {
        EXPECT_EQ(0, tool.sendRequest(0x1515, {0, 0x01000107, 0x01000107}).status);
        EXPECT_EQ(0, tool.sendRequest(0x1516, {0, 100, 200}).status);
        EXPECT_EQ(0, tool.sendRequest(0x1517, {0, frames, 2}).status);
        EXPECT_EQ(0, tool.sendRequest(0x1518, {0, 20, 20}).status);
        EXPECT_EQ(0, tool.sendRequest(0x1536, {0, 1, 1}).status);
        EXPECT_EQ(0, tool.sendRequest(0x1537, {0, 3, 7}).status);
        EXPECT_EQ(std::pair(4u, 0u),
                  std::pair(line.band().Mps.mps_setting[1].pkt_bw, line.band().Mps.mps_setting[2].pkt_bw));
        EXPECT_EQ(1, tool.sendRequest(0x1517, {0, 1, 2, 3}).status) << "more than there are items";
        line.sent.clear();
        EXPECT_EQ(0, tool.sendRequest(0x1519, {0}).status);
    };
    for (const u16 stop : {0x1007, 0x151A}) {
        begin(1'000'000);
        line.wait(5);
        EXPECT_EQ(0, tool.sendRequest(stop, {0}).status);
        EXPECT_EQ(ATE_MODE_BIT_START, line.band().Mode);
    }
    begin(3);
    line.wait(100);
    EXPECT_EQ(5u, line.sent.size());
    EXPECT_EQ(200u, line.sent.back().bytes.size());
    line.endTest();
}

TEST(QaRadio, ExtendedCommandsConfigureTxAndRx)
{
    QaToolTestbed line;
    QaTool &tool = line.tool;
    const std::vector<u8> echo{5, 0, 0, 0};
    ASSERT_EQ(0, tool.sendRequest(0x1000).status);
    ATE_BAND_INFO &band = line.band(1);
    EXPECT_EQ(0, tool.sendRequest(0x1600, {1, 10, 1, 42, 0, 2, 9, 1, 0, 1, 0}).status);
    EXPECT_EQ(std::pair(BW_80, BW_80), std::pair(decltype(BW_80)(band.BW), decltype(BW_80)(band.PerPktBW)));
    EXPECT_EQ(40, line.qchip.state.bands[1].control_channel);
    EXPECT_EQ(0xFFFF, tool.sendRequest(0x1600, {3, 13, 1, 1, MODE_HTMIX, 32}).status) << "needs 40 MHz";
    EXPECT_EQ(0, tool.sendRequest(0x1600, {1, 10, 1, 50, 0, 5, 6, 1, 0, 1, 0}).status);
    EXPECT_EQ(std::pair(BW_160, BW_160), std::pair(decltype(BW_80)(band.BW), decltype(BW_80)(band.PerPktBW)));
    EXPECT_EQ(0, tool.sendRequest(0x1600, {1, 10, 1, 36, 0, 0, 0, 0, 0, 1, 0}).status);

    const std::vector<u8> addresses{2, 0, 0, 0, 0, 1, 2, 0, 0, 0, 0, 2, 2, 0, 0, 0, 0, 3};
    std::vector<u8> pattern(200);
    for (u8 i = 0; i < 200; i++)
        pattern[i] = i;
    EXPECT_EQ(
        0, tool.send(0x1600, toBigEndianBytes({2, 0, 1, 0x0208, 7, 0x123, 1, 154, 200}) + addresses + pattern).status);
    EXPECT_EQ(128u, band.PayloadLen);
    EXPECT_EQ(0, tool.sendRequest(0x1600, {3, 13, 1, 4, MODE_OFDM, 7, 20, 0, 0, 0, 0, 1, 20, 0, 1, 1}).status);
    line.wait(50);
    ASSERT_EQ(4u, line.sent.size());
    const air::Bytes &frame = line.sent[0].bytes;
    EXPECT_EQ(154u, frame.size());
    EXPECT_EQ(1, line.sent[0].how.band);
    EXPECT_EQ((air::Bytes{0x08, 0x02, 7, 0}), (air::Bytes{frame.begin(), frame.begin() + 4}));
    EXPECT_EQ(std::tuple(3, 0x12, 0, 127, 0), std::tuple(frame[21], frame[23], frame[24], frame[151], frame[152]));
    const QaTool::Answer stopped = tool.sendRequest(0x1600, {5, 1, 1});
    EXPECT_EQ(std::pair(0, echo), std::pair(stopped.status, stopped.values));

    for (const u8 each : {0, 1}) // starts reception on each band, with different MAC addresses
        EXPECT_EQ(0, tool.send(0x1600, toBigEndianBytes({4, 3, each}) + std::vector<u8>{2, 0, 0, 0, 0, u8(8 + each)} +
                                           toBigEndianBytes({3}))
                         .status);
    const auto &own = line.qchip.state.own_macs;
    EXPECT_EQ(std::pair(8, 9), std::pair(int(own[0].address[5]), int(own[17].address[5])));
    EXPECT_EQ(3u, band.RxAntennaSel);
    EXPECT_EQ(ATE_MODE_BIT_START | ATE_MODE_BIT_RXFRAME, band.Mode);
    EXPECT_EQ(0, tool.sendRequest(0x1600, {6, 1, 1}).status);
    EXPECT_EQ(ATE_MODE_BIT_START, band.Mode);
    line.endTest();
    line.expectStationsCanJoin();
}

TEST(QaRadio, IqCaptureIsReturnedOnlyInRfTestMode)
{
    QaToolTestbed line;
    QaTool &tool = line.tool;
    ASSERT_EQ(0, tool.sendRequest(0x1000).status);
    const auto mode = [&](u32 wanted) {
        EXPECT_EQ(0, tool.sendRequest(0x1509, {wanted, 0}).status);
        return line.band().Mode;
    };
    EXPECT_EQ(0xA01u, mode(3));
    EXPECT_EQ(0x201u, mode(2)) << "bulk reads are the firmware's again";
    line.qchip.firmware->captured = {0x11223344, 2, 3, 4, 5, 1};
    std::vector<u32> told; // SourceAddrLSB, SourceAddrMSB and Band of the newest capture command
    line.qchip.firmware->watcher = [&](const chip::Command &command) {
        if (command.ext == 0x04)
            told = {command.word(36), command.word(40), command.word(44)};
    };
    const auto capture_from = [&](const std::vector<u8> &address) {
        EXPECT_EQ(0,
                  tool.send(0x1580, toBigEndianBytes({1, 1, 0, 2, 3, 100, 0, 0, 0}) + address + toBigEndianBytes({1}))
                      .status);
        return told;
    };
    EXPECT_EQ((std::vector<u32>{0, 0, 1}), capture_from(std::vector<u8>(6)));
    EXPECT_EQ((std::vector<u32>{0x04030201, 0x10605, 1}), capture_from({1, 2, 3, 4, 5, 6}));
    line.qchip.firmware->watcher = nullptr;
    const QaTool::Answer capture = tool.sendRequest(0x1580, {2});
    EXPECT_EQ(std::tuple(0, 24u, 0x11223344u, 1u),
              std::tuple(capture.status, capture.values.size(), capture.word(0), capture.word(5)));
    EXPECT_EQ(0x001u, mode(0));
    EXPECT_EQ(1, tool.sendRequest(0x1580, {2}).status) << "nothing is captured any more";
    EXPECT_EQ(0xA01u, mode(3));
    line.endTest();
    EXPECT_EQ(0u, line.qchip.firmware->asked.test_mode);
    line.expectStationsCanJoin();
}

TEST(QaRadio, StopEndsLowPowerMode)
{
    QaToolTestbed line;
    ASSERT_EQ(0, line.tool.sendRequest(0x1000).status);
    EXPECT_EQ(0, line.tool.sendRequest(0x110B, {1}).status);
    EXPECT_EQ(0, line.tool.sendRequest(0x110B, {0}).status);
    EXPECT_EQ(0, line.tool.sendRequest(0x1002, {3, 100 << 16}).status);
    line.wait(20);
    EXPECT_EQ(3u, line.sent.size());
    EXPECT_EQ(0, line.tool.sendRequest(0x110B, {1}).status);
    line.endTest();
    line.expectStationsCanJoin();
}

// Most parameters have another order in the request than in the firmware's command.
TEST(QaRadio, RequestFieldsAreMappedToFirmwareCommand)
{
    struct Row {
        u16 id;
        std::vector<u32> parameters;
        u8 function; // number of the function in the firmware's test command
        std::vector<u8> told;
    };
    const std::vector<Row> rows = {
        {0x1015, {1, 2, 3, 4}, 18, {2, 3, 4}},
        {0x1107, {0x55}, 10, {0x55}},
        {0x1209, {1, 2, 3}, 15, {2, 3, 1}},
        {0x120A, {1, 2}, 16, {2, 1}},
        {0x130E, {1, 0, 1}, 6, {0, 1}},
        {0x1312, {1, 0, 0x1234}, 9, {0, 1, 0, 0, 0x34, 0x12}},
        {0x1521, {9, 16}, 19, {9, 16, 2, 0, 0x68, 1, 0}},
    };
    QaToolTestbed line;
    ASSERT_EQ(0, line.tool.sendRequest(0x1000).status);
    for (const Row &row : rows) {
        EXPECT_EQ(0, line.tool.sendRequest(row.id, row.parameters).status);
        line.wait(1);
        const chip::Block &command = line.qchip.firmware->asked.test_functions[row.function];
        ASSERT_EQ(16u, command.size()) << std::hex << row.id;
        EXPECT_TRUE(std::equal(row.told.begin(), row.told.end(), command.begin() + 4)) << std::hex << row.id;
    }
    EXPECT_EQ(0u, line.tool.sendRequest(0x1314, {1, 1}).word(0)) << "as it was just switched";
    EXPECT_EQ(1u, line.tool.sendRequest(0x1314, {1, 0}).word(0));
    EXPECT_EQ(std::vector<u8>(4), line.tool.sendRequest(0x1314, {2, 0}).values) << "always off, without a question";
    constexpr u32 tssi = 0x10D04, dpd = 0x10A08, second = 0x1000;
    const auto is_on = [&](u32 reg) { return !(line.qchip.peek(reg) & 0x02000000); };
    EXPECT_EQ(0, line.tool.sendRequest(0x1109, {0, 2}).status) << "both";
    EXPECT_EQ(0, line.tool.sendRequest(0x1505, {1, 0}).status);
    EXPECT_TRUE(is_on(tssi) && !is_on(tssi + second));
    EXPECT_EQ(0, line.tool.sendRequest(0x1504, {0, 1}).status);
    EXPECT_TRUE(line.qchip.peek(dpd) >> 28 == 0 && line.qchip.peek(dpd + second) >> 28 == 0xF);

    EXPECT_EQ(0, line.second.send(0x100B, {0x80, 3}).status);
    EXPECT_EQ(s32(0x80000003), line.band(1).TxAntennaSel) << "a spatial extension";
    EXPECT_EQ(0, line.second.send(0x100C, {3, 2}).status);
    EXPECT_EQ(2u, line.band(1).RxAntennaSel);
    EXPECT_EQ(0, line.tool.sendRequest(0x1011, {21, 1, 40, 1, 1}).status);
    EXPECT_EQ(21, line.pAd->ATECtrl.TxPower[1]);
    line.endTest();
}

// Two cards are tested at the same time.
TEST(QaRadio, TwoCardsKeepSeparateTestFrames)
{
    Testbed testbed("SSID=ci\n", {.cards = 2});
    air::Bytes frame;
    testbed.qchip.data->onAir = [&](const chip::Sent &, std::span<const u8> bytes) {
        frame.assign(bytes.begin(), bytes.end());
    };
    for (const char *device : {"vn0", "vni0"}) {
        ASSERT_EQ(0, testbed.open(device));
        QaTool tool(testbed.kernel, device);
        EXPECT_EQ(0, tool.sendRequest(0x1000).status);
        const u32 control = device[2] == '0' ? 0x0208 : 0x0108;
        EXPECT_EQ(
            0, tool.send(0x1600, toBigEndianBytes({2, 9, 0, control, 0, 0, 1, 100, 1}) + std::vector<u8>(19)).status);
    }
    EXPECT_EQ(0, QaTool(testbed.kernel).sendRequest(0x1002, {1, 100 << 16}).status);
    testbed.wait(50);
    ASSERT_EQ(100u, frame.size());
    EXPECT_EQ(2, frame[1]);
    testbed.qchip.data->onAir = nullptr;
}
