// The chip comes up with the first network device that opens and goes down with the last one that closes.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

struct VSMP_ADAPTER;

int ql_wifi_open(NetDevice *main_dev); // 0 or -1
int ql_wifi_close(NetDevice *main_dev);
int ql_wifi_init(VSMP_ADAPTER *); // TRUE, or FALSE with nothing left behind
int vsmp_cfg_init(VSMP_ADAPTER *);
void VSMPDrvOpen(VSMP_ADAPTER *);
void VSMPDrvClose(VSMP_ADAPTER *);
void VSMPInfClose(VSMP_ADAPTER *); // the main BSS alone

void VSMPEnableRxTx(VSMP_ADAPTER *);
int start_beamforming(VSMP_ADAPTER *); // as it is configured
void VSMP_11N_D3_TimerInit(VSMP_ADAPTER *);
void VSMP_11N_D3_TimerRelease(VSMP_ADAPTER *);

// --- how it is done --------------------------------------------------------------------------------------------
// An open runs its steps in order and marks each in OpenStepsDone as it starts, so that one that fails half-way is
// undone like a whole one. A close and a failed open then run the same list, in an order of its own: what is
// marked is undone, and what has no mark runs always.
enum : u32 {
    OPEN_IRQ_LINE = 1 << 0,
    OPEN_OWNERSHIP = 1 << 1,
    OPEN_CMD_THREAD = 1 << 2,
    OPEN_HW_CTRL = 1 << 3,
    OPEN_CONFIG = 1 << 4,
    OPEN_BA_POOL = 1 << 5,
    OPEN_MEASURE_REQ = 1 << 6,
    OPEN_TPC_REQ = 1 << 7,
    OPEN_TX_STATUS = 1 << 8,
    OPEN_RINGS = 1 << 9,
    OPEN_FW_CHANNEL = 1 << 10,
    OPEN_FIRMWARE = 1 << 11,
    OPEN_EEPROM = 1 << 12,
    OPEN_POWER_LIMITS = 1 << 13,
    OPEN_MLME = 1 << 14,
    OPEN_LEDS = 1 << 15,
    OPEN_TEST_MODE = 1 << 16,
    OPEN_ACCESS_POINT = 1 << 17,
    OPEN_AUTO_CHANNEL = 1 << 18,
    OPEN_BACKGROUND_SCAN = 1 << 19,
    OPEN_ALL = (1 << 20) - 1,
};

struct OPEN_STEP {
    u32 mark; // 0: it leaves nothing to undo
    int (*run)(VSMP_ADAPTER *);
    const char *failed; // log line, with the status
    const char *done;   // log line
};
struct CLOSE_STEP {
    u32 mark; // 0: always
    void (*undo)(VSMP_ADAPTER *);
};
int run_open_steps(VSMP_ADAPTER *, std::span<const OPEN_STEP>); // 0, or the status of the step that failed
void run_close_steps(VSMP_ADAPTER *, std::span<const CLOSE_STEP>);

// Functions that can't fail, or whose answer counts for nothing, as steps.
template <auto Function>
int run_open_step_ignoring_result(VSMP_ADAPTER *pAd)
{
    Function(pAd);
    return STATUS_OK;
}
template <auto Function>
void run_close_step_ignoring_result(VSMP_ADAPTER *pAd)
{
    Function(pAd);
}
