#include "ql_wifi/test_mode/loopback.h"

#include "ql_wifi/embedded/common/tasks/task_queue.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/mcu/fw_download.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/task.h"
#include "ql_wifi/os/linux/time.h"

#include <algorithm>

static constexpr u32 MIN_PACKET_LEN = 32; // length of a TX descriptor

static ATE_LOOPBACK &loopback_of(VSMP_ADAPTER *pAd) { return pAd->ATECtrl.Loopback; }

bool has_loopback_stopped_firmware(const VSMP_ADAPTER *pAd) { return pAd->ATECtrl.Loopback.FwStopped; }

static bool allocate_loopback_data(ATE_LOOPBACK *loop)
{
    if (loop->Data)
        return true;
    loop->Data = static_cast<LOOPBACK_DATA *>(VsmpOsVmalloc(sizeof(LOOPBACK_DATA)));
    if (loop->Data)
        os_zero_mem(loop->Data, sizeof(LOOPBACK_DATA));
    return loop->Data;
}

static void set_waiting_for_rx(ATE_LOOPBACK *loop, u8 on)
{
    BhLock guard{loop->lock};
    loop->WaitRx = on;
}

static bool is_loopback_active(const ATE_LOOPBACK &loop)
{
    return loop.IsRunning && loop.Result.Status == LOOPBACK_RUNNING;
}

// --- from the firmware to the ROM code -----------------------------------------------------------------------------
static Status ATECheckFWROMWiFiSysOn(VSMP_ADAPTER *pAd)
{
    constexpr u32 polls = 501, ready = 1;
    LOG(LOG_BF, LOG_TRACE, "%s: 2. power on WiFi SYS\n", __func__);
    const Status power = QlCmdPowerOnWiFiSys(pAd);
    u32 sync = QlAsicGetFwSyncValue(pAd); // normally ready: NICRestartFirmware() has waited for the ROM code
    for (u32 i = 1; sync != ready && i < polls; i++) {
        msleep(1);
        sync = QlAsicGetFwSyncValue(pAd);
    }
    if (sync == ready)
        return power;
    LOG(LOG_BF, LOG_ERROR, "%s: SW_SYN0 is not at init. state (SW_SYN0 = %d)\n", __func__, sync);
    return STATUS_FAIL;
}

static Status FWSwitchToROM(VSMP_ADAPTER *pAd)
{
    LOG(LOG_BF, LOG_TRACE, "%s\n", __func__);
    // FwStopped is set even if the restart fails: either the firmware or the ROM code may then be running.
    loopback_of(pAd).FwStopped = TRUE;
    NICRestartFirmware(pAd);
    const Status status = ATECheckFWROMWiFiSysOn(pAd);
    if (status != STATUS_OK)
        LOG(LOG_BF, LOG_ERROR, "%s, CheckFWROMWiFiSysOn  failed \n", __func__);
    return status;
}

// --- a loopback test -----------------------------------------------------------------------------------------------
static void LoopBack_Fail(VSMP_ADAPTER *pAd, u32 reason)
{
    LOOPBACK_RESULT &result = loopback_of(pAd).Result;
    if (result.Status != LOOPBACK_RUNNING)
        return;
    result.Status = LOOPBACK_FAILED;
    result.FailReason = reason;
    LOG(LOG_BF, LOG_ERROR, "%s, FailReason = %d\n", __func__, reason);
}

static void LoopBack_Run(u32 length) // sends nothing, because PCIe has no loopback path
{
    if (length > LOOPBACK_DATA_MAX)
        LOG(LOG_BF, LOG_ERROR, "%s, LOOPBACK length too long\n", __func__);
}

static bool wait_for_returned_packet(const ATE_LOOPBACK &loop)
{
    constexpr u32 waits = 2000, wait_us = 50;
    for (u32 count = 1; loop.WaitRx; count++) {
        os_usec_delay(wait_us);
        LOG(LOG_BF, LOG_INFO, "%s, no Rx BreakCount = %d\n", "LoopBack_TxThread", count);
        if (count > waits)
            return false;
    }
    return true;
}

// Runs one round of the test. With the default pattern, a round has one packet for each length from StartLen to
// StopLen. Otherwise, it has one packet of ExpectTxLen bytes. The test fails if a packet doesn't come back before the
// next packet.
static void send_loopback_packets(VSMP_ADAPTER *pAd, ATE_LOOPBACK *loop)
{
    constexpr u32 gap_us = 200;
    const char *name = "LoopBack_TxThread";
    for (u32 length = loop->Setting.StartLen; length <= loop->Setting.StopLen; length++) {
        if (!wait_for_returned_packet(*loop)) {
            LOG(LOG_BF, LOG_ERROR, "%s, no Rx come back  Stop1!!!\n", name);
            LOG(LOG_BF, LOG_ERROR, "%s, no Rx come back  Stop2!!!\n", name);
            LoopBack_Fail(pAd, LOOPBACK_FAIL_NO_RX);
            return;
        }
        LOG(LOG_BF, LOG_TRACE, "%s, Length =  %d\n", name, length);
        if (!is_loopback_active(*loop))
            return;
        set_waiting_for_rx(loop, TRUE);
        LoopBack_Run(loop->IsDefaultPattern ? length : loop->ExpectTxLen);
        os_usec_delay(gap_us);
        LOG(LOG_BF, LOG_TRACE, "%s, DbgCount =  %d\n", name, length - loop->Setting.StartLen);
        if (!loop->IsDefaultPattern)
            return;
    }
}

static int LoopBack_TxThread(void *argument)
{
    VSMP_ADAPTER *pAd = static_cast<VSMP_OS_TASK *>(argument)->owner;
    ATE_LOOPBACK &loop = loopback_of(pAd);
    const u32 times = loop.Setting.RepeatTimes;
    LOG(LOG_BF, LOG_TRACE, "%s, Repeat:%u\n", __func__, times);
    for (u32 i = 0; (!times || i < times) && is_loopback_active(loop); i++)
        send_loopback_packets(pAd, &loop);
    if (loop.IsRunning)
        ignore_failure(LoopBack_Stop(pAd)); // LoopBack_Status() reports how the test ended
    LOG(LOG_BF, LOG_INFO, "+ + + + Control Thread Terminated + + + + \n");
    return 0;
}

Status LoopBack_Start(VSMP_ADAPTER *pAd, const LOOPBACK_SETTING &setting)
{
    ATE_LOOPBACK &loop = loopback_of(pAd);
    if (setting.StartLen < MIN_PACKET_LEN) {
        LOG(LOG_BF, LOG_ERROR, "%s startLength(0x%x) is shorter than sizeof(TMAC_TXD_L) (0x%lx)\n", __func__,
            setting.StartLen, MIN_PACKET_LEN);
        return STATUS_FAIL;
    }
    if (setting.StartLen > setting.StopLen || loop.IsRunning || !allocate_loopback_data(&loop))
        return STATUS_FAIL;
    stop_task(&loop.Task); // releases the thread of the last test, which has ended by itself

    loop.Setting = setting;
    loop.IsDefaultPattern = u8(setting.IsDefaultPattern);
    os_zero_mem(loop.Data->TxRaw, sizeof loop.Data->TxRaw);
    os_zero_mem(loop.Data->RxRaw, sizeof loop.Data->RxRaw);
    loop.TxRawLen = loop.RxRawLen = 0;
    os_zero_mem(&loop.Result, sizeof loop.Result);
    set_waiting_for_rx(&loop, FALSE);
    LOG(LOG_BF, LOG_TRACE, "%s\n", __func__);
    LOG(LOG_BF, LOG_TRACE, "IsDefaultPattern \t%d\n", loop.IsDefaultPattern);
    LOG(LOG_BF, LOG_TRACE, "RepeatTimes\t \t%u, %u\n", setting.RepeatTimes, setting.RepeatTimes);
    LOG(LOG_BF, LOG_TRACE, "StartLen\t \t\t%d\n", setting.StartLen);
    LOG(LOG_BF, LOG_TRACE, "StopLen\t\t \t%d\n", setting.StopLen);

    if (loop.DebugMode) {
        LOG(LOG_BF, LOG_TRACE, "In LoopBack Debug Mode\n");
    } else {
        if (const Status status = has_loopback_stopped_firmware(pAd) ? STATUS_OK : FWSwitchToROM(pAd);
            status != STATUS_OK) {
            LOG(LOG_BF, LOG_ERROR, "%s, Switch to ROM failed (0x%x) \n", __func__, status);
            return STATUS_FAIL;
        }
        LOG(LOG_BF, LOG_TRACE, "%s FWSwitchToROM\n", __func__);
        if (QlCmdHIFLoopBackTest(pAd, 1, 1) != STATUS_OK)
            return STATUS_FAIL;
    }
    loop.IsRunning = 1;
    LOG(LOG_BF, LOG_TRACE,
        "***************************************%s @#@# Rx[%d]***************************************\n", __func__, 0);
    if (start_task(pAd, &loop.Task, "ATE_LoopBackTask", LoopBack_TxThread) == STATUS_OK)
        return STATUS_OK;
    LOG(LOG_BF, LOG_ERROR, "%s, thread create fail\n", __func__);
    loop.IsRunning = 0;
    return STATUS_FAIL;
}

Status LoopBack_Stop(VSMP_ADAPTER *pAd)
{
    constexpr u32 checks = 101, wait_us = 300;
    ATE_LOOPBACK &loop = loopback_of(pAd);
    if (!loop.IsRunning)
        return STATUS_OK;
    for (u32 count = 1; loop.WaitRx && count <= checks; count++) {
        os_usec_delay(wait_us);
        LOG(LOG_BF, LOG_INFO, "%s, @#@#BreakCount = %d\n", __func__, count);
    }
    if (loop.WaitRx)
        LoopBack_Fail(pAd, LOOPBACK_FAIL_NO_RX);
    if (loop.Result.Status == LOOPBACK_RUNNING)
        loop.Result.Status = LOOPBACK_DONE;
    LOG(LOG_BF, LOG_TRACE, "***************************************%s @#@#***************************************\n",
        __func__);
    loop.IsRunning = 0;
    const Status status = loop.DebugMode ? STATUS_OK : QlCmdHIFLoopBackTest(pAd, 0, 0);
    LOG(LOG_BF, LOG_TRACE, "%s, \n", __func__);
    return status;
}

void LoopBack_Exit(VSMP_ADAPTER *pAd)
{
    ATE_LOOPBACK &loop = loopback_of(pAd);
    loop.IsRunning = 0;
    if (!stop_task(&loop.Task))
        LOG(LOG_BF, LOG_ERROR, "kill LoopBackTxTask task failed!\n");
    if (loop.Data)
        VsmpOsVfree(loop.Data);
    loop.Data = nullptr;
}

// --- results and data for the factory tool -------------------------------------------------------------------------
void LoopBack_Status(VSMP_ADAPTER *pAd, LOOPBACK_RESULT *out)
{
    const LOOPBACK_RESULT &result = *out = loopback_of(pAd).Result;
    LOG(LOG_BF, LOG_TRACE, "%s\n", __func__);
    LOG(LOG_BF, LOG_TRACE, "%s, Status: %d\n", __func__, result.Status);
    LOG(LOG_BF, LOG_TRACE, "%s, FailReason: %d\n", __func__, result.FailReason);
    LOG(LOG_BF, LOG_TRACE, "%s, RxByteCount: %d\n", __func__, result.RxByteCount);
    LOG(LOG_BF, LOG_TRACE, "%s, RxPktCount: %d\n", __func__, result.RxPktCount);
    LOG(LOG_BF, LOG_TRACE, "%s, TxByteCount: %d\n", __func__, result.TxByteCount);
    LOG(LOG_BF, LOG_TRACE, "%s, TxPktCount: %d\n", __func__, result.TxPktCount);
}

static u32 clamp_loopback_length(const char *name, u32 length)
{
    if (length > LOOPBACK_DATA_MAX)
        LOG(LOG_BF, LOG_ERROR, "%s, max length is %d\n", name, LOOPBACK_DATA_MAX);
    return std::min(length, LOOPBACK_DATA_MAX);
}

u32 LoopBack_RawData(VSMP_ADAPTER *pAd, u32 length, bool sent, u8 *dest)
{
    const ATE_LOOPBACK &loop = loopback_of(pAd);
    const u32 copied = std::min(clamp_loopback_length(__func__, length), sent ? loop.TxRawLen : loop.RxRawLen);
    if (copied)
        os_move_mem(dest, sent ? loop.Data->TxRaw : loop.Data->RxRaw, copied);
    LOG(LOG_BF, LOG_TRACE, "%s, Length = 0x%x\n", __func__, copied);
    LOG(LOG_BF, LOG_TRACE, "%s, LoopBackRxRawLen = 0x%x\n", __func__, loop.RxRawLen);
    LOG(LOG_BF, LOG_TRACE, "%s, LoopBackTxRawLen = 0x%x\n", __func__, loop.TxRawLen);
    return copied;
}

static Status store_loopback_pattern(VSMP_ADAPTER *pAd, const char *name, u32 length, const u8 *data, bool sent)
{
    constexpr u32 words_shown = 20;
    ATE_LOOPBACK &loop = loopback_of(pAd);
    if (!allocate_loopback_data(&loop))
        return STATUS_FAIL;
    length = clamp_loopback_length(name, length);
    u8 *to = sent ? loop.Data->ExpectTx : loop.Data->ExpectRx;
    os_move_mem(to, data, length);
    (sent ? loop.ExpectTxLen : loop.ExpectRxLen) = length;
    LOG(LOG_BF, LOG_TRACE, "%s, Length = %d\n", name, length);
    const auto *words = reinterpret_cast<const le32 *>(to);
    for (u32 i = 0; i < words_shown; i++)
        LOG(LOG_BF, LOG_TRACE, "TXD(TXWI) %d 0x%08lX\n", i, u32(words[i]));
    LOG(LOG_BF, LOG_TRACE, "%s, \n", name);
    return STATUS_OK;
}
Status LoopBack_ExpectTx(VSMP_ADAPTER *pAd, u32 length, const u8 *data)
{
    return store_loopback_pattern(pAd, __func__, length, data, true);
}
Status LoopBack_ExpectRx(VSMP_ADAPTER *pAd, u32 length, const u8 *data)
{
    return store_loopback_pattern(pAd, __func__, length, data, false);
}
