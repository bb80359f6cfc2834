// The memory that cards can reach by DMA: packet data, page fragments and coherent blocks. It is one range of
// addresses, divided into blocks, so a pointer's bus address and its block are found by arithmetic. The records about
// the blocks are stored outside this range. Only arena.cpp, memory.cpp, packet.cpp and pci.cpp include this file.
//
// Under the address sanitizer, an access to a byte of the range is reported unless a caller has allocated the byte.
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

// Return addresses of a call into the kernel layer. "place" is in the function that made the call, which is often a
// wrapper of the driver. "caller" is in the function that called this wrapper. Without the address sanitizer, "caller"
// is null, because such builds have no frame pointers.
struct Origin {
    const void *place, *caller;
};
std::string to_text(Origin);

// Returns the origin of the current call into the kernel layer. If frag_alloc() uses this function, the result is the
// place from which frag_alloc() was called.
[[gnu::always_inline]] inline Origin called_from()
{
    Origin origin{__builtin_return_address(0), nullptr};
    if constexpr (WATCHED) {
        auto **wrapper = *static_cast<void ***>(__builtin_frame_address(0));
        origin.caller = wrapper[1];
    }
    return origin;
}

// A list of free items. pop() returns the item that was freed last, because it is probably still in the cache. Under
// the address sanitizer, freed memory stays unused for long, so that a late access to it is reported: pop() returns the
// item that was freed first, and leaves at least "stay" items in the list.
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
    std::vector<u8> copy; // the mapped bytes, as the card reads and writes them
};

enum class Kind : u8 { Free, Fragment, PacketData, Coherent };

struct Block {
    u8 *start;
    u32 size;   // bytes, as requested
    u32 usable; // bytes for data: "size", but less while packet_wrap() uses the end of the block for a trailer
    u32 users;
    Kind kind;
    bool wrapped; // true while a packet owns this fragment
    Mapping *mappings;
    const PciDev *card; // card that uses the block, if the block is coherent
    Origin allocated, freed;
    Block *next_free;
};

void map_arena();
void unmap_arena();

Block *allocate_block(Kind, std::size_t size, u32 trailer, Origin); // null: the size is too large, or the arena is full
void free_block(Block &, Origin);                                   // panics if the block is still mapped for a card

// Returns the block around an address, whether the block is live or free. Null: there was never a block.
Block *find_block(const void *inside);
Block *find_block(u32 bus);
u32 bus_address(const void *inside);

u32 live_block_count(Kind);
std::string to_text(const Block &); // kind, size and origin of the block, for reports
void for_each_live_block(const std::function<void(const Block &)> &);
void describe_live_blocks(std::string &, Kind);

} // namespace arena

// Collects the lines of a report. Equal lines are written once, with their count.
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

// memory_part (memory.cpp) calls these functions for the packets. packet.cpp defines them.
void free_packet_pool();
u32 live_packet_count();
void describe_live_packets(std::string &);

} // namespace kern
