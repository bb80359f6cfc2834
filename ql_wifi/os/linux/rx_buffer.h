// Received frames in bare page fragments: the packet is built around one once a frame has arrived.
#pragma once

#include "ql_wifi/os/linux/dma.h"

#include "platform/kernel/memory.h"

// A packet around a fragment that was allocated for buffer_len bytes. The packet owns the fragment. Null: it is still
// the caller's.
inline NDIS_PACKET *wrap_rx_page_frag(u8 *fragment, u32 buffer_len)
{
    return kern::packet_wrap(fragment, rx_page_frag_size(buffer_len));
}
inline u8 *alloc_rx_page_frag(u32 buffer_len) { return kern::frag_alloc(rx_page_frag_size(buffer_len)); }
inline void free_rx_page_frag(u8 *fragment) { kern::frag_put(fragment); }

inline u8 *packet_append(NDIS_PACKET *pkt, u32 len) { return kern::packet_put(pkt, len); }
