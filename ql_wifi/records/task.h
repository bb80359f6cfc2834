// Kernel threads of the driver, the internal command queue, driver timers, and the kernel objects of a card.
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
    u8 killed;                  // 1: the thread ends at its next VsmpOSTaskWait(). No code sets this field to 1.
    kern::Thread *kthread_task; // null: no thread is running
    WaitQueue kthread_q;
    u8 woken; // set by a wake-up, cleared by VsmpOSTaskWait()
};

enum : u32 { CMDQ_STOPPED = 0, CMDQ_INITIALIZED = 1, CMDQ_RUNNING = 2, CMDQ_EXITING = 4 };

template <class Element>
struct TASK_QUEUE { // elements that wait for a thread, linked by `next`
    u32 size;
    Element *head, *tail;
    u32 state;     // CMDQ_*. The queue accepts elements while it is initialised or running.
    SpinLock lock; // taken with interrupts disabled, since code in any context may add elements
    VSMP_OS_TASK task;
    u32 most; // highest value of `size` so far
};

// --- the internal command queue ------------------------------------------------------------------------
enum : u32 {
    CMDTHREAD_CHAN_RESCAN = 3,
    CMDTHREAD_COUNTER_MEASURE = 4,
    CMDTHREAD_AP_SOFT_RESTART = 5,
    CMDTHREAD_APCLI_PBC_TIMEOUT = 6,
    CMDTHREAD_APCLI_IF_DOWN = 7,
    CMDTHREAD_WSC_APCLI_LINK_DOWN = 8,
    // Switches the radios off when the chip is too hot. The thread of the hardware requests can't do this, because it
    // would wait for itself.
    CMDTHREAD_THERMAL_RADIO_OFF = 9,
    // At least one of the firmware's two processors has stopped. Prints the logs of both processors, then calls
    // ser_sys_reset(), which does nothing.
    CMDTHREAD_HEART_BEAT_LOST = 10,
    CMDTHREAD_DFS_RESTART = 14,   // restarts the 5 GHz band after radar
    CMDTHREAD_BSS_RESTART = 15,   // restarts one BSS; data: index of the BSS
    CMDTHREAD_RESTORE_40MHZ = 16, // restores 40 MHz on the BSSs of the 2.4 GHz band, if this width is allowed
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
    u8 *data; // the element's own copy of the data, or null
    u32 data_len;
    u8 data_owned;
    CMDQ_ELEM *next;
};

using CMD_QUEUE = TASK_QUEUE<CMDQ_ELEM>;

struct CMD_HDLR_ROW {
    u32 command;
    void (*handler)(VSMP_ADAPTER *, CMDQ_ELEM *);
};

// --- driver timers ----------------------------------------------------------------------------------------
struct VSMP_TIMER {
    kern::Timer os_timer;
    u8 Valid;        // 1: initialised, and listed in the adapter's TimerList
    u8 State;        // 1: the timer was cancelled
    u8 PeriodicType; // 1: the timer is periodic. VSMPInitTimer() sets this.
    u8 Repeat;       // 1: the periodic timer is armed again after its handler. Cancelling the timer clears this field.
    // 1: there was no memory for the timer's TIMER_NODE. The next attempt to arm the timer allocates the node again.
    u8 Unlisted;
    u32 TimerValue; // ms: delay or period with which the timer was last armed
    void *cookie;
    VSMP_ADAPTER *pAd;
    SpinLock *timer_lock; // null: the timer was never initialised
    const void *pCaller;  // address of the code that initialised the timer, printed by VSMPShowTimerList()
};

struct TIMER_NODE {
    TIMER_NODE *next;
    VSMP_TIMER *timer;
};

struct TIMER_LIST {
    TIMER_NODE *head, *tail;
    u32 count;
};

// --- the kernel objects of a card ---------------------------------------------------------------------
struct TASKLET_SET { // The card's tasklets. All have high priority, and get the adapter as their argument.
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
    kern::Device *pDev; // used to load firmware images
    VSMP_ADAPTER *pAd;
    TASKLET_SET tasklets;
    u16 ioctl_if_type;      // IOCTL_IF_TYPE_* of the interface that the current request addresses
    u8 ioctl_if;            // index of the interface that the current request addresses
    SEC_CONFIG *pSecConfig; // security settings of the addressed interface, or null
    u32 IappPid, ApdPid;    // process IDs of the IAPP daemon and the authentication daemon, which report them by ioctl
};
