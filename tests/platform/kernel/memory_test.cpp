#include "platform/kernel/memory.h"

#include "platform/kernel/world.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace kern {

// For memory that a driver forgets to free, the report contains the size and the function that allocated it.
TEST(Memory, LedgerKnowsLiveMemoryAndItsAllocator)
{
    Kernel kernel;
    const Ledger before = kernel.ledger();
    void *small = alloc_atomic(100), *sleeping = alloc(28), *large = valloc(5 << 20);
    u8 *fragment = frag_alloc(1984);
    frag_get(fragment + 1983);

    const Ledger now = kernel.ledger();
    EXPECT_EQ(3u, now.blocks - before.blocks);
    EXPECT_EQ(128u + (5 << 20), now.bytes - before.bytes);
    EXPECT_EQ(1u, now.fragments - before.fragments);
    const std::string report = kernel.describe(now);
    EXPECT_NE(std::string::npos, report.find("a block of 28 bytes from kern::Memory_LedgerKnows")) << report;
    EXPECT_NE(std::string::npos, report.find("a fragment of 1984 bytes from kern::Memory_LedgerKnows")) << report;

    free(small);
    free(sleeping);
    vfree(large);
    free(nullptr);
    vfree(nullptr);
    frag_put(fragment + 96);
    EXPECT_EQ(1u, kernel.ledger().fragments - before.fragments);
    frag_put(fragment);
    EXPECT_EQ(before, kernel.ledger());
}

// A sweep makes the first, the second and each further allocation fail in turn. All kinds of allocations must therefore
// be able to fail, and share one counter.
TEST(Memory, InjectedFaultFailsEachKindOfAllocation)
{
    Kernel kernel;
    const Ledger before = kernel.ledger();
    kernel.faults.allocations = 0;
    kernel.faults.allocation = 1;
    EXPECT_EQ(nullptr, alloc_atomic(8));
    kernel.faults.allocation = 1;
    EXPECT_EQ(nullptr, valloc(8));
    kernel.faults.allocation = 1;
    EXPECT_EQ(nullptr, frag_alloc(8));
    kernel.faults.allocation = 1;
    EXPECT_EQ(nullptr, packet_alloc(8));
    EXPECT_EQ(4u, kernel.faults.allocations);

    // A size that was calculated as less than zero is refused.
    EXPECT_EQ(nullptr, alloc(std::size_t(-4)));
    EXPECT_EQ(nullptr, valloc(std::size_t(-4)));
    EXPECT_EQ(nullptr, frag_alloc(std::size_t(-4)));
    EXPECT_EQ(nullptr, packet_alloc(u32(-4)));
    EXPECT_EQ(before, kernel.ledger());
}

// Fragments of different sizes must not overlap, also when freed memory is used again.
TEST(Memory, FragmentsOfAllSizesDoNotOverlap)
{
    Kernel kernel;
    std::vector<std::pair<u8 *, std::size_t>> taken;
    for (int round = 0; round < 3; round++) {
        for (std::size_t size = 1; size < 900'000; size += 1 + size / 5)
            for (int i = 0; i < 3; i++)
                taken.emplace_back(frag_alloc(size), size);
        std::sort(taken.begin(), taken.end());
        for (std::size_t i = 0; i < taken.size(); i++) {
            ASSERT_NE(nullptr, taken[i].first);
            ASSERT_EQ(0u, uptr(taken[i].first) % 64);
            ASSERT_TRUE(i == 0 || taken[i - 1].first + taken[i - 1].second + 64 <= taken[i].first);
            taken[i].first[taken[i].second - 1] = 1;
        }
        for (auto &[start, size] : taken)
            frag_put(start + size - 1);
        taken.clear();
    }
    EXPECT_EQ(0u, kernel.ledger().fragments);
}

TEST(MemoryDeathTest, InvalidFreeOrAccessEndsTheProcess)
{
    Kernel kernel;
    auto *block = static_cast<u8 *>(alloc(40));
    u8 *fragment = frag_alloc(100);
    EXPECT_DEATH((free(block), free(block)),
                 "a second time: it was a block of 40 bytes from kern::Memory.*freed by kern::Memory");
    EXPECT_DEATH(free(block + 8), "lies inside a block of 40 bytes");
    EXPECT_DEATH(vfree(block), "other allocator");
    EXPECT_DEATH(free(fragment), "as a block, but it is a fragment of 100 bytes");
    EXPECT_DEATH((frag_put(fragment), frag_put(fragment)), "it is freed memory of 100 bytes from .*freed by");
    EXPECT_DEATH(frag_put(block), "no fragment");
    // The address sanitizer reports accesses behind a fragment, and accesses after the fragment was freed.
    EXPECT_DEATH(fragment[100]++, "use-after-poison");
    EXPECT_DEATH((frag_put(fragment), fragment[0]++), "use-after-poison");
    free(block);
    frag_put(fragment);
}

} // namespace kern
