// The private commands "set" and "show": a line of KEY=VALUE pairs, and a row for each keyword beside its handler.
//
//     static constexpr PRIV_CMD_ENTRY kSet[] = {
//         {"DtimPeriod", Set_DtimPeriod_Proc, CMD_FOR_BSS},
//     };
//     const COMMAND_FILE ap_cfg_cmds{.set = kSet};     // and a line in command_files.h
#pragma once

#include "ql_wifi/embedded/common/commands/cmm_ioctl.h"
#include "ql_wifi/records/netdev.h"

#include <array>
#include <span>
#include <utility>

// TRUE: done, FALSE: refused. The value is the handler's to cut up; empty behind a bare "=", null without one.
using PRIV_CMD_PROC = int (*)(VSMP_ADAPTER *, char *value);

enum : u8 { CMD_FOR_ANY = 0, CMD_FOR_BSS = 1, CMD_FOR_LINK = 2 }; // whose commands a handler takes

struct PRIV_CMD_ENTRY {
    const char *keyword;
    PRIV_CMD_PROC handler;
    u8 target; // CMD_FOR_*: those of other interfaces are refused
};

struct COMMAND_FILE { // what a file brings
    std::span<const PRIV_CMD_ENTRY> set, show;
    std::span<const IOCTL_CODE_ROW> codes; // of ioctls; they go before the dispatchers' own
};
using COMMAND_FILES = std::span<const COMMAND_FILE *const>;

#define COMMANDS_OF(file) extern const COMMAND_FILE file##_cmds;
#include "ql_wifi/embedded/common/commands/command_files.h"
#undef COMMANDS_OF

// 0, -T_EINVAL when a command was refused, -T_ENOMEM or -T_EFAULT with none run.
int VSMPAPPrivIoctlSet(VSMP_ADAPTER *, IOCTL_REQ_DATA *);
int VSMPAPPrivIoctlShow(VSMP_ADAPTER *, IOCTL_REQ_DATA *);

// The same without a request: for the interface of the last one, or that of a ScopedRequestTarget.
COMMAND_FILES all_command_files();
int run_set_commands(VSMP_ADAPTER *, COMMAND_FILES, char *text);
int run_show_commands(VSMP_ADAPTER *, COMMAND_FILES, char *text);

// --- a table of commands ---------------------------------------------------------------------------------------------
// Each row has a keyword, and run_command_row(adapter, row, value) does what the row says.
template <const auto &ROWS, std::size_t ROW>
int run_command_row_at(VSMP_ADAPTER *pAd, char *text)
{
    return run_command_row(pAd, ROWS[ROW], text);
}

template <const auto &ROWS>
inline constexpr auto commands_of = []<std::size_t... ROW>(std::index_sequence<ROW...>)
{
    return std::array{PRIV_CMD_ENTRY{ROWS[ROW].keyword, run_command_row_at<ROWS, ROW>, CMD_FOR_ANY}...};
}
(std::make_index_sequence<std::size(ROWS)>{});
