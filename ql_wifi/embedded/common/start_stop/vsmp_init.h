// The adapter record (VSMP_ADAPTER): allocated when a card is probed, initialised when the chip is recognised, and
// freed when the card is removed.
#pragma once

#include "ql_wifi/records/netdev.h"
#include "ql_wifi/records/task.h"

// Allocates the adapter for an OS_HANDLE. After a failure, the adapter is null, and the caller has to free the
// OS_HANDLE. Otherwise VSMPFreeAdapter() frees it together with the adapter.
Status VSMPAllocAdapterBlock(OS_HANDLE *, VSMP_ADAPTER **);
Status AdapterBlockAllocateMemory(OS_HANDLE *, void **block, u32 length); // allocates zeroed memory
void VSMPFreeAdapter(VSMP_ADAPTER *);                                     // frees the adapter and its OS_HANDLE

Status ql_pci_chip_cfg(VSMP_ADAPTER *, u16 device_id); // fails if the chip is not usable
// Reads the identity of the card's chip, and calls VsmpRaDevCtrlInit() if the chip is usable. PCIE_INIT_REQ::result
// is 1 if both succeed, else 0.
void VSMPInitPCIeDevice(PCIE_INIT_REQ *, VSMP_ADAPTER *);

// Installs the operations of the recognised chip, and allocates the descriptor rings. inf_type: INF_TYPE_*. After a
// failure, the probe of the card fails.
Status VsmpRaDevCtrlInit(VSMP_ADAPTER *, u32 inf_type);
void VsmpRaDevCtrlExit(VSMP_ADAPTER *); // frees all that VSMPAllocAdapterBlock() and VsmpRaDevCtrlInit() have allocated
