// Functions that other kernel modules may call. The driver itself doesn't call them. These modules read the results as
// int: 0, or another number for a failure.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int VsmpOsMemIORead(VSMP_ADAPTER *, u32 offset, u32 *value);
int VsmpOsRfRead(VSMP_ADAPTER *, u32 rf_idx, u32 offset, u32 *value);
int VsmpOsRfTest();
int VsmpOsTxRxHookRegister(void *hook);
int VsmpOsTxRxHookUnRegister(void *hook);
