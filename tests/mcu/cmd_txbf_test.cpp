#include "ql_wifi/mcu/cmd_airtime.h"
#include "ql_wifi/mcu/cmd_txbf.h"
#include "tests/fixtures/commands.h"

static constexpr u8 counting[512] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20};

TEST_F(FirmwareCommands, BeamformingPayloadsMatchFirmwareLayout)
{
    expectPayloads(
        EXT_CMD_ID_BF_ACTION,
        {{"01 02 03 00 01 02 03 04 64", SEND(CmdETxBfSoundingPeriodicTriggerCtrl(pAd, 1, 100, 2, 3, counting))},
         {"01 04", SEND(CmdETxBfSoundingPeriodicTriggerCtrl(pAd, 1, 100, 4, 3, nullptr))},
         {"", SEND(CmdETxBfSoundingPeriodicTriggerCtrl(pAd, 0, 100, 2, 3, counting))},
         {nullptr, SEND(CmdETxBfSoundingPeriodicTriggerCtrl(pAd, 1, 100, 5, 3, counting)), 2},
         {"02 05 01 00 01 01", SEND(CmdTxBfTxApplyCtrl(pAd, 5, 1, 0, 1, 1))},
         {"03 01 05", SEND(CmdPfmuMemAlloc(pAd, 1, 5))},
         {"04 05", SEND(CmdPfmuMemRelease(pAd, 5))},
         {"05 07 01", SEND(CmdETxBfPfmuProfileTagRead(pAd, 7, 1))},
         {"06 07 00 00 01 02 03 04 05 06 07 08 09 0a 0b 0c 0d 0e 0f 10 01 02 03 04 05 06 07 08 09 0a 0b 0c",
          SEND(CmdETxBfPfmuProfileTagWrite(pAd, counting, counting, 7))},
         {"07 07 01 00 00 00 2c 01", SEND(CmdETxBfPfmuProfileDataRead(pAd, 7, 1, 300))},
         {"08 07 2c 01 01 02 03 04 05 06 07 08 09 0a 0b 0c 0d 0e 0f 10 11 12 13 14",
          SEND(CmdETxBfPfmuProfileDataWrite(pAd, 7, 300, counting))},
         {"09 07", SEND(CmdETxBfPfmuProfilePnRead(pAd, 7))},
         {"0a 07 02 00 01 02 03 04 05 06 07 08 09 0a 0b 0c 0d 0e 0f 10 11 12 13 14",
          SEND(CmdETxBfPfmuProfilePnWrite(pAd, 7, 2, counting))},
         {"0a 07 03 00 01 02 03 04 05 06 07 08", SEND(CmdETxBfPfmuProfilePnWrite(pAd, 7, 3, counting))},
         {nullptr, SEND(CmdETxBfPfmuProfilePnWrite(pAd, 7, 4, counting)), 1},
         {"0b", SEND(CmdPfmuMemAllocMapRead(pAd))},
         {"0c 00 34 12", SEND(CmdETxBfAidSetting(pAd, 0x1234))},
         {"0d 05", SEND(CmdETxBfStaRecRead(pAd, 5))},
         {"0e 02 01 01 03 04", SEND(CmdITxBfPhaseCal(pAd, 1, 2, 1, 3, 4))},
         {"10 03", SEND(CmdTxBfLnaGain(pAd, 3))},
         {"11 07 00 00 01 02 03 04 05 06 07 08 09 0a 0b 0c 0d 0e 0f 10 11 12 13 14",
          SEND(CmdETxBfPfmuProfileDataWrite20MAll(pAd, 7, counting))},
         {"12 00 05 07", SEND(CmdTxBfApClientCluster(pAd, 5, 7))},
         {"13 01", SEND(CmdTxBfAwareCtrl(pAd, 1))},
         {"14 01 01", SEND(CmdTxBfHwEnableStatusUpdate(pAd, 1, 1))},
         {"15 00 05 02", SEND(CmdTxBfReptClonedStaToNormalSta(pAd, 5, 2))}});
    expectPayloads(EXT_CMD_ID_TX_POWER_FEATURE_CTRL,
                   {{"03 01 00 00 01 02 03 04 05 06 07 08 09 0a 00 00 02 03 04 05 06 07 08 09 0a 0b",
                     SEND(CmdTxBfTxPwrBackOff(pAd, 1, counting, counting + 1))}});
}

TEST_F(FirmwareCommands, BeamformingPhasesOfTheChannelGroupAreSent)
{
    IBF_PHASES &phases = pAd->IBfPhases;
    phases.Group0[20] = 0x21;
    phases.Groups[0][0] = 0x11;
    phases.Groups[7][29] = 0x88;
    std::string last = "0f 00 02 01 01 01 03";
    for (u32 i = 7; i < 37; i++)
        last += " 00";
    expectPayloads(EXT_CMD_ID_BF_ACTION,
                   {{"0f 00 02 01 01 01 03 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 21",
                     SEND(CmdITxBfPhaseComp(pAd, 2, 1, 1, 0, 1, 3))},
                    {"0f 00 02 01 01 01 03 00 11", SEND(CmdITxBfPhaseComp(pAd, 2, 1, 1, 1, 1, 3))},
                    {(last + " 88").c_str(), SEND(CmdITxBfPhaseComp(pAd, 2, 1, 1, 8, 1, 3))},
                    {nullptr, SEND(CmdITxBfPhaseComp(pAd, 2, 1, 1, 9, 1, 3)), 1}});
}

TEST_F(FirmwareCommands, AirtimeFairnessRepliesAreCheckedAndLogged)
{
    // The reply contains a status: a command may have failed although it got a reply.
    const VOW_DRR_CTRL_T drr{.field = 3, .wcid = 7, .value = {2}};
    EXPECT_EQ(0, QlCmdSetVoWDRRCtrl(pAd, &drr));
    EXPECT_EQ("03 00 00 00 07 00 00 00 00 00 00 00 02", lastPayloadAsHex(EXT_CMD_ID_VOW_DRR_CTRL));
    firmware.setReplyQuirk(EXT_CMD_ID_VOW_DRR_CTRL, {.times = 1, .status = 0, .length = 20});
    EXPECT_EQ(1, QlCmdSetVoWDRRCtrl(pAd, &drr));
    firmware.setReplyQuirk(EXT_CMD_ID_VOW_DRR_CTRL, {.times = 1, .mute = true});
    EXPECT_EQ(1, QlCmdSetVoWDRRCtrl(pAd, &drr));
    const VOW_GROUP_CTRL_T group{.field = 1, .group = 3, .value = 320};
    EXPECT_EQ(0, QlCmdSetVoWGroupCtrl(pAd, &group));

    DebugLevel = LOG_INFO;
    const VOW_FEATURE_CTRL_T features{.mask = {0xFFFF, 0xF231}, .value = {0x00FF, 0xA005}};
    EXPECT_EQ(0, QlCmdSetVoWFeatureCtrl(pAd, &features));
    EXPECT_TRUE(board.kernel.logged("QlCmdSetVoWFeatureCtrlRsp: u2RefillPerildValue = 0x5"));
    EXPECT_TRUE(board.kernel.logged("QlCmdSetVoWFeatureCtrlRsp: u2EnbwCtrlValue = 0x1"));
    EXPECT_FALSE(board.kernel.logged("u2BssCheckTimeToken")); // the mask does not select this field
    VOW_RX_AT_CTRL_T times{.field = 4, .sub_item = 2, .value = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}};
    firmware.chip.poke(0x215B8, 9);
    EXPECT_EQ(0, QlCmdGetVoWRxAirtimeCtrl(pAd, &times));
    EXPECT_TRUE(board.kernel.logged("QlCmdSetVoWRxAirtimeCtrlRsp: OBSS for band1 = 0x9"));
    EXPECT_EQ(0, QlCmdSetVoWRxAirtimeCtrl(pAd, &times));
    const VOW_MODULE_CTRL_T module{.field = 1, .sub_item = 1, .value = {1}};
    EXPECT_EQ(0, QlCmdSetVoWModuleCtrl(pAd, &module));

    expectPayloads(EXT_CMD_ID_VOW_COUNTER_CTRL, {{"02 05", SEND(QlCmdSetVoWCounterCtrl(pAd, 2, 5))}});
    std::vector<u8> to;
    firmware.watcher = [&](const chip::Command &command) { to.push_back(u8(command.core)); };
    expectPayloads(EXT_CMD_ID_RED_ENABLE, {{"01", SEND(QlCmdSetRedEnable(pAd, 0, 1))},
                                           {"01", SEND(QlCmdSetRedEnable(pAd, 2, 1))},
                                           {nullptr, SEND(QlCmdSetRedEnable(pAd, 1, 1)), 3}});
    expectPayloads(EXT_CMD_ID_RED_SHOW_STA, {{"05", SEND(QlCmdSetRedShowSta(pAd, 2, 5))}});
    expectPayloads(EXT_CMD_ID_RED_TARGET_DELAY, {{"20 4e", SEND(QlCmdSetRedTargetDelay(pAd, 2, 20000))}});
    expectPayloads(EXT_CMD_ID_CPS_ENABLE, {{"03", SEND(QlCmdSetCPSEnable(pAd, 2, 3))}});
    EXPECT_EQ((std::vector<u8>{0, 2, 2, 2, 2}), to);
}
