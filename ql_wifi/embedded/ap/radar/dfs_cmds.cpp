// Private commands for DFS: they show its state, change its times, read radar pulses, and test the radar detectors. If
// a detector reports radar during a test, the band stays on its channel: DfsDetRateModeCheck() cancels the channel
// switch.
#include "ql_wifi/embedded/ap/radar/ap_channel_switch.h"
#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mcu/cmd_debug.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"

static bool uses_both_detectors(VSMP_ADAPTER *pAd)
{
    const s8 bw = HcGetBwByRf(pAd, RF_CAP_5G);
    return bw == BW_160 || bw == BW_8080;
}

// --- state of DFS ---------------------------------------------------------------------------------------------------
static bool Show_DfsChannel_Proc(VSMP_ADAPTER *pAd, char *)
{
    if (const u8 channel = HcGetChannelByRf(pAd, RF_CAP_5G))
        LOG(LOG_CFG, LOG_TRACE, "Channel num is %d\n", channel);
    else
        LOG(LOG_CFG, LOG_TRACE, "No 5G band channel\n");
    return true;
}

static bool Show_DfsBw_Proc(VSMP_ADAPTER *pAd, char *)
{
    LOG(LOG_CFG, LOG_TRACE, "Current Bw is %d\n", HcGetBwByRf(pAd, RF_CAP_5G));
    return true;
}

static bool Show_DfsRDMode_Proc(VSMP_ADAPTER *pAd, char *)
{
    LOG(LOG_CFG, LOG_TRACE, "RDMode is %d\n", pAd->Dot11_H.RDMode);
    return true;
}

static bool Show_DfsRegion_Proc(VSMP_ADAPTER *pAd, char *)
{
    LOG(LOG_CFG, LOG_TRACE, "RDD Region is %d\n", pAd->CommonCfg.RDRegion);
    return true;
}

static void show_non_occupancy_periods(const VSMP_ADAPTER *pAd)
{
    for (u32 i = 0; i < pAd->ChannelListNum; i++)
        LOG(LOG_CFG, LOG_TRACE, "DfsChannelList[%d].Channel = %d, DfsReq = %d, NonOccupancy = %d\n", i,
            pAd->ChannelList[i].Channel, pAd->ChannelList[i].DfsReq, pAd->ChannelList[i].NonOccupancy);
}

static bool Show_DfsNonOccupancy_Proc(VSMP_ADAPTER *pAd, char *)
{
    LOG(LOG_CFG, LOG_TRACE, "In Set_DfsNonOccupancyShow_Proc: \n");
    show_non_occupancy_periods(pAd);
    return true;
}

// --- CAC and non-occupancy times ------------------------------------------------------------------------------------
static bool Set_DfsNonOccupancy_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const u32 seconds = u32(parse_number(value));
    LOG(LOG_CFG, LOG_TRACE, "In Set_DfsNonOccupancyClean_Proc:\n");
    LOG(LOG_CFG, LOG_TRACE, "Set NOP as %ld.\n", seconds);
    for (u32 i = pAd->ChannelListNum2G; i < pAd->ChannelListNum; i++) // 2.4 GHz channels have no non-occupancy period
        pAd->ChannelList[i].NonOccupancy = u16(seconds);
    if (!seconds)
        os_zero_mem(pAd->NonOccupancyByChannel, sizeof pAd->NonOccupancyByChannel);
    LOG(LOG_CFG, LOG_TRACE, "After Set_DfsNonOccupancyClean_Proc:\n");
    show_non_occupancy_periods(pAd);
    return true;
}

static bool Set_CacTime_Proc(VSMP_ADAPTER *pAd, char *value)
{
    LOG(LOG_CFG, LOG_TRACE, "In Set_ByPassCac_Proc\n");
    pAd->Dot11_H.ChMovingTime = u16(parse_number(value));
    return true;
}

static bool Set_DfsZeroWaitCacTime_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const u8 minutes = pAd->DfsParameter.DfsZeroWaitCacTime = u8(parse_number(value));
    LOG(LOG_CFG, LOG_TRACE, "[%s]CacTime=%d/%d\n", __func__, minutes, minutes);
    return true;
}

// --- tests of the radar detectors -----------------------------------------------------------------------------------
static bool Simulate_RadarReport_Proc(VSMP_ADAPTER *pAd, char *value)
{
    WrapDfsRddReportHandle(pAd, u8(parse_number(value)));
    return true;
}

// Restarts the detector in the test mode "control". False: the firmware refused a command, and the remaining commands
// were not sent.
static bool start_detector_test(VSMP_ADAPTER *pAd, u8 detector, u8 control)
{
    for (const u8 step : {u8(RDD_CTRL_STOP), u8(RDD_CTRL_START), control})
        if (qlRddControl(pAd, step, detector, 0) != STATUS_OK)
            return false;
    return true;
}

static bool Start_RadarDetectTest_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const u32 test = u32(parse_number(value));
    LOG(LOG_CFG, LOG_TRACE, "In Set_RadarDetectStart_Proc: \n");
    if (test > 5)
        return true;
    // Completes an announced channel switch at once: the test would cancel a switch that radar has caused.
    if (is_channel_switch_announced(pAd))
        Dot11HCntDownTimeoutAction(pAd);
    const u8 control = test < 3 ? RDD_CTRL_TEST_MODE_A : RDD_CTRL_TEST_MODE_B;
    const u8 mode = u8(test % 3 + 1); // 1: detector 0, 2: detector 1, 3: both
    const bool second = mode == 2 || (mode == 3 && uses_both_detectors(pAd));
    if (mode == 3 && !second)
        LOG(LOG_CFG, LOG_TRACE, "In Set_RadarDetectStart_Proc: Bandwidth not 80+80 or 160\n");
    if ((mode != 2 && !start_detector_test(pAd, 0, control)) || (second && !start_detector_test(pAd, 1, control))) {
        restart_detectors(pAd); // the detectors return to normal operation
        return false;
    }
    pAd->DfsParameter.DetRateMode = mode;
    return true;
}

static bool Stop_RadarDetectTest_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const u32 which = u32(parse_number(value));
    LOG(LOG_CFG, LOG_TRACE, "In Set_RadarDetectStop_Proc: \n");
    if (which > 2)
        return true;
    if (which != 1 && qlRddControl(pAd, RDD_CTRL_STOP, 0, 0) != STATUS_OK)
        return false;
    if (which == 1 || (which == 2 && uses_both_detectors(pAd))) {
        if (qlRddControl(pAd, RDD_CTRL_STOP, 1, 0) != STATUS_OK)
            return false;
    } else if (which == 2) {
        LOG(LOG_CFG, LOG_TRACE, "In Set_RadarDetectStop_Proc: Bandwidth not 80+80 or 160\n");
    }
    pAd->DfsParameter.DetRateMode = 0; // from now on, the band again leaves its channel after a radar report
    restart_detectors(pAd);
    return true;
}

bool DfsDetRateModeCheck(VSMP_ADAPTER *pAd, u8 mode)
{
    DFS_PARAMETERS &dfs = pAd->DfsParameter;
    const u8 tested = dfs.DetRateMode;
    if (tested < 1 || tested > 3)
        return false;
    if (dfs.dbdc_mode) {
        if (tested & 2)
            dfs.DfsChBand[0] = TRUE;
    } else {
        for (u32 segment = 0; segment < 2; segment++)
            if (tested >> segment & 1)
                dfs.DfsChBand[segment] = TRUE;
    }
    HcUpdateChannel(pAd, pAd->Dot11_H.OrgCh);
    pAd->Dot11_H.RDMode = mode;
    remove_channel_switch_announcement(pAd);
    return true;
}

// --- radar pulses ---------------------------------------------------------------------------------------------------
static bool Start_DfsPulseMeasurement_Proc(VSMP_ADAPTER *pAd, char *)
{
    LOG(LOG_CFG, LOG_TRACE, "In Set_DfsPulseInfoShow_Proc: \n");
    u8 &on = pAd->DfsParameter.PulseDbgMode;
    const u8 before = on;
    on = TRUE; // Set before the command is sent, so that no other thread starts the detectors meanwhile.
    if (qlRddControl(pAd, RDD_CTRL_PULSE_MODE, band_of_5g_radio(pAd), 0) == STATUS_OK)
        return true;
    on = before;
    return false;
}

// Requests the recorded pulses, which the firmware sends as log text. Then begins a CAC of 5 s, and starts the radar
// detectors unless they are running. This also happens if the firmware refused the request.
static bool Read_DfsPulsesAndRestart_Proc(VSMP_ADAPTER *pAd, char *)
{
    constexpr u8 n9 = 0, off = 0, to_host = 2;
    constexpr u16 short_check = 5;
    LOG(LOG_CFG, LOG_TRACE, "In Set_DfsPulseInfoRead_Proc: \n");
    pAd->DfsParameter.PulseDbgMode = FALSE;
    const bool read = QlCmdFwLog2Host(pAd, n9, to_host) == STATUS_OK &&
                      qlRddControl(pAd, RDD_CTRL_PULSE_READ, band_of_5g_radio(pAd), 0) == STATUS_OK;
    // A refused command only means that the firmware keeps sending its log.
    ignore_failure(QlCmdFwLog2Host(pAd, n9, off));
    // Without IEEE80211H, nothing would end RD_SILENCE_MODE.
    if (pAd->CommonCfg.IEEE80211H && pAd->Dot11_H.RDMode == RD_NORMAL_MODE) {
        pAd->Dot11_H.RDMode = RD_SILENCE_MODE;
        pAd->Dot11_H.ChMovingTime = short_check;
    }
    WrapDfsRadarDetectStart(pAd);
    return read;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"ShowDfsCh", Show_DfsChannel_Proc},
    {"ShowDfsBw", Show_DfsBw_Proc},
    {"ShowDfsRDMode", Show_DfsRDMode_Proc},
    {"ShowDfsRegion", Show_DfsRegion_Proc},
    {"RadarDetectStart", Start_RadarDetectTest_Proc},
    {"RadarDetectStop", Stop_RadarDetectTest_Proc},
    {"ByPassCac", Set_CacTime_Proc},
    {"ShowDfsNOP", Show_DfsNonOccupancy_Proc},
    {"DfsNOPClean", Set_DfsNonOccupancy_Proc},
    {"RDDReport", Simulate_RadarReport_Proc},
    {"DfsPulseDBG", Start_DfsPulseMeasurement_Proc},
    {"DfsPulseRead", Read_DfsPulsesAndRestart_Proc},
    {"DfsZeroWaitCacTime", Set_DfsZeroWaitCacTime_Proc},
};
const COMMAND_FILE dfs_cmds{.set = kSet};
