#include "ql_wifi/mcu/cmd_rf_test.h"
#include "ql_wifi/mcu/cmd_test.h"
#include "ql_wifi/mcu/cmd_tx_power.h"
#include "tests/fixtures/commands.h"

TEST_F(FirmwareCommands, RfTestPayloadsMatchFirmwareLayout)
{
    expectPayloads(
        EXT_CMD_ID_RF_TEST,
        {{"00 05 00 00 03", SEND(QlCmdRfTestSwitchMode(pAd, 3, 5, 8))},
         {"00 00 00 00 02", SEND(QlCmdRfTestSwitchMode(pAd, 2, 5, 8))},
         // The rate field contains the PHY mode and the rate code: here that of OFDM with 54 Mbit/s. An unknown rate
         // has the code 0.
         {"01 78 00 00 05 00 00 00 24 2a 02 0f 4c 00 01 03", SEND(QlCmdTxContinous(pAd, {.Start = 1,
                                                                                         .PhyMode = 1,
                                                                                         .Bw = 2,
                                                                                         .PriCh = 36,
                                                                                         .CentralCh = 42,
                                                                                         .Mcs = 7,
                                                                                         .WfSel = 15,
                                                                                         .TxfdMode = 3,
                                                                                         .Band = 1}))},
         {"01 78 00 00 05 00 00 00 06 06 00 01",
          SEND(QlCmdTxContinous(pAd, {.Start = 1, .PhyMode = 0, .PriCh = 6, .CentralCh = 6, .Mcs = 4, .WfSel = 1}))},
         {"01 78 00 00 06 00 00 00 01", SEND(QlCmdTxContinous(pAd, {.PhyMode = 1, .Mcs = 7, .Band = 1}))},
         {"01 00 00 00 05 00 00 00 26 24 00 01 4c", SEND(CmdTxContinous(pAd, 1, 1, 36, 7, 1, 1))},
         {"01 78 00 00 03 00 00 00 01 02 03 01 ff ff ff ff 05 00 00 00 01",
          SEND(QlCmdTxTone(pAd, {.Start = 1,
                                 .BandIdx = 1,
                                 .AntIndex = 1,
                                 .ToneType = 2,
                                 .ToneFreq = 3,
                                 .DcOffset_I = u32(-1),
                                 .DcOffset_Q = 5,
                                 .Band = 1}))},
         {"01 78 00 00 07 00 00 00 04 0a 01", SEND(QlCmdTxTonePower(pAd, 7, 10, 5, 1))},
         {"01 78 00 00 07 00 00 00 04 0a 01", SEND(QlCmdTxTonePower(pAd, 7, 10, 4, 1))},
         {"01 00 00 00 07 00 00 00 02 0a", SEND(CmdTxTonePower(pAd, 7, 3, 10))},
         {"01 78 00 00 01 00 00 00 00 00 00 80 01", SEND(QlCmdDoCalibration(pAd, 1, CALIBRATE_ALL, 1))},
         {"01 78 00 00 02 00 00 00 04", SEND(QlCmdDoCalibration(pAd, 2, 4, 0))},
         {"01 78 00 00 09 00 00 00 01", SEND(QlCmdSetCalDump(pAd, 1))},
         {"01 78 00 00 0a 00 00 00 01 01 02", SEND(QlCmdSetRDDTestExt(pAd, 1, 2, 1))},
         {"01 00 00 00 0b 00 00 00 01 00 00 00 02 00 00 00 03 00 00 00 04 00 00 00 05 00 00 00 06 00 00 00 08 00 00 "
          "00 09 00 00 00 0a 00 00 00 0b 00 00 00 07",
          SEND(QlCmdRfTestIcapParamSet(pAd, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}))},
         {"01 00 00 00 0c", SEND(QlCmdRfTestIcapResultGet(pAd))},
         {"01 00 00 00 0d 00 00 00 3c 14 00 00 01 02 03 04 05 06",
          SEND(QlCmdRfTestSetADC(pAd, 5180, 1, 2, 3, 4, 5, 6))},
         {"01 00 00 00 0e 00 00 00 01 02 03 04", SEND(QlCmdRfTestSetRxGain(pAd, 1, 2, 3, 4))},
         {"01 00 00 00 0f 00 00 00 3c 14 00 00 05 00 00 00 06 01", SEND(QlCmdRfTestSetTTG(pAd, 5180, 5, 6, 1))},
         {"01 00 00 00 10 00 00 00 01 00 02", SEND(QlCmdRfTestSetTTGOnOff(pAd, 1, 0, 2))}});
    pAd->ChipID = 0x1234; // for other chips, the command contains neither detector nor input
    expectPayloads(EXT_CMD_ID_RF_TEST, {{"01 78 00 00 0a 00 00 00 01", SEND(QlCmdSetRDDTestExt(pAd, 1, 2, 1))}});
}

TEST_F(FirmwareCommands, AteCommandPayloadsMatchFirmwareLayout)
{
    expectPayloads(EXT_CMD_ID_ATE_TEST,
                   {{"00 15 00 00 01 02", SEND(QlCmdCfgOnOff(pAd, ATE_CFG_ONOFF_TXPWR_CTRL, 0x201, 1))},
                    {"00 1a 00 00 01 01", SEND(QlCmdCfgOnOff(pAd, ATE_CFG_ONOFF_BF_BACKOFF, 1, 1))},
                    {"00 00 00 00 01 01", SEND(QlCmdCfgOnOff(pAd, 9, 1, 1))},
                    {"01 11 00 00 01 01", SEND(QlCmdSetPhyCounter(pAd, 1, 1))},
                    {"00 09 00 00 01 01 00 00 dc 05", SEND(QlCmdRxFilterPktLen(pAd, 1, 1, 1500))},
                    {"00 0f 00 00 01 02 01", SEND(QlCmdSetRxvIndex(pAd, 1, 2, 1))},
                    {"00 10 00 00 02 01", SEND(QlCmdSetFAGCPath(pAd, 2, 1))},
                    {"00 12 00 00 01 02 03", SEND(QlCmdSetAntennaPort(pAd, 1, 2, 3))},
                    {"00 13 00 00 09 10 02 00 68 01 01", SEND(QlCmdATESetSlotTime(pAd, 9, 16, 2, 360, 1))},
                    {"00 1b 00 00 03 01", SEND(QlCmdATESetPowerDropLevel(pAd, 3, 1))}});
    expectPayloads(EXT_CMD_ID_CLOCK_SWITCH_DISABLE, {{"01", SEND(QlCmdClockSwitchDisable(pAd, 1))}});

    u32 offset = 0;
    EXPECT_EQ(0, QlCmdSetFreqOffset(pAd, 0x345));
    EXPECT_EQ(0, QlCmdGetFreqOffset(pAd, &offset));
    EXPECT_EQ(0x345u, offset);
    u8 on = 7;
    EXPECT_EQ(1, QlCmdGetCfgOnOff(pAd, 2, 0, &on)); // the firmware can't report the state of this function
    EXPECT_EQ(7, on);
    EXPECT_EQ(0, QlCmdGetCfgOnOff(pAd, ATE_CFG_ONOFF_TEMP_COMP, 0, &on));
    EXPECT_EQ(1, on);
}

TEST_F(FirmwareCommands, TxPowerPayloadsMatchFirmwareLayout)
{
    expectPayloads(EXT_CMD_ID_TX_POWER_FEATURE_CTRL,
                   {{"00 01 01", SEND(QlCmdTxPowerSKUCtrl(pAd, 1, 1))},
                    {"01 01 01", SEND(QlCmdTxPowerPercentCtrl(pAd, 1, 1))},
                    {"02 01 01", SEND(QlCmdTxBfBackoffCtrl(pAd, 1, 1))},
                    {"04 01", SEND(QlCmdTxPwrUppBoundCtrl(pAd, 1))},
                    {"05 01 01 00 01", SEND(QlCmdTxPwrRfTxAntCtrl(pAd, 1, 1, 0, 1, 0))},
                    {"06 01", SEND(QlCmdATEModeCtrl(pAd, 1))},
                    {"08 fe 01 01 2a", SEND(QlCmdTpcFeatureCtrl(pAd, -2, 1, 42))},
                    {nullptr, SEND(QlCmdTpcFeatureCtrl(pAd, -2, 1, 0)), 2},
                    {"09 01 02 01", SEND(QlCmdMUPowerCtrl(pAd, 1, 2, 1))},
                    {"0a 01 02 03 04 05", SEND(QlCmdBFNDPATxDCtrl(pAd, 1, 2, 3, 4, 5))},
                    {"0b 01 01", SEND(QlATETSSITracking(pAd, 1))},
                    {"0b 02 01", SEND(QlATEFCBWCfg(pAd, 1))},
                    {"0b 03 01", SEND(QlTSSICompBackup(pAd, 1))},
                    {"0b 04", SEND(QlTSSICompCfg(pAd))},
                    {"0c 01 f6", SEND(QlCmdTemperatureCtrl(pAd, 1, -10))}});

    pAd->e2p_buffer[52] = 0xAB;
    expectPayloads(EXT_CMD_ID_SET_TX_POWER_CTRL, {{"24 01 01 00 ab", SEND(QlCmdSetTxPowerCtrl(pAd, 0, 9, 36, 1, 1))}});
    TX_POWER_INFO info{};
    EXPECT_EQ(0, QlCmdGetTxPower(pAd, 1, 36, 1, 1, &info));
    EXPECT_EQ(36, info.Address);
    EXPECT_EQ(1, info.Band);
}
