#include "tests/fixtures/ring_board.h"

#include "ql_wifi/embedded/common/rings/ring_monitor.h"
#include "ql_wifi/embedded/common/rings/tx_ring.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/packet.h"

#include <gtest/gtest.h>

struct RingMonitor : testing::Test {
    RingBoard board;
    VSMP_ADAPTER *pAd = board.pAd;
};

// A monitor function returns TRUE when it finds its ring stalled for the eleventh time in a row. Then it counts anew.
TEST_F(RingMonitor, EleventhStalledPollReportsAStall)
{
    const struct {
        bool (*monitor)(VSMP_ADAPTER *);
        bool chip::Settings::*stalled;
    } cases[] = {{MonitorTxRing, &chip::Settings::tx_stalled}, {MonitorRxRing, &chip::Settings::rx_stalled}};
    for (auto &c : cases) {
        board.card.settings.*c.stalled = true;
        for (int i = 0; i < 9; i++)
            EXPECT_EQ(FALSE, c.monitor(pAd));
        board.card.settings.*c.stalled = false;
        EXPECT_EQ(FALSE, c.monitor(pAd)) << "one healthy poll starts the count again";

        board.card.settings.*c.stalled = true;
        for (int i = 0; i < 10; i++)
            EXPECT_EQ(FALSE, c.monitor(pAd));
        EXPECT_EQ(TRUE, c.monitor(pAd));
        EXPECT_EQ(FALSE, c.monitor(pAd));
    }
}

TEST_F(RingMonitor, BeaconIsSentThroughTheLastFreeSlot)
{
    WDEV &wdev = board.bss.wdev;
    TX_RING &ring = pAd->TxRing[0];
    QlUpdateBeaconToAsic(pAd, &wdev, 60); // the BSS has no beacon yet
    wdev.bcn_buf.BeaconPkt = board.createMgmtPacket(60);
    const std::vector<u8> frame(wdev.bcn_buf.BeaconPkt->data + 32, wdev.bcn_buf.BeaconPkt->data + 92);

    DebugCategory |= LOG_TX;
    ring.TxSwFreeIdx = 1; // as if 1023 slots were in use
    VS54xx_UpdateBeaconToAsic(pAd, &wdev, 60, 0);
    EXPECT_TRUE(board.kernel.logged("QlUpdateBeaconToAsic(): FreeNum is not enough"));
    ring.TxSwFreeIdx = 2;
    VS54xx_UpdateBeaconToAsic(pAd, &wdev, 60, 0);
    board.runRings();
    ASSERT_EQ(1u, board.card.data->sent.size());
    EXPECT_EQ(frame, board.card.data->sent[0].frame);
    VSMPFreeNdisPacket(pAd, wdev.bcn_buf.BeaconPkt);
}

TEST_F(RingMonitor, DescriptorDumpShowsEachField)
{
    const PCI_DMA_DESC desc = {
        .SDPtr0 = 0x1000, .word1 = 76u << 16 | 72 | DESC_LASTSEC1 | DESC_DMADONE, .SDPtr1 = 0x2000};
    dump_txd(pAd, &desc);
    dump_rxd(pAd, &desc);
    for (const char *line : {"\tSDPtr0=0x1000", "\tSDLen0=0x4c", "\tLastSec0=0x0", "\tSDLen1=0x48", "\tLastSec1=0x1",
                             "\tDMADONE=0x1", "\tSDPtr1/SDLen1/LastSec1=0x2000/0x48/0x1"})
        EXPECT_TRUE(board.kernel.logged(line)) << line;
}
