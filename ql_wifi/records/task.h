// Kernel threads, the internal command queue, driver timers and the OS record of a card.
#pragma once

#include "ql_wifi/records/lists.h"

struct VSMP_ADAPTER;
struct SEC_CONFIG;
namespace kern {
struct Device;
struct PciDev;
struct Thread;
} // namespace kern

struct VSMP_OS_TASK {
    char name[16];
    VSMP_ADAPTER *owner;
    u8 killed;                  // 1: the thread has to end, and its next wait says so
    kern::Thread *kthread_task; // null when none runs
    WaitQueue kthread_q;
    u8 woken; // set by a wake-up, cleared when the thread's wait ends
};

enum : u32 { CMDQ_STOPPED = 0, CMDQ_INITIALIZED = 1, CMDQ_RUNNING = 2, CMDQ_EXITING = 4 };

template <class Element>
struct TASK_QUEUE { // what waits for a thread, linked by `next`
    u32 size;
    Element *head, *tail;
    u32 state;     // CMDQ_*; open while initialised or running
    SpinLock lock; // disables interrupts: every context enqueues
    VSMP_OS_TASK task;
    u32 most; // the greatest size so far
};

// --- the internal command queue ------------------------------------------------------------------------
enum : u32 {
    CMDTHREAD_CHAN_RESCAN = 3,
    CMDTHREAD_COUNTER_MEASURE = 4,
    CMDTHREAD_AP_SOFT_RESTART = 5,
    CMDTHREAD_APCLI_PBC_TIMEOUT = 6,
    CMDTHREAD_APCLI_IF_DOWN = 7,
    CMDTHREAD_WSC_APCLI_LINK_DOWN = 8,
    CMDTHREAD_THERMAL_RADIO_OFF = 9, // the radio goes off from here: the hardware thread can't wait for itself
    CMDTHREAD_HEART_BEAT_LOST = 10,  // dumps of both processors, then the reset hook
    CMDTHREAD_DFS_RESTART = 14,      // of the 5 GHz BSSs, after radar
    CMDTHREAD_BSS_RESTART = 15,      // of one BSS, by its index
    CMDTHREAD_RESTORE_40MHZ = 16,    // 2.4 GHz has its 40 MHz back
    CMDTHREAD_WIFI_SPECTRUM_RAW_DATA_DUMP = 20,
    CMDTHREAD_PRECAL_TXLPF = 21,
    CMDTHREAD_PRECAL_TXIQ = 22,
    CMDTHREAD_PRECAL_TXDC = 23,
    CMDTHREAD_PRECAL_RXFI = 24,
    CMDTHREAD_PRECAL_RXFD = 25,
    CMDTHREAD_DOT11H_COUNT_DOWN = 26,
    CMDTHREAD_END = 27,
};

struct CMDQ_ELEM {
    u32 command;
    u8 *data; // the node's own copy, or null
    u32 data_len;
    u8 data_owned;
    CMDQ_ELEM *next;
};

using CMD_QUEUE = TASK_QUEUE<CMDQ_ELEM>;

struct CMD_HDLR_ROW {
    u32 command;
    int (*handler)(VSMP_ADAPTER *, CMDQ_ELEM *);
};

// --- driver timers ----------------------------------------------------------------------------------------
struct VSMP_TIMER {
    kern::Timer os_timer;
    u8 Valid;        // 1 from init to release
    u8 State;        // 1: cancelled
    u8 PeriodicType; // fixed at init
    u8 Repeat;       // re-arm after the handler
    u8 Unlisted;     // 1: there was no memory for its TIMER_NODE. It gets one when it is armed
    u32 TimerValue;  // ms of the last arm
    void *cookie;
    VSMP_ADAPTER *pAd;
    SpinLock *timer_lock; // null: never initialised
    const void *pCaller;  // address of the code that initialised it, for the list of timers
};

struct TIMER_NODE {
    TIMER_NODE *next;
    VSMP_TIMER *timer;
};

struct TIMER_LIST {
    TIMER_NODE *head, *tail;
    u32 count;
};

// --- the card as the OS knows it ----------------------------------------------------------------------
struct TASKLET_SET { // high priority, each with the adapter as its data
    Tasklet rx_done_tasklet;
    Tasklet mgmt_dma_done_tasklet;
    Tasklet ac0_dma_done_tasklet;
    Tasklet null_tasklet;
    Tasklet ac1_dma_done_tasklet;
    Tasklet ctrl_dma_done_tasklet;
    Tasklet fwdl_dma_done_tasklet;
    Tasklet ctrl2_dma_done_tasklet;
    Tasklet tbtt_tasklet;
    Tasklet ql_mac_int_0_tasklet;
    Tasklet ql_mac_int_1_tasklet;
    Tasklet ql_mac_int_2_tasklet;
    Tasklet ql_mac_int_3_tasklet;
    Tasklet ql_mac_int_4_tasklet;
    Tasklet bcn_dma_done_tasklet;
    Tasklet ser_tasklet;
    Tasklet drv_own_tasklet;
    Tasklet fifo_stat_tasklet;
    Tasklet rx1_done_tasklet;
    Tasklet bmc_dma_done_tasklet;
    Tasklet dequeue_tasklet;
};

struct OS_HANDLE {
    kern::PciDev *pci_dev;
    u16 device_id;
    kern::Device *pDev; // for DMA memory and image loading
    VSMP_ADAPTER *pAd;
    TASKLET_SET tasklets;
    u16 ioctl_if_type;      // IOCTL_IF_TYPE_* of the request being served
    u8 ioctl_if;            // index of that interface
    SEC_CONFIG *pSecConfig; // of that interface, or null
    u32 IappPid, ApdPid;    // process ids, as the daemons told them
};
