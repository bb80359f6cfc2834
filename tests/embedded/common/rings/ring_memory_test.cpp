#include "tests/fixtures/ring_board.h"

#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/embedded/common/rings/ring_memory.h"
#include "ql_wifi/embedded/common/rings/rx_ring.h"
#include "ql_wifi/os/linux/dma.h"

#include <gtest/gtest.h>

struct RingMemory : testing::Test {
    RingBoard board;
    VSMP_ADAPTER *pAd = board.pAd;
};

TEST_F(RingMemory, DescriptorsPointToTheBuffersOfTheirSlots)
{
    for (u32 mode : {+CT_MODE_TX, CT_MODE_TX | CT_MODE_RX}) {
        VSMPResetTxRxRingMemory(pAd);
        ASSERT_TRUE(cut_through_init(&pAd->PktTokenCtrl, pAd));
        cut_through_set_mode(&pAd->PktTokenCtrl->CtMode, mode);
        ASSERT_EQ(STATUS_OK, VSMPInitTxRxRingMemory(pAd));
        cut_through_set_mode(&pAd->PktTokenCtrl->CtMode, CT_MODE_TX); // the buffers keep the layout of the old mode

        const RING_CELL &tx = pAd->TxRing[1].Cell[1023];
        EXPECT_EQ(DESC_DMADONE, tx.AllocVa->word1);
        EXPECT_EQ(pAd->TxBufSpace[1].AllocPa + 1023 * 128, tx.AllocVa->SDPtr0);

        const u32 room = mode & CT_MODE_RX ? sizeof(RX_BLK) : 0;
        for (u32 r = 0; r < RX_RING_NUM; r++) {
            const RING_CELL &rx = pAd->RxRing[r].Cell[511];
            const u32 size = r ? 1700 : 1900;
            EXPECT_EQ(size << 16, rx.AllocVa->word1);
            EXPECT_EQ(rx.DmaBuf.AllocPa, rx.AllocVa->SDPtr0);
            EXPECT_EQ(size + room, rx.DmaBuf.AllocSize);
        }
        const RING_CELL &rx = pAd->RxRing[0].Cell[511];
        EXPECT_EQ(RX_FRAG_HEADROOM + room, u32(rx.DmaBuf.AllocVa - static_cast<u8 *>(rx.pNdisPacket)));
        EXPECT_EQ(room ? 511 : +CT_TOKEN_NONE, rx.TokenId);
        EXPECT_EQ(room ? 511u : 0u, rx.AllocVa->SDPtr1);
    }
}

// The status reports each failed allocation, and the teardown frees everything that was allocated before. The kernel
// layer reports leaks at the end of the test.
TEST_F(RingMemory, FailedAllocationLeaksNothing)
{
    // The first three allocations are the control block and two token lists. Then follow the buffers of both RX rings,
    // and the reassembly packet.
    constexpr u32 before_rings = 3;
    for (u32 nth : {1, 2, 3, 3 + 500, 3 + 600, 3 + 1025}) {
        VSMPResetTxRxRingMemory(pAd);
        board.kernel.faults.allocation = nth;
        EXPECT_EQ(STATUS_NO_RESOURCE, VSMPInitTxRxRingMemory(pAd)) << nth;
        // If an allocation fails in an error recovery, the card stays open, and other functions still access the rings.
        board.card.poke(0x440C, 510);
        VSMPRingCleanUp(pAd, QID_RX);
        RX_BLK block{}, *pRxBlk = &block;
        u8 again;
        u32 pending = 0;
        EXPECT_EQ(nullptr, GetPacketFromRxRing(pAd, &pRxBlk, &again, &pending, 0));
        // ring 0 lacks its last buffers, but ring 1 is filled completely
        if (nth == before_rings + 500) {
            EXPECT_EQ(nullptr, pAd->RxRing[0].Cell[511].pNdisPacket);
            EXPECT_NE(nullptr, pAd->RxRing[1].Cell[511].pNdisPacket);
        }
    }
    VSMPResetTxRxRingMemory(pAd);
    VSMPFreeTxRxRingMemory(pAd);
    board.kernel.faults.allocation = 3;
    EXPECT_EQ(STATUS_NO_RESOURCE, VSMPAllocTxRxRingMemory(pAd));
    VSMPFreeTxRxRingMemory(pAd);

    EXPECT_EQ(STATUS_OK, VSMPAllocTxRxRingMemory(pAd));
    EXPECT_EQ(STATUS_OK, VSMPInitTxRxRingMemory(pAd));
}
