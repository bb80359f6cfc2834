#include "platform/kernel/packet.h"

#include "platform/kernel/arena.h"
#include "platform/kernel/internal.h"

#include <cstring>
#include <memory>
#include <sanitizer/asan_interface.h>
#include <vector>

namespace kern {

// The trailer behind the bytes of a packet. The address sanitizer guards these addresses, so only functions with the
// attribute no_sanitize("address") may access the trailer.
struct PacketData {
    static constexpr u32 INTACT = 0x5AFEDA7A;
    u32 mark;
    u32 packets; // number of packets that share the bytes
    arena::Block *block;
};

namespace {

// A packet, with the kernel layer's own data about it.
struct Header {
    Packet packet;
    enum State : u32 { Live = 0x11FE11FE, Freed = 0xDEADDEAD } state;
    Origin allocated, freed;
    Header *next_free;
};

constexpr u32 HEADERS_AT_ONCE = 64;

struct {
    FreeList<Header> free;
    std::vector<std::unique_ptr<Header[]>> chunks;
    u32 alive;
} pool;

PacketData *trailer_at(const u8 *end) { return reinterpret_cast<PacketData *>((uptr(end) + 7) & ~uptr(7)); }

__attribute__((no_sanitize("address"))) void write_trailer(const u8 *end, arena::Block *block)
{
    PacketData *data = trailer_at(end);
    data->mark = PacketData::INTACT;
    data->packets = 1;
    data->block = block;
}

// Adds "change" to the number of packets that share the bytes. Returns a copy of the trailer.
__attribute__((no_sanitize("address"))) PacketData adjust_trailer_count(const Packet *packet, s32 change = 0)
{
    PacketData *data = trailer_at(packet->end);
    data->packets += u32(change);
    return {data->mark, data->packets, data->block};
}

std::string to_text(const Header &header)
{
    std::string line = "a packet from " + to_text(header.allocated);
    if (header.state == Header::Freed)
        line += ", freed by " + to_text(header.freed);
    return line;
}

[[noreturn, gnu::cold]] void report_use_after_free(const Header &header, const char *what, Origin origin)
{
    if (header.state == Header::Freed)
        panic("%s %s %p, which is free already: %s", to_text(origin).c_str(), what, static_cast<const void *>(&header),
              to_text(header).c_str());
    panic("%s %s %p, which is no packet", to_text(origin).c_str(), what, static_cast<const void *>(&header));
}

[[noreturn, gnu::cold]] void report_overrun(const Packet *packet, const char *what, u32 bytes, s64 room, Origin origin)
{
    panic("%s %s %u bytes of %s, which holds %u and has room for %d", to_text(origin).c_str(), what, bytes,
          to_text(*reinterpret_cast<const Header *>(packet)).c_str(), packet->len, int(room));
}

inline Header &checked_header(const Packet *packet, const char *what, Origin origin)
{
    Header &header = *reinterpret_cast<Header *>(const_cast<Packet *>(packet));
    if (header.state != Header::Live)
        report_use_after_free(header, what, origin);
    return header;
}

Header *allocate_header(Origin origin)
{
    Header *header = pool.free.pop(HEADERS_AT_ONCE / 2);
    if (!header) {
        Header *chunk = pool.chunks.emplace_back(new Header[HEADERS_AT_ONCE]).get();
        for (u32 i = 0; i < HEADERS_AT_ONCE; i++) {
            chunk[i].state = Header::Freed;
            ASAN_POISON_MEMORY_REGION(&chunk[i].packet, sizeof(Packet));
            pool.free.push(chunk[i]);
        }
        header = pool.free.pop(0);
    }
    ASAN_UNPOISON_MEMORY_REGION(&header->packet, sizeof(Packet));
    header->state = Header::Live;
    header->allocated = origin;
    pool.alive++;
    return header;
}

void free_header(Header &header, Origin origin)
{
    header.state = Header::Freed;
    header.freed = origin;
    ASAN_POISON_MEMORY_REGION(&header.packet, sizeof(Packet));
    pool.free.push(header);
    pool.alive--;
}

Packet *wrap_block(arena::Block &block, u32 size, Origin origin)
{
    Packet &packet = allocate_header(origin)->packet;
    packet = {};
    packet.head = packet.data = packet.tail = block.start;
    packet.end = block.start + size;
    write_trailer(packet.end, &block);
    return &packet;
}

Packet *allocate_packet(std::size_t size, Origin origin)
{
    if (detail::should_fail(&Faults::allocation, &Faults::allocations))
        return nullptr;
    arena::Block *block = arena::allocate_block(arena::Kind::PacketData, size, PACKET_TRAILER, origin);
    return block ? wrap_block(*block, u32(size), origin) : nullptr;
}

// Makes all bytes of the fragment accessible again, as they were before packet_wrap().
void unwrap_fragment(arena::Block &block)
{
    block.wrapped = false;
    block.usable = block.size;
    ASAN_UNPOISON_MEMORY_REGION(block.start, block.size);
}

[[noreturn, gnu::cold]] void report_trailer_overwrite(const Header &header)
{
    panic("somebody wrote behind the end of %s", to_text(header).c_str());
}

PacketData adjust_and_check_trailer(const Packet *packet, const Header &header, s32 change)
{
    const PacketData data = adjust_trailer_count(packet, change);
    if (data.mark != PacketData::INTACT)
        report_trailer_overwrite(header);
    return data;
}

void release_packet(Packet *packet, Origin origin)
{
    Header &header = checked_header(packet, "frees", origin);
    if (packet->destructor)
        packet_orphan(packet);

    const PacketData data = adjust_and_check_trailer(packet, header, -1);
    if (data.packets == 0) {
        if (data.block->wrapped)
            unwrap_fragment(*data.block);
        if (--data.block->users == 0)
            arena::free_block(*data.block, origin);
    }
    free_header(header, origin);
}

[[noreturn, gnu::cold]] void report_free_with_irqs_off(const Packet *packet, Origin origin)
{
    panic("%s frees %s with interrupts off, where only packet_free_irq may", to_text(origin).c_str(),
          to_text(checked_header(packet, "frees", origin)).c_str());
}

} // namespace

Packet *packet_alloc(u32 size) { return allocate_packet(size, called_from()); }

[[noreturn, gnu::cold]] static void report_invalid_wrap(u8 *fragment, u32 size, const arena::Block *block,
                                                        Origin origin)
{
    const std::string who = to_text(origin);
    if (!block || block->kind != arena::Kind::Fragment || block->start != fragment)
        panic("%s wraps a packet around %p, where no fragment starts", who.c_str(), static_cast<void *>(fragment));
    panic("%s wraps a packet of %u bytes around %s%s", who.c_str(), size, arena::to_text(*block).c_str(),
          block->wrapped    ? ", which has one already"
          : block->mappings ? ", which a card may still reach"
                            : "");
}

Packet *packet_wrap(u8 *fragment, u32 fragment_size)
{
    const Origin origin = called_from();
    arena::Block *block = arena::find_block(fragment);
    if (!block || block->kind != arena::Kind::Fragment || block->start != fragment || block->wrapped ||
        block->mappings || fragment_size > block->size || fragment_size < PACKET_TRAILER)
        report_invalid_wrap(fragment, fragment_size, block, origin);
    if (detail::should_fail(&Faults::allocation, &Faults::allocations))
        return nullptr;

    const u32 usable = fragment_size - PACKET_TRAILER;
    block->wrapped = true;
    block->usable = usable;
    ASAN_POISON_MEMORY_REGION(fragment + usable, block->size - usable);
    return wrap_block(*block, usable, origin);
}

void packet_unwrap(Packet *packet)
{
    const Origin origin = called_from();
    Header &header = checked_header(packet, "unwraps", origin);
    const PacketData data = adjust_and_check_trailer(packet, header, 0);
    if (!data.block->wrapped)
        panic("%s unwraps %s, which is around no fragment", to_text(origin).c_str(), to_text(header).c_str());
    if (data.packets > 1)
        panic("%s unwraps %s, whose bytes a clone still uses", to_text(origin).c_str(), to_text(header).c_str());

    packet_orphan(packet);
    unwrap_fragment(*data.block);
    free_header(header, origin);
}

void packet_free(Packet *packet)
{
    if (irqs_disabled())
        report_free_with_irqs_off(packet, called_from());
    release_packet(packet, called_from());
}

void packet_free_irq(Packet *packet) { release_packet(packet, called_from()); }

void packet_consume(Packet *packet)
{
    if (irqs_disabled())
        report_free_with_irqs_off(packet, called_from());
    release_packet(packet, called_from());
}

u8 *packet_push(Packet *packet, u32 bytes)
{
    checked_header(packet, "pushes", called_from());
    if (const s64 room = packet->data - packet->head; room < bytes)
        report_overrun(packet, "pushes", bytes, room, called_from());
    packet->data -= bytes;
    packet->len += bytes;
    return packet->data;
}

u8 *packet_pull(Packet *packet, u32 bytes)
{
    checked_header(packet, "pulls", called_from());
    if (bytes > packet->len)
        return nullptr;
    if (const u32 linear = packet->len - packet->data_len; linear < bytes)
        report_overrun(packet, "pulls", bytes, linear, called_from());
    packet->len -= bytes;
    return packet->data += bytes;
}

u8 *packet_put(Packet *packet, u32 bytes)
{
    checked_header(packet, "puts", called_from());
    if (const s64 room = packet->data_len ? 0 : packet->end - packet->tail; room < bytes)
        report_overrun(packet, "puts", bytes, room, called_from());
    u8 *old = packet->tail;
    packet->tail += bytes;
    packet->len += bytes;
    return old;
}

void packet_reserve(Packet *packet, u32 bytes)
{
    checked_header(packet, "reserves", called_from());
    if (const s64 room = packet->len ? 0 : packet->end - packet->tail; room < bytes)
        report_overrun(packet, "reserves", bytes, room, called_from());
    packet->data += bytes;
    packet->tail += bytes;
}

void packet_trim(Packet *packet, u32 len)
{
    checked_header(packet, "trims", called_from());
    if (len >= packet->len)
        return;
    const u32 linear = packet->len - packet->data_len;
    packet->len = len;
    packet->data_len = len > linear ? len - linear : 0;
    if (len <= linear)
        packet->tail = packet->data + len;
}

Packet *packet_clone(Packet *packet)
{
    const Origin origin = called_from();
    Header &header = checked_header(packet, "clones", origin);
    if (detail::should_fail(&Faults::allocation, &Faults::allocations))
        return nullptr;
    adjust_and_check_trailer(packet, header, 1);
    packet->cloned = 1;

    Packet &clone = allocate_header(origin)->packet;
    clone = *packet;
    clone.next = clone.prev = nullptr;
    clone.socket = nullptr;
    clone.destructor = nullptr;
    return &clone;
}

// Copies the "len" bytes from "data" on. The packet must have no bytes outside its linear part (data_len).
Packet *packet_copy(const Packet *packet, u32 headroom, u32 tailroom)
{
    const Origin origin = called_from();
    Header &header = checked_header(packet, "copies", origin);
    if (packet->data < packet->head || packet->data > packet->end || packet->len > u32(packet->end - packet->data))
        panic("%s copies %s, whose %u bytes leave its buffer", to_text(origin).c_str(), to_text(header).c_str(),
              packet->len);
    Packet *copy = allocate_packet(std::size_t(headroom) + packet->len + tailroom, origin);
    if (!copy)
        return nullptr;

    copy->dev = packet->dev;
    std::memcpy(copy->cb, packet->cb, sizeof copy->cb);
    copy->priority = packet->priority;
    copy->protocol = packet->protocol;
    copy->queue_mapping = packet->queue_mapping;
    copy->pkt_type = packet->pkt_type;
    copy->ip_summed = packet->ip_summed;
    copy->data += headroom;
    std::memcpy(copy->data, packet->data, packet->len);
    copy->len = packet->len;
    copy->tail = copy->data + packet->len;
    return copy;
}

bool packet_shared(const Packet *packet)
{
    return adjust_and_check_trailer(packet, checked_header(packet, "looks at", called_from()), 0).packets > 1;
}

void packet_orphan(Packet *packet)
{
    checked_header(packet, "orphans", called_from());
    if (auto *destructor = packet->destructor)
        destructor(packet);
    packet->destructor = nullptr;
    packet->socket = nullptr;
}

void free_packet_pool()
{
    for (auto &chunk : pool.chunks)
        ASAN_UNPOISON_MEMORY_REGION(chunk.get(), sizeof(Header) * HEADERS_AT_ONCE);
    pool = {};
}

u32 live_packet_count() { return pool.alive; }

void describe_live_packets(std::string &out)
{
    Report report{out};
    for (auto &chunk : pool.chunks)
        for (u32 i = 0; i < HEADERS_AT_ONCE; i++)
            if (chunk[i].state == Header::Live)
                report.addLine(to_text(chunk[i]));
}

} // namespace kern
