// Private commands for developers. They print versions, settings, registers and tables, and switch single features of
// the firmware.
#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/commands/driver_version.h"
#include "ql_wifi/embedded/common/commands/value_cmds.h"
#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/asic/cmm_phy.h"
#include "ql_wifi/hw_ctrl/radio/cal_cache.h"
#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mcu/cmd_calibration.h"
#include "ql_wifi/mcu/cmd_cr4.h"
#include "ql_wifi/mcu/cmd_mac.h"
#include "ql_wifi/mcu/cmd_register.h"
#include "ql_wifi/mcu/fw_debugger.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/os/linux/timer.h"
#include "ql_wifi/records/private_commands.h"

namespace {

#define PRINT(...) LOG(LOG_CFG, LOG_OFF, __VA_ARGS__)

// --- commands of "show" ---------------------------------------------------------------------------------------------
bool Show_DriverInfo_Proc(VSMP_ADAPTER *pAd, char *)
{
    PRINT("driver version: %s .\n", DRIVER_VERSION);
    log_firmware_versions(pAd);
    return true;
}

bool Show_RAInfo_Proc(VSMP_ADAPTER *pAd, char *)
{
    const COMMON_CONFIG &cfg = pAd->CommonCfg;
    const struct {
        const char *text;
        u32 value;
    } rows[] = {
        {"ITxBfEn: %d\n", cfg.ITxBfEn},
        {"ITxBfTimeout: %ld\n", cfg.ITxBfTimeout},
        {"ETxBfTimeout: %ld\n", cfg.ETxBfTimeout},
        {"ETxBfEnCond: %ld\n", cfg.ETxBfEnCond},
        {"ETxBfNoncompress: %d\n", cfg.ETxBfNoncompress},
        {"ETxBfIncapable: %d\n", cfg.ETxBfIncapable},
    };
    for (const auto &row : rows)
        PRINT(row.text, row.value);
    return true;
}

bool Show_MbssInfo_Display_Proc(VSMP_ADAPTER *pAd, char *)
{
    char *names = wmode_2_str(HcGetPhyModeByRf(pAd, RF_CAP_2G));
    LOG(LOG_CFG, LOG_ERROR, "\n\tBSS Idx\t\tPhy Mode\n");
    LOG(LOG_CFG, LOG_ERROR, "\t2.4G Band MAX\t%s\n", names ? names : "");
    os_free_mem(names);
    for (u32 i = 0; i < pAd->ApCfg.BssidNum; i++) {
        names = wmode_2_str(pAd->ApCfg.MBSSID[i].wdev.PhyMode);
        LOG(LOG_CFG, LOG_ERROR, "\t%d\t\t%s\n", i, names ? names : "");
        os_free_mem(names);
    }
    return true;
}

bool ShowPDMAProc(VSMP_ADAPTER *pAd, char *)
{
    PdmaInfoDump(pAd);
    return true;
}

bool show_pwr_info(VSMP_ADAPTER *, char *) { return false; } // this chip does not report its power

bool ShowBBPInfo(VSMP_ADAPTER *pAd, char *)
{
    ShowAllBBP(pAd);
    return true;
}

bool ShowRFInfo(VSMP_ADAPTER *pAd, char *) // prints the registers, but always returns false: scripts rely on this
{
    ShowAllRF(pAd);
    return false;
}

bool ShowWifiInterruptCntProc(VSMP_ADAPTER *pAd, char *)
{
    for (u8 band = 0; band < HDEV_BAND_NUM; band++) {
        u32 count = 0;
        if (QlCmdGetWifiInterruptCnt(pAd, band, 1, 15, &count) != STATUS_OK)
            return false;
        PRINT("Band %u:%s = %u\n", band, "Wifi Abnormal counter", count);
    }
    return true;
}

// --- commands of "set" that print tables ----------------------------------------------------------------------------
bool set_dump_rx_ba_scoreboard_proc(VSMP_ADAPTER *pAd, char *)
{
    for (const WDEV *wdev : pAd->wdev_list)
        if (wdev && wdev->rx_tracking.last_wcid != WCID_NONE)
            LOG(LOG_CFG, LOG_ERROR, "wdev idx:%d, wdev_type:%x ,TriggerNum = %d\n", wdev->wdev_idx, wdev->wdev_type,
                wdev->rx_tracking.switch_count);
    return true;
}

bool set_dump_sta_rec_history_proc(VSMP_ADAPTER *pAd, char *)
{
    log_args<log_line>(LOG_ANY, LOG_OFF, "StaRecHistory: total send %d times\n", pAd->StaRecTotal);
    log_args<log_line>(LOG_ANY, LOG_OFF, "BssIdx:\t\tWlanIdx:\tCnctStat:\tMuarIdx:\tCnctType\tFeature:\n");
    for (u32 i = 0; i < std::min(pAd->StaRecTotal, STA_REC_HISTORY_NUM); i++) {
        const STA_REC_HISTORY &sent = pAd->StaRecHistory[i];
        log_args<log_line>(LOG_ANY, LOG_OFF, "%8d\t%8d\t%8d\t%8d\t%8d\t%8x\n", sent.BssIndex, sent.WlanIdx,
                           sent.ConnectionState, sent.MuarIdx, sent.ConnectionType, sent.EnableFeature);
    }
    return true;
}

bool Set_RLM_Cal_Cache_Debug_Proc(VSMP_ADAPTER *pAd, char *)
{
    if (!pAd->rlmCalCache)
        return false;
    rlmCalCacheStatus(pAd->rlmCalCache);
    rlmCalCacheDump(pAd->rlmCalCache);
    return true;
}

// --- commands of "set" that change a setting ------------------------------------------------------------------------
bool Set_BWF_Enable_Proc(VSMP_ADAPTER *pAd, char *value)
{
    return QlCmdSetBWFEnable(pAd, u8(parse_number(value))) == STATUS_OK;
}

bool Set_KtoFlash_Debug_Proc(VSMP_ADAPTER *pAd, char *value)
{
    pAd->KtoFlashDebug = parse_number(value) != 0;
    LOG(LOG_CFG, LOG_TRACE, "%s::(enable = %d)\n", __func__, pAd->KtoFlashDebug);
    return true;
}

bool Set_AggAdjWkr_Proc(VSMP_ADAPTER *pAd, char *value)
{
    pAd->TxAggAdjsut = u8(os_str_tol(value, nullptr, 16));
    LOG(LOG_ANY, LOG_OFF, "TxAggAdjsut = %u\n", pAd->TxAggAdjsut);
    return true;
}

bool Set_CutThrough_Proc(VSMP_ADAPTER *pAd, char *value)
{
    if (!pAd->PktTokenCtrl)
        return false;
    cut_through_set_mode(&pAd->PktTokenCtrl->CtMode, u32(parse_number(value)));
    PRINT("%s():Set CutThroughType as %d\n", __func__, cut_through_get_mode(&pAd->PktTokenCtrl->CtMode));
    return true;
}

bool Set_RDCE_Proc(VSMP_ADAPTER *pAd, char *value)
{
    s32 arg[3] = {}; // type, bandwidth, band
    const u32 found = parse_number_list(value, arg);
    LOG(LOG_CFG, LOG_ERROR, "%s():Type %d,BW %d,Band %d\n", __func__, arg[0], arg[1], arg[2]);
    if (found < std::size(arg)) {
        LOG(LOG_CFG, LOG_ERROR, "Format Error!\n");
        return false;
    }
    return QlCmdRDCE(pAd, u8(arg[0]), u8(arg[1]), u8(arg[2])) == STATUS_OK;
}

bool Set_BurstMode_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const u8 on = parse_number(value) == 1;
    pAd->CommonCfg.RaBurstMode = on;
    AsicSetVesnorBurstMode(pAd, on);
    LOG(LOG_CFG, LOG_TRACE, "%s ::%s\n", __func__, on ? "enabled" : "disabled");
    return true;
}

bool Set_RateAdaptInterval(VSMP_ADAPTER *pAd, char *value)
{
    LOG(LOG_CFG, LOG_TRACE, "%s():%s\n", __func__, value);
    const char *second = os_str_chr(value, ':');
    if (!second || second == value || !second[1])
        return false;
    const s32 interval = parse_number(value), fast = parse_number(second + 1);
    PRINT("%s():Set RateAdaptation TimeInterval as(%d:%d) ms\n", __func__, interval, fast);
    BhLock guard{pAd->MacTabLock}; // no tasklet or timer handler runs while the two intervals change
    pAd->RateAdaptInterval = u32(interval);
    pAd->QuickResponseInterval = u32(fast);
    if (pAd->QuickResponseRunning)
        VSMPCancelTimer(&pAd->Mlme.QuickResponseTimer, nullptr);
    pAd->QuickResponseRunning = FALSE;
    return true;
}

// value: "path-offset" reads a radio register, "path-offset-value" writes it.
bool SetRF(VSMP_ADAPTER *pAd, char *value)
{
    constexpr u32 by_command = 3;
    if (pAd->chipCap.rf_reg_access_type != by_command)
        return false;
    char *rest;
    const u32 path = u32(os_str_tol(value, &rest, 10));
    s32 number[2];
    const u32 found = rest != value && *rest == '-' ? parse_number_list(rest + 1, number, "-", 16) : 0;
    if (found == 0)
        return false;
    const u32 offset = u32(number[0]);
    u32 content;
    if ((found == 2 && QlCmdRFRegAccessWrite(pAd, path, offset, u32(number[1])) != STATUS_OK) ||
        QlCmdRFRegAccessRead(pAd, path, offset, &content) != STATUS_OK)
        return false;
    PRINT("%s():%d 0x%04x 0x%08x\n", "SetQLRF", path, offset, content);
    return true;
}

// Prints the beacon state of each BSS that sends beacons. All times are printed as 0, because the firmware sends the
// beacons and does not report when.
bool Set_AP_DumpTime_Proc(VSMP_ADAPTER *pAd, char *)
{
    constexpr u32 history = 5, unknown = 0;
    const auto print = [](const auto &...args) { log_args<log_line>(LOG_ANY, LOG_OFF, args...); };
    print("\n\t%-10s\t%-10s\n", "PreTBTTTime", "TBTTTime");
    print("%-10lu\t%-10lu\n", unknown, unknown);
    for (u32 i = 0; i < pAd->ApCfg.BssidNum; i++) {
        const WDEV &wdev = pAd->ApCfg.MBSSID[i].wdev;
        if (!BeaconTransmitRequired(pAd, &wdev))
            continue;
        print("\n%s:%d\tBcn_State:%d\t%-10s: %d\n", "Apidx", i, wdev.bcn_buf.bcn_state, "recover", unknown);
        print("\t%-10s\t%-10s\t%-10s\t%-10s\n", "WriteBcnRing", "BcnDmaDone", "TXS_TSF", "TXS_SN");
        for (u32 j = 0; j < history; j++)
            print("Idx[%d]:\t%-10lu\t%-10lu\t%-10lu\t%-10lu\n", j, unknown, unknown, unknown, unknown);
    }
    return true;
}

bool Show_TmrCalResult_Proc(VSMP_ADAPTER *pAd, char *)
{
    if (pAd->pTmrCtrlStruct)
        PRINT("%s(): TmrCalResult=0x%X\n", __func__, pAd->pTmrCtrlStruct->TOAECalibrationResult);
    else
        PRINT("%s(): (X) pTmrCtrlStruct is NULL\n", __func__);
    return true;
}

bool Set_MemDebug_Proc(VSMP_ADAPTER *, char *) { return true; } // does nothing; kept for scripts that use the command

constexpr PRIV_CMD_ENTRY kSet[] = {
    {"memdebug", Set_MemDebug_Proc},
    {"DumpRxSB", set_dump_rx_ba_scoreboard_proc},
    {"DumpStaRecHistory", set_dump_sta_rec_history_proc},
    {"rlm_cal_cache", Set_RLM_Cal_Cache_Debug_Proc},
    {"bwf", Set_BWF_Enable_Proc},
    {"ktoflash_debug", Set_KtoFlash_Debug_Proc},
    {"agg_adj_wkr", Set_AggAdjWkr_Proc},
    {"cut_through", Set_CutThrough_Proc},
    {"RDCE", Set_RDCE_Proc},
    {"BurstMode", Set_BurstMode_Proc},
    {"DumpTime", Set_AP_DumpTime_Proc},
    {"ra_interval", Set_RateAdaptInterval},
    {"rf", SetRF},
    {"VcoPeriod", run_setting_command<VALUE_ROW{
                      .field = &FirmwareSettings::VcoPeriod, .mask = 0xFF, .line = "VCO Period = %d seconds\n"}>},
};
constexpr PRIV_CMD_ENTRY kShow[] = {
    {"driverinfo", Show_DriverInfo_Proc},
    {"TmrCal", Show_TmrCalResult_Proc},
    {"fdbn9log", [](VSMP_ADAPTER *pAd, char *value) { return show_fdb_n9_log(pAd, value); }, CMD_FOR_ANY,
     CMD_NEEDS_ADMIN},
    {"fdbcr4log", [](VSMP_ADAPTER *pAd, char *value) { return show_fdb_cr4_log(pAd, value); }, CMD_FOR_ANY,
     CMD_NEEDS_ADMIN},
    {"rainfo", Show_RAInfo_Proc},
    {"mbss", Show_MbssInfo_Display_Proc},
    {"pdmainfo", ShowPDMAProc},
    {"pwrinfo", show_pwr_info},
    {"bbpinfo", ShowBBPInfo, CMD_FOR_ANY, CMD_NEEDS_ADMIN},
    {"rfinfo", ShowRFInfo},
    {"wfintcnt", ShowWifiInterruptCntProc},
};

} // namespace

const COMMAND_FILE diag_cmds{.set = kSet, .show = kShow};
