#include "ql_wifi/embedded/common/tasks/cmd_queue.h"

#include "ql_wifi/chip/ql5290_ops.h"
#include "ql_wifi/embedded/ap/ap.h"
#include "ql_wifi/embedded/ap/ap_restart.h"
#include "ql_wifi/embedded/ap/channel/ap_auto_channel.h"
#include "ql_wifi/embedded/ap/channel/ap_qload.h"
#include "ql_wifi/embedded/ap/channel/ap_zero_wait.h"
#include "ql_wifi/embedded/ap/client/ap_apcli_inf.h"
#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/ap/stations/ap_counter_measure.h"
#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/channels/set_channel.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/tasks/task_queue.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/entry/fw_event_payload.h"
#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/task.h"
#include "ql_wifi/records/adapter.h"

// --- handlers -------------------------------------------------------------------------------------------

// Returns the command's data as a record of type T. If the data is shorter than T, logs an error and returns null.
template <class T>
static T *command_data_as(const CMDQ_ELEM *cmd)
{
    if (cmd->data_len >= sizeof(T))
        return reinterpret_cast<T *>(cmd->data);
    LOG(LOG_CFG, LOG_ERROR, "CMD(%x) has %d bytes of data, not %d\n", cmd->command, cmd->data_len, sizeof(T));
    return nullptr;
}

static APCLI_ENTRY *find_link_of_command(VSMP_ADAPTER *pAd, const CMDQ_ELEM *cmd)
{
    const u8 *idx = command_data_as<u8>(cmd);
    if (!idx)
        return nullptr;
    if (*idx < MAX_APCLI_NUM)
        return &pAd->ApCfg.ApCliTab[*idx];
    LOG(LOG_CFG, LOG_ERROR, "CMD(%x) names AP-client link %d\n", cmd->command, *idx);
    return nullptr;
}

static void reselect_channel_and_restart_ap(VSMP_ADAPTER *pAd, CMDQ_ELEM *)
{
    constexpr u32 algorithm = 1; // CHOOSE_BY_AP_COUNT, even if the profile selects another algorithm (AutoChannelAlg)
    constexpr u8 first_band = 0;
    if (must_keep_link_channel(pAd, first_band)) { // a client link needs its root access point's channel
        QBSS_LoadAlarmResume(pAd);
        return;
    }
    const u8 mode = HcGetRadioPhyMode(pAd);
    const u8 rf = wmode_2_rfic(mode);
    u8 channel = APAutoSelectChannel(pAd, algorithm, rf & RF_CAP_5G ? TRUE : FALSE);
    if (channel == 0) // no channel was selected
        channel = HcGetRadioChannel(pAd);
    LOG(LOG_CFG, LOG_TRACE, "cmd> Re-scan channel! \n");
    if (const WDEV *wdev = first_open_bss(pAd, first_band))
        // Returns to the stations' channel, on which APStopByRf() deauthenticates them.
        end_scan_and_tune_back(pAd, wdev);

    N_ChannelCheck(pAd, mode, channel);
    clear_zero_wait_request(pAd);
    HcUpdateChannel(pAd, channel);
    LOG(LOG_CFG, LOG_TRACE, "cmd> Switch to %d! \n", channel);

    APStopByRf(pAd, rf);
    APStartUpByRf(pAd, rf);
    QBSS_LoadAlarmResume(pAd);
}

static void run_tkip_countermeasures(VSMP_ADAPTER *pAd, CMDQ_ELEM *cmd)
{
    if (auto *entry = command_data_as<MAC_TABLE_ENTRY>(cmd))
        HandleCounterMeasure(pAd, entry);
}

static void restart_band_of_rf(VSMP_ADAPTER *pAd, CMDQ_ELEM *cmd)
{
    const u8 *rf = command_data_as<u8>(cmd);
    if (!rf)
        return;
    LOG(LOG_CFG, LOG_TRACE, "cmd> ApSoftReStart: RfIC = %d\n", *rf);
    for (const WDEV *wdev : pAd->wdev_list) // searches all interfaces: a client link may be the only one on this radio
        if (wdev && wmode_2_rfic(wdev->PhyMode) & *rf && !IsHcRadioCurStatOffByWdev(wdev)) {
            restart_band_of(pAd, wdev);
            return;
        }
}

static void restart_single_bss(VSMP_ADAPTER *pAd, CMDQ_ELEM *cmd)
{
    const u8 *idx = command_data_as<u8>(cmd);
    if (idx && *idx < MAX_MBSSID_NUM)
        restart_bss(pAd, *idx);
}

static void run_queued_channel_switch(VSMP_ADAPTER *pAd, CMDQ_ELEM *cmd)
{
    const auto *move = command_data_as<PBC_TIMEOUT_CMD>(cmd);
    if (!move)
        return;
    WDEV *wdev = wdev_at(pAd, move->wdev_idx);
    if (!wdev) {
        LOG(LOG_CFG, LOG_ERROR, "CMD(%x) names interface %d\n", cmd->command, move->wdev_idx);
        return;
    }
    LOG(LOG_CFG, LOG_TRACE, "cmd> channel=%d CMDTHREAD_APCLI_PBC_TIMEOUT! \n", move->channel);
    if (!HcIsRadioAcq(wdev)) // a closed interface has no radio, so an open BSS switches the band
        wdev = first_open_bss(pAd, HcGetBandByWdev(wdev));
    vsmp_set_channel(pAd, wdev, move->channel || !wdev ? move->channel : wdev->channel);
}

static void reconnect_link_for_wps(VSMP_ADAPTER *pAd, CMDQ_ELEM *cmd)
{
    APCLI_ENTRY *link = find_link_of_command(pAd, cmd);
    if (!link)
        return;
    LOG(LOG_CFG, LOG_TRACE, "cmd>  CMDTHREAD_APCLI_IF_DOWN! apidx=%u, apcliEn=%d\n", *cmd->data, link->Enable);
    if (link->Enable != 1)
        return;
    const ScopedLinkDisconnect link_disconnect(pAd, *link);
    // WPS holds the link back while it scans for an access point with a pushed button. This scan is over now.
    if (link->WscControl.HasLinkHold) {
        link->WscControl.HasLinkHold = FALSE;
        link->Holds--;
    }
}

static void disconnect_link_after_wps(VSMP_ADAPTER *pAd, CMDQ_ELEM *cmd)
{
    if (!find_link_of_command(pAd, cmd))
        return;
    LOG(LOG_CFG, LOG_TRACE, "cmd>  CMDTHREAD_WSC_APCLI_LINK_DOWN! apidx=%u\n", *cmd->data);
    WscApCliLinkDownById(pAd, *cmd->data);
}

static void switch_channel_after_csa(VSMP_ADAPTER *pAd, CMDQ_ELEM *) { Dot11HCntDownTimeoutAction(pAd); }

static void restart_after_radar(VSMP_ADAPTER *pAd, CMDQ_ELEM *) { restart_5g_band_after_radar(pAd); }

static void widen_2g_bandwidth(VSMP_ADAPTER *pAd, CMDQ_ELEM *) { restore_40mhz_on_2g_if_allowed(pAd); }

// Runs the handler unless the driver is stopping. APStop() runs all queued commands, but their handlers must not
// restart what it has just stopped.
template <void (*Handler)(VSMP_ADAPTER *, CMDQ_ELEM *)>
static void run_command_if_driver_is_up(VSMP_ADAPTER *pAd, CMDQ_ELEM *cmd)
{
    const auto is_up = [pAd] { return flags_any(&pAd->Flags, fVSMP_ADAPTER_MLME_INITIALIZED); };
    if (!is_up())
        return;
    const RestartLock turn(pAd);
    if (is_up())
        Handler(pAd, cmd);
}

// The handlers of this file. kTables names the tables of other files. Each table ends with a row of CMDTHREAD_END.
static constexpr CMD_HDLR_ROW kCommands[] = {
    {CMDTHREAD_CHAN_RESCAN, run_command_if_driver_is_up<reselect_channel_and_restart_ap>},
    {CMDTHREAD_COUNTER_MEASURE, run_tkip_countermeasures},
    {CMDTHREAD_AP_SOFT_RESTART, run_command_if_driver_is_up<restart_band_of_rf>},
    {CMDTHREAD_BSS_RESTART, run_command_if_driver_is_up<restart_single_bss>},
    {CMDTHREAD_RESTORE_40MHZ, run_command_if_driver_is_up<widen_2g_bandwidth>},
    {CMDTHREAD_APCLI_PBC_TIMEOUT, run_command_if_driver_is_up<run_queued_channel_switch>},
    {CMDTHREAD_APCLI_IF_DOWN, reconnect_link_for_wps},
    {CMDTHREAD_WSC_APCLI_LINK_DOWN, disconnect_link_after_wps},
    {CMDTHREAD_DFS_RESTART, run_command_if_driver_is_up<restart_after_radar>},
    {CMDTHREAD_DOT11H_COUNT_DOWN, run_command_if_driver_is_up<switch_channel_after_csa>},
    {CMDTHREAD_END},
};
static constexpr const CMD_HDLR_ROW *kTables[] = {kCommands, event_payload_commands, ql5290_commands, hw_ctrl_commands};

// --- the queue --------------------------------------------------------------------------------------------

void VSInitializeCmdQ(CMD_QUEUE *queue) { open_task_queue(*queue); }

u32 VSThreadDequeueCmd(CMD_QUEUE *queue, CMDQ_ELEM **cmd)
{
    *cmd = dequeue_element_locked(*queue);
    return queue->size;
}

static void free_cmd(CMDQ_ELEM *cmd)
{
    if (cmd->data && (cmd->data_owned || cmd->data_len))
        os_free_mem(cmd->data);
    os_free_mem(cmd);
}

static void free_queued_commands(CMD_QUEUE &queue)
{
    while (CMDQ_ELEM *cmd = dequeue_element(queue))
        free_cmd(cmd);
}

static CMDQ_ELEM *create_command(VSMP_ADAPTER *pAd, u32 command, const void *data, u32 data_len)
{
    CMDQ_ELEM *cmd = os_alloc_zeroed<CMDQ_ELEM>(pAd);
    if (!cmd)
        return nullptr;
    cmd->command = command;
    if (data_len) {
        if (os_alloc_mem(pAd, &cmd->data, data_len) != STATUS_OK) {
            os_free_mem(cmd);
            return nullptr;
        }
        os_move_mem(cmd->data, data, data_len);
        cmd->data_len = data_len;
    }
    return cmd;
}

Status VSEnqueueInternalCmd(VSMP_ADAPTER *pAd, u32 command, const void *data, u32 data_len)
{
    if (flags_any(&pAd->Flags, fVSMP_ADAPTER_NIC_NOT_EXIST)) {
        LOG(LOG_CFG, LOG_TRACE, "--->VSEnqueueInternalCmd - NIC is not exist!!\n");
        return STATUS_FAIL;
    }
    CMDQ_ELEM *cmd = create_command(pAd, command, data, data_len);
    if (!cmd)
        return STATUS_NO_RESOURCE;
    if (enqueue_element(pAd->CmdQ, cmd))
        VsmpOsCmdUp(&pAd->CmdQ.task);
    else
        free_cmd(cmd);
    return STATUS_OK;
}

static void run_queued_command(VSMP_ADAPTER *pAd, CMDQ_ELEM *cmd)
{
    const s16 number = s16(cmd->command);
    if (number > s16(CMDTHREAD_END)) {
        LOG(LOG_CFG, LOG_ERROR, "CMD(%x) is out of boundary\n", cmd->command);
        return;
    }
    for (const CMD_HDLR_ROW *row : kTables)
        for (; row->command != CMDTHREAD_END; row++)
            if (s16(row->command) == number) {
                row->handler(pAd, cmd);
                return;
            }
    LOG(LOG_CFG, LOG_ERROR, "No corresponding CMDHdlr for this CMD(%x)\n", cmd->command);
}

void CMDHandler(VSMP_ADAPTER *pAd)
{
    while (CMDQ_ELEM *cmd = dequeue_element(pAd->CmdQ)) {
        if (!flags_any(&pAd->Flags, fVSMP_ADAPTER_GONE))
            run_queued_command(pAd, cmd);
        free_cmd(cmd);
    }
}

// --- the command thread -----------------------------------------------------------------------------------

static int VSPCICmdThread(void *task)
{
    CMD_QUEUE &queue = static_cast<VSMP_OS_TASK *>(task)->owner->CmdQ;
    mark_queue_running_if_open(queue);
    run_task_then_set_halt_flag(task, CMDHandler);
    close_task_queue(queue, CMDQ_EXITING);
    free_queued_commands(queue);
    LOG(LOG_HIF, LOG_TRACE, "<---VSPCICmdThread\n");
    return 0;
}

Status VsmpMgmtTaskInit(VSMP_ADAPTER *pAd)
{
    open_task_queue(pAd->CmdQ);
    if (start_task(pAd, &pAd->CmdQ.task, "VsmpCmdQTask", VSPCICmdThread) != STATUS_OK) {
        LOG(LOG_HIF, LOG_ERROR, "Unable to start VSPCICmdThread!\n");
        return STATUS_FAIL;
    }
    // If the WPS task can't be started, the access point works without WPS.
    ignore_failure(WscThreadInit(pAd));
    return STATUS_OK;
}

void VsmpMgmtTaskExit(VSMP_ADAPTER *pAd)
{
    close_task_queue(pAd->CmdQ, CMDQ_EXITING);
    if (!stop_task(&pAd->CmdQ.task))
        LOG(LOG_HIF, LOG_ERROR, "Kill command task fail!\n");
    close_task_queue(pAd->CmdQ, CMDQ_STOPPED);
    free_queued_commands(pAd->CmdQ); // the queue accepts commands even if its thread could not be started
    WscThreadExit(pAd);
}
