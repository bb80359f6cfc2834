#include "tests/fixtures/fw_board.h"

#include "ql_wifi/embedded/common/tasks/cmd_queue.h"
#include "ql_wifi/mcu/fw_event.h"

#include <gtest/gtest.h>

namespace {

struct FwEvents : testing::Test {
    FwEvents() { board.startFirmware(); }

    // What the driver logs because of it.
    std::vector<std::string> loggedLines(const std::function<void()> &happens)
    {
        board.kernel.log.clear();
        happens();
        board.kernel.run(1000);
        std::vector<std::string> lines;
        for (const kern::LogLine &line : board.kernel.log)
            lines.push_back(line.text);
        return lines;
    }
    void report(u8 ext, const chip::Block &payload)
    {
        board.firmware.report(ext, payload);
        board.kernel.run(1000);
    }

    FwBoard board;
    chip::Firmware &firmware = board.firmware;
    VSMP_ADAPTER *pAd = board.pAd;
};

} // namespace

TEST_F(FwEvents, FirmwareMessagesAreLogged)
{
    using Lines = std::vector<std::string>;
    EXPECT_EQ(Lines{"N9 LOG(vn0): idle"}, loggedLines([&] { firmware.sendLogText("idle"); }));
    EXPECT_EQ(Lines{"CR4 LOG(vn0): idle"}, loggedLines([&] { firmware.sendLogText("idle", chip::Core::CR4); }));
    pAd->KtoFlashDebug = 1;
    EXPECT_EQ(Lines{"(vn0): idle"}, loggedLines([&] { firmware.sendLogText("idle"); }));
    EXPECT_EQ((Lines{"ExtEventBeaconLostHandler::FW LOG, Beacon lost (02:00:00:00:00:01), Reason 0x12",
                     "  Beacon lost - Error!!! Re-issue BCN_OFFLOAD cmd"}),
              loggedLines([&] {
                  firmware.reportBeaconLoss({2, 0, 0, 0, 0, 1}, 0x12);
              }));

    // An assertion may go on for ever; its first 130 lines are enough.
    const Lines dump = loggedLines([&] {
        for (int i = 0; i < 140; i++)
            firmware.sendAssertionText("r0 = 1");
    });
    EXPECT_EQ(132u, dump.size());
    EXPECT_EQ(std::string(50, '*'), dump.front());
}

// Radar is told once.
TEST_F(FwEvents, EventsTakeEffectWhenAllocationFails)
{
    pAd->MacTab.Content[3].EntryType = ENTRY_TYPE_STA_CLIENT;
    board.kernel.faults.consecutive_failures = 100;
    board.kernel.faults.allocation = 1;
    firmware.sendLogText("idle");
    report(EXT_EVENT_ID_G_BAND_256QAM_PROBE_RESULT, {3, 1});
    EXPECT_EQ(1, pAd->MacTab.Content[3].Support256QamOn24G);

    board.kernel.faults.allocation = 3; // the command still has its own
    EXPECT_EQ(0, board.read().status);
}

// Numbers in an event index the driver's tables.
TEST_F(FwEvents, OutOfRangeIndicesAreIgnored)
{
    pAd->MacTab.Content[3].EntryType = ENTRY_TYPE_STA_CLIENT;
    report(EXT_EVENT_ID_G_BAND_256QAM_PROBE_RESULT, {3, 1});
    EXPECT_EQ(1, pAd->MacTab.Content[3].Support256QamOn24G);

    report(EXT_EVENT_ID_G_BAND_256QAM_PROBE_RESULT, {200, 1});
    report(EXT_EVENT_ID_BA_TRIGGER, {200, 0});
    report(EXT_EVENT_ID_BA_TRIGGER, {3, 9});
    report(EXT_EVENT_ID_CSA_COUNTDOWN, {77, 1});
    report(EXT_EVENT_ID_WIFI_SPECTRUM_DATA, {1});

    // Three BSSs are announced, and one came: 50 packets wait on its better queues, which is not too many yet.
    chip::Block queues(4 + 16);
    report(EXT_EVENT_ID_BSS_AC_QPKT_NUM, queues.word(0, 0x7).word(4, 1).word(8, 100).word(12, 2).word(16, 47));
    EXPECT_TRUE(pAd->Flags & fVSMP_ADAPTER_DYNAMIC_BE_TXOP);
}

// Writing files is not for a bottom half.
TEST_F(FwEvents, CalibrationAndSpectrumDataGoToTheCommandThread)
{
    VSInitializeCmdQ(&pAd->CmdQ);
    report(EXT_EVENT_ID_WIFI_SPECTRUM_DATA, chip::Block(1036));
    report(EXT_EVENT_ID_TXLPF_CAL_INFO, chip::Block(224));            // for the cache
    report(EXT_EVENT_ID_TXLPF_CAL_INFO, chip::Block(224).byte(0, 1)); // for the flash
    ASSERT_EQ(2u, pAd->CmdQ.size);
    EXPECT_EQ(CMDTHREAD_WIFI_SPECTRUM_RAW_DATA_DUMP, pAd->CmdQ.head->command);
    EXPECT_EQ(CMDTHREAD_PRECAL_TXLPF, pAd->CmdQ.tail->command);
    EXPECT_EQ(224u, pAd->CmdQ.tail->data_len);
    CMDHandler(pAd);
}
