#include "ql_wifi/mcu/cmd_offload.h"
#include "ql_wifi/mcu/cmd_radio.h"
#include "tests/fixtures/commands.h"

TEST_F(FirmwareCommands, RadioCommandPayloadsMatchFirmwareLayout)
{
    expectPayloads(EXT_CMD_ID_PM_STATE_CTRL,
                   {{"05 01 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 01",
                     SEND(QlCmdExtPmStateCtrl(pAd, {.PmNumber = 5, .PmState = 1, .DbdcIdx = 1}))},
                    {"05 02 01 02 03 04 05 06 00 07 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 08",
                     SEND(QlCmdExtPmStateCtrl(
                         pAd, {.PmNumber = 5, .PmState = 2, .Addr = {1, 2, 3, 4, 5, 6}, .ValueA = 7, .ValueB = 8}))}});
    expectPayloads(EXT_CMD_ID_PWR_MGT_BIT_WIFI, {{"82 01", SEND(QlCmdExtPwrMgtBitWifi(pAd, 0x0182))}});
    expectPayloads(EXT_CMD_ID_GREENAP_CTRL, {{"01 01", SEND(QlCmdExtGreenAPOnOffCtrl(pAd, 0x0101))}});
    expectPayloads(EXT_CMD_ID_WIFI_RX_DISABLE, {{"01", SEND(QlCmdWiFiRxDisable(pAd))}});
    expectPayloads(EXT_CMD_ID_THERMAL_PROTECT,
                   {{"01 64 01 fb 0a 00 00 00 01 6e 01", SEND(QlCmdThermalProtect(pAd, 1, 100, 1, -5, 10, 1, 110, 1))},
                    {"00 00 00 00 00 00 00 00 00 00 00 01 64 4b 32 19",
                     SEND(QlCmdThermalProtectAdmitDuty(pAd, 100, 75, 50, 25))}});
    expectPayloads(EXT_CMD_ID_EDCCA_CTRL, {{"01 01", SEND(QlCmdEDCCACtrl(pAd, 1, 1))}});
    expectPayloads(EXT_CMD_ID_RDD_CTRL, {{"02 01 03", SEND(QlCmdRddCtrl(pAd, 2, 1, 3))}});
    expectPayloads(EXT_CMD_ID_TOAE_CAL_CTRL, {{"01", SEND(QlCmdTOAECalCtrl(pAd, 1))}});
    expectPayloads(EXT_CMD_ID_TMR_CAL, {{"02 01 03 00 02", SEND(QlCmdTmrCal(pAd, 2, 1, 3, 0, 2))}});

    pAd->chipCap.TmrVer = 1;
    expectPayloads(EXT_CMD_ID_TMR_CTRL,
                   {{"00 01 00 00 01 01 00 01 34 ff ff ff", SEND(CmdExtSetTmrCR(pAd, TMR_RESPONDER, 1))},
                    {"00 01 00 00 01", SEND(CmdExtSetTmrCR(pAd, TMR_INITIATOR, 0))},
                    {"00 01 00 00 00 00 00 01", SEND(CmdExtSetTmrCR(pAd, TMR_DISABLE, 1))}});
}

TEST_F(FirmwareCommands, FailedTemperatureReadKeepsTheOldValue)
{
    u32 degrees = 1;
    EXPECT_EQ(0, QlCmdGetThermalSensorResult(pAd, 0, &degrees));
    EXPECT_EQ(40u, degrees);
    firmware.setReplyQuirk(EXT_CMD_ID_GET_THERMAL_SENSOR, {.times = 1, .length = 6});
    EXPECT_EQ(1, QlCmdGetThermalSensorResult(pAd, 0, &degrees));
    EXPECT_EQ(40u, degrees);

    le32 reply[2]{};
    EXPECT_EQ(0, QlCmdWifiHifCtrl(pAd, 1, 1, reply));
    EXPECT_EQ(u8(EXT_CMD_ID_WIFI_HIF_CTRL), u8(reply[0]));
    EXPECT_EQ("01 01", lastPayloadAsHex(EXT_CMD_ID_WIFI_HIF_CTRL));
}

TEST_F(FirmwareCommands, LedCommandPayloadsMatchFirmwareLayout)
{
    expectPayloads(EXT_CMD_ID_LED_CTRL,
                   {{"00 00 00 00 05 00 00 02", SEND(DuvozLedEnhanceOP(pAd, 0, 0, 0, 0, 2, 0, 0, 5))},
                    {"01 00 00 00 03 0a 14 82", SEND(DuvozLedEnhanceOP(pAd, 1, 1, 0, 0, 2, 10, 20, 3))},
                    {"02 00 00 00 07", SEND(QlCmdLEDCtrl(pAd, 2, 7))}});
}
