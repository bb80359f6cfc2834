#include "ql_wifi/mcu/cmd_debug.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/os/linux/timer.h"
#include "ql_wifi/records/private_commands.h"

#include <cstring>

static constexpr u32 DEBUG_LEVEL_MAX = 6;

// Sets the debug level, and logs the current level. A level above DEBUG_LEVEL_MAX is refused.
static bool Set_Debug_Proc(VSMP_ADAPTER *, char *value)
{
    const u32 level = u32(os_str_tol(value, nullptr, 10));
    const bool known = level <= DEBUG_LEVEL_MAX;
    if (known)
        DebugLevel = level;
    log_args<log_line>(LOG_ANY, LOG_OFF, "%s(): (DebugLevel = %d)\n", __func__, DebugLevel);
    return known;
}

static bool Set_DebugCategory_Proc(VSMP_ADAPTER *, char *value)
{
    DebugCategory = u32(os_str_tol(value, nullptr, 16));
    log_args<log_line>(LOG_ANY, LOG_OFF, "%s(): Set DebugCategory = 0x%lx\n", __func__, DebugCategory);
    return true;
}

static bool Set_ErrDetectOn_Proc(VSMP_ADAPTER *pAd, char *value)
{
    return CmdExtGeneralTestOn(pAd, os_str_tol(value, nullptr, 10) ? TRUE : FALSE) == STATUS_OK;
}

static bool Set_ErrDetectMode_Proc(VSMP_ADAPTER *pAd, char *value) // value: "module_submodule", two decimal numbers
{
    const char *second = std::strchr(value, '_');
    const s32 sub_module = second ? os_str_tol(second + 1, nullptr, 10) : 0;
    return CmdExtGeneralTestMode(pAd, u8(os_str_tol(value, nullptr, 10)), u8(sub_module)) == STATUS_OK;
}

static bool Show_timer_list_proc(VSMP_ADAPTER *pAd, char *)
{
    VSMPShowTimerList(pAd);
    return true;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"Debug", Set_Debug_Proc},
    {"DebugCat", Set_DebugCategory_Proc},
    {"ErrDetectOn", Set_ErrDetectOn_Proc},
    {"ErrDetectMode", Set_ErrDetectMode_Proc},
};
static constexpr PRIV_CMD_ENTRY kShow[] = {
    {"timer_list", Show_timer_list_proc},
};
const COMMAND_FILE cmm_info_cmds{.set = kSet, .show = kShow};
