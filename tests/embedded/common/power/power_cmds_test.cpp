// Commands for the transmit power, carrier sense and other features that the firmware runs.
#include "tests/fixtures/one_card.h"

#include "ql_wifi/embedded/common/power/tx_power_cfg.h"

#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

struct PowerCommands : testing::Test, OneCard {
    PowerCommands() : OneCard({.profile = "BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\n"})
    {
        EXPECT_EQ(0, open("vn0"));
        EXPECT_EQ(0, open("vn1"));
        kernel.run(100'000);
    }
    // Returns the number of commands that have reached the firmware.
    u64 countFirmwareCommands()
    {
        kernel.run(10'000);
        return commands;
    }
    u64 commands = 0;
};

TEST_F(PowerCommands, OnlyValidCommandsReachTheFirmware)
{
    qchip.firmware->watcher = [this](const chip::Command &) { commands++; };
    COMMON_CONFIG &cfg = pAd->CommonCfg;
    const struct {
        const char *device, *command;
        bool taken;
        u32 commands;
    } cases[] = {
        {"vn1", "SKUCtrl=1", true, 1},
        {"vn1", "SKUCtrl=2", false, 0},
        {"vn1", "SKUCtrl=10", false, 0},
        {"vn0", "PercentageCtrl=x", true, 1},
        {"vn0", "EDCCACtrl=0", true, 1},
        {"vn0", "TxPowerInfo=0", true, 0},
        {"vn0", "RFTxAnt=1:1:1:0:0", true, 1},
        {"vn0", "RFTxAnt=1:1:1:0", false, 0},
        {"vn0", "MUTxPower=1:20", true, 1},
        {"vn0", "ThermalManualMode=1:-5", true, 1},
        {"vn0", "vow_set_red_en=1", true, 2},
        {"vn0", "vow_set_red_en=2", false, 0},
        {"vn0", "vow_set_red_tar_delay=0", false, 0},
        {"vn0", "cp_support=3", true, 1},
        {"vn0", "cp_support=4", false, 0},
        {"vn0", "led_setting=0-1-2", true, 1},
        {"vn0", "pbc_ubound=7:8:9", true, 0},
    };
    for (const auto &c : cases) {
        const u64 before = countFirmwareCommands();
        EXPECT_EQ(c.taken, set(c.device, c.command) == 0) << c.command;
        EXPECT_EQ(c.commands, countFirmwareCommands() - before) << c.command;
    }
    EXPECT_EQ((std::array<u8, 3>{0, 1, 0}),
              (std::array<u8, 3>{cfg.TxPowerSKUEn[0], cfg.TxPowerSKUEn[1], cfg.EDCCACtrl[0]}));
    EXPECT_EQ((std::array<u16, 3>{7, 9, 32}),
              (std::array<u16, 3>{pAd->PbcUpBound[0], pAd->PbcUpBound[2], pAd->PbcUpBound[4]}));

    // While TPC is on, TxPowerTpcFeatureCtrl() sends a command with the band and the centre channel of the interface.
    EXPECT_FALSE(TxPowerTpcFeatureCtrl(pAd, &pAd->ApCfg.MBSSID[1].wdev, 20)) << "it is off";
    cfg.b80211TPC = TRUE;
    for (MBSS_ENTRY *bss : {&pAd->ApCfg.MBSSID[0], &pAd->ApCfg.MBSSID[1]})
        EXPECT_TRUE(TxPowerTpcFeatureCtrl(pAd, &bss->wdev, 20));
    qchip.firmware->watcher = nullptr;
}

TEST_F(PowerCommands, CarrierSenseThresholdIsWrittenOnTheFirstBandOnly)
{
    const SMART_CARRIER_SENSE_CTRL &first = pAd->SCSCtrl[0], &second = pAd->SCSCtrl[1];
    const u32 untouched = qchip.peek(0x12310);
    EXPECT_EQ(0, set("vn1", "SCSPd=80-70"));
    EXPECT_EQ((std::pair<s32, s32>{176, 372}), (std::pair<s32, s32>{second.CckPdBlkTh, second.OfdmPdBlkTh}));
    EXPECT_EQ(untouched, qchip.peek(0x12310));
    EXPECT_EQ(0, set("vn0", "SCSPd=80-70"));
    EXPECT_EQ(176u, qchip.peek(0x12310) >> 1 & 0xFF);
    EXPECT_EQ(176u, qchip.peek(0x12314) >> 24);
    EXPECT_EQ(372u, qchip.peek(0x1229C) >> 20 & 0x1FF);
    EXPECT_EQ(2, first.SCSEnable);
    EXPECT_EQ(0, set("vn0", "SCSEnable=0"));
    EXPECT_EQ(146u, qchip.peek(0x12310) >> 1 & 0xFF) << "default for CCK";
    EXPECT_EQ(316u, qchip.peek(0x1229C) >> 20 & 0x1FF) << "default for OFDM";
    for (const char *wrong : {"SCSPd=29-50", "SCSPd=80", "SCSCfg=1-2-3-4-5-6-7-8-9", "SCSEnable=3"})
        EXPECT_NE(0, set("vn0", wrong)) << wrong;
    EXPECT_EQ(0, set("vn0", "SCSEnable=600,SCSCfg=1-2-3-4-5-6-7-8-9--10"));
    EXPECT_EQ((std::array<s64, 10>{1, 2, 3, 4, 5, 6, 7, 8, 9, -10}),
              (std::array<s64, 10>{first.MinRssiTolerance, first.ThTolerance, first.TrafficThreshold, first.OfdmSupport,
                                   first.CckUpBoundary, first.CckLowBoundary, first.OfdmUpBoundary,
                                   first.OfdmLowBoundary, first.FixedCckBoundary, first.FixedOfdmBoundary}));
}

TEST_F(PowerCommands, ShowCommandsPrintPowerLimitsAndRadioInfo)
{
    for (const char *command : {"SKUInfo=", "BFBackoffInfo=", "TxPowerCompInfo=", "hw_nat_register=1"})
        EXPECT_EQ(0, set("vn0", command)) << command;
    EXPECT_EQ(0, show("vn0", "radio_info"));
    for (const char *line : {"VHT160M9    :   0,   0,   0,   0", "\t\tName:vn1",
                             "==========5G band==========", "type\t: AP", "wmode\t: A/aN/AC", "SKU table index: "})
        EXPECT_TRUE(kernel.logged(line)) << line;
}
