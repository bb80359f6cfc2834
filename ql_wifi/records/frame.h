// Core fields of the adapter: its network devices and interfaces, flags, threads and timers.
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
    NetDevice *net_dev; // network device of the main interface
    // fVSMP_ADAPTER_*. Code changes these bits only with flags_set() and flags_clear(), because the interrupt handler
    // may change other bits at the same time.
    u32 Flags;
    u32 Flags2;
    u32 OpStatusFlags; // OP_STATUS_*
    u32 infType;       // INF_TYPE_*
    u32 HifType;       // HIF_*
    u8 OpMode;         // OPMODE_*
    u32 dev_idx;       // index of the card, 0 to 2. 3: the card is not in the list of cards

    // OPEN_*: steps that have begun since the card was opened. When the card closes, the driver undoes these steps.
    u32 OpenStepsDone;

    s32 VirtualIfCnt; // number of open network devices
    SpinLock VirtualIfLock;

    Semaphore AutoRateLock;
    kern::NetStats *stats;
    iw_statistics *iw_stats;
    // Lists of IP_GATHER_RECORDs. Each record holds the fragments of one IP datagram, until all of them can be queued
    // together.
    ListLink IpAssembleHead[WMM_QUE_NUM];
    u32 IpAssembleNum; // number of records on all lists of IpAssembleHead
    u8 QueueBusy[2];
    RLM_CAL_CACHE *rlmCalCache;

    WDEV *wdev_list[WDEV_NUM_MAX];
    SpinLock WdevListLock; // taken with bottom halves disabled (BhLock)
    u32 BssInfoIdxBitMap[2];
    SpinLock BssInfoIdxBitMapLock; // taken with bottom halves disabled (BhLock)

    CMD_QUEUE CmdQ;
    VSMP_OS_TASK wscTask, mlmeTask;

    TIMER_LIST TimerList;
    SpinLock TimerLock; // taken with bottom halves disabled (BhLock)

    u8 TxAggAdjsut;
    u8 LanNatSpeedUpEn, LanNatSpeedUpNext;
    s32 LanNatWords[2];
    u8 ba_flush_pending;
};

// Returns the interface with this wdev_idx, or null if there is none.
inline WDEV *wdev_at(const AdapterFrame *card, u32 idx) { return idx < WDEV_NUM_MAX ? card->wdev_list[idx] : nullptr; }
