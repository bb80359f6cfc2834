#include "ql_wifi/mcu/cmd_cr4.h"
#include "ql_wifi/mcu/cmd_mac.h"
#include "tests/fixtures/commands.h"

#include "platform/chip/mac_tables.h"

TEST_F(FirmwareCommands, MacCommandPayloadsMatchFirmwareLayout)
{
    expectPayloads(
        EXT_CMD_ID_EDCA_SET,
        {{"01 00 00 00 02 08 00 00 00 00 5e",
          SEND(QlCmdEdcaParameterSet(pAd, {.count = 1, .entry = {{.queue = 2, .valid = EDCA_TXOP, .txop = 94}}}))},
         {nullptr, SEND(QlCmdEdcaParameterSet(pAd, {.count = 25})), 1}});
    expectPayloads(EXT_CMD_ID_SLOT_TIME_SET, {{"09 10 02 00 68 01 01", SEND(QlCmdSlotTimeSet(pAd, 9, 16, 2, 360, 1))}});
    expectPayloads(EXT_CMD_ID_MAC_ENABLE_CTRL,
                   {{"01 01", SEND(QlCmdSetMacTxRx(pAd, 1, 1))}, {"02 01", SEND(QlCmdSetDfsTxStart(pAd, 1))}});
    expectPayloads(EXT_CMD_ID_RX_HDR_TRANS,
                   {{"00 01 00 00 01 01", SEND(CmdRxHdrTransUpdate(pAd, 1, 0, 0, 1, 0))},
                    {"00 01", SEND(CmdRxHdrTransUpdate(pAd, 1, 0, 0, 0, 1))},
                    {"01 01 00 00 02 01 0d 89", SEND(CmdRxHdrTransBLUpdate(pAd, 2, 1, 0x890D))}});
    expectPayloads(
        EXT_CMD_ID_MUAR_CONFIG,
        {{"01 00 00 00 00 00 00 00 00 00 02 01 04 00 00 00 00 00 00 00 05", [](VSMP_ADAPTER *pAd) -> int {
              const CMD_MUAR muar{.mode = 1, .count = 2, .access_mode = 1, .entry = {{.index = 4}, {.index = 5}}};
              return QlCmdMuarConfigSet(pAd, &muar);
          }}});
    expectPayloads(EXT_CMD_ID_RDG_CTRL, {{"01", SEND(QlCmdSetRdg(pAd, std::array<u8, 12>{1}))}});
    expectPayloads(EXT_CMD_ID_SNIFFER_MODE, {{"01", SEND(QlCmdSetSnifferMode(pAd, std::array<u8, 8>{1}))}});
    expectPayloads(EXT_CMD_ID_SEC_KEY,
                   {{"01 00 07 00 00 00 00 00 00 00 00 00 00 20 00 00 00 00 00 00 00 00 00 00 00 00 00 00 "
                     "00 00 00 00 aa",
                     [](VSMP_ADAPTER *pAd) -> int { // only 32 of the 40 key bytes fit into the command
                         const std::array<u8, 40> key{0xAA};
                         return QlCmdSecKeyReq(pAd, {.Add = 1, .WlanIdx = 7, .Key = key});
                     }}});
}

TEST_F(FirmwareCommands, MacQueriesReturnOnlyTheRequestedValues)
{
    CMD_EDCA edca{.count = 2,
                  .entry = {{.queue = 1, .valid = EDCA_ALL, .aifsn = 3, .cwmin = 4, .cwmax = 10, .txop = 5}}};
    edca.entry[1] = {.queue = 3, .valid = EDCA_ALL, .aifsn = 1, .cwmin = 2, .cwmax = 3, .txop = 47};
    edca.count = 1;
    EXPECT_EQ(0, QlCmdEdcaParameterSet(pAd, edca));
    edca.entry[0] = {.queue = 1, .valid = EDCA_TXOP};
    EXPECT_EQ(0, QlCmdGetEdca(pAd, &edca));
    EXPECT_EQ(10, edca.entry[0].cwmax);
    EXPECT_EQ(EDCA_TXOP, edca.entry[0].valid);
    EXPECT_EQ(47, edca.entry[1].txop);

    DBDC_BAND_CTRL ctrl{
        .DbdcEnable = 1, .TotalNum = 2, .Entry = {{BAND_CTRL_TYPE_BSS, 1, 1}, {BAND_CTRL_TYPE_MU, 0, 0}}};
    EXPECT_EQ(0, QlCmdSetDbdcCtrl(pAd, &ctrl));
    ctrl = {.TotalNum = 1, .Entry = {{BAND_CTRL_TYPE_BSS, 1, 0}, {9, 9, 9}}};
    EXPECT_EQ(0, QlCmdGetDbdcCtrl(pAd, &ctrl));
    EXPECT_EQ(1, ctrl.DbdcEnable);
    EXPECT_EQ(1u, ctrl.TotalNum);
    EXPECT_EQ(1, ctrl.Entry[0].BandIdx);
    EXPECT_EQ(9, ctrl.Entry[1].Type);

    u32 tsf[2] = {}, busy = 1, counters[4] = {1, 1, 1, 1};
    EXPECT_EQ(0, QlCmdGetTsfTime(pAd, 0, tsf));
    EXPECT_LT(0u, tsf[0]);
    EXPECT_EQ(0, QlCmdGetChBusyCnt(pAd, 1, &busy));
    EXPECT_EQ(board.qchip.peek(0x24A48) & 0xFFFFFF, busy);
    EXPECT_EQ(0, QlCmdGetWifiInterruptCnt(pAd, 0, 3, 7, counters));
    EXPECT_NE(1u, counters[2]);
    EXPECT_EQ(1u, counters[3]);

    board.qchip.mac->countTxFrames(5, 8, 2);
    TX_STATISTIC statistic{.last_rate = {6}};
    EXPECT_EQ(0, QlCmdGetTxStatistic(pAd, TX_STATISTIC_COUNTS, 5, &statistic));
    EXPECT_EQ(8u, statistic.total);
    EXPECT_EQ(2u, statistic.failed);
    EXPECT_EQ(6, statistic.last_rate[0]);
}

TEST_F(FirmwareCommands, Cr4CommandPayloadsMatchFirmwareLayout)
{
    expectPayloads(EXT_CMD_ID_MCAST_CLONE, {{"01 03", SEND(CmdMcastCloneEnable(pAd, 1, 3))}});
    expectPayloads(
        EXT_CMD_ID_MCAST_ENTRY_INSERT,
        {{"01 00 5e 00 00 01 02 01 01 00 00 00 02 03 04 05 06 07 09",
          SEND(CmdMcastEntryInsert(pAd, (const u8 *)"\1\0\x5e\0\0\1", 2, 1, (const u8 *)"\2\3\4\5\6\7", nullptr, 9))},
         {"01 00 5e 00 00 01 02 01", // an entry for the group itself, without a member
          SEND(CmdMcastEntryInsert(pAd, (const u8 *)"\1\0\x5e\0\0\1", 2, 1, nullptr, nullptr, 0))},
         {nullptr, SEND(CmdMcastEntryInsert(pAd, nullptr, 2, 1, nullptr, nullptr, 0)), 1}});
    expectPayloads(
        EXT_CMD_ID_MCAST_ENTRY_DELETE,
        {{"01 00 5e 00 00 01 02 01 02 03 04 05 06 07 09",
          SEND(CmdMcastEntryDelete(pAd, (const u8 *)"\1\0\x5e\0\0\1", 2, (const u8 *)"\2\3\4\5\6\7", nullptr, 9))}});
    expectPayloads(EXT_CMD_ID_AUTO_BA_TRIGGER, {{"01 00 00 00 e8 03", SEND(CmdAutoBATrigger(pAd, 1, 1000))}});
    pAd->PbcUpBound[4] = 32;
    expectPayloads(EXT_CMD_ID_PKT_BUDGET_CTRL,
                   {{"02 05 07 00 00 00 00 00 ff ff ff ff ff ff ff ff ff ff ff ff ff ff ff ff ff ff ff ff",
                     SEND(QlCmdPktBudgetCtrl(pAd, 2, 7, 0))},
                    {"02 05 07 00 00 00 00 00 ff ff 00 00 ff ff 00 00 ff ff 00 00 ff ff 00 00 ff ff 20",
                     SEND(QlCmdPktBudgetCtrl(pAd, 2, 7, 1))},
                    {nullptr, SEND(QlCmdPktBudgetCtrl(pAd, 2, 7, 2))}});
    expectPayloads(0,
                   {{"01 00 00 00 02 00 00 00 03", SEND(QlCmdCr4Query(pAd, 1, 2, 3))},
                    {"12 00 00 00 03", SEND(QlCmdCr4QueryBssAcQPktNum(pAd, 3))}},
                   CMD_ID_CR4_CTRL);
    expectPayloads(1, {{"0d 00 00 00 ff 00 00 00 04", SEND(QlCmdCr4Set(pAd, 0xD, 0xFF, 4))}}, CMD_ID_CR4_CTRL);
    expectPayloads(2, {{"05", SEND(QlCmdCr4Capability(pAd, 5))}}, CMD_ID_CR4_CTRL);
    expectPayloads(3, {{"06", SEND(QlCmdCr4Debug(pAd, 6))}}, CMD_ID_CR4_CTRL);

    std::vector<u8> to;
    firmware.watcher = [&](const chip::Command &command) { to.push_back(u8(command.core)); };
    expectPayloads(EXT_CMD_ID_BWF_LWC_ENABLE, {{"01", SEND(QlCmdSetBWFEnable(pAd, 1))}});
    EXPECT_EQ((std::vector<u8>{u8(chip::Core::N9), u8(chip::Core::CR4)}), to);
}
