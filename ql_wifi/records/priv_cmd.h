// Private commands: a file brings the rows of its own keywords.
#pragma once

struct VSMP_ADAPTER;

// The text behind "=", which the handler may change, or null where there is none. TRUE: done.
using PRIV_CMD_PROC = int (*)(VSMP_ADAPTER *, char *value);

struct PRIV_CMD_ENTRY {
    const char *keyword; // null ends a table
    PRIV_CMD_PROC handler;
};
