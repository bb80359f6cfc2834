// What a merged profile says is what its files say.
#include "tests/fixtures/house.h"

#include "ql_wifi/hw_ctrl/links/wlan_config.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

namespace {

// Reads the profile anew at each open: the single file, or one for each band.
struct MergedProfile : testing::Test {
    static constexpr const char *SINGLE = "etc/wireless/VS5460/VS5460.dat",
                                *OF_5G = "etc/wireless/ql5290/ql5290.1.5G.dat",
                                *OF_2G = "etc/wireless/ql5290/ql5290.1.2G.dat",
                                *MERGED = "etc/wireless/ql5290/.ql5290.1.dbdc.dat";
    OneCard card;
    AP_CFG &ap = card.pAd->ApCfg;

    void open(std::initializer_list<std::pair<const char *, std::string>> files)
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

TEST_F(MergedProfile, AShortListReachesAsFarAsInItsOwnFile)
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
    open({{SINGLE, text}});
    const std::string alone = settings();
    open({{OF_5G, text}, {OF_2G, "BssidNum=1\n"}});
    EXPECT_EQ(alone, settings());
}

TEST_F(MergedProfile, AKeyOfOneBssMayHaveASemicolon)
{
    const std::string text = "BssidNum=1\nAuthMode=SHARED\nEncrypType=WEP\nKey1Type=0\nKey1Str=ab;cd\n";
    const auto key = [this](u32 bss) {
        const auto &key = ap.MBSSID[bss].wdev.SecConfig.WepKey[0];
        return std::string(reinterpret_cast<const char *>(key.Key), key.KeyLen);
    };
    open({{SINGLE, text}});
    EXPECT_EQ("ab;cd", key(0));
    open({{OF_5G, "BssidNum=1\n"}, {OF_2G, text}});
    EXPECT_EQ("ab;cd", key(1));
}

TEST_F(MergedProfile, HasTheLinesThatScriptsLookFor)
{
    open({{OF_5G, "BssidNum=2\nSSID1=A5\nSSID2=B5\nAuthMode=WPA2PSK;WPA2PSK\nWirelessMode=14\nChannel=36\nEdcaIdx=1;1\n"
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

TEST_F(MergedProfile, AServerOfTheSecondLineKeepsItsPortAndKey)
{
    open({{SINGLE, "BssidNum=2\nRADIUS_Server=10.0.0.1\nRADIUS_Port=1812\nRADIUS_Key=one\n"
                   "RADIUS_Server=10.0.0.2;10.0.0.3\nRADIUS_Port=1813;1814\nRADIUS_Key=two;three\n"}});
    const SEC_CONFIG &sec = ap.MBSSID[1].wdev.SecConfig;
    const RADIUS_SRV_INFO &server = sec.radius_srv_info[0];
    EXPECT_EQ(1, sec.radius_srv_num);
    EXPECT_EQ(1814u, server.radius_port);
    EXPECT_EQ("three", std::string(reinterpret_cast<const char *>(server.radius_key), server.radius_key_len));
}
