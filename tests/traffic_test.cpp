// Frames pass through a whole board in both directions at once, driven by the card's interrupts.
#include "tests/fixtures/one_card.h"
#include "tests/fixtures/station.h"

#include "platform/chip/data_path.h"
#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/embedded/common/rings/dma_watchdog.h"
#include "ql_wifi/embedded/common/rings/tx_ring.h"
#include "ql_wifi/mcu/cmd_radio.h"

#include <gtest/gtest.h>

using Frames = std::vector<std::vector<u8>>;

struct DmaRings : testing::Test {
    OneCard card;
    VSMP_ADAPTER *pAd = card.pAd;
    chip::DataPath &air = *card.qchip.data;
    u32 tokens = 0;
    u64 packets = 0;
    Frames down, up, arrived;

    void SetUp() override
    {
        ASSERT_EQ(0, card.open("vn0"));
        pAd->ApCfg.MBSSID[0].wdev.ForbidTx = 0;
        add_test_station(pAd);
        card.kernel.run(10000);
        tokens = free_tokens();
        packets = card.kernel.ledger().packets;
    }

    u32 free_tokens() const { return pAd->PktTokenCtrl->TxTokenQue.list->FreeTokenNum; }
    std::vector<u8> buildPatternFrame(std::size_t length)
    {
        std::vector<u8> bytes = station_frame(length);
        for (std::size_t i = 14; i < length; i++)
            bytes[i] = u8(number >> 8 * (i % 3) ^ i);
        number++;
        return bytes;
    }
    void send(std::size_t length)
    {
        down.push_back(buildPatternFrame(length));
        ASSERT_TRUE(card.kernel.send("vn0", down.back()));
    }
    void injectFrame(std::size_t length)
    {
        up.push_back(buildPatternFrame(length));
        air.receiveEthernet(1, up.back());
    }
    Frames sentFrames() const
    {
        Frames frames;
        for (const auto &kept : air.sent)
            frames.push_back(kept.frame);
        return frames;
    }
    void expectAllTokensReturned()
    {
        EXPECT_TRUE(card.kernel.runUntil([&] { return free_tokens() == tokens; }, 1'000'000)) << free_tokens();
        card.kernel.run(10000);
        arrived = card.kernel.takeReceivedFrames("vn0");
        EXPECT_EQ(packets, card.kernel.ledger().packets);
    }

  private:
    u32 number = 0;
};

// Returns how many of the given frames are missing. The frames that arrived must be unchanged and in order.
static std::size_t countLostFrames(const Frames &given, const Frames &came)
{
    std::size_t next = 0;
    for (const auto &frame : given)
        next += next < came.size() && frame == came[next];
    EXPECT_EQ(came.size(), next) << "a frame was changed, doubled or overtaken";
    return given.size() - next;
}

// The network stack sends 2309 frames in a row, which is more than the TX ring has room for. The chip also keeps the
// tokens of sent frames for a while.
TEST_F(DmaRings, FramesOfEveryLengthPassWithFewTxTokens)
{
    EXPECT_EQ(0, card.set("vn0", "CtLowWaterMark=2047"));
    air.hold_tokens = true;
    for (std::size_t length = 15; length <= 2323; length++)
        send(length);
    for (std::size_t length = 14; length <= 4000; length++) {
        injectFrame(length);
        card.kernel.run(25);
    }
    EXPECT_LT(0u, pAd->PktTokenCtrl->TxTokenFullNum);
    EXPECT_GT(down.size(), air.sent.size());

    air.hold_tokens = false;
    air.scheduleSending();
    expectAllTokensReturned();
    EXPECT_EQ(0u, countLostFrames(down, sentFrames()));
    EXPECT_EQ(0u, countLostFrames(up, arrived));
}

TEST_F(DmaRings, DmaResetLosesOnlyFramesInTheRings)
{
    u32 in_ring = 0;
    for (u32 i = 0; i < 3000; i++) {
        send(15 + i % 1500);
        if (i < 2000)
            injectFrame(14 + i % 3000);
        if (i % 64 == 0)
            card.kernel.run(160);
        if (i == 1400)
            card.qchip.settings.tx_stalled = true;
        if (i == 1500) {
            for (u32 ring = 0; ring < TX_RING_NUM; ring++)
                in_ring += TX_RING_SIZE - 1 - count_free_tx_slots(pAd, ring);
            PDMAResetAndRecovery(pAd);
            card.qchip.settings.tx_stalled = false;
        }
    }
    expectAllTokensReturned();
    EXPECT_LT(0u, in_ring);
    EXPECT_GE(in_ring, countLostFrames(down, sentFrames()));
    EXPECT_GT(std::size_t(RX_RING_SIZE), countLostFrames(up, arrived));

    down.clear(), up.clear(), air.sent.clear();
    for (u32 i = 0; i < 200; i++)
        send(1500), injectFrame(1500);
    expectAllTokensReturned();
    EXPECT_EQ(down, sentFrames());
    EXPECT_EQ(up, arrived);
}

// After a DMA reset, the driver drops the next received frame, but must still read events. If it dropped a reply of the
// firmware, a command would wait for this reply for 3 s. Other events, such as radar reports, are sent only once.
TEST_F(DmaRings, FirmwareRepliesArriveAfterADmaReset)
{
    PDMAResetAndRecovery(pAd);
    u32 temperature, lost = 0;
    for (int i = 0; i < 12; i++)
        lost += QlCmdGetThermalSensorResult(pAd, 0, &temperature) != 0;
    EXPECT_EQ(0u, lost);
}
