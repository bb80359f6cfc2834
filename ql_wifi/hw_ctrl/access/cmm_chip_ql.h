// The chip and its driver: who owns it, its host DMA, its interrupt sources, and mapped buffers.
#pragma once

#include "ql_wifi/os/linux/dma.h"
#include "ql_wifi/records/adapter.h"

// 0: the driver owns the chip. 1: the chip did not give way. Sleeps.
int DriverOwn(VSMP_ADAPTER *);
void FwOwn(VSMP_ADAPTER *);
void reset_mcu_by_watchdog(VSMP_ADAPTER *); // both processors start over, some time after

int vsmp_irq_init(VSMP_ADAPTER *); // chooses the interrupt sources that the driver needs
void VS54XXDMAEnable(VSMP_ADAPTER *);
void VS54XXDMADisable(VSMP_ADAPTER *);

int VSMPInitHifAdapterBlock(VSMP_ADAPTER *);
int VSMPFreeHifAdapterBlock(VSMP_ADAPTER *);

// A frame's bytes for the card to read. The bus address, or 0: they can't be mapped, and the log says so.
void log_dma_mapping_failure();
inline u32 map_buffer_to_device(VSMP_ADAPTER *pAd, void *buffer, u32 size)
{
    const u32 pa = linux_pci_map_single(pAd->OS_Handle->pci_dev, buffer, size, 0, OS_DMA_TO_DEVICE);
    if (!dma_mapping_error(pa))
        return pa;
    log_dma_mapping_failure();
    return 0;
}

enum : u32 { MAP_BUFFER = 0, MAP_TX_BLK = 1 }; // kinds
// The bus address, or 0. A TX_BLK's payload is mapped once and its address kept there; size is then not read.
u32 VsmpDrvPciMapSingle(VSMP_ADAPTER *, void *buffer, u32 size, u32 kind, u32 direction);

// Nothing to do on this host interface.
int AsicCheckCommanOk(VSMP_ADAPTER *, u8 command);
int VS54xxPciAsicRadioOff(VSMP_ADAPTER *, u8 level);
