// Private commands, for example "iwpriv vn0 set DtimPeriod=3" or "iwpriv vn0 show stat". Each source file has tables
// with a row for each of its commands:
//
//     static constexpr PRIV_CMD_ENTRY kSet[] = {
//         {"DtimPeriod", Set_DtimPeriod_Proc, CMD_FOR_BSS},
//     };
//     const COMMAND_FILE ap_cfg_cmds{.set = kSet};     // and a line in command_files.h
#pragma once

#include "ql_wifi/records/netdev.h"

#include <array>
#include <span>
#include <utility>

// Handler of a private command. Returns true if the command succeeded. value: text behind the "=", which the handler
// may change. Null if the command has no "=".
using PRIV_CMD_PROC = bool (*)(VSMP_ADAPTER *, char *value);

enum : u8 { CMD_FOR_ANY = 0, CMD_FOR_BSS = 1, CMD_FOR_LINK = 2 }; // interfaces for which a command is accepted
constexpr bool CMD_NEEDS_ADMIN = true;

struct PRIV_CMD_ENTRY {
    const char *keyword;
    PRIV_CMD_PROC handler;
    u8 target; // CMD_FOR_*: for other interfaces, the command is refused
    // CMD_NEEDS_ADMIN: the command is refused if the process has no CAP_NET_ADMIN. This mark is for "show" commands
    // that change the chip or its counters, print memory or secrets, or fill the log. "set" commands don't need the
    // mark, because the kernel accepts none of them without CAP_NET_ADMIN.
    bool needs_admin;
};

struct IOCTL_CALL {      // the arguments of one request
    IOCTL_REQ_DATA *req; // user-space buffer of an ioctl, or null
    u16 subcode;
    void *data;
    uptr extra;
};
struct IOCTL_CODE_ROW {
    u32 code;
    int (*handler)(VSMP_ADAPTER *, const IOCTL_CALL &);
};

struct COMMAND_FILE { // commands and request codes of one source file
    std::span<const PRIV_CMD_ENTRY> set, show;
    std::span<const IOCTL_CODE_ROW> codes; // handlers of request codes; find_ioctl_code_row() searches them first
};
using COMMAND_FILES = std::span<const COMMAND_FILE *const>;

#define COMMANDS_OF(file) extern const COMMAND_FILE file##_cmds;
#include "ql_wifi/records/command_files.h"
#undef COMMANDS_OF

// --- commands from a table of another type ---------------------------------------------------------------------------
// commands_of<ROWS> creates a command for each row. A row has a keyword, and run_command_row(adapter, row, value) runs
// the command.
template <const auto &ROWS, std::size_t ROW>
bool run_command_row_at(VSMP_ADAPTER *pAd, char *text)
{
    return run_command_row(pAd, ROWS[ROW], text);
}

template <const auto &ROWS>
inline constexpr auto commands_of = []<std::size_t... ROW>(std::index_sequence<ROW...>)
{
    return std::array{PRIV_CMD_ENTRY{ROWS[ROW].keyword, run_command_row_at<ROWS, ROW>, CMD_FOR_ANY}...};
}
(std::make_index_sequence<std::size(ROWS)>{});
