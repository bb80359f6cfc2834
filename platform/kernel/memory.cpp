#include "platform/kernel/memory.h"

#include "platform/kernel/arena.h"
#include "platform/kernel/internal.h"

#include <array>
#include <cstdlib>
#include <cstring>
#include <unordered_map>

namespace kern {
namespace {

constexpr std::size_t LARGEST = 4 << 20;          // of the small allocations
constexpr std::size_t LARGEST_VIRTUAL = 64 << 20; // the board has no more

// The bytes come from the host's allocator, so that the address sanitizer guards both of their ends.
struct HostBlock {
    std::size_t size;
    bool large; // from valloc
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
    std::array<FreedBlock, 256> freed; // the last ones, for the report of a second free
    u32 next_freed;
} heap;

std::string text(const HostBlock &block)
{
    return "a block of " + std::to_string(block.size) + " bytes from " + text(block.allocated);
}

void *take(std::size_t size, bool large, Origin origin)
{
    if (detail::should_fail(&Faults::allocation, &Faults::allocations) || size > (large ? LARGEST_VIRTUAL : LARGEST))
        return nullptr;
    void *start = std::malloc(size);
    if (!start)
        return nullptr;
    if (WATCHED)
        std::memset(start, 0xA5, size); // nobody may rely on zeros
    heap.blocks.emplace(start, HostBlock{size, large, origin});
    heap.bytes += size;
    return start;
}

[[noreturn]] void report_wrong_free(void *start, Origin origin)
{
    const std::string who = text(origin);
    for (auto &freed : heap.freed)
        if (freed.start == start)
            fault("%s frees %p a second time: it was %s, freed by %s", who.c_str(), start, text(freed.was).c_str(),
                  text(freed.freed).c_str());
    for (auto &[address, block] : heap.blocks)
        if (start > address && start < static_cast<u8 *>(address) + block.size)
            fault("%s frees %p, which lies inside %s", who.c_str(), start, text(block).c_str());
    if (const arena::Block *block = arena::find(start))
        fault("%s frees %p as a block, but it is %s", who.c_str(), start, arena::text(*block).c_str());
    fault("%s frees %p, which was never allocated", who.c_str(), start);
}

void free_block(void *start, bool large, Origin origin)
{
    if (!start)
        return;
    const auto found = heap.blocks.find(start);
    if (found == heap.blocks.end())
        report_wrong_free(start, origin);
    const HostBlock block = found->second;
    if (block.large != large)
        fault("%s frees %s with the other allocator's function", text(origin).c_str(), text(block).c_str());

    detail::check_freed_memory(start, block.size);
    heap.blocks.erase(found);
    heap.bytes -= block.size;
    heap.freed[heap.next_freed++ % heap.freed.size()] = {start, block, origin};
    std::free(start);
}

arena::Block &live_fragment(u8 *inside, const char *what, Origin origin)
{
    arena::Block *block = arena::find(inside);
    if (!block)
        fault("%s %s %p, which is no fragment", text(origin).c_str(), what, static_cast<void *>(inside));
    if (block->kind != arena::Kind::Fragment)
        fault("%s %s %p as a fragment, but it is %s", text(origin).c_str(), what, static_cast<void *>(inside),
              arena::text(*block).c_str());
    return *block;
}

} // namespace

void *alloc_atomic(std::size_t size) { return take(size, false, called_from()); }

void *alloc(std::size_t size)
{
    might_sleep("alloc");
    return take(size, false, called_from());
}

void free(void *start) { free_block(start, false, called_from()); }

void *valloc(std::size_t size)
{
    might_sleep("valloc");
    return take(size, true, called_from());
}

void vfree(void *start) { free_block(start, true, called_from()); }

u8 *frag_alloc(std::size_t size)
{
    if (detail::should_fail(&Faults::allocation, &Faults::allocations))
        return nullptr;
    const arena::Block *block = arena::take(arena::Kind::Fragment, size, 0, called_from());
    return block ? block->start : nullptr;
}

void frag_get(u8 *inside) { live_fragment(inside, "takes", called_from()).users++; }

void frag_put(u8 *inside)
{
    arena::Block &block = live_fragment(inside, "releases", called_from());
    if (block.users == 1 && block.wrapped)
        fault("%s releases %s, which belongs to the packet around it", text(called_from()).c_str(),
              arena::text(block).c_str());
    if (--block.users == 0)
        arena::free_block(block, called_from());
}

const detail::Part detail::memory_part = {
    .boot = [](const Options &) { arena::open(); },
    .shutdown =
        [] {
            packets_close();
            arena::close();
            for (auto &[start, block] : heap.blocks)
                std::free(start);
            heap = {};
        },
    .count =
        [](Ledger &ledger) {
            ledger.blocks = heap.blocks.size();
            ledger.bytes = heap.bytes;
            ledger.fragments = arena::alive(arena::Kind::Fragment);
            ledger.packets = packets_alive();
        },
    .describe =
        [](std::string &out) {
            {
                Report report{out};
                for (auto &[start, block] : heap.blocks)
                    report.add(text(block));
            }
            arena::describe(out, arena::Kind::Fragment);
            packets_describe(out);
        },
};

} // namespace kern
