// Recovery from an error inside the chip.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void VSMP_MAC_RECOVERY(VSMP_ADAPTER *, u32 event); // from the tasklet: wakes the recovery's thread
void ser_sys_reset(const char *reason);            // the whole chip gave up
