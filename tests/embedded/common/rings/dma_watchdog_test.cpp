#include "ql_wifi/embedded/common/rings/dma_watchdog.h"

#include "ql_wifi/embedded/common/transmit/fast_path.h"
#include "ql_wifi/os/linux/lock.h"
#include "tests/fixtures/ring_board.h"

#include <gtest/gtest.h>

struct DmaWatchdog : testing::Test {
    RingBoard board;
    VSMP_ADAPTER *pAd = board.pAd;
    chip::Settings &chip = board.card.settings;

    DmaWatchdog() { flags_set(&pAd->Flags, fVSMP_ADAPTER_INITIALIZED); }
    void send(u32 frames)
    {
        for (u32 i = 0; i < frames; i++)
            FullOffloadFrameTx(pAd, board.createEthernetPacket(500), QID_BE, 0);
        board.kernel.run(50);
    }
};

TEST_F(DmaWatchdog, StalledTxDmaIsResetWithoutLosingTokensOrPackets)
{
    const u32 tokens = board.tokensFree(), packets = board.packetsAlive();
    send(200); // at the reset, some frames are not sent yet, and some reports of sent frames are not read yet
    chip.tx_stalled = true;
    for (int period = 1; period <= 10; period++)
        PDMAWatchDog(pAd);
    EXPECT_EQ(0u, pAd->TxRCntr);
    PDMAWatchDog(pAd);
    EXPECT_EQ(1u, pAd->TxRCntr);
    EXPECT_EQ(0u, pAd->PDMARFailCount);
    EXPECT_FALSE(flags_any(&pAd->Flags, fVSMP_ADAPTER_DISABLE_DEQUEUE));

    chip.tx_stalled = false;
    board.runRings();
    EXPECT_EQ(tokens, board.tokensFree());
    EXPECT_EQ(packets, board.packetsAlive());
    const std::size_t before = board.card.data->sent.size();
    send(20);
    board.runRings();
    EXPECT_EQ(before + 20, board.card.data->sent.size());
}

TEST_F(DmaWatchdog, PseIsResetAfterTenBusyPeriodsIfRingsAreReady)
{
    chip.rx_pse_idle = false;
    chip.pse_status = 0xC0010000;
    chip.pse_reset_fails = true;
    for (int period = 1; period <= 10; period++)
        PSEWatchDog(pAd);
    EXPECT_EQ(10, pAd->RxPseCheckTimes);
    EXPECT_EQ(10u, pAd->PSETriggerType1Count);
    EXPECT_EQ(10u, pAd->PSETriggerType2Count);
    PSEWatchDog(pAd);
    EXPECT_EQ(1u, pAd->RCounter);
    EXPECT_EQ(1u, pAd->PSERFailCount);
    EXPECT_TRUE(pAd->bPdmaReset) << "the DMA engine follows also then";

    const u64 accesses = board.card.accesses();
    pAd->SerCurStat = SER_STAT_STOP_PDMA_DONE;
    PSEResetAndRecovery(pAd);
    PDMAResetAndRecovery(pAd);
    pAd->SerCurStat = SER_STAT_IDLE;
    flags_clear(&pAd->Flags, fVSMP_ADAPTER_INITIALIZED);
    PSEResetAndRecovery(pAd);
    PDMAResetAndRecovery(pAd);
    EXPECT_EQ(accesses, board.card.accesses());
}

TEST_F(DmaWatchdog, RemovedCardIsNotPolled)
{
    QLPciPollTxRxEmpty(pAd);
    EXPECT_FALSE(flags_any(&pAd->Flags, fVSMP_ADAPTER_POLL_IDLE));
    flags_set(&pAd->Flags, fVSMP_ADAPTER_NIC_NOT_EXIST);
    const u64 accesses = board.card.accesses();
    QLPciPollTxRxEmpty(pAd);
    EXPECT_TRUE(flags_any(&pAd->Flags, fVSMP_ADAPTER_POLL_IDLE));
    EXPECT_EQ(accesses, board.card.accesses());
}
