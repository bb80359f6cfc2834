// Requests for the thread that programs the chip. Firmware commands sleep, and many callers must not sleep. Such a
// caller queues a request, and the thread runs the requests one after the other.
//
// A request has a record, which the sender fills, and a row in a table, which names its handler:
//
//     struct RTS_THLD_REQ { WDEV *pWdev; u32 PktThld, LenThld; };
//     Status HW_SET_RTS_THLD(...)
//     {
//         return queue_hw_ctrl_request(pAd, HWCMD_TYPE_RTS, HWCMD_ID_SET_RTS_THLD, RTS_THLD_REQ{...});
//     }
//
//     Status set_rts_thld(VSMP_ADAPTER *pAd, const RTS_THLD_REQ &req) { return AsicUpdateRtsThld(pAd, ...); }
//     HWCTRL_TABLE_ROW rts_requests[] = {{HWCMD_ID_SET_RTS_THLD, on_record<set_rts_thld>}, {HWCMD_ID_END}};
#pragma once

#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/hw_ctrl.h"
#include "ql_wifi/records/netdev.h"

#include <type_traits>

Status HwCtrlInit(VSMP_ADAPTER *); // fails if the thread does not start or there is no memory
void HwCtrlExit(VSMP_ADAPTER *);

// Queues a request with a copy of its data. With NeedWait, also waits until the request's handler has run: only threads
// may do this, except for the thread that runs the requests. If the data points to allocated memory, the handler frees
// this memory. If the handler never runs, the queue frees it. Returns:
// - HWCTRL_STATUS_OK: the request is queued. With NeedWait: the handler has run, with or without success.
// - HWCTRL_STATUS_FAIL: the card is gone, the queue refused the request, its handler was never called, or the wait
//   timed out. After a timeout the handler may still run.
// - HWCTRL_STATUS_NO_RESOURCE: there was no memory.
Status HwCtrlEnqueueCmd(VSMP_ADAPTER *, HWCTRL_REQ_DESC);
// Both functions queue a request, and don't wait for its handler. They log a failure.
Status HW_CTRL_BASIC_ENQ(VSMP_ADAPTER *, u32 type, u32 id, u32 data_len, const void *data);
template <class Record>
Status queue_hw_ctrl_request(VSMP_ADAPTER *pAd, u32 type, u32 id, const Record &record)
{
    return HW_CTRL_BASIC_ENQ(pAd, type, id, sizeof record, &record);
}
// Calls queue_hw_ctrl_request() for a request whose failure needs nothing but the line in the log.
template <class Record>
void post_hw_ctrl_request(VSMP_ADAPTER *pAd, u32 type, u32 id, const Record &record)
{
    ignore_failure(queue_hw_ctrl_request(pAd, type, id, record));
}

// Queues a request whose handler returns a status, and waits up to 2 s for this handler. Returns the handler's
// status, or the failure of HwCtrlEnqueueCmd().
template <class Record>
Status send_request_and_wait(VSMP_ADAPTER *pAd, u32 type, u32 id, const Record &record)
{
    Status answer = STATUS_FAIL;
    const Status status = HwCtrlEnqueueCmd(pAd, {.CmdType = type,
                                                 .CmdId = id,
                                                 .NeedWait = TRUE,
                                                 .WaitTimeMs = 2000,
                                                 .pData = &record,
                                                 .DataLen = sizeof record,
                                                 .pRspBuf = &answer,
                                                 .RspBufLen = sizeof answer});
    return status == STATUS_OK ? answer : status;
}

// Sets flags, for each of which the thread then calls a handler. Doesn't wait for the handlers. If a flag is set twice
// before the thread runs, its handler is called once.
void HwCtrlSetFlag(VSMP_ADAPTER *, u32 flags); // HWCTRL_FLAG_*
// Requests an update of the protection on all bands, and doesn't wait for it. Does nothing in test mode.
void AsicUpdateProtect(VSMP_ADAPTER *);

// --- functions for handlers --------------------------------------------------------------------------------------
// Copies the handler's result into the sender's buffer. Does nothing if the sender doesn't wait or has stopped waiting,
// because the buffer may then be gone.
void HwCtrlRespond(VSMP_ADAPTER *, const HWCTRL_REQ *, const void *rsp, u32 len);

void log_short_request(const HWCTRL_REQ *, u32 expected);

// Calls a request's handler with the record that the sender filled. If the handler returns a status, a waiting sender
// gets this status.
template <class Record, auto Handler>
void call_handler_with_record(VSMP_ADAPTER *pAd, HWCTRL_REQ *req)
{
    if (req->DataLen < sizeof(Record))
        return log_short_request(req, sizeof(Record));
    const Record &record = *static_cast<const Record *>(req->pData);
    if constexpr (std::is_void_v<decltype(Handler(pAd, record))>) {
        Handler(pAd, record);
    } else {
        const Status status = Handler(pAd, record);
        HwCtrlRespond(pAd, req, &status, sizeof status);
    }
}
template <class Answer, class Record>
constexpr Record record_type_of(Answer (*)(VSMP_ADAPTER *, const Record &));
template <auto Handler>
inline constexpr auto on_record = call_handler_with_record<decltype(record_type_of(Handler)), Handler>;

// Tables of all requests and their handlers. Each table ends with a row of HWCMD_ID_END.
extern HWCTRL_TABLE_ROW asic_requests[], key_requests[], led_requests[], wtbl_requests[], raw_counter_requests[],
    wifi_sys_requests[], tx_statistic_requests[], pbc_requests[], rts_requests[];
extern HWCTRL_FLAG_ROW hw_ctrl_flags[]; // ends with a row of HWCTRL_FLAG_END

bool Show_HwCtrlStatistic_Proc(VSMP_ADAPTER *, char *value);
