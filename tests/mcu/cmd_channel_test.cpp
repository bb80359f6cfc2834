#include "ql_wifi/mcu/cmd_channel.h"
#include "tests/fixtures/commands.h"

#include <cstring>

// Returns a table row with power limits for one channel. The limits are first, first + 1 and so on. With first = 0, all
// limits are 0.
static SINGLE_SKU_CH_POWER make_power_limits(u8 channel, u8 band, u8 first)
{
    SINGLE_SKU_CH_POWER row{};
    row.Channel[0] = channel;
    row.num = 1;
    row.band = band;
    u8 *limits = reinterpret_cast<u8 *>(&row.limits);
    for (u32 i = 0; first && i < sizeof row.limits; i++)
        limits[i] = u8(first + i);
    return row;
}

TEST_F(FirmwareCommands, ChannelSwitchCarriesThePowerLimitsOfItsChannel)
{
    SINGLE_SKU_CH_POWER centre = make_power_limits(8, 0, 20), other_band = make_power_limits(8, 1, 90),
                        control = make_power_limits(6, 0, 0);
    for (SINGLE_SKU_CH_POWER *row : {&centre, &other_band, &control})
        list_append(&pAd->SingleSkuPwrList, &row->list);
    pAd->Antenna = 0x33; // the card sends three streams, for which the table adds 55 to each limit
    pAd->CommonCfg.TxPowerPercentage[0] = 9;
    CHANNEL_SWITCH_CFG cfg{
        .ControlChannel = 6, .CentralChannel = 8, .Bw = BW_40, .TxStream = 3, .RxStream = 2, .OutbandFreq = 5};

    EXPECT_EQ(0, QlCmdChannelSwitch(pAd, cfg));
    const chip::Asked::Tuning &now = firmware.asked.bands[0].channel;
    const std::vector<u8> first{75, 76, 77, 78, 79, 80, 81,  // CCK, OFDM
                                82, 77, 83, 84, 85, 85, 86,  // HT20
                                89, 77, 90, 91, 92, 92, 93}; // HT40, then VHT
    EXPECT_EQ(first, std::vector<u8>(now.limits.begin(), now.limits.begin() + 21));
    EXPECT_EQ(82, now.limits[21]);
    EXPECT_EQ(109, now.limits[48]);
    EXPECT_EQ((std::array<u8, 4>{58, 59, 60, 61}), now.stream_deltas);
    EXPECT_EQ(12, now.power_drop);
    EXPECT_EQ(0, std::memcmp(pAd->TxPowerSKU[0], now.limits.data(), sizeof pAd->TxPowerSKU[0]));
    EXPECT_EQ(8, pAd->LastSwitch[0].CentralChannel);
    EXPECT_EQ(5, firmware.last[0xED08][12]);

    // without memory for the command, the driver keeps the old channel and its limits
    board.kernel.faults.allocation = 1;
    EXPECT_EQ(3, QlCmdChannelSwitch(pAd, {.ControlChannel = 11, .CentralChannel = 11}));
    EXPECT_EQ(75, pAd->TxPowerSKU[0][0]);

    // The command for the antennas uses the power limits of the control channel. The table row of this channel contains
    // no limits. The driver sends 63 for them.
    EXPECT_EQ(0, QlCmdSetTxRxPath(pAd, &cfg));
    EXPECT_EQ(63, firmware.asked.bands[0].path.limits[0]);
    EXPECT_EQ(3, firmware.asked.bands[0].path.rx_path);
}

TEST_F(FirmwareCommands, PowerLimitWrapsAtEightBits)
{
    SINGLE_SKU_CH_POWER row = make_power_limits(36, 1, 0);
    row.limits.CCK[0] = 250;
    row.limits.PwrTxStreamDelta[2] = 10;
    list_append(&pAd->SingleSkuPwrList, &row.list);
    u8 power[SKU_POWER_NUM];
    ql_FillSkuParameter(pAd, 36, 1, 1, power);
    EXPECT_EQ(4, power[0]);
    EXPECT_EQ(63, power[1]);
}

TEST_F(FirmwareCommands, ChannelCommandsCarryReasonPowerDropAndRxPath)
{
    const struct {
        u8 scan, dfs;
        u32 percentage;
        u8 reason, drop;
    } switches[] = {{1, 1, 100, 9, 0}, {0, 1, 91, 5, 0}, {0, 0, 90, 0, 1}, {0, 0, 60, 0, 3},
                    {0, 0, 30, 0, 6},  {0, 0, 15, 0, 9}, {0, 0, 1, 0, 12}, {0, 0, 0, 0, 0}};
    for (const auto &s : switches) {
        pAd->CommonCfg.TxPowerPercentage[1] = s.percentage;
        CHANNEL_SWITCH_CFG cfg{.ControlChannel = 36, .CentralChannel = 36, .bScan = s.scan, .bDnlCal = s.dfs};
        cfg.BandIdx = 1;
        EXPECT_EQ(0, QlCmdChannelSwitch(pAd, cfg));
        EXPECT_EQ(s.reason, firmware.asked.bands[1].channel.reason);
        EXPECT_EQ(s.drop, firmware.asked.bands[1].channel.power_drop) << s.percentage;
        EXPECT_EQ(63, firmware.asked.bands[1].channel.limits[48]);
    }

    const struct {
        u8 bw, tx, rx, band, path, tx_after;
    } paths[] = {{BW_80, 3, 3, 1, 0x1C, 3}, {BW_160, 1, 1, 0, 5, 2}, {BW_8080, 2, 2, 0, 15, 4}};
    for (const auto &p : paths) {
        CHANNEL_SWITCH_CFG cfg{.ControlChannel = 36, .CentralChannel = 42, .Bw = p.bw, .TxStream = p.tx};
        cfg.RxStream = p.rx;
        cfg.BandIdx = p.band;
        EXPECT_EQ(0, QlCmdSetTxRxPath(pAd, &cfg));
        EXPECT_EQ(p.path, firmware.asked.bands[p.band].path.rx_path);
        EXPECT_EQ(p.tx_after, cfg.TxStream);
        EXPECT_EQ(255, firmware.asked.bands[p.band].path.limits[0]);
    }
}

TEST_F(FirmwareCommands, BackgroundScanPayloadsMatchFirmwareLayout)
{
    // The bandwidth 7 does not exist, and is sent as 0.
    std::string limits = "24 2a 00 04 0f 01 01 00 00 00 00 00 00 00 00 00 00 00 00 00";
    for (u32 rate = 0; rate < 49; rate++)
        limits += " ff";
    expectPayloads(EXT_CMD_ID_SET_RX_PATH, {{limits.c_str(), SEND(QlCmdBgndScan(pAd, 0x04072A24, 0x01010F))},
                                            {nullptr, SEND(QlCmdBgndScan(pAd, 0x04070024, 0x01010F)), -1}});
    expectPayloads(EXT_CMD_ID_BGND_SCAN_NOTIFY, {{"02 01", SEND(QlCmdBgndScanNotify(pAd, 0x0102))}});
    expectPayloads(EXT_CMD_ID_CHANNEL_SWITCH, {{nullptr, SEND(QlCmdChannelSwitch(pAd, {.ControlChannel = 36})), -1}});
}
