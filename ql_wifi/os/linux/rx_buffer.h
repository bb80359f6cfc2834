// Receive buffers in page fragments. A packet is built around a fragment only after the chip has written a frame into
// it.
#pragma once

#include "ql_wifi/os/linux/dma.h"

#include "platform/kernel/memory.h"

// Builds a packet around a fragment that was allocated for buffer_len bytes. The packet then owns the fragment. Returns
// null if there is no memory. The caller then still owns the fragment.
inline NDIS_PACKET *wrap_rx_page_frag(u8 *fragment, u32 buffer_len)
{
    return kern::packet_wrap(fragment, rx_page_frag_size(buffer_len));
}
inline u8 *alloc_rx_page_frag(u32 buffer_len) { return kern::frag_alloc(rx_page_frag_size(buffer_len)); }
inline void free_rx_page_frag(u8 *fragment) { kern::frag_put(fragment); }

inline u8 *packet_append(NDIS_PACKET *pkt, u32 len) { return kern::packet_put(pkt, len); }
