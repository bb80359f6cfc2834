// Functions that only other kernel modules call. These modules read the results as int: 0, or another number for a
// failure. They may also call VsmpOsGetNetDevPriv(), AsicSwitchChannel() and wifi_dump_info(). All these functions have
// C linkage, because the modules are written in C.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

extern "C" {
int VsmpOsMemIORead(VSMP_ADAPTER *, u32 offset, u32 *value);
int VsmpOsRfRead(VSMP_ADAPTER *, u32 rf_idx, u32 offset, u32 *value);
int VsmpOsRfTest();
int VsmpOsTxRxHookRegister(void *hook);
int VsmpOsTxRxHookUnRegister(void *hook);
}
