#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_dmac.h"

#include "ql_wifi/hw_ctrl/asic/cmm_phy.h"

#include "tests/fixtures/bare_adapter.h"

#include <gtest/gtest.h>

TEST(MultiBssRegisters, SharedBitStaysSetWhileAnyBssIsEnabled)
{
    struct Group {
        bool (*set)(VSMP_ADAPTER *, u8 idx, u8 enable);
        u32 first, second, last, offset_of_last;
    };
    constexpr Group groups[] = {
        {QlDmacSetMbssHwCRSetting, 0x242A0, 0x242A4, 0x242D8, 0xC000F12C},
        {QlDmacSetExtTTTTHwCRSetting, 0x24200, 0x24204, 0x2428C, 0xC0002800},
    };
    for (const Group &group : groups) {
        BareAdapter bare;
        const auto on = [&](u32 reg) { return bare.card.registers[reg] >> 29; };
        group.set(bare.pAd, 1, 1);
        group.set(bare.pAd, 2, 1);
        EXPECT_EQ((std::pair{7u, 6u}), (std::pair{on(group.first), on(group.second)}));
        group.set(bare.pAd, 1, 0);
        EXPECT_EQ((std::pair{1u, 6u}), (std::pair{on(group.first), on(group.second)}));
        group.set(bare.pAd, 2, 0);
        EXPECT_EQ((std::pair{0u, 0u}), (std::pair{on(group.first), on(group.second)}));

        group.set(bare.pAd, 15, 1);
        EXPECT_EQ(group.offset_of_last, bare.card.registers[group.last]);
    }
}

TEST(BandWidthRegister, SettingOneBandKeepsWidthOfOtherBand)
{
    BareAdapter bare;
    u32 &widths = bare.card.registers[0x20A78];
    const struct {
        u8 bw, band;
        u32 expected;
    } cases[] = {
        {BW_80, 1, 2 << 18},
        {BW_8080, 0, 2 << 18 | 3 << 2},
        {BW_40, 1, 1 << 18 | 3 << 2},
        {BW_10, 0, 1 << 18 | 0 << 2}, // the chip has no width of 10 MHz, and uses 20 MHz
    };
    for (auto &c : cases) {
        bbp_set_bw(bare.pAd, c.bw, c.band);
        EXPECT_EQ(c.expected, widths) << int(c.bw);
    }
}
