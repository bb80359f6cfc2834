#include "ql_wifi/hw_ctrl/radio/led.h"

#include "tests/fixtures/bare_adapter.h"

#include <gtest/gtest.h>

TEST(Led, LedCommandDependsOnStatusAndSignalStrength)
{
    BareAdapter board;
    VSMP_ADAPTER *pAd = board.pAd;
    pAd->chipCap.hif_type = HIF_QL;
    pAd->infType = INF_TYPE_PCIE;
    HDEV_CFG cfg{.pAd = pAd};
    pAd->pHdevCfg = &cfg;
    vsmp_read_led_setting_from_eeprom(pAd); // the adapter has no EEPROM: the defaults stay
    VSMPInitLEDMode(pAd);
    EXPECT_EQ(1, pAd->LedCtrl.Mode);
    EXPECT_EQ(0xA9F8, pAd->LedCtrl.Config[2]);

    VSMPSetLED(pAd, LED_STATUS_LINK_UP);
    EXPECT_TRUE(board.kernel.logged("status=1, LED_CMD=2!"));
    VSMPSetLED(pAd, 5);
    EXPECT_TRUE(board.kernel.logged("LED_CMD:0xffffffff, LED Mode:0x1, LinkStatus:0x10"));
    VSMPSetLED(pAd, 7);
    VSMPSetLED(pAd, 9);
    EXPECT_FALSE(board.kernel.logged("status=9"));
    EXPECT_EQ(5, pAd->LedCtrl.Status);

    VSMPSetSignalLED(pAd, -50);
    EXPECT_EQ(LED_SIGNAL_NONE, pAd->LedCtrl.SignalLevel); // the LED does not show the signal strength in this mode
    pAd->LedCtrl.Mode = LED_MODE_SIGNAL | LED_POLARITY;
    const struct {
        s32 rssi;
        u8 level;
    } cases[] = {{-90, 0}, {-89, 1}, {-75, 3}, {-70, 7}, {-60, 15}, {-56, 31}};
    for (const auto &c : cases) {
        VSMPSetSignalLED(pAd, c.rssi);
        EXPECT_EQ(c.level, pAd->LedCtrl.SignalLevel) << c.rssi;
    }
}
