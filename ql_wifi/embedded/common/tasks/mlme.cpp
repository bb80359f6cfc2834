#include "ql_wifi/embedded/common/tasks/mlme.h"

#include "ql_wifi/embedded/ap/client/ap_apcli_machines.h"
#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/ap/stations/ap_assoc.h"
#include "ql_wifi/embedded/ap/stations/ap_auth.h"
#include "ql_wifi/embedded/ap/stations/ap_sync.h"
#include "ql_wifi/embedded/common/frames/action.h"
#include "ql_wifi/embedded/common/tasks/mlme_periodic.h"
#include "ql_wifi/embedded/common/tasks/state_machine.h"
#include "ql_wifi/embedded/common/tasks/task_queue.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/security/wpa/wpa.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/radio/led.h"
#include "ql_wifi/hw_ctrl/radio/rate_adapt.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/task.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/os/linux/timer.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/ate.h"

// --- finding the state machine of a message ---------------------------------------------------------------------
struct MACHINE_ROW {
    u32 number;
    STATE_MACHINE MLME_STRUCT::*machine;
    // Field with the current state of a client link or repeater client, since each of them has its own state. Null: the
    // machine has a single state, CurrState.
    u32 CLIENT_CONN::*state;
};
static constexpr MACHINE_ROW kMachines[] = {
    {ACTION_STATE_MACHINE, &MLME_STRUCT::ActMachine},
    {AP_ASSOC_STATE_MACHINE, &MLME_STRUCT::ApAssocMachine},
    {AP_AUTH_STATE_MACHINE, &MLME_STRUCT::ApAuthMachine},
    {AP_SYNC_STATE_MACHINE, &MLME_STRUCT::ApSyncMachine},
    {APCLI_AUTH_STATE_MACHINE, &MLME_STRUCT::ApCliAuthMachine, &CLIENT_CONN::AuthState},
    {APCLI_ASSOC_STATE_MACHINE, &MLME_STRUCT::ApCliAssocMachine, &CLIENT_CONN::AssocState},
    {APCLI_SYNC_STATE_MACHINE, &MLME_STRUCT::ApCliSyncMachine, &CLIENT_CONN::SyncState},
    {APCLI_CTRL_STATE_MACHINE, &MLME_STRUCT::ApCliCtrlMachine, &CLIENT_CONN::CtrlState},
    {WPA_STATE_MACHINE, &MLME_STRUCT::WpaMachine},
    {BGND_SCAN_STATE_MACHINE, &MLME_STRUCT::BgndScanMachine},
    {DFS_STATE_MACHINE, &MLME_STRUCT::DfsMachine},
    {AUTO_CH_SEL_STATE_MACHINE, &MLME_STRUCT::AutoChSelMachine},
};

// Returns the current state of the machine that handles the message. Null: `priv` names a client link or repeater
// client that does not exist.
static const u32 *find_machine_state(VSMP_ADAPTER *pAd, const MACHINE_ROW &row, u32 priv)
{
    if (!row.state)
        return &(pAd->Mlme.*row.machine).CurrState;
    if (const CLIENT_CONN *conn = find_connection_by_priv(pAd, priv))
        return &(conn->*row.state);
    if (is_rept_priv(priv) && priv - REPT_PRIV_BASE >= MAX_REPT_CLI_NUM)
        ASSERT_TEXT(FALSE, "CliIdx < GET_MAX_REPEATER_ENTRY_NUM(cap)");
    else if (is_rept_priv(priv))
        LOG(LOG_MGMT, LOG_ERROR, "%s(): mlme sm %ld trying to access a non-inserted reptEntry , please check.\n",
            "MlmeHandler", row.number);
    return nullptr;
}

// Passes the message to the WPS task, because handling it takes long.
static void forward_message_to_wps_task(VSMP_ADAPTER *pAd, const MLME_QUEUE_ELEM *elem)
{
    {
        BhLock guard{pAd->Mlme.Queue.Lock};
        if (!pAd->pWscElem)
            return;
        os_move_mem(pAd->pWscElem, elem, sizeof *elem);
    }
    VsmpOsTaskWakeUp(&pAd->wscTask);
}

static void dispatch_mlme_message(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *elem)
{
    if (elem->Machine == WSC_STATE_MACHINE) {
        forward_message_to_wps_task(pAd, elem);
        return;
    }
    for (const MACHINE_ROW &row : kMachines)
        if (row.number == elem->Machine) {
            if (const u32 *state = find_machine_state(pAd, row, elem->Priv))
                StateMachinePerformAction(pAd, &(pAd->Mlme.*row.machine), elem, *state);
            return;
        }
    LOG(LOG_MGMT, LOG_TRACE, "%s(): Illegal SM %ld\n", "MlmeHandler", elem->Machine);
}

// --- the management task ----------------------------------------------------------------------------------------
static bool try_begin_mlme_handling(MLME_STRUCT &mlme)
{
    BhLock guard{mlme.Queue.Lock};
    if (mlme.bRunning)
        return false;
    mlme.bRunning = TRUE;
    return true;
}

static bool may_handle_mlme_messages(VSMP_ADAPTER *pAd)
{
    constexpr u32 start_up = fVSMP_ADAPTER_START_UP, not_now = fVSMP_ADAPTER_GONE | fVSMP_ADAPTER_SUSPEND;
    if (!flags_any(&pAd->Flags, start_up) || flags_any(&pAd->Flags, not_now)) {
        LOG(LOG_MGMT, LOG_TRACE, "System halted, removed or MlmeRest, exit MlmeTask!(QNum = %ld)\n",
            pAd->Mlme.Queue.Num);
        return false;
    }
    if (ate_running(pAd)) {
        LOG(LOG_MGMT, LOG_TRACE, "%s(): Driver is in ATE mode\n", "MlmeHandler");
        return false;
    }
    return true;
}

void MlmeHandler(VSMP_ADAPTER *pAd)
{
    MLME_STRUCT &mlme = pAd->Mlme;
    if (!try_begin_mlme_handling(mlme))
        return;
    while (!MlmeQueueEmpty(&mlme.Queue) && may_handle_mlme_messages(pAd)) {
        MLME_QUEUE_ELEM *elem;
        MlmeDequeue(&mlme.Queue, &elem);
        {
            const RepeatedLineFilter log_limit{elem->IsReceived == TRUE};
            dispatch_mlme_message(pAd, elem);
        }
        BhLock guard{mlme.Queue.Lock};
        elem->MsgLen = 0;
        elem->Occupied = FALSE;
    }
    BhLock guard{mlme.Queue.Lock};
    mlme.bRunning = FALSE;
}

static int MlmeThread(void *task)
{
    run_task_then_set_halt_flag(task, MlmeHandler);
    LOG(LOG_MGMT, LOG_TRACE, "<---%s\n", __func__);
    return 0;
}

// --- start and stop ---------------------------------------------------------------------------------------------
static void init_mlme_state_machines(VSMP_ADAPTER *pAd)
{
    MLME_STRUCT &mlme = pAd->Mlme;
    APAssocStateMachineInit(pAd, &mlme.ApAssocMachine, mlme.ApAssocFunc);
    APAuthStateMachineInit(pAd, &mlme.ApAuthMachine, mlme.ApAuthFunc);
    APSyncStateMachineInit(pAd, &mlme.ApSyncMachine, mlme.ApSyncFunc);
    ApCliAuthStateMachineInit(pAd, &mlme.ApCliAuthMachine, mlme.ApCliAuthFunc);
    ApCliAssocStateMachineInit(pAd, &mlme.ApCliAssocMachine, mlme.ApCliAssocFunc);
    ApCliSyncStateMachineInit(pAd, &mlme.ApCliSyncMachine, mlme.ApCliSyncFunc);
    ApCliCtrlStateMachineInit(pAd, &mlme.ApCliCtrlMachine, mlme.ApCliCtrlFunc);
    WscStateMachineInit(pAd, &mlme.WscMachine, mlme.WscFunc);
    WpaStateMachineInit(pAd, &mlme.WpaMachine, mlme.WpaFunc);
    ActionStateMachineInit(pAd, &mlme.ActMachine, mlme.ActFunc);
}

static void init_and_start_mlme_timers(VSMP_ADAPTER *pAd)
{
    MLME_STRUCT &mlme = pAd->Mlme;
    VSMPInitTimer(pAd, &mlme.PeriodicTimer, vsmp_timer_callback<MlmePeriodicExecTimer>, pAd, TRUE);
    MlmePeriodicStart(pAd);
    mlme.RxAntPath = pAd->Antenna & 0xF;
    VSMPInitTimer(pAd, &mlme.RxAntEvalTimer, vsmp_timer_callback<AsicRxAntEvalTimeout>, pAd, FALSE);
    VSMPInitTimer(pAd, &mlme.APSDPeriodicTimer, vsmp_timer_callback<APSDPeriodicExec>, pAd, TRUE);
    VSMPSetTimer(&mlme.APSDPeriodicTimer, APSD_PERIOD_MS);
    VSMPInitTimer(pAd, &mlme.QuickResponseTimer, vsmp_timer_callback<APQuickResponeForRateUpExec>, pAd, FALSE);
    pAd->QuickResponseRunning = FALSE;
}

Status MlmeInit(VSMP_ADAPTER *pAd)
{
    LOG(LOG_MGMT, LOG_TRACE, "--> MLME Initialize\n");
    MlmeQueueInit(pAd, &pAd->Mlme.Queue);
    pAd->Mlme.bRunning = FALSE;
    init_mlme_state_machines(pAd);
    init_and_start_mlme_timers(pAd);

    const Status status = start_task(pAd, &pAd->mlmeTask, "VsmpMlmeTask", MlmeThread);
    if (status != STATUS_OK)
        LOG(LOG_MGMT, LOG_ERROR, "%s: unable to start MlmeThread\n", VsmpOsGetNetDevName(pAd->net_dev));

    LOG(LOG_MGMT, LOG_TRACE, "<-- MLME Initialize\n");
    flags_set(&pAd->Flags, fVSMP_ADAPTER_MLME_INITIALIZED);
    return status;
}

static void release_timers_and_end_scan(VSMP_ADAPTER *pAd)
{
    MLME_STRUCT &mlme = pAd->Mlme;
    for (VSMP_TIMER *timer :
         {&mlme.PeriodicTimer, &mlme.RxAntEvalTimer, &mlme.APSDPeriodicTimer, &mlme.QuickResponseTimer})
        VSMPReleaseTimer(timer, nullptr);
    for (APCLI_ENTRY &link : pAd->ApCfg.ApCliTab)
        for (VSMP_TIMER *timer : {&link.ProbeTimer, &link.AssocTimer, &link.AuthTimer})
            VSMPReleaseTimer(timer, nullptr);
    VSMPReleaseTimer(&pAd->ScanCtrl.ScanTimer, nullptr);
    pAd->ApScanRunning = FALSE; // the timer that would end the scan is released
}

void MlmeHalt(VSMP_ADAPTER *pAd)
{
    constexpr s32 no_signal = -100;
    constexpr u32 last_users_us = 5000;
    LOG(LOG_MGMT, LOG_TRACE, "==> MlmeHalt\n");
    flags_clear(&pAd->Flags, fVSMP_ADAPTER_MLME_INITIALIZED);
    if (!VsmpOSTaskKill(&pAd->mlmeTask))
        LOG(LOG_MGMT, LOG_ERROR, "kill mlme task failed!\n");

    const bool there = !flags_any(&pAd->Flags, fVSMP_ADAPTER_NIC_NOT_EXIST);
    if (there)
        AsicDisableSync(pAd, 0);
    release_timers_and_end_scan(pAd);
    if (there) {
        VSMPSetLED(pAd, LED_STATUS_HALT);
        VSMPSetSignalLED(pAd, no_signal);
        if (pAd->chipOps.AsicHaltAction)
            pAd->chipOps.AsicHaltAction(pAd);
    }
    VsmpusecDelay(last_users_us);
    MlmeQueueDestroy(&pAd->Mlme.Queue);
    LOG(LOG_MGMT, LOG_TRACE, "<== MlmeHalt\n");
}
