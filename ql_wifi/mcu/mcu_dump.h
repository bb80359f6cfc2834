// The state of the chip's two processors, for the log. Waits again and again: for threads.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int show_fdb_n9_log(VSMP_ADAPTER *, const char *text);
int show_fdb_cr4_log(VSMP_ADAPTER *, const char *text);
