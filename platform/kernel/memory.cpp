#include "platform/kernel/memory.h"

#include "platform/kernel/arena.h"
#include "platform/kernel/internal.h"

#include <array>
#include <cstdlib>
#include <cstring>
#include <unordered_map>

namespace kern {
namespace {

// Largest size for alloc() and alloc_atomic(), in bytes. A kernel allows more, but after some weeks a board has no
// larger contiguous blocks left.
constexpr std::size_t MAX_ALLOC_SIZE = 32 << 10;
constexpr std::size_t MAX_VALLOC_SIZE = 64 << 20; // largest size for valloc(), in bytes: the board has no more memory

// A block of alloc(), alloc_atomic() or valloc(). Its bytes are allocated by malloc() of the host machine, so that the
// address sanitizer detects accesses before and behind the block.
struct HostBlock {
    std::size_t size;
    bool large; // true: allocated by valloc()
    Origin allocated;
};

struct FreedBlock {
    const void *start;
    HostBlock was;
    Origin freed;
};

struct {
    std::unordered_map<void *, HostBlock> blocks;
    std::size_t bytes;
    std::array<FreedBlock, 256> freed; // the blocks that were freed last, for the report of a second free
    u32 next_freed;
} heap;

std::string to_text(const HostBlock &block)
{
    return "a block of " + std::to_string(block.size) + " bytes from " + to_text(block.allocated);
}

void *allocate_host_block(std::size_t size, bool large, Origin origin)
{
    if (detail::should_fail(&Faults::allocation, &Faults::allocations) ||
        size > (large ? MAX_VALLOC_SIZE : MAX_ALLOC_SIZE))
        return nullptr;
    void *start = std::malloc(size);
    if (!start)
        return nullptr;
    if (WATCHED)
        std::memset(start, 0xA5, size); // not zeros, so that a caller that relies on zeroed memory fails
    heap.blocks.emplace(start, HostBlock{size, large, origin});
    heap.bytes += size;
    return start;
}

[[noreturn]] void report_wrong_free(void *start, Origin origin)
{
    const std::string who = to_text(origin);
    for (auto &freed : heap.freed)
        if (freed.start == start)
            panic("%s frees %p a second time: it was %s, freed by %s", who.c_str(), start, to_text(freed.was).c_str(),
                  to_text(freed.freed).c_str());
    for (auto &[address, block] : heap.blocks)
        if (start > address && start < static_cast<u8 *>(address) + block.size)
            panic("%s frees %p, which lies inside %s", who.c_str(), start, to_text(block).c_str());
    if (const arena::Block *block = arena::find_block(start))
        panic("%s frees %p as a block, but it is %s", who.c_str(), start, arena::to_text(*block).c_str());
    panic("%s frees %p, which was never allocated", who.c_str(), start);
}

void free_host_block(void *start, bool large, Origin origin)
{
    if (!start)
        return;
    const auto found = heap.blocks.find(start);
    if (found == heap.blocks.end())
        report_wrong_free(start, origin);
    const HostBlock block = found->second;
    if (block.large != large)
        panic("%s frees %s with the other allocator's function", to_text(origin).c_str(), to_text(block).c_str());

    detail::check_freed_memory(start, block.size);
    heap.blocks.erase(found);
    heap.bytes -= block.size;
    heap.freed[heap.next_freed++ % heap.freed.size()] = {start, block, origin};
    std::free(start);
}

arena::Block &require_page_fragment(u8 *inside, const char *what, Origin origin)
{
    arena::Block *block = arena::find_block(inside);
    if (!block)
        panic("%s %s %p, which is no fragment", to_text(origin).c_str(), what, static_cast<void *>(inside));
    if (block->kind != arena::Kind::Fragment)
        panic("%s %s %p as a fragment, but it is %s", to_text(origin).c_str(), what, static_cast<void *>(inside),
              arena::to_text(*block).c_str());
    return *block;
}

} // namespace

void *alloc_atomic(std::size_t size) { return allocate_host_block(size, false, called_from()); }

void *alloc(std::size_t size)
{
    might_sleep("alloc");
    return allocate_host_block(size, false, called_from());
}

void free(void *start) { free_host_block(start, false, called_from()); }

void *valloc(std::size_t size)
{
    might_sleep("valloc");
    return allocate_host_block(size, true, called_from());
}

void vfree(void *start) { free_host_block(start, true, called_from()); }

u8 *frag_alloc(std::size_t size)
{
    if (detail::should_fail(&Faults::allocation, &Faults::allocations))
        return nullptr;
    const arena::Block *block = arena::allocate_block(arena::Kind::Fragment, size, 0, called_from());
    return block ? block->start : nullptr;
}

void frag_get(u8 *inside) { require_page_fragment(inside, "takes", called_from()).users++; }

void frag_put(u8 *inside)
{
    arena::Block &block = require_page_fragment(inside, "releases", called_from());
    if (block.users == 1 && block.wrapped)
        panic("%s releases %s, which belongs to the packet around it", to_text(called_from()).c_str(),
              arena::to_text(block).c_str());
    if (--block.users == 0)
        arena::free_block(block, called_from());
}

const detail::Part detail::memory_part = {
    .boot = [](const Options &) { arena::map_arena(); },
    .shutdown =
        [] {
            free_packet_pool();
            arena::unmap_arena();
            for (auto &[start, block] : heap.blocks)
                std::free(start);
            heap = {};
        },
    .count =
        [](Ledger &ledger) {
            ledger.blocks = heap.blocks.size();
            ledger.bytes = heap.bytes;
            ledger.fragments = arena::live_block_count(arena::Kind::Fragment);
            ledger.packets = live_packet_count();
        },
    .describe =
        [](std::string &out) {
            {
                Report report{out};
                for (auto &[start, block] : heap.blocks)
                    report.addLine(to_text(block));
            }
            arena::describe_live_blocks(out, arena::Kind::Fragment);
            describe_live_packets(out);
        },
};

} // namespace kern
