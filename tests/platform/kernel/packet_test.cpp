#include "platform/kernel/packet.h"

#include "platform/kernel/memory.h"
#include "platform/kernel/sched.h"
#include "platform/kernel/world.h"

#include <gtest/gtest.h>

#include <cstring>

namespace kern {

static std::string packetBytes(const Packet *p) { return {reinterpret_cast<const char *>(p->data), p->len}; }

static Packet *packet_with(const char *text, u32 headroom, u32 tailroom)
{
    const u32 len = u32(std::strlen(text));
    Packet *p = packet_alloc(headroom + len + tailroom);
    packet_reserve(p, headroom);
    std::memcpy(packet_put(p, len), text, len);
    return p;
}

TEST(Packet, BytesAreAddedAndRemovedAtBothEnds)
{
    Kernel kernel;
    Packet *p = packet_with("header, body", 4, 3);
    EXPECT_EQ(4u, packet_headroom(p));
    EXPECT_EQ(3u, packet_tailroom(p));

    std::memcpy(packet_push(p, 4), "802 ", 4);
    std::memcpy(packet_put(p, 3), "fcs", 3);
    EXPECT_EQ("802 header, bodyfcs", packetBytes(p));
    EXPECT_EQ(nullptr, packet_pull(p, 20));
    EXPECT_EQ(p->data, packet_pull(p, 12));
    packet_trim(p, 4);
    packet_trim(p, 5);
    EXPECT_EQ("body", packetBytes(p));
    EXPECT_EQ(3u, packet_tailroom(p));
    packet_free(p);
}

// A clone has its own pointers, and is freed on its own. packet_shared() shows that the bytes are shared, so that code
// can copy them before it writes.
TEST(Packet, ClonesShareBytesAndNothingElse)
{
    Kernel kernel;
    Packet *p = packet_with("abcdef", 2, 2);
    p->cb[12] = 7;
    p->socket = &kernel;
    p->destructor = [](Packet *) {};
    EXPECT_FALSE(packet_shared(p));

    Packet *clone = packet_clone(p);
    EXPECT_TRUE(packet_shared(p) && packet_shared(clone) && p->cloned && clone->cloned);
    EXPECT_EQ(nullptr, clone->socket);
    EXPECT_EQ(nullptr, clone->destructor);
    EXPECT_EQ(7, clone->cb[12]);
    clone->cb[12] = 8;
    packet_pull(clone, 3);
    EXPECT_EQ("abcdef", packetBytes(p));
    EXPECT_EQ(7, p->cb[12]);

    Packet *copy = packet_copy(clone, 5, 9);
    EXPECT_EQ(5u, packet_headroom(copy));
    EXPECT_EQ(9u, packet_tailroom(copy));
    EXPECT_FALSE(packet_shared(copy) || copy->cloned);
    copy->data[0] = 'D';

    packet_free(p);
    EXPECT_EQ("def", packetBytes(clone));
    EXPECT_FALSE(packet_shared(clone));
    packet_free(clone);
    EXPECT_EQ("Def", packetBytes(copy));
    EXPECT_EQ(8, copy->cb[12]);
    packet_consume(copy);
    EXPECT_EQ(0u, kernel.ledger().packets);
}

// For received frames: packet_wrap() gives a fragment to a packet, and packet_unwrap() takes the fragment out of the
// packet again.
TEST(Packet, WrapsAFragmentAndReleasesIt)
{
    Kernel kernel;
    u8 *fragment = frag_alloc(1984);
    fragment[1983] = 42;
    Packet *p = packet_wrap(fragment, 1984);
    packet_reserve(p, 96);
    EXPECT_EQ(1696u, packet_tailroom(p));
    EXPECT_EQ(fragment + 96, packet_put(p, 1696));
    packet_unwrap(p);
    fragment[1983] = 43;

    kernel.faults.allocation = 1;
    EXPECT_EQ(nullptr, packet_wrap(fragment, 1984));
    EXPECT_EQ(1u, kernel.ledger().fragments);

    p = packet_wrap(fragment, 1984);
    Packet *clone = packet_clone(p);
    packet_free(p);
    EXPECT_EQ(1u, kernel.ledger().fragments);
    packet_free(clone);
    EXPECT_EQ(0u, kernel.ledger().fragments);
}

// A socket waits until the bytes of its packet are sent. The destructor notifies the socket exactly once, in whichever
// way the packet ends.
TEST(Packet, SocketDestructorRunsOnce)
{
    Kernel kernel;
    static int left;
    auto sent = [&] {
        Packet *p = packet_with("x", 0, 0);
        p->socket = &kernel;
        p->destructor = [](Packet *packet) { left += packet->socket != nullptr; };
        return p;
    };
    left = 0;
    Packet *p = sent();
    packet_orphan(p);
    EXPECT_EQ(1, left);
    EXPECT_EQ(nullptr, p->socket);
    packet_free(p);
    EXPECT_EQ(1, left);

    p = sent();
    const u32 state = local_irq_save();
    packet_free_irq(p);
    local_irq_restore(state);
    EXPECT_EQ(2, left);
}

TEST(PacketDeathTest, OverrunOrUseAfterFreeEndsTheProcess)
{
    Kernel kernel;
    Packet *p = packet_with("abcd", 2, 2);
    EXPECT_DEATH(packet_push(p, 3), "pushes 3 bytes of a packet from .*packet_with.* room for 2");
    EXPECT_DEATH(packet_put(p, 3), "puts 3 bytes of a packet .* room for 2");
    EXPECT_DEATH(packet_reserve(p, 1), "reserves 1 bytes");
    EXPECT_DEATH((packet_free(p), packet_free(p)), "free already: a packet from .*packet_with.*freed by");
    EXPECT_DEATH((packet_free(p), packet_put(p, 1)), "free already");
    EXPECT_DEATH((packet_free(p), p->len++), "use-after-poison");
    EXPECT_DEATH((local_irq_save(), packet_free(p)), "only packet_free_irq may");
    EXPECT_DEATH(p->end[0]++, "use-after-poison");
    packet_free(p);

    u8 *fragment = frag_alloc(1984);
    EXPECT_DEATH(packet_wrap(fragment, 2188), "wraps a packet of 2188 bytes around a fragment of 1984");
    p = packet_wrap(fragment, 1984);
    EXPECT_DEATH(packet_wrap(fragment, 1984), "has one already");
    EXPECT_DEATH(frag_put(fragment), "belongs to the packet around it");
    EXPECT_DEATH((packet_clone(p), packet_unwrap(p)), "a clone still uses");
    packet_free(p);
}

} // namespace kern
