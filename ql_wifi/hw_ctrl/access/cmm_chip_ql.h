// The PCI interface between driver and chip: ownership of the chip (by driver or firmware), DMA, interrupt sources and
// mapped buffers.
#pragma once

#include "ql_wifi/os/linux/dma.h"
#include "ql_wifi/records/adapter.h"

// Takes ownership of the chip from the firmware. Fails if the firmware does not release the chip. Doesn't sleep: it
// uses busy waits, for up to 1.2 s.
Status DriverOwn(VSMP_ADAPTER *);
void FwOwn(VSMP_ADAPTER *);
void reset_mcu_by_watchdog(VSMP_ADAPTER *); // restarts both processors of the chip, some time after this call

// stores in int_enable_reg which interrupt sources the driver uses; writes no register
void vsmp_irq_init(VSMP_ADAPTER *);
void VS54XXDMAEnable(VSMP_ADAPTER *);
void VS54XXDMADisable(VSMP_ADAPTER *);

void VSMPInitHifAdapterBlock(VSMP_ADAPTER *);
void VSMPFreeHifAdapterBlock(VSMP_ADAPTER *);

// map_buffer_to_device() maps a frame that the card will read, and returns the frame's bus address. If the frame can't
// be mapped, the function logs an error and returns 0.
void log_dma_mapping_failure();
inline u32 map_buffer_to_device(VSMP_ADAPTER *pAd, void *buffer, u32 size)
{
    const u32 pa = linux_pci_map_single(pAd->OS_Handle->pci_dev, buffer, size, 0, OS_DMA_TO_DEVICE);
    if (!dma_mapping_error(pa))
        return pa;
    log_dma_mapping_failure();
    return 0;
}

enum : u32 { MAP_BUFFER = 0, MAP_TX_BLK = 1 }; // kind of buffer for VsmpDrvPciMapSingle()
// Maps a buffer and returns its bus address, or 0. With MAP_TX_BLK, "buffer" is a TX_BLK, and "size" is ignored. The
// address of the payload is stored in the TX_BLK, so a second call doesn't map the payload again.
u32 VsmpDrvPciMapSingle(VSMP_ADAPTER *, void *buffer, u32 size, u32 kind, u32 direction);

// These functions only write a log line, because this host interface has no such operation.
void AsicCheckCommanOk(VSMP_ADAPTER *, u8 command);
bool VS54xxPciAsicRadioOff(VSMP_ADAPTER *, u8 level);
