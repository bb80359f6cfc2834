// Start and stop of a factory test. The start stops the access point and saves what the test may change. The stop
// restores these values and starts the access point again.
#include "ql_wifi/test_mode/ate_start.h"
#include "ql_wifi/embedded/ap/ap_restart.h"
#include "ql_wifi/embedded/common/transmit/fast_path.h"

#include "ql_wifi/embedded/ap/ap.h"
#include "ql_wifi/embedded/ap/ap_radio.h"
#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/common/eeprom/eeprom.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys.h"
#include "ql_wifi/embedded/common/power/radio_power.h"
#include "ql_wifi/embedded/common/start_stop/bringup.h"
#include "ql_wifi/embedded/common/start_stop/wf_init.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/common/tasks/mlme_periodic.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wmm.h"
#include "ql_wifi/hw_ctrl/resources/mlme_edca.h"
#include "ql_wifi/mcu/cmd_bss_info.h"
#include "ql_wifi/mcu/cmd_eeprom.h"
#include "ql_wifi/mcu/cmd_sta_rec.h"
#include "ql_wifi/mcu/cmd_test.h"
#include "ql_wifi/mcu/cmd_tx_power.h"
#include "ql_wifi/mcu/fw_cmd.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/mac_address.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/module.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/test_mode/ate.h"
#include "ql_wifi/test_mode/ate_backup.h"
#include "ql_wifi/test_mode/ate_log.h"
#include "ql_wifi/test_mode/ate_radio.h"
#include "ql_wifi/test_mode/ate_rx.h"
#include "ql_wifi/test_mode/ate_tx.h"
#include "ql_wifi/test_mode/loopback.h"
#include "ql_wifi/txbf/cmm_txbf_ql.h"

#include <utility>

namespace {

// --- registers that tests change -----------------------------------------------------------------------------------
struct TEST_REGISTER {
    u32 offset;
    // Bits that the start of a test doesn't change. All other bits are set as in "value". ~0: the register is only
    // saved, because the test may write it later.
    u32 keep = ~0u;
    u32 value = 0;
};
constexpr TEST_REGISTER kRegisters[] = {
    {0x20A58, 0, 0x00080008},
    {0x20A5C, 0, 0xFE0FFFFF},
    {0x20B5C, 0, 0xFE0FFFFF},
    {0x20A40},
    {0x20A44},
    {0x20A48},
    {0x20A4C},
    {0x20A50},
    {0x20A54},
    {0x8360},
    {0x8364},
    {0x8368},
    {0x836C},
    {0x20A7C, ~0xF000u},
    // TSSI (power control) and DPD (predistortion) of two antenna paths. A test may switch both off.
    {0x10D04},
    {0x11D04},
    {0x10D18},
    {0x11D18},
    {0x10A08},
    {0x11A08},
};
constexpr u32 kFrequencyRegisters[] = {0x81021238, 0x81021234};

void save_and_set_registers(VSMP_ADAPTER *pAd)
{
    os_zero_mem(pAd->ATECtrl.BkCr, sizeof pAd->ATECtrl.BkCr);
    if (!is_ql5290(pAd))
        return;
    for (const TEST_REGISTER &reg : kRegisters) {
        ignore_failure(QlTestModeBkCr(pAd, reg.offset, ATE_BK_TYPE_MAC)); // the table has room for all these registers
        if (reg.keep != ~0u)
            reg_write(pAd, reg.offset, (reg_read(pAd, reg.offset) & reg.keep) | reg.value);
    }
}

Status restore_frequency_registers(VSMP_ADAPTER *pAd)
{
    Status status = STATUS_OK;
    if (!pAd->ATECtrl.ManualFreqSet)
        return status;
    LOG(LOG_BF, LOG_TRACE, "Manual Set Frequency Restore\n");
    for (const u32 reg : kFrequencyRegisters)
        if (const Status failed = send_with_one_retry([=] { return QlTestModeRestoreCr(pAd, reg); });
            failed != ATE_BK_NOT_SAVED)
            status = first_failure(status, failed);
    pAd->ATECtrl.ManualFreqSet = FALSE;
    return status;
}

Status restore_registers(VSMP_ADAPTER *pAd)
{
    // QlTestModeRestoreCr() fails only for a register that was not saved. The test has not changed such a register.
    for (const TEST_REGISTER &reg : kRegisters)
        ignore_failure(QlTestModeRestoreCr(pAd, reg.offset));
    ignore_failure(QlTestModeRestoreCr(pAd, ATE_REG_GOLDEN_DEVICE));
    return restore_frequency_registers(pAd);
}

// --- settings and radios of the bands ------------------------------------------------------------------------------
template <class Action>
Status run_on_each_band(VSMP_ADAPTER *pAd, Action action) // returns the first failure
{
    Status status = STATUS_OK;
    for (u8 band = 0; band < ate_band_count(pAd); band++)
        status = first_failure(status, action(band));
    return status;
}

// Resets the settings of the second band at the start of each test. The first band keeps most of its settings from the
// last test.
void reset_second_band_settings(VSMP_ADAPTER *pAd)
{
    static constexpr u8 nobody[ADDR_LEN] = {0x00, 0x11, 0x22, 0xBA, 0x2D, 0x11};
    ATE_BAND_INFO &band = pAd->ATECtrl.Band[1];
    end_and_free_mps_sequence(pAd, 1);
    os_zero_mem(&band, sizeof band);
    os_move_mem(band.Header, pAd->ATECtrl.Band[0].Header, ATE_HEADER_LEN);
    band.FixedPayload = 1;
    band.TxCount = 1000;
    for (u8 *addr : {band.Addr1, band.Addr2, band.Addr3})
        os_move_mem(addr, nobody, ADDR_LEN);
}

Status init_band_settings_and_buffer(VSMP_ADAPTER *pAd, u8 band)
{
    constexpr struct {
        u8 channel, queue;
    } first[HDEV_BAND_NUM] = {{1, 16}, {36, 20}};
    ATE_BAND_INFO &info = pAd->ATECtrl.Band[band];
    info.Channel = info.ControlChannel = first[band].channel;
    // ChannelBand may still be 5 GHz from the last test. A power command would then name a 5 GHz channel that doesn't
    // exist.
    info.ChannelBand = 0;
    info.OutbandFreq = 0;
    info.QueIdx = first[band].queue;
    info.TxLength = 1024;
    info.HdrLen = 24;
    info.BW = info.PerPktBW = BW_20;
    info.ETxBf = info.ITxBf = 0;
    info.PayloadLen = 1;
    info.Payload[0] = 0xAA;
    info.TxedCount = info.TxDoneCount = 0;
    info.PowerPercent = 100;
    info.PowerPercentEn = info.BFBackoffEn = pAd->TestSkuOn[band] = 0;

    const s32 wdev_idx = QL_ATEGetWDevIdxByBand(pAd, s8(band));
    if (wdev_idx < 0) {
        LOG(LOG_BF, LOG_ERROR, "%s: cannot find wdev by band_idx %u\n", "QL_ATEInitBandInfo", band);
        return STATUS_OK; // this is no failure: the other band may have an interface
    }
    info.wdev_idx = u8(wdev_idx);
    if (!info.TestBuf && os_alloc_mem_suspend(pAd, &info.TestBuf, ATE_TEST_BUF_LEN) != STATUS_OK) {
        LOG(LOG_BF, LOG_ERROR, "%s, Allocate test packet fail at pakcet\n", "QL_ATEStart");
        return STATUS_NO_RESOURCE;
    }
    LOG(LOG_BF, LOG_TRACE, "%s, idx:%u, pkt:%p, wdev_idx:%u\n", "QL_ATEInitBandInfo", band, info.TestBuf, wdev_idx);
    return STATUS_OK;
}

void free_band_buffers(VSMP_ADAPTER *pAd, ATE_BAND_INFO *info)
{
    free_test_packet(pAd, info);
    if (info->TestBuf)
        os_free_mem(info->TestBuf);
    info->TestBuf = nullptr;
}

// Acquires the band's radio for the interface that sends the test frames. An interface that is down has no radio, and
// its frames would be sent on the first band. An interface without a PHY mode gets no radio, nor does one whose PHY
// mode the card does not support.
Status acquire_radio_for_test_interface(VSMP_ADAPTER *pAd, u8 band)
{
    WDEV *wdev = ate_wdev_of_band(pAd, band);
    if (!wdev || !wdev->PhyMode || !HcIsRfSupport(pAd, wmode_2_rfic(wdev->PhyMode)) || HcIsRadioAcq(wdev))
        return STATUS_OK;
    if (!HcAcquireRadioForWdev(pAd, wdev))
        return STATUS_FAIL;
    HcAcquiredEdca(pAd, wdev, ap_edca_set_of(pAd, wdev));
    HcSetEdca(wdev);
    return STATUS_OK;
}

// Switches the band's radio on for the test, if the administrator or the thermal protection has switched it off.
Status enable_radio_for_test(VSMP_ADAPTER *pAd, u8 band)
{
    WDEV *wdev = ate_wdev_of_band(pAd, band);
    if (!wdev || !HcIsRadioOff(pAd, wdev))
        return STATUS_OK;
    pAd->ATECtrl.Band[band].RadioWasOff = TRUE;
    return MlmeRadioOn(pAd, wdev);
}

Status restore_radio_state(VSMP_ADAPTER *pAd, u8 band)
{
    WDEV *wdev = ate_wdev_of_band(pAd, band);
    const bool was_off = std::exchange(pAd->ATECtrl.Band[band].RadioWasOff, FALSE);
    return wdev && was_off ? send_with_one_retry([=] { return MlmeRadioOff(pAd, wdev); }) : STATUS_OK;
}

Status release_radio(VSMP_ADAPTER *pAd, u8 band)
{
    WDEV *wdev = ate_wdev_of_band(pAd, band);
    if (!wdev || !HcIsRadioAcq(wdev))
        return STATUS_OK;
    HcReleaseEdca(pAd, wdev);
    HcReleaseRadioForWdev(pAd, wdev);
    return STATUS_OK;
}

// --- commands to the firmware --------------------------------------------------------------------------------------
Status set_firmware_test_mode_enabled(VSMP_ADAPTER *pAd, bool test)
{
    const Status status = send_with_one_retry([=] { return QlCmdATEModeCtrl(pAd, test); });
    return first_failure(status, send_with_one_retry([=] { return QlCmdTxPwrUppBoundCtrl(pAd, !test); }));
}

Status set_rx_filter(VSMP_ADAPTER *pAd, u8 band, u8 report)
{
    constexpr u32 frames = 0x73B86;
    return send_with_one_retry(
        [=] { return QlATESetRxFilter(pAd, {.FrameMask = frames, .Report = report, .Band = band}); });
}

// Restores the receive filter and the times between frames, and switches the filter for the frame length off. With the
// values of a test, no station could join the access point.
Status restore_rx_filter_and_timing(VSMP_ADAPTER *pAd, u8 band)
{
    Status status = set_rx_filter(pAd, band, FALSE);
    status = first_failure(status, send_with_one_retry([=] { return QlCmdRxFilterPktLen(pAd, FALSE, band, 0); }));
    return first_failure(status, send_with_one_retry([=] { return AsicResendSlotTime(pAd, band); }));
}

// Ends a running CAC before a factory test. Otherwise, the firmware would keep the band silent for good. After the
// test, the start of the access point begins a new CAC.
Status end_running_cac(VSMP_ADAPTER *pAd)
{
    const u8 band = band_of_5g_radio(pAd);
    const bool is_silent = pAd->Dot11_H.RDMode == RD_SILENCE_MODE;
    // The radio is off while the CAC ends, so that the firmware drops the frames that it has held back. Otherwise, it
    // would send them on the unchecked channel. If the radio can't be switched off, the CAC goes on, and the test
    // doesn't start.
    if (is_silent)
        if (const Status refused =
                send_with_one_retry([=] { return VSMP_RADIO_ON_OFF_CTRL(pAd, band, RADIO_CTRL_OFF); });
            refused != STATUS_OK)
            return refused;
    if (is_silent && qlRddControl(pAd, RDD_CTRL_CAC_END, band, 0) != STATUS_OK)
        LOG(LOG_BF, LOG_ERROR, "%s: the check of the channel goes on\n", __func__);
    pAd->DfsParameter.CacRefused = FALSE;
    if (!is_silent)
        return STATUS_OK;
    // Time for the firmware to drop the frames that it has held back, for example deauthentications. Any frame that is
    // left would be sent when the radio is on again.
    constexpr u32 held_frames_drop_ms = 100;
    msleep(held_frames_drop_ms);
    return send_with_one_retry([=] { return VSMP_RADIO_ON_OFF_CTRL(pAd, band, RADIO_CTRL_ON); });
}

// --- start of a test -----------------------------------------------------------------------------------------------
Status init_test_and_tx_thread(VSMP_ADAPTER *pAd)
{
    ATE_CTRL &ate = pAd->ATECtrl;
    end_and_free_mps_sequence(pAd, 0);
    reset_second_band_settings(pAd);
    if (const Status status =
            run_on_each_band(pAd, [pAd](u8 band) { return init_band_settings_and_buffer(pAd, band); });
        status != STATUS_OK)
        return status;
    ate.ManualFreqSet = FALSE;
    QL_ATEUpdateRxStatistic(pAd, ATE_RX_STAT_RESET, nullptr);
    save_and_set_registers(pAd);
    QL_ATEReleaseLogDump(pAd);
    ate.TxDoneMode = ATE_TX_DONE_NORMAL;
    ate.WaitTime = VSMPMsecsToJiffies(3000);
    ate.TxPower[0] = s8(pAd->e2p_buffer[0x58]);
    ate.TxPower[1] = s8(pAd->e2p_buffer[0x5E]);
    os_zero_mem(ate.Peer, sizeof ate.Peer);
    for (const u32 counter : {9, 10}) // reading clears the counters
        QlAsicGetRxStat(pAd, counter);
    return start_ate_tx_thread(pAd);
}

Status stop_access_point_for_test(VSMP_ADAPTER *pAd)
{
    // Completes an announced channel switch before the access point stops. Otherwise, stations that have already
    // changed to the new channel would miss their deauthentication.
    for (u8 band = 0; band < ate_band_count(pAd); band++)
        if (const WDEV *wdev = ate_wdev_of_band(pAd, band))
            finish_announced_channel_switch(pAd, wdev);
    Status status = run_on_each_band(pAd, [pAd](u8 band) {
        const Status switched = QlATESetMacTxRx(pAd, ATE_MAC_RX, FALSE, band);
        return first_failure(switched, set_rx_filter(pAd, band, TRUE));
    });
    for_each_bss_device<queue_stop>(pAd);
    flags_set(&pAd->Flags, fVSMP_ADAPTER_DISABLE_DEQUEUE);
    AsicSetWPDMA(pAd, PDMA_TX, FALSE);
    enable_interrupts(pAd);
    AsicSetWPDMA(pAd, PDMA_TX_RX, TRUE);
    APStop(pAd);
    status = first_failure(status, HW_WAIT_FOR_REQUESTS(pAd));
    status = first_failure(status, end_running_cac(pAd));
    flags_clear(&pAd->Flags, fVSMP_ADAPTER_HALT_IN_PROGRESS);
    MlmePeriodicStop(pAd);
    const Status woken = run_on_each_band(pAd, [pAd](u8 band) {
        const Status taken = acquire_radio_for_test_interface(pAd, band);
        return taken != STATUS_OK ? taken : enable_radio_for_test(pAd, band);
    });
    return first_failure(status, woken);
}

void mark_test_mode_on(VSMP_ADAPTER *pAd)
{
    for (u8 band = 0; band < ate_band_count(pAd); band++) {
        u32 &mode = pAd->ATECtrl.Band[band].Mode;
        // TXCONT is kept: if it is set, an earlier carrier could not be stopped, and the next stop tries again.
        mode = (mode & (ATE_MODE_RFTEST | ATE_MODE_BIT_TXCONT)) | ATE_MODE_BIT_START;
    }
    flags_set(&pAd->Flags, fVSMP_ADAPTER_TEST_MODE);
    flags_set(&pAd->Flags, fVSMP_ADAPTER_MLME_INITIALIZED); // without this flag, the receive path drops all frames
}

// --- end of a test -------------------------------------------------------------------------------------------------
Status stop_rf_test(VSMP_ADAPTER *pAd)
{
    u32 &mode = pAd->ATECtrl.Band[0].Mode;
    if (!(mode & (ATE_MODE_BIT_RFTEST_SUB | ATE_MODE_BIT_RFTEST)))
        return STATUS_OK;
    QL_ATEFFT(pAd, 0);
    const Status status = QlCmdRfTestSwitchMode(pAd, 0, 0, 8);
    msleep(2000);
    if (status != STATUS_OK)
        LOG(LOG_BF, LOG_ERROR, "%s RF-test stop fail, ret:%d\n", "QL_ATEStop", status);
    else
        mode &= ~ATE_MODE_RFTEST;
    return status;
}

// Removes from the firmware what the test has added: first stations, then BSSs, then MAC addresses of the card. The
// firmware refuses to remove a BSS or an address that is still in use. The lists are cleared even if the firmware
// refuses, because the access point uses the same indexes after the test.
Status close_test_stations_and_bsses(VSMP_ADAPTER *pAd)
{
    ATE_CTRL &ate = pAd->ATECtrl;
    Status status = STATUS_OK;
    const auto keep = [&status](Status result) { status = first_failure(status, result); };
    for (u32 wcid = 0; wcid < 32 * std::size(ate.Stations); wcid++) {
        if (!OS_TEST_BIT(wcid, ate.Stations))
            continue;
        keep(CmdExtStaRecUpdate(pAd, {.WlanIdx = u8(wcid), .EnableFeature = STA_REC_BASIC}));
        keep(AsicDelWcidTab(pAd, u8(wcid)));
    }
    for (u8 bss = 0; bss < 64; bss++)
        if (ate.TestBsses >> bss & 1)
            keep(CmdExtBssInfoUpdate(pAd, {.State = BSS_INFO_STATE_INACTIVE,
                                           .BssIndex = bss,
                                           .NetworkType = NETWORK_INFRA,
                                           .BssInfoFeature = BSS_INFO_BASIC}));
    for (u8 band = 0; band < HDEV_BAND_NUM; band++)
        for (u8 omac = 0; omac < 64; omac++)
            if (ate.Band[band].OwnMacs >> omac & 1)
                keep(AsicDevInfoUpdate(pAd, omac, ZERO_ADDR, band, FALSE, DEVINFO_ACTIVE_FEATURE));
    os_zero_mem(ate.Stations, sizeof ate.Stations);
    ate.TestBsses = ate.Band[0].OwnMacs = ate.Band[1].OwnMacs = 0;
    return status;
}

// Reads the EEPROM image from its store again and sends it to the firmware, as when the card opens. This applies values
// that a tool has stored during the test, and replaces transmit powers that the test has set. Firmware that doesn't
// support the command is no failure.
Status read_and_send_eeprom_image(VSMP_ADAPTER *pAd)
{
    VsmpChipOpsEepromHook(pAd, pAd->infType, 0);
    const Status status = NICReadEEPROMParameters(pAd, module_param_mac);
    const Status told = send_with_one_retry([=] {
        const Status sent = QlCmdEfusBufferModeSet(pAd, u8(pAd->efuse_buffer_mode));
        return is_success_or_unsupported(sent) ? STATUS_OK : sent;
    });
    NICInitAsicFromEEPROM(pAd);
    return first_failure(status, told);
}

void resume_tx_queues(VSMP_ADAPTER *pAd)
{
    flags_clear(&pAd->Flags, fVSMP_ADAPTER_DISABLE_DEQUEUE);
    for_each_bss_device<queue_wake>(pAd);
}

Status restart_access_point_after_test(VSMP_ADAPTER *pAd)
{
    pAd->TunedBands = 0;
    Status status = read_and_send_eeprom_image(pAd);
    status = first_failure(status, send_with_one_retry([=] { return NICInitializeAdapter(pAd); }));
    // Reception must work before the start: the access point scans for neighbouring access points to choose its channel
    // width.
    const Status opened = run_on_each_band(pAd, [pAd](u8 band) {
        const Status switched = send_with_one_retry([=] { return QlATESetMacTxRx(pAd, ATE_MAC_TXRX, TRUE, band); });
        return first_failure(switched, send_with_one_retry([=] { return QlATEInitCCK_OFDM_Path(pAd, band); }));
    });
    status = first_failure(status, opened);
    APStartUp(pAd);
    resume_tx_queues(pAd);
    status = first_failure(status, set_firmware_test_mode_enabled(pAd, false));
    MlmePeriodicStart(pAd);
    start_beamforming(pAd);
    MlmeWakeUp(pAd);
    return first_failure(status, are_bsses_accepted_by_fw(pAd, RF_CAP_2G | RF_CAP_5G) ? STATUS_OK : STATUS_FAIL);
}

// Undoes a failed start of the test mode, and leaves the access point running. Ignores failures of its steps, because
// QL_ATEStart() returns the failure of the start. stopped: true if the start had already called
// stop_access_point_for_test().
void undo_failed_start(VSMP_ADAPTER *pAd, bool stopped)
{
    if (stopped) {
        ignore_failure(ate_clean_up_test(pAd));
        mark_test_mode_off(pAd);
        ignore_failure(restart_access_point_after_test(pAd));
        return;
    }
    // The access point still runs, and uses its radios and stations. ate_clean_up_test() would switch off or release
    // them, so only the changes that the start has made so far are undone.
    ignore_failure(restore_registers(pAd));
    for (ATE_BAND_INFO &band : pAd->ATECtrl.Band)
        free_band_buffers(pAd, &band);
    mark_test_mode_off(pAd);
    ignore_failure(set_firmware_test_mode_enabled(pAd, false));
    start_beamforming(pAd);
}

} // namespace

void mark_test_mode_off(VSMP_ADAPTER *pAd)
{
    for (ATE_BAND_INFO &band : pAd->ATECtrl.Band)
        band.Mode = ATE_MODE_BIT_STOP;
    flags_clear(&pAd->Flags, fVSMP_ADAPTER_TEST_MODE);
}

Status ate_stop_tx_and_rx(VSMP_ADAPTER *pAd, u8 band)
{
    Status status = ate_stop_continuous_tx_and_tone(pAd, band);
    status = first_failure(status, QL_MPSTxStop(pAd, band)); // stops test frames, and frees a multi-packet sequence
    return first_failure(status, send_with_one_retry([=] { return QL_ATEStopRx(pAd, band); }));
}

// Step of the clean-up after a test. Steps only run if the firmware runs. If a step fails, its name is logged, and the
// next steps still run.
struct END_STEP {
    const char *name;
    Status (*step)(VSMP_ADAPTER *, u8 band);
};
static constexpr END_STEP kEndCardSteps[] = {
    {"stop frames",
     [](VSMP_ADAPTER *pAd, u8) {
         return ate_running(pAd) ? run_on_each_band(pAd, [pAd](u8 band) { return ate_stop_tx_and_rx(pAd, band); })
                                 : STATUS_OK;
     }},
    {"restore registers", [](VSMP_ADAPTER *pAd, u8) { return restore_registers(pAd); }},
    {"restore receive filters and timing",
     [](VSMP_ADAPTER *pAd, u8) {
         return run_on_each_band(pAd, [pAd](u8 band) { return restore_rx_filter_and_timing(pAd, band); });
     }},
    {"close stations and BSSs", [](VSMP_ADAPTER *pAd, u8) { return close_test_stations_and_bsses(pAd); }},
};
static constexpr END_STEP kEndBandSteps[] = {
    {"switch the radio off", restore_radio_state},
    {"release the radio", release_radio},
};

// Runs all steps, and returns the first failure. Steps for the whole card ignore "band".
static Status run_end_steps(VSMP_ADAPTER *pAd, std::span<const END_STEP> steps, u8 band)
{
    Status status = STATUS_OK;
    for (const END_STEP &row : steps) {
        const Status result = row.step(pAd, band);
        if (result != STATUS_OK)
            LOG(LOG_BF, LOG_ERROR, "end of test: \"%s\" failed, ret:%d\n", row.name, result);
        status = first_failure(status, result);
    }
    return status;
}

Status ate_clean_up_test(VSMP_ADAPTER *pAd)
{
    stop_ate_tx_thread(pAd); // the thread may still be using what is freed below
    Status status = has_loopback_stopped_firmware(pAd) ? STATUS_OK : run_end_steps(pAd, kEndCardSteps, 0);
    fast_path_drop_mgmt_frames_of_kind(pAd, PKT_KIND_TEST);
    QL_ATEReleaseLogDump(pAd);
    for (u8 band = 0; band < HDEV_BAND_NUM; band++) {
        end_and_free_mps_sequence(pAd, band);
        if (!has_loopback_stopped_firmware(pAd)) // if the firmware is stopped, the card's next open releases the radio
            status = first_failure(status, run_end_steps(pAd, kEndBandSteps, band));
        free_band_buffers(pAd, &pAd->ATECtrl.Band[band]);
    }
    return status;
}

Status QL_ATEStart(VSMP_ADAPTER *pAd)
{
    const s8 band = QL_ATEGetBandIdxByIf(pAd);
    if (band < 0 || has_loopback_stopped_firmware(pAd)) {
        LOG(LOG_BF, LOG_ERROR, "%s cannot get band_idx:%u\n", __func__, band);
        LOG(LOG_BF, LOG_ERROR, "%s if init fail, ret:%d\n", __func__, STATUS_FAIL);
        return STATUS_FAIL;
    }
    Status status = QL_ATELowPower(pAd, FALSE); // a test may have left the card in low power
    if (status == STATUS_OK)
        status = set_firmware_test_mode_enabled(pAd, true);
    // Stops sounding. A failure does no harm: the test disconnects the access point's stations, so no station is left
    // that could be sounded.
    ignore_failure(ql_Trigger_Sounding_Packet(pAd, FALSE, 0, 0, 0, nullptr));
    if (ate_running(pAd)) {
        status = first_failure(status, run_on_each_band(pAd, [pAd](u8 each) { return ate_stop_tx_and_rx(pAd, each); }));
        fast_path_drop_mgmt_frames_of_kind(pAd, PKT_KIND_TEST);
        status = first_failure(status, restore_frequency_registers(pAd));
    } else {
        if (status == STATUS_OK)
            status = init_test_and_tx_thread(pAd);
        const bool stops = status == STATUS_OK;
        if (stops)
            status = stop_access_point_for_test(pAd);
        if (status != STATUS_OK) {
            LOG(LOG_BF, LOG_ERROR, "%s initial value fail, ret:%d\n", __func__, status);
            undo_failed_start(pAd, stops);
            return status;
        }
    }
    mark_test_mode_on(pAd);
    LOG(LOG_BF, LOG_TRACE, "%s, wdev_idx:%u\n", __func__, pAd->ATECtrl.Band[band].wdev_idx);
    return status;
}

Status QL_ATEStop(VSMP_ADAPTER *pAd)
{
    if (!ate_running(pAd)) {
        LOG(LOG_BF, LOG_TRACE, "%s ATE has already stopped ret:%d\n", __func__, 0);
        mark_test_mode_off(pAd);
        return STATUS_OK;
    }
    Status status = has_loopback_stopped_firmware(pAd) ? STATUS_FAIL : QL_ATELowPower(pAd, FALSE);
    if (status == STATUS_OK)
        status = stop_rf_test(pAd);
    // The test only ends when no carrier or tone is left: it would disturb the access point, and no later command could
    // stop it.
    if (status == STATUS_OK)
        status = run_on_each_band(pAd, [pAd](u8 band) { return ate_stop_continuous_tx_and_tone(pAd, band); });
    if (status != STATUS_OK) {
        LOG(LOG_BF, LOG_ERROR, "%s if stop fail, ret:%d\n", __func__, status);
        return status;
    }
    status = ate_clean_up_test(pAd);
    mark_test_mode_off(pAd);
    status = first_failure(status, restart_access_point_after_test(pAd));
    if (status != STATUS_OK)
        LOG(LOG_BF, LOG_ERROR, "%s if stop fail, ret:%d\n", __func__, status);
    return status;
}

// --- MAC addresses, BSSs and stations that tests add to the firmware -----------------------------------------------
void ate_mark_own_mac_for_cleanup(VSMP_ADAPTER *pAd, u8 band, u8 omac_idx)
{
    if (band < HDEV_BAND_NUM && omac_idx < 64)
        pAd->ATECtrl.Band[band].OwnMacs |= u64(1) << omac_idx;
}

void ate_mark_bss_for_cleanup(VSMP_ADAPTER *pAd, u8 bss_idx)
{
    if (bss_idx < 64)
        pAd->ATECtrl.TestBsses |= u64(1) << bss_idx;
}

void ate_mark_station_for_cleanup(VSMP_ADAPTER *pAd, u8 wcid)
{
    if (wcid < MAX_LEN_OF_MAC_TABLE)
        OS_SET_BIT(wcid, pAd->ATECtrl.Stations);
}
