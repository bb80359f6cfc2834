// The driver reads its profile when the card opens. Each setting must get the value of its key, and malformed lines
// must change nothing.
#include "board/board.h"

#include "ql_wifi/embedded/common/profile/multi_profile.h"
#include "ql_wifi/embedded/common/profile/profile_text.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/mcu/fw_ids.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/records/adapter.h"

#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

namespace fs = std::filesystem;

static std::string read_sample_profile(const std::string &name)
{
    std::ifstream file(fs::path(__FILE__).parent_path() / "profiles" / name);
    return {std::istreambuf_iterator(file), {}};
}

struct Profile : testing::Test {
    std::string log;
    Board board{{.debug = LOG_LOUD, .console = [this](std::string_view piece) { log += piece; }}};
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(board.kernel.device("vn0"));
    AP_CFG &ap = pAd->ApCfg;
    COMMON_CONFIG &cfg = pAd->CommonCfg;

    static constexpr const char *SINGLE = "etc/wireless/VS5460/VS5460.dat";
    static constexpr const char *BAND_2G = "etc/wireless/ql5290/ql5290.1.2G.dat";
    static constexpr const char *BAND_5G = "etc/wireless/ql5290/ql5290.1.5G.dat";
    static constexpr const char *MERGED = "etc/wireless/ql5290/.ql5290.1.dbdc.dat";

    fs::path path(const char *file) const { return fs::path(board.root) / file; }
    void writeTextFile(const char *file, const std::string &text)
    {
        fs::create_directories(path(file).parent_path());
        std::ofstream(path(file)) << text;
    }
    // Closes the card, replaces the profile, and opens the card again.
    void reopenWithProfile(const std::string &text)
    {
        board.close("vn0");
        writeTextFile(SINGLE, text);
        ASSERT_EQ(0, board.open("vn0"));
    }
    const WDEV &bss(u32 i) const { return pAd->ApCfg.MBSSID[i].wdev; }
    std::string ssid(u32 i) const { return pAd->ApCfg.MBSSID[i].Ssid; }
    std::string psk(u32 i) const { return bss(i).SecConfig.PSK; }

    template <class Get>
    // Returns one number for each BSS: "1 1 0 0 0 ".
    std::string formatEachBss(Get get, u32 num = 5)
    {
        std::ostringstream text;
        for (u32 i = 0; i < num; i++)
            text << s64(get(pAd->ApCfg.MBSSID[i])) << ' ';
        return text.str();
    }
};

TEST_F(Profile, EachBssKeepsTheSettingsOfItsBandFile)
{
    writeTextFile(BAND_5G, read_sample_profile("5g.dat"));
    writeTextFile(BAND_2G, read_sample_profile("2g.dat"));
    std::ofstream(path(MERGED)) << std::string(20000, 'x');
    fs::permissions(path(MERGED), fs::perms(0644));
    ASSERT_EQ(0, board.open("vn0"));

    ASSERT_EQ(5, ap.BssidNum);
    EXPECT_EQ("Villa Kunterbunt 5G", ssid(0));
    EXPECT_EQ("Villa Guests 5G", ssid(1));
    EXPECT_EQ("Villa Kunterbunt", ssid(2));
    EXPECT_EQ("Things", ssid(4));
    EXPECT_EQ("49 49 14 14 14 ", formatEachBss([](auto &bss) { return bss.wdev.PhyMode; }));
    EXPECT_EQ("36 36 6 6 6 ", formatEachBss([](auto &bss) { return bss.wdev.channel; }));
    EXPECT_EQ("0 1 0 1 0 ", formatEachBss([](auto &bss) { return bss.NoForwarding; }));
    EXPECT_EQ("0 0 0 0 1 ", formatEachBss([](auto &bss) { return bss.HideSSID; }));
    EXPECT_EQ("7 0 0 0 0 ", formatEachBss([](auto &bss) { return bss.WscControl.WscConfMode; }));
    EXPECT_EQ("1 0 1 1 1 ", formatEachBss([](auto &bss) { return bss.WscControl.bEnableWpsV2; }));
    EXPECT_EQ("1 1 0 0 0 ", formatEachBss([](auto &bss) { return bss.UapsdCapable; }));
    EXPECT_EQ(0x10, pAd->CurrentAddress[5]);
    EXPECT_EQ(0x20, pAd->MbssAddress[2][5]) << "not the one that the 5 GHz file has for a BSS it doesn't have";

    // The 5 GHz file has only one AuthMode for its two BSSs. The second BSS keeps its default, and the values of the
    // 2.4 GHz file stay with their BSSs.
    EXPECT_EQ("128 0 128 128 144 ", formatEachBss([](auto &bss) { return bss.wdev.SecConfig.AuthMode; }));
    EXPECT_EQ("32 48 32 32 48 ", formatEachBss([](auto &bss) { return bss.wdev.SecConfig.PairwiseCipher; }));
    EXPECT_EQ("1 0 0 0 0 ", formatEachBss([](auto &bss) { return bss.wdev.SecConfig.PmfCfg.Desired_MFPC; }));
    EXPECT_EQ("1 1 0 0 2 ", formatEachBss([](auto &bss) { return bss.wdev.SecConfig.DefaultKeyId; }));
    EXPECT_EQ("Pippi's horse; on the porch", psk(0));
    EXPECT_EQ("Pippi's horse 24", psk(2));
    EXPECT_EQ(64u, psk(4).size());

    EXPECT_EQ("1 0 0 0 2 ", formatEachBss([](auto &bss) { return bss.AccessControlList.Policy; }));
    EXPECT_EQ("2 0 0 0 2 ", formatEachBss([](auto &bss) { return bss.AccessControlList.Num; }));
    EXPECT_EQ(0x02, ap.MBSSID[4].AccessControlList.Entry[1].Addr[5]);

    EXPECT_EQ("1 1 1 1 0 ", formatEachBss([](auto &bss) { return bss.wdev.bWmmCapable; }));
    EXPECT_EQ("0 0 1 1 1 ", formatEachBss([](auto &bss) { return bss.wdev.EdcaIdx; }));
    EXPECT_EQ(1, cfg.APEdcaParm[0].Aifsn[2]);
    EXPECT_EQ(2, cfg.APEdcaParm[1].Aifsn[2]);
    EXPECT_EQ(5, cfg.APEdcaParm[1].Cwmin[1]);
    EXPECT_EQ(94, cfg.APEdcaParm[1].Txop[2]);
    EXPECT_EQ(2, wlan_config_get_ht_edca(&ap.MBSSID[1].wdev)->Aifsn[2]);
    EXPECT_EQ(1, wlan_config_get_ack_policy(&bss(2), 0));
    EXPECT_EQ(0, wlan_config_get_ack_policy(&bss(0), 0));

    EXPECT_EQ("2347 2347 1000 1000 1000 ",
              formatEachBss([](auto &bss) { return wlan_config_get_rts_len_thld(&bss.wdev); }));
    EXPECT_EQ("1 1 0 0 0 ", formatEachBss([](auto &bss) { return wlan_config_get_ht_bw(&bss.wdev); }));
    EXPECT_EQ((std::pair{80u, 100u}), (std::pair{cfg.TxPowerPercentage[0], cfg.TxPowerPercentage[1]}));
    EXPECT_EQ((std::pair{0, 1}), (std::pair{+pAd->IgmpSnEnable[0], +pAd->IgmpSnEnable[1]}));
    EXPECT_EQ(200, cfg.BeaconPeriod) << "what can only be said once, the 2.4 GHz file says";
    EXPECT_EQ(3, ap.AutoChannelSkipListNum);

    const auto key = [&](u32 i) {
        return std::string(reinterpret_cast<const char *>(bss(i).SecConfig.radius_srv_info[0].radius_key));
    };
    EXPECT_EQ("five two", key(0) + key(1) + " " + key(2));
    EXPECT_EQ("1 0 1 0 0 ", formatEachBss([](auto &bss) { return bss.wdev.SecConfig.radius_srv_num; }));

    EXPECT_EQ((std::pair{0, 1}), (std::pair{+ap.ApCliTab[0].Enable, +ap.ApCliTab[1].Enable}));
    EXPECT_EQ(0, ap.ApCliTab[0].WantedSsidLen) << "its file names no network";
    EXPECT_STREQ("Upstream", ap.ApCliTab[1].WantedSsid);
    EXPECT_STREQ("up the stream", ap.ApCliTab[1].wdev.SecConfig.PSK);
    EXPECT_EQ(WMODE_2G, ap.ApCliTab[1].wdev.PhyMode);

    char name[32] = "vn";
    u8 number = 3;
    multi_profile_devname_req(pAd, name, &number);
    EXPECT_EQ("vnx1", name + std::to_string(number));
    EXPECT_STREQ("/etc/wireless/ql5290/ql5290.1.2G.dat", pAd->ProfileSource[1].path);
    EXPECT_EQ(2, pAd->ProfileSource[1].first_bss);

    EXPECT_EQ(fs::perms(0600), fs::status(path(MERGED)).permissions()) << "it holds passphrases";
    std::ifstream merged(path(MERGED));
    const std::string text{std::istreambuf_iterator(merged), {}};
    EXPECT_NE(std::string::npos, text.find("\nBssidNum=5\n"));
    EXPECT_EQ(std::string::npos, text.find("stale"));
    EXPECT_EQ(std::string::npos, text.find("xxx"));
    for (const char *secret : {"Pippi's", "welcome", "the stream", "0123456789ab"})
        EXPECT_EQ(std::string::npos, log.find(secret)) << secret;
}

TEST_F(Profile, MergedValueAppliesOnlyToBssOfItsFile)
{
    const std::string four = "Default\nBssidNum=4\nAPSDCapable=1\n";
    writeTextFile(BAND_5G, four);
    writeTextFile(BAND_2G, four + "HT_BW=1\nTxPower=50\n");
    ASSERT_EQ(0, board.open("vn0"));
    EXPECT_EQ("1 1 1 1 1 1 1 1 ", formatEachBss([](auto &bss) { return bss.UapsdCapable; }, 8));
    EXPECT_EQ("0 0 0 0 1 1 1 1 ", formatEachBss([](auto &bss) { return wlan_config_get_ht_bw(&bss.wdev); }, 8));
    EXPECT_EQ((std::pair{50u, 100u}), (std::pair{cfg.TxPowerPercentage[0], cfg.TxPowerPercentage[1]}));
}

TEST_F(Profile, SixteenNetworksOn5GHzLeaveNoneFor2GHz)
{
    writeTextFile(BAND_5G, "Default\nBssidNum=16\nAPSDCapable=1\n");
    writeTextFile(BAND_2G, "Default\nSSID=two\n");
    ASSERT_EQ(0, board.open("vn0"));
    EXPECT_EQ(nullptr, board.kernel.device("vnx0"));
    EXPECT_NE(std::string::npos, log.find("the last ones of the 2.4 GHz profile are left out")) << log;
}

TEST_F(Profile, SingleFileIsReadIfABandFileIsMissingOrDbdcIsOff)
{
    const auto opens_as = [&](const std::string &text_5g, const std::string &text_2g) {
        board.close("vn0");
        writeTextFile(BAND_5G, text_5g);
        writeTextFile(BAND_2G, text_2g);
        if (text_2g.empty())
            fs::remove(path(BAND_2G));
        return board.open("vn0") == 0 ? ssid(0) : "refused";
    };
    const std::string a = "Default\nSSID=five\n", b = "Default\nSSID=two\n", off = "DBDC_MODE=0\n";
    EXPECT_EQ("ql5290", opens_as(a, ""));
    EXPECT_EQ("five", opens_as(a, b));
    EXPECT_EQ("two", ssid(1));
    EXPECT_EQ(1, cfg.dbdc_mode);
    EXPECT_EQ("ql5290", opens_as(a + off, b + off));
    EXPECT_FALSE(is_multi_profile_enable(pAd));
    EXPECT_EQ("five", opens_as(a + "DBDC_MODE=1\n", b + off));

    EXPECT_EQ("refused", opens_as(a, "SSID=no marker\n"));
    const std::string list = "AutoChannelSkipList=" + std::string(1500, '1') + "\n";
    EXPECT_EQ("refused", opens_as(a + list, b + list)) << "a line that would lose its end";
    EXPECT_EQ("refused", opens_as(a + std::string(16370 - a.size(), 'x'), b)) << "no room";
    EXPECT_EQ("five", opens_as(a, b));
}

TEST_F(Profile, MissingOrDamagedProfileFailsTheOpen)
{
    fs::remove(path(SINGLE));
    EXPECT_NE(0, board.open("vn0"));
    // Without the line "Default", the driver finds no settings, and its default settings have no encryption.
    const std::string keys = "SSID=home\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=12345678\n";
    for (const std::string &text :
         {keys, "default\n" + keys, keys + "DefaultKeyID=1\n", keys + "WscDefaultSSID1=home\n",
          keys + "# Default channel\nChannel=36\n", std::string("WPAPSK=MyDefault\nSSID=home\n")}) {
        writeTextFile(SINGLE, text);
        EXPECT_NE(0, board.open("vn0")) << text;
    }
    for (const char *rest : {"", "Default\nSSID=home\nAuthMo"}) {
        // zeros at the end, as after a power failure while the file was written
        writeTextFile(SINGLE, rest + std::string(500, 0));
        EXPECT_NE(0, board.open("vn0")) << rest;
    }
    for (const char *text : {"", "TxPower=50\n# The word Default has to stay\nDefault\nSSID=home\n",
                             "# version = 2\nWscDefaultSSID1=new\nSSID=home\n"}) {
        writeTextFile(SINGLE, text);
        EXPECT_EQ(0, board.open("vn0")) << text;
        EXPECT_EQ(1, ap.BssidNum);
        board.close("vn0");
    }
}

// The security settings are in the second page of the file. Without them, the network would have no encryption.
TEST_F(Profile, BadFlashPageFailsTheOpen)
{
    writeTextFile(SINGLE, "Default\nSSID=home\n" + std::string(4096, '\n') +
                              "AuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=12345678\n");
    board.kernel.faults.file_read = 2;
    EXPECT_NE(0, board.open("vn0"));
    EXPECT_TRUE(board.kernel.logged("a part of the file can't be read"));
    ASSERT_EQ(0, board.open("vn0")) << "the next attempt can read the page";
    EXPECT_EQ(AKM_WPA2PSK, bss(0).SecConfig.AuthMode);
}

// A user may write the profile with CRLF line ends, with blanks before and behind values, and with numbered keys such
// as SSID1.
TEST_F(Profile, SingleFileMayHaveCrlfAndSpaces)
{
    reopenWithProfile(
        "Default\r\nBssidNum=2\r\nSSID1=Home\r\nSSID2=Guests\r\n"
        "WirelessMode=9\r\nChannel=11;0\r\nAuthMode=WPA2PSK; WPAPSK\r\nEncrypType=AES;TKIP\r\n"
        "WPAPSK=first words;second words\r\nRekeyMethod=time\r\nRekeyInterval=5\r\nPMKCachePeriod=10\r\n"
        "AccessPolicy1=2\r\nAccessControlList1=00:11:22:33:44:55;nonsense; 00:11:22:33:44:56\r\n"
        "MacAddress=00:0c:43:28:80:33\r\nIEEE8021X=0;1\r\nPMFMFPC= ; 1\r\n"
        "Key2Type=0\r\nKey2Str1=12345\nKey2Str2=0102030405\n"
        "RADIUS_Server=10.0.0.1;10.0.0.2\nRADIUS_Server=10.0.0.3\nRADIUS_Port=1812;1813\nRADIUS_Port=1814\n"
        "RADIUS_Key=a;b\nRADIUS_Key=c\nEAPifname=br0;br1\nown_ip_addr= 10.0.0.9\n"
        "WscVendorPinCode=12345670\r\nMcastPhyMode=3\r\nMcastMcs=7;8\r\nHT_AutoBA=1\r\nMACRepeaterEn=1\r\n"
        "VOW_Group_Min_Rate=100\r\nVOW_Refill_Period=3\r\nVOW_Sta_BE_DWRR_Quantum=3\r\nVOW_Sta_BK_DWRR_Quantum=9\r\n"
        "VOW_WATF_Enable=1\r\nVOW_WATF_Q_LV2=40\r\nVOW_WATF_MAC_LV1=00:11:22:33:44:55,short, 00:11:22:33:44:57\r\n");

    EXPECT_EQ("Home\r", ssid(0)) << "a name is taken as it stands";
    EXPECT_EQ(2u, ap.AutoChannelMask);
    EXPECT_EQ("128 16 ", formatEachBss([](auto &bss) { return bss.wdev.SecConfig.AuthMode; }, 2));
    EXPECT_EQ("32 16 ", formatEachBss([](auto &bss) { return bss.wdev.SecConfig.PairwiseCipher; }, 2));
    EXPECT_EQ("second words\r", psk(1));
    EXPECT_EQ("1 1 ", formatEachBss([](auto &bss) { return bss.wdev.SecConfig.RekeyMethod; }, 2));
    EXPECT_EQ("3600 3600 ", formatEachBss([](auto &bss) { return bss.wdev.SecConfig.RekeyInterval; }, 2));
    EXPECT_EQ("60000 60000 ", formatEachBss([](auto &bss) { return bss.PMKCachePeriod; }, 2));
    EXPECT_EQ("0 2 ", formatEachBss([](auto &bss) { return bss.AccessControlList.Num; }, 2));
    EXPECT_TRUE(board.kernel.logged("\"nonsense\" is no address"));
    EXPECT_EQ(0x33, pAd->CurrentAddress[5]);
    EXPECT_EQ("0 1 ", formatEachBss([](auto &bss) { return bss.wdev.SecConfig.IEEE8021X; }, 2));
    EXPECT_EQ("0 1 ", formatEachBss([](auto &bss) { return bss.wdev.SecConfig.PmfCfg.Desired_MFPC; }, 2));
    EXPECT_EQ("5 5 ", formatEachBss([](auto &bss) { return bss.wdev.SecConfig.WepKey[1].KeyLen; }, 2));

    const SEC_CONFIG &sec = bss(0).SecConfig;
    EXPECT_EQ("2 1 ", formatEachBss([](auto &bss) { return bss.wdev.SecConfig.radius_srv_num; }, 2));
    EXPECT_EQ("1812 1813 ",
              formatEachBss([](auto &bss) { return bss.wdev.SecConfig.radius_srv_info[0].radius_port; }, 2));
    EXPECT_EQ((std::pair{1814u, u8('c')}),
              (std::pair{sec.radius_srv_info[1].radius_port, sec.radius_srv_info[1].radius_key[0]}));
    EXPECT_EQ(__builtin_bswap32(0x0A000009), bss(15).SecConfig.own_ip_addr);

    EXPECT_EQ(12345670u, ap.MBSSID[0].WscControl.WscEnrolleePinCode);
    EXPECT_EQ(MODE_HTMIX, cfg.McastTransmit5G.MODE);
    EXPECT_EQ(7, cfg.McastTransmit2G.MCS);
    EXPECT_TRUE(ap.RepeaterEnable);
    EXPECT_EQ((std::pair{u16(3200), u16(960)}),
              (std::pair{pAd->vow_bss_cfg[0].min_rate_token, pAd->vow_bss_cfg[1].max_rate_token}));
    EXPECT_EQ((std::pair{2, 3}),
              (std::pair{+pAd->vow_sta_cfg[127].dwrr_quantum[0], +pAd->vow_sta_cfg[127].dwrr_quantum[1]}));
    EXPECT_EQ(40, pAd->vow_cfg.vow_watf_q_lv[2]);
    EXPECT_EQ(2, pAd->vow_watf_list[1].vow_watf_num);

    const u8 rate_alg = pAd->RateAlg;
    board.set("vn0", "RateAlg=1");
    WDEV &main_bss = ap.MBSSID[0].wdev;
    main_bss.non_erp_sta = 1;
    main_bss.MgmtTxRate.MODE = MODE_OFDM;
    main_bss.ForbidTx = FORBID_TX_SUSPENDED;
    main_bss.asked.ProtectModes = PROTECT_FORCE_RTS;
    reopenWithProfile("Default\nSSID=Home\n");
    EXPECT_EQ("", psk(0)) << "an open starts from the defaults";
    EXPECT_EQ(rate_alg, pAd->RateAlg) << "whatever a command has set";
    EXPECT_EQ((std::pair{0, 0}), (std::pair{+main_bss.non_erp_sta, +main_bss.MgmtTxRate.MODE}));
    EXPECT_EQ((std::pair{+FORBID_TX_NOT_READY, 0u}), (std::pair{main_bss.ForbidTx, main_bss.asked.ProtectModes}));
    // The open has started only the first BSS, so only this BSS has AKM_OPEN.
    EXPECT_EQ("1 0 ", formatEachBss([](auto &bss) { return bss.wdev.SecConfig.AuthMode; }, 2));
    EXPECT_EQ("0 0 ", formatEachBss([](auto &bss) { return bss.wdev.SecConfig.radius_srv_num; }, 2));
    EXPECT_FALSE(ap.RepeaterEnable);
    EXPECT_FALSE(pAd->bLocalAdminMAC);
}

// The driver compares times as signed differences of 32-bit tick counts. A period of 2^31 ticks (248 days) or more
// would seem to have ended at once.
TEST_F(Profile, OverlongPmkCachePeriodIsReplacedByTheDefault)
{
    reopenWithProfile("Default\nPMKCachePeriod=525600\nWscOobPassphrase=first-secret\n");
    EXPECT_EQ(60000u, ap.MBSSID[0].PMKCachePeriod);
    EXPECT_STREQ("first-secret", pAd->WscOobPassphrase);
    reopenWithProfile("Default\nPMKCachePeriod=357913\n");
    EXPECT_EQ(357'913u * 6000, ap.MBSSID[0].PMKCachePeriod);
    EXPECT_STREQ("", pAd->WscOobPassphrase) << "the owner has deleted it";
}

struct ProfileKeys : Profile {};

TEST_F(ProfileKeys, ValuesAreStoredWithinTheirLimits)
{
    std::string long_names = "BssidNum=16\nSSID=";
    for (u32 i = 10; i < 26; i++)
        long_names += "network number " + std::to_string(i) + ";";
    const struct {
        const char *lines;
        s64 expected;
        std::function<s64()> value;
    } cases[] = {
        {"BssidNum=20", 16, [&] { return ap.BssidNum; }},
        {"BssidNum=256", 1, [&] { return ap.BssidNum; }},
        {"SSID1=Home;junk\nSSID=a;b", 4, [&] { return ap.MBSSID[0].SsidLen; }},
        {"SSID=0123456789012345678901234567890123456789", 6 /* HT_AP0 */, [&] { return ap.MBSSID[0].SsidLen; }},
        {long_names.c_str(), 17, [&] { return ap.MBSSID[15].SsidLen; }},
        {"BeaconPeriod=19", 100, [&] { return cfg.BeaconPeriod; }},
        {"BeaconPeriod=1000", 1000, [&] { return cfg.BeaconPeriod; }},
        {"DtimPeriod=0", 1, [&] { return ap.DtimPeriod; }},
        {"TxPower=90;70", 90, [&] { return cfg.TxPowerPercentage[0]; }},
        {"DBDC_MODE=1\nTxPower=90;70", 70, [&] { return cfg.TxPowerPercentage[0]; }},
        {"WirelessMode=14", WMODE_5G, [&] { return ap.ApCliTab[0].wdev.PhyMode; }},
        {"BssidNum=2\nWirelessMode=9;14\nRTSThreshold=500; 6", 0xFFFFF,
         // " 6" begins with a blank, so it is no number
         [&] { return wlan_config_get_rts_len_thld(&bss(1)); }},
        {"WirelessMode=9\nRTSThreshold=0", 0xFFFFF, [&] { return wlan_config_get_rts_len_thld(&bss(0)); }},
        {"WirelessMode=9\nFragThreshold=1501", 1500, [&] { return wlan_config_get_frag_thld(&bss(0)); }},
        {"WirelessMode=9\nFragThreshold=2400", 2346, [&] { return wlan_config_get_frag_thld(&bss(0)); }},
        {"APEdca0=1;3,7,1,1;4,4,3,2;6,10,4,3;0,0,94,47;0,0,0,0\nAPEdca1=1;2;3;4;5\nAPEdca2=1;9;9;9;9;9", 3,
         [&] { return cfg.APEdcaParm[0].Aifsn[0] + cfg.APEdcaParm[2].Aifsn[0]; }},
        {"BssidNum=2\nWmmCapable=1;0", 1, [&] { return cfg.APEdcaParm[0].bValid; }},
        {"WmmCapable=1\nAPAifsn=5", 5 + 6 + 10,
         [&] {
             const EDCA_SET &ours = cfg.APEdcaParm[0], &theirs = *wlan_config_get_ht_edca(&ap.MBSSID[0].wdev);
             return ours.Aifsn[0] + ours.Cwmax[0] + theirs.Cwmax[0];
         }}, // keys that are not in the profile keep their defaults
        {"WmmCapable=1\nBSSAifsn=4\nBSSCwmin=5\nBSSCwmax=6\nBSSTxop=7\nBSSACM=1", 45671,
         [&] {
             const EDCA_SET &set = *wlan_config_get_ht_edca(&ap.MBSSID[0].wdev);
             return set.Aifsn[0] * 10000 + set.Cwmin[0] * 1000 + set.Cwmax[0] * 100 + set.Txop[0] * 10 + set.Acm[0];
         }},
        {"TxBurst=0", 0, [&] { return cfg.bEnableTxBurst; }},
        {"PktAggregate=1", 1, [&] { return cfg.bAggregationCapable; }},
        {"WirelessMode=9\nHT_GI=0", 0, [&] { return wlan_config_get_ht_gi(&bss(0)); }},
        {"WirelessMode=9\nHT_PROTECT=0", 0, [&] { return wlan_config_get_ht_protect_en(&bss(0)); }},
        {"APSDCapable=1", 1, [&] { return ap.MBSSID[15].UapsdCapable; }},
        {"MbssMaxStaNum=257", 255, [&] { return ap.MBSSID[0].MaxStaNum; }},
        {"BssidNum=16\nMbssMaxStaNum=20;20;20;20;20;20;20;20;20;20;20;20;20;20;20;20", 20,
         [&] { return ap.MBSSID[15].MaxStaNum; }},
        {"IdleTimeout=30", 60, [&] { return ap.StaIdleTimeout; }},
        {"IdleTimeout=4294967295", 4294967295, [&] { return ap.StaIdleTimeout; }},
        {"IdleTimeout=-1", 60, [&] { return ap.StaIdleTimeout; }},
        {"AutoChannelSelect=4", 0, [&] { return ap.AutoChannelAtBootup; }},
        {"AutoChannelSkipList=1;;2;", 2, [&] { return ap.AutoChannelSkipListNum; }},
        {"AutoChannelSkipList=1;2;3;4;5;6;7;8;9;10;11;12", 10, [&] { return ap.AutoChannelSkipListNum; }},
        {"DfsEnable=1\nDfsZeroWait=1", 1, [&] { return pAd->DfsParameter.DfsZeroWaitSupport; }},
        {"DfsEnable=1\nDfsZeroWait=1\nMACRepeaterEn=1", 0, [&] { return pAd->DfsParameter.DfsZeroWaitSupport; }},
        {"DfsEnable=1\nIEEE80211H=1;0", 0, [&] { return pAd->DfsParameter.DfsEnable + cfg.IEEE80211H; }},
        {"ACSCheckTime=2;3", 10800, [&] { return ap.ACSCheckTime[1]; }},
        {"RDRegion=JAPAN", RD_REGION_JAP, [&] { return cfg.RDRegion; }},
        {"RDRegion=jap_w56", RD_REGION_JAP_W56, [&] { return cfg.RDRegion; }},
        {"DBDC_MODE=1\nEDCCAEnable=0;1", 0, [&] { return cfg.EDCCACtrl[1]; }},
        {"AntennaIndex=24", 0, [&] { return cfg.AntennaIndex; }},
        {"HT_MpduDensity=9", 4, [&] { return (cfg.BACapability & BA_CAP_MPDU_DENSITY) >> 19; }},
        {"HT_AutoBA=0", 2, [&] { return (cfg.REGBACapability & BA_CAP_POLICY) >> 17; }},
        {"HT_MCS=40;7", 33 + 7, [&] { return ap.MBSSID[0].DesiredTxSetting.MCS + ap.MBSSID[1].DesiredTxSetting.MCS; }},
        {"VHT_BW=2", VHT_BW_160M, [&] { return cfg.vht_bw; }},
        {"DBDC_MODE=1\nVHT_BW=2", VHT_BW_80M, [&] { return cfg.vht_bw; }},
        {"OBSSScanParam=3;20;400;300;30;2;50", 800, [&] { return cfg.Dot11BssWidthChanTranDelay; }},
        {"OBSSScanParam=3;20;400;300;30;2", 1500, [&] { return cfg.Dot11BssWidthChanTranDelay; }},
        {"WscKeyASCII=64", 8, [&] { return ap.MBSSID[0].WscControl.WscKeyASCII; }},
        {"WscVendorPinCode=12345671", 0, [&] { return ap.MBSSID[0].WscControl.WscEnrolleePinCode == 12345671; }},
        {"WscVendorPinCode=12345670;12345670", 12345670, [&] { return ap.MBSSID[0].WscControl.WscEnrolleePinCode; }},
        {"WscVendorPinCode=0123", 4, [&] { return ap.MBSSID[0].WscControl.WscEnrolleePinCodeLen; }},
        {"WSC_UUID_E1=0102030405060708090a0b0c0d0e0f1x", 0, [&] { return ap.MBSSID[0].WscControl.Wsc_Uuid_E[1] == 2; }},
        {"McastPhyMode=1;1", MODE_OFDM, [&] { return cfg.McastTransmit5G.MODE; }},
        {"McastPhyMode=1\nMcastMcs=9", 9, [&] { return cfg.McastTransmit2G.MCS; }},
        {"McastPhyMode=1\nMcastMcs=4", 0, [&] { return cfg.McastTransmit2G.MCS; }},
        {"BssidNum=2\nKickStaRssiLow=-101;-80", -80,
         [&] { return ap.MBSSID[0].RssiLowForStaKickOut + ap.MBSSID[1].RssiLowForStaKickOut; }},
        {"EntryLifeCheck=70000", 1024, [&] { return ap.EntryLifeCheck; }},
        {"ApCliBssid=00:11:22:33:44:55;00:00:00:00:00:00", 0x55, [&] { return ap.ApCliTab[0].WantedBssid[5]; }},
        {"ApCliAuthMode=WPA2PSK\nApCliEncrypType=AES\nApCliPMFMFPC=1", 1,
         [&] { return ap.ApCliTab[0].wdev.SecConfig.PmfCfg.MFPC; }},
        {"NasId1=office", 6, [&] { return bss(0).SecConfig.NasId_len; }},
        {"WPAPSK1=0123456789abcdef0123456789abcdef0123456789abcdef0123456789abcdef0", 0, [&] { return psk(0).size(); }},
        {"NET_TXQ_LEN=", 3000, [&] { return cfg.NetTxqLen; }},
        {"RED_Enable=\r\nVOW_RX_En=\r", 2, [&] { return pAd->red_en + pAd->vow_rx_time_cfg.rx_airtime_en; }},
    };
    for (auto &c : cases) {
        reopenWithProfile(std::string("Default\n") + c.lines + "\n");
        EXPECT_EQ(c.expected, c.value()) << c.lines;
    }
}

// The driver reads the profile before the firmware runs. Settings for the chip must be sent afterwards, or they are
// lost.
TEST_F(Profile, RepeaterModeIsSentAfterTheFirmwareStarts)
{
    const u32 id = chip::Firmware::id(CMD_ID_EXT_CMD, EXT_CMD_ID_MUAR_CONFIG);
    reopenWithProfile("Default\nMACRepeaterEn=1\n");
    ASSERT_FALSE(board.chip().firmware->last[id].empty());
    EXPECT_EQ(1, board.chip().firmware->last[id][0]);
}

TEST_F(Profile, MalformedLinesChangeNoSetting)
{
    reopenWithProfile("Default\n");
    const auto settings = [&] {
        auto copy = std::make_unique<VSMP_ADAPTER>(*pAd);
        return std::string(reinterpret_cast<char *>(&copy->CommonCfg), sizeof copy->CommonCfg);
    };
    const std::string defaults = settings();
    reopenWithProfile(
        "Default\nSSID\n=\n==\nssid1=x\nWirelessMod=3\nAuthMode=maybe;;;;\nEncrypType=\nWPAPSK1\nMacAddress=zz:zz:zz:"
        "zz:zz:zz\n"
        "CountryRegion=99\nCountryRegionABand=-1\nShortSlot=7\nOBSSScanParam=\nMcastMcs=99\nApCliEnable=yes\n"
        "AccessControlList0=;;;;00:11:22:33:44;\nRADIUS_Server=here\nKey1Type=\nKey1Str1=123\n\xFF\xFE\x01=\x02\n"
        "VOW_WATF_MAC_LV0=1\nWSC_UUID_E1=1\nAPEdca0=;;;\nBSSEdca0=,,,,\nDefaultKeyID=9\nBssidNum");
    EXPECT_EQ(defaults, settings());
    EXPECT_EQ(AKM_OPEN, bss(0).SecConfig.AuthMode);
    EXPECT_EQ(CIPHER_NONE, bss(0).SecConfig.PairwiseCipher);
    EXPECT_EQ(0, bss(0).SecConfig.WepKey[0].KeyLen);
    EXPECT_EQ(0u, bss(0).SecConfig.radius_srv_num + ap.MBSSID[0].AccessControlList.Num + ap.ApCliTab[0].Enable);
    EXPECT_EQ(1, ap.BssidNum);
}
