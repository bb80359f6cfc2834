// The adapter record: allocated when a card is probed, equipped once the card is recognised, released when it goes.
#pragma once

#include "ql_wifi/records/task.h"

int VSMPAllocAdapterBlock(OS_HANDLE *, VSMP_ADAPTER **); // 0, or a status with an empty pointer; the handle stays
int AdapterBlockAllocateMemory(OS_HANDLE *, void **block, u32 length);
void VSMPFreeAdapter(VSMP_ADAPTER *); // with its OS_HANDLE

int VsmpRaDevCtrlInit(VSMP_ADAPTER *, u32 inf_type); // 0, or the status that fails the probe
int VsmpRaDevCtrlExit(VSMP_ADAPTER *);               // all that the two of them made
