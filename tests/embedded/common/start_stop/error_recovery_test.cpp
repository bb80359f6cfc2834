#include "ql_wifi/embedded/common/start_stop/ser.h"

#include "board/board.h"
#include "ql_wifi/embedded/common/hw_requests/request_thread.h"
#include "ql_wifi/entry/pci.h"
#include "ql_wifi/mcu/cmd_radio.h"
#include "ql_wifi/mcu/fw_hif.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/records/adapter.h"

#include "platform/chip/data_path.h"
#include "platform/chip/recovery.h"
#include "platform/kernel/sched.h"
#include "tests/fixtures/station.h"

#include <gtest/gtest.h>

#include <list>

using chip::Recovery;

static u32 ran; // number of LED requests that ran

struct ErrorRecovery : testing::Test {
    ErrorRecovery()
    {
        ran = 0;
        openWithStation();
    }
    ~ErrorRecovery() override { led_requests[0] = led_request; }
    void openWithStation()
    {
        ASSERT_EQ(0, board.open("vn0"));
        pAd = VsmpOsGetNetDevPriv(board.kernel.device("vn0"));
        pAd->ApCfg.MBSSID[0].wdev.ForbidTx = 0;
        add_test_station(pAd);
        board.kernel.run(1000); // lets the driver's threads start
    }
    // Sends 100 frames in each direction. Returns how many were sent on the air, and how many the network stack
    // received.
    std::pair<std::size_t, std::size_t> sendAndCountDeliveredFrames(u64 us = 50'000)
    {
        chip::DataPath &air = *card->data;
        const std::vector<u8> frame = station_frame(600);
        air.sent.clear();
        for (u32 i = 0; i < 100; i++) {
            board.kernel.send("vn0", frame);
            air.receiveEthernet(1, frame);
        }
        board.kernel.run(us);
        return {air.sent.size(), board.kernel.takeReceivedFrames("vn0").size()};
    }
    bool runRecovery()
    {
        recovery.start();
        return board.kernel.runUntil([&] { return !recovery.running() && pAd->SerCurStat == SER_STAT_IDLE; }, 500'000);
    }
    const HWCTRL_TABLE_ROW led_request = led_requests[0];
    std::list<chip::Chip> spares; // cards that replace removed ones
    Board board{{.debug = 3}};
    chip::Chip *card = &board.chip();
    Recovery &recovery = *card->recovery;
    VSMP_ADAPTER *pAd;
};

static const std::pair<std::size_t, std::size_t> ALL{100, 100};

static void countLedRequest(VSMP_ADAPTER *, HWCTRL_REQ *) { ran++; }

// Frames in transfer during the recovery may be lost. Frames before and after it must arrive, and no packet may leak.
TEST_F(ErrorRecovery, TrafficContinuesAfterRecovery)
{
    EXPECT_EQ(ALL, sendAndCountDeliveredFrames());
    const u64 packets = board.kernel.ledger().packets;
    for (u32 round = 0; round < 5; round++) {
        recovery.start();
        sendAndCountDeliveredFrames(200 * round); // the recovery stops the DMA engine while frames are in transfer
        EXPECT_TRUE(
            board.kernel.runUntil([&] { return pAd->SerCurStat == SER_STAT_IDLE && !recovery.running(); }, 500'000));
        board.kernel.run(100'000);
        EXPECT_EQ(ALL, sendAndCountDeliveredFrames()) << round;
        EXPECT_EQ(packets, board.kernel.ledger().packets) << round;
    }
}

// During a recovery, the firmware refuses commands. So the driver's requests wait until the recovery ends. Otherwise,
// for example, a key would never reach the chip.
TEST_F(ErrorRecovery, HwCtrlRequestsWaitUntilRecoveryEnds)
{
    led_requests[0].CmdHdlr = countLedRequest;
    recovery.start();
    ASSERT_TRUE(board.kernel.runUntil([&] { return IsStopingPdma(&pAd->SerCurStat); }, 100'000));
    EXPECT_EQ(0, HwCtrlEnqueueCmd(pAd, {.CmdType = HWCMD_TYPE_LED}));
    ASSERT_TRUE(board.kernel.runUntil([&] { return pAd->SerCurStat == SER_STAT_WAIT_RECOVER_DONE; }, 200'000));
    EXPECT_EQ(0u, ran);

    board.kernel.run(20'000);
    EXPECT_EQ(SER_STAT_IDLE, pAd->SerCurStat);
    EXPECT_EQ(1u, ran);
    EXPECT_FALSE(recovery.running());
    EXPECT_EQ(pAd->HwCtrl.SerTime[4], pAd->HwCtrl.SerTime[5]);
    EXPECT_TRUE(runRecovery()); // a second recovery also works
}

// After a second error, the firmware starts a new recovery, and never sends the remaining events of the first recovery.
TEST_F(ErrorRecovery, SecondErrorDuringRecoveryIsRecovered)
{
    for (const u64 us : {50'000, 109'900, 600'000, 110'100, 112'900, 113'100, 114'100}) {
        // without this silence, the first recovery would have ended after 600 ms
        recovery.silent_after = us == 600'000 ? Recovery::Stop : Recovery::None;
        recovery.start();
        board.kernel.run(us);
        recovery.silent_after = Recovery::None;
        EXPECT_TRUE(runRecovery()) << us;
        EXPECT_EQ(ALL, sendAndCountDeliveredFrames()) << us;
    }
}

// Four threads that send a firmware command each. The first command expects no reply. The three others wait for the
// temperature.
struct CommandSenders {
    VSMP_ADAPTER *pAd;
    std::array<int, 4> statuses{-1, -1, -1, -1};
    std::size_t next = 0, over = 0;

    explicit CommandSenders(VSMP_ADAPTER *pAd) : pAd(pAd)
    {
        for (std::size_t i = 0; i < statuses.size(); i++)
            kern::thread_run(
                [](void *self) {
                    static_cast<CommandSenders *>(self)->send();
                    return 0;
                },
                this, "sender");
    }
    void send()
    {
        const std::size_t me = next++;
        u32 temperature;
        statuses[me] = me ? QlCmdGetThermalSensorResult(pAd, 0, &temperature) : QlCmdExtGreenAPOnOffCtrl(pAd, 0);
        over++;
    }
};

TEST_F(ErrorRecovery, CommandsIssuedDuringRecoveryAreSentAfterIt)
{
    for (int round = 0; round < 2; round++) {
        recovery.start();
        ASSERT_TRUE(board.kernel.runUntil([&] { return IsStopingPdma(&pAd->SerCurStat); }, 100'000));
        CommandSenders senders(pAd);
        ASSERT_TRUE(board.kernel.runUntil([&] { return pAd->SerCurStat == SER_STAT_WAIT_RECOVER_DONE; }, 200'000));
        EXPECT_EQ(0u, senders.over);
        board.kernel.run(20'000);
        EXPECT_EQ((std::array{0, 0, 0, 0}), senders.statuses);
    }
}

TEST_F(ErrorRecovery, WaitingCommandsFailOnCloseOrTimeout)
{
    recovery.silent_after = Recovery::Reinit;
    EXPECT_FALSE(runRecovery()); // runRecovery() stops waiting after 500 ms
    CommandSenders senders(pAd);
    board.kernel.run(2'200'000);
    EXPECT_EQ(0u, senders.over);
    board.kernel.run(400'000);
    EXPECT_EQ((std::array{1, 1, 1, 1}), senders.statuses);
    const u64 start = kern::now_us();
    u32 temperature;
    EXPECT_EQ(1, QlCmdGetThermalSensorResult(pAd, 0, &temperature));
    EXPECT_GT(1000u, kern::now_us() - start) << "one after the other they would wait for ever";

    board.close("vn0");
    openWithStation();
    EXPECT_FALSE(runRecovery());
    CommandSenders closed(pAd);
    board.kernel.run(1000);
    MCUSysExit(pAd);
    board.kernel.run(1000);
    EXPECT_EQ((std::array{1, 1, 1, 1}), closed.statuses);
}

TEST_F(ErrorRecovery, NextOpenDiscardsARecoveryThatACloseInterrupted)
{
    for (u32 ms = 0; ms <= 120; ms += 10) { // the interface closes in each state of the recovery
        recovery.start();
        sendAndCountDeliveredFrames(1000 * ms + 100);
        EXPECT_EQ(0, board.close("vn0"));
        openWithStation();
        EXPECT_EQ(SER_STAT_IDLE, pAd->SerCurStat) << ms;
        EXPECT_EQ(ALL, sendAndCountDeliveredFrames()) << ms;
        EXPECT_TRUE(runRecovery()) << ms;
    }
}

// The driver must free the buffers of the removed card, although the card's DMA engine no longer answers.
TEST_F(ErrorRecovery, CardRemovedDuringRecoveryCanBeReplaced)
{
    int slot = 0;
    for (u32 ms = 0; ms <= 120; ms += 20) {
        card->recovery->start();
        sendAndCountDeliveredFrames(1000 * ms + 100);
        card->vanish();
        sendAndCountDeliveredFrames();
        board.close("vn0");
        ASSERT_EQ(0, board.kernel.unloadModule());
        board.kernel.unplug(slot);
        card = &spares.emplace_back();
        slot = board.kernel.plug(*card);
        board.kernel.loadModule(ql5290_module);
        openWithStation();
        EXPECT_EQ(ALL, sendAndCountDeliveredFrames()) << ms;
    }
}

// Some callers wait up to 2 s for their request. If the recovery never ends, the driver must run the requests
// nevertheless. Otherwise all later callers would wait in vain.
TEST_F(ErrorRecovery, FailedRecoveryDelaysRequestsByThreeSecondsAtMost)
{
    led_requests[0].CmdHdlr = countLedRequest;
    recovery.silent_after = Recovery::Reinit;
    EXPECT_FALSE(runRecovery());
    ignore_failure(HwCtrlEnqueueCmd(pAd, {.CmdType = HWCMD_TYPE_LED}));
    board.kernel.run(2'200'000);
    EXPECT_EQ(0u, ran);
    board.kernel.run(400'000);
    EXPECT_EQ(1u, ran);
    EXPECT_EQ(0, HwCtrlEnqueueCmd(pAd, {.CmdType = HWCMD_TYPE_LED, .NeedWait = 1}));

    EXPECT_EQ(0, board.close("vn0"));
    recovery.silent_after = Recovery::None;
    openWithStation();
    EXPECT_TRUE(runRecovery());
}

// The DMA engine reports that it is busy, during the recovery and after it. The chip does not guarantee that it ever
// becomes idle, so the driver must not depend on this.
TEST_F(ErrorRecovery, ChipWithBusyDmaEngineRecovers)
{
    constexpr u32 config = 0x4208, busy = 0xA;
    card->onRead(config, [](u32 stored) { return stored | busy; });
    for (int round = 0; round < 2; round++) {
        recovery.start();
        sendAndCountDeliveredFrames();
        EXPECT_TRUE(
            board.kernel.runUntil([&] { return !recovery.running() && pAd->SerCurStat == SER_STAT_IDLE; }, 1'000'000));
        EXPECT_EQ(ALL, sendAndCountDeliveredFrames());
    }
    EXPECT_EQ(0, board.close("vn0"));
    openWithStation();
    EXPECT_EQ(ALL, sendAndCountDeliveredFrames());
}

TEST_F(ErrorRecovery, FailedAllocationDuringRecoveryDoesNotStopTraffic)
{
    for (const u64 allocation : {3, 600}) {
        board.kernel.faults.allocation = allocation;
        EXPECT_TRUE(runRecovery()) << allocation;
        EXPECT_EQ(ALL, sendAndCountDeliveredFrames()) << allocation;
    }
}

TEST_F(ErrorRecovery, StateMachineFollowsOnlyExpectedEvents)
{
    const struct {
        u32 event, state, answer; // answer: value that the driver writes to the chip, or 0 if it writes none
    } steps[] = {
        {0x08, SER_STAT_IDLE, 0},
        {0x04, SER_STAT_STOP_PDMA_DONE, 1},
        {0x04, SER_STAT_STOP_PDMA_DONE, 1}, // the chip reports a second error
        {0x10, SER_STAT_STOP_PDMA_DONE, 0},
        {0x08, SER_STAT_REINIT_PDMA_DONE, 2},
        {0x08, SER_STAT_REINIT_PDMA_DONE, 0},
        {0x20, SER_STAT_REINIT_PDMA_DONE, 0},
        {0x08, SER_STAT_REINIT_PDMA_DONE, 0},
        {0x04, SER_STAT_STOP_PDMA_DONE, 1}, // another error during the recovery
        {0x08, SER_STAT_REINIT_PDMA_DONE, 2},
        {0x10, SER_STAT_WAIT_RECOVER_DONE, 8},
        {0x08, SER_STAT_WAIT_RECOVER_DONE, 0},
        {0x04, SER_STAT_STOP_PDMA_DONE, 1},
        {0x08, SER_STAT_REINIT_PDMA_DONE, 2},
        {0x10, SER_STAT_WAIT_RECOVER_DONE, 8},
        {0x20, SER_STAT_IDLE, 0},
    };
    for (const auto &step : steps) {
        board.chip().write(0x41F8, 0);
        VSMP_MAC_RECOVERY(pAd, step.event);
        board.kernel.run(150'000);
        EXPECT_EQ(step.state, pAd->SerCurStat) << step.event;
        EXPECT_EQ(step.answer, board.chip().read(0x41F8)) << step.event;
    }
    EXPECT_TRUE(board.kernel.logged("!!! SER CurStat=0 Event=8!!!"));
    EXPECT_TRUE(board.kernel.logged("!!! ERROR SER re-entry  CurStat=3 Event=4!!!"));
    VSMP_MAC_RECOVERY(pAd, 0x20);
    EXPECT_TRUE(board.kernel.logged("VSMP_MAC_RECOVERY::ERR! prev state=20, new stat=20"));
}

// In test mode, the driver doesn't answer a chip that recovers from an error. The chip starts anew with the next open.
TEST_F(ErrorRecovery, ReopenEndsRecoveryThatBeganInTestMode)
{
    ASSERT_EQ(0, board.set("vn0", "ATE=ATESTART"));
    recovery.start();
    board.kernel.run(1'000'000);
    EXPECT_TRUE(recovery.running());
    EXPECT_EQ(0, board.set("vn0", "ATE=ATESTOP"));
    EXPECT_EQ(0, board.close("vn0"));
    openWithStation();
    EXPECT_EQ(ALL, sendAndCountDeliveredFrames());
    EXPECT_TRUE(runRecovery()) << "of the next error";
    EXPECT_EQ(ALL, sendAndCountDeliveredFrames());
}
