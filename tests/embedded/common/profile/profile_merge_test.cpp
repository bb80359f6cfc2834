// Merging the profile files of 5 GHz and 2.4 GHz into one text: each BSS, band and client link must get the settings of
// its own file.
#include "tests/fixtures/testbed.h"

#include "ql_wifi/embedded/common/profile/cmm_profile.h"
#include "ql_wifi/embedded/common/profile/multi_profile.h"
#include "ql_wifi/embedded/common/profile/profile_merge.h"
#include "ql_wifi/embedded/common/profile/profile_text.h"
#include "ql_wifi/embedded/common/start_stop/user_cfg.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/memory.h"

#include <gtest/gtest.h>

#include <fstream>
#include <regex>
#include <sstream>

namespace {

// The driver reads its profile at each open: either the single file, or one file for each band.
struct MergedProfile : testing::Test {
    static constexpr const char *SINGLE = "etc/wireless/VS5460/VS5460.dat",
                                *OF_5G = "etc/wireless/ql5290/ql5290.1.5G.dat",
                                *OF_2G = "etc/wireless/ql5290/ql5290.1.2G.dat",
                                *MERGED = "etc/wireless/ql5290/.ql5290.1.dbdc.dat";
    OneCard card;
    AP_CFG &ap = card.pAd->ApCfg;

    void reopenWithFiles(std::initializer_list<std::pair<const char *, std::string>> files)
    {
        card.close("vn0");
        for (const auto &[file, text] : files) {
            const std::filesystem::path path = std::filesystem::path(card.root) / file;
            std::filesystem::create_directories(path.parent_path());
            std::ofstream(path) << "Default\n" << text;
        }
        ASSERT_EQ(0, card.open("vn0"));
    }
};

} // namespace

TEST_F(MergedProfile, ShortValueListAppliesAsInASingleFile)
{
    const std::string text = "BssidNum=3\nWirelessMode=14\nHT_MCS=7\nHT_STBC=0\nPMKCachePeriod=1;2\nHT_BW=0;1\n";
    const auto settings = [this] {
        std::ostringstream all;
        for (u32 i = 0; i < 3; i++)
            all << "MCS " << +ap.MBSSID[i].DesiredTxSetting.MCS << " STBC "
                << +wlan_config_get_ht_stbc(&ap.MBSSID[i].wdev) << " cache " << ap.MBSSID[i].PMKCachePeriod << " width "
                << +wlan_config_get_ht_bw(&ap.MBSSID[i].wdev) << "; ";
        return all.str();
    };
    reopenWithFiles({{SINGLE, text}});
    const std::string alone = settings();
    reopenWithFiles({{OF_5G, text}, {OF_2G, "BssidNum=1\n"}});
    EXPECT_EQ(alone, settings());
}

TEST_F(MergedProfile, WepKeyOfASingleBssMayContainASemicolon)
{
    const std::string text = "BssidNum=1\nAuthMode=SHARED\nEncrypType=WEP\nKey1Type=0\nKey1Str=ab;cd\n";
    const auto key = [this](u32 bss) {
        const auto &key = ap.MBSSID[bss].wdev.SecConfig.WepKey[0];
        return std::string(reinterpret_cast<const char *>(key.Key), key.KeyLen);
    };
    reopenWithFiles({{SINGLE, text}});
    EXPECT_EQ("ab;cd", key(0));
    reopenWithFiles({{OF_5G, "BssidNum=1\n"}, {OF_2G, text}});
    EXPECT_EQ("ab;cd", key(1));
}

TEST_F(MergedProfile, TextMatchesTheFormatThatScriptsRead)
{
    reopenWithFiles(
        {{OF_5G, "BssidNum=2\nSSID1=A5\nSSID2=B5\nAuthMode=WPA2PSK;WPA2PSK\nWirelessMode=14\nChannel=36\nEdcaIdx=1;1\n"
                 "APEdca1=1;2,7,1,1;4,4,3,2;10,10,4,3;0,0,94,47;0,0,0,0\nWscConfMode=7\nBeaconPeriod=100\n"
                 "TxPower=90\n"},
         {OF_2G, "BssidNum=1\nSSID1=A24\nAuthMode=OPEN\nWirelessMode=9\nChannel=6\nEdcaIdx=0\n"
                 "APEdca0=1;3,7,1,1;4,4,3,2;10,10,4,3;0,0,94,47;0,0,0,0\nWscConfMode=7\nBeaconPeriod=200\n"
                 "TxPower=50\nDBDC_MODE=1\n"}});
    std::ifstream merged(std::filesystem::path(card.root) / MERGED);
    EXPECT_EQ("Default\nSSID1=A5\nSSID2=B5\nBssidNum=3\nSSID3=A24\nWirelessMode=14;14;9;\nChannel=36;36;6;\n"
              "AuthMode=WPA2PSK;WPA2PSK;OPEN\nEdcaIdx=1;1;0\n"
              "APEdca0=1;3,7,1,1;4,4,3,2;10,10,4,3;0,0,94,47;0,0,0,0\n"
              "APEdca1=1;2,7,1,1;4,4,3,2;10,10,4,3;0,0,94,47;0,0,0,0\nWscConfMode=7; ;7\nDBDC_MODE=1\n"
              "BeaconPeriod=200\nTxPower=90;50\n",
              std::string(std::istreambuf_iterator(merged), {}));
}

TEST_F(MergedProfile, SecondRadiusServerLineKeepsItsPortsAndKeys)
{
    reopenWithFiles({{SINGLE, "BssidNum=2\nRADIUS_Server=10.0.0.1\nRADIUS_Port=1812\nRADIUS_Key=one\n"
                              "RADIUS_Server=10.0.0.2;10.0.0.3\nRADIUS_Port=1813;1814\nRADIUS_Key=two;three\n"}});
    const SEC_CONFIG &sec = ap.MBSSID[1].wdev.SecConfig;
    const RADIUS_SRV_INFO &server = sec.radius_srv_info[0];
    EXPECT_EQ(1, sec.radius_srv_num);
    EXPECT_EQ(1814u, server.radius_port);
    EXPECT_EQ("three", std::string(reinterpret_cast<const char *>(server.radius_key), server.radius_key_len));
}

// --- each key of a BSS or a band: set in both files, in one of them, or in none ------------------------------------
namespace {

struct EachProfileKey : testing::Test {
    Board board;
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(board.kernel.device("vn0"));
    AP_CFG &ap = pAd->ApCfg;
    enum Band : u8 { B2G, B5G };

    void applyProfileText(const std::string &text)
    {
        UserCfgInit(pAd);
        os_zero_mem(pAd->CurrentAddress, sizeof pAd->CurrentAddress);
        EXPECT_EQ(0, VSMPSetProfileParameters(pAd, text.c_str()));
    }
    void applyMergedProfile(const std::string &of_5g, const std::string &of_2g)
    {
        std::string text(PROFILE_TEXT_SIZE, 0);
        BAND_PROFILES bands = {{of_5g.c_str(), of_2g.c_str()}};
        EXPECT_EQ(0, merge_profiles(pAd, &bands, text.data()));
        pAd->MultiProfile = {.enable = TRUE, .pf1_num = bands.bss_num[0], .pf2_num = bands.bss_num[1]};
        applyProfileText(text);
        multi_profile_exit(pAd);
    }

    // Returns a line with the topic and the values. Numbers are decimal. Arrays and structures are in hexadecimal,
    // without the zeros at their end.
    template <class... T>
    static std::string formatSettings(const char *topic, const T &...values)
    {
        std::ostringstream text;
        text << topic;
        const auto add = [&text]<class Value>(const Value &value) {
            if constexpr (std::is_class_v<Value> || std::is_array_v<Value>) {
                std::span bytes(reinterpret_cast<const u8 *>(&value), sizeof value);
                while (!bytes.empty() && bytes.back() == 0)
                    bytes = bytes.first(bytes.size() - 1);
                text << " [";
                for (const u8 byte : bytes)
                    text << std::hex << byte / 16 << byte % 16 << std::dec;
                text << ']';
            } else {
                text << ' ' << s64(value);
            }
        };
        (add(values), ...);
        return text.str() + '\n';
    }
    std::string settingsOfBss(u32 i)
    {
        MBSS_ENTRY &bss = ap.MBSSID[i];
        WDEV &wdev = bss.wdev;
        const SEC_CONFIG &sec = wdev.SecConfig;
        const WSC_CTRL &wsc = bss.WscControl;
        const EDCA_SET nothing{};
        const EDCA_SET &of_ap = wdev.bWmmCapable ? pAd->CommonCfg.APEdcaParm[wdev.EdcaIdx % WMM_SET_NUM] : nothing,
                       &of_stations = wdev.bWmmCapable ? *wlan_config_get_ht_edca(&wdev) : nothing;
        return formatSettings("network", bss.Ssid, wdev.PhyMode, wdev.channel, ap.AutoChannelMask >> i & 1,
                              bss.bDLSCapable, bss.UapsdCapable, bss.HideSSID, bss.NoForwarding,
                              bss.StationKeepAliveTime, bss.RssiLowForStaKickOut, bss.MaxStaNum, bss.PMKCachePeriod) +
               formatSettings("address", i ? pAd->MbssAddress[i] : pAd->CurrentAddress) +
               formatSettings("guests", bss.AccessControlList) +
               formatSettings("security", sec.AuthMode, sec.PairwiseCipher, sec.DefaultKeyId, sec.WepKey, sec.PSK,
                              sec.RekeyMethod, sec.RekeyMethod ? sec.RekeyInterval : 0, sec.PmfCfg.Desired_MFPC,
                              sec.PmfCfg.Desired_MFPR, sec.PmfCfg.Desired_PMFSHA256) +
               formatSettings("log-in", sec.IEEE8021X, sec.PreAuth, sec.EAPifname, sec.PreAuthifname, sec.NasId,
                              sec.own_ip_addr, sec.session_timeout_interval, sec.quiet_interval, sec.radius_srv_info) +
               formatSettings("setup", wsc.WscConfMode, wsc.WscConfStatus, wsc.WscConfigMethods, wsc.WscKeyASCII,
                              wsc.WscSecurityMode, wsc.Wsc4digitPinCode, wsc.bEnableWpsV2, wsc.WscDefaultSSID,
                              wsc.Wsc_Uuid_Str, wsc.Wsc_Uuid_E) +
               formatSettings("rates", bss.DesiredTxSetting.MCS, bss.DesiredTxSetting.FixedTxMode,
                              wlan_config_get_configured_ht_bw(&wdev), wlan_config_get_ht_stbc(&wdev),
                              wlan_config_get_ht_ldpc(&wdev), wlan_config_get_vht_stbc(&wdev),
                              wlan_config_get_vht_ldpc(&wdev), wlan_config_get_tx_stream(&wdev),
                              wlan_config_get_rx_stream(&wdev), wlan_config_get_ht_gi(&wdev),
                              wlan_config_get_ht_protect_en(&wdev), wlan_config_get_frag_thld(&wdev),
                              wlan_config_get_rts_len_thld(&wdev), wdev.wpf_cfg->ht.rts_pkt_thld,
                              wlan_config_get_ext_cha(&wdev) == EXT_CHA_BELOW) +
               formatSettings("access", wdev.bWmmCapable, of_ap.Aifsn, of_ap.Cwmin, of_ap.Cwmax, of_ap.Txop, of_ap.Acm,
                              of_stations.Aifsn, of_stations.Cwmin, of_stations.Cwmax, of_stations.Txop,
                              of_stations.Acm, wlan_config_get_ack_policy(&wdev, 0)) +
               formatSettings("airtime", pAd->vow_bss_cfg[i]);
    }
    std::string settingsOfBand(Band band)
    {
        const COMMON_CONFIG &cfg = pAd->CommonCfg;
        const TX_RATE_WORD group = band == B5G ? cfg.McastTransmit5G : cfg.McastTransmit2G;
        return formatSettings("band", cfg.TxPowerConfigured[band], cfg.TxPowerSKUEn[band], cfg.TxPowerPercentEn[band],
                              pAd->BfBackOffOn[band], pAd->IgmpSnEnable[band], cfg.EDCCACtrl[band],
                              cfg.BasicRateBitmap[band], ap.ACSCheckTime[band]) +
               formatSettings("groups", band == B5G && group.MODE == MODE_CCK ? u16(MODE_OFDM) : group.MODE, group.MCS);
    }
    std::string settingsOfLink(u32 i)
    {
        const APCLI_ENTRY &link = ap.ApCliTab[i];
        const SEC_CONFIG &sec = link.wdev.SecConfig;
        return formatSettings("link", link.Enable, link.WantedSsid, link.WantedSsidLen, link.WantedBssid,
                              link.wdev.PhyMode, link.UapsdCapable, link.DesiredTxSetting.MCS,
                              link.DesiredTxSetting.FixedTxMode, link.WscControl.Wsc4digitPinCode,
                              link.WscControl.WscApCliScanMode) +
               formatSettings("its security", sec.AuthMode, sec.PairwiseCipher, sec.DefaultKeyId, sec.WepKey, sec.PSK,
                              sec.PmfCfg.Desired_MFPC, sec.PmfCfg.Desired_MFPR, sec.PmfCfg.Desired_PMFSHA256);
    }
};

struct KeyCase {
    std::string of_5g, of_2g; // lines of the 5 GHz file and of the 2.4 GHz file
    bool of_band = false;     // true: the keys have a value for each band
};

} // namespace

TEST_F(EachProfileKey, MergedFilesGiveTheSettingsOfEachFile)
{
    const KeyCase cases[] = {
        {"MacAddress=00:0c:43:28:80:10\nMacAddress1=02:0c:43:28:80:11", "MacAddress=00:0c:43:28:80:20"},
        {"SSID1=five\nSSID2=fives", "SSID=two;twos"},
        {"DLSCapable=0;1", "DLSCapable=1"},
        {"WirelessMode=11", "WirelessMode=4"},
        {"Channel=40", "Channel=11"},
        {"ACSCheckTime=2", "ACSCheckTime=3", true},
        {"IEEE8021X=1", "IEEE8021X=0;1"},
        {"PreAuth=1", "PreAuth=0;1"},
        {"AuthMode=WPA2PSK;WPAPSK\nEncrypType=AES;TKIP", "AuthMode=WPA2PSK\nEncrypType=AES"},
        {"RekeyMethod=TIME\nRekeyInterval=100", "RekeyMethod=PKT;TIME\nRekeyInterval=200;300"},
        {"PMKCachePeriod=3", "PMKCachePeriod=4;5"},
        {"WPAPSK=first of five;second of five", "WPAPSK1=first of two"},
        {"DefaultKeyID=2;3", "DefaultKeyID=4"},
        {"Key1Type=1\nKey1Str=abcde;fghij", "Key1Type=1\nKey1Str2=vwxyz"},
        {"AccessPolicy1=1\nAccessControlList1=02:11:22:33:44:55",
         "AccessPolicy0=2\nAccessControlList0=02:11:22:33:44:66"},
        {"RADIUS_Server=10.0.0.1;10.0.0.2\nRADIUS_Port=1812;1813\nRADIUS_Key=a;b",
         "RADIUS_Server=10.0.0.3\nRADIUS_Port=1814\nRADIUS_Key1=c"},
        {"EAPifname=br0\nPreAuthifname=br1\nNasId1=five", "EAPifname=br2;br3\nPreAuthifname=br4\nNasId2=two"},
        {"session_timeout_interval=100\nquiet_interval=60", "session_timeout_interval=200;300\nquiet_interval=70"},
        {"PMFMFPC=1\nPMFMFPR=0;1\nPMFSHA256=1", "PMFMFPC=1;1\nPMFMFPR=1\nPMFSHA256=0;1"},
        {"WpaMixPairCipher=WPA_AES_WPA2_TKIPAES", "WpaMixPairCipher=WPA_TKIP_WPA2_AES"},
        {"NoForwarding=0;1", "NoForwarding=1"},
        {"StationKeepAlive=10", "StationKeepAlive=20;30"},
        {"KickStaRssiLow=-80", "KickStaRssiLow=-70;-60"},
        {"HideSSID=0;1", "HideSSID=1"},
        {"HT_EXTCHA=0", "HT_EXTCHA=0"},
        {"HT_TxStream=1;2\nHT_RxStream=2", "HT_TxStream=3\nHT_RxStream=1;3"},
        {"HT_MCS=7;5\nFixedTxMode=OFDM", "HT_MCS=3\nFixedTxMode=CCK;OFDM"},
        {"HT_BW=1;0", "HT_BW=0;1"},
        {"HT_STBC=0\nHT_LDPC=0\nVHT_STBC=0\nVHT_LDPC=0", "HT_STBC=1;0\nHT_LDPC=1;0\nVHT_STBC=1;0\nVHT_LDPC=1;0"},
        {"MbssMaxStaNum=5", "MbssMaxStaNum=6;7"},
        {"APSDCapable=1", "APSDCapable=0;1"},
        {"WmmCapable=1;1\nEdcaIdx=1;1\nAPEdca1=1;2,7,1,1;4,4,3,2;10,10,4,3;0,0,94,47;0,0,0,0",
         "WmmCapable=1;1\nEdcaIdx=0;1\nAPEdca0=1;3,7,1,1;4,4,3,2;10,10,4,3;0,0,94,47;0,0,0,0\n"
         "APEdca1=1;4,7,1,1;4,4,3,2;10,10,4,3;0,0,94,47;0,0,0,0"},
        {"BSSEdca1=2,7,1,1;4,4,3,2;10,10,4,3;0,0,94,47;0,0,0,0",
         "BSSEdca0=3,7,1,1;4,4,3,2;10,10,4,3;0,0,94,47;0,0,0,0"},
        {"AckPolicy=1;0;0;0", "APAckPolicy1=1;1;0;0"},
        {"VOW_Group_Min_Rate=11;12\nVOW_Group_Max_Rate=31;32\nVOW_Group_Min_Ratio=6;7\nVOW_Group_Max_Ratio=12;11\n"
         "VOW_Airtime_Ctrl_En=0\nVOW_Rate_Ctrl_En=1",
         "VOW_Group_Min_Rate=13;14\nVOW_Group_Max_Rate=33;34\nVOW_Group_Min_Ratio=7;8\nVOW_Group_Max_Ratio=13;14\n"
         "VOW_Airtime_Ctrl_En=0;0\nVOW_Rate_Ctrl_En=1;1"},
        {"VOW_Group_Min_Rate_Bucket_Size=900;800\nVOW_Group_Max_Airtime_Bucket_Size=8;9\nVOW_Group_Backlog=70;80",
         "VOW_Group_Max_Rate_Bucket_Size=900;800\nVOW_Group_Min_Airtime_Bucket_Size=8;9\n"
         "VOW_Group_Max_Wait_Time=7\nVOW_Group_DWRR_Quantum=5"},
        {"WscConfMode=7\nWscConfStatus=2;1\nWscV2Support=0;1", "WscConfMode=7;4\nWscConfStatus=1;2\nWscV2Support=1;0"},
        {"WscConfMethods=80;84\nWscKeyASCII=1;9\nWscSecurityMode=1;2\nWsc4digitPinCode=1",
         "WscConfMethods=8;4\nWscKeyASCII=10;11\nWscSecurityMode=0;1\nWsc4digitPinCode=0;1"},
        {"WscDefaultSSID1=new\nWSC_UUID_Str2=5-5\nWSC_UUID_E1=00112233445566778899aabbccddeeff",
         "WscDefaultSSID2=newer\nWSC_UUID_Str1=2-2\nWSC_UUID_E2=ff112233445566778899aabbccddeeff"},
        {"TxPower=50\nSKUenable=1\nPERCENTAGEenable=1\nBFBACKOFFenable=1\nIgmpSnEnable=1\nEDCCAEnable=0",
         "TxPower=60\nSKUenable=1\nPERCENTAGEenable=1\nBFBACKOFFenable=1\nIgmpSnEnable=1\nEDCCAEnable=0", true},
        {"BasicRate=336", "BasicRate=3", true},
        {"McastPhyMode=3\nMcastMcs=5", "McastPhyMode=2\nMcastMcs=4", true},
        {"HT_GI=0\nHT_PROTECT=0\nRTSPktThreshold=5\nRTSThreshold=1000\nFragThreshold=1500",
         "HT_GI=0\nHT_PROTECT=0\nRTSPktThreshold=6\nRTSThreshold=1100\nFragThreshold=1600", true},
        {"ApCliEnable=1\nApCliSsid=north\nApCliBssid=02:11:22:33:44:55\nApCliAuthMode=WPA2PSK\nApCliEncrypType=AES\n"
         "ApCliWPAPSK=to the north\nApCliTxMode=OFDM\nApCliTxMcs=3",
         "ApCliEnable=1\nApCliSsid=south\nApCliBssid=02:11:22:33:44:66\nApCliAuthMode=WPAPSK\nApCliEncrypType=TKIP\n"
         "ApCliWPAPSK=to the south\nApCliTxMode=CCK\nApCliTxMcs=2"},
        {"ApCliDefaultKeyID=2\nApCliKey2Type=1\nApCliKey2Str=abcde\nApCli_Wsc4digitPinCode=1\nApCliWscScanMode=1",
         "ApCliDefaultKeyID=3\nApCliKey3Type=1\nApCliKey3Str=vwxyz\nApCliAPSDCapable=1\nApCliPMFMFPC=1"},
    };
    // alone: the file is the card's only profile. With "twice", each key then has the same value for both bands.
    const auto file = [](Band band, const std::string &said, bool alone = false, bool twice = false) {
        std::string text = "Default\nDBDC_MODE=1\nBssidNum=2\n";
        std::istringstream lines(said);
        for (std::string line; std::getline(lines, line);)
            text += line + (alone && twice ? ";" + line.substr(line.find('=') + 1) : "") + "\n";
        // A band file with a WirelessMode of its own needs no further mode.
        if (alone || said.find("WirelessMode") == std::string::npos)
            text += band == B5G ? "WirelessMode=14\n" : "WirelessMode=9\n";
        if (said.find("Channel") == std::string::npos)
            text += band == B5G ? "Channel=36\n" : "Channel=6\n";
        // Adds a second line for each key, which the driver must ignore. RADIUS servers are left out, because each may
        // have a line of its own.
        lines = std::istringstream(said);
        for (std::string line; std::getline(lines, line);)
            text += line.starts_with("RADIUS") ? "" : line.substr(0, line.find('=')) + "=0\n";
        return text;
    };
    for (const KeyCase &c : cases)
        for (const bool in_5g : {true, false})
            for (const bool in_2g : {true, false}) {
                SCOPED_TRACE(c.of_5g + (in_5g ? " (said)\n" : " (unsaid)\n") + c.of_2g +
                             (in_2g ? " (said)" : " (unsaid)"));
                const std::string of_5g = in_5g ? c.of_5g : "", of_2g = in_2g ? c.of_2g : "";
                const auto settings = [this](u32 first, Band band, u32 link) {
                    return settingsOfBss(first) + settingsOfBss(first + 1) + settingsOfBand(band) +
                           settingsOfLink(link);
                };
                applyProfileText(file(B5G, of_5g, true, c.of_band));
                const std::string alone_5g = settings(0, B5G, 0);
                applyProfileText(file(B2G, of_2g, true, c.of_band));
                const std::string alone_2g = settings(0, B2G, 0);
                applyMergedProfile(file(B5G, of_5g), file(B2G, of_2g));
                EXPECT_EQ(alone_5g, settings(0, B5G, 0));
                EXPECT_EQ(alone_2g, settings(2, B2G, 1));
            }
    UserCfgExit(pAd);
}

// The merged profile must contain each key that has a value for each BSS or link. The names of these keys are read from
// the driver's sources, so that the test notices a new key without a merge rule.
TEST_F(EachProfileKey, ValuesPerInterfaceOf2GFileAreInMergedProfile)
{
    const std::regex row(R"re(\{"(\w+)",\s*\w+,\s*load_value_per_)re"); // a row of a PROFILE_KEY table
    u32 keys = 0;
    for (const auto &file : std::filesystem::directory_iterator("ql_wifi/embedded/common/profile")) {
        std::ifstream source(file.path());
        const std::string code(std::istreambuf_iterator<char>(source), {});
        for (std::sregex_iterator found(code.begin(), code.end(), row), end; found != end; ++found, keys++) {
            // EdcaIdx=1 has an effect only if the file also has APEdca1.
            const std::string key = (*found)[1],
                              of_2g = "Default\nAPEdca1=1;3,7,1,1;4,4,3,2;10,10,4,3;0,0,94,47;0,0,0,0\n" + key + "=1\n";
            std::string text(PROFILE_TEXT_SIZE, 0);
            BAND_PROFILES bands = {{"Default\n", of_2g.c_str()}};
            EXPECT_EQ(0, merge_profiles(pAd, &bands, text.data()));
            EXPECT_NE(std::string::npos, text.find("\n" + key + "="))
                << key << " has no row in kRules (profile_merge.cpp)";
        }
    }
    EXPECT_LT(40u, keys);
}
