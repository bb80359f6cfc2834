#include "platform/kernel/arena.h"

#include "platform/kernel/internal.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <sanitizer/asan_interface.h>
#include <sys/mman.h>

namespace kern {

std::string to_text(Origin origin)
{
    std::string line = detail::format_symbol(origin.place);
    if (origin.caller)
        line += " for " + detail::format_symbol(origin.caller);
    return line;
}

void Report::addLine(std::string line)
{
    auto same = std::find_if(lines.begin(), lines.end(), [&](const Line &l) { return l.text == line; });
    if (same == lines.end())
        lines.push_back({std::move(line), 1});
    else
        same->count++;
}

Report::~Report()
{
    for (auto &line : lines)
        out += (line.count > 1 ? std::to_string(line.count) + " times: " : "") + line.text + "\n";
}

namespace arena {
namespace {

constexpr u32 FIRST_BUS_ADDRESS = 0x40000000;
constexpr u32 SLAB = 0x100000; // bytes; a slab is divided into blocks of one size, and no block is larger than a slab
constexpr u32 SLABS = 1024;
constexpr u32 GAP = 64; // least number of unused bytes between two blocks
constexpr u32 PAGE = 4096;
constexpr u32 CLASSES = 49; // number of block sizes: four for each doubling, from 256 bytes to a whole slab

struct Slab {
    u32 stride;
    u32 cut; // number of blocks that were handed out at least once
    Block *blocks;
};

struct SizeClass {
    FreeList<Block> free;
    Slab *open;
};

struct Arena {
    u8 *base;
    u32 slabs_used;
    std::array<u32, 4> live_block_count;
    std::array<Slab, SLABS> slabs;
    std::array<SizeClass, CLASSES> classes;
} it;

u32 size_class_of(u32 bytes)
{
    const u32 last = (bytes - 1) / 64; // index of the last unit of 64 bytes
    if (last < 4)
        return 0;
    const u32 shift = u32(std::bit_width(last)) - 3;
    return shift * 4 + (last >> shift) - 3;
}

u32 stride_of(u32 size_class) { return (4 + size_class % 4) * 64 << size_class / 4; }

Slab *open_slab(u32 stride)
{
    if (it.slabs_used == SLABS)
        return nullptr;
    u8 *start = it.base + std::size_t(it.slabs_used) * SLAB;
    auto *blocks = static_cast<Block *>(std::calloc(SLAB / stride, sizeof(Block)));
    if (!blocks || mprotect(start, SLAB, PROT_READ | PROT_WRITE) != 0)
        panic("the machine has no memory left for the kernel's arena");

    ASAN_POISON_MEMORY_REGION(start, SLAB);
    Slab &slab = it.slabs[it.slabs_used++];
    slab = {.stride = stride, .cut = 0, .blocks = blocks};
    return &slab;
}

Block *allocate_block_from_slab(SizeClass &sizes, u32 stride)
{
    if (!sizes.open || sizes.open->cut == SLAB / stride)
        sizes.open = open_slab(stride);
    if (!sizes.open)
        return nullptr;
    Slab &slab = *sizes.open;
    Block &block = slab.blocks[slab.cut];
    block.start = it.base + std::size_t(&slab - it.slabs.data()) * SLAB + slab.cut * stride;
    slab.cut++;
    return &block;
}

Block *find_block_at(std::size_t offset)
{
    if (offset >= std::size_t(it.slabs_used) * SLAB)
        return nullptr;
    const Slab &slab = it.slabs[offset / SLAB];
    const u32 index = u32(offset % SLAB) / slab.stride;
    return index < slab.cut ? &slab.blocks[index] : nullptr;
}

} // namespace

void map_arena()
{
    void *range =
        mmap(nullptr, std::size_t(SLABS) * SLAB, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (range == MAP_FAILED)
        panic("the machine has no addresses left for the kernel's arena");
    it.base = static_cast<u8 *>(range);
}

void unmap_arena()
{
    // munmap() does not remove the poison of the address sanitizer. Without this call, the next user of these addresses
    // would cause false reports.
    ASAN_UNPOISON_MEMORY_REGION(it.base, std::size_t(it.slabs_used) * SLAB);
    for (u32 i = 0; i < it.slabs_used; i++)
        std::free(it.slabs[i].blocks);
    munmap(it.base, std::size_t(SLABS) * SLAB);
    std::memset(static_cast<void *>(&it), 0, sizeof it);
}

Block *allocate_block(Kind kind, std::size_t size, u32 trailer, Origin origin)
{
    if (size > SLAB - GAP - trailer - 8)
        return nullptr;
    u32 bytes = u32(size + 7) / 8 * 8 + trailer + GAP;
    if (kind == Kind::Coherent)
        // a coherent block's bus address is aligned to its size, so the size becomes a power of two, at least a page
        bytes = std::bit_ceil(std::max(bytes, PAGE));

    const u32 size_class = size_class_of(bytes), stride = stride_of(size_class);
    SizeClass &sizes = it.classes[size_class];
    Block *block = sizes.free.pop(std::min(64u, SLAB / 2 / stride));
    if (!block)
        block = allocate_block_from_slab(sizes, stride);
    if (!block)
        block = sizes.free.pop(0);
    if (!block)
        return nullptr;

    block->size = block->usable = u32(size);
    block->users = 1;
    block->kind = kind;
    block->allocated = origin;
    it.live_block_count[u32(kind)]++;
    ASAN_UNPOISON_MEMORY_REGION(block->start, size);
    if (WATCHED)
        std::memset(block->start, 0xA5, size); // not zeros, so that a caller that relies on zeroed memory fails
    return block;
}

[[noreturn, gnu::cold]] static void report_free_while_mapped(const Block &block, Origin origin)
{
    const Mapping &m = *block.mappings;
    panic("%s is freed by %s while a card may still reach it: %u bytes at bus address 0x%x, mapped by %s",
          to_text(block).c_str(), kern::to_text(origin).c_str(), m.size, m.bus, kern::to_text(m.origin).c_str());
}

void free_block(Block &block, Origin origin)
{
    if (block.mappings)
        report_free_while_mapped(block, origin);
    it.live_block_count[u32(block.kind)]--;
    block.kind = Kind::Free;
    block.users = 0;
    block.freed = origin;
    ASAN_POISON_MEMORY_REGION(block.start, (block.size + 7) / 8 * 8);
    it.classes[size_class_of(it.slabs[std::size_t(block.start - it.base) / SLAB].stride)].free.push(block);
}

Block *find_block(const void *inside) { return find_block_at(std::size_t(static_cast<const u8 *>(inside) - it.base)); }
Block *find_block(u32 bus) { return find_block_at(u32(bus - FIRST_BUS_ADDRESS)); }
u32 bus_address(const void *inside) { return FIRST_BUS_ADDRESS + u32(static_cast<const u8 *>(inside) - it.base); }

u32 live_block_count(Kind kind) { return it.live_block_count[u32(kind)]; }

std::string to_text(const Block &block)
{
    static constexpr const char *names[] = {"freed memory", "a fragment", "packet data", "a coherent block"};
    std::string line = names[u32(block.kind)] + (" of " + std::to_string(block.size)) + " bytes from " +
                       kern::to_text(block.allocated);
    if (block.kind == Kind::Free)
        line += ", freed by " + kern::to_text(block.freed);
    return line;
}

void for_each_live_block(const std::function<void(const Block &)> &visit)
{
    for (u32 i = 0; i < it.slabs_used; i++)
        for (u32 k = 0; k < it.slabs[i].cut; k++)
            if (it.slabs[i].blocks[k].kind != Kind::Free)
                visit(it.slabs[i].blocks[k]);
}

void describe_live_blocks(std::string &out, Kind kind)
{
    Report report{out};
    for_each_live_block([&](const Block &block) {
        if (block.kind == kind)
            report.addLine(to_text(block));
    });
}

} // namespace arena
} // namespace kern
