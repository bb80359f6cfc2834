// The chip's interrupt path. The hard handler only masks what fired and schedules its bottom half; that does the
// work and lets the source in again.
#pragma once

#include "ql_wifi/records/task.h"

enum : u32 { // sources: bits of INT_SOURCE and INT_MASK
    INT_RX_0 = 0x1,
    INT_RX_1 = 0x2, // firmware events
    INT_TX_0 = 0x10,
    INT_TX_1 = 0x20,
    INT_CTRL = 0x40,
    INT_FWDL = 0x80,
    INT_MGMT = 0x100,
    INT_CTRL_2 = 0x200,
    INT_BCN = 0x800,
    INT_BMC = 0x1000,
    INT_RX_COHERENT = 0x100000,
    INT_TX_COHERENT = 0x200000,
    INT_MAC_0 = 0x1000000,
    INT_MAC_1 = 0x2000000,
    INT_MAC_2 = 0x4000000,
    INT_MAC_3 = 0x8000000, // pre-TBTT
    INT_MAC_4 = 0x10000000,
    INT_MCU = 0x40000000,
    INT_DRV_OWN = 0x80000000,
};

int vs5460_interrupt(int line, void *net_dev); // the line's handler: the main device is its cookie
void VSMPHandleInterrupt(VSMP_ADAPTER *);
void VSMPHandleInterruptSerDump(VSMP_ADAPTER *);

int VsmpNetTaskInit(VSMP_ADAPTER *);
void VsmpNetTaskExit(VSMP_ADAPTER *); // waits for a running one

struct BOTTOM_HALF_REFUSAL {
    u32 flags;     // any of the adapter's
    bool recovery; // while the chip recovers from an error
};

struct LOG_TARGET {
    u32 category, level;
};

// A tasklet and what it does for its source, which stays masked until the work is done.
struct BOTTOM_HALF {
    const char *name;
    Tasklet TASKLET_SET::*tasklet;
    u32 source; // 0: none of its own
    enum : u8 { UNMASKS, LEAVES_MASK } end;
    BOTTOM_HALF_REFUSAL refusal;
    int (*work)(VSMP_ADAPTER *);                        // TRUE: it has done its share of one run, and there is more
    bool (*first)(VSMP_ADAPTER *, const BOTTOM_HALF &); // runs before all else. TRUE: there is nothing left to do
    LOG_TARGET again;                                   // the log line for another run; category 0: none
};
void run_bottom_half(VSMP_ADAPTER *, const BOTTOM_HALF &);
