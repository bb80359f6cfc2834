#include "ql_wifi/txbf/phase_cal.h"

#include "ql_wifi/mcu/cmd_txbf.h"
#include "ql_wifi/mcu/fw_ids.h"
#include "tests/fixtures/one_card.h"

#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

namespace {

constexpr u16 kOffsets[] = {0x220, 0x235, 0x253, 0x26D, 0x28B, 0x2A9, 0x2C7, 0x2E5, 0x340};

struct PhaseCalibration : testing::Test, OneCard {
    explicit PhaseCalibration(const char *store = "2")
        : OneCard({.profile = std::string("E2pAccessMode=") + store + "\n"})
    {
        EXPECT_EQ(0, open("vn0"));
    }
    void measureAllPhases()
    {
        for (u8 group = 0; group < std::size(kOffsets); group++)
            for (u8 part = 0; part < 3; part++)
                for (u8 sx2 = 0; sx2 < 2; sx2++)
                    EXPECT_EQ(0, CmdITxBfPhaseCal(pAd, group, part, sx2, 1, 0));
        kernel.run(10'000);
    }
    void reportPhaseCheckResult(u8 group, u8 status, u8 kind = 2)
    {
        const u8 head[] = {21, 0, group, 0, status, kind};
        qchip.firmware->report(EXT_EVENT_ID_BF_STATUS_READ, chip::Block(8 + 42).overwriteBytes(0, head));
        kernel.run(1000);
    }
    int updateEepromPhases(u8 type, u8 group = 0) { return iBFPhaseCalE2PUpdate(pAd, group, 0, type); }
    std::vector<u8> copyEepromImage() { return {pAd->e2p_buffer, pAd->e2p_buffer + EEPROM_SIZE}; }
};

// The firmware model reports the value 12 + n + 16 * g for phase n of group g. Group 0 lacks the phases of the second
// synthesizer, which have the numbers 12 to 17, 21, 25 and 29.
u8 expected_phase(u32 group, u32 place)
{
    constexpr u8 of_group_0[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 18, 19, 20, 22, 23, 24, 26, 27, 28};
    return u8(12 + (group ? place : of_group_0[place]) + 16 * group);
}

} // namespace

TEST_F(PhaseCalibration, PhasesAreStoredInEepromImageAndReloaded)
{
    const std::vector<u8> before = copyEepromImage();
    measureAllPhases();
    EXPECT_EQ(before, copyEepromImage());
    EXPECT_TRUE(updateEepromPhases(IBF_STORE_ALL));

    std::vector<u8> expected = before;
    for (u32 group = 0; group < std::size(kOffsets); group++)
        for (u32 i = 0; i < (group == 0 ? 21u : group == 2 ? 26u : 30u); i++)
            expected[kOffsets[group] + i] = expected_phase(group, i);
    EXPECT_EQ(expected, copyEepromImage());

    const IBF_PHASES measured = pAd->IBfPhases;
    pAd->IBfPhases = {};
    EXPECT_TRUE(updateEepromPhases(IBF_RELOAD));
    EXPECT_EQ(0, memcmp(measured.Groups[7], pAd->IBfPhases.Groups[7], 30));
    EXPECT_TRUE(updateEepromPhases(IBF_STORE_ALL));
    EXPECT_EQ(expected, copyEepromImage());

    EXPECT_TRUE(updateEepromPhases(IBF_CLEAR));
    for (u32 group = 0; group < std::size(kOffsets); group++)
        std::fill_n(expected.begin() + kOffsets[group], group == 0 ? 21 : group == 2 ? 26 : 30, 0);
    EXPECT_EQ(expected, copyEepromImage());
    EXPECT_EQ(0, pAd->IBfPhases.Groups[1][29]);

    measureAllPhases();
    for (u8 group = 0; group < std::size(kOffsets); group++) {
        EXPECT_TRUE(updateEepromPhases(IBF_STORE_GROUP, group));
        EXPECT_EQ(expected_phase(group, 20), pAd->e2p_buffer[kOffsets[group] + 20]) << int(group);
    }
}

TEST_F(PhaseCalibration, FailedGroupPreventsStoringAllGroups)
{
    measureAllPhases();
    reportPhaseCheckResult(4, 2);
    reportPhaseCheckResult(4, 1);
    reportPhaseCheckResult(5, 0, 4);
    const std::vector<u8> before = copyEepromImage();
    EXPECT_FALSE(updateEepromPhases(IBF_STORE_ALL));
    EXPECT_EQ(before, copyEepromImage());
    EXPECT_TRUE(kernel.logged("Group4 = PASS"));
    EXPECT_TRUE(kernel.logged("Group5 = FAIL"));
    EXPECT_TRUE(updateEepromPhases(IBF_STORE_GROUP, 5));
    EXPECT_NE(before, copyEepromImage());

    EXPECT_TRUE(updateEepromPhases(IBF_RELOAD));
    reportPhaseCheckResult(9, 0); // group 9 does not exist
    EXPECT_EQ(0, pAd->IBfPhases.AnyFailed);
    EXPECT_FALSE(updateEepromPhases(IBF_STORE_GROUP, 9));
    EXPECT_FALSE(updateEepromPhases(4));
    EXPECT_TRUE(updateEepromPhases(IBF_STORE_ALL));
}

struct PhaseCalibrationWithoutFlash : PhaseCalibration {
    PhaseCalibrationWithoutFlash() : PhaseCalibration("4") {}
};
TEST_F(PhaseCalibrationWithoutFlash, EveryEepromUpdateFails)
{
    measureAllPhases();
    const std::vector<u8> before = copyEepromImage();
    for (const u8 type : {IBF_STORE_GROUP, IBF_STORE_ALL, IBF_RELOAD, IBF_CLEAR})
        EXPECT_FALSE(updateEepromPhases(type)) << int(type);
    EXPECT_EQ(before, copyEepromImage());
}
