#include "ql_wifi/chip/ql5290.h"

#include "ql_wifi/chip/ql5290_ops.h"
#include "ql_wifi/entry/pci.h"

#include "platform/chip/firmware.h"
#include "tests/fixtures/bare_adapter.h"
#include "tests/fixtures/one_card.h"

#include <gtest/gtest.h>

TEST(Ql5290, CapabilitiesDependOnVariantAndRevision)
{
    const struct {
        u32 top_cfg, version;
        u32 paths, phy_features, several_descriptors;
    } cases[] = {
        {0, CHIP_REV_E3, 4, 0xF733, 1},
        {1 << 25, CHIP_REV_E3, 4, 0xF733, 1},
        {1 << 24, CHIP_REV_E3, 3, 0xF733, 1},
        {3 << 24, 0, 3, 0x1313, 0},
    };
    for (auto &c : cases) {
        BareAdapter bare;
        bare.card.registers[0x1010] = c.top_cfg;
        bare.pAd->MACVersion = c.version;
        ql5290_init(bare.pAd);
        const CHIP_CAP &cap = bare.pAd->chipCap;
        EXPECT_EQ((std::array{c.paths, c.phy_features, c.several_descriptors}),
                  (std::array{u32(cap.max_path_num), cap.phy_feature_flags, u32(cap.rx_ddone_check)}))
            << std::hex << c.top_cfg;
    }
}

// The chip does not start a firmware image for another revision.
TEST(Ql5290, FirmwareImageMatchesTheRevision)
{
    for (const u32 revision : {0x00, 0x10, 0x20}) {
        Board board({.load_driver = false});
        board.chip().poke(0x1000, 0x52900000 | revision);
        board.chip().poke(0x1004, 0x52900000 | revision);
        board.kernel.loadModule(ql5290_module);
        EXPECT_EQ(0, board.open("vn0")) << revision;
        EXPECT_TRUE(board.chip().firmware->running()) << revision;
    }
}

static u16 antenna_word, shares_word;

TEST(Ql5290, EepromAntennaPathsAreLimitedToChipPaths)
{
    const struct {
        u16 antenna, shares;
        u8 most;
        u16 expected;
        std::array<u8, 4> shared; // TX paths of both bands, then RX paths of both bands
    } cases[] = {
        {0x44, 0x0000, 4, 0x44, {2, 2, 2, 2}}, {0x23, 0x5500, 4, 0x23, {1, 1, 1, 1}},
        {0x70, 0xAA00, 4, 0x44, {2, 2, 2, 2}}, {0x44, 0x0000, 3, 0x33, {1, 1, 1, 1}},
        {0x22, 0x0400, 4, 0x22, {1, 2, 2, 2}},
    };
    BareAdapter bare;
    VSMP_ADAPTER *pAd = bare.pAd;
    pAd->chipOps.eeread = [](VSMP_ADAPTER *, u16 offset, u16 *value) {
        *value = offset == 0x34 ? antenna_word : offset == 0x12E ? shares_word : u16(0xFFFF);
    };
    for (auto &c : cases) {
        antenna_word = c.antenna;
        shares_word = c.shares;
        pAd->chipCap.max_path_num = c.most;
        u16 antenna = 0;
        ql5290_antenna_default_reset(pAd, &antenna);
        EXPECT_EQ(c.expected, antenna) << std::hex << c.antenna;
        EXPECT_EQ(c.shared,
                  (std::array{pAd->DbdcTxPath[0], pAd->DbdcTxPath[1], pAd->DbdcRxPath[0], pAd->DbdcRxPath[1]}))
            << std::hex << c.shares;
    }
}

TEST(Ql5290, StoppedHeartbeatIsLoggedOnce)
{
    OneCard card;
    card.open("vn0");
    const auto look = [&](u32 times) {
        for (u32 i = 0; i < times; i++) {
            card.pAd->Mlme.PeriodicRound = 0;
            ql5290_heart_beat_check(card.pAd);
            card.kernel.run(1000);
        }
        return card.kernel.countLogged("heart beat stop!!");
    };
    EXPECT_EQ(0u, look(5));
    card.qchip.settings.cr4_dead = true;
    EXPECT_EQ(0u, look(1)) << "one beat may be missed";
    EXPECT_EQ(1u, look(5));
    EXPECT_TRUE(card.kernel.logged("[vn0]:CR4 heart beat stop!!"));
}

TEST(BssAddress, EachBssHasItsOwnAddress)
{
    using Address = std::array<u8, ADDR_LEN>;
    const struct {
        Address own;
        u8 bss_num;
        int idx;
        Address expected;
    } cases[] = {
        {{0x00, 0x11, 0x22, 0x33, 0x44, 0x55}, 4, 0, {0x00, 0x11, 0x22, 0x33, 0x44, 0x55}},
        {{0x00, 0x11, 0x22, 0x33, 0x44, 0x55}, 4, 2, {0x02, 0x11, 0x22, 0x23, 0x44, 0x55}},
        {{0x00, 0x11, 0x22, 0x33, 0x44, 0x55}, 2, 1, {0x02, 0x11, 0x22, 0x33, 0x44, 0x55}},
        // the derived address must differ from the main BSS's address, which already begins with 02
        {{0x02, 0x11, 0x22, 0x33, 0x44, 0x55}, 2, 1, {0x02, 0x11, 0x22, 0x23, 0x44, 0x55}},
    };
    for (auto &c : cases) {
        BareAdapter bare;
        ql5290_init(bare.pAd);
        std::copy(c.own.begin(), c.own.end(), bare.pAd->CurrentAddress);
        if (c.idx) // the profile repeats the main BSS's address as "MacAddress1" or "MacAddress2"
            std::copy(c.own.begin(), c.own.end(), bare.pAd->MbssAddress[c.idx]);
        bare.pAd->ApCfg.BssidNum = c.bss_num;
        Address address{};
        for (const u8 last : {c.own[5], u8(0x77)}) { // the BSS keeps its address when the card's address changes
            bare.pAd->CurrentAddress[5] = last;
            if (c.idx || last == c.own[5])
                bare.pAd->archOps.archSetMbssWdevIfAddr(bare.pAd, c.idx, address.data(), OPMODE_AP);
            EXPECT_EQ(c.expected, address) << c.idx << " of " << int(c.bss_num);
        }
    }
}
