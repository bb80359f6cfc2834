#include "tests/fixtures/bare_adapter.h"

#include "ql_wifi/embedded/common/tasks/cmd_queue.h"
#include "ql_wifi/os/linux/task.h"

#include "platform/kernel/sched.h"

#include <gtest/gtest.h>

struct CmdQueue : testing::Test {
    ~CmdQueue() override { VsmpMgmtTaskExit(pAd); }
    int enqueueCommand(u32 command, const std::vector<u8> &data = {})
    {
        return VSEnqueueInternalCmd(pAd, command, data.data(), u32(data.size()));
    }
    // Returns what command handlers have logged since the last call.
    std::vector<std::string> takeHandlerLogs()
    {
        std::vector<std::string> lines;
        for (const kern::LogLine &line : board.kernel.log)
            if (line.category == 0x800)
                lines.push_back(line.text);
        board.kernel.log.clear();
        return lines;
    }
    BareAdapter board;
    VSMP_ADAPTER *pAd = board.pAd;
};

using Lines = std::vector<std::string>;

// Any context can queue a command, also an interrupt handler. The command thread runs all commands in order. Most
// command numbers in this test have no handler, so the thread only logs them.
TEST_F(CmdQueue, CommandsFromAnyContextRunInOrderInTheThread)
{
    ASSERT_EQ(0, VsmpMgmtTaskInit(pAd));
    // discards the log of the WPS task, which also starts here
    takeHandlerLogs();
    // the command thread has not run yet
    EXPECT_EQ(0, enqueueCommand(11, {1}));

    static CmdQueue *test;
    test = this;
    const auto handler = [](int, void *) { return test->enqueueCommand(12, {1, 2}) + 1; };
    kern::request_irq(board.pci->irq, handler, true, "test", this);
    board.kernel.fireIrq(board.pci->irq);
    kern::free_irq(board.pci->irq, this);
    EXPECT_EQ(0, enqueueCommand(CMDTHREAD_APCLI_IF_DOWN, {1}));
    EXPECT_EQ(0, enqueueCommand(13));
    EXPECT_EQ(4u, pAd->CmdQ.size);
    EXPECT_EQ(Lines{}, takeHandlerLogs());

    board.kernel.run(1000);
    EXPECT_EQ((Lines{"No corresponding CMDHdlr for this CMD(b)", "No corresponding CMDHdlr for this CMD(c)",
                     "cmd>  CMDTHREAD_APCLI_IF_DOWN! apidx=1, apcliEn=0", "No corresponding CMDHdlr for this CMD(d)"}),
              takeHandlerLogs());
    EXPECT_EQ(0u, pAd->CmdQ.size);
}

// The data of a command may come from a firmware event. If it is too short, or names a link that does not exist, the
// command is dropped. Otherwise its handler would read behind the data or behind a table.
TEST_F(CmdQueue, UnknownOrShortCommandIsLoggedAndDropped)
{
    VSInitializeCmdQ(&pAd->CmdQ);
    pAd->Flags |= fVSMP_ADAPTER_MLME_INITIALIZED;
    for (u32 command : {0u, 2u, 19u, u32(CMDTHREAD_END), 28u})
        enqueueCommand(command);
    for (u32 command : {CMDTHREAD_COUNTER_MEASURE, CMDTHREAD_AP_SOFT_RESTART, CMDTHREAD_APCLI_IF_DOWN})
        enqueueCommand(command);
    enqueueCommand(CMDTHREAD_APCLI_PBC_TIMEOUT, {0});
    enqueueCommand(CMDTHREAD_APCLI_PBC_TIMEOUT, {2, 36});
    enqueueCommand(CMDTHREAD_WSC_APCLI_LINK_DOWN, {255});
    CMDHandler(pAd);

    Lines lines = takeHandlerLogs();
    ASSERT_EQ(11u, lines.size());
    for (u32 i = 0; i < 4; i++)
        EXPECT_TRUE(lines[i].starts_with("No corresponding CMDHdlr for this CMD("));
    EXPECT_EQ("CMD(1c) is out of boundary", lines[4]);
    for (u32 i = 5; i < 11; i++)
        EXPECT_FALSE(lines[i].starts_with("cmd>")) << lines[i];
}

// The kernel layer reports queue entries and data that were not freed.
TEST_F(CmdQueue, CommandsAreFreedWhenTheTaskStopsOrFails)
{
    // The queue is stopped: the command is dropped, and the caller gets no error.
    EXPECT_EQ(0, enqueueCommand(CMDTHREAD_AP_SOFT_RESTART, {1}));
    EXPECT_EQ(0u, pAd->CmdQ.size);

    board.kernel.faults.thread = 1;
    EXPECT_EQ(1, VsmpMgmtTaskInit(pAd));
    EXPECT_TRUE(board.kernel.logged("Unable to start VSPCICmdThread!"));
    // Without a thread, only VsmpMgmtTaskExit() empties the queue.
    enqueueCommand(CMDTHREAD_AP_SOFT_RESTART, {1});
    VsmpMgmtTaskExit(pAd);
    EXPECT_EQ(0u, pAd->CmdQ.size);

    ASSERT_EQ(0, VsmpMgmtTaskInit(pAd));
    for (const u64 n : {1, 2}) {
        board.kernel.faults.allocation = n;
        EXPECT_EQ(3, enqueueCommand(CMDTHREAD_AP_SOFT_RESTART, {1}));
    }
    enqueueCommand(CMDTHREAD_AP_SOFT_RESTART, {1});
    pAd->Flags = fVSMP_ADAPTER_HALT_IN_PROGRESS; // the thread drops the queued command without running it
    board.kernel.run(1000);
    EXPECT_EQ(0u, pAd->CmdQ.size);
    pAd->Flags = fVSMP_ADAPTER_NIC_NOT_EXIST;
    EXPECT_EQ(1, enqueueCommand(CMDTHREAD_AP_SOFT_RESTART, {1}));

    pAd->Flags = 0;
    enqueueCommand(CMDTHREAD_AP_SOFT_RESTART, {1}); // the thread is stopped before it runs this command
    VsmpMgmtTaskExit(pAd);
    EXPECT_EQ(CMDQ_STOPPED, pAd->CmdQ.state);
    EXPECT_EQ(0u, pAd->CmdQ.size);
    EXPECT_FALSE(board.kernel.logged("cmd> "));
}

TEST_F(CmdQueue, TaskStartsOnceAndStopsOnce)
{
    VSMP_OS_TASK task{};
    EXPECT_FALSE(VsmpOSTaskKill(&task));
    VsmpOSTaskInit(&task, "a name of 20 letters", pAd);
    EXPECT_STREQ("a name of 20 le", task.name);

    static u32 turns;
    const auto body = [](void *argument) {
        s32 status;
        for (turns = 0; VsmpOSTaskWait(nullptr, static_cast<VSMP_OS_TASK *>(argument), &status); turns++) {}
        return status;
    };
    ASSERT_EQ(0, VsmpOSTaskAttach(&task, body, &task));
    EXPECT_EQ(1, VsmpOSTaskAttach(&task, body, &task));
    VsmpOsMlmeUp(&task); // the wake-up is kept until the thread waits
    board.kernel.run(1000);
    EXPECT_EQ(1u, turns);
    EXPECT_TRUE(VsmpOSTaskKill(&task));
    VsmpOsTaskWakeUp(&task);
    EXPECT_EQ(0, task.woken);
}
