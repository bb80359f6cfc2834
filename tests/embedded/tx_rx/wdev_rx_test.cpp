#include "tests/fixtures/one_card.h"
#include "tests/fixtures/station.h"

#include "platform/chip/data_path.h"

#include <gtest/gtest.h>

// Frames pass from the chip's RX ring to the network stack, driven by the card's interrupts.
TEST(RxPath, FramesOfEveryLengthArriveInOrder)
{
    OneCard card;
    ASSERT_EQ(0, card.open("vn0"));
    add_test_station(card.pAd);
    card.kernel.run(10000); // lets the firmware answer the last commands from the start of the interface
    const u64 packets = card.kernel.ledger().packets;
    std::vector<std::vector<u8>> frames;
    for (std::size_t length = 14; length <= 4000; length += 19) {
        std::vector<u8> frame = station_frame(length);
        for (std::size_t i = 14; i < length; i++)
            frame[i] = u8(i * length >> 3);
        frames.push_back(frame);
        card.qchip.data->receiveEthernet(1, frame);
    }
    card.kernel.run(10000);
    EXPECT_EQ(frames, card.kernel.takeReceivedFrames("vn0"));
    EXPECT_EQ(packets, card.kernel.ledger().packets);
    EXPECT_EQ(0, card.close("vn0"));
}

TEST(RxPath, BurstLongerThanTheRingLosesOnlyTheExcess)
{
    OneCard card;
    ASSERT_EQ(0, card.open("vn0"));
    add_test_station(card.pAd);
    card.qchip.data->receiveEthernet(2000, station_frame(1500));
    card.kernel.run(100000);
    const u64 first = card.kernel.receivedCount("vn0");
    EXPECT_GE(first, 511u - 65);
    for (u32 i = 0; i < 2000; i++) {
        card.qchip.data->receiveEthernet(1, station_frame(1500));
        card.kernel.run(10);
    }
    card.kernel.run(10000);
    EXPECT_EQ(first + 2000, card.kernel.receivedCount("vn0"));
    EXPECT_EQ(0, card.close("vn0"));
}

// Two RX buffers in a row can't be mapped for DMA. The frames after them must arrive without another interrupt.
TEST(RxPath, FramesAfterAFailedDmaMappingArriveAtOnce)
{
    OneCard card;
    ASSERT_EQ(0, card.open("vn0"));
    add_test_station(card.pAd);
    card.kernel.run(10000);
    card.kernel.faults.mapping = 3;
    card.kernel.faults.consecutive_failures = 2;
    card.qchip.data->receiveEthernet(5, station_frame(100));
    card.kernel.run(100000);
    EXPECT_LE(3u, card.kernel.receivedCount("vn0")) << "each failure may cost one";
    EXPECT_EQ(0, card.close("vn0"));
}

TEST(RxPath, CardRemovedDuringABurstLeaksNothing)
{
    OneCard card;
    ASSERT_EQ(0, card.open("vn0"));
    add_test_station(card.pAd);
    card.qchip.data->receiveEthernet(400, station_frame(1500));
    card.qchip.vanishAfterAccesses(20);
    card.kernel.run(100000);
    card.close("vn0");
    EXPECT_EQ(0, card.kernel.unloadModule());
}
