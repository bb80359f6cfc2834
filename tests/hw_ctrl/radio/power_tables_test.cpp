#include "ql_wifi/hw_ctrl/radio/power_tables.h"

#include "ql_wifi/embedded/common/power/power_limits.h"
#include "ql_wifi/os/linux/memory.h"

#include "tests/fixtures/one_card.h"

#include <gtest/gtest.h>

#include <fstream>

struct PowerLimitFile : testing::Test {
    OneCard card;
    VSMP_ADAPTER *pAd = card.pAd;

    ~PowerLimitFile() { VSMPResetSingleSKUParameters(pAd); }
    void writePowerLimits(const std::string &text)
    {
        const std::string folder = card.root + "/etc/wireless/ql5290";
        std::filesystem::create_directories(folder);
        std::ofstream(folder + "/ql5290-sku.dat") << text;
    }
    std::string describeRows() // each row as "band:channel,channel", such as "0:1,2 1:36 "
    {
        std::string text;
        for (const POWER_ROW &row : ListEach<&POWER_ROW::list>(&pAd->SingleSkuPwrList)) {
            text += std::to_string(row.band);
            for (u32 i = 0; i < row.num; i++)
                text += (i ? "," : ":") + std::to_string(row.Channel[i]);
            text += ' ';
        }
        return text;
    }
    const SINGLE_SKU_CH_POWER::Limits &lastRowLimits()
    {
        return static_cast<SINGLE_SKU_CH_POWER *>(list_entry<&POWER_ROW::list>(pAd->SingleSkuPwrList.prev))->limits;
    }
};

TEST_F(PowerLimitFile, ChannelsWithEqualLimitsShareARow)
{
    writePowerLimits("# limits\n"
                     "Ch1 17 18\n"
                     "Ch2  17  18 \n"
                     "Ch 3 17 19\n"
                     "Ch4 17 18\n"
                     "Ch\n"
                     "Ch5 0 0 17 18\n" // 0 0: CCK, which lines for 5 GHz leave out. So the limits equal those of Ch34
                     "Band:  5\n"
                     "Ch34 17 18\n"
                     "Ch36 17 18 19 20 21 1 2 3 4 5 6 7 1 2 3 4 5 6 7 80 81 82\n"
                     "Ch40 17");
    EXPECT_EQ(1, VSMPSetSingleSKUParameters(pAd));
    EXPECT_EQ("0:1,2 0:3 0:4 0:5 1:34 1:36 ", describeRows()) << "a line that may be cut is left out";
    EXPECT_EQ((std::array<u8, 4>{0, 34, 42, 160}),
              (std::array<u8, 4>{lastRowLimits().CCK[0], lastRowLimits().OFDM[0], lastRowLimits().OFDM[4],
                                 lastRowLimits().VHT80[0]}));

    std::string many = "Band: 5\n";
    for (int channel = 1; channel <= 66; channel++)
        many += "Ch" + std::to_string(channel) + " 20\n";
    writePowerLimits(many);
    EXPECT_EQ(1, VSMPSetSingleSKUParameters(pAd));
    const std::string all = describeRows();
    EXPECT_EQ(1, std::count(all.begin(), all.end(), ' ') - 1) << "a row is full at 64: " << all;

    writePowerLimits(std::string(20'000, '#') + "\nCh1 17\n");
    EXPECT_EQ(1, VSMPSetSingleSKUParameters(pAd));
    EXPECT_EQ("0:1 ", describeRows()) << "behind the first 16,384 bytes";
}

// A power limit file that exists but can't be read is an error: otherwise the card would open without any power limit.
TEST_F(PowerLimitFile, ReadErrorFailsAndMissingFileMeansNoLimits)
{
    const std::string path = card.root + "/etc/wireless/ql5290/ql5290-sku.dat";
    std::filesystem::remove(path);
    EXPECT_EQ(1, VSMPSetSingleSKUParameters(pAd));
    std::filesystem::create_directories(path); // a folder in place of the file can be opened, but not read
    EXPECT_EQ(0, VSMPSetSingleSKUParameters(pAd));
    EXPECT_EQ("", describeRows());
}

TEST_F(PowerLimitFile, FailedAllocationLeavesAnEmptyTable)
{
    writePowerLimits("Ch1 17\nCh2 18\nCh3 19\n");
    kern::Faults &faults = card.kernel.faults;
    faults = {};
    ASSERT_EQ(1, VSMPSetSingleSKUParameters(pAd));
    const u64 allocations = faults.allocations;
    EXPECT_EQ(5u, allocations);
    for (u64 n = 1; n <= allocations; n++) {
        faults = {};
        faults.allocation = n;
        EXPECT_EQ(0, VSMPSetSingleSKUParameters(pAd)) << n;
        EXPECT_EQ("", describeRows()) << n;
    }
    faults = {};
}

TEST(TxPowerOffset, OffsetDependsOnRateAndNumberOfStreams)
{
    const struct {
        u8 bw, mode, mcs, nss, spe;
        u32 entry, stream;
    } cases[] = {
        {BW_80, MODE_VHT, 9, 2, 1, 41, 1}, {BW_80, MODE_VHT, 9, 2, 0, 41, 3},    {BW_20, MODE_CCK, 3, 1, 1, 1, 0},
        {BW_20, MODE_OFDM, 7, 1, 1, 4, 0}, {BW_40, MODE_HTMIX, 23, 1, 1, 20, 2}, {BW_160, MODE_VHT, 9, 4, 1, 48, 3},
    };
    OneCard card;
    for (auto &c : cases) {
        os_zero_mem(card.pAd->TxPowerCompTable, sizeof(card.pAd->TxPowerCompTable));
        card.pAd->TxPowerCompTable[1][c.entry][c.stream] = -6;
        card.pAd->TestSkuOn[1] = 0;
        EXPECT_EQ(0, SKUTxPwrOffsetGet(card.pAd, 1, c.bw, c.mode, c.mcs, c.nss, c.spe));
        card.pAd->TestSkuOn[1] = 1;
        EXPECT_EQ(-6, SKUTxPwrOffsetGet(card.pAd, 1, c.bw, c.mode, c.mcs, c.nss, c.spe)) << c.entry;
    }
}

TEST(ChannelPower, ChannelMapsToFrequencyAndTxPowerOffset)
{
    EXPECT_EQ((std::vector{5180u, 2484u, 4917u, 0u, 2412u}),
              (std::vector{QlATECh2Freq(36, 1), QlATECh2Freq(14, 0), QlATECh2Freq(183, 1), QlATECh2Freq(5, 1),
                           QlATECh2Freq(1, 0)}));
    EXPECT_EQ((std::vector{88u, 367u, 0u}),
              (std::vector{QlATEGetTxPwrGroup(6, 0, 0), QlATEGetTxPwrGroup(48, 1, 3), QlATEGetTxPwrGroup(6, 0, 4)}));
}
