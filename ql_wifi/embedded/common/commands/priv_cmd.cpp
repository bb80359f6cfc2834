#include "ql_wifi/embedded/common/commands/priv_cmd.h"

#include "ql_wifi/embedded/ap/ap_cfg.h"
#include "ql_wifi/embedded/ap/client/ap_apcli_pmf.h"
#include "ql_wifi/embedded/common/channels/regulatory.h"
#include "ql_wifi/embedded/common/commands/cmm_info.h"
#include "ql_wifi/embedded/common/eeprom/eeprom_cmds.h"
#include "ql_wifi/embedded/common/eeprom/efuse_cmds.h"
#include "ql_wifi/embedded/common/multicast/igmp_snoop.h"
#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/embedded/security/sec_cmm.h"
#include "ql_wifi/embedded/security/sec_pmf_cfg.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_host.h"
#include "ql_wifi/hw_ctrl/hw_ctrl.h"
#include "ql_wifi/hw_ctrl/radio/rate_adapt.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/user.h"

#include <cstring>

// clang-format off: a line for each file that brings commands
static const PRIV_CMD_ENTRY *const ap_set_cmd_tables[] = {
    cmm_info_set_cmds, chip_set_cmds,    eeprom_set_cmds, efuse_set_cmds,     rate_set_cmds, cut_through_set_cmds,
    sec_set_cmds,      sec_pmf_set_cmds, ap_cfg_set_cmds, apcli_pmf_set_cmds, igmp_set_cmds,
};
static const PRIV_CMD_ENTRY *const ap_show_cmd_tables[] = {
    cmm_info_show_cmds, eeprom_show_cmds, efuse_show_cmds, hw_ctrl_show_cmds, regulatory_show_cmds, igmp_show_cmds,
};
// clang-format on

static PRIV_CMD_PROC find_handler(PRIV_CMD_LIST tables, const char *keyword)
{
    for (const PRIV_CMD_ENTRY *row : tables)
        for (; row->keyword; row++)
            if (std::strcmp(row->keyword, keyword) == 0)
                return row->handler;
    return nullptr;
}

struct COMMAND {
    char *keyword;
    char *value; // null: none
};

// Runs one command. False when nobody knows it: the ones behind it are not run then.
static bool run_command(VSMP_ADAPTER *pAd, PRIV_CMD_LIST tables, const COMMAND &command, int *result)
{
    const PRIV_CMD_PROC handler = find_handler(tables, command.keyword);
    if (handler) {
        if (!handler(pAd, command.value))
            *result = -T_EINVAL;
        return true;
    }
    // Behind a mistyped keyword may stand a passphrase.
    LOG(LOG_CFG, LOG_TRACE, "IOCTL::(iwpriv) Command not Support [%s=%s]\n", command.keyword,
        command.value ? "***" : "");
    *result = -T_EINVAL;
    return false;
}

// The next command of the text: a comma ends it, and empty ones don't count. Null at the end.
static char *next_command(char **text)
{
    while (**text == ',')
        ++*text;
    if (!**text)
        return nullptr;

    char *command = *text;
    *text += std::strcspn(command, ",");
    if (**text)
        *(*text)++ = 0;
    return command;
}

int run_set_commands(VSMP_ADAPTER *pAd, PRIV_CMD_LIST tables, char *text)
{
    int result = 0;
    while (char *keyword = next_command(&text)) {
        char *value = std::strchr(keyword, '=');
        if (value)
            *value++ = 0;
        else if (std::strcmp(keyword, "WscStop") != 0 && std::strcmp(keyword, "WscGenPinCode") != 0)
            continue;
        if (!run_command(pAd, tables, {keyword, value}, &result))
            break;
    }
    return result;
}

int run_show_commands(VSMP_ADAPTER *pAd, PRIV_CMD_LIST tables, char *text)
{
    int result = 0;
    while (char *keyword = next_command(&text)) {
        LOG(LOG_CFG, LOG_TRACE, "%s(): Before check, this_char=%s\n", "VSMPAPPrivIoctlShow", keyword);
        char *value = std::strchr(keyword, '=');
        if (value && value[1])
            *value++ = 0;
        else
            value = nullptr; // and a last "=" belongs to the keyword
        LOG(LOG_CFG, LOG_TRACE, "%s(): after check, this_char=%s, value=%s\n", "VSMPAPPrivIoctlShow", keyword,
            value ? value : "");
        if (!run_command(pAd, tables, {keyword, value}, &result))
            break;
    }
    return result;
}

template <auto Run>
static int run_user_text(VSMP_ADAPTER *pAd, const IOCTL_REQ_DATA *req, PRIV_CMD_LIST tables)
{
    char *text;
    if (os_alloc_mem_suspend(pAd, &text, req->length + 1u) != STATUS_OK)
        return -T_ENOMEM;
    text[req->length] = 0;

    const bool readable = user_ok(req->pointer, req->length) && copy_from_user(text, req->pointer, req->length);
    const int result = readable ? Run(pAd, tables, text) : -T_EFAULT;
    os_zero_mem(text, req->length); // keys and passphrases
    os_free_mem(text);
    return result;
}

int VSMPAPPrivIoctlSet(VSMP_ADAPTER *pAd, IOCTL_REQ_DATA *req)
{
    return run_user_text<run_set_commands>(pAd, req, ap_set_cmd_tables);
}
int VSMPAPPrivIoctlShow(VSMP_ADAPTER *pAd, IOCTL_REQ_DATA *req)
{
    return run_user_text<run_show_commands>(pAd, req, ap_show_cmd_tables);
}
