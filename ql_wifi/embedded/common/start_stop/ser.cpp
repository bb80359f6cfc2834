#include "ql_wifi/embedded/common/start_stop/ser.h"

#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/rings/ring_memory.h"
#include "ql_wifi/embedded/common/rings/rx_ring.h"
#include "ql_wifi/embedded/common/start_stop/wf_init.h"
#include "ql_wifi/embedded/common/tasks/cmd_queue.h"
#include "ql_wifi/embedded/common/tasks/task_queue.h"
#include "ql_wifi/hw_ctrl/access/cmm_chip_ql.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_dmac.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/task.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/ate.h"

static constexpr u32 REG_SER_ANSWER = 0x41F8, REG_SER_STORED = 0x4224;
static constexpr u32 ANSWER_STOPPED = 1, ANSWER_REINIT_DONE = 2, ANSWER_RECOVER_SEEN = 8;
static constexpr u32 REQUEST_WAIT_MS = 3000; // requests wait until a recovery ends, or until 3 s after its start

// --- time log ----------------------------------------------------------------------------------------------------
static u32 read_tsf_us(VSMP_ADAPTER *pAd)
{
    u32 high, low;
    QlAsicGetTsfTimeByDriver(pAd, &high, &low);
    return low;
}

void SerTimeLogDump(const VSMP_ADAPTER *pAd)
{
    if (!pAd)
        return;
    const u32 *time = pAd->HwCtrl.SerTime;
    for (u32 i = 0; i < 8; i++)
        LOG(LOG_ANY, LOG_OFF, "%s,::E  R  , Time[%d](us)=%u", __func__, i, time[i]);
    for (u32 i = 1; i < 8; i++)
        LOG(LOG_ANY, LOG_OFF, "%s,::E  R  , T%d - T%d(us)=%u", __func__, i, i - 1, time[i] - time[i - 1]);
    LOG(LOG_ANY, LOG_OFF, "%s,::E  R  , Total Time(us)=%u", __func__, time[7] - time[0]);
}

// --- steps of a recovery: the firmware announces each step, and the driver acknowledges it -----------------------
static void ack_dma_stop_and_wait(VSMP_ADAPTER *pAd)
{
    HWCTRL_BLOCK &ctl = pAd->HwCtrl;
    os_zero_mem(ctl.SerTime, sizeof ctl.SerTime);
    ctl.SerTime[0] = read_tsf_us(pAd);
    if (pAd->SerCurStat == SER_STAT_IDLE)
        ctl.SerStart = VSMP_GetCurrentSystemTick(nullptr);
    pAd->SerCurStat = SER_STAT_STOP_PDMA_DONE;
    reg_write(pAd, REG_SER_ANSWER, ANSWER_STOPPED);

    pAd->bRegAccessBlocked = TRUE; // the chip resets its DMA engines and must not be accessed meanwhile
    os_usec_delay(100'000);
    pAd->bRegAccessBlocked = FALSE;
    ctl.SerTime[1] = read_tsf_us(pAd);
}

// True: the card is gone, or is closing and frees its rings. Firmware commands are disabled while the card closes, but
// also in low power, in which the card stays open.
static bool is_card_gone_or_closing(const VSMP_ADAPTER *pAd)
{
    return flags_any(&pAd->Flags, fVSMP_ADAPTER_GONE) ||
           !(pAd->LowPower || flags_any(&pAd->Flags, fVSMP_ADAPTER_MCU_SEND_IN_BAND_CMD));
}

// Frees the buffers of all rings and allocates new ones. First disables the DMA engine, which could write to freed
// buffers, and waits up to 100 ms for it. Then continues even if the engine is still busy: the chip may report this
// until it has recovered. False: the card is closing.
static bool realloc_rings(VSMP_ADAPTER *pAd)
{
    if (is_card_gone_or_closing(pAd))
        return false;
    VS54XXDMADisable(pAd);
    AsicWaitPDMAIdle(pAd, 100, 1000);
    // processes events from before the error, such as radar, because the firmware doesn't repeat them
    if (pAd->RxRing[1].RingSize)
        drain_rx_ring(pAd, 1);
    VSMPResetTxRxRingMemory(pAd);
    constexpr u32 between_attempts = 100; // ms
    while (WfHifInit(pAd) != STATUS_OK) { // repeated, because memory may be short for a moment
        msleep(between_attempts);
        if (is_card_gone_or_closing(pAd))
            return false;
        VSMPResetTxRxRingMemory(pAd);
    }
    VS54XXDMAEnable(pAd);
    return true;
}

static void realloc_rings_and_ack(VSMP_ADAPTER *pAd)
{
    u32 *time = pAd->HwCtrl.SerTime;
    time[2] = read_tsf_us(pAd);
    if (!realloc_rings(pAd)) {
        LOG(LOG_HW, LOG_ERROR, "%s: the rings are not back, traffic rests until the next open", "HwRecoveryFromError");
        return;
    }
    reg_write(pAd, REG_SER_STORED, 0);
    pAd->SerCurStat = SER_STAT_REINIT_PDMA_DONE;
    reg_write(pAd, REG_SER_ANSWER, ANSWER_REINIT_DONE);
    time[3] = read_tsf_us(pAd);
}

static void ack_mac_recovery(VSMP_ADAPTER *pAd)
{
    u32 *time = pAd->HwCtrl.SerTime;
    time[4] = time[5] = read_tsf_us(pAd);
    pAd->SerCurStat = SER_STAT_WAIT_RECOVER_DONE;
    reg_write(pAd, REG_SER_ANSWER, ANSWER_RECOVER_SEEN);
}

// Stops the beacons of closed BSSs and restarts both bands, if the recovery took longer than REQUEST_WAIT_MS. The
// firmware has then refused the requests of BSSs that were closed or restarted meanwhile.
static void restart_bands_after_long_recovery(VSMP_ADAPTER *pAd)
{
    if (VSMP_GetCurrentSystemTick(nullptr) - pAd->HwCtrl.SerStart < VSMPMsecsToJiffies(REQUEST_WAIT_MS))
        return;
    for (const WDEV *wdev : pAd->wdev_list)
        if (wdev && wdev->bcn_buf.BeaconPkt && !HcIsRadioAcq(wdev))
            HW_SET_BCN_OFFLOAD(pAd, u8(wdev->wdev_idx), 0, FALSE, FALSE, 0, 0);
    for (const u8 rf : {RF_CAP_5G, RF_CAP_2G})
        // If there is no memory for the command, the firmware keeps the old record of a BSS that was closed or
        // restarted during the recovery.
        ignore_failure(VSEnqueueInternalCmd(pAd, CMDTHREAD_AP_SOFT_RESTART, &rf, sizeof rf));
}

static void finish_error_recovery(VSMP_ADAPTER *pAd)
{
    HWCTRL_BLOCK &ctl = pAd->HwCtrl;
    ctl.SerTime[6] = read_tsf_us(pAd);
    pAd->SerCurStat = SER_STAT_IDLE;
    complete(ctl.SerDone);
    restart_bands_after_long_recovery(pAd);
    UpdateBeaconHandler(pAd, nullptr, BCN_REASON_RENEW_ALL);
    ctl.SerTime[7] = read_tsf_us(pAd);
    SerTimeLogDump(pAd);
    // Interrupts for frames that arrived during the recovery were not handled. So both receive tasklets run now.
    tasklet_schedule(pAd->OS_Handle->tasklets.rx1_done_tasklet);
    tasklet_schedule(pAd->OS_Handle->tasklets.rx_done_tasklet);
}

static void restart_recovery(VSMP_ADAPTER *pAd)
{
    HWCTRL_BLOCK &ctl = pAd->HwCtrl;
    ctl.SerTime[6] = read_tsf_us(pAd);
    LOG(LOG_HW, LOG_ERROR, "!!! ERROR SER re-entry  CurStat=%u Event=%x!!!", pAd->SerCurStat, ctl.SerEvent);
    ctl.SerTime[7] = read_tsf_us(pAd);
    SerTimeLogDump(pAd);
    pAd->SerCurStat = SER_STAT_REENTRY;
    HwRecoveryFromError(pAd);
}

struct SER_STEP {
    u32 state, event;
    void (*run)(VSMP_ADAPTER *);
};
static constexpr SER_STEP kSteps[] = {
    {SER_STAT_IDLE, SER_EVENT_STOP_PDMA, ack_dma_stop_and_wait},
    {SER_STAT_REENTRY, SER_EVENT_STOP_PDMA, ack_dma_stop_and_wait},
    {SER_STAT_STOP_PDMA_DONE, SER_EVENT_REINIT_PDMA, realloc_rings_and_ack},
    {SER_STAT_REINIT_PDMA_DONE, SER_EVENT_RECOVER_DONE, ack_mac_recovery},
    {SER_STAT_WAIT_RECOVER_DONE, SER_EVENT_RESUME, finish_error_recovery},
    // Another error occurred during the recovery. The firmware begins again with the first step, and accepts only the
    // acknowledgement of that step.
    {SER_STAT_STOP_PDMA_DONE, SER_EVENT_STOP_PDMA, restart_recovery},
    {SER_STAT_REINIT_PDMA_DONE, SER_EVENT_STOP_PDMA, restart_recovery},
    {SER_STAT_WAIT_RECOVER_DONE, SER_EVENT_STOP_PDMA, restart_recovery},
};

void HwRecoveryFromError(VSMP_ADAPTER *pAd)
{
    const u32 state = pAd->SerCurStat, event = pAd->HwCtrl.SerEvent;
    if (ate_running(pAd)) {
        LOG(LOG_HW, LOG_ERROR, "Ser():The driver is in ATE mode now");
        return;
    }
    LOG(LOG_ANY, LOG_OFF, "Ser                       ,::E  R  , stat=0x%08X", state);
    for (const SER_STEP &step : kSteps)
        if (step.state == state && (event & step.event)) {
            step.run(pAd);
            return;
        }
    LOG(LOG_HW, LOG_ERROR, "!!! SER CurStat=%u Event=%x!!!", state, event);
}

// --- the thread --------------------------------------------------------------------------------------------------
void VSMP_MAC_RECOVERY(VSMP_ADAPTER *pAd, u32 status)
{
    HWCTRL_BLOCK &ctl = pAd->HwCtrl;
    if (ctl.SerTaskState != SER_TASK_RUNNING) {
        LOG(LOG_HW, LOG_ERROR, "%s::ERR! SER func not ready(%d)", __func__, ctl.SerTaskState);
        return;
    }
    const u32 event = status & SER_EVENT_MASK;
    if (event == ctl.SerEvent && !(event & SER_EVENT_STOP_PDMA)) { // a repeated stop event reports a new error
        LOG(LOG_HW, LOG_ERROR, "%s::ERR! prev state=%x, new stat=%x", __func__, ctl.SerEvent, event);
        return;
    }
    ctl.SerEvent = event;
    VsmpOsTaskWakeUp(&ctl.SerTask);
}

static int ser_task(void *argument)
{
    VSMP_OS_TASK *task = static_cast<VSMP_OS_TASK *>(argument);
    VSMP_ADAPTER *pAd = task->owner;

    VsmpOSTaskCustomize(task);
    pAd->HwCtrl.SerTaskState = SER_TASK_RUNNING;
    s32 status;
    while (VsmpOSTaskWait(pAd, task, &status))
        HwRecoveryFromError(pAd);
    pAd->HwCtrl.SerTaskState = 0;
    return 0;
}

void ser_init(VSMP_ADAPTER *pAd)
{
    HWCTRL_BLOCK &ctl = pAd->HwCtrl;
    pAd->SerCurStat = SER_STAT_IDLE; // the card may have closed before the last recovery ended
    ctl.SerEvent = 0;
    ctl.SerTaskState = SER_TASK_INIT;
    VsmpOSTaskInit(&ctl.SerTask, "ser_task", pAd);
    if (VsmpOSTaskAttach(&ctl.SerTask, ser_task, &ctl.SerTask) != STATUS_OK)
        LOG(LOG_HW, LOG_ERROR, "%s: unable to start %s", VsmpOsGetNetDevName(pAd->net_dev), __func__);
}

void ser_exit(VSMP_ADAPTER *pAd) { stop_task(&pAd->HwCtrl.SerTask); }

// --- waiting for the end of a recovery ---------------------------------------------------------------------------
static bool does_recovery_block_commands(const VSMP_ADAPTER *pAd)
{
    return IsStopingPdma(&pAd->SerCurStat) && pAd->HwCtrl.Queue.state != CMDQ_EXITING &&
           flags_any(&pAd->Flags, fVSMP_ADAPTER_MCU_SEND_IN_BAND_CMD) &&
           !flags_any(&pAd->Flags, fVSMP_ADAPTER_NIC_NOT_EXIST);
}

void wait_for_recovery_end(VSMP_ADAPTER *pAd)
{
    HWCTRL_BLOCK &ctl = pAd->HwCtrl;
    if (!does_recovery_block_commands(pAd) || is_current(ctl.SerTask))
        return;
    const u32 limit = VSMPMsecsToJiffies(REQUEST_WAIT_MS);
    do {
        const u32 spent = VSMP_GetCurrentSystemTick(nullptr) - ctl.SerStart;
        if (spent >= limit || !wait_for_completion_timeout(ctl.SerDone, limit - spent))
            return;
    } while (does_recovery_block_commands(pAd));
    complete(ctl.SerDone); // wakes the next waiting thread
}

// --- state queries for other files -------------------------------------------------------------------------------
bool IsErrRecoveryInIdleStat(const VSMP_ADAPTER *pAd) { return !pAd || pAd->SerCurStat == SER_STAT_IDLE; }
u32 ErrRecoveryCurStat(const u32 *SerCurStat) { return SerCurStat ? *SerCurStat : 0; }
void ser_sys_reset(const void *) {}
