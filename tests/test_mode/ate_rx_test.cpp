// Frames that a card receives during a test: they are counted and measured, and their RX vectors are logged. The
// network stack doesn't get them.
#include "tests/test_mode/ate_testbed.h"

#include "ql_wifi/test_mode/ate_cal.h"
#include "ql_wifi/test_mode/ate_log.h"

namespace {

struct AteRx : AteTestbed, testing::Test {
    AteRx() { EXPECT_EQ(0, QL_ATEStart(pAd)); }
    ~AteRx() override { EXPECT_EQ(0, QL_ATEStop(pAd)); }

    void receiveFrames(u32 n, const chip::Radio &radio = {}) // data frames for another receiver
    {
        air::Bytes frame(60);
        frame[0] = 0x08;
        frame[4] = 0x02;
        qchip.data->receiveFromAir(n, frame, radio);
        wait(5);
    }
    u32 dumpAndCountVectors() // returns the number of vectors that this dump prints
    {
        kernel.log.clear();
        EXPECT_TRUE(QL_ATEDumpLog(pAd, ATE_LOG_TYPE_RXV));
        return u32(kernel.countLogged("[RXVD1]"));
    }
    ATE_RX_STATISTIC &stat = pAd->ATECtrl.RxStat;
};

} // namespace

TEST_F(AteRx, CountsFramesAndMeasuresRssi)
{
    receiveFrames(3);
    EXPECT_EQ(0u, stat.RxCount[0]) << "it does not listen yet";
    ASSERT_EQ(0, QL_ATEStartRx(pAd, 0));
    receiveFrames(2, {.mode = 4,
                      .mcs = 7,
                      .streams = 2,
                      .bandwidth = 3,
                      .dbm = {-40, -50, -60, -70},
                      .in_band = -44,
                      .wide_band = -45,
                      .frequency = 0x800,
                      .snr = 120,
                      .group = 5,
                      .is_mu_mimo = true});
    receiveFrames(1, {.dbm = {-48, -42, -60, -70}});
    EXPECT_EQ(3u, stat.RxCount[0]);
    EXPECT_EQ(std::tuple(-48, -40, -48), std::tuple(stat.LastRssi[0], stat.MaxRssi[0], stat.MinRssi[0]));
    EXPECT_EQ(std::tuple(-42, -42, -50), std::tuple(stat.LastRssi[1], stat.MaxRssi[1], stat.MinRssi[1]));
    EXPECT_EQ(2u, stat.MuCount);
    EXPECT_EQ(0u, stack("vn0").takeReceivedFrames().size());

    receiveFrames(
        1, {.mode = 4, .mcs = 7, .bandwidth = 3, .in_band = -44, .wide_band = -45, .frequency = 0x800, .snr = 120});
    EXPECT_EQ(0x800u * 16 * 10000 >> 15, stat.FreqOffset) << "at 160 MHz";
    EXPECT_EQ(std::tuple(14, -44, -45, 7u),
              std::tuple(stat.SNR0, stat.FagcRssiIB[3], stat.FagcRssiWB[0], stat.LastMcs));

    ASSERT_EQ(0, QL_ATEStopRx(pAd, 0));
    wait(1);
    receiveFrames(1);
    EXPECT_EQ(4u, stat.RxCount[0]);
    EXPECT_EQ(0, set("vn0", "ResetCounter=1"));
    EXPECT_EQ(std::tuple(0u, -1, 0), std::tuple(stat.RxCount[0], stat.MaxRssi[3], stat.MinRssi[3]));
}

// A long log is printed in pieces, one for each request, and no vector is lost or printed twice.
TEST_F(AteRx, LongVectorLogIsPrintedInPieces)
{
    ASSERT_TRUE(QL_ATELogOnOff(pAd, ATE_LOG_TYPE_RXV, ATE_LOG_ON, 2500));
    ASSERT_TRUE(QL_ATELogOnOff(pAd, ATE_LOG_TYPE_RDD, ATE_LOG_ON, 4));
    ASSERT_EQ(0, QL_ATEStartRx(pAd, 0));
    receiveFrames(2000);
    u32 pieces = 0, all = 0;
    for (u32 vectors; (vectors = dumpAndCountVectors()); all += vectors) {
        pieces++;
        // Printing the radar log does not move the read position of the vector log.
        EXPECT_TRUE(QL_ATEDumpLog(pAd, ATE_LOG_TYPE_RDD));
    }
    EXPECT_EQ(std::pair(2u, 2000u), std::pair(pieces, all));
}

TEST_F(AteRx, VectorLogThatWrapsPrintsOnlyNewVectors)
{
    ASSERT_TRUE(QL_ATELogOnOff(pAd, ATE_LOG_TYPE_RXV, ATE_LOG_ON, 8));
    ASSERT_EQ(0, QL_ATEStartRx(pAd, 0));
    for (const u32 frames : {6, 4}) {
        receiveFrames(frames);
        EXPECT_EQ(frames, dumpAndCountVectors());
    }
}

TEST_F(AteRx, VectorLogNeeds1To65535Entries)
{
    for (const u32 size : {0u, 65536u, 0x40000000u})
        EXPECT_FALSE(QL_ATELogOnOff(pAd, ATE_LOG_TYPE_RXV, ATE_LOG_ON, size)) << size;
    EXPECT_FALSE(QL_ATEDumpLog(pAd, ATE_LOG_TYPE_RXV)) << "there is no log";
    EXPECT_TRUE(QL_ATELogOnOff(pAd, ATE_LOG_TYPE_RXV, ATE_LOG_ON, 65535));
}

// Only pulses and calibration records that are completely inside the event are logged.
TEST_F(AteRx, LogsRadarPulsesAndRecalibrationEvents)
{
    const auto report = [this](std::vector<u32> words, u32 bytes) {
        QL_ATERFTestCB(pAd, reinterpret_cast<const u8 *>(words.data()), bytes);
    };
    ASSERT_TRUE(QL_ATELogOnOff(pAd, ATE_LOG_TYPE_RDD, ATE_LOG_ON, 4));
    ASSERT_TRUE(QL_ATELogOnOff(pAd, ATE_LOG_TYPE_RE_CAL, ATE_LOG_ON, 2000));
    const auto kept = [this](u32 type) { return pAd->ATECtrl.LogCb[type - 1].idx; };
    const std::vector<u32> pulses{10, 28, 0xAB, 2, 0, 1, 2, 3, 4};
    report(pulses, 36);
    EXPECT_EQ(0u, kept(ATE_LOG_TYPE_RDD)) << "no RF test runs";
    band().Mode |= ATE_MODE_BIT_RFTEST;
    report(pulses, 36);
    EXPECT_EQ(2u, kept(ATE_LOG_TYPE_RDD));
    report({10, 0xFFFFFFFF, 0xAB, 2, 0, 1, 2, 3}, 32); // the second pulse is cut in half, and the length field is wrong
    EXPECT_EQ(3u, kept(ATE_LOG_TYPE_RDD));
    report(pulses, 36);
    EXPECT_EQ(3u, kept(ATE_LOG_TYPE_RDD)) << "it is full";

    std::vector<u32> record(4356 / 4);
    record[0] = 1, record[1] = 4356, record[3] = 0x80000000;
    for (const u32 id : {0x80000000u, 0u}) {
        report(record, 4356);
        EXPECT_EQ(id, pAd->ATECtrl.RecalId) << "the second one ends it";
    }
    EXPECT_EQ(2u * 542, kept(ATE_LOG_TYPE_RE_CAL));
    band().Mode &= ~ATE_MODE_BIT_RFTEST;
}
