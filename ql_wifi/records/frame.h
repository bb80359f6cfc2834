// The core of the adapter: its devices and interfaces, flags, threads and timers.
#pragma once

#include "ql_wifi/records/adapter_flags.h"
#include "ql_wifi/records/hdev.h"
#include "ql_wifi/records/task.h"

struct WDEV;
struct iw_statistics;
struct RLM_CAL_CACHE;

constexpr u32 BSS_INFO_IDX_FIRST_MAP = 32;

struct AdapterFrame {
    OS_HANDLE *OS_Handle;
    NetDevice *net_dev; // the main interface's
    u32 Flags;          // fVSMP_ADAPTER_*: through the atomic functions only
    u32 Flags2;
    u32 OpStatusFlags; // OP_STATUS_*
    u32 infType;       // INF_TYPE_*
    u32 HifType;       // HIF_*
    u8 OpMode;         // OPMODE_*
    u32 dev_idx;       // the card: 0 to 2, 3 when it is not listed

    u32 OpenStepsDone; // OPEN_*: steps of the open that have begun, and that the close undoes

    s32 VirtualIfCnt; // network devices that are open
    SpinLock VirtualIfLock;

    Semaphore AutoRateLock;
    kern::NetStats *stats;
    iw_statistics *iw_stats;
    ListLink IpAssembleHead[WMM_QUE_NUM]; // IP_GATHER_RECORDs: datagrams whose fragments leave together
    u32 IpAssembleNum;                    // records on all lists
    u8 QueueBusy[2];
    RLM_CAL_CACHE *rlmCalCache;

    WDEV *wdev_list[WDEV_NUM_MAX];
    SpinLock WdevListLock; // bottom halves
    u32 BssInfoIdxBitMap[2];
    SpinLock BssInfoIdxBitMapLock; // bottom halves

    CMD_QUEUE CmdQ;
    VSMP_OS_TASK wscTask, mlmeTask;

    TIMER_LIST TimerList;
    SpinLock TimerLock; // bottom halves

    u8 TxAggAdjsut;
    u8 LanNatSpeedUpEn, LanNatSpeedUpNext;
    s32 LanNatWords[2];
    u8 ba_flush_pending;
};

// The interface with this wdev_idx. Null: there is none.
inline WDEV *wdev_at(const AdapterFrame *card, u32 idx) { return idx < WDEV_NUM_MAX ? card->wdev_list[idx] : nullptr; }
