// The chip's interrupts. For most sources, the hard interrupt handler masks the source and schedules its bottom half, a
// tasklet. The bottom half does the work and then unmasks the source.
#pragma once

#include "ql_wifi/records/task.h"

enum : u32 { // interrupt sources: bits of REG_INT_SOURCE and REG_INT_MASK
    INT_RX_0 = 0x1,
    INT_RX_1 = 0x2, // RX ring 1: firmware events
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
    INT_MAC_3 = 0x8000000, // pre-TBTT interrupt
    INT_MAC_4 = 0x10000000,
    INT_MCU = 0x40000000,
    INT_DRV_OWN = 0x80000000,
};

int vs5460_interrupt(int line, void *net_dev); // handler of the card's interrupt line. net_dev: the card's main device
void VSMPHandleInterrupt(VSMP_ADAPTER *);
void VSMPHandleInterruptSerDump(VSMP_ADAPTER *);

Status VsmpNetTaskInit(VSMP_ADAPTER *);
void VsmpNetTaskExit(VSMP_ADAPTER *); // stops all tasklets, and waits for one that is running

struct BOTTOM_HALF_REFUSAL {
    u32 flags;     // adapter flags: the bottom half does no work while any of them is set
    bool recovery; // true: the bottom half does no work while the chip recovers from an error
};

struct LOG_TARGET {
    u32 category, level;
};

// A tasklet. Most tasklets handle an interrupt source, which stays masked until the work is done.
struct BOTTOM_HALF {
    const char *name;
    Tasklet TASKLET_SET::*tasklet;
    u32 source; // INT_*. 0: the driver schedules the tasklet without an interrupt.
    enum : u8 { UNMASKS, LEAVES_MASK } end;
    BOTTOM_HALF_REFUSAL refusal;
    bool (*work)(VSMP_ADAPTER *); // returns true if work is left, so that the tasklet runs again
    // Runs before `refusal` is checked. True: the tasklet has nothing else to do.
    bool (*first)(VSMP_ADAPTER *, const BOTTOM_HALF &);
    LOG_TARGET again; // category and level for logging that the tasklet has to run again. Category 0: no log line
};
void run_bottom_half(VSMP_ADAPTER *, const BOTTOM_HALF &);
