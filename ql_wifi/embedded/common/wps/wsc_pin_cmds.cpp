// Private commands that set the WPS PIN of an interface. "WscGenPinCode" generates a PIN, and "WscVendorPinCode" sets
// the PIN that the user enters.
#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/embedded/common/commands/request_target.h"
#include "ql_wifi/embedded/common/wps/wsc_pin.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"

static bool Set_WscGenPinCode_Proc(VSMP_ADAPTER *pAd, char *)
{
    WSC_CTRL *wsc = wsc_of_request(pAd);
    if (!wsc)
        return false;
    const char *line = link_of_request(pAd)
                           ? "IF(apcli%d) Set_WscGenPinCode_Proc:: This command is from apcli interface now.\n"
                           : "IF(vn%d) Set_WscGenPinCode_Proc:: This command is from vn interface now.\n";
    LOG(LOG_CFG, LOG_TRACE, line, pAd->OS_Handle->ioctl_if);
    generate_own_pin(pAd, wsc);
    // The PIN itself is not logged. The command "WscPin" shows it.
    LOG(LOG_CFG, LOG_TRACE, "Set_WscGenPinCode_Proc:: a new PIN is generated\n");
    return true;
}

static bool Set_WscVendorPinCode_Proc(VSMP_ADAPTER *pAd, char *value)
{
    WSC_CTRL *wsc = wsc_of_request(pAd);
    LOG(LOG_CFG, LOG_TRACE,
        link_of_request(pAd) ? "Set_WscVendorPinCode_Proc() for apcli(%d)\n"
                             : "Set_WscVendorPinCode_Proc() for vn%d!\n",
        pAd->OS_Handle->ioctl_if);
    return wsc && VS_CfgSetWscPinCode(pAd, value, wsc);
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"WscGenPinCode", Set_WscGenPinCode_Proc},
    {"WscVendorPinCode", Set_WscVendorPinCode_Proc},
};
const COMMAND_FILE wsc_pin_cmds{.set = kSet};
