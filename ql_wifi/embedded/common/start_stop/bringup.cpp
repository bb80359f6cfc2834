#include "ql_wifi/embedded/common/start_stop/bringup.h"

#include "ql_wifi/embedded/ap/ap.h"
#include "ql_wifi/embedded/ap/ap_periodic.h"
#include "ql_wifi/embedded/ap/ap_restart.h"
#include "ql_wifi/embedded/ap/channel/ap_auto_channel.h"
#include "ql_wifi/embedded/ap/channel/ap_bgndscan.h"
#include "ql_wifi/embedded/ap/channel/ap_zero_wait.h"
#include "ql_wifi/embedded/common/address_translation/cmm_mat.h"
#include "ql_wifi/embedded/common/block_ack/ba_action.h"
#include "ql_wifi/embedded/common/channels/spectrum.h"
#include "ql_wifi/embedded/common/commands/cmm_ioctl.h"
#include "ql_wifi/embedded/common/commands/feature_ctrl.h"
#include "ql_wifi/embedded/common/eeprom/eeprom.h"
#include "ql_wifi/embedded/common/hw_requests/request_thread.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys.h"
#include "ql_wifi/embedded/common/power/power_limits.h"
#include "ql_wifi/embedded/common/power/radio_power.h"
#include "ql_wifi/embedded/common/power_save/uapsd.h"
#include "ql_wifi/embedded/common/profile/cmm_profile.h"
#include "ql_wifi/embedded/common/profile/multi_profile.h"
#include "ql_wifi/embedded/common/rings/dma_watchdog.h"
#include "ql_wifi/embedded/common/start_stop/user_cfg.h"
#include "ql_wifi/embedded/common/start_stop/wf_init.h"
#include "ql_wifi/embedded/common/tasks/cmd_queue.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/hw_ctrl/access/chip_setup.h"
#include "ql_wifi/hw_ctrl/access/cmm_chip_ql.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/radio/led.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/mac/ql_dmac.h"
#include "ql_wifi/mac/tx_status.h"
#include "ql_wifi/mcu/fw_download.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/os/linux/timer.h"
#include "ql_wifi/test_mode/ate.h"
#include "ql_wifi/txbf/airtime/vow.h"
#include "ql_wifi/txbf/cmm_txbf_ql.h"

// --- steps -----------------------------------------------------------------------------------------------------
Status run_open_steps(VSMP_ADAPTER *pAd, std::span<const OPEN_STEP> steps)
{
    for (const OPEN_STEP &step : steps) {
        pAd->OpenStepsDone |= step.mark;
        Status status = step.run(pAd);
        // A step also fails if the firmware no longer answers. Most steps only send commands, and do not notice this.
        if (status == STATUS_OK && pAd->FwOpen.IsSilent)
            status = STATUS_FAIL;
        if (status != STATUS_OK) {
            if (step.failed)
                LOG(LOG_OS, LOG_ERROR, step.failed, status);
            return status;
        }
        if (step.done)
            LOG(LOG_OS, LOG_TRACE, step.done);
    }
    return STATUS_OK;
}

void run_close_steps(VSMP_ADAPTER *pAd, std::span<const CLOSE_STEP> steps)
{
    for (const CLOSE_STEP &step : steps)
        if (!step.mark || (pAd->OpenStepsDone & step.mark))
            step.undo(pAd);
    pAd->OpenStepsDone = 0;
}

// --- interrupt line --------------------------------------------------------------------------------------------
static void mask_interrupts(VSMP_ADAPTER *pAd)
{
    if (!flags_any(&pAd->Flags, fVSMP_ADAPTER_INTERRUPT_ACTIVE))
        return;
    reg_write(pAd, REG_INT_MASK, 0);
    flags_clear(&pAd->Flags, fVSMP_ADAPTER_INTERRUPT_ACTIVE);
}

static void release_irq_line(VSMP_ADAPTER *pAd) { run_internal_ioctl(pAd, CMD_VSPRIV_IOCTL_IRQ_RELEASE); }

// --- starting the chip -----------------------------------------------------------------------------------------
static constexpr u32 BA_REORDER_BLOCKS = 2048;
static constexpr int MAC_PATH_TXRX = 3;

static Status take_chip_ownership(VSMP_ADAPTER *pAd)
{
    if (DriverOwn(pAd) != STATUS_OK)
        return STATUS_FAIL;
    ql_chip_info_show(pAd);
    return STATUS_OK;
}

static Status reset_state_of_last_open(VSMP_ADAPTER *pAd)
{
    mask_interrupts(pAd);
    flags_clear(&pAd->Flags, ~0u);
    pAd->TunedBands = 0;
    WifiSysInfoReset(pAd, &pAd->WifiSysInfo);
    WifiSysInfoDump(pAd);
    return STATUS_OK;
}

Status vsmp_cfg_init(VSMP_ADAPTER *pAd)
{
    UserCfgInit(pAd);
    CfgInitHook(pAd);
    if (pAd->RfIcType == 0) {
        pAd->RfIcType = 0xFF;
        LOG(LOG_OS, LOG_ERROR, "%s(): Invalid RfIcType, reset it first", __func__);
    }

    const Status status = VSMPReadParametersHook(pAd);
    if (status != STATUS_OK) {
        LOG(LOG_OS, LOG_ERROR, "VSMPReadParametersHook failed, Status[=0x%08x]", status);
        return STATUS_FAIL;
    }
    HcSetMaxStaNum(pAd);
    return STATUS_OK;
}

static Status alloc_reorder_pool(VSMP_ADAPTER *pAd)
{
    return ba_reordering_resource_init(pAd, BA_REORDER_BLOCKS) ? STATUS_OK : STATUS_FAIL;
}

static Status init_tx_status_tables(VSMP_ADAPTER *pAd)
{
    InitTxSTypeTable(pAd);
    if (pAd->HifType == HIF_QL)
        InitTxSCommonCallBack(pAd);
    return STATUS_OK;
}

static Status disable_lan_nat_speed_up(VSMP_ADAPTER *pAd)
{
    pAd->LanNatSpeedUpEn = pAd->LanNatSpeedUpNext = 0;
    pAd->LanNatWords[0] = pAd->LanNatWords[1] = -1;
    return STATUS_OK;
}

static Status mark_initialized_and_init_asic(VSMP_ADAPTER *pAd)
{
    flags_set(&pAd->Flags, fVSMP_ADAPTER_INITIALIZED);
    NICInitializeAsic(pAd);
    return STATUS_OK;
}

static Status set_media_disconnected(VSMP_ADAPTER *pAd)
{
    pAd->OpStatusFlags &= ~OP_STATUS_MEDIA_CONNECTED;
    LOG(LOG_OS, LOG_TRACE, "NDIS_STATUS_MEDIA_DISCONNECT Event B!");
    return STATUS_OK;
}

static Status enable_mac(VSMP_ADAPTER *pAd)
{
    reg_write(pAd, 0x1229C, reg_read(pAd, 0x1229C) | 0x80000);
    reg_write(pAd, 0x10084, (reg_read(pAd, 0x10084) & 0xFE00FFFF) | 0x033C0000);
    ignore_failure(AsicSetMacTxRx(pAd, MAC_PATH_TXRX, TRUE)); // sent again when the access point starts
    return STATUS_OK;
}

static Status check_channel_list(VSMP_ADAPTER *pAd)
{
    if (pAd->ChannelListNum == 0) {
        LOG(LOG_OS, LOG_ERROR,
            "Wrong configuration. No valid channel found. Check \"ContryCode\" and \"ChannelGeography\" setting.");
        return STATUS_FAIL;
    }
    const u8 *mcs = pAd->ApCfg.MBSSID[0].wdev.DesiredHtPhyInfo.MCSSet;
    LOG(LOG_OS, LOG_ERROR, "MCS Set = %02x %02x %02x %02x %02x", mcs[0], mcs[1], mcs[2], mcs[3], mcs[4]);
    return STATUS_OK;
}

static Status enable_mib_counters(VSMP_ADAPTER *pAd)
{
    os_fill_mem(pAd->OneSecMibBucket.Enabled, HDEV_BAND_NUM, TRUE);
    pAd->MibBucket.Enabled = TRUE;
    LOG(LOG_OS, LOG_ERROR, "<==== ql_wifi_init, Status=%x", STATUS_OK);
    return STATUS_OK;
}

void start_beamforming(VSMP_ADAPTER *pAd)
{
    constexpr u8 sounding_type = 4;
    const COMMON_CONFIG &cfg = pAd->CommonCfg;
    const Status sounds = ql_Trigger_Sounding_Packet(pAd, TRUE, 0, sounding_type, 0, nullptr);
    if (sounds != STATUS_OK) // the access point also works without beamforming
        LOG(LOG_OS, LOG_ERROR, "%s: stations will not be sounded, status %d", __func__, sounds);
    AsicTxBfHwEnStatusUpdate(pAd, u8(cfg.ETxBfEnCond), u8(cfg.ITxBfEn));
}

static Status apply_edcca_settings(VSMP_ADAPTER *pAd)
{
    for (u8 band = 0; band < HDEV_BAND_NUM; band++)
        EDCCACtrlCmd(pAd, band, pAd->CommonCfg.EDCCACtrl[band]);
    return STATUS_OK;
}

static Status set_phy_counter_controls(VSMP_ADAPTER *pAd)
{
    reg_write(pAd, 0x12230, reg_read(pAd, 0x12230) | 0x20040000);
    reg_write(pAd, 0x10614, reg_read(pAd, 0x10614) | 0x5000);
    return STATUS_OK;
}

// Waits until the firmware has accepted the main BSS. The start of the access point only queues the requests for this.
static Status wait_for_main_bss(VSMP_ADAPTER *pAd)
{
    return check_wdev_accepted_by_fw(pAd, &pAd->ApCfg.MBSSID[0].wdev);
}

static Status check_card_present(VSMP_ADAPTER *pAd)
{
    return flags_any(&pAd->Flags, fVSMP_ADAPTER_NIC_NOT_EXIST) ? STATUS_FAIL : STATUS_OK;
}

static constexpr OPEN_STEP kBringUp[] = {
    {.mark = OPEN_OWNERSHIP, .run = take_chip_ownership},
    {.run = reset_state_of_last_open},
    {.mark = OPEN_CMD_THREAD, .run = VsmpMgmtTaskInit},
    {.mark = OPEN_HW_CTRL, .run = HwCtrlInit},
    {.mark = OPEN_CONFIG, .run = vsmp_cfg_init},
    {.mark = OPEN_BA_POOL, .run = alloc_reorder_pool},
    {.mark = OPEN_MEASURE_REQ, .run = MeasureReqTabInit, .failed = "MeasureReqTabInit failed, Status[=0x%08x]"},
    {.mark = OPEN_TPC_REQ, .run = TpcReqTabInit, .failed = "TpcReqTabInit failed, Status[=0x%08x]"},
    {.mark = OPEN_TX_STATUS, .run = init_tx_status_tables},
    {.run = disable_lan_nat_speed_up},
    {.run = WfInit, .failed = "WfInit faild!!, ret=%d"}, // runs the steps in wf_init.cpp, which have their own .mark
    {.run = enable_configured_repeater},
    {.mark = OPEN_MLME, .run = MlmeInit, .failed = "MlmeInit failed, Status[=0x%08x]"},
    {.run = mark_initialized_and_init_asic},
    {.mark = OPEN_LEDS, .run = run_open_step_without_result<VSMPInitLEDMode>},
    {.run = run_open_step_without_result<tx_pwr_comp_init>},
    {.mark = OPEN_TEST_MODE, .run = run_open_step_without_result<vsmp_ate_init>},
    {.run = set_media_disconnected},
    {.run = enable_mac},
    {.mark = OPEN_ACCESS_POINT, .run = run_open_step_without_result<vsmp_ap_init>},
    {.run = check_channel_list},
    {.run = run_open_step_without_result<UAPSD_Init>},
    {.mark = OPEN_AUTO_CHANNEL, .run = run_open_step_without_result<AutoChSelInit>},
    {.run = enable_mib_counters},
    {.run = run_open_step_without_result<start_beamforming>},
    {.run = apply_edcca_settings},
    {.mark = OPEN_BACKGROUND_SCAN, .run = run_open_step_without_result<BackgroundScanInit>},
    {.run = set_phy_counter_controls},
    {.run = wait_for_main_bss},
    {.run = check_card_present},
};

// --- stopping the chip -----------------------------------------------------------------------------------------
static void update_flags_for_close(VSMP_ADAPTER *pAd)
{
    flags_set(&pAd->Flags, fVSMP_ADAPTER_POLL_IDLE);
    if (pAd->HifType != HIF_QL)
        flags_set(&pAd->Flags, fVSMP_ADAPTER_HALT_IN_PROGRESS);
    pAd->CommonCfg.CountryCodeSet = FALSE; // the next profile may contain another country
}

static void cancel_coexistence_timer(VSMP_ADAPTER *pAd)
{
    if (!(pAd->CoexFlags & COEX_FALLBACK_RUNNING))
        return;
    VSMPCancelTimer(&pAd->Bss2040CoexistTimer, nullptr);
    pAd->CoexFlags &= u8(~COEX_FALLBACK_RUNNING);
}

static void turn_radio_off(VSMP_ADAPTER *pAd)
{
    if (pAd->infType != INF_TYPE_PCI && pAd->infType != INF_TYPE_PCIE)
        return;
    if (!VS54xxPciAsicRadioOff(pAd, 2))
        LOG(LOG_OS, LOG_ERROR, "%s call VS54xxPciAsicRadioOff fail !!", "VSMPDrvClose");
}

static void clear_initialized_flag(VSMP_ADAPTER *pAd) { flags_clear(&pAd->Flags, fVSMP_ADAPTER_INITIALIZED); }

// Waits until the DMA engine is idle. The engine is already off, but may still finish a transfer into a buffer that is
// freed next.
static void drain_dma(VSMP_ADAPTER *pAd)
{
    QLPciPollTxRxEmpty(pAd);
    flags_set(&pAd->Flags, fVSMP_ADAPTER_POLL_IDLE);
}

static void clear_halt_flag(VSMP_ADAPTER *pAd) { flags_clear(&pAd->Flags, fVSMP_ADAPTER_HALT_IN_PROGRESS); }

static void free_tx_status_tables(VSMP_ADAPTER *pAd)
{
    if (pAd->HifType == HIF_QL)
        ExitTxSTypeTable(pAd);
}

// Releases all timers before the station table is cleared, because stations contain timers.
static void release_timers_and_stations(VSMP_ADAPTER *pAd)
{
    flags_clear(&pAd->Flags, fVSMP_ADAPTER_START_UP);
    VsmpusecDelay(2000);
    VSMP_AllTimerListRelease(pAd);
    os_zero_mem(&pAd->MacTab, sizeof pAd->MacTab);
}

static constexpr CLOSE_STEP kShutDown[] = {
    {0, update_flags_for_close},
    {0, cancel_coexistence_timer},
    {OPEN_RINGS, QLRegainChipOwnership},
    {OPEN_ACCESS_POINT, MATEngineExit},
    {OPEN_ACCESS_POINT, APShutdown},
    {OPEN_TEST_MODE, ATEExit},
    {OPEN_MLME, MlmeHalt},
    {OPEN_FIRMWARE, NICRestartFirmware},
    {OPEN_MEASURE_REQ, MeasureReqTabExit},
    {OPEN_TPC_REQ, TpcReqTabExit},
    {OPEN_LEDS, VSMPExitLEDMode},
    {OPEN_CMD_THREAD, VsmpMgmtTaskExit},
    {0, mask_interrupts},
    {OPEN_OWNERSHIP, turn_radio_off},
    {OPEN_IRQ_LINE, release_irq_line},
    {0, clear_initialized_flag},
    {OPEN_POWER_LIMITS, VSMPResetSingleSKUParameters},
    {OPEN_POWER_LIMITS, VSMPResetBfBackOffTable},
    {OPEN_FW_CHANNEL, WfMcuSysExit},
    {OPEN_RINGS, drain_dma},
    {OPEN_RINGS, WfHifSysExit},
    {OPEN_FIRMWARE, NICEraseFirmware},
    {0, clear_halt_flag},
    {OPEN_BA_POOL, ba_reordering_resource_release},
    {OPEN_CONFIG, UserCfgExit},
    {OPEN_TX_STATUS, free_tx_status_tables},
    {OPEN_BACKGROUND_SCAN, BackgroundScanDeInit},
    {OPEN_AUTO_CHANNEL, AutoChSelRelease},
    {0, release_timers_and_stations},
    {OPEN_OWNERSHIP, FwOwn},
    {OPEN_HW_CTRL, HwCtrlExit},
    {OPEN_EEPROM, FreeCalibrationBuffers},
    {OPEN_CONFIG, multi_profile_exit},
};

constexpr bool closes_every_open_step()
{
    u32 undone = 0;
    for (const CLOSE_STEP &step : kShutDown)
        undone |= step.mark;
    return undone == OPEN_ALL;
}
static_assert(closes_every_open_step(), "a mark that no row of the shut-down undoes");

bool ql_wifi_init(VSMP_ADAPTER *pAd)
{
    if (!pAd)
        return false;
    if (run_open_steps(pAd, kBringUp) == STATUS_OK)
        return true;
    run_close_steps(pAd, kShutDown);
    LOG(LOG_OS, LOG_ERROR, "!!! ql_wifi_init  fail !!!");
    return false;
}

void VSMPDrvOpen(VSMP_ADAPTER *pAd)
{
    flags_clear(&pAd->Flags2, 0x20);
    HcSetMaxStaNum(pAd);
    flags_set(&pAd->Flags, fVSMP_ADAPTER_START_UP);
    WSC_HDR_BTN_Init(pAd);

    const bool ql5290 = u16(pAd->ChipID) == CHIP_ID_QL5290;
    if (ql5290)
        vow_init(pAd);
    if (pAd->OpMode == OPMODE_AP)
        red_is_enabled(pAd);
    cp_support_is_enabled(pAd);
    if (!ql5290)
        return;

    const u8 zero_wait = pAd->DfsParameter.DfsZeroWaitSupport, channel = pAd->BgndScanCtrl.ZeroWaitCh;
    LOG(LOG_OS, LOG_TRACE, "Trigger DFS Zero wait procedure Support=%d, DfsZeroWaitChannel=%d", zero_wait, channel);
    if (zero_wait == 1 && channel)
        DfsZeroWaitStart(pAd, TRUE);
}

void VSMPDrvClose(VSMP_ADAPTER *pAd) { run_close_steps(pAd, kShutDown); }

// --- main BSS --------------------------------------------------------------------------------------------------
void VSMPInfClose(VSMP_ADAPTER *pAd)
{
    const RestartLock turn(pAd);
    WDEV *wdev = &pAd->ApCfg.MBSSID[0].wdev;
    // frames that wait for the switch must leave before their key is deleted, see MBSS_Close()
    finish_announced_channel_switch(pAd, wdev);
    wdev->allow_beacon = FALSE;
    handle_close_in_low_power(pAd, wdev->if_dev);
    end_scan_and_tune_back(pAd, wdev);
    WifiSysApLinkDown(pAd, wdev);
    WifiSysClose(pAd, wdev);
}

// --- functions for the access point ----------------------------------------------------------------------------
void VSMPEnableRxTx(VSMP_ADAPTER *pAd)
{
    VS54XXDMAEnable(pAd);
    AsicSetRxFilter(pAd, nullptr);
    const int path = pAd->CommonCfg.bRXVOn ? int(MAC_PATH_RXV) : MAC_PATH_TXRX;
    // A refusal is logged. The network interface opens nevertheless.
    ignore_failure(AsicSetMacTxRx(pAd, path, TRUE));
}

void VSMP_11N_D3_TimerInit(VSMP_ADAPTER *pAd)
{
    VSMPInitTimer(pAd, &pAd->Bss2040CoexistTimer, vsmp_timer_callback<Bss2040CoexistTimeOut>, pAd, FALSE);
}

void VSMP_11N_D3_TimerRelease(VSMP_ADAPTER *pAd) { VSMPReleaseTimer(&pAd->Bss2040CoexistTimer, nullptr); }
