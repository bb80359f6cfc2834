#include "ql_wifi/embedded/security/sec_cmm.h"

#include "board/board.h"
#include "ql_wifi/embedded/common/commands/priv_cmd.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/records/adapter.h"

#include <gtest/gtest.h>

TEST(SecurityModes, KeywordsAndOldNumbersConvertToModes)
{
    constexpr u32 SAME = 0x800000;
    const struct {
        const char *keyword;
        u32 auth_mode, cipher; // SAME: the keyword does not change this setting
        const char *auth_name, *cipher_name;
    } cases[] = {
        {"OPEN", 0x1, SAME, "OPEN", "UNKNOW"},
        {"wepauto", 0x5, SAME, "OPEN", "UNKNOW"},
        {" Wpa2Psk\r", 0x80, SAME, "WPA2PSK", "UNKNOW"},
        {"WPAPSKWPA2PSK", 0x90, SAME, "WPAPSKWPA2PSK", "UNKNOW"},
        {"WPA_TKIP_WPA2_AES", 0x90, 0x30, "WPAPSKWPA2PSK", "TKIPAES"},
        {"WEP", SAME, 0x0E, "UNKNOW", "WEP"},
        {"aes", SAME, 0x20, "UNKNOW", "AES"},
        {"GCMP256", SAME, 0x100, "UNKNOW", "GCMP256"},
        {"WPA2PSKX", SAME, SAME, "UNKNOW", "UNKNOW"},
        {"WPA2 PSK", SAME, SAME, "UNKNOW", "UNKNOW"},
        {"", SAME, SAME, "UNKNOW", "UNKNOW"},
    };
    for (auto &c : cases) {
        SEC_CONFIG sec = {.AuthMode = SAME, .PairwiseCipher = SAME, .GroupCipher = SAME};
        SetWdevAuthMode(&sec, c.keyword);
        SetWdevEncrypMode(&sec, c.keyword);
        EXPECT_EQ(c.auth_mode, sec.AuthMode) << c.keyword;
        EXPECT_EQ(c.cipher, sec.PairwiseCipher) << c.keyword;
        EXPECT_EQ(c.cipher == SAME ? SAME : 0, sec.GroupCipher) << c.keyword;
        EXPECT_STREQ(c.auth_name, GetAuthModeStr(sec.AuthMode));
        EXPECT_STREQ(c.cipher_name, GetEncryModeStr(sec.PairwiseCipher));
    }

    for (u32 old = 0; old < 10; old++)
        EXPECT_EQ(old, SecAuthModeNewToOld(SecAuthModeOldToNew(old)));
    EXPECT_EQ(0u, SecAuthModeOldToNew(10));
    const u32 ciphers[] = {0x0E, 1, 0, 0, 0x10, 0, 0x20, 0, 0, 0, 0, 0x30, 0};
    for (u32 old = 0; old < std::size(ciphers); old++)
        EXPECT_EQ(ciphers[old], SecEncryModeOldToNew(old)) << old;
    EXPECT_EQ(0u, SecEncryModeOldToNew(~0u));
}

struct SecurityCommands : testing::Test {
    std::string log;
    Board board{{.debug = LOG_LOUD, .console = [this](std::string_view piece) { log += piece; }}};
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(board.kernel.device("vn0"));
    AP_CFG &cfg = pAd->ApCfg;

    bool runSecurityCommand(std::string command)
    {
        return run_set_commands(pAd, all_command_files(), command.data()) == 0;
    }
    void selectInterface(u16 if_type, u8 idx, SEC_CONFIG *sec)
    {
        pAd->OS_Handle->ioctl_if_type = if_type;
        pAd->OS_Handle->ioctl_if = idx;
        pAd->OS_Handle->pSecConfig = sec;
    }
};

TEST_F(SecurityCommands, OnlyValidKeysAndModesAreStored)
{
    SEC_CONFIG &sec = cfg.MBSSID[2].wdev.SecConfig;
    selectInterface(IOCTL_IF_TYPE_MBSS, 2, &sec);
    const struct {
        const char *command;
        bool taken;
        u8 key_len, first;
    } keys[] = {
        {"Key3=abcde", true, 5, 'a'},
        {"Key3=12345678ag", false, 5, 'a'},
        {"Key3=123456", false, 5, 'a'},
        {"Key3=c123456789", true, 5, 0xC1},
        {"Key3=0123456789abc", true, 13, '0'},
        {"Key3=f123456789abcdef0123456789abcdef", true, 16, 0xF1},
        {"Key3=f123456789abcdef0123456789abcdef0", false, 16, 0xF1},
        {"Key3=", false, 16, 0xF1},
    };
    for (auto &c : keys) {
        EXPECT_EQ(c.taken, runSecurityCommand(c.command)) << c.command;
        EXPECT_EQ(c.key_len, sec.WepKey[2].KeyLen) << c.command;
        EXPECT_EQ(c.first, sec.WepKey[2].Key[0]) << c.command;
    }

    EXPECT_TRUE(runSecurityCommand("DefaultKeyID=4,AuthMode=WPA2PSK,EncrypType=AES,WPAPSK=correct horse"));
    EXPECT_FALSE(runSecurityCommand("DefaultKeyID=0") || runSecurityCommand("DefaultKeyID=5") ||
                 runSecurityCommand("AuthMode=WPA3") || runSecurityCommand("EncrypType=AESS"));
    EXPECT_EQ(3, sec.DefaultKeyId);
    EXPECT_EQ(0x80u, sec.AuthMode);
    EXPECT_STREQ("correct horse", sec.PSK);
    EXPECT_EQ(13u, cfg.MBSSID[2].WscControl.WpaPskLen);
    EXPECT_FALSE(runSecurityCommand("WPAPSK=" + std::string(65, 'x')));
    EXPECT_STREQ("correct horse", sec.PSK);

    selectInterface(IOCTL_IF_TYPE_APCLI, 1, &cfg.ApCliTab[1].wdev.SecConfig);
    EXPECT_TRUE(runSecurityCommand("ApCliWPAPSK=" + std::string(64, 'f')));
    EXPECT_EQ(64u, cfg.ApCliTab[1].WscControl.WpaPskLen);
}

TEST_F(SecurityCommands, CommandWithoutInterfaceIsRefusedAndLogsNoSecret)
{
    selectInterface(IOCTL_IF_TYPE_MAIN, 0, nullptr);
    for (const char *command : {"WPAPSK=hunter22", "Key1=hunt2", "AuthMode=OPEN", "EncrypType=AES", "DefaultKeyID=1"})
        EXPECT_FALSE(runSecurityCommand(command)) << command;
    EXPECT_NE(std::string::npos, log.find("pSecConfig == NULL"));
    EXPECT_EQ(std::string::npos, log.find("hunt"));
}

TEST_F(SecurityCommands, PmfCommandChangesOnlySelectedInterface)
{
    cfg.BssidNum = 1;
    const struct {
        u16 if_type;
        u8 idx;
        const char *command;
        bool taken;
    } cases[] = {
        {IOCTL_IF_TYPE_MAIN, 0, "PMFMFPC=1", true},
        {IOCTL_IF_TYPE_MAIN, 0, "PMFMFPC=", false},
        {IOCTL_IF_TYPE_MAIN, 0, "ApCliPMFMFPC=1", false}, // refused: the selected interface is a BSS, not a client link
        // refused: PMFMFPC is a command for a BSS, and the selected interface is a client link
        {IOCTL_IF_TYPE_APCLI, 1, "PMFMFPC=1", false},
        {IOCTL_IF_TYPE_APCLI, 1, "ApCliPMFMFPC=1", true},
        {IOCTL_IF_TYPE_APCLI, 1, "ApCliPMFMFPC=", false},
    };
    for (auto &c : cases) {
        selectInterface(c.if_type, c.idx, nullptr);
        EXPECT_EQ(c.taken, runSecurityCommand(c.command)) << c.command << " from " << c.if_type;
    }
    const auto wanted = [](const WDEV &wdev) { return wdev.SecConfig.PmfCfg.Desired_MFPC; };
    EXPECT_TRUE(wanted(cfg.MBSSID[0].wdev) && wanted(cfg.ApCliTab[1].wdev));
    EXPECT_FALSE(wanted(cfg.MBSSID[1].wdev) || wanted(cfg.ApCliTab[0].wdev));
}
