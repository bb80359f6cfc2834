#include "ql_wifi/embedded/common/commands/feature_ctrl.h"

#include "ql_wifi/embedded/common/commands/value_cmds.h"
#include "ql_wifi/embedded/tx_rx/rx_dispatch.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mcu/cmd_airtime.h"
#include "ql_wifi/mcu/cmd_offload.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/private_commands.h"

// --- random early drop (RED) and CP support in the firmware ---------------------------------------------------------
static bool set_random_early_drop_enabled(VSMP_ADAPTER *pAd, u32 on, const char *caller)
{
    const Status cr4 = QlCmdSetRedEnable(pAd, MCU_DEST_CR4, on), n9 = QlCmdSetRedEnable(pAd, MCU_DEST_N9, on);
    LOG(LOG_ANY, LOG_ERROR, "%s: set CR4/N9 RED Enable to %d.\n", caller, on);
    return cr4 == STATUS_OK && n9 == STATUS_OK;
}

static bool set_cp_mode(VSMP_ADAPTER *pAd, s32 mode, const char *caller)
{
    if (mode < 1 || mode > 3) {
        LOG(LOG_ANY, LOG_ERROR, "The Mode is invaild. Mode should be 1~3.\n");
        return false;
    }
    const Status status = QlCmdSetCPSEnable(pAd, MCU_DEST_CR4, u32(mode));
    LOG(LOG_ANY, LOG_ERROR, "%s: set CR4 CP_SUPPORT to Mode %d.\n", caller, mode);
    return status == STATUS_OK;
}

void red_is_enabled(VSMP_ADAPTER *pAd)
{
    if (pAd->red_en)
        set_random_early_drop_enabled(pAd, pAd->red_en, __func__);
}
void cp_support_is_enabled(VSMP_ADAPTER *pAd) { set_cp_mode(pAd, pAd->cp_support, __func__); }

static bool parse_number_in_range(const char *value, s32 least, s32 most, s32 *number)
{
    return parse_number_list(value, {number, 1}) == 1 && *number >= least && *number <= most;
}

static bool set_vow_red_en(VSMP_ADAPTER *pAd, char *value)
{
    s32 on;
    return parse_number_in_range(value, 0, 1, &on) && set_random_early_drop_enabled(pAd, u32(on), __func__);
}

template <auto Send>
static bool set_red_value(VSMP_ADAPTER *pAd, const char *value, s32 least, s32 most, const char *line,
                          const char *caller)
{
    s32 number;
    if (!parse_number_in_range(value, least, most, &number))
        return false;
    const Status status = Send(pAd, MCU_DEST_CR4, u32(number));
    LOG(LOG_ANY, LOG_ERROR, line, caller, number);
    return status == STATUS_OK;
}

static bool set_vow_red_target_delay(VSMP_ADAPTER *pAd, char *value)
{
    return set_red_value<QlCmdSetRedTargetDelay>(pAd, value, 1, 32767, "%s: set CR4 RED TARGET_DELAY to %d.\n",
                                                 __func__);
}

static bool set_vow_red_show_sta(VSMP_ADAPTER *pAd, char *value)
{
    return set_red_value<QlCmdSetRedShowSta>(pAd, value, 0, 127, "%s: set CR4 RED show sta to %d.\n", __func__);
}

static bool set_cp_support_en(VSMP_ADAPTER *pAd, char *value)
{
    s32 mode;
    return parse_number_list(value, {&mode, 1}) == 1 && set_cp_mode(pAd, mode, __func__);
}

static bool show_vow_red_info(VSMP_ADAPTER *pAd, char *)
{
    LOG(LOG_ANY, LOG_ERROR, "======== RED(per-STA Tail Drop) Information ========\n");
    LOG(LOG_ANY, LOG_ERROR, "RED Enbale: %d\n", pAd->red_en);
    return true;
}

// --- LEDs -----------------------------------------------------------------------------------------------------------
static bool Set_Led_Proc(VSMP_ADAPTER *pAd, char *value)
{
    s32 arg[8] = {}; // missing arguments are 0
    const u32 found = parse_number_list(value, arg);
    log_args<log_line>(LOG_ANY, LOG_OFF, "\n %s ==> arg = %s\n", __func__, value);
    log_args<log_line>(LOG_ANY, LOG_OFF, "\n%s\n", value);
    for (u32 i = 0; i < found; i++)
        log_args<log_line>(LOG_ANY, LOG_OFF, "%02x\n", arg[i]);
    return DuvozLedEnhanceOP(pAd, u8(arg[0]), u8(arg[1]), u8(arg[2]), u8(arg[3]), u8(arg[4]), u8(arg[5]), u8(arg[6]),
                             u8(arg[7])) == STATUS_OK;
}

// --- measurements and queue limits ----------------------------------------------------------------------------------
// Starts or stops the collection of channel condition numbers. value: 1 starts a collection, which ends after ten
// numbers. 0 ends it earlier.
static bool SetCNUpdate(VSMP_ADAPTER *pAd, char *value)
{
    const bool start = os_str_tol(value, nullptr, 10) != 0;
    if (start) {
        pAd->ConditionNumberCount = 0;
        for (s32 &condition_number : pAd->ConditionNumber)
            condition_number = -1;
    }
    set_channel_condition_reports_enabled(pAd, start);
    return true;
}

static bool Set_MibBucket_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const u8 on = u8(os_str_tol(value, nullptr, 10));
    for (u32 band = 0; band < HcGetAmountOfBand(pAd); band++)
        pAd->OneSecMibBucket.Enabled[band] = on;
    pAd->MibBucket.Enabled = on;
    return true;
}

static bool Set_PBC_Proc(VSMP_ADAPTER *pAd, char *value)
{
    s32 bounds[sizeof pAd->PbcUpBound / sizeof *pAd->PbcUpBound];
    const u32 found = parse_number_list(value, bounds, ":");
    LOG(LOG_CFG, LOG_OFF, "Set PBC Up bound:\n");
    for (u32 i = 0; i < found; i++) {
        pAd->PbcUpBound[i] = u16(bounds[i]);
        LOG(LOG_CFG, LOG_OFF, "%d: %d\n", i, pAd->PbcUpBound[i]);
    }
    return true;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"vow_set_red_en", set_vow_red_en},
    {"vow_set_red_tar_delay", set_vow_red_target_delay},
    {"vow_set_red_show_sta", set_vow_red_show_sta},
    {"cp_support", set_cp_support_en},
    {"led_setting", Set_Led_Proc},
    {"cn_update", SetCNUpdate},
    {"MibBucket", Set_MibBucket_Proc},
    {"pbc_ubound", Set_PBC_Proc},
    {"LanNatSpeedUpEn", run_setting_command<VALUE_ROW{.field = &AdapterFrame::LanNatSpeedUpEn,
                                                      .mask = 0xFF,
                                                      .most = 0,
                                                      .otherwise = 1,
                                                      .line = "Set LanNatSpeedUpEn = %d\n",
                                                      .level = LOG_OFF}>},
};
static constexpr PRIV_CMD_ENTRY kShow[] = {{"vow_red_info", show_vow_red_info}};
const COMMAND_FILE feature_cmds{.set = kSet, .show = kShow};
