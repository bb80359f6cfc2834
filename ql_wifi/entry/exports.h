// Functions that other kernel modules may call. The driver itself doesn't call them.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void VsmpOsMemIORead(VSMP_ADAPTER *, u32 offset, u32 *value);
Status VsmpOsRfRead(VSMP_ADAPTER *, u32 rf_idx, u32 offset, u32 *value);
void VsmpOsRfTest();
int VsmpOsTxRxHookRegister(void *hook);
int VsmpOsTxRxHookUnRegister(void *hook);
