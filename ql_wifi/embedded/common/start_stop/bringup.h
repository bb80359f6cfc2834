// Starts the chip when the first network device is opened, and stops the chip when the last one is closed. In
// bringup.cpp, kBringUp lists the open steps, and kShutDown lists the close steps. ql_wifi_open() (entry/netdev.cpp)
// requests the interrupt line before them.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

struct VSMP_ADAPTER;

bool ql_wifi_init(VSMP_ADAPTER *); // returns true, or false after it has undone all steps
Status vsmp_cfg_init(VSMP_ADAPTER *);
void VSMPDrvOpen(VSMP_ADAPTER *);
void VSMPDrvClose(VSMP_ADAPTER *);
void VSMPInfClose(VSMP_ADAPTER *); // takes down only the main BSS

void VSMPEnableRxTx(VSMP_ADAPTER *);
void start_beamforming(VSMP_ADAPTER *); // starts to sound stations, and applies the configured beamforming settings
void VSMP_11N_D3_TimerInit(VSMP_ADAPTER *);
void VSMP_11N_D3_TimerRelease(VSMP_ADAPTER *);

// --- steps of open and close -----------------------------------------------------------------------------------
// The open steps bring the card up. When the card goes down, or after an open step has failed, the close steps run, in
// an order of their own. A close step with a mark runs only if the open step with the same mark has begun, even if that
// step failed half-way. A close step without a mark always runs.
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
    u32 mark; // OPEN_*; 0: no close step depends on this step
    Status (*run)(VSMP_ADAPTER *);
    const char *failed; // log line for a failure, with the status
    const char *done;   // log line for success
};
struct CLOSE_STEP {
    u32 mark; // OPEN_*; 0: the step always runs
    void (*undo)(VSMP_ADAPTER *);
};
Status run_open_steps(VSMP_ADAPTER *, std::span<const OPEN_STEP>); // returns the status of the step that failed
void run_close_steps(VSMP_ADAPTER *, std::span<const CLOSE_STEP>);

// Turns a function that returns nothing into an OPEN_STEP::run that returns STATUS_OK.
template <void (*Function)(VSMP_ADAPTER *)>
Status run_open_step_without_result(VSMP_ADAPTER *pAd)
{
    Function(pAd);
    return STATUS_OK;
}
