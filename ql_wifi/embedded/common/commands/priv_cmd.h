// The private commands "set" and "show": a line of KEY=VALUE pairs, and a row for each keyword beside its handler.
#pragma once

#include "ql_wifi/records/netdev.h"

#include <span>

// TRUE: done, FALSE: refused. The value is the handler's to cut up; empty behind a bare "=", null without one.
using PRIV_CMD_PROC = int (*)(VSMP_ADAPTER *, char *value);

struct PRIV_CMD_ENTRY { // a file brings an array of them; a row without keyword ends it
    const char *keyword;
    PRIV_CMD_PROC handler;
};

// 0, -T_EINVAL when a command was refused, -T_ENOMEM or -T_EFAULT with none run.
int VSMPAPPrivIoctlSet(VSMP_ADAPTER *, IOCTL_REQ_DATA *);
int VSMPAPPrivIoctlShow(VSMP_ADAPTER *, IOCTL_REQ_DATA *);

using PRIV_CMD_LIST = std::span<const PRIV_CMD_ENTRY *const>; // arrays, in the order they are searched
int run_set_commands(VSMP_ADAPTER *, PRIV_CMD_LIST, char *text);
int run_show_commands(VSMP_ADAPTER *, PRIV_CMD_LIST, char *text);
