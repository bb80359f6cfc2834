#include "ql_wifi/embedded/common/hw_requests/request_thread.h"

#include "tests/fixtures/bare_adapter.h"

#include "platform/kernel/sched.h"

#include <gtest/gtest.h>

// The tests replace the handler of the LED request with a handler of their own.
static u32 ran, released, sleep_ms;
static std::vector<u8> seen; // first data byte of each request that ran

static void countAndAnswerRequest(VSMP_ADAPTER *pAd, HWCTRL_REQ *req)
{
    ran++;
    if (req->DataLen)
        seen.push_back(*static_cast<u8 *>(req->pData));
    if (sleep_ms)
        kern::msleep(sleep_ms);
    const u32 answer = 42;
    HwCtrlRespond(pAd, req, &answer, sizeof answer);
}
static void countRelease(VSMP_ADAPTER *, const void *) { released++; }

struct HwCtrl : testing::Test {
    HwCtrl()
    {
        ran = released = sleep_ms = hw_ctrl_flags[0].RfCnt = 0;
        seen.clear();
        led_requests[0].CmdHdlr = countAndAnswerRequest;
        led_requests[0].Release = countRelease;
        pAd->Flags = fVSMP_ADAPTER_START_UP;
        pAd->chipCap.hif_type = HIF_QL;
        pAd->net_dev = board.kernel.addDevice("vn0");
    }
    ~HwCtrl() override
    {
        HwCtrlExit(pAd);
        led_requests[0] = led_request;
    }

    int enqueueLedRequest(std::vector<u8> data = {1}, HWCTRL_REQ_DESC desc = {})
    {
        desc.CmdType = HWCMD_TYPE_LED;
        desc.pData = data.data();
        desc.DataLen = u32(data.size());
        return HwCtrlEnqueueCmd(pAd, desc);
    }
    const HWCTRL_TABLE_ROW led_request = led_requests[0];
    BareAdapter board;
    VSMP_ADAPTER *pAd = board.pAd;
};

// The caller's buffer is on the caller's stack, and no longer exists when a late handler writes the answer. The kernel
// layer reports a request that is never freed, and the address sanitizer reports one that is freed twice.
TEST_F(HwCtrl, TimedOutCallersBufferIsNotWritten)
{
    ASSERT_EQ(0, HwCtrlInit(pAd));
    for (sleep_ms = 80; sleep_ms <= 120; sleep_ms += 2) { // one of the handlers ends in the same tick as the time-out
        u32 answer = 7;
        const int status = enqueueLedRequest({1}, {.NeedWait = 1, .pRspBuf = &answer, .RspBufLen = sizeof answer});
        EXPECT_EQ(status == 0 ? 42u : 7u, answer) << sleep_ms;
        board.kernel.run(200'000);
        EXPECT_EQ(status == 0 ? 42u : 7u, answer) << sleep_ms;
        if (sleep_ms == 80 || sleep_ms == 120) {
            EXPECT_EQ(sleep_ms == 120, status);
        }
    }
    EXPECT_EQ(21u, ran);
    EXPECT_TRUE(board.kernel.logged("HwCtrlEnqueueCmd(): HwCtrl CmdTimeout, TYPE:2,ID:0!!"));

    EXPECT_EQ(0, enqueueLedRequest({1}, {.NeedWait = 1, .WaitTimeMs = 2000}));
    EXPECT_EQ(0u, released);
}

// After HwCtrlExit, no request may run, because the card is closing. The memory that belongs to the remaining requests
// must be freed.
TEST_F(HwCtrl, ExitReleasesQueuedRequestsWithoutRunningThem)
{
    ASSERT_EQ(0, HwCtrlInit(pAd));
    sleep_ms = 50;
    static HwCtrl *test;
    static int waited;
    test = this;
    EXPECT_EQ(0, enqueueLedRequest({1}));
    kern::Thread *waiter = kern::thread_run(
        [](void *) { return waited = test->enqueueLedRequest({2}, {.NeedWait = 1, .WaitTimeMs = 2000}); }, nullptr,
        "waiter");
    board.kernel.run(10'000);
    EXPECT_EQ(0, enqueueLedRequest({3}));

    HwCtrlExit(pAd);
    kern::thread_stop(waiter);
    EXPECT_EQ(std::vector<u8>{1}, seen);
    EXPECT_EQ(1, waited);
    EXPECT_EQ(2u, released);
    EXPECT_TRUE(pAd->Flags & fVSMP_ADAPTER_HALT_IN_PROGRESS);

    EXPECT_EQ(1, enqueueLedRequest({4})); // the request is refused, but its data is released as well
    EXPECT_EQ(3u, released);
}

TEST_F(HwCtrl, UnknownRequestsAndRequestsToAStoppedChipFail)
{
    ASSERT_EQ(0, HwCtrlInit(pAd));
    const struct {
        u32 type, id;
        int status;
        const char *line;
    } cases[] = {
        {HWCMD_TYPE_ASIC, HWCMD_ID_STA_BF_SOUNDING_ADJUST, 0, ""},
        {HWCMD_TYPE_END, 0, 1, "CMD TPYE(8) OOB error! HWCMD_TYPE_END 8"},
        {HWCMD_TYPE_ASIC, HWCMD_ID_END, 1, "CMD ID(55) OOB error! HWCMD_ID_END 55"},
        {HWCMD_TYPE_RTS, 1, 1, "No corresponding CMDHdlr for this CMD 1 Type 7"},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(c.status, HwCtrlEnqueueCmd(pAd, {.CmdType = c.type, .CmdId = c.id, .NeedWait = 1})) << c.line;
        EXPECT_TRUE(board.kernel.logged(c.line)) << c.line;
    }

    pAd->Flags = 0; // the chip has not started yet
    EXPECT_EQ(1, enqueueLedRequest({1}, {.NeedWait = 1}));
    pAd->Flags = fVSMP_ADAPTER_START_UP | fVSMP_ADAPTER_NIC_NOT_EXIST;
    EXPECT_EQ(1, enqueueLedRequest());
    EXPECT_EQ(0u, ran);
    EXPECT_EQ(2u, released);
}

// If a request to remove a station or a key were lost, the chip would keep what the driver's tables no longer contain.
TEST_F(HwCtrl, ReservedRequestsAreUsedWhenAllocationFails)
{
    const auto queue_without_memory = [&](u32 size) {
        board.kernel.faults.allocation = 1;
        return enqueueLedRequest(std::vector<u8>(size, 5));
    };
    ASSERT_EQ(0, HwCtrlInit(pAd));
    for (u32 turn = 0; turn < 2; turn++) { // the reserved requests can be used again after they ran
        for (u32 i = 0; i < 128; i++)
            ASSERT_EQ(0, queue_without_memory(sizeof(WIFISYS_REQ)));
        EXPECT_EQ(3, queue_without_memory(1));
        board.kernel.run(1000);
    }
    EXPECT_EQ(3, queue_without_memory(sizeof(MAC_TABLE_ENTRY)));
    EXPECT_EQ(std::vector<u8>(256, 5), seen);
    EXPECT_EQ(3u, released);
    HwCtrlExit(pAd);

    for (const u64 n : {1, 128}) {
        board.kernel.faults.allocation = n;
        EXPECT_EQ(1, HwCtrlInit(pAd));
        EXPECT_EQ(1, enqueueLedRequest());
    }
    board.kernel.faults.thread = 1;
    EXPECT_EQ(1, HwCtrlInit(pAd));
    EXPECT_EQ(1, enqueueLedRequest());
}

TEST_F(HwCtrl, RequestFlagSetTwiceRunsItsHandlerOnce)
{
    static u32 programmed;
    pAd->archOps.archUpdateProtect = [](VSMP_ADAPTER *, const PROTECT_CFG *) { return programmed++, STATUS_OK; };
    ASSERT_EQ(0, HwCtrlInit(pAd));
    HwCtrlSetFlag(pAd, HWCTRL_FLAG_UPDATE_PROTECT);
    HwCtrlSetFlag(pAd, HWCTRL_FLAG_UPDATE_PROTECT);
    board.kernel.run(1000);
    EXPECT_EQ(1u, programmed);
    EXPECT_EQ(1u, hw_ctrl_flags[0].RfCnt);

    for (const u32 unknown : {2u, 8u}) {
        HwCtrlSetFlag(pAd, unknown);
        board.kernel.run(1000);
    }
    EXPECT_TRUE(board.kernel.logged("No corresponding FlagHdlr for this FlagID(2)"));
    EXPECT_TRUE(board.kernel.logged("FLAG ID(8) is out of boundary"));
}
