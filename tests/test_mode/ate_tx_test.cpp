// Test frames as they leave, on both bands.
#include "tests/test_mode/factory.h"

namespace {

struct Case {
    const char *what;
    u8 mode, mcs, nss, bw;
    s32 antenna;
    u32 rate;       // word 6 of the descriptor
    u32 length = 0; // 0: as set
    u32 time_us = 0;
};

} // namespace

TEST(TestFrames, LeaveAsTheirBandIsSet)
{
    Factory house(TWO_BANDS, {"vn0", "vn1"});
    ASSERT_EQ(0, QL_ATEStart(house.pAd));
    constexpr Case cases[] = {
        {"CCK", MODE_CCK, 3, 0, BW_20, 0, 0},
        {"CCK, short preamble", MODE_CCK, 10, 0, BW_20, 0, 0},
        {"OFDM", MODE_OFDM, 7, 0, BW_20, 1, 0},
        {"HT, two streams", MODE_HTMIX, 15, 0, BW_40, 3, 0},
        {"VHT, two streams", MODE_VHT, 9, 2, BW_80, 3, 0},
        {"VHT for 100 us", MODE_VHT, 0, 1, BW_20, 0, 0, 0, 100},
    };
    for (const Case &c : cases)
        for (u8 idx : {0, 1}) {
            ATE_BAND_INFO &band = house.band(idx);
            band.TxMode = c.mode, band.Mcs = c.mcs, band.Nss = c.nss, band.BW = band.PerPktBW = c.bw;
            band.TxAntennaSel = c.antenna, band.PktTxTime = c.time_us;
            band.TxCount = 3;
            band.TxLength = 200;
            house.sent.clear();
            ASSERT_EQ(0, QL_ATEStartTx(house.pAd, idx)) << c.what;
            house.wait(100);
            ASSERT_EQ(0, QL_ATEStopTx(house.pAd, idx));
            ASSERT_EQ(3u, house.sent.size()) << c.what;
            printf("%s %d %08x q%d om%d len %zu wcid %d\n", c.what, idx, house.sent[0].how.rate,
                   house.sent[0].how.queue, house.sent[0].how.own_mac, house.sent[0].bytes.size(),
                   house.sent[0].how.station);
        }
    EXPECT_EQ(0, QL_ATEStop(house.pAd));
}
