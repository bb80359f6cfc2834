#include "ql_wifi/embedded/common/commands/priv_cmd.h"

#include "ql_wifi/embedded/common/commands/request_target.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/user.h"

#include <cstring>
#include <ranges>
#include <string_view>

#define COMMANDS_OF(file) &file##_cmds,
static constexpr const COMMAND_FILE *kFiles[] = {
#include "ql_wifi/records/command_files.h"
};
#undef COMMANDS_OF

COMMAND_FILES all_command_files() { return kFiles; }

using COMMAND_ROWS = std::span<const PRIV_CMD_ENTRY> COMMAND_FILE::*; // &COMMAND_FILE::set or &COMMAND_FILE::show

static const PRIV_CMD_ENTRY *find_command(COMMAND_FILES files, COMMAND_ROWS rows, std::string_view keyword)
{
    for (const COMMAND_FILE *file : files)
        for (const PRIV_CMD_ENTRY &row : file->*rows)
            if (row.keyword == keyword)
                return &row;
    return nullptr;
}

static bool accepts_interface_and_caller(VSMP_ADAPTER *pAd, const PRIV_CMD_ENTRY &row)
{
    if (row.needs_admin && !capable_net_admin())
        return false;
    return row.target == CMD_FOR_ANY || (row.target == CMD_FOR_LINK) == (link_of_request(pAd) != nullptr);
}

struct COMMAND {
    char *keyword;
    char *value; // text behind the "=", or null
};

// Runs one command, and sets *result to -T_EINVAL if the command fails. Returns false if the keyword is unknown. The
// caller then runs none of the commands behind it.
static bool run_command(VSMP_ADAPTER *pAd, COMMAND_FILES files, COMMAND_ROWS rows, const COMMAND &command, int *result)
{
    if (const PRIV_CMD_ENTRY *row = find_command(files, rows, command.keyword)) {
        if (!accepts_interface_and_caller(pAd, *row) || !row->handler(pAd, command.value))
            *result = -T_EINVAL;
        return true;
    }
    // The value is not logged: behind a mistyped keyword, it may be a passphrase.
    LOG(LOG_CFG, LOG_TRACE, "IOCTL::(iwpriv) Command not Support [%s=%s]\n", command.keyword,
        command.value ? "***" : "");
    *result = -T_EINVAL;
    return false;
}

// Returns the next command of the text, or null at the end. Commands are separated by commas. Empty commands are
// skipped.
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

// True: the word behind a comma is neither KEY=VALUE nor a known command, so the comma belongs to a value. The caller
// refuses such a request. Otherwise a passphrase would be stored only up to its comma.
static bool has_comma_in_value(COMMAND_FILES files, std::string_view text)
{
    bool follows_value = false;
    for (const auto part : std::views::split(text, ',')) {
        const std::string_view word(part.begin(), part.end());
        if (word.find('=') != word.npos)
            follows_value = true;
        else if (follows_value && word.find_first_not_of(" \t\r\n") != word.npos &&
                 !find_command(files, &COMMAND_FILE::set, word))
            return true;
    }
    return false;
}

int run_set_commands(VSMP_ADAPTER *pAd, COMMAND_FILES files, char *text)
{
    if (has_comma_in_value(files, text)) {
        LOG(LOG_CFG, LOG_ERROR, "IOCTL::(iwpriv) A value can't have a comma: nothing is set\n");
        return -T_EINVAL;
    }
    int result = 0;
    while (char *keyword = next_command(&text)) {
        char *value = std::strchr(keyword, '=');
        if (value)
            *value++ = 0;
        else if (std::strcmp(keyword, "WscStop") != 0 && std::strcmp(keyword, "WscGenPinCode") != 0)
            continue;
        if (!run_command(pAd, files, &COMMAND_FILE::set, {keyword, value}, &result))
            break;
    }
    return result;
}

int run_show_commands(VSMP_ADAPTER *pAd, COMMAND_FILES files, char *text)
{
    int result = 0;
    while (char *keyword = next_command(&text)) {
        LOG(LOG_CFG, LOG_TRACE, "%s(): Before check, this_char=%s\n", "VSMPAPPrivIoctlShow", keyword);
        char *value = std::strchr(keyword, '=');
        if (value && value[1])
            *value++ = 0;
        else
            value = nullptr; // a "=" at the end stays part of the keyword
        LOG(LOG_CFG, LOG_TRACE, "%s(): after check, this_char=%s, value=%s\n", "VSMPAPPrivIoctlShow", keyword,
            value ? value : "");
        if (!run_command(pAd, files, &COMMAND_FILE::show, {keyword, value}, &result))
            break;
    }
    return result;
}

template <auto Run>
static int run_user_commands(VSMP_ADAPTER *pAd, const IOCTL_REQ_DATA *req)
{
    char *text;
    if (os_alloc_mem_suspend(pAd, &text, req->length + 1u) != STATUS_OK)
        return -T_ENOMEM;
    text[req->length] = 0;

    const bool readable =
        is_user_memory_accessible(req->pointer, req->length) && copy_from_user(text, req->pointer, req->length);
    const int result = readable ? Run(pAd, all_command_files(), text) : -T_EFAULT;
    os_zero_mem(text, req->length); // the text may contain keys and passphrases
    os_free_mem(text);
    return result;
}

int VSMPAPPrivIoctlSet(VSMP_ADAPTER *pAd, IOCTL_REQ_DATA *req) { return run_user_commands<run_set_commands>(pAd, req); }
int VSMPAPPrivIoctlShow(VSMP_ADAPTER *pAd, IOCTL_REQ_DATA *req)
{
    return run_user_commands<run_show_commands>(pAd, req);
}
