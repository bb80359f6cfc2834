// The thread that programs the chip: its requests and tables, and the error recovery beside it.
#pragma once

#include "ql_wifi/records/task.h"

struct HWCTRL_REQ;

enum : u32 {
    HWCMD_TYPE_ASIC = 0,
    HWCMD_TYPE_END = 8,
    HWCMD_ID_END = 55,
};
enum : int { HWCTRL_STATUS_OK = 0, HWCTRL_STATUS_FAIL = 1, HWCTRL_STATUS_NO_RESOURCE = 3 };
enum : u32 { HWCTRL_QUEUE_INIT = 1, HWCTRL_QUEUE_RUNNING = 2, HWCTRL_QUEUE_EXIT = 4 };
enum : u32 { HWCTRL_FLAG_UPDATE_PROTECT = 1, HWCTRL_FLAG_END = 2 };

struct HWCTRL_REQ_DESC { // what a sender fills
    u32 CmdType, CmdId;
    u8 NeedWait;
    u32 WaitTimeMs;    // 0: 100
    const void *pData; // copied, never kept
    u32 DataLen;
    void *pRspBuf;
    u32 RspBufLen;
    void (*CallbackFun)(VSMP_ADAPTER *, uptr);
    uptr CallbackArg;
};

struct HWCTRL_REQ {
    u32 CmdType, CmdId;
    void *pData; // the request's own copy, or null
    u32 DataLen;
    u8 NeedWait;
    Completion CmdDone;
    void *pRspBuf;
    u32 RspBufLen;
    void (*CallbackFun)(VSMP_ADAPTER *, uptr);
    uptr CallbackArg;
    u32 Abandoned; // its waiter gave up: the thread frees it
    u8 Ran;        // its handler was entered
    u8 Reserve;    // from the requests set aside for a shortage of memory
    HWCTRL_REQ *pNext;
};

struct HWCTRL_TABLE_ROW {
    u32 CmdId;
    int (*CmdHdlr)(VSMP_ADAPTER *, HWCTRL_REQ *);
    u32 RfCnt;
    // Gives back what the request's data owns when its handler never runs; null where it owns nothing.
    void (*Release)(VSMP_ADAPTER *, HWCTRL_REQ *);
};

struct HWCTRL_FLAG_ROW {
    u32 FlagId;
    void (*FlagHdlr)(VSMP_ADAPTER *);
    u32 RfCnt;
};

enum : u32 {
    SER_STAT_IDLE = 0,
    SER_STAT_STOP_PDMA_DONE = 1,
    SER_STAT_REINIT_PDMA_DONE = 2,
    SER_STAT_WAIT_RECOVER_DONE = 3,
    SER_STAT_REENTRY = 4,
};
enum : u32 { SER_TASK_INIT = 1, SER_TASK_RUNNING = 2 };
enum : u32 {
    SER_EVENT_STOP_PDMA = 0x04,
    SER_EVENT_REINIT_PDMA = 0x08,
    SER_EVENT_RECOVER_DONE = 0x10,
    SER_EVENT_RESUME = 0x20,
};
constexpr u32 SER_EVENT_MASK = 0x1F00003E;

struct HWCTRL_BLOCK {
    u32 QueueCount, QueueMaxCount;
    HWCTRL_REQ *Head, *Tail;
    HWCTRL_REQ *ReserveHead; // set aside at start
    u32 QueueState;          // HWCTRL_QUEUE_*
    SpinLock QueueLock;      // interrupts
    u8 FlagPending;
    u32 FlagBits;
    VSMP_OS_TASK HwCtrlTask;
    u32 TotalCnt;
    VSMP_OS_TASK SerTask;
    u32 SerTaskState;
    u32 SerEvent;
    u32 SerTime[8];
};

struct HardwareControl {
    HWCTRL_BLOCK HwCtrl;
    u32 SerCurStat; // SER_STAT_*
};

// A recovery is in progress: everybody keeps away from the rings.
inline bool IsStopingPdma(const u32 *SerCurStat) { return *SerCurStat != SER_STAT_IDLE; }
