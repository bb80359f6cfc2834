#include "tests/fixtures/ring_board.h"

#include "ql_wifi/embedded/common/rings/tx_ring.h"
#include "ql_wifi/hw_ctrl/access/cmm_chip_ql.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/packet.h"

#include <gtest/gtest.h>

// Frames that are sent without a token: the packet belongs to its ring slot until the chip has read it. The chip's DMA
// engine is off, and the tests set its read position: dma_idx is the next slot that the engine would read.
struct TxRings : testing::Test {
    TxRings()
    {
        VS54XXDMADisable(pAd);
        board.card.onRead(0x430C, [this](u32) { return dma_idx; });
        for (u32 i = 0; i < sizeof blk.first_buf; i++)
            blk.first_buf[i] = u8(i);
        blk.MpduHeaderLen = 24;
        blk.HdrPadLen = 2;
    }
    void loadPacket(NDIS_PACKET *pkt)
    {
        blk.cur_pkt = pkt;
        blk.pSrcBufData = pkt->data;
        blk.SrcBufLen = pkt->len;
    }
    const PCI_DMA_DESC &desc(u32 slot) { return *pAd->TxRing[0].Cell[slot].AllocVa; }

    RingBoard board;
    VSMP_ADAPTER *pAd = board.pAd;
    const u32 packets_before = board.packetsAlive();
    u32 dma_idx = 0;
    TX_BLK blk = {};
    u16 free_num = 1023;
};

TEST_F(TxRings, AggregateBeginsWithItsLength)
{
    blk.TxFrameType = TX_VESNOR_FRAME;
    blk.TotalFrameNum = 2;
    for (u8 n : {0, 1}) {
        loadPacket(board.createEthernetPacket(300));
        EXPECT_EQ(n, VsmpPCI_WriteMultiTxResource(pAd, &blk, n, &free_num));
    }
    VsmpPCI_FinalWriteTxResource(pAd, &blk, 0x1234, 0);
    VsmpPCI_FinalWriteTxResource(pAd, &blk, 0x1234, TX_SLOT_NONE);

    EXPECT_EQ((24u + 2 + 32) << 16 | 300, desc(0).word1);
    EXPECT_EQ(24u << 16 | 300 | DESC_LASTSEC1, desc(1).word1);
    const u8 *first = pAd->TxRing[0].Cell[0].DmaBuf.AllocVa;
    EXPECT_EQ((std::vector<u8>{0x34, 0x12, 6}), std::vector<u8>(first, first + 3));
    EXPECT_EQ(1021, free_num);
}

// The first three slots contain fragments of one packet. Each has a DMA mapping of its own, and the packet is freed
// with the last fragment. The fourth slot contains a frame without payload.
TEST_F(TxRings, ReclaimFreesPacketsAndMappings)
{
    blk.TotalFragNum = 2;
    loadPacket(board.createEthernetPacket(300));
    for (u8 n : {0, 1, 2}) {
        blk.SrcBufLen = 100;
        EXPECT_EQ(n, VsmpPCI_WriteFragTxResource(pAd, &blk, n, &free_num));
    }
    loadPacket(board.createEthernetPacket(60));
    blk.SrcBufLen = 0;
    EXPECT_EQ(3, VsmpPCI_WriteSingleTxResource(pAd, &blk, TRUE, &free_num));
    EXPECT_EQ(58u << 16 | DESC_LASTSEC0, desc(3).word1);

    const auto alive = [&] { return board.packetsAlive() - packets_before; };
    dma_idx = 2;
    VSMPFreeTXDUponTxDmaDone(pAd, QID_BE, 0);
    EXPECT_EQ(2u, alive());

    dma_idx = 4;
    pAd->bRegAccessBlocked = 1;
    VSMPFreeTXDUponTxDmaDone(pAd, QID_BE, 0);
    pAd->bRegAccessBlocked = 0;
    EXPECT_EQ(2u, alive()) << "an index that can't be read is not 0";

    VSMPFreeTXDUponTxDmaDone(pAd, QID_BE, 0);
    EXPECT_EQ(0u, alive());
    EXPECT_EQ(0u, board.kernel.ledger().mapped_to);
}

TEST_F(TxRings, CallerKeepsPacketThatTheRingRefuses)
{
    loadPacket(board.createEthernetPacket(300));
    blk.MpduHeaderLen = 128 - 32 - 2 + 1;
    EXPECT_EQ(TX_SLOT_NONE, VsmpPCI_WriteSingleTxResource(pAd, &blk, TRUE, &free_num));
    blk.MpduHeaderLen = 24;
    board.kernel.faults.mapping = 1;
    EXPECT_EQ(TX_SLOT_NONE, VsmpPCI_WriteSingleTxResource(pAd, &blk, TRUE, &free_num));
    EXPECT_EQ(DESC_DMADONE, desc(0).word1);

    for (u32 slot = 0; slot < 1023; slot++) {
        EXPECT_EQ(slot, VsmpPCI_WriteSingleTxResource(pAd, &blk, TRUE, &free_num));
        loadPacket(board.createEthernetPacket(60));
    }
    EXPECT_EQ(TX_SLOT_NONE, VsmpPCI_WriteSingleTxResource(pAd, &blk, TRUE, &free_num));
    EXPECT_EQ(0, free_num);
    VSMPFreeNdisPacket(pAd, blk.cur_pkt);
}

// A station with queued packets may lose its place in the sending order. It gets a new place when the chip has sent one
// of its frames.
TEST_F(TxRings, StationWithMorePacketsIsQueuedAgain)
{
    TR_ENTRY &station = pAd->MacTab.tr_entry[RingBoard::STATION];
    station.enq_cap = 1;
    station.tx_queue[QID_VI].Number = 5;
    station.TokenCount[QID_VI] = 1;
    for (u32 i = 0; i < 2; i++) {
        loadPacket(board.createEthernetPacket(60));
        VsmpPCI_WriteSingleTxResource(pAd, &blk, TRUE, &free_num);
    }
    dma_idx = 2;
    VSMPFreeTXDUponTxDmaDone(pAd, QID_VI, 0);
    EXPECT_EQ(1u, pAd->tx_swq[QID_VI].EnqIdx);
    EXPECT_EQ(RingBoard::STATION, pAd->tx_swq[QID_VI].swq[0]);
    EXPECT_EQ(0u, station.TokenCount[QID_VI]);
}
