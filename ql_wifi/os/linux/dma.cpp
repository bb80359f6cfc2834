#include "ql_wifi/os/linux/dma.h"

#include "ql_wifi/os/linux/log.h"

#include "platform/kernel/memory.h"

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

static bool map_received(kern::PciDev *dev, u8 *data, u32 length, void **va, u32 *pa)
{
    *pa = linux_pci_map_single(dev, data, length, 0, OS_DMA_FROM_DEVICE);
    if (dma_mapping_error(*pa))
        return false;
    *va = data;
    return true;
}

static void no_buffer(u32 length, void **va, u32 *pa)
{
    LOG(LOG_OS, LOG_ERROR, "can't allocate rx %ld size packet\n", length);
    *va = nullptr;
    *pa = 0;
}

NDIS_PACKET *VSMP_AllocateRxPacketBuffer(VSMP_ADAPTER *, kern::PciDev *dev, u32 length, u8, void **va, u32 *pa)
{
    NDIS_PACKET *pkt = kern::packet_alloc(length);
    if (pkt && map_received(dev, pkt->data, length, va, pa))
        return pkt;
    if (pkt)
        kern::packet_free(pkt);
    no_buffer(length, va, pa);
    return nullptr;
}

u8 *VSMP_AllocateRxPacketBufferOnly(VSMP_ADAPTER *, kern::PciDev *dev, u32 length, u8, void **va, u32 *pa)
{
    u8 *fragment = kern::frag_alloc(rx_frag_size(length));
    if (fragment && map_received(dev, fragment + RX_FRAG_HEADROOM, length, va, pa))
        return fragment;
    if (fragment)
        kern::frag_put(fragment);
    no_buffer(length, va, pa);
    return nullptr;
}
