#include "ql_wifi/mcu/cmd_debug.h"
#include "ql_wifi/mcu/cmd_eeprom.h"
#include "ql_wifi/mcu/cmd_register.h"
#include "tests/fixtures/commands.h"

constexpr u32 ANY_REGISTER = 0x810C00B8;

TEST_F(FirmwareCommands, RegistersAreAccessibleBeforeAndAfterFirmwareStart)
{
    u32 value = 0;
    EXPECT_EQ(0, CmdIOWrite32(pAd, ANY_REGISTER, 0x1234));
    EXPECT_EQ("00 00 00 00 b8 00 0c 81 34 12", lastPayloadAsHex(EXT_CMD_ID_MULTIPLE_REG_ACCESS));
    EXPECT_EQ(0x1234u, CmdIORead32(pAd, ANY_REGISTER, &value)); // CmdIORead32 returns the value itself, not a status
    EXPECT_EQ(0x1234u, value);
    firmware.setReplyQuirk(EXT_CMD_ID_MULTIPLE_REG_ACCESS, {.times = 1, .mute = true});
    EXPECT_EQ(0u, CmdIORead32(pAd, ANY_REGISTER, &value));

    EXPECT_EQ(0, CmdAccessRegWrite(pAd, ANY_REGISTER, 0x77));
    EXPECT_EQ(0, CmdAccessRegRead(pAd, ANY_REGISTER, &value));
    EXPECT_EQ(0x77u, value);

    pAd->ctl.fw_state = FW_STATE_IDLE;
    EXPECT_EQ(0, CmdIOWrite32(pAd, ANY_REGISTER, 0x99));
    EXPECT_EQ("01 00 00 00 b8 00 0c 81 99", lastPayloadAsHex(0, CMD_ID_INIT_ACCESS_REG));
    EXPECT_EQ(0u, CmdIORead32(pAd, ANY_REGISTER, &value));
    EXPECT_EQ(0x99u, value);
}

TEST_F(FirmwareCommands, WrittenRegistersAreReadBackInRequestedOrder)
{
    const REG_ACCESS written[] = {{ANY_REGISTER, 1}, {ANY_REGISTER + 4, 2}, {ANY_REGISTER + 8, 3}};
    REG_ACCESS list[] = {{ANY_REGISTER + 8, 9}, {ANY_REGISTER, 9}, {1, 9}};
    EXPECT_EQ(0, QlCmdMultipleMacRegAccessWrite(pAd, written, 3));
    EXPECT_EQ(0, QlCmdMultipleMacRegAccessRead(pAd, list, 2));
    EXPECT_EQ(3u, list[0].Value);
    EXPECT_EQ(1u, list[1].Value);
    EXPECT_EQ(9u, list[2].Value);
    // A reply with a wrong length counts as a missing reply.
    firmware.setReplyQuirk(EXT_CMD_ID_MULTIPLE_REG_ACCESS, {.times = 1, .length = 20});
    EXPECT_EQ(1, QlCmdMultipleMacRegAccessRead(pAd, list, 2));

    u32 value = 0;
    EXPECT_EQ(0, QlCmdRFRegAccessWrite(pAd, 2, 0x48, 0xABCD));
    EXPECT_EQ(0, QlCmdRFRegAccessRead(pAd, 2, 0x48, &value));
    EXPECT_EQ(0xABCDu, value);
    const REG_ACCESS rf{0x48, 0x5555};
    EXPECT_EQ(0, QlCmdMultipleRfRegAccessWrite(pAd, 2, &rf, 1));
    EXPECT_EQ(0, QlCmdRFRegAccessRead(pAd, 2, 0x48, &value));
    EXPECT_EQ(0x5555u, value);

    u8 memory[MEM_DUMP_SIZE];
    EXPECT_EQ(0, QlCmdMemDump(pAd, ANY_REGISTER, memory));
    EXPECT_EQ(2, memory[4]);
}

TEST_F(FirmwareCommands, EepromImageIsSentInBufferModeOnly)
{
    pAd->e2p_buffer[52] = 0xAB;
    expectPayloads(EXT_CMD_ID_EFUSE_BUFFER_MODE,
                   {{"01 00 8c 03 ab", SEND(QlCmdEfusBufferModeSet(pAd, EFUSE_MODE_BUFFER))},
                    {"", SEND(QlCmdEfusBufferModeSet(pAd, EFUSE_MODE_OWN))},
                    {nullptr, SEND(QlCmdEfusBufferModeSet(pAd, 3)), 1}});
    pAd->chipOps.FillEfuseBufferMode = nullptr;
    expectPayloads(EXT_CMD_ID_EFUSE_BUFFER_MODE, {{"", SEND(QlCmdEfusBufferModeSet(pAd, EFUSE_MODE_BUFFER))}});
}

TEST_F(FirmwareCommands, EfuseIsReadAndWrittenByBlocks)
{
    u8 block[EFUSE_BLOCK_SIZE] = {1, 2, 3}, read[EFUSE_BLOCK_SIZE] = {};
    u32 valid = 7, before = 0, after = 0;
    EXPECT_EQ(0, QlCmdEfuseFreeBlockCount(pAd, 0, &before));
    EXPECT_EQ(0, QlCmdEfuseAccessWrite(pAd, 0x1F7, block));
    EXPECT_EQ(0, QlCmdEfuseFreeBlockCount(pAd, 0, &after));
    EXPECT_EQ(before - 1, after);
    EXPECT_EQ(0, QlCmdEfuseAccessRead(pAd, 0x1FF, read, &valid));
    EXPECT_EQ("f0 01", lastPayloadAsHex(EXT_CMD_ID_EFUSE_ACCESS));
    EXPECT_EQ(1u, valid);
    EXPECT_EQ(3, read[2]);

    firmware.setReplyQuirk(EXT_CMD_ID_EFUSE_ACCESS, {.times = 1, .mute = true});
    EXPECT_EQ(1, QlCmdEfuseAccessRead(pAd, 0x10, read, &valid));
    EXPECT_EQ(1u, valid);
    EXPECT_EQ(3, read[2]);
}

TEST_F(FirmwareCommands, DebugCommandPayloadsMatchFirmwareLayout)
{
    expectPayloads(EXT_CMD_ID_FW_LOG_2_HOST, {{"02", SEND(QlCmdFwLog2Host(pAd, 2, 2))}});
    EXPECT_TRUE(board.kernel.logged("CR4 LOG(vn0): log on"));
    expectPayloads(EXT_CMD_ID_GENERAL_TEST, {{"01 01 00 00 01", SEND(CmdExtGeneralTestOn(pAd, 1))},
                                             {"01 02 00 00 03 04", SEND(CmdExtGeneralTestMode(pAd, 3, 4))},
                                             {"02 05", SEND(CmdExtGeneralTestAPPWS(pAd, 5))}});
    firmware.setReplyQuirk(EXT_CMD_ID_GENERAL_TEST, {.times = 1, .event = EXT_CMD_ID_GENERAL_TEST});
    EXPECT_EQ(0, CmdExtGeneralTestOn(pAd, 0)) << "an event of its own answers as well";
    EXPECT_EQ(0, CmdNicCapability(pAd));
    EXPECT_TRUE(board.kernel.logged("The data code of firmware:20250314120000a"));
    expectPayloads(0, {{"34 12 01", SEND(CmdHIFLoopbackReq(pAd, 0x1234, 1))}}, CMD_ID_CH_PRIVILEGE);

    const std::array<u8, 4> question{1};
    QlCmdSendRaw(pAd, EXT_CMD_ID_GET_THERMAL_SENSOR, question, FALSE);
    EXPECT_TRUE(board.kernel.logged("CmdEID=0x2c, EVENT[8] = 0x28 0x2 0x0 0x0 "));
}
