// Private commands change the settings of a BSS. Tests which values are stored, which are refused, and what the beacons
// then contain.
#include "tests/fixtures/testbed.h"

#include "ql_wifi/embedded/common/commands/cmm_ioctl.h"

#include "platform/air/passphrase.h"
#include "platform/chip/firmware.h"

#include <cstring>
#include <gtest/gtest.h>

struct ApCommands : testing::Test, Testbed {
    ApCommands() : Testbed("BssidNum=2\nSSID=ci;guests\nWirelessMode=9\n")
    {
        EXPECT_EQ(0, open("vn0"));
        EXPECT_EQ(0, open("vn1"));
    }
    MBSS_ENTRY &main = pAd->ApCfg.MBSSID[0];
    SEC_CONFIG &sec = main.wdev.SecConfig;

    struct CASE {
        std::string command;
        bool taken;
        s64 value;
        std::function<s64()> stored;
    };
    void expectStoredValues(const std::vector<CASE> &cases)
    {
        for (const CASE &c : cases) {
            EXPECT_EQ(c.taken, set("vn0", c.command) == 0) << c.command;
            EXPECT_EQ(c.value, c.stored()) << c.command;
        }
    }
    // Returns the 16-bit word at offset `at` of the main BSS's beacon, counted from the 802.11 header.
    u16 beaconWord(u32 at)
    {
        wait(200);
        const auto &frame = qchip.firmware->asked.beacons[0].frame;
        return u16(frame.at(32 + at) | frame.at(32 + at + 1) << 8);
    }
};

// The DTIM count of the old period may be greater than the new period.
TEST_F(ApCommands, NewDtimPeriodRestartsDtimCount)
{
    EXPECT_EQ(0, set("vn0", "DtimPeriod=255"));
    wait(500);
    EXPECT_EQ(0, set("vn0", "DtimPeriod=1"));
    wait(200);
    const auto &beacon = qchip.firmware->asked.beacons[0];
    EXPECT_EQ(0, beacon.frame.at(beacon.tim_at + 2));
    EXPECT_EQ(1, beacon.frame.at(beacon.tim_at + 3));
}

TEST_F(ApCommands, ValidValuesAreStoredAndInvalidRefused)
{
    COMMON_CONFIG &cfg = pAd->CommonCfg;
    const auto region = [&] { return cfg.CountryRegion; };
    const auto code = [&] { return s64(cfg.CountryCode[0] << 16 | cfg.CountryCode[1] << 8 | cfg.CountryCode[2]); };
    const auto band_cca = [&] { return qchip.peek(0x10618) & 0x60006; };
    const auto common_cca = [&] { return qchip.peek(0x21000) & 0x200000; };
    expectStoredValues({
        {"HideSSID=2", false, 0, [&] { return main.HideSSID; }},
        {"HideSSID=257", true, 1, [&] { return main.HideSSID; }},
        {"DtimPeriod=65537", true, 1, [&] { return pAd->ApCfg.DtimPeriod; }},
        {"DtimPeriod=256", false, 1, [&] { return pAd->ApCfg.DtimPeriod; }},
        {"BeaconPeriod=1024", false, 100, [&] { return cfg.BeaconPeriod; }},
        {"BasicRate=4096", false, 15, [&] { return cfg.BasicRateBitmap[0]; }},
        {"NoForwarding=256", false, 0, [&] { return main.NoForwarding; }},
        {"VLANID=65537", true, 1, [&] { return main.VLAN_VID; }},
        {"MACRepeaterEn=1", true, 1, [&] { return pAd->ApCfg.RepeaterEnable; }},
        {"MACRepeaterEn=0", true, 0, [&] { return pAd->ApCfg.RepeaterEnable; }},
        {"WmmCapable=1", true, 1, [&] { return main.wdev.bWmmCapable; }},
        {"UAPSDCapable=7", true, 1, [&] { return main.UapsdCapable; }},
        {"CountryString=korea", true, 1, region},
        {"CountryString=korea", true, 5, [&] { return cfg.CountryRegionABand; }},
        {"CountryString=united states", true, 'U' << 16 | 'S' << 8 | ' ', code},
        {"CountryString=Debug", false, 0, region},
        {"CountryCode=DE", true, 'D' << 16 | 'E' << 8 | ' ', code},
        {"CountryCode=at", true, 'A' << 16 | 'T' << 8 | ' ', code},
        {"CountryCode=abc", true, 0, code},
        {"McastPhyMode=2", true, MODE_OFDM, [&] { return cfg.McastTransmit2G.MODE; }},
        {"McastMcs=8", false, 0, [&] { return main.wdev.bss_info_argument.McTransmit.MCS; }},
        {"McastMcs=4", true, 4, [&] { return main.wdev.bss_info_argument.McTransmit.MCS; }},
        {"McastPhyMode=4", false, MODE_OFDM, [&] { return cfg.McastTransmit2G.MODE; }},
        {"RekeyInterval=9", true, 3600, [&] { return sec.RekeyInterval; }},
        {"RekeyMethod=time", true, 1, [&] { return sec.RekeyMethod; }},
        {"RekeyMethod=DISABLE", false, 1, [&] { return sec.RekeyMethod; }},
        {"PMKCachePeriod=357914", false, 60000, [&] { return main.PMKCachePeriod; }},
        {"EAPifname=br-lan", true, 6, [&] { return sec.EAPifname_len; }},
        {"EAPifname=seventeen-letters", false, 6, [&] { return sec.EAPifname_len; }},
        {"RADIUS_Server=10.0.0.1; 10.0.0.2", true, 2, [&] { return sec.radius_srv_num; }},
        {"RADIUS_Server=bad;10.0.0.2", true, 1, [&] { return sec.radius_srv_num; }},
        {"RADIUS_Port=1812;1813", true, 0, [&] { return sec.radius_srv_info[1].radius_port; }},
        {"RADIUS_Key=" + std::string(65, 'x') + ";secret", true, 6,
         [&] { return sec.radius_srv_info[0].radius_key_len; }},
        {"AssocReqRssiThres=-101", false, 0, [&] { return main.AssocReqRssiThres; }},
        {"KickStaRssiLow=-90", true, -90, [&] { return main.RssiLowForStaKickOut; }},
        {"IdleTimeout=30", true, 60, [&] { return pAd->ApCfg.StaIdleTimeout; }},
        {"EntryLifeCheck=65536", false, 1024, [&] { return pAd->ApCfg.EntryLifeCheck; }},
        {"protect=0-erp+gf", true, 0xA0, [&] { return main.wdev.asked.ManualProtect; }},
        {"protect=0-erp+bogus", false, 0xA0, [&] { return main.wdev.asked.ManualProtect; }},
        {"protect=40-erp", false, 0xA0, [&] { return main.wdev.asked.ManualProtect; }},
        {"cca_en=0", false, 0, band_cca},
        {"cca_en=0", false, 0, common_cca},
        {"cca_en=0-1", true, 0x40004, band_cca},
        {"cca_en=0-1", true, 0x200000, common_cca},
        {"WscPinCode=1234 5670", true, 12345670, [&] { return main.WscControl.WscPinCode; }},
        {"WscPinCode=00000000", false, 12345670, [&] { return main.WscControl.WscPinCode; }},
        {"WscExtraTlvData=0g", true, 2, [&] { return main.WscControl.ExtraLen; }},
        {"WscExtraTlvData=", true, 0, [&] { return main.WscControl.ExtraLen; }},
        {"ACLAddEntry=02-57-A0-00-00-02", false, 0, [&] { return main.AccessControlList.Num; }},
        // too short: no station could join with this passphrase
        {"WPAPSK=1234567", false, 0, [&] { return s64(std::strlen(sec.PSK)); }},
    });
    EXPECT_FALSE(kernel.logged("secret"));
    EXPECT_FALSE(kernel.logged("12345670"));
}

TEST_F(ApCommands, BeaconPeriodAndSsidReachBeacon)
{
    EXPECT_EQ(0, set("vn0", "BeaconPeriod=200"));
    EXPECT_EQ(200, beaconWord(24 + 8));
    EXPECT_EQ(200, qchip.firmware->asked.bsses[main.wdev.bss_info_argument.BssIndex].beacon_interval);
    EXPECT_EQ(2 << 8, beaconWord(36) & 0xFF00) << "ci";
    EXPECT_EQ(0, set("vn0", "SSID=house"));
    EXPECT_EQ(5 << 8, beaconWord(36) & 0xFF00);
    EXPECT_TRUE(station("phone").join("house"));
}

// Stations and beacons use the old security settings until the BSS restarts.
TEST_F(ApCommands, NewSecurityAppliesAfterRestart)
{
    const std::string key = "open sesame";
    EXPECT_EQ(0, set("vn0", "AuthMode=WPA2PSK,EncrypType=AES,WPAPSK=" + key));
    EXPECT_TRUE(station("early").join("ci"));
    EXPECT_EQ(0, set("vn0", "SSID=ci"));
    const auto joins = [&](const char *name) {
        Station &one = station(name);
        one.supplicant = std::make_unique<air::Passphrase>(key);
        return one.join("ci");
    };
    EXPECT_TRUE(joins("phone"));
    EXPECT_EQ(0, set("vn0", "EncrypType=AES"));
    EXPECT_EQ(0, set("vn0", "AuthMode=OPEN,EncrypType=NONE"));
    EXPECT_TRUE(joins("tablet"));
    EXPECT_TRUE(station("phone").joined());
    EXPECT_EQ(0, set("vn0", "SSID=ci"));
    EXPECT_TRUE(station("late").join("ci"));
}

// The commands "RekeyMethod" and "RekeyInterval", in either order, make the driver renew the group key after ten
// seconds. The BSS doesn't have to restart.
TEST_F(ApCommands, RekeyMethodAndIntervalRenewTheGroupKeyOfARunningNetwork)
{
    const struct {
        const char *device, *ssid, *first, *second;
    } cases[] = {{"vn0", "ci", "RekeyMethod=TIME", "RekeyInterval=10"},
                 {"vn1", "guests", "RekeyInterval=10", "RekeyMethod=TIME"}};
    for (const auto &c : cases) {
        EXPECT_EQ(0, set(c.device, std::string("AuthMode=WPA2PSK,EncrypType=AES,WPAPSK=open sesame,SSID=") + c.ssid));
        Station &phone = station(c.device);
        phone.supplicant = std::make_unique<air::Passphrase>("open sesame");
        ASSERT_TRUE(phone.join(c.ssid));
        EXPECT_EQ(0, set(c.device, c.first));
        EXPECT_EQ(0, set(c.device, c.second));
        wait(9000);
        EXPECT_TRUE(phone.group[2].bytes.empty()) << c.first;
        wait(4000);
        EXPECT_FALSE(phone.group[2].bytes.empty()) << c.first;
    }
}

TEST_F(ApCommands, AclAndDisconnectCommandsRemoveStations)
{
    Station &phone = station("phone"), &tablet = station("tablet");
    ASSERT_TRUE(phone.join("ci") && tablet.join("ci"));
    EXPECT_EQ(0, set("vn0", "ACLAddEntry=02-57-A0-00-00-02;; 02:57:A0:00:00:01 ;02:57:A0:00:00:01"));
    EXPECT_EQ(1u, main.AccessControlList.Num);
    EXPECT_NE(0, set("vn0", "AccessPolicy=3"));
    EXPECT_EQ(0, set("vn0", "AccessPolicy=2"));
    wait(100);
    EXPECT_FALSE(phone.joined());
    EXPECT_TRUE(tablet.joined());
    EXPECT_FALSE(phone.join("ci"));
    EXPECT_EQ(0, set("vn0", "ACLDelEntry=02:57:A0:00:00:01"));
    EXPECT_TRUE(phone.join("ci"));
    EXPECT_EQ(0, set("vn0", "ACLAddEntry=02:57:A0:00:00:01"));
    EXPECT_EQ(0, set("vn0", "ACLClearAll=0"));
    EXPECT_FALSE(phone.join("ci"));
    EXPECT_EQ(0, set("vn0", "ACLClearAll=1"));
    EXPECT_TRUE(phone.join("ci"));

    EXPECT_EQ(0, set("vn0", "DisConnectSta=02:57:a0:00:00:02"));
    wait(100);
    EXPECT_EQ((std::pair{true, false}), (std::pair{phone.joined(), tablet.joined()}));
    for (const char *how : {"DisConnectAllSta=1", "DisConnectAllSta=2"}) {
        for (Station *sta : {&phone, &tablet})
            ASSERT_TRUE(sta->joined() || sta->join("ci"));
        EXPECT_EQ(0, set("vn0", how));
        wait(100);
        EXPECT_FALSE(phone.joined() || tablet.joined()) << how;
        EXPECT_EQ(0, pAd->MacTab.Size);
    }
}

// A closed interface of the other band has no radio. A command for this interface must not interrupt the band that is
// in use.
TEST(ClosedInterface, ScanCommandsAreRefused)
{
    Testbed testbed("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID=ci;guests\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    for (const char *survey : {"SiteSurvey=", "AutoChannelSel=1", "AutoChannelSel=3"})
        EXPECT_NE(0, testbed.set("vn1", survey)) << survey;
    testbed.wait(5000);
    EXPECT_TRUE(testbed.station("phone").join("ci"));
}

TEST(RadioOff, SettingsApplyWhenRadioIsSwitchedOn)
{
    Testbed testbed("SSID=ci\nWirelessMode=9\nChannel=6\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    EXPECT_EQ(0, testbed.set("vn0", "RadioOn=0"));
    EXPECT_EQ(0, testbed.set("vn0", "SSID=house"));
    EXPECT_FALSE(testbed.station("phone").join("house"));
    EXPECT_EQ(0, testbed.set("vn0", "RadioOn=1"));
    EXPECT_TRUE(testbed.station("phone").join("house"));
}

TEST(RadioOff, RadioOnRestoresEachNetwork)
{
    const struct {
        const char *device, *mode;
        bool taken;
    } cases[] = {{"vn1", "WirelessMode=14", false}, {"vn1", "WirelessMode=4", true}, {"vn0", "WirelessMode=14", true}};
    for (const auto &c : cases) {
        SCOPED_TRACE(std::string(c.device) + " " + c.mode);
        Testbed testbed("BssidNum=2\nSSID=ci;guests\nWirelessMode=9\nChannel=6\nCountryRegionABand=7\n");
        ASSERT_EQ(0, testbed.open("vn0"));
        ASSERT_EQ(0, testbed.open("vn1"));
        EXPECT_EQ(0, testbed.set("vn0", "RadioOn=0"));
        EXPECT_EQ(c.taken, testbed.set(c.device, c.mode) == 0);
        EXPECT_EQ(0, testbed.set("vn0", "RadioOn=1"));
        EXPECT_TRUE(testbed.station("phone").join("ci"));
        EXPECT_TRUE(testbed.station("tablet").join("guests"));
    }
}

// While the radio of a BSS is off, a new wireless mode moves the BSS to the other radio, which is on.
TEST(RadioOff, BssServesAfterSwitchToOtherRadio)
{
    for (const auto &[device, mode, ssid] :
         {std::tuple{"vn0", "WirelessMode=14", "two"}, {"vn1", "WirelessMode=9", "five"}}) {
        Testbed testbed("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID=two;five\nIEEE80211H=0\n");
        ASSERT_EQ(0, testbed.open("vn0") | testbed.open("vn1"));
        EXPECT_EQ(0, testbed.set(device, "RadioOn=0"));
        EXPECT_EQ(0, testbed.set(device, mode));
        Station &phone = testbed.station("phone");
        EXPECT_TRUE(phone.join(ssid)) << device;
        testbed.stack(device).send(phone.address(), "hello");
        EXPECT_EQ(Texts{"hello"}, phone.receivedMessages()) << device;
    }
}
