// A packet of the network stack. Clones share the bytes of a packet, but each has its own pointers, length and control
// block.
//
//      head        data              tail       end
//       | headroom  |  len - data_len | tailroom |   then a trailer that counts the packets that share the bytes
#pragma once

#include "platform/kernel/types.h"

namespace kern {

struct NetDevice;
struct PacketData; // trailer behind a packet's buffer; counts the packets that share the buffer

struct Packet {
    Packet *next, *prev; // links for the queue that contains the packet
    NetDevice *dev;
    void *socket;                 // socket that sent the packet, or null
    void (*destructor)(Packet *); // called when the packet leaves its socket
    alignas(8) u8 cb[48]; // control block: data of the layer that has the packet at the moment. Clones get a copy
    u32 len;              // number of bytes in the whole packet
    u32 data_len;         // number of bytes outside the linear part. No code sets a value above 0
    u32 priority;
    u16 protocol; // network byte order
    u16 queue_mapping;
    u8 cloned;   // 1: the packet was cloned or is a clone. Stays set after the other packet was freed
    u8 pkt_type; // PACKET_*: addressed to this device, to another device or to a group
    u8 ip_summed;
    u8 *head, *data, *tail, *end;
};

constexpr u32 PACKET_TRAILER = 192; // bytes at the end of a fragment that packet_wrap() needs for the trailer

Packet *packet_alloc(u32 size); // never sleeps. The packet is empty: head, data and tail are equal
// Builds a packet around a page fragment. The packet then owns the fragment.
Packet *packet_wrap(u8 *fragment, u32 fragment_size);
void packet_unwrap(Packet *);   // frees the packet, but not its fragment
void packet_free(Packet *);     // for dropped packets; panics if interrupts are disabled
void packet_free_irq(Packet *); // for every context, also with interrupts disabled
void packet_consume(Packet *);  // for delivered packets; panics if interrupts are disabled

// These functions move the start or the end of the packet in its buffer. They panic if the packet would leave the
// buffer.
u8 *packet_push(Packet *, u32 bytes); // adds bytes at the front, and returns the new start
u8 *packet_pull(Packet *, u32 bytes); // removes bytes at the front. Null: the packet has fewer bytes
u8 *packet_put(Packet *, u32 bytes);  // adds bytes at the end, and returns a pointer to them
void packet_reserve(Packet *, u32 bytes);
void packet_trim(Packet *, u32 len);
inline u32 packet_headroom(const Packet *p) { return u32(p->data - p->head); }
inline u32 packet_tailroom(const Packet *p) { return p->data_len ? 0 : u32(p->end - p->tail); }

Packet *packet_clone(Packet *); // the clone shares the bytes with the original
// The copy has its own bytes, with at least this headroom and tailroom.
Packet *packet_copy(const Packet *, u32 headroom, u32 tailroom);
bool packet_shared(const Packet *); // true: another packet uses the same bytes
void packet_orphan(Packet *);       // removes the packet from its socket: calls the destructor once

} // namespace kern
