#include "ql_wifi/embedded/ap/commands/ap_cfg.h"

#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"

#include <algorithm>

bool ApCfg_Set_PerMbssMaxStaNum_Proc(VSMP_ADAPTER *pAd, u32 bss, const char *text)
{
    if (bss >= MAX_MBSSID_NUM)
        return false;
    constexpr s32 most = 255; // more stations than the card can serve
    MBSS_ENTRY &entry = pAd->ApCfg.MBSSID[bss];
    entry.MaxStaNum = u16(std::clamp(os_str_tol(text, nullptr, 10), 0, most));
    LOG(LOG_CFG, LOG_TRACE, "IF(vn%d) %s::(MaxStaNum=%d)\n", bss, __func__, entry.MaxStaNum);
    return true;
}

bool ApCfg_Set_IdleTimeout_Proc(VSMP_ADAPTER *pAd, const char *text)
{
    constexpr u32 shortest = 60;
    const u32 seconds = text[0] == '-' ? 0 : u32(os_str_tol(text, nullptr, 10)); // 4294967295 means "never"
    pAd->ApCfg.StaIdleTimeout = std::max(seconds, shortest);
    LOG(LOG_CFG, LOG_TRACE, "%s : IdleTimeout=%d\n", __func__, pAd->ApCfg.StaIdleTimeout);
    return true;
}

static bool Set_AP_PerMbssMaxStaNum_Proc(VSMP_ADAPTER *pAd, char *text)
{
    return ApCfg_Set_PerMbssMaxStaNum_Proc(pAd, pAd->OS_Handle->ioctl_if, text);
}
static bool Set_AP_IdleTimeout_Proc(VSMP_ADAPTER *pAd, char *text) { return ApCfg_Set_IdleTimeout_Proc(pAd, text); }

static bool Set_ReptMode_Enable_Proc(VSMP_ADAPTER *pAd, char *text)
{
    const u8 on = u8(os_str_tol(text, nullptr, 10)) != 0, was_on = pAd->ApCfg.RepeaterEnable;
    LOG(LOG_CLIENT, LOG_TRACE, "MACRepeaterEn = %d, Repeater Mode (%s)\n", was_on, on ? "ON" : "OFF");
    return on == was_on || AsicSetReptFuncEnable(pAd, on) == STATUS_OK;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"MbssMaxStaNum", Set_AP_PerMbssMaxStaNum_Proc, CMD_FOR_BSS},
    {"IdleTimeout", Set_AP_IdleTimeout_Proc},
    {"MACRepeaterEn", Set_ReptMode_Enable_Proc},
};
const COMMAND_FILE ap_cfg_cmds{.set = kSet};
