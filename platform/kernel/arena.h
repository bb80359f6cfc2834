// The memory that cards can reach: packet data, page fragments and coherent blocks. It is one range of
// addresses, cut into blocks whose records lie apart from the bytes, so that a bus address, the block behind
// any address and the block's mappings are found by arithmetic. Only the kernel's own memory, packet and PCI
// files include this.
//
// Under the address sanitizer everything is poisoned but the bytes that somebody asked for.
#pragma once

#include "platform/kernel/pci.h"

#include <functional>
#include <string>
#include <vector>

namespace kern {

#ifdef __SANITIZE_ADDRESS__
constexpr bool WATCHED = true;
#else
constexpr bool WATCHED = false;
#endif

// Who asked for something. Most calls come through the driver's own wrappers, so the place that called the
// wrapper is kept too, where the build has frame pointers.
struct Origin {
    const void *place, *caller;
};
std::string to_text(Origin);

// Of the function that calls this.
[[gnu::always_inline]] inline Origin called_from()
{
    Origin origin{__builtin_return_address(0), nullptr};
    if constexpr (WATCHED) {
        auto **wrapper = *static_cast<void ***>(__builtin_frame_address(0));
        origin.caller = wrapper[1];
    }
    return origin;
}

// Newest first, for a warm cache. Under the sanitizer oldest first, and the last ones stay: then a late
// access meets memory that nobody has taken again.
template <class T>
class FreeList {
  public:
    void push(T &item)
    {
        count++;
        item.next_free = nullptr;
        if (!first) {
            first = last = &item;
        } else if (WATCHED) {
            last = last->next_free = &item;
        } else {
            item.next_free = first;
            first = &item;
        }
    }
    T *pop(u32 stay)
    {
        if (count == 0 || (WATCHED && count <= stay))
            return nullptr;
        count--;
        T *item = first;
        first = item->next_free;
        return item;
    }

  private:
    T *first, *last;
    u32 count;
};

namespace arena {

struct Mapping {
    Mapping *next, *next_free;
    const PciDev *card;
    u32 bus, size;
    Dma direction;
    Origin origin;
};

enum class Kind : u8 { Free, Fragment, PacketData, Coherent };

struct Block {
    u8 *start;
    u32 size;   // as it was asked for
    u32 usable; // less than "size" while a packet's trailer covers the end
    u32 users;
    Kind kind;
    bool wrapped; // a fragment with a packet around it
    Mapping *mappings;
    const PciDev *card; // of a coherent block
    Origin allocated, freed;
    Block *next_free;
};

void map_arena();
void unmap_arena();

Block *allocate_block(Kind, std::size_t size, u32 trailer, Origin); // null when the arena is full
void free_block(Block &, Origin);                                   // a fault while it is mapped

// The block around an address, free or not. Null where there never was one.
Block *find_block(const void *inside);
Block *find_block(u32 bus);
u32 bus_address(const void *inside);

u32 live_block_count(Kind);
std::string to_text(const Block &);                                   // what it is, and where it came from
void for_each_live_block(const std::function<void(const Block &)> &); // live one
void describe_live_blocks(std::string &, Kind);

} // namespace arena

// One line for all that are alike.
class Report {
  public:
    explicit Report(std::string &to) : out(to) {}
    ~Report();
    void addLine(std::string line);

  private:
    std::string &out;
    struct Line {
        std::string text;
        u32 count;
    };
    std::vector<Line> lines;
};

// packet.cpp's share of memory_part.
void free_packet_pool();
u32 live_packet_count();
void describe_live_packets(std::string &);

} // namespace kern
