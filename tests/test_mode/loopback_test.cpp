// The loop-back test of the host interface. On this bus no packet comes back, so the loop-back test always fails. It
// also stops the firmware until the interface opens again.
#include "tests/test_mode/ate_testbed.h"

#include "ql_wifi/test_mode/loopback.h"

TEST(Loopback, HostLoopbackReceivesNothingAndStopsFirmwareUntilReopen)
{
    AteTestbed testbed;
    VSMP_ADAPTER *pAd = testbed.pAd;
    ASSERT_EQ(0, QL_ATEStart(pAd));
    EXPECT_NE(0, LoopBack_Start(pAd, {.StartLen = 31, .StopLen = 100}));
    EXPECT_NE(0, LoopBack_Start(pAd, {.StartLen = 100, .StopLen = 99})) << "it would never end";
    EXPECT_FALSE(has_loopback_stopped_firmware(pAd));

    const std::vector<u8> data(70'000, 0x5A);
    EXPECT_EQ(0, LoopBack_ExpectTx(pAd, u32(data.size()), data.data()));
    EXPECT_EQ(LOOPBACK_DATA_MAX, pAd->ATECtrl.Loopback.ExpectTxLen);
    // Both runs fail, because no packet comes back: the first run with packets of growing length, the second run with a
    // single packet. The failure of the first run must not prevent the second run.
    for (const LOOPBACK_SETTING &setting : {LOOPBACK_SETTING{.StartLen = 32, .StopLen = 100, .IsDefaultPattern = 1},
                                            LOOPBACK_SETTING{.StartLen = 32, .StopLen = 32, .RepeatTimes = 1}}) {
        ASSERT_EQ(0, LoopBack_Start(pAd, setting));
        testbed.wait(300);
        LOOPBACK_RESULT result;
        LoopBack_Status(pAd, &result);
        EXPECT_EQ(std::tuple(LOOPBACK_FAILED, LOOPBACK_FAIL_NO_RX), std::tuple(result.Status, result.FailReason));
        EXPECT_FALSE(pAd->ATECtrl.Loopback.IsRunning);
    }

    const u64 before = testbed.qchip.now();
    EXPECT_NE(0, QL_ATEStop(pAd));
    EXPECT_EQ(before, testbed.qchip.now()) << "nobody is asked who can't answer";
    EXPECT_EQ(0, testbed.close("vn0"));
    EXPECT_LT(testbed.qchip.now() - before, 3'000'000u);
    ASSERT_EQ(0, testbed.open("vn0"));
    EXPECT_TRUE(testbed.station("phone").join("ci"));
}
