#include "ql_wifi/embedded/common/commands/value_cmds.h"

#include "tests/fixtures/bare_adapter.h"

#include "ql_wifi/embedded/common/commands/priv_cmd.h"
#include "ql_wifi/embedded/common/commands/reply_text.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"

#include <cstring>
#include <gtest/gtest.h>

static constexpr PRIV_CMD_ENTRY kValues[] = {
    {"HideSSID",
     run_setting_command<VALUE_ROW{
         .field = &MBSS_ENTRY::HideSSID, .mask = 0xFF, .most = 1, .line = "IF(vn%d) Hide=%d\n"}>,
     CMD_FOR_BSS},
    {"Dtim", run_setting_command<VALUE_ROW{
                 .field = &AP_CFG::DtimPeriod, .mask = 0xFFFF, .least = 1, .most = 255, .otherwise = 3}>},
    {"Link", run_setting_command<VALUE_ROW{.field = &APCLI_ENTRY::Enable}>, CMD_FOR_LINK},
    {"Width", run_setting_command<VALUE_ROW{.field = stored_by<wlan_config_set_ht_bw>, .most = 1}>},
};

struct ValueCommands : testing::Test {
    BareAdapter board;
    VSMP_ADAPTER *pAd = board.pAd;
    bool runSetCommand(u16 type, u8 idx, std::string text)
    {
        static constexpr COMMAND_FILE file{.set = kValues};
        static constexpr const COMMAND_FILE *files[] = {&file};
        pAd->OS_Handle->ioctl_if_type = type;
        pAd->OS_Handle->ioctl_if = idx;
        return run_set_commands(pAd, files, text.data()) == 0;
    }
};

TEST_F(ValueCommands, SettingChangesOnlyItsInterface)
{
    AP_CFG &cfg = pAd->ApCfg;
    EXPECT_TRUE(runSetCommand(IOCTL_IF_TYPE_MBSS, 1, "HideSSID=257"));
    EXPECT_FALSE(runSetCommand(IOCTL_IF_TYPE_MBSS, 1, "HideSSID=2"));
    EXPECT_FALSE(runSetCommand(IOCTL_IF_TYPE_APCLI, 0, "HideSSID=1"));
    EXPECT_EQ((std::pair<int, int>{0, 1}), (std::pair<int, int>{cfg.MBSSID[0].HideSSID, cfg.MBSSID[1].HideSSID}));
    EXPECT_TRUE(board.kernel.logged("IF(vn1) Hide=1"));

    EXPECT_FALSE(runSetCommand(IOCTL_IF_TYPE_MAIN, 0, "Link=1"));
    EXPECT_TRUE(runSetCommand(IOCTL_IF_TYPE_APCLI, 1, "Link=1,Dtim=256"));
    EXPECT_EQ((std::pair<int, int>{1, 3}), (std::pair<int, int>{cfg.ApCliTab[1].Enable, cfg.DtimPeriod}));
}

TEST(ReplyText, TextThatDoesNotFitIsLeftOut)
{
    BareAdapter board;
    u8 *user = board.kernel.mapUserMemory(16, 16, 16);
    std::memset(user, 0xEE, 16);
    IOCTL_REQ_DATA request{user, 1, 8};
    {
        ReplyText text(board.pAd, &request);
        EXPECT_TRUE(text.add("%s", "1234"));
        EXPECT_FALSE(text.add("%s", "56789"));
        EXPECT_FALSE(text.add("5")) << "nothing follows a gap";
        EXPECT_EQ(0, text.send(&request));
    }
    EXPECT_EQ(4, request.length);
    EXPECT_EQ(0, std::memcmp(user, "1234\xEE", 5));

    request = {nullptr, 1, 8};
    EXPECT_EQ(-T_EFAULT, copy_reply_to_caller(&request, std::array<u8, 2>{}));
    board.kernel.unmapUserMemory(user);
}
