#include "ql_wifi/chip/ql5290_bf_cap.h"

#include "tests/fixtures/bare_adapter.h"

#include <gtest/gtest.h>

// The HT and VHT fields start with all bits set, so the expected values also show which bits the driver keeps.
TEST(BeamformingCaps, OnlyEnabledCapabilitiesAreAnnounced)
{
    const struct {
        u32 condition;
        u8 paths, mu;
        u32 ht, vht;
    } cases[] = {
        {0, 4, 3, 0x00000000, 0xFFE007FF}, // beamforming is off
        {1, 4, 3, 0xFF9F1DFB, 0xFFFB7FFF}, {1, 4, 0, 0xFF9F1DFB, 0xFFE37FFF}, {2, 4, 3, 0xFF9F1DF3, 0xFFEB0FFF},
        {3, 4, 3, 0xFF9F1DEB, 0xFFF377FF}, {1, 1, 3, 0xE79F1DEB, 0xFFF077FF}, // one antenna path can't steer a beam
        {2, 4, 4, 0xFF9F1DF3, 0xFFFB0FFF}, // 4 is no valid MU setting: the MU bits stay
    };
    BareAdapter bare;
    for (auto &c : cases) {
        u8 ht[4] = {0xFF, 0xFF, 0xFF, 0xFF}, vht[4] = {0xFF, 0xFF, 0xFF, 0xFF};
        const TXBF_CAP_CFG cfg{.TxPathNum = c.paths,
                               .RxPathNum = c.paths,
                               .pHtTxBFCap = ht,
                               .pVhtCapInfo = vht,
                               .ETxBfEnCond = c.condition};
        bare.pAd->CommonCfg.MUTxRxEnable = c.mu;
        bare.pAd->CommonCfg.vht_bw = VHT_BW_80M;
        ql5290_setETxBFCap(bare.pAd, &cfg);
        ql5290_setVHTETxBFCap(bare.pAd, &cfg);
        const auto word = [](const u8 *b) { return b[0] | b[1] << 8 | b[2] << 16 | u32(b[3]) << 24; };
        EXPECT_EQ((std::pair{c.ht, c.vht}), (std::pair{word(ht), word(vht)}))
            << std::hex << c.condition << ", " << int(c.paths) << ", " << int(c.mu) << ": " << word(ht) << ' '
            << word(vht);
    }
}
