// The thread that programs the chip, one request at a time: firmware commands sleep, and most callers may not.
//
// A request is a row beside its handler (type, id, what it does) and a record that its sender fills:
//
//     struct RTS_THLD_REQ { WDEV *pWdev; u32 PktThld, LenThld; };
//     int HW_SET_RTS_THLD(...) { return queue_request(pAd, HWCMD_TYPE_RTS, HWCMD_ID_SET_RTS_THLD, RTS_THLD_REQ{...}); }
//
//     static void set_rts_thld(VSMP_ADAPTER *pAd, const RTS_THLD_REQ &req) { AsicUpdateRtsThld(pAd, ...); }
//     HWCTRL_TABLE_ROW rts_requests[] = {{HWCMD_ID_SET_RTS_THLD, on_record<set_rts_thld>}, {HWCMD_ID_END}};
#pragma once

#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/hw_ctrl.h"
#include "ql_wifi/records/netdev.h"

#include <type_traits>

int HwCtrlInit(VSMP_ADAPTER *); // 0, or 1 without a thread or the memory set aside for a shortage
void HwCtrlExit(VSMP_ADAPTER *);

// Copies the data and takes over what it owns, also on failure. HWCTRL_STATUS_OK: queued or, if the sender waits, done.
// HWCTRL_STATUS_FAIL: refused, never run, or not done in time: then it may still run. Only threads may wait, and never
// the one that serves the queue.
int HwCtrlEnqueueCmd(VSMP_ADAPTER *, HWCTRL_REQ_DESC);
int HW_CTRL_BASIC_ENQ(VSMP_ADAPTER *, u32 type, u32 id, u32 data_len, const void *data); // logs a refusal
template <class Record>
int queue_request(VSMP_ADAPTER *pAd, u32 type, u32 id, const Record &record)
{
    return HW_CTRL_BASIC_ENQ(pAd, type, id, sizeof record, &record);
}

// Queues a request, waits 2 s at most and returns its handler's answer. 0: the firmware accepted it.
template <class Record>
int send_request_and_wait(VSMP_ADAPTER *pAd, u32 type, u32 id, const Record &record)
{
    int answer = HWCTRL_STATUS_FAIL;
    const int status = HwCtrlEnqueueCmd(pAd, {.CmdType = type,
                                              .CmdId = id,
                                              .NeedWait = TRUE,
                                              .WaitTimeMs = 2000,
                                              .pData = &record,
                                              .DataLen = sizeof record,
                                              .pRspBuf = &answer,
                                              .RspBufLen = sizeof answer});
    return status == HWCTRL_STATUS_OK ? answer : status;
}

// Asks for work without data. A flag that is set twice before the thread sees it is served once.
int HwCtrlSetFlag(VSMP_ADAPTER *, u32 flags); // HWCTRL_FLAG_*

// --- for handlers ------------------------------------------------------------------------------------------------
// Writes the answer into the sender's buffer. Does nothing if the sender has stopped waiting, since its buffer is gone.
void HwCtrlRespond(VSMP_ADAPTER *, const HWCTRL_REQ *, const void *rsp, u32 len);

int log_short_request(const HWCTRL_REQ *, u32 expected);

// Calls the handler with the record that the sender filled. A sender that waits gets the handler's answer.
template <class Record, auto Handler>
int handle_record_request(VSMP_ADAPTER *pAd, HWCTRL_REQ *req)
{
    if (req->DataLen < sizeof(Record))
        return log_short_request(req, sizeof(Record));
    const Record &record = *static_cast<const Record *>(req->pData);
    if constexpr (std::is_void_v<decltype(Handler(pAd, record))>) {
        Handler(pAd, record);
        return HWCTRL_STATUS_OK;
    } else {
        const int status = Handler(pAd, record);
        HwCtrlRespond(pAd, req, &status, sizeof status);
        return status;
    }
}
template <class Answer, class Record>
constexpr Record record_type_of(Answer (*)(VSMP_ADAPTER *, const Record &));
template <auto Handler>
inline constexpr auto on_record = handle_record_request<decltype(record_type_of(Handler)), Handler>;

// The rows of all requests, each array beside its handlers and ended by a row of HWCMD_ID_END.
extern HWCTRL_TABLE_ROW asic_requests[], key_requests[], led_requests[], wtbl_requests[], raw_counter_requests[],
    wifi_sys_requests[], tx_statistic_requests[], pbc_requests[], rts_requests[];
extern HWCTRL_FLAG_ROW hw_ctrl_flags[]; // ended by HWCTRL_FLAG_END

int Show_HwCtrlStatistic_Proc(VSMP_ADAPTER *, char *value);
