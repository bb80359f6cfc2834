// The adapter record (VSMP_ADAPTER): allocated when a card is probed, initialised when the chip is recognised, and
// freed when the card is removed.
#pragma once

#include "ql_wifi/records/task.h"

// Returns 0, or an error with a null adapter. After an error, the caller has to free the OS_HANDLE. Otherwise
// VSMPFreeAdapter() frees it together with the adapter.
int VSMPAllocAdapterBlock(OS_HANDLE *, VSMP_ADAPTER **);
int AdapterBlockAllocateMemory(OS_HANDLE *, void **block, u32 length);
void VSMPFreeAdapter(VSMP_ADAPTER *); // frees the adapter and its OS_HANDLE

int VsmpRaDevCtrlInit(VSMP_ADAPTER *, u32 inf_type); // returns 0, or an error, after which the probe fails
int VsmpRaDevCtrlExit(VSMP_ADAPTER *); // frees all that VSMPAllocAdapterBlock() and VsmpRaDevCtrlInit() have allocated
