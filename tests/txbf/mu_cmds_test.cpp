// Private commands for MU-MIMO: what the firmware receives, and how its replies are printed.
#include "ql_wifi/embedded/common/commands/priv_cmd.h"
#include "ql_wifi/txbf/mu_cmds.h"

#include "ql_wifi/txbf/mu_reply.h"
#include "ql_wifi/txbf/mura.h"
#include "ql_wifi/txbf/pqt_mu.h"
#include "tests/fixtures/commands.h"

namespace {

struct MuMimoCommands : FirmwareCommands {
    struct Case {
        const char *command;
        const char *payload; // in hexadecimal; null: the driver refuses the command and sends nothing
    };
    void checkCommands(u8 ext, std::initializer_list<Case> cases)
    {
        const u16 id = chip::Firmware::id(CMD_ID_EXT_CMD, ext);
        for (const Case &c : cases) {
            firmware.last.erase(id);
            EXPECT_EQ(c.payload != nullptr, set(c.command)) << c.command;
            const std::string payload = lastPayloadAsHex(ext);
            EXPECT_EQ(c.payload != nullptr, !firmware.last[id].empty()) << c.command;
            EXPECT_EQ(c.payload ? c.payload : "", payload) << c.command;
        }
    }
    bool set(std::string text) { return run_set_commands(pAd, all_command_files(), text.data()) == 0; }
    bool show(std::string text)
    {
        board.kernel.log.clear();
        return run_show_commands(pAd, all_command_files(), text.data()) == 0;
    }
    bool isLogged(std::string_view text) const // also finds text that continues in the next line
    {
        std::string all;
        for (const kern::LogLine &line : board.kernel.log)
            all += line.text + "\n";
        return all.find(text) != all.npos;
    }
    void setReply(u8 ext, u32 request, std::vector<u8> values)
    {
        firmware.asked.multi_user[{ext, request}] = chip::Block(std::span<const u8>(values));
    }
};

} // namespace

TEST_F(MuMimoCommands, SetCommandsAreEncodedForFirmware)
{
    checkCommands(
        EXT_CMD_ID_MU_CTRL,
        {
            {"set_mu_enable=1", "00 00 00 00 01"},
            {"set_mu_enable=", nullptr},
            {"set_mu_profile=1_5_f_9", "02 00 00 00 05 01 0f 09"},
            {"set_mu_profile=1_5_f", nullptr},
            {"set_mu_profile=1_5__9", nullptr},
            {"set_mu_grouptbl=258_2_1_1_0_0_1_10_11_12_13_1_0_1_1_2_3_4_5_6_7_8",
             "04 00 00 00 02 01 00 00 96 0a 0b 0c 0d 01 00 01 21 43 65 87"},
            {"set_mu_clustertbl=3_ff000001_2_3_4_5_a",
             "06 00 00 00 03 00 00 00 01 00 00 ff 02 00 00 00 03 00 00 00 04 00 00 00 05 00 00 00 0a"},
            {"set_mu_groupuserthreshold=2_4", "08 00 00 00 02 04"},
            {"set_mu_groupuserthreshold=1_4", nullptr},
            {"set_mu_groupuserthreshold=2_5", nullptr},
            {"set_mu_groupnssthreshold=2_3", "0a 00 00 00 02 03"},
            {"set_mu_txreqmintime=1f4", "0c 00 00 00 f4 01"},
            {"set_mu_sunsscheck=1", "0e 00 00 00 01"},
            {"set_mu_sunsscheck=2", nullptr},
            {"set_mu_calcinitmcs=7", "10 00 00 00 07"},
            {"set_mu_txopdefault=70000", "12 00 00 00 70 11 01"},
            {"set_mu_sulossthreshold=513", "14 00 00 00 01 02"},
            {"set_mu_mugainthreshold=513", "16 00 00 00 01 02"},
            {"set_mu_secondaryacpolicy=513", "18 00 00 00 01 02"},
            {"set_mu_grouptbldmcsmask=15", "1a 00 00 00 0f"},
            {"set_mu_maxgroupsearchcnt=70000", "1c 00 00 00 70 11 01"},
            {"set_mu_trigger_mutx=1_0_2_10_3_4_100_200",
             "1f 00 00 00 01 00 00 00 02 00 00 00 0a 00 00 00 64 00 00 00 c8 00 00 00 00 00 00 00 00 00 00 00 03 04"},
            {"set_mu_trigger_mutx=1_0_2_10_3_4_100", nullptr},
            {"set_mu_trigger_mutx=1_0_5_10_1_2_3_4_5_1_2_3_4_5", nullptr},
            {"set_mu_trigger_group=3", "20 00 00 00 02"},
            {"set_mu_trigger_group=1", nullptr},
            {"set_mu_trigger_degroup=3", "21 00 00 00 03"},
            {"set_mu_send_gid_mgmt_frame=258_3_4", "22 00 00 00 02 01 03 04"},
            {"set_mu_trigger_bbp=2048", "23 00 00 00 00 08"},
            {"set_mu_trigger_bbp=2049", nullptr},
            {"set_mu_trigger_sounding=", "24"},
        });
    checkCommands(EXT_CMD_ID_MURA_CTRL,
                  {
                      {"mura_periodic_sounding=", ""},
                      {"mura_algorithm_fixed=9", "04 00 00 00 09"},
                      {"mura_algorithm_fixed_group=2-1-5-12-6-3", "05 00 00 00 15 05 06 00 00 32"},
                      {"mura_algorithm_fixed_group=4-0-1-10-2-11-3-0-4-12", "05 00 00 00 a3 01 02 03 04 1a 20"},
                      {"mura_algorithm_fixed_group=1-2", "05 00 00 00 08"},
                      {"mura_algorithm_fixed_group=2-1-5-12-6", nullptr},
                      {"mura_algorithm_fixed_group=5-1-1-1-1-1-1-1-1-1-1-1", nullptr},
                      {"mura_algorithm_fixed_group=0-1", nullptr},
                      {"mura_algorithm_test=513", "06 00 00 00 01 02"},
                      {"mura_algorithm_init=0", "06 00 00 00 01"},
                      {"mura_algorithm_init=", nullptr},
                      {"mura_sounding_fixed_param=0-1-2-3", "07 00 00 00 01 00 01 02 03"},
                      {"mura_sounding_fixed_param=4--2-3", nullptr},
                      {"mura_disabe_CN3_CN4=1", "09 00 00 00 01"},
                  });
    firmware.last.clear();
    EXPECT_TRUE(set("mura_algorithm_init=5"));
    EXPECT_EQ("", lastPayloadAsHex(EXT_CMD_ID_MURA_CTRL));
    SetMuraPlatformTypeProc(pAd);
    EXPECT_EQ("08", lastPayloadAsHex(EXT_CMD_ID_MURA_CTRL));

    firmware.setReplyQuirk(EXT_CMD_ID_MU_CTRL, {.times = 1, .mute = true});
    EXPECT_FALSE(set("set_mu_calcinitmcs=7"));
}

TEST_F(MuMimoCommands, ShowCommandsPrintValuesThatWereSet)
{
    const struct {
        const char *set, *show, *line;
    } cases[] = {
        {"set_mu_enable=1", "get_mu_enable", "MU enable:1"},
        {"set_mu_profile=1_5_f_9", "get_mu_profile=5", "wlanIdx 9"},
        {"set_mu_grouptbl=2_2_1_1_0_0_1_10_11_12_13_1_0_1_1_2_3_4_5_6_7_8", "get_mu_grouptbl=2", "dMCS3  8"},
        {"set_mu_grouptbl=2_2_1_1_0_0_1_10_11_12_13_1_0_1_1_2_3_4_5_6_7_8", "get_mu_calcinitmcs=2", "PFIDUser1  11"},
        {"set_mu_clustertbl=3_ff000001_2_3_4_5_a", "get_mu_clustertbl=3", "GID User Membership Status [0] = ff000001"},
        {"set_mu_groupuserthreshold=2_4", "get_mu_groupuserthreshold", "Group user Threshold maximum value: 4"},
        {"set_mu_groupnssthreshold=2_3", "get_mu_groupnssthreshold", "Group Nss Threshold maximum value: 3"},
        {"set_mu_txreqmintime=1f4", "get_mu_txreqmintime", "TxReqMinTime value: 1f4"},
        {"set_mu_sunsscheck=1", "get_mu_sunsscheck", "SU NSS Check value: 1"},
        {"set_mu_txopdefault=70000", "get_mu_txopdefault", "TXOP default value: 11170"},
        {"set_mu_sulossthreshold=513", "get_mu_sulossthreshold", "su loss threshold value: 201"},
        {"set_mu_mugainthreshold=513", "get_mu_mugainthreshold", "mu gain threshold value: 201"},
        {"set_mu_secondaryacpolicy=3", "get_mu_secondaryacpolicy", "secondary ac policy value: 3"},
        {"set_mu_grouptbldmcsmask=15", "get_mu_grouptbldmcsmask", "group table dmcs mask value: f"},
        {"set_mu_maxgroupsearchcnt=16", "get_mu_maxgroupsearchcnt", "max. group search cnt value: 10"},
    };
    for (const auto &c : cases) {
        EXPECT_TRUE(set(c.set)) << c.set;
        EXPECT_TRUE(show(c.show)) << c.show;
        EXPECT_TRUE(isLogged(c.line)) << c.line;
    }
    EXPECT_FALSE(show("get_mu_profile")); // the index of the profile is missing

    std::vector<u8> counters(32);
    counters[0] = 7;
    counters[30] = 0x99;
    setReply(EXT_CMD_ID_MU_CTRL, CMD_MU_GET_MUPROFILE_TX_STS_CNT, counters);
    EXPECT_TRUE(show("get_mu_txstatus=7"));
    EXPECT_TRUE(isLogged("mu profile index: 7"));
    EXPECT_TRUE(isLogged("c(n,4) tx succes count: 99"));
}

// The firmware sends no response, then a response with only a status, then a response that is too short. The driver
// must print none of them.
TEST_F(MuMimoCommands, InvalidFirmwareResponseIsNotPrinted)
{
    const chip::ReplyQuirk quirks[] = {
        {.times = 1, .mute = true}, {.times = 1, .status = 1}, {.times = 1, .length = 4}};
    for (const chip::ReplyQuirk &manner : quirks) {
        firmware.setReplyQuirk(EXT_CMD_ID_MU_CTRL, manner);
        EXPECT_FALSE(show("get_mu_enable"));
        EXPECT_FALSE(isLogged("MU enable"));
        firmware.setReplyQuirk(EXT_CMD_ID_MU_CTRL, manner);
        EXPECT_FALSE(show("pqt_mu_get_qd=3"));
        EXPECT_FALSE(isLogged("qd_report"));
        firmware.setReplyQuirk(EXT_CMD_ID_MURA_CTRL, manner);
        EXPECT_FALSE(show("mura_algorithm_monitor=3"));
        EXPECT_FALSE(isLogged("Hardware fallback"));
    }

    // This reply belongs to another query, and is longer than the buffer. The driver must ignore it.
    u8 values[56] = {}, reply[84] = {MU_EVENT_PQT_GET_LQ, 0, 0, 0, 1};
    MU_ANSWER wanted{MU_EVENT_PQT_GET_QD, values};
    CMD_MSG msg{.attr = {.rsp_buf = &wanted}};
    EXPECT_FALSE(eventDispatcher(&msg, reply));
    EXPECT_EQ(0, values[0]);
    reply[0] = MU_EVENT_PQT_GET_QD;
    EXPECT_FALSE(eventDispatcher(&msg, std::span<const u8>(reply, 59)));
    EXPECT_TRUE(eventDispatcher(&msg, std::span<const u8>(reply, 60)));
    EXPECT_EQ(1, values[0]);
}

TEST_F(MuMimoCommands, TestCommandsAreEncodedForFirmware)
{
    const std::string full_table = [] {
        std::string text = "4b 00 00 00";
        for (u32 i = 0; i < MU_METRIC_SIZE; i++)
            text += " ff";
        return text;
    }();
    checkCommands(
        EXT_CMD_ID_MU_CTRL,
        {
            {"pqt_mu_set_gid_up=1:2:3:4:5:6",
             "3c 00 00 00 01 00 00 00 02 00 00 00 03 00 00 00 04 00 00 00 05 00 00 00 06"},
            {"pqt_mu_set_enable=1", "46 00 00 00 01"},
            {"pqt_mu_set_snr_offset=-2", "47 00 00 00 fe"},
            {"pqt_mu_set_zero_nss=3", "48 00 00 00 03"},
            {"pqt_mu_set_speedup_lq=4", "49 00 00 00 04"},
            {"pqt_mu_set_group=", "4a 00 00 00 00 00 00 00 01 01 01 01 00 00 00 00 00 00 00 00 00 01 02 03 01 0a"},
            {"pqt_mu_set_mu_tbl=1:255", full_table.c_str()},
            {"pqt_mu_set_mu_tbl=2:0", nullptr},
            {"pqt_mu_cal_lq=2:1:1:2:3:4:5:6:7:8:9:258", "4d 00 00 00 02 01 01 02 03 04 05 06 07 08 09 00 02 01"},
            {"pqt_mu_cal_lq=2:1:1:2:3:4:5:6:7:8:9", nullptr},
            {"pqt_mu_cal_init_mcs=2:1:1:2:3:4:5:6:7:8:9:1", "4f 00 00 00 02 01 01 02 03 04 05 06 07 08 09 00 01"},
            {"pqt_su_cal_lq=1:2:3:4:5:6", "53 00 00 00 01 02 03 04 05 00 00 00 06"},
            {"pqt_mu_set_trigger_mu_tx=0:100:100:100:100:5:1",
             "1f 00 00 00 01 00 00 00 02 00 00 00 05 00 00 00 64 00 00 00 64 00 00 00 64 00 00 00 64 00 00 00 "
             "01 02 03 04"},
            {"pqt_mu_set_trigger_mu_tx=0:100:100:100:100:5:4", nullptr},
        });

    const u8 data[61] = {1, 2};
    const MU_METRIC_TABLE fits{METRIC_TABLE_SU, 60, data}, too_long{METRIC_TABLE_SU, 61, data}, unknown{2, 1, data};
    EXPECT_EQ(0, pqt_wifi_test_mu_table_set(pAd, &fits));
    EXPECT_EQ("4c 00 00 00 01 02", lastPayloadAsHex(EXT_CMD_ID_MU_CTRL));
    EXPECT_EQ(1, pqt_wifi_test_mu_table_set(pAd, &too_long));
    EXPECT_EQ(1, pqt_wifi_test_mu_table_set(pAd, &unknown));
}

TEST_F(MuMimoCommands, FirmwareReportsArePrinted)
{
    std::vector<u8> words(80);
    for (u32 i = 0; i < 20; i++)
        words[4 * i] = u8(0x60 + i);
    const struct {
        u8 request;
        u32 length;
        const char *command, *line;
    } cases[] = {
        {CMD_PQT_GET_MU_CALC_LQ, 80, "pqt_mu_get_lq", "lq_report[3][4] = 0x73"},
        {CMD_PQT_GET_SU_CALC_LQ, 20, "pqt_su_get_lq", "lq_report[4] = 0x64"},
        {CMD_PQT_GET_INIT_MCS, 16, "pqt_mu_get_init_mcs=3", "user3InitMCS = 99"},
        {CMD_PQT_GET_QD, 56, "pqt_mu_get_qd=3", "qd_report[13] = 0x6d"},
    };
    for (const auto &c : cases) {
        setReply(EXT_CMD_ID_MU_CTRL, c.request, {words.begin(), words.begin() + c.length});
        EXPECT_TRUE(show(c.command)) << c.command;
        EXPECT_TRUE(isLogged(c.line)) << c.line;
    }
    MU_STRUCT_LQ_REPORT report{};
    EXPECT_EQ(0, pqt_wifi_test_mu_get_lq(pAd, &report));
    EXPECT_EQ(0x73u, report.lq_report[3][4]);
    firmware.setReplyQuirk(EXT_CMD_ID_MU_CTRL, {.times = 1, .mute = true});
    EXPECT_EQ(1, pqt_wifi_test_mu_get_lq(pAd, &report));
}

TEST_F(MuMimoCommands, MuraMonitorPrintsAlgorithmState)
{
    const auto put = [](std::vector<u8> &reply, std::initializer_list<std::pair<u32, u8>> bytes) {
        for (const auto &[at, value] : bytes)
            reply[at - 4] = value; // offsets include the event's number, which has 4 bytes
    };
    std::vector<u8> state(860), group(40), fallback(96);
    std::fill_n(state.begin() + 248 - 4, 8, 31);
    put(state, {{12, 5},
                {24, 21},
                {184, 22},
                {232, 23},
                {240, 24},
                {249, 1},
                {256 + 68 + 67, 99},
                {824, 25},
                {848, 10},
                {852, 30},
                {857, 1}});
    setReply(EXT_CMD_ID_MURA_CTRL, CMD_MURA_GET_ALGORITHM_STATE, state);
    EXPECT_TRUE(show("mura_algorithm_monitor=1"));
    for (const char *line :
         {"Number of Totally MUser :  5", "MU-RGA Cn2 Tx Succ Counter :\n  21", "MU-RGA Cn4 Tx Fail Counter :\n  22",
          "MU-RGA Cn4 Total Tx PER :\n  23", "MU-RGA Sounding Candidate WLAN ID List :\n  24", "\33[32m  99\33[m\n",
          "MU-RGA MU Fail Sounding Counter :\n  25", " Sounding Period : 20 ms", " Group Period : 256 ms"})
        EXPECT_TRUE(isLogged(line)) << line;

    // Group 5 with stations 1 to 4. The second station has rate 13: its rate field is 3, and another bit adds 10.
    const u32 low = 1u << 9 | 3u << 14 | 1u << 16 | 2u << 21 | 3u << 26, high = 4 | 5u << 5;
    for (u32 i = 0; i < 4; i++)
        put(group, {{24 + i, u8(low >> 8 * i)}, {28 + i, u8(high >> 8 * i)}});
    put(group, {{16, 0x32}});
    setReply(EXT_CMD_ID_MURA_CTRL, CMD_MURA_GET_ALGORITHM_GROUP_STATE, group);
    EXPECT_TRUE(show("mura_algorithm_monitor=2-67"));
    for (const char *line :
         {"    5    3\n", "      1      2      3      4\n", "     2    13     0     0\n", "No Valid Group Entry"})
        EXPECT_TRUE(isLogged(line)) << line;
    EXPECT_FALSE(show("mura_algorithm_monitor=2-68"));
    EXPECT_FALSE(show("mura_algorithm_monitor=2"));

    put(fallback, {{4 + 9, 1},
                   {14 + 9, 2},
                   {24 + 9, 3},
                   {34 + 9, 4},
                   {44 + 9, 5},
                   {54 + 9, 6},
                   {64 + 9, 7},
                   {94, 100},
                   {84 + 9, 8},
                   {96, 10}});
    setReply(EXT_CMD_ID_MURA_CTRL, CMD_MURA_GET_ALGORITHM_HWFB_STATE, fallback);
    EXPECT_TRUE(show("mura_algorithm_monitor=3"));
    EXPECT_TRUE(isLogged("   9    1       3       5    2       4       6     700       0      80"));

    firmware.last.clear();
    EXPECT_TRUE(show("mura_algorithm_monitor=4"));
    EXPECT_EQ("", lastPayloadAsHex(EXT_CMD_ID_MURA_CTRL));
}
