// The traffic indication map (TIM), in beacons and in TIM frames. It tells sleeping stations whether the access point
// has packets for them. With a wrong bit, a station would not fetch its packets.
#include "ql_wifi/embedded/common/beacon/tim.h"

#include "tests/fixtures/bare_adapter.h"
#include "tests/fixtures/one_card.h"

#include "platform/chip/asked.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

TEST(Tim, BitmapIsShortAndMarksStationsWithPackets)
{
    BareAdapter bare;
    AP_CFG &ap = bare.pAd->ApCfg;
    const struct {
        std::vector<u32> waiting; // AIDs of stations with packets; 0: group frames
        u8 dtim_count;
        std::vector<u8> element;
    } cases[] = {
        {{}, 1, {5, 4, 1, 3, 0x00, 0x00}},
        {{0}, 0, {5, 4, 0, 3, 0x01, 0x01}},
        // group frames wait for the next DTIM, so bit 0 of the bitmap control byte is 0
        {{0}, 1, {5, 4, 1, 3, 0x00, 0x01}},
        {{9}, 1, {5, 5, 1, 3, 0x00, 0x00, 0x02}},
        {{3, 40}, 1, {5, 9, 1, 3, 0x00, 0x08, 0, 0, 0, 0, 0x01}},
        {{130}, 0, {5, 4, 0, 3, 0x10, 0x04}},
        {{0, 130}, 0, {5, 4, 0, 3, 0x11, 0x04}},
    };
    for (const auto &c : cases) {
        static WDEV wdev;
        wdev = {};
        for (u32 aid : c.waiting)
            wdev.bcn_buf.TimBitmaps[aid / 8] |= u8(1 << aid % 8);
        ap.DtimCount = c.dtim_count;
        ap.DtimPeriod = 3;
        u8 room[22];
        const u32 length = BcnTimUpdate(bare.pAd, &wdev, room);
        EXPECT_EQ(c.element, std::vector<u8>(room, room + length));
        EXPECT_EQ(0u, BcnTimUpdate(bare.pAd, &wdev, std::span(room).first(length - 1)));
    }
}

TEST(Tim, TimFrameIsSentToTheFirmware)
{
    OneCard card({.profile = "WirelessMode=9\nChannel=6\n"});
    ASSERT_EQ(0, card.open("vn0"));
    const chip::Asked::Beacon &sent = card.qchip.firmware->asked.beacons[0];
    APMakeAllTimFrame(card.pAd); // the BSS has no buffer for TIM frames yet, so none is sent
    card.kernel.run(10'000);
    EXPECT_TRUE(sent.tim.empty());

    EXPECT_TRUE(wdev_tim_buf_init(card.pAd, &card.pAd->ApCfg.MBSSID[0].wdev.bcn_buf.tim_buf));
    APMakeAllTimFrame(card.pAd);
    card.kernel.run(10'000);
    ASSERT_EQ(32u + 51, sent.tim.size());
    const std::vector<u8> action{11, 0, 0}, tim{5, 14, 0, 1, 0xA0};
    EXPECT_EQ(0xD0, sent.tim[32]);
    EXPECT_EQ(action, std::vector<u8>(&sent.tim[32 + 24], &sent.tim[32 + 27]));
    EXPECT_EQ(tim, std::vector<u8>(&sent.tim[32 + 35], &sent.tim[32 + 40]));
}
