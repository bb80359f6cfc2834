// The network stack's packet. Clones share the bytes and own their pointers, length and control block.
//
//      head        data              tail       end
//       | headroom  |  len - data_len | tailroom |   then the trailer that counts who shares the bytes
#pragma once

#include "platform/kernel/types.h"

namespace kern {

struct NetDevice;
struct PacketData; // the count on the shared bytes, behind "end"

struct Packet {
    Packet *next, *prev; // for whoever queues it
    NetDevice *dev;
    void *socket;                 // where it was sent from, or null
    void (*destructor)(Packet *); // runs when it leaves its socket
    alignas(8) u8 cb[48];         // the layer's that holds the packet; copied to clones
    u32 len;                      // all bytes
    u32 data_len;                 // those that are not in the linear part; 0 here but in tests
    u32 priority;
    u16 protocol; // network byte order
    u16 queue_mapping;
    u8 cloned;   // shares its bytes, or did
    u8 pkt_type; // PACKET_* as the stack sees it
    u8 ip_summed;
    u8 *head, *data, *tail, *end;
};

constexpr u32 PACKET_TRAILER = 192; // what packet_wrap takes of a fragment's end

Packet *packet_alloc(u32 size);                       // never sleeps; head, data and tail the same
Packet *packet_wrap(u8 *fragment, u32 fragment_size); // around a page fragment, which it then owns
void packet_unwrap(Packet *);                         // discards the wrapper and keeps the fragment
void packet_free(Packet *);                           // as dropped, any context
void packet_free_irq(Packet *);                       // from a hard interrupt or with interrupts off
void packet_consume(Packet *);                        // as delivered

// Checked: leaving the buffer is a fault of the caller.
u8 *packet_push(Packet *, u32 bytes); // in front
u8 *packet_pull(Packet *, u32 bytes); // null when it has fewer
u8 *packet_put(Packet *, u32 bytes);  // behind; the old tail
void packet_reserve(Packet *, u32 bytes);
void packet_trim(Packet *, u32 len);
inline u32 packet_headroom(const Packet *p) { return u32(p->data - p->head); }
inline u32 packet_tailroom(const Packet *p) { return p->data_len ? 0 : u32(p->end - p->tail); }

Packet *packet_clone(Packet *);                                  // shares the bytes
Packet *packet_copy(const Packet *, u32 headroom, u32 tailroom); // its own bytes, with at least this room
bool packet_shared(const Packet *);                              // somebody else uses the bytes too
void packet_orphan(Packet *); // leaves its socket: the destructor runs and is cleared

} // namespace kern
