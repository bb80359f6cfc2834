// Allocates memory for DMA by the card, and maps buffers for it.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include "platform/kernel/memory.h"
#include "platform/kernel/pci.h"

struct VSMP_ADAPTER;

// The driver's codes for the direction of a DMA transfer. dma_direction() also accepts the kernel's codes 1 and 2.
enum : u32 {
    OS_DMA_TO_DEVICE = 0xFF00,
    OS_DMA_FROM_DEVICE = 0xFF01,
};

// VsmpAllocDescBuf and VSMP_AllocateFirstTxBuffer allocate zeroed memory that the card can access by DMA. Both may
// sleep.
void VsmpAllocDescBuf(kern::PciDev *, u32 index, u32 length, u8 cacheable, void **va, u32 *pa);
void VsmpFreeDescBuf(kern::PciDev *, u32 length, void *va, u32 pa);
void VSMP_AllocateFirstTxBuffer(kern::PciDev *, u32 index, u32 length, u8 cacheable, void **va, u32 *pa);
void VSMP_FreeFirstTxBuffer(kern::PciDev *, u32 length, u8 cacheable, void *va, u32 pa);

// Converts a direction code to kern::Dma. An unknown code becomes kern::Dma::Both. The function is constexpr, because
// it runs for each frame: for a constant direction, the compiler computes the result.
constexpr kern::Dma dma_direction(u32 code)
{
    switch (code) {
    case OS_DMA_TO_DEVICE:
    case 1:
        return kern::Dma::ToDevice;
    case OS_DMA_FROM_DEVICE:
    case 2:
        return kern::Dma::FromDevice;
    }
    return kern::Dma::Both;
}
inline u32 linux_pci_map_single(kern::PciDev *dev, void *va, u32 length, u32 /* index */, u32 direction)
{
    return kern::dma_map(dev, va, length, dma_direction(direction));
}
inline void linux_pci_unmap_single(kern::PciDev *dev, u32 pa, u32 length, u32 direction) // does nothing if length is 0
{
    if (length)
        kern::dma_unmap(dev, pa, length, dma_direction(direction));
}
inline bool dma_mapping_error(u32 pa) { return kern::dma_mapping_error(pa); }

// Functions for receive buffers, into which the chip writes frames. VSMP_AllocateRxPacketBufferOnly allocates a page
// fragment without a packet. The buffer begins RX_FRAG_HEADROOM bytes after the start of the fragment, so that the
// driver can build a packet around the fragment later.
constexpr u32 RX_FRAG_HEADROOM = 96;
constexpr u32 rx_page_frag_size(u32 length)
{
    const u32 size = ((length + 31) & ~31u) + RX_FRAG_HEADROOM + kern::PACKET_TRAILER;
    return size < 1984 ? 1984 : size;
}
void log_no_rx_buffer(u32 length);
inline u32 map_rx_buffer(kern::PciDev *dev, u8 *data, u32 length) // returns 0 if the mapping fails
{
    const u32 pa = linux_pci_map_single(dev, data, length, 0, OS_DMA_FROM_DEVICE);
    return dma_mapping_error(pa) ? 0 : pa;
}
NDIS_PACKET *VSMP_AllocateRxPacketBuffer(VSMP_ADAPTER *, kern::PciDev *, u32 length, u8 cacheable, void **va, u32 *pa);
inline u8 *VSMP_AllocateRxPacketBufferOnly(VSMP_ADAPTER *, kern::PciDev *dev, u32 length, u8, void **va, u32 *pa)
{
    u8 *fragment = kern::frag_alloc(rx_page_frag_size(length));
    *va = fragment ? fragment + RX_FRAG_HEADROOM : nullptr;
    *pa = fragment ? map_rx_buffer(dev, fragment + RX_FRAG_HEADROOM, length) : 0;
    if (*pa)
        return fragment;
    if (fragment)
        kern::frag_put(fragment);
    log_no_rx_buffer(length);
    *va = nullptr;
    return nullptr;
}
