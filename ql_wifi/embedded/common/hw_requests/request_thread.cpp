#include "ql_wifi/embedded/common/hw_requests/request_thread.h"

#include "ql_wifi/embedded/common/start_stop/ser.h"
#include "ql_wifi/embedded/common/tasks/task_queue.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/task.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/ate.h"
#include "ql_wifi/records/private_commands.h"

#include <algorithm>

static constexpr u32 DEFAULT_WAIT_MS = 100;

// The tables of requests for each HWCMD_TYPE_*. The show command "hwctrl" prints the requests in this order.
static HWCTRL_TABLE_ROW *const HwCmdTable[HWCMD_TYPE_END][2] = {
    {asic_requests}, {key_requests},         {led_requests},
    {wtbl_requests}, {raw_counter_requests}, {wifi_sys_requests, tx_statistic_requests},
    {pbc_requests},  {rts_requests},
};

static HWCTRL_TABLE_ROW *find_request_row(u32 type, u32 id)
{
    if (type >= HWCMD_TYPE_END || id >= HWCMD_ID_END)
        return nullptr;
    for (HWCTRL_TABLE_ROW *row : HwCmdTable[type])
        for (; row && row->CmdId != HWCMD_ID_END; row++)
            if (row->CmdId == id)
                return row;
    return nullptr;
}

// --- memory for requests -----------------------------------------------------------------------------------------
// If a request about a link, a station or a key got lost, the chip's state would differ from the driver's tables. So
// RESERVE_NUM (128) requests are allocated in advance, for times when memory is short.
static constexpr u32 RESERVE_NUM = 128;
static constexpr u32 RESERVE_ROOM = std::max(sizeof(WIFISYS_REQ), sizeof(SEC_KEY_REQUEST));

static HWCTRL_REQ *pop_request(HWCTRL_REQ **list)
{
    HWCTRL_REQ *req = *list;
    if (req)
        *list = req->next;
    return req;
}

static bool return_request_to_reserve(HWCTRL_BLOCK &ctl, HWCTRL_REQ *req)
{
    IrqLock guard{ctl.Queue.lock};
    if (ctl.Queue.state == CMDQ_EXITING)
        return false;
    req->next = ctl.ReserveHead;
    ctl.ReserveHead = req;
    return true;
}

static HWCTRL_REQ *take_request_from_reserve(HWCTRL_BLOCK &ctl)
{
    IrqLock guard{ctl.Queue.lock};
    return pop_request(&ctl.ReserveHead);
}

static bool alloc_request_reserve(VSMP_ADAPTER *pAd)
{
    for (u32 i = 0; i < RESERVE_NUM; i++) {
        HWCTRL_REQ *req;
        if (os_alloc_mem_suspend(pAd, &req, sizeof *req + RESERVE_ROOM) != STATUS_OK)
            return false;
        return_request_to_reserve(pAd->HwCtrl, req);
    }
    return true;
}

static void free_request_reserve(HWCTRL_BLOCK &ctl)
{
    while (HWCTRL_REQ *req = take_request_from_reserve(ctl))
        os_free_mem(req);
}

static HWCTRL_REQ *alloc_request(VSMP_ADAPTER *pAd, u32 data_len)
{
    HWCTRL_REQ *req;
    const bool short_of_memory = os_alloc_mem(pAd, &req, sizeof *req + data_len) != STATUS_OK;
    if (short_of_memory)
        req = data_len <= RESERVE_ROOM ? take_request_from_reserve(pAd->HwCtrl) : nullptr;
    if (!req)
        return nullptr;
    os_zero_mem(req, sizeof *req);
    req->Reserve = short_of_memory;
    return req;
}

static void free_request(HWCTRL_BLOCK &ctl, HWCTRL_REQ *req)
{
    if (!req->Reserve || !return_request_to_reserve(ctl, req))
        os_free_mem(req);
}

static void release_request_data(VSMP_ADAPTER *pAd, u32 type, u32 id, const void *data)
{
    const HWCTRL_TABLE_ROW *row = find_request_row(type, id);
    if (data && row && row->Release)
        row->Release(pAd, data);
}

// --- the end of a request ----------------------------------------------------------------------------------------
static bool wake_request_sender(HWCTRL_BLOCK &ctl, HWCTRL_REQ *req)
{
    IrqLock guard{ctl.Queue.lock};
    if (!req->NeedWait || req->Abandoned)
        return false;
    req->Ended = 1;
    // signalled under the lock, because a sender whose wait has timed out frees the request as soon as Ended is 1
    complete(req->CmdDone);
    return true;
}

static void end_request(VSMP_ADAPTER *pAd, HWCTRL_REQ *req)
{
    if (!req->Ran)
        release_request_data(pAd, req->CmdType, req->CmdId, req->pData);
    if (!wake_request_sender(pAd->HwCtrl, req))
        free_request(pAd->HwCtrl, req);
}

// Marks a request as abandoned by its sender. False: the request ended after the sender's timeout, but before this
// call.
static bool abandon_request(HWCTRL_BLOCK &ctl, HWCTRL_REQ *req)
{
    IrqLock guard{ctl.Queue.lock};
    if (req->Ended)
        return false;
    req->Abandoned = 1;
    return true;
}

static Status wait_and_free_request(VSMP_ADAPTER *pAd, HWCTRL_REQ *req, const HWCTRL_REQ_DESC &desc)
{
    const u32 ticks = VSMPMsecsToJiffies(desc.WaitTimeMs ? desc.WaitTimeMs : DEFAULT_WAIT_MS);
    if (!wait_for_completion_timeout(req->CmdDone, ticks) && abandon_request(pAd->HwCtrl, req)) {
        LOG(LOG_HW, LOG_ERROR, "%s(): HwCtrl CmdTimeout, TYPE:%d,ID:%d!!", "HwCtrlEnqueueCmd", desc.CmdType,
            desc.CmdId);
        return HWCTRL_STATUS_FAIL;
    }
    const Status status = req->Ran ? HWCTRL_STATUS_OK : HWCTRL_STATUS_FAIL;
    free_request(pAd->HwCtrl, req);
    return status;
}

// --- the queue ---------------------------------------------------------------------------------------------------
static HWCTRL_REQ *make_request(VSMP_ADAPTER *pAd, const HWCTRL_REQ_DESC &desc)
{
    HWCTRL_REQ *req = alloc_request(pAd, desc.DataLen);
    if (!req)
        return nullptr;
    req->CmdType = desc.CmdType;
    req->CmdId = desc.CmdId;
    if (desc.DataLen) {
        req->pData = req + 1;
        req->DataLen = desc.DataLen;
        os_move_mem(req->pData, desc.pData, desc.DataLen);
    }
    req->NeedWait = desc.NeedWait;
    if (req->NeedWait)
        completion_init(req->CmdDone);
    req->pRspBuf = desc.pRspBuf;
    req->RspBufLen = desc.RspBufLen;
    req->CallbackFun = desc.CallbackFun;
    req->CallbackArg = desc.CallbackArg;
    return req;
}

static bool is_card_gone(VSMP_ADAPTER *pAd, const char *caller)
{
    if (!flags_any(&pAd->Flags, fVSMP_ADAPTER_NIC_NOT_EXIST))
        return false;
    LOG(LOG_HW, LOG_TRACE, "--->%s - NIC is not exist!!", caller);
    return true;
}

Status HwCtrlEnqueueCmd(VSMP_ADAPTER *pAd, HWCTRL_REQ_DESC desc)
{
    const void *data = desc.DataLen ? desc.pData : nullptr;
    if (is_card_gone(pAd, __func__)) {
        release_request_data(pAd, desc.CmdType, desc.CmdId, data);
        return HWCTRL_STATUS_FAIL;
    }
    HWCTRL_REQ *req = make_request(pAd, desc);
    if (!req) {
        release_request_data(pAd, desc.CmdType, desc.CmdId, data);
        return HWCTRL_STATUS_NO_RESOURCE;
    }
    if (!enqueue_element(pAd->HwCtrl.Queue, req)) {
        release_request_data(pAd, desc.CmdType, desc.CmdId, data);
        free_request(pAd->HwCtrl, req);
        return HWCTRL_STATUS_FAIL;
    }
    VsmpOsCmdUp(&pAd->HwCtrl.Queue.task);
    return desc.NeedWait ? wait_and_free_request(pAd, req, desc) : HWCTRL_STATUS_OK;
}

Status HW_CTRL_BASIC_ENQ(VSMP_ADAPTER *pAd, u32 type, u32 id, u32 data_len, const void *data)
{
    const Status status = HwCtrlEnqueueCmd(pAd, {.CmdType = type, .CmdId = id, .pData = data, .DataLen = data_len});
    if (status != STATUS_OK)
        LOG(LOG_PROTO, LOG_ERROR, "%s::Failed Ret(%d) CmdId(%d)", __func__, status, id);
    return status;
}

void HwCtrlSetFlag(VSMP_ADAPTER *pAd, u32 flags)
{
    if (is_card_gone(pAd, __func__))
        return;
    HWCTRL_BLOCK &ctl = pAd->HwCtrl;
    {
        IrqLock guard{ctl.Queue.lock};
        ctl.FlagPending = 1;
        ctl.FlagBits |= flags;
    }
    VsmpOsCmdUp(&ctl.Queue.task);
}

void AsicUpdateProtect(VSMP_ADAPTER *pAd)
{
    if (!ate_running(pAd))
        HwCtrlSetFlag(pAd, HWCTRL_FLAG_UPDATE_PROTECT);
}

void HwCtrlRespond(VSMP_ADAPTER *pAd, const HWCTRL_REQ *req, const void *rsp, u32 len)
{
    IrqLock guard{pAd->HwCtrl.Queue.lock};
    if (req->NeedWait && !req->Abandoned && req->pRspBuf)
        os_move_mem(req->pRspBuf, rsp, std::min(len, req->RspBufLen));
}

void log_short_request(const HWCTRL_REQ *req, u32 expected)
{
    LOG(LOG_HW, LOG_ERROR, "CMD %u Type %u has %u bytes of data, not %u", req->CmdId, req->CmdType, req->DataLen,
        expected);
}

// --- the thread --------------------------------------------------------------------------------------------------
static void handle_request_flags(VSMP_ADAPTER *pAd)
{
    HWCTRL_BLOCK &ctl = pAd->HwCtrl;
    u32 bits;
    {
        IrqLock guard{ctl.Queue.lock};
        bits = ctl.FlagPending ? ctl.FlagBits : 0;
        ctl.FlagPending = 0;
        ctl.FlagBits = 0;
    }
    if (flags_any(&pAd->Flags, fVSMP_ADAPTER_NIC_NOT_EXIST))
        return;
    if (bits > 2 * HWCTRL_FLAG_END) {
        LOG(LOG_HW, LOG_ERROR, "FLAG ID(%x) is out of boundary", bits);
        return;
    }

    for (HWCTRL_FLAG_ROW *row = hw_ctrl_flags; row->FlagId != HWCTRL_FLAG_END; row++)
        if (bits & row->FlagId) {
            row->RfCnt++;
            bits &= ~row->FlagId;
            row->FlagHdlr(pAd);
        }
    if (bits)
        LOG(LOG_HW, LOG_ERROR, "No corresponding FlagHdlr for this FlagID(%x)", bits);
}

static void run_request(VSMP_ADAPTER *pAd, HWCTRL_REQ *req)
{
    if (req->CmdType >= HWCMD_TYPE_END) {
        LOG(LOG_HW, LOG_ERROR, "CMD TPYE(%u) OOB error! HWCMD_TYPE_END %u", req->CmdType, HWCMD_TYPE_END);
        return;
    }
    if (req->CmdId >= HWCMD_ID_END) {
        LOG(LOG_HW, LOG_ERROR, "CMD ID(%u) OOB error! HWCMD_ID_END %u", req->CmdId, HWCMD_ID_END);
        return;
    }
    if (!HwCmdTable[req->CmdType][0]) {
        LOG(LOG_HW, LOG_ERROR, "No HwCmdTable entry for this CMD %u Type %u", req->CmdId, req->CmdType);
        return;
    }
    HWCTRL_TABLE_ROW *row = find_request_row(req->CmdType, req->CmdId);
    if (row)
        row->RfCnt++;
    if (!row || !row->CmdHdlr) {
        LOG(LOG_HW, LOG_ERROR, "No corresponding CMDHdlr for this CMD %u Type %u", req->CmdId, req->CmdType);
        return;
    }

    req->Ran = 1;
    row->CmdHdlr(pAd, req);
    if (req->CallbackFun)
        req->CallbackFun(pAd, req->CallbackArg);
}

static bool is_chip_up(const VSMP_ADAPTER *pAd)
{
    return flags_any(&pAd->Flags, fVSMP_ADAPTER_START_UP) && !flags_any(&pAd->Flags, fVSMP_ADAPTER_NIC_NOT_EXIST);
}

static void run_queued_requests(VSMP_ADAPTER *pAd)
{
    HWCTRL_BLOCK &ctl = pAd->HwCtrl;
    while (ctl.Queue.head) {
        wait_for_recovery_end(pAd);
        if (!is_task_queue_open(ctl.Queue))
            return;
        HWCTRL_REQ *req = dequeue_element(ctl.Queue);
        if (is_chip_up(pAd))
            run_request(pAd, req);
        end_request(pAd, req);
    }
}

static void handle_flags_and_requests(VSMP_ADAPTER *pAd)
{
    wait_for_recovery_end(pAd);
    handle_request_flags(pAd);
    run_queued_requests(pAd);
    pAd->HwCtrl.TotalCnt++;
}

static int HwCtrlThread(void *task)
{
    mark_queue_running_if_open(static_cast<VSMP_OS_TASK *>(task)->owner->HwCtrl.Queue);
    run_task_then_set_halt_flag(task, handle_flags_and_requests);
    LOG(LOG_HW, LOG_ERROR, "<---%s", __func__);
    return 0;
}

// --- start and stop ----------------------------------------------------------------------------------------------
static void open_request_queue(HWCTRL_BLOCK &ctl)
{
    open_task_queue(ctl.Queue);
    ctl.FlagPending = 0;
    ctl.FlagBits = 0;
    ctl.TotalCnt = 0;
    completion_init(ctl.SerDone);
}

static Status start_request_thread(VSMP_ADAPTER *pAd)
{
    if (!alloc_request_reserve(pAd)) {
        LOG(LOG_HW, LOG_ERROR, "%s: no memory to set aside for requests", "HwCtrlInit");
        return STATUS_FAIL;
    }
    if (start_task(pAd, &pAd->HwCtrl.Queue.task, "HwCtrlTask", HwCtrlThread) != STATUS_OK) {
        LOG(LOG_HW, LOG_ERROR, "%s: unable to start %s", VsmpOsGetNetDevName(pAd->net_dev), "HwCtrlInit");
        return STATUS_FAIL;
    }
    return STATUS_OK;
}

Status HwCtrlInit(VSMP_ADAPTER *pAd)
{
    open_request_queue(pAd->HwCtrl);
    const Status status = start_request_thread(pAd);
    if (status == STATUS_OK)
        ser_init(pAd); // if the recovery thread doesn't start, the chip can't recover from errors, but all else works
    else
        HwCtrlExit(pAd);
    return status;
}

void HwCtrlExit(VSMP_ADAPTER *pAd)
{
    HWCTRL_BLOCK &ctl = pAd->HwCtrl;
    close_task_queue(ctl.Queue, CMDQ_EXITING);
    ser_exit(pAd);
    complete(ctl.SerDone); // wakes threads that wait for the end of an error recovery
    stop_task(&ctl.Queue.task);

    while (HWCTRL_REQ *req = dequeue_element(ctl.Queue))
        end_request(pAd, req);
    free_request_reserve(ctl);
}

// --- statistics --------------------------------------------------------------------------------------------------
bool Show_HwCtrlStatistic_Proc(VSMP_ADAPTER *pAd, char *)
{
    LOG(LOG_ANY, LOG_OFF, "\tHwCtrlTask Totaol Ref. Cnt: %d", pAd->HwCtrl.TotalCnt);
    LOG(LOG_ANY, LOG_OFF, "\tHwCtrlTask CMD Statistic:");
    for (const auto &tables : HwCmdTable)
        for (const HWCTRL_TABLE_ROW *row : tables)
            for (; row && row->CmdId != HWCMD_ID_END; row++)
                LOG(LOG_ANY, LOG_OFF, "\tCMDID: %d, Handler: %p, RfCnt: %d", row->CmdId, row->CmdHdlr, row->RfCnt);
    LOG(LOG_ANY, LOG_OFF, "\tHwCtrlTask Flag Statistic:");
    for (const HWCTRL_FLAG_ROW *row = hw_ctrl_flags; row->FlagId != HWCTRL_FLAG_END; row++)
        LOG(LOG_ANY, LOG_OFF, "\tFLAGID: %d, Handler: %p, RfCnt: %d", row->FlagId, row->FlagHdlr, row->RfCnt);
    return true;
}

static constexpr PRIV_CMD_ENTRY kShow[] = {{"hwctrl", Show_HwCtrlStatistic_Proc}};
const COMMAND_FILE hw_ctrl_cmds{.show = kShow};
