#include "tests/fixtures/bare_adapter.h"

#include "ql_wifi/embedded/tx_rx/rx_indicate.h"
#include "ql_wifi/os/linux/dma.h"
#include "ql_wifi/os/linux/packet.h"

#include "platform/kernel/memory.h"

#include <cstring>
#include <gtest/gtest.h>

static constexpr u8 kHeader[] = {2, 0, 0, 0, 0, 1, 2, 0, 0, 0, 0, 2, 0x08, 0x00}, kTpid[] = {0x81, 0x00};
static constexpr u8 kPayload[] = "payload";

static std::vector<u8> packetBytes(const NDIS_PACKET *pkt) { return {pkt->data, pkt->data + pkt->len}; }

struct PacketTest : testing::Test {
    // Returns a packet that contains "payload", with this headroom and tailroom.
    NDIS_PACKET *makePacket(u32 headroom, u32 tailroom)
    {
        NDIS_PACKET *pkt = kern::packet_alloc(headroom + sizeof kPayload + tailroom);
        kern::packet_reserve(pkt, headroom);
        std::memcpy(kern::packet_put(pkt, sizeof kPayload), kPayload, sizeof kPayload);
        return pkt;
    }
    BareAdapter board;
    VSMP_ADAPTER *pAd = board.pAd;
};

// A function that adds bytes in front of a frame or behind it must not write into bytes that another packet uses. It
// therefore copies a packet that is shared or full, and frees the packet that the copy replaces. If it forgets the
// second step, the kernel layer reports a leak at the end of the test.
TEST_F(PacketTest, SharedOrFullPacketIsCopiedBeforeItGrows)
{
    const struct {
        u32 headroom, tailroom;
        bool cloned, copied_for_head, copied_for_mic;
    } cases[] = {{32, 8, false, false, false},
                 {31, 8, false, true, false},
                 {32, 7, false, true, true},
                 {32, 8, true, true, true}};
    for (auto &c : cases) {
        for (const bool mic : {false, true}) {
            NDIS_PACKET *pkt = makePacket(c.headroom, c.tailroom);
            NDIS_PACKET *clone = c.cloned ? DuplicatePacket(nullptr, pkt) : nullptr;
            const u8 *before = pkt->data;
            NDIS_PACKET *now = mic ? duplicate_pkt_with_TKIP_MIC(pAd, pkt) : ExpandPacket(pAd, pkt, 32, 8);

            EXPECT_EQ(mic ? c.copied_for_mic : c.copied_for_head, now->data != before);
            EXPECT_GE(kern::packet_tailroom(now), 8u);
            EXPECT_GE(kern::packet_headroom(now), mic ? c.headroom : 32u);
            EXPECT_EQ(0, std::memcmp(kPayload, now->data, now->len));
            std::memset(kern::packet_put(now, 8), 0xEE, 8);
            if (clone) {
                EXPECT_EQ(sizeof kPayload, clone->len);
                VSMPFreeNdisPacket(pAd, clone);
            }
            VSMPFreeNdisPacket(pAd, now);
        }
    }

    NDIS_PACKET *lost = makePacket(0, 0);
    board.kernel.faults.allocation = 1;
    EXPECT_EQ(nullptr, ExpandPacket(pAd, lost, 1, 0));
}

TEST_F(PacketTest, ReceivedFramesReachTheStackWithTheirVlanTag)
{
    NetDevice *dev = board.kernel.addDevice("vn0");
    ASSERT_EQ(0, board.kernel.ifUp("vn0"));

    std::vector<u8> plain{std::begin(kHeader), std::end(kHeader)}, tagged = plain;
    plain.insert(plain.end(), std::begin(kPayload), std::end(kPayload));
    // A VLAN ID has 12 bits, so 0x1234 becomes 0x234; the priority is 5.
    tagged.insert(tagged.begin() + 12, {0x81, 0x00, 0xA2, 0x34});
    tagged.insert(tagged.end(), std::begin(kPayload), std::end(kPayload));

    NDIS_PACKET *untagged = makePacket(32, 0), *rebuilt = makePacket(32, 0);
    wlan_802_11_to_802_3_packet(dev, 0, 0, 5, untagged, untagged->data, untagged->len, kHeader, kTpid);
    wlan_802_11_to_802_3_packet(dev, 0, 0x1234, 5, rebuilt, rebuilt->data, rebuilt->len, kHeader, kTpid);
    announce_802_3_packet(pAd, untagged, 0);
    announce_802_3_packet(pAd, rebuilt, 0);
    announce_802_3_packet(
        pAd, duplicate_pkt_vlan(dev, 0x1234, 5, kHeader, sizeof kHeader, kPayload, sizeof kPayload, kTpid), 0);
    board.kernel.run(10);
    EXPECT_EQ((std::vector{plain, tagged, tagged}), board.kernel.takeReceivedFrames("vn0"));

    NDIS_PACKET *update = VsmpOsPktIappMakeUp(dev, kHeader);
    EXPECT_EQ((std::vector<u8>{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 2, 0, 0, 0, 0, 1, 0, 6, 0, 1, 0xAF, 0x81, 1, 2}),
              packetBytes(update));
    VSMPFreeNdisPacket(pAd, update);
}

// A received frame may have the full requested length. The buffer must be longer, because the packet that is built
// around the buffer has a trailer behind the frame.
TEST_F(PacketTest, ReceiveBufferHoldsTheRequestedLength)
{
    for (const u32 length : {1600u, 1900u, 3000u}) {
        void *data;
        u32 bus;
        u8 *fragment = VSMP_AllocateRxPacketBufferOnly(pAd, board.pci, length, FALSE, &data, &bus);
        ASSERT_EQ(fragment + RX_FRAG_HEADROOM, data);
        linux_pci_unmap_single(board.pci, bus, length, OS_DMA_FROM_DEVICE);
        std::memset(data, 0x55, length);

        NDIS_PACKET *pkt = kern::packet_wrap(fragment, rx_page_frag_size(length));
        kern::packet_reserve(pkt, RX_FRAG_HEADROOM);
        kern::packet_put(pkt, length);
        EXPECT_EQ(std::vector<u8>(length, 0x55), packetBytes(pkt));
        VSMPFreeNdisPacket(pAd, pkt);
    }
    EXPECT_EQ(1984u, rx_page_frag_size(1600));
    EXPECT_EQ(3296u, rx_page_frag_size(3000));
}

TEST_F(PacketTest, ReceiveBufferIsFreedIfItsMappingFails)
{
    for (u32 fails = 0; fails < 4; fails++) {
        void *data = this;
        u32 bus = 1;
        (fails & 1 ? board.kernel.faults.mapping : board.kernel.faults.allocation) = 1;
        if (fails & 2)
            EXPECT_EQ(nullptr, VSMP_AllocateRxPacketBuffer(pAd, board.pci, 1700, FALSE, &data, &bus));
        else
            EXPECT_EQ(nullptr, VSMP_AllocateRxPacketBufferOnly(pAd, board.pci, 1900, FALSE, &data, &bus));
        EXPECT_EQ(nullptr, data);
        EXPECT_EQ(0u, bus);
    }
    EXPECT_EQ(2u, board.kernel.countLogged("can't allocate rx 1700 size packet"));
}
