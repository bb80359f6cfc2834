#include "tests/fixtures/fw_board.h"

#include "ql_wifi/embedded/common/tasks/cmd_queue.h"
#include "ql_wifi/mcu/fw_event.h"

#include <gtest/gtest.h>

namespace {

struct FwEvents : testing::Test {
    FwEvents() { board.startFirmware(); }

    // Runs "happens", and returns the lines that the driver logs then.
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

    // A crashed firmware may send assertion lines without end. The driver logs only the first 130 lines.
    const Lines dump = loggedLines([&] {
        for (int i = 0; i < 140; i++)
            firmware.sendAssertionText("r0 = 1");
    });
    EXPECT_EQ(132u, dump.size());
    EXPECT_EQ(std::string(50, '*'), dump.front());
}

// Events contain indices of the driver's tables, which must be checked before use.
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

    // The event announces the queues of three BSSs, but contains those of one. 50 packets wait in its queues BK, VI and
    // VO, which is not above the limit of 50.
    chip::Block queues(4 + 16);
    report(EXT_EVENT_ID_BSS_AC_QPKT_NUM, queues.word(0, 0x7).word(4, 1).word(8, 100).word(12, 2).word(16, 47));
    EXPECT_TRUE(pAd->Flags & fVSMP_ADAPTER_DYNAMIC_BE_TXOP);
}

// The handlers of spectrum data and of pre-calibration results may write files, which is not possible in a bottom half.
// So the driver passes these events to the command thread.
TEST_F(FwEvents, CalibrationAndSpectrumDataGoToTheCommandThread)
{
    VSInitializeCmdQ(&pAd->CmdQ);
    report(EXT_EVENT_ID_WIFI_SPECTRUM_DATA, chip::Block(1036));
    // The first byte is 0: the bottom half itself stores this result in the calibration cache.
    report(EXT_EVENT_ID_TXLPF_CAL_INFO, chip::Block(224));
    // The first byte is 1: this is a pre-calibration result, which the command thread stores.
    report(EXT_EVENT_ID_TXLPF_CAL_INFO, chip::Block(224).byte(0, 1));
    ASSERT_EQ(2u, pAd->CmdQ.size);
    EXPECT_EQ(CMDTHREAD_WIFI_SPECTRUM_RAW_DATA_DUMP, pAd->CmdQ.head->command);
    EXPECT_EQ(CMDTHREAD_PRECAL_TXLPF, pAd->CmdQ.tail->command);
    EXPECT_EQ(224u, pAd->CmdQ.tail->data_len);
    CMDHandler(pAd);
}
