#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/embedded/common/rings/rx_ring.h"
#include "ql_wifi/embedded/tx_rx/wdev_rx.h"
#include "ql_wifi/os/linux/lock.h"
#include "tests/fixtures/ring_board.h"

#include <gtest/gtest.h>

using Bytes = std::vector<u8>;

static void put32(Bytes &to, u32 at, u32 value)
{
    for (u32 i = 0; i < 4; i++)
        to[at + i] = u8(value >> 8 * i);
}

struct RxRing : testing::Test {
    RingBoard board;
    VSMP_ADAPTER *pAd = board.pAd;
    RX_RING &ring = pAd->RxRing[0];
    u32 pending = 0;
    u8 again = 0;

    // Returns a receive buffer of this total length: a descriptor, an 802.11 header, and bytes whose values depend on
    // their position.
    static Bytes makeRxBuffer(std::size_t length)
    {
        Bytes bytes(length);
        for (std::size_t i = 16; i < length; i++)
            bytes[i] = u8(i * 31 >> 3);
        put32(bytes, 0, u32(length) | 2u << 29);
        put32(bytes, 8, 255);
        bytes[16] = 0x08, bytes[17] = 0;
        return bytes;
    }
    static Bytes makeTokenReturnEvent(std::initializer_list<u16> tokens)
    {
        Bytes bytes(8 + 2 * tokens.size());
        put32(bytes, 0, u32(bytes.size()) | u32(tokens.size()) << 16 | 6u << 29);
        for (std::size_t i = 0; i < tokens.size(); i++)
            bytes[8 + 2 * i] = u8(tokens.begin()[i]), bytes[9 + 2 * i] = u8(tokens.begin()[i] >> 8);
        return bytes;
    }
    void receiveBuffer(const Bytes &buffer, chip::Up up = chip::Up::Rx0) { board.card.sendToHost(up, buffer, false); }

    // Reads the next frame from the ring. Returns the frame without its descriptor, or nothing.
    Bytes readNextFrame(u8 number = 0)
    {
        RX_BLK block{}, *pRxBlk = &block;
        NDIS_PACKET *pkt = GetPacketFromRxRing(pAd, &pRxBlk, &again, &pending, number);
        if (!pkt)
            return {};
        Bytes bytes(pkt->data, pkt->data + pkt->len);
        free_received_frame(pAd, pRxBlk, pkt);
        return bytes;
    }
    static Bytes frameInRxBuffer(const Bytes &buffer) { return {buffer.begin() + 16, buffer.end()}; }

    // Advances the ring to this slot, so that the next frames wrap around the end of the ring.
    void advanceRingTo(u32 slot)
    {
        while (ring.RxSwReadIdx != slot) {
            receiveBuffer(makeRxBuffer(60));
            readNextFrame();
        }
    }
};

TEST_F(RxRing, CpuIndexIsWrittenOncePer32Slots)
{
    u32 told = 0;
    board.card.onWrite(0x4408, [&](u32, u32 written) {
        told++;
        return written;
    });
    for (u32 i = 0; i < 90; i++)
        receiveBuffer(makeRxBuffer(1500));
    EXPECT_TRUE(vsmp_rx_done_handle(pAd));
    EXPECT_EQ(65u, pAd->RxFrameCnt);
    EXPECT_FALSE(vsmp_rx_done_handle(pAd));
    EXPECT_EQ(90u, pAd->RxFrameCnt);
    EXPECT_EQ(3u, told) << "after slots 31 and 63, and at the end";
    EXPECT_EQ(89u, board.card.peek(0x4408));
}

TEST_F(RxRing, ScatteredFramesAreJoinedAcrossTheRingsEnd)
{
    advanceRingTo(510);
    for (const std::size_t length : {4000, 1900, 1901, 60}) {
        receiveBuffer(makeRxBuffer(length));
        EXPECT_EQ(frameInRxBuffer(makeRxBuffer(length)), readNextFrame()) << length;
    }
    EXPECT_EQ((510u + 3 + 1 + 2 + 1) % 512, ring.RxSwReadIdx);

    // A firmware event that spans several slots is joined, too.
    static Bytes seen;
    pAd->chipOps.RxEventHandler = [](VSMP_ADAPTER *, const u8 *event, NDIS_PACKET *pkt) {
        seen = {event, static_cast<const u8 *>(pkt->data + pkt->len)};
    };
    Bytes event = makeRxBuffer(3000);
    put32(event, 0, 3000 | 7u << 29);
    receiveBuffer(event, chip::Up::Rx1);
    EXPECT_FALSE(RxRing1DoneInterruptHandle(pAd));
    EXPECT_EQ(frameInRxBuffer(event), seen);
}

TEST_F(RxRing, MemoryShortageLosesFramesButNoTokens)
{
    const u32 free_tokens = board.tokensFree();
    const u32 packets = board.packetsAlive();
    for (const u8 number : {1, 0}) {
        const u16 token = cut_through_tx_enq(pAd->PktTokenCtrl, board.createEthernetPacket(100), CT_TYPE_DATA, 0, 0);
        receiveBuffer(makeTokenReturnEvent({token}), number == 1 ? chip::Up::Rx1 : chip::Up::Rx0);
        if (number == 0) {
            receiveBuffer(makeRxBuffer(100));
            receiveBuffer(makeRxBuffer(200));
        }
        board.kernel.faults.allocation = 1;
        EXPECT_EQ(Bytes{}, readNextFrame(number));
        EXPECT_EQ(free_tokens, board.tokensFree()) << "ring " << int(number);
        EXPECT_EQ(packets, board.packetsAlive());
    }
    EXPECT_EQ(2u, pending) << "go on: no interrupt tells of the others";
    EXPECT_EQ(frameInRxBuffer(makeRxBuffer(100)), readNextFrame());

    // The driver gets memory for a new buffer in the ring, but not for the packet of the received frame.
    board.kernel.faults.allocation = 2;
    EXPECT_EQ(Bytes{}, readNextFrame());
    for (u32 n = 1; n < 8; n++) { // the n-th allocation for a long frame fails
        receiveBuffer(makeRxBuffer(5000));
        board.kernel.faults.allocation = n;
        const Bytes got = readNextFrame();
        EXPECT_TRUE(got.empty() || got == frameInRxBuffer(makeRxBuffer(5000)));
        receiveBuffer(makeRxBuffer(70));
        board.kernel.faults.allocation = 0;
        EXPECT_EQ(frameInRxBuffer(makeRxBuffer(70)), readNextFrame()) << "the next frame is read from its own start";
    }
}

TEST_F(RxRing, FailedDmaMappingIsRetried)
{
    receiveBuffer(makeRxBuffer(100));
    receiveBuffer(makeRxBuffer(200));
    pAd->bPdmaReset = 0;
    board.kernel.faults.allocation = 1;
    board.kernel.faults.mapping = 1;
    EXPECT_EQ(Bytes{}, readNextFrame());
    EXPECT_EQ(0u, ring.RxSwReadIdx);
    EXPECT_EQ(Bytes{}, readNextFrame());
    EXPECT_EQ(frameInRxBuffer(makeRxBuffer(200)), readNextFrame());
}

TEST_F(RxRing, ElevenFramesAreDroppedAfterADmaReset)
{
    pAd->bPdmaReset = 1;
    for (u32 i = 1; i <= 12; i++) {
        receiveBuffer(makeRxBuffer(100 + i));
        EXPECT_EQ(i == 12 ? frameInRxBuffer(makeRxBuffer(112)) : Bytes{}, readNextFrame()) << i;
        EXPECT_EQ(i < 12, again);
    }
    EXPECT_FALSE(pAd->bPdmaReset);
}

TEST_F(RxRing, InvalidFrameIsDroppedWithAllItsSlots)
{
    const auto spoil = [&](u32 slot, u32 word1) { ring.Cell[slot].AllocVa->word1 = word1; };
    const u32 done = DESC_DMADONE, last = DESC_LASTSEC0;

    receiveBuffer(makeRxBuffer(100));
    receiveBuffer(makeRxBuffer(100));
    spoil(0, done | last | 1901 << 16); // the length exceeds the buffer
    EXPECT_EQ(Bytes{}, readNextFrame());
    EXPECT_EQ(frameInRxBuffer(makeRxBuffer(100)), readNextFrame());

    for (u32 i = 0; i < 12; i++)
        receiveBuffer(makeRxBuffer(1900));
    for (u32 i = 2; i < 13; i++)
        spoil(i, done | 1900 << 16); // 22,800 bytes in 12 slots are too long for a frame
    EXPECT_EQ(Bytes{}, readNextFrame());
    EXPECT_EQ(14u, ring.RxSwReadIdx);

    receiveBuffer(makeRxBuffer(1900));
    spoil(14, done | 1900 << 16); // the chip has not filled the frame's next slot yet
    EXPECT_EQ(Bytes{}, readNextFrame());
    EXPECT_TRUE(again);
    EXPECT_EQ(14u, ring.RxSwReadIdx);
    receiveBuffer(makeRxBuffer(50));
    EXPECT_EQ(1900u - 16, readNextFrame().size()) << "as long as its descriptor says";
    EXPECT_EQ(16u, ring.RxSwReadIdx);
}

TEST_F(RxRing, FramesAreDroppedWhileCardOrDriverIsNotReady)
{
    receiveBuffer(makeRxBuffer(100));
    flags_clear(&pAd->Flags, fVSMP_ADAPTER_MLME_INITIALIZED);
    EXPECT_EQ(Bytes{}, readNextFrame());
    EXPECT_EQ(1u, ring.RxSwReadIdx);

    flags_set(&pAd->Flags, fVSMP_ADAPTER_HALT_IN_PROGRESS);
    receiveBuffer(makeRxBuffer(100));
    EXPECT_FALSE(vsmp_rx_done_handle(pAd));
    EXPECT_EQ(0u, pAd->RxFrameCnt);

    receiveBuffer(makeRxBuffer(100));
    board.card.vanish();
    EXPECT_EQ(Bytes{}, readNextFrame());
    EXPECT_FALSE(vsmp_rx_done_handle(pAd));
    EXPECT_EQ(2u, ring.RxSwReadIdx);
}

TEST_F(RxRing, EachTxTokenIsFreedOnceAndInvalidOnesAreLogged)
{
    const u32 free_tokens = board.tokensFree();
    u16 token[3];
    for (u16 &t : token)
        t = cut_through_tx_enq(pAd->PktTokenCtrl, board.createEthernetPacket(100), CT_TYPE_DATA, 0, 0);

    Bytes wrong = makeTokenReturnEvent({token[0], token[1]});
    wrong[0]++;
    receiveBuffer(wrong);
    readNextFrame();
    EXPECT_EQ(free_tokens - 3, board.tokensFree());

    receiveBuffer(makeTokenReturnEvent({token[2], token[0], token[0], 4095, 5000, token[1]}));
    readNextFrame();
    EXPECT_EQ(free_tokens, board.tokensFree());
    EXPECT_EQ(3u, board.kernel.countLogged("but PktPtr is NULL"));
}
