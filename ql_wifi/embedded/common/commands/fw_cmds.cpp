// Private commands for factories and developers: watchdogs, firmware processors, calibration, temperature and radio.
#include "ql_wifi/embedded/ap/ap.h"
#include "ql_wifi/embedded/ap/ap_restart.h"
#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/embedded/common/commands/request_target.h"
#include "ql_wifi/embedded/common/rings/dma_watchdog.h"
#include "ql_wifi/embedded/common/rings/ring_memory.h"
#include "ql_wifi/embedded/common/tasks/mlme_periodic.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_mac.h"
#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mac/tmr.h"
#include "ql_wifi/mcu/cmd_cr4.h"
#include "ql_wifi/mcu/cmd_debug.h"
#include "ql_wifi/mcu/cmd_radio.h"
#include "ql_wifi/mcu/cmd_rf_test.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/private_commands.h"

#include <cstring>

namespace {

#define PRINT(...) LOG(LOG_CFG, LOG_OFF, __VA_ARGS__)
#define PRINT_PIECE(...) LOG_PIECE(LOG_CFG, LOG_OFF, __VA_ARGS__)

// --- timing measurement and DMA watchdogs ---------------------------------------------------------------------------
bool setTmrVerProc(VSMP_ADAPTER *pAd, char *value)
{
    constexpr u8 newest = 2;
    const u8 version = u8(parse_number(value));
    if (version > newest) {
        LOG(LOG_ANY, LOG_ERROR, "%s: wrong setting %d, remain default %d!!\n", __func__, version, pAd->chipCap.TmrVer);
        return false;
    }
    if (!is_e3(pAd) || version == newest) {
        LOG(LOG_ANY, LOG_ERROR, "%s: only support TMR_VER 1.0!!\n", __func__);
        return true;
    }
    pAd->chipCap.TmrVer = version;
    LOG(LOG_ANY, LOG_ERROR, "%s: set to TMR_VER:%d!!\n", __func__, version);
    return true;
}

bool setTmrEnableProc(VSMP_ADAPTER *pAd, char *value)
{
    constexpr u8 responder = 2;
    const u8 role = u8(parse_number(value));
    if (role > responder) {
        LOG(LOG_ANY, LOG_ERROR, "%s: enable is incorrect!!\n", __func__);
        return false;
    }
    return TmrCtrl(pAd, role) == STATUS_OK;
}

bool Set_PDMAWatchDog_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const s32 action = parse_number(value);
    if (action == 0 || action == 1)
        pAd->PDMAMonitorEn = u8(action);
    else if (action == 2)
        PDMAResetAndRecovery(pAd);
    else if (action == 3 || action == 4)
        pAd->PDMAWatchDogDbg = action == 4;
    else
        return false;
    return true;
}

bool SetPSEWatchDog_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const s32 action = parse_number(value);
    if (action == 0 || action == 1)
        pAd->PSEMonitorEn = u8(action);
    else if (action == 2)
        PSEResetAndRecovery(pAd);
    else if (action == 3)
        DumpPseInfo(pAd);
    else
        return false;
    return true;
}

// --- firmware processors --------------------------------------------------------------------------------------------
template <auto Send>
bool run_cr4_command(VSMP_ADAPTER *pAd, char *value)
{
    PRINT(":%s: arg = %s\n", __func__, value);
    if (!*value) {
        PRINT(":%s: Invalid parameters\n", __func__);
        return false;
    }
    return Send(pAd, u32(os_str_tol(value, nullptr, 16))) == STATUS_OK;
}
Status query_cr4(VSMP_ADAPTER *pAd, u32 option) { return QlCmdCr4Query(pAd, option, 0, 0); }

bool set_cr4_set(VSMP_ADAPTER *pAd, char *value)
{
    s32 arg[3];
    PRINT(":%s: arg = %s\n", __func__, value);
    if (parse_number_list(value, arg, ":", 16) < std::size(arg)) {
        PRINT(":%s: Invalid parameters\n", __func__);
        return false;
    }
    PRINT("%s: arg0 = 0x%x, arg1 = 0x%x, arg2 = 0x%x\n", __func__, arg[0], arg[1], arg[2]);
    return QlCmdCr4Set(pAd, u32(arg[0]), u32(arg[1]), u32(arg[2])) == STATUS_OK;
}

bool set_fw_log(VSMP_ADAPTER *pAd, char *value)
{
    s32 arg[2];
    PRINT(":%s: arg = %s\n", __func__, value);
    if (parse_number_list(value, arg, ":") < std::size(arg)) {
        PRINT(":%s: Invalid parameters\n", __func__);
        return false;
    }
    const u32 dest = u32(arg[0]), type = u32(arg[1]);
    if (dest > 2) {
        PRINT(":%s: Unknown Mcu Dest = %d, Log Type = %d\n", __func__, dest, type);
        return false;
    }
    LOG(LOG_CFG, LOG_ERROR, ":%s: Mcu Dest = %s, Log Type = %s\n", __func__, dest ? "HOST2CR4" : "HOST2N9",
        type == 0   ? "Disable MCU Log Message"
        : type == 1 ? "Print MCU Log to UART"
                    : "Send MCU log by Event");
    return QlCmdFwLog2Host(pAd, u8(dest), type) == STATUS_OK;
}

// Sends an extended command to the firmware: "1E:00A0FF" has the ID 0x1E and the payload 00 A0 FF. Always returns
// false, because tools expect this.
template <u8 Set>
bool send_raw_mcu_command(VSMP_ADAPTER *pAd, char *text)
{
    u8 id, payload[512];
    if (std::strlen(text) < 3 || text[2] != ':')
        return false;
    text[2] = 0;
    const u32 length = read_hex_bytes(text + 3, payload);
    if (read_hex_bytes(text, {&id, 1}) != 1 || (text[3] && !length))
        return false;
    PRINT(Set ? "=======Set_FwCmd==========\n" : "=======Get_FwCmd==========\n");
    PRINT_PIECE("EID= 0x%x, CMD[%d] = ", id, length);
    for (u32 i = 0; i < length; i++)
        PRINT_PIECE("0x%x ", payload[i]);
    PRINT_PIECE("\n");
    QlCmdSendRaw(pAd, id, {payload, length}, Set);
    return false;
}

// --- calibration and temperature ------------------------------------------------------------------------------------
bool set_re_calibration(VSMP_ADAPTER *pAd, char *value)
{
    static constexpr struct {
        s32 item;
        u32 mask;
        const char *text;
    } items[] = {
        {0, 0x1, ":%s: RC_CAL\n"},       {1, 0x2, ":%s: RX_RSSI_DCOC_CAL\n"}, {2, 0x4, ":%s: RX_DCOC_CAL\n"},
        {5, 0x20, ":%s: RX_FIIQ_CAL\n"}, {6, 0x40, ":%s: RX_FDIQ_CAL\n"},     {7, 0x80, ":%s: TX_DPD_LINK\n"},
        {8, 0x100, ":%s: TX_LPFG\n"},    {9, 0x200, ":%s: TX_DCIQC\n"},       {10, 0x400, ":%s: TX_IQM\n"},
        {11, 0x800, ":%s: TX_PGA\n"},    {12, 0x80000000, ":%s: CAL_ALL\n"},
    };
    s32 arg[2]; // band, calibration item
    PRINT(":%s: arg = %s\n", __func__, value);
    if (parse_number_list(value, arg, ":") < std::size(arg)) {
        PRINT(":%s: Invalid parameters\n", __func__);
        return false;
    }
    if (arg[0] < 0 || arg[0] > 1) {
        PRINT(":%s: Unknown BandIdx = %d\n", __func__, arg[0]);
        return false;
    }
    for (const auto &row : items) {
        if (row.item != arg[1])
            continue;
        PRINT(":%s: BandIdx: %d, CalItem: %d\n", __func__, arg[0], arg[1]);
        PRINT(row.text, __func__);
        return QlCmdDoCalibration(pAd, 1, row.mask, u8(arg[0])) == STATUS_OK;
    }
    PRINT(":%s: Unknown CalItem = %d\n", __func__, arg[1]);
    return false;
}

bool Set_themal_sensor(VSMP_ADAPTER *pAd, char *value)
{
    const s32 action = parse_number(value);
    u32 result;
    if (action < 0 || action > 1) {
        PRINT("%s: 0: get temperature; 1: get adc\n", __func__);
        return false;
    }
    return QlCmdGetThermalSensorResult(pAd, u8(action), &result) == STATUS_OK;
}

bool set_thermal_protection_criteria_proc(VSMP_ADAPTER *pAd, char *value)
{
    constexpr const char *names[] = {"h_en-", "h_th-", "l_en-", "l_th-", "REC_T-", "RFOFF_en-", "RFOFF_th-", "Type-"};
    s32 arg[std::size(names)];
    const char *rest = value;
    for (u32 i = 0; i < std::size(names); i++) {
        rest = std::strstr(rest, names[i]);
        if (!rest) {
            PRINT("iwpriv vn0 set tpc=h_en-[0/1]:h_th-[n]:l_en-[0/1]:l_th-[n]:REC_T-[n]:RFOFF_en-[0/1]:RFOFF_th-[n]\n");
            return false;
        }
        rest += std::strlen(names[i]);
        arg[i] = parse_number(rest);
    }
    PRINT("%s: high_en=%d, high_thd = %d, low_en = %d, low_thd = %d, rec_timer = %d, RFOFF_en = %d, RFOFF_th = %d, "
          "Type = %s\n",
          __func__, arg[0], arg[1], arg[2], arg[3], arg[4], arg[5], arg[6], arg[7] ? "Duty Cycle" : "TxStream");
    return AsicThermalProtect(pAd, u8(arg[0]), s8(arg[1]), u8(arg[2]), s8(arg[3]), u32(arg[4]), u8(arg[5]), s8(arg[6]),
                              u8(arg[7])) == STATUS_OK;
}

bool set_thermal_protection_admin_ctrl_duty_proc(VSMP_ADAPTER *pAd, char *value)
{
    s32 given[4];
    if (parse_number_list(value, given) < std::size(given)) {
        PRINT("iwpriv vn0 set tpc_duty=Lv0Duty-Lv1Duty-Lv2Duty-Lv3Duty\n");
        return false;
    }
    const u32 duty[] = {u32(given[0]), u32(given[1]), u32(given[2]), u32(given[3])};
    if (duty[0] > 100) {
        PRINT("Parameters error! Lv0Duty > 100\n");
        return false;
    }
    for (u32 i = 1; i < std::size(duty); i++) {
        if (duty[i] > duty[i - 1]) {
            PRINT("Parameters error! Lv%dDuty > Lv%dDuty", i, i - 1);
            return false;
        }
    }
    return AsicThermalProtectAdmitDuty(pAd, duty[0], duty[1], duty[2], duty[3]) == STATUS_OK;
}

// --- registers outside the register window --------------------------------------------------------------------------
bool dump_cr4_pdma_debug_probe(VSMP_ADAPTER *pAd, char *)
{
    constexpr u32 base = 0x82000000, control = base + 0x400, result = base + 0x404, select = base + 0x408;
    constexpr struct {
        u32 low, high;
        const char *title;
    } engines[] = {{0x201, 0x403, "======= CR4 PDMA1"}, {0x605, 0x807, "======== CR4 PDMA2"}};
    if (!is_ql5290(pAd))
        return false;
    const RemapWindow window(pAd, RemapWindow::Window1, base);
    for (u32 engine = 0; engine < std::size(engines); engine++) {
        PRINT("%s: %s Debug Probe ========\n", __func__, engines[engine].title);
        for (u32 i = 0; i <= 16; i++) {
            window.write(select, i * 256 + i);
            window.write(control, engines[engine].low);
            const u32 low = window.read(result);
            window.write(control, engines[engine].high);
            PRINT("cr4_dbg_pdma%d_%u: 0x%x\n", engine + 1, i, (window.read(result) << 16) + (low & 0xFFFF));
        }
    }
    return true;
}

} // namespace

bool set_band_radio_enabled(VSMP_ADAPTER *pAd, WDEV *wdev, u8 wanted)
{
    const RestartLock turn(pAd);
    constexpr const char *who = "Set_RadioOn_Proc";
    // A running factory test must keep the radio state that is set here. With RadioWasOff, the test would switch the
    // radio off at its end.
    pAd->ATECtrl.Band[HcGetBandByWdev(wdev)].RadioWasOff = FALSE;
    // With "RadioOn=2", the steps below also run for a radio that is on.
    if (wanted == !IsHcRadioCurStatOffByChannel(pAd, wdev->channel)) {
        LOG(LOG_CFG, LOG_ERROR, "==>%s (%s) equal to current state, ignore!!! (wdev_idx %d)\n", who,
            wanted ? "ON" : "OFF", wdev->wdev_idx);
        return true;
    }
    const u8 rf = wmode_2_rfic(wdev->PhyMode);
    if (!wanted) {
        finish_announced_channel_switch(pAd, wdev);
        APStopByRf(pAd, rf);
        if (MlmeRadioOff(pAd, wdev) == STATUS_OK) {
            LOG(LOG_CFG, LOG_TRACE, "==>%s (OFF)\n", who);
            return true;
        }
    }
    // MlmeRadioOn() also runs if the radio could not be switched off.
    const bool is_on = MlmeRadioOn(pAd, wdev) == STATUS_OK;
    LOG(LOG_CFG, LOG_TRACE, "==>%s (ON)\n", who);
    APStartUpByRf(pAd, rf);
    return are_bsses_accepted_by_fw(pAd, rf) && is_on && wanted;
}

static bool Set_RadioOn_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const u8 wanted = u8(parse_number(value));
    WDEV *wdev = wdev_of_request(pAd);
    if (wdev && wdev->if_up_down_state)
        return set_band_radio_enabled(pAd, wdev, wanted);
    LOG(LOG_CFG, LOG_ERROR, "==>%s (%s) but IF is done, ignore!!! (wdev_idx %d)\n", __func__, wanted ? "ON" : "OFF",
        wdev ? wdev->wdev_idx : -1);
    return false;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"TmrVer", setTmrVerProc},
    {"TmrEnable", setTmrEnableProc},
    {"pdma_dbg", Set_PDMAWatchDog_Proc},
    {"pse_dbg", SetPSEWatchDog_Proc},
    {"cr4_query", run_cr4_command<query_cr4>},
    {"cr4_set", set_cr4_set},
    {"cr4_capability", run_cr4_command<QlCmdCr4Capability>},
    {"cr4_debug", run_cr4_command<QlCmdCr4Debug>},
    {"fwlog", set_fw_log},
    {"fwset", send_raw_mcu_command<1>},
    {"fwget", send_raw_mcu_command<0>},
    {"ReCal", set_re_calibration},
    {"get_thermal_sensor", Set_themal_sensor},
    {"tpc", set_thermal_protection_criteria_proc},
    {"tpc_duty", set_thermal_protection_admin_ctrl_duty_proc},
    {"RadioOn", Set_RadioOn_Proc},
};
static constexpr PRIV_CMD_ENTRY kShow[] = {{"cr4_pdma_probe", dump_cr4_pdma_debug_probe, CMD_FOR_ANY, CMD_NEEDS_ADMIN}};
const COMMAND_FILE fw_cmds{.set = kSet, .show = kShow};
