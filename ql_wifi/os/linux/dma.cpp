#include "ql_wifi/os/linux/dma.h"

#include "ql_wifi/os/linux/log.h"

void VsmpAllocDescBuf(kern::PciDev *dev, u32, u32 length, u8, void **va, u32 *pa)
{
    *va = kern::dma_alloc_coherent(dev, length, pa);
}

void VsmpFreeDescBuf(kern::PciDev *dev, u32 length, void *va, u32 pa) { kern::dma_free_coherent(dev, length, va, pa); }

void VSMP_AllocateFirstTxBuffer(kern::PciDev *dev, u32 index, u32 length, u8 cacheable, void **va, u32 *pa)
{
    VsmpAllocDescBuf(dev, index, length, cacheable, va, pa);
}

void VSMP_FreeFirstTxBuffer(kern::PciDev *dev, u32 length, u8, void *va, u32 pa)
{
    VsmpFreeDescBuf(dev, length, va, pa);
}

void log_no_rx_buffer(u32 length) { LOG(LOG_OS, LOG_ERROR, "can't allocate rx %ld size packet\n", length); }

NDIS_PACKET *VSMP_AllocateRxPacketBuffer(VSMP_ADAPTER *, kern::PciDev *dev, u32 length, u8, void **va, u32 *pa)
{
    NDIS_PACKET *pkt = kern::packet_alloc(length);
    *va = pkt ? pkt->data : nullptr;
    *pa = pkt ? map_rx_buffer(dev, pkt->data, length) : 0;
    if (*pa)
        return pkt;
    if (pkt)
        kern::packet_free(pkt);
    log_no_rx_buffer(length);
    *va = nullptr;
    return nullptr;
}
