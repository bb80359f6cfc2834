#include "ql_wifi/hw_ctrl/access/registers.h"

#include "tests/fixtures/one_card.h"

#include <gtest/gtest.h>

TEST(RegisterWindow, ChipAddressesMapToWindowOffsets)
{
    OneCard card;
    const struct {
        u32 address, offset;
        int found;
    } cases[] = {{0x3FFFF, 0x3FFFF, TRUE},       {0x820F9800, 0x23400, TRUE}, {0x820F9C00, 0x820F9C00, FALSE},
                 {0x820601FC, 0x81FC, TRUE},     {0x50000200, 0x4200, TRUE},  {0x8207FFFF, 0x1FFFF, TRUE},
                 {0x82080000, 0x82080000, FALSE}};
    for (auto &c : cases) {
        u32 address = c.address;
        EXPECT_EQ(c.found, ql_mac_cr_range_mapping(card.pAd, &address)) << std::hex << c.address;
        EXPECT_EQ(c.offset, address) << std::hex << c.address;
    }
}

TEST(RegisterWindow, RemapIsRestoredAfterAnAccessOutsideTheWindow)
{
    OneCard card;
    constexpr u32 far = 0x82000400;
    reg_write(card.pAd, REG_REMAP_2, 0x81080000);
    const u32 before = reg_read(card.pAd, REG_REMAP_2);

    chip_write(card.pAd, far, 0x12345678);
    EXPECT_EQ(0x12345678u, card.qchip.peekAt(far));
    EXPECT_EQ(0x12345678u, chip_read(card.pAd, far));
    EXPECT_EQ(before, reg_read(card.pAd, REG_REMAP_2)) << "others look through the same window";

    // the window's base now reads as 0xFFFFFFFF: address 0xE070 must not count as part of the window
    card.qchip.vanish();
    const RemapWindow window(card.pAd, RemapWindow::Window2, 0);
    EXPECT_EQ(0u, window.read(0xE070));
    window.write(0xE070, 1);
}
