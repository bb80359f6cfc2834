// Settings that WPS has changed are kept: in the driver, in the profile, and in XML files that users copy to other
// devices.
#include "tests/fixtures/radar_testbed.h"
#include "tests/fixtures/wps_daemon.h"
#include "tests/fixtures/wps_testbed.h"

#include "ql_wifi/embedded/common/wps/wsc_config.h"
#include "ql_wifi/embedded/common/wps/wsc_types.h"
#include "ql_wifi/embedded/common/wps/wsc_xml.h"
#include "ql_wifi/embedded/security/sec_cmm.h"

#include "platform/kernel/file.h"

#include <filesystem>
#include <fstream>

static WSC_CREDENTIAL make_credential(const std::string &ssid, u16 auth, u16 encr, const std::string &key,
                                      u8 key_index = 1)
{
    WSC_CREDENTIAL credential = {.SsidLength = u32(ssid.size()), .AuthType = auth, .EncrType = encr};
    std::copy(ssid.begin(), ssid.end(), credential.Ssid);
    std::copy_n(key.begin(), std::min<std::size_t>(key.size(), sizeof credential.Key), credential.Key);
    credential.KeyLength = u16(key.size());
    credential.KeyIndex = key_index;
    return credential;
}

struct WpsProfileTestbed : Testbed {
    explicit WpsProfileTestbed(const std::string &profile) : Testbed("")
    {
        writeTextFile(PROFILE, "# Default\n" + profile);
        EXPECT_EQ(0, open("vn0"));
    }

    static constexpr const char *PROFILE = "etc/wireless/VS5460/VS5460.dat";
    std::string readTextFile(const std::string &file = PROFILE) const
    {
        std::ifstream stream(std::filesystem::path(root) / file);
        return {std::istreambuf_iterator(stream), {}};
    }
    void writeTextFile(const std::string &file, const std::string &text) const
    {
        std::ofstream(std::filesystem::path(root) / file) << text;
    }
    void applyCredential(u32 bss, const WSC_CREDENTIAL &credential)
    {
        WscWriteConfToPortCfg(pAd, &prepareWscControl(bss), &credential);
    }
    std::string writeProfile(u32 bss)
    {
        pAd->WriteWscCfgToDatFile = 1u << bss;
        WscWriteConfToDatFile(pAd);
        return readTextFile();
    }
    MBSS_ENTRY &bss(u32 i) { return pAd->ApCfg.MBSSID[i]; }
    SEC_CONFIG &sec(u32 i) { return bss(i).wdev.SecConfig; }
    WSC_CTRL &prepareWscControl(u32 i)
    {
        WSC_CTRL &record = bss(i).WscControl;
        record.EntryIfIdx = u8(i);
        return record;
    }
};

TEST(WpsTypes, AuthAndEncryptionTypesConvertToDriverModes)
{
    EXPECT_EQ(0x22, WscGetAuthType(AKM_WPAPSKWPA2PSK));
    EXPECT_EQ(12, WscGetEncryType(CIPHER_TKIPCCMP128));
    const struct {
        u16 type;
        u32 mode;
        const char *name;
    } auth[] = {{1, AKM_OPEN, "OPEN"},
                {0x20, AKM_WPA2PSK, "WPA2PSK"},
                {0x22, AKM_WPAPSKWPA2PSK, "WPAPSKWPA2PSK"},
                {0x18, 0, "WPAPSKWPA2PSK"}},
      encr[] = {{2, CIPHER_WEP, "WEP"}, {3, 0, "TKIPAES"}, {12, CIPHER_TKIPCCMP128, "TKIPAES"}, {13, 0, "TKIPAES"}};
    for (const auto &c : auth) {
        EXPECT_EQ(c.mode, WscGetAuthMode(c.type)) << c.type;
        EXPECT_STREQ(c.name, WscGetAuthTypeStr(c.type)) << c.type;
    }
    for (const auto &c : encr) {
        EXPECT_EQ(c.mode, WscGetWepStatus(c.type)) << c.type;
        EXPECT_STREQ(c.name, WscGetEncryTypeStr(c.type)) << c.type;
    }
}

TEST(WpsProfile, CredentialIsNotAppliedBeforeRestart)
{
    const std::string old = "old passphrase", digits(64, 'a'), letters(64, 'x');
    const struct {
        const char *what;
        WSC_CREDENTIAL credential;
        u8 v2;
        u32 mode, cipher, key_id;
        std::string passphrase;
    } cases[] = {
        {"WPA2 without cipher", make_credential("n", 0x20, 1, "new passphrase"), 0, AKM_WPA2PSK, CIPHER_TKIP, 1,
         "new passphrase"},
        {"open, with a key", make_credential("n", 1, 8, "new passphrase"), 0, AKM_WPA2PSK, CIPHER_CCMP128, 1,
         "new passphrase"},
        {"version 2 widens", make_credential("n", 2, 4, digits), 1, AKM_WPAPSKWPA2PSK, CIPHER_TKIPCCMP128, 1, digits},
        {"64 letters are no key", make_credential("n", 0x20, 8, letters), 1, AKM_WPA2PSK, CIPHER_CCMP128, 1, old},
        {"7 are too few", make_credential("n", 0x20, 8, "1234567"), 1, AKM_WPA2PSK, CIPHER_CCMP128, 1, old},
        {"WEP by text", make_credential("n", 1, 2, "abcde", 2), 0, AKM_OPEN, CIPHER_WEP40, 1, old},
        {"WEP by digits", make_credential("n", 1, 2, "0102030405060708090a0b0c0d", 3), 0, AKM_OPEN, CIPHER_WEP, 2, old},
        {"no fifth key", make_credential("n", 1, 2, "fghij", 5), 0, AKM_OPEN, CIPHER_WEP, 0, old},
        {"nor one before the first", make_credential("n", 1, 2, "fghij", 0), 0, AKM_OPEN, CIPHER_WEP, 0, old},
    };
    WpsProfileTestbed testbed("SSID=ci\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=" + old + "\n");
    for (const auto &c : cases) {
        testbed.prepareWscControl(0).bEnableWpsV2 = c.v2;
        store_or_clear_passphrase(&testbed.sec(0), old.c_str());
        testbed.applyCredential(0, c.credential);
        EXPECT_EQ(c.mode, auth_mode_for_next_start(testbed.sec(0))) << c.what;
        EXPECT_EQ(c.cipher, cipher_for_next_start(testbed.sec(0))) << c.what;
        EXPECT_EQ(c.key_id, testbed.sec(0).DefaultKeyId) << c.what;
        EXPECT_EQ(c.passphrase, testbed.sec(0).PSK) << c.what;
        EXPECT_EQ(AKM_WPA2PSK, testbed.sec(0).AuthMode) << "its stations stay until then, " << c.what;
    }
    EXPECT_EQ(0, testbed.sec(0).WepKey[0].KeyLen);
}

TEST(WpsProfile, NewNetworkIsWrittenAndOtherLinesStay)
{
    const struct {
        const char *what, *before, *after;
    } cases[] = {
        {"lists",
         "BssidNum=3\nSSID=a;b;c\n# by hand\nAuthMode=OPEN;WPA2PSK;OPEN\nEncrypType=NONE;AES;NONE\n"
         "WPAPSK=11111111;22222222;33333333\nWscConfStatus=2;1;2\nWscConfMode=7;7;0\n",
         "BssidNum=3\nSSID=a;new;c\n# by hand\nAuthMode=OPEN;WPAPSKWPA2PSK;OPEN\nEncrypType=NONE;TKIPAES;NONE\n"
         "WPAPSK=11111111;new passphrase;33333333\nWscConfStatus=2;2;2\nWscConfMode=7;7;0\n"},
        {"lines of their own, twice",
         "BssidNum=3\nSSID1=a\nSSID2=b\nSSID3=c\nSSID4=d\nWPAPSK2=22222222\nWPAPSK2=44444444\nAuthMode=OPEN\n"
         "EncrypType=NONE\n",
         "BssidNum=3\nSSID1=a\nSSID2=new\nSSID3=c\nSSID4=d\nWPAPSK2=new passphrase\nWPAPSK2=44444444\n"
         "AuthMode=OPEN;WPAPSKWPA2PSK\nEncrypType=NONE;TKIPAES\nWscConfStatus=0;2\n"},
        {"an open one in front",
         "BssidNum=3\nSSID=a;b;c\nAuthMode=OPEN\nEncrypType=NONE\nWPAPSK=;22222222\nBeaconPeriod=100",
         "BssidNum=3\nSSID=a;new;c\nAuthMode=OPEN;WPAPSKWPA2PSK\nEncrypType=NONE;TKIPAES\n"
         "WPAPSK=22222222;new passphrase\nBeaconPeriod=100\nWscConfStatus=0;2\n"},
    };
    for (const auto &c : cases) {
        WpsProfileTestbed testbed(c.before);
        testbed.applyCredential(1, make_credential("new", 2, 4, "new passphrase"));
        testbed.prepareWscControl(1).WscConfStatus = WSC_CONF_STATUS_CONFIGURED;
        EXPECT_EQ(std::string("# Default\n") + c.after, testbed.writeProfile(1)) << c.what;

        testbed.close("vn0");
        ASSERT_EQ(0, testbed.open("vn0"));
        EXPECT_STREQ("new", testbed.bss(1).Ssid) << c.what;
        EXPECT_STREQ("new passphrase", testbed.sec(1).PSK) << c.what;
        EXPECT_EQ(AKM_WPAPSKWPA2PSK, testbed.sec(1).AuthMode) << c.what;
        EXPECT_STREQ("c", testbed.bss(2).Ssid) << c.what;
    }
}

// The administrator has edited the profile since the card was opened. WPS then changes the first BSS.
TEST(WpsProfile, EditedSettingsOfOtherNetworksStay)
{
    const std::string one = "SSID=ci\nAuthMode=OPEN\nEncrypType=NONE\nWscConfStatus=2\n",
                      two = "BssidNum=2\nSSID=ci;guests\nAuthMode=OPEN;OPEN\nEncrypType=NONE;NONE\n";
    const struct {
        const char *what;
        std::string opened, edited, after;
    } cases[] = {
        {"new network", one,
         "BssidNum=2\nSSID=ci;guests\nAuthMode=OPEN;WPA2PSK\nEncrypType=NONE;AES\nWPAPSK=any words;guests only\n"
         "WscConfStatus=2\n",
         "BssidNum=2\nSSID=new;guests\nAuthMode=WPA2PSK;WPA2PSK\nEncrypType=AES;AES\n"
         "WPAPSK=new passphrase;guests only\nWscConfStatus=2\n"},
        {"new network without modes", one, "BssidNum=2\nSSID1=ci\nSSID2=guests\nWPAPSK2=guests only\n",
         "BssidNum=2\nSSID1=new\nSSID2=guests\nWPAPSK2=guests only\nAuthMode=WPA2PSK\nEncrypType=AES\n"
         "WscConfStatus=2\nWPAPSK1=new passphrase\n"},
        {"new passphrase", two,
         "BssidNum=2\nSSID=ci;guests\nAuthMode=OPEN;WPA2PSK\nEncrypType=NONE;AES\nWPAPSK2=guests only\n"
         "WscConfStatus=2;2\n",
         "BssidNum=2\nSSID=new;guests\nAuthMode=WPA2PSK;WPA2PSK\nEncrypType=AES;AES\nWPAPSK2=guests only\n"
         "WscConfStatus=2;2\nWPAPSK1=new passphrase\n"},
        {"first passphrase", "BssidNum=2\nSSID=ci;guests\n", "BssidNum=2\nSSID=ci;guests\nWPAPSK2=guests only\n",
         "BssidNum=2\nSSID=new;guests\nWPAPSK2=guests only\nAuthMode=WPA2PSK\nEncrypType=AES\n"
         "WscConfStatus=2\nWPAPSK1=new passphrase\n"},
        {"lists and lines", two,
         "BssidNum=2\nSSID=a;b\nSSID1=ci\nSSID2=guests\nWPAPSK=any words;guests only\nWPAPSK1=other words\n",
         "BssidNum=2\nSSID=a;b\nSSID1=new\nSSID2=guests\nWPAPSK=new passphrase;guests only\nWPAPSK1=other words\n"
         "AuthMode=WPA2PSK\nEncrypType=AES\nWscConfStatus=2\n"},
        {"removed network", two, one,
         "SSID=new\nAuthMode=WPA2PSK\nEncrypType=AES\nWscConfStatus=2\nWPAPSK=new passphrase\n"},
    };
    for (const auto &c : cases) {
        WpsProfileTestbed testbed(c.opened);
        testbed.writeTextFile(WpsProfileTestbed::PROFILE, "# Default\n" + c.edited);
        testbed.applyCredential(0, make_credential("new", 0x20, 8, "new passphrase"));
        testbed.prepareWscControl(0).WscConfStatus = WSC_CONF_STATUS_CONFIGURED;
        EXPECT_EQ("# Default\n" + c.after, testbed.writeProfile(0)) << c.what;
    }
}

TEST(WpsProfile, NetworkThatWasRemovedFromProfileIsNotWritten)
{
    WpsProfileTestbed testbed("BssidNum=2\nSSID=ci;guests\n");
    testbed.writeTextFile(WpsProfileTestbed::PROFILE, "Default\nSSID=ci\n");
    testbed.applyCredential(1, make_credential("new", 0x20, 8, "new passphrase"));
    EXPECT_EQ("Default\nSSID=ci\n", testbed.writeProfile(1));
}

TEST(WpsProfile, SsidWithSemicolonSurvivesRestartOfTheOnlyNetwork)
{
    for (const char *profile : {"SSID=ci\n", "SSID1=ci\n"}) {
        WpsProfileTestbed testbed(profile);
        testbed.applyCredential(0, make_credential("Tom;Ann", 0x20, 8, "new passphrase"));
        testbed.writeProfile(0);
        testbed.close("vn0");
        ASSERT_EQ(0, testbed.open("vn0"));
        EXPECT_STREQ("Tom;Ann", testbed.bss(0).Ssid) << profile;
    }
}

TEST(WpsProfile, PassphraseWithSemicolonReplacesListByLines)
{
    WpsProfileTestbed testbed("BssidNum=2\nSSID=a;b\nWPAPSK=11111111;22222222\n");
    testbed.applyCredential(1, make_credential("new", 0x20, 8, "new;passphrase"));
    EXPECT_EQ("# Default\nBssidNum=2\nSSID=a;new\nAuthMode= ;WPA2PSK\nEncrypType= ;AES\nWscConfStatus=0;0\n"
              "WPAPSK1=11111111\nWPAPSK2=new;passphrase\n",
              testbed.writeProfile(1));
}

TEST(WpsProfile, LongListOfSsidsStaysOneLine)
{
    std::string others;
    for (char letter = 'a'; letter < 'a' + 15; letter++)
        others += ";" + std::string(32, letter);
    WpsProfileTestbed testbed("BssidNum=16\nSSID=ci" + others + "\n");
    testbed.applyCredential(0, make_credential("new", 0x20, 8, "new passphrase"));
    const std::string text = testbed.writeProfile(0);
    EXPECT_NE(std::string::npos, text.find("\nSSID=new" + others + "\n")) << text;
}

TEST(WpsProfile, CredentialWithoutEncryptionSurvivesRestart)
{
    WpsProfileTestbed testbed("BssidNum=2\nSSID=a;b\nWPAPSK=11111111;22222222\n"
                              "WpaMixPairCipher=WPA_TKIP_WPA2_AES;WPA_TKIP_WPA2_AES\n");
    testbed.applyCredential(1, make_credential("new", 1, 1, ""));
    testbed.writeProfile(1);
    testbed.close("vn0");
    ASSERT_EQ(0, testbed.open("vn0"));
    EXPECT_EQ(AKM_OPEN, testbed.sec(1).AuthMode);
    EXPECT_EQ(CIPHER_NONE, testbed.sec(1).PairwiseCipher);
    EXPECT_EQ(AKM_WPAPSKWPA2PSK, testbed.sec(0).AuthMode);
    EXPECT_EQ(CIPHER_TKIPCCMP128, testbed.sec(0).PairwiseCipher);
}

TEST(WpsProfile, FailedWriteKeepsOldProfile)
{
    const std::string before = "# Default\nSSID=ci\nCountryCode=DE\n";
    // number of writes that fail; the second write would restore the old text
    for (const u64 writes : {1, 2}) {
        WpsProfileTestbed testbed("SSID=ci\nCountryCode=DE\n");
        testbed.applyCredential(0, make_credential("new", 0x20, 8, "new passphrase"));
        testbed.kernel.faults.consecutive_failures = writes;
        testbed.kernel.faults.file_write = 1;
        EXPECT_EQ(before, testbed.writeProfile(0));
    }
}

// The profile may be empty after a power failure. The driver must then write the line "Default" first, or the card
// can't open with this profile.
TEST(WpsProfile, NewSettingsMakeEmptyProfileValid)
{
    WpsProfileTestbed testbed("");
    testbed.writeTextFile(WpsProfileTestbed::PROFILE, "");
    testbed.applyCredential(0, make_credential("new", 0x20, 8, "new passphrase"));
    testbed.writeProfile(0);
    testbed.close("vn0");
    ASSERT_EQ(0, testbed.open("vn0"));
    EXPECT_STREQ("new", testbed.bss(0).Ssid);
}

// If the new profile is shorter than the old one, the driver fills the rest of the file with newlines. The next write
// must not keep these newlines as text, or the file would grow each time.
TEST(WpsProfile, RepeatedWpsDoesNotGrowProfile)
{
    WpsProfileTestbed testbed("SSID=ci\n");
    const auto size_with = [&testbed](const std::string &name) {
        testbed.applyCredential(0, make_credential(name, 0x20, 8, "new passphrase"));
        return testbed.writeProfile(0).size();
    };
    const std::string long_name = "a name as long as can be";
    const std::size_t size = size_with(long_name);
    EXPECT_EQ(size, size_with("short"));
    // The profile may be a symbolic link.
    const std::filesystem::path path = std::filesystem::path(testbed.root) / WpsProfileTestbed::PROFILE;
    std::filesystem::rename(path, path.parent_path() / "kept.dat");
    std::filesystem::create_symlink("kept.dat", path);
    EXPECT_EQ(size, size_with(long_name));
    EXPECT_NE(std::string::npos, testbed.readTextFile().find(long_name));
}

TEST(WpsProfile, WepKeysOfAllNetworksSurviveRestart)
{
    WpsProfileTestbed testbed(
        "BssidNum=2\nSSID=a;b\nAuthMode=OPEN;OPEN\nEncrypType=WEP;WEP\nDefaultKeyID=1;1\nKey1Type=1;1;1;1;1\n"
        "Key1Str=aaaaa;bbbbb\nWscV2Support=0;0\n");
    testbed.applyCredential(1, make_credential("new", 1, 2, "ccccc"));
    const std::string text = testbed.writeProfile(1);
    EXPECT_NE(std::string::npos, text.find("\nKey1Type=1;0;1;1;1\nKey1Str=aaaaa;6363636363\n")) << text;
    testbed.close("vn0");
    ASSERT_EQ(0, testbed.open("vn0"));
    EXPECT_EQ('a', testbed.sec(0).WepKey[0].Key[0]);
    EXPECT_EQ('c', testbed.sec(1).WepKey[0].Key[0]);
}

// A registrar chooses the new SSID. An SSID with a ";" or a control character is not saved, because it could add other
// settings to the profile. The passphrase is saved even then: otherwise a new access point would have no encryption
// again after the next start.
TEST(WpsProfile, InvalidSsidIsOmittedButPassphraseIsSaved)
{
    const std::string before = "# Default\nBssidNum=2\nSSID=a;b\n";
    for (const std::string &name : Texts{"n\nAuthMode=OPEN", "a;b", {'a', 0, 'b'}, "\x7F"}) {
        WpsProfileTestbed testbed("BssidNum=2\nSSID=a;b\n");
        testbed.applyCredential(1, make_credential("good", 0x20, 8, "new\npassphrase"));
        EXPECT_EQ(before, testbed.writeProfile(1));
        testbed.applyCredential(1, make_credential(name, 0x20, 8, "new passphrase"));
        EXPECT_EQ(before + "AuthMode= ;WPA2PSK\nEncrypType= ;AES\nWscConfStatus=0;0\n"
                           "WPAPSK2=new passphrase\n",
                  testbed.writeProfile(1))
            << name;
    }
}

TEST(WpsProfile, NewNetworkIsWrittenToProfileOfItsBand)
{
    Testbed testbed("");
    const auto path = [&](const char *band) {
        return std::filesystem::path(testbed.root) / "etc/wireless/ql5290" /
               (std::string("ql5290.1.") + band + "G.dat");
    };
    std::filesystem::create_directories(path("2").parent_path());
    std::ofstream(path("5")) << "Default\nBssidNum=2\nSSID=five;guests\nDBDC_MODE=1\nWirelessMode=14\n";
    std::ofstream(path("2")) << "Default\nBssidNum=2\nSSID=two;more\nDBDC_MODE=1\nWirelessMode=9\n";
    ASSERT_EQ(0, testbed.open("vn0"));
    // BSS 1 is on 5 GHz, BSS 3 on 2.4 GHz. BSS 3 changes before the driver has written the profile of BSS 1.
    for (const u8 changed : {1, 3}) {
        WSC_CTRL &wsc = testbed.pAd->ApCfg.MBSSID[changed].WscControl;
        const WSC_CREDENTIAL credential = make_credential("new", 0x20, 8, "new passphrase");
        wsc.EntryIfIdx = changed;
        WscWriteConfToPortCfg(testbed.pAd, &wsc, &credential);
        WscQueueProfileWrite(testbed.pAd, changed);
    }
    testbed.wait(10);
    testbed.close("vn0");
    ASSERT_EQ(0, testbed.open("vn0"));
    const auto name = [&](u32 i) { return std::string(testbed.pAd->ApCfg.MBSSID[i].Ssid); };
    EXPECT_EQ((Texts{"five", "new", "two", "new"}), (Texts{name(0), name(1), name(2), name(3)}));
    EXPECT_STREQ("new passphrase", testbed.pAd->ApCfg.MBSSID[3].wdev.SecConfig.PSK);
}

// --- settings in an XML file -----------------------------------------------------------------------------------------
TEST(WpsXmlFile, ExportedSettingsAreImportedByAnotherBss)
{
    WpsProfileTestbed testbed(
        "BssidNum=2\nSSID=Tom & \"Ann\";b\nAuthMode=WPA2PSK;OPEN\nEncrypType=AES;NONE\nWPAPSK1=<pass> & 'word'\n");
    ASSERT_EQ(1, WscWriteProfileToUfdFile(testbed.pAd, 0, "/profile.xml"));
    const std::string text = testbed.readTextFile("profile.xml");
    EXPECT_NE(std::string::npos, text.find("\t<ssid xml:space=\"preserve\">Tom &amp; &quot;Ann&quot;</ssid>\n"))
        << text;
    testbed.prepareWscControl(1);
    ASSERT_EQ(1, WscReadProfileFromUfdFile(testbed.pAd, 1, "/profile.xml"));
    EXPECT_STREQ("Tom & \"Ann\"", testbed.bss(1).Ssid);
    EXPECT_STREQ("<pass> & 'word'", testbed.sec(1).PSK);
    EXPECT_EQ(AKM_WPA2PSK, auth_mode_for_next_start(testbed.sec(1)));
    EXPECT_EQ(1u << 1, testbed.pAd->WriteWscCfgToDatFile) << "its task writes it";

    testbed.bss(1).wdev.SecConfig.NextAuthMode = AKM_OPEN;
    testbed.bss(1).wdev.SecConfig.NextCipher = CIPHER_NONE;
    ASSERT_EQ(1, WscWriteProfileToUfdFile(testbed.pAd, 1, "/open.xml"));
    EXPECT_NE(std::string::npos,
              testbed.readTextFile("open.xml").find("<encryption>none</encryption>\n\t\t<keyProvided"));
    testbed.pAd->WriteWscCfgToDatFile = 0;
}

TEST(WpsXmlFile, DaemonImportsFileIntoUnconfiguredBssOnly)
{
    WpsProfileTestbed testbed(
        "BssidNum=2\nSSID=ci;fresh\nAuthMode=WPA2PSK;OPEN\nEncrypType=AES;NONE\nWPAPSK1=open sesame\n"
        "WscConfMode=7;5\nWscConfStatus=2;1\n");
    testbed.open("vn1");
    WpsDaemon old(testbed, "vn0"), fresh(testbed, "vn1");
    EXPECT_EQ(-T_EINVAL, old.set(WpsDaemon::READ_FILE, "/p.xml")) << "it has settings";
    EXPECT_EQ(-T_EINVAL, fresh.set(WpsDaemon::WRITE_FILE, "/p.xml")) << "it has none";
    EXPECT_EQ(-T_EINVAL, fresh.set(WpsDaemon::READ_FILE, "/p.xml")) << "there is no file";
    EXPECT_EQ(0, old.set(WpsDaemon::WRITE_FILE, "/p.xml"));
    EXPECT_EQ(0, fresh.set(WpsDaemon::READ_FILE, "/p.xml"));
    testbed.wait(100);
    EXPECT_EQ(AKM_WPA2PSK, testbed.sec(1).AuthMode) << "it is on the air";
    EXPECT_NE(std::string::npos, testbed.readTextFile().find("\nWscConfStatus=2;2\n")) << testbed.readTextFile();

    const air::Bytes ready{0x10, 0x41, 0, 1, 1, 0x10, 0x12, 0, 2, 0, 4};
    EXPECT_EQ(0, old.set(WpsDaemon::SELECTED_REGISTRAR, ready));
    EXPECT_EQ(0, fresh.set(WpsDaemon::SELECTED_REGISTRAR, ready));
    EXPECT_TRUE(announcesRegistrar(testbed.prepareWscControl(0)));
    EXPECT_FALSE(announcesRegistrar(testbed.prepareWscControl(1))) << "it relays for nobody";
    testbed.wait(121'000);
    EXPECT_FALSE(announcesRegistrar(testbed.prepareWscControl(0)));
}

// The user imports the same file into the BSS of each band.
TEST(WpsXmlFile, ImportConfiguresBothBands)
{
    WpsTestbed testbed("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID=ci;ci\nWscConfMode=7;7\n"
                       "WscConfStatus=1;1\n",
                       {"vn0", "vn1"});
    std::ofstream(std::filesystem::path(testbed.root) / "new.xml")
        << "<?xml version=\"1.0\"?><ssid>new</ssid><authentication>WPA2PSK</authentication>"
           "<encryption>AES</encryption><networkKey>a new passphrase</networkKey>";
    for (const char *device : {"vn0", "vn1"})
        EXPECT_EQ(0, WpsDaemon(testbed, device).set(WpsDaemon::READ_FILE, "/new.xml")) << device;
    testbed.wait(1000);
    for (const u8 channel : {6, 36}) {
        testbed.station("tv").behaviour.channels = {channel};
        EXPECT_TRUE(testbed.joinNetworkWithKey("tv", "new", "a new passphrase")) << u32(channel);
    }
}

TEST(WpsXmlFile, InvalidFileChangesNothing)
{
    WpsProfileTestbed testbed("SSID=ci\n");
    const std::string good = "<?xml version=\"1.0\"?><ssid>new</ssid><authentication>WPA2PSK</authentication>"
                             "<encryption>AES</encryption><networkKey>passphrase</networkKey>";
    const struct {
        std::string part, instead;
    } cases[] = {
        {"?>", ""},  {"new", std::string(33, 'n')}, {"new", ""},           {"WPA2PSK", "wpa2psk"},
        {"AES", ""}, {"passphrase", "short"},       {"</networkKey>", ""}, {"passphrase", std::string(64, 'x')}};
    for (const auto &c : cases) {
        std::string text = good;
        testbed.writeTextFile("bad.xml", text.replace(text.find(c.part), c.part.size(), c.instead));
        EXPECT_EQ(0, WscReadProfileFromUfdFile(testbed.pAd, 0, "/bad.xml")) << c.part;
    }
    EXPECT_EQ(0, WscReadProfileFromUfdFile(testbed.pAd, 0, "/none.xml"));
    EXPECT_STREQ("ci", testbed.bss(0).Ssid);
    testbed.writeTextFile("good.xml", good);
    EXPECT_EQ(1, WscReadProfileFromUfdFile(testbed.pAd, 0, "/good.xml"));
    testbed.pAd->WriteWscCfgToDatFile = 0;
}

TEST(WpsProfile, NewSettingsWaitForChannelSwitchAfterRadar)
{
    RadarTestbed testbed("WirelessMode=14\nChannel=52\nIEEE80211H=1\nDfsEnable=1\nRDRegion=FCC\nCSPeriod=10\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.waitSeconds(75);
    ASSERT_TRUE(testbed.beaconsAfterOneSecond());
    testbed.radar();
    testbed.kernel.run(300 * MS);
    ASSERT_EQ(RD_SWITCHING_MODE, testbed.pAd->Dot11_H.RDMode);
    WSC_CTRL &wsc = testbed.pAd->ApCfg.MBSSID[0].WscControl;
    wsc.WscProfile.Profile[0] = make_credential("new", 0x20, 8, "new passphrase");
    WscUpdatePortCfgTimeout(testbed.pAd, &wsc);
    testbed.kernel.run(300 * MS);
    EXPECT_EQ(RD_SWITCHING_MODE, testbed.pAd->Dot11_H.RDMode) << "its stations have not heard where to";
    testbed.waitSeconds(70);
    EXPECT_TRUE(testbed.beaconsAfterOneSecond());
    EXPECT_EQ(AKM_WPA2PSK, testbed.pAd->ApCfg.MBSSID[0].wdev.SecConfig.AuthMode);
    EXPECT_EQ("", testbed.wrong);
}

// The access point generates the key during WPS. The station can join with this key at once, and after a restart, even
// if the user has simply unplugged the router.
TEST(WpsProfile, GeneratedKeySurvivesRestart)
{
    Testbed testbed("BssidNum=4\nDBDC_MODE=1\nWirelessMode=9;9;14;14\nChannel=6;6;36;36\nSSID=a;b;c;fresh\n"
                    "WscConfMode=7;7;7;7\nWscConfStatus=2;2;2;1\nWscSecurityMode=0;0;0;0\nWscDefaultSSID4=home\n");
    for (const char *device : {"vn0", "vn1", "vn2", "vn3"})
        ASSERT_EQ(0, testbed.open(device));
    Station &tv = testbed.station("tv"), &lamp = testbed.station("lamp"), &phone = testbed.station("phone");
    ASSERT_TRUE(tv.join("a"));
    ASSERT_TRUE(lamp.join("c"));
    EXPECT_EQ(0, testbed.set("vn0", "WscMode=2"));
    EXPECT_EQ(0, testbed.set("vn3", "WscMode=2"));
    EXPECT_EQ(0, testbed.set("vn3", "WscGetConf=1"));
    const auto got = air::joinByWps(phone, "fresh");
    ASSERT_TRUE(got);
    EXPECT_EQ("home", got->ssid);
    EXPECT_TRUE(tv.joined());
    EXPECT_EQ(0, tv.deauth);
    EXPECT_TRUE(lamp.joined() || lamp.join("c"));
    EXPECT_EQ(0u, testbed.pAd->ApCfg.MBSSID[0].wdev.SecConfig.NextAuthMode);

    for (const char *device : {"vn3", "vn2", "vn1", "vn0"})
        testbed.close(device);
    kern::lose_unsynced_writes();
    for (const char *device : {"vn0", "vn1", "vn2", "vn3"})
        ASSERT_EQ(0, testbed.open(device));
    EXPECT_TRUE(phone.join("home")) << "with the same key";
    EXPECT_TRUE(tv.join("a"));
}

// An unconfigured network has the same SSID on both bands, without encryption. When the first station gets a key by
// WPS, both bands must require the key, also after a restart.
TEST(WpsProfile, FirstEnrolleeSecuresSameSsidOnBothBands)
{
    const struct {
        const char *what, *setup;
        bool is_closed; // true: vn1, the BSS with the same SSID on 5 GHz, is down during WPS
    } cases[] = {{"each is new", "WscConfMode=7;7;7\nWscConfStatus=1;1;1\n", false},
                 {"said once", "WscConfMode=7\nWscConfStatus=1\n", false},
                 {"opened later", "WscConfMode=7;0\nWscConfStatus=1\n", true}};
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        WpsTestbed testbed(
            std::string("BssidNum=3\nDBDC_MODE=1\nWirelessMode=9;14;14\nChannel=6;36;36\nSSID=ci;ci;guests\n") +
                c.setup,
            {"vn0", "vn2"});
        EXPECT_EQ(0, c.is_closed ? 0 : testbed.open("vn1"));
        testbed.startPushButton();
        const auto got = air::joinByWps(testbed.station("phone"), "ci");
        ASSERT_TRUE(got);
        EXPECT_EQ(0, c.is_closed ? testbed.open("vn1") : 0);
        Station &foreign_sta = testbed.station("stranger"), &tv = testbed.station("tv");
        foreign_sta.behaviour.channels = tv.behaviour.channels = {36};
        for (const char *start : {"at once", "anew"}) {
            foreign_sta.join("ci");
            foreign_sta.sendMessage(testbed.stack("vn1").address(), "let me in");
            testbed.wait(100);
            EXPECT_EQ(Texts{}, testbed.stack("vn1").receivedMessages()) << start;
            EXPECT_TRUE(testbed.joinNetworkWithKey("tv", got->ssid, got->key)) << start;
            EXPECT_TRUE(foreign_sta.join("guests")) << "another name, " << start;
            for (const char *device : {"vn2", "vn1", "vn0"})
                EXPECT_EQ(0, testbed.close(device));
            for (const char *device : {"vn0", "vn1", "vn2"})
                EXPECT_EQ(0, testbed.open(device));
        }
    }
}

// The profile has a WscConfStatus only for the first BSS. The second BSS counts as configured, so a station gets its
// settings unchanged.
TEST(WpsProfile, BssWithoutWscConfStatusCountsAsConfigured)
{
    WpsTestbed testbed("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID=ci;ci\nWscConfMode=7;7\n"
                       "WscConfStatus=1\n",
                       {"vn0", "vn1"});
    testbed.startPushButton("vn1");
    testbed.station("phone").behaviour.channels = {36};
    const auto got = air::joinByWps(testbed.station("phone"), "ci");
    ASSERT_TRUE(got);
    EXPECT_EQ("", got->key);
}

// --- what WPS leaves unchanged ---------------------------------------------------------------------------------------
static const air::Credential FRESH{.ssid = "new", .key = "a new passphrase"};

// A registrar changes the first BSS of a band. Stations of the other BSS stay associated, and after a restart, this BSS
// still has its shared WEP key.
TEST(WpsProfile, ReconfiguredBssLeavesOthersUnchanged)
{
    WpsTestbed testbed("BssidNum=2\nSSID=ci;old\nAuthMode=WPA2PSK;WEPAUTO\nEncrypType=AES;WEP\nWPAPSK1=open sesame\n"
                       "DefaultKeyID=1;1\nKey1Type=0;0\nKey1Str2=0102030405\nWscConfMode=7;0\nWscConfStatus=2;2\n",
                       {"vn0", "vn1"});
    Station &radio = testbed.station("radio");
    radio.behaviour.wep_key = parseHex("01 02 03 04 05");
    radio.behaviour.wep_shared = true;
    EXPECT_TRUE(radio.join("old"));
    EXPECT_TRUE(testbed.runWpsRegistrar(testbed.accessPointPin(), FRESH).finished);
    testbed.wait(3000);
    EXPECT_TRUE(testbed.joinNetworkWithKey("tv", "new", "a new passphrase"));
    EXPECT_TRUE(radio.joined()) << "sent away, reason " << radio.deauth;

    for (const char *device : {"vn1", "vn0"})
        EXPECT_EQ(0, testbed.close(device));
    for (const char *device : {"vn0", "vn1"})
        EXPECT_EQ(0, testbed.open(device));
    EXPECT_TRUE(testbed.joinNetworkWithKey("tv", "new", "a new passphrase"));
    EXPECT_TRUE(radio.join("old"));
}

// Allocations fail at the moment when the new settings should take effect.
TEST(WpsProfile, NewSettingsApplyDespiteFailedAllocations)
{
    WpsTestbed testbed;
    EXPECT_TRUE(testbed.runWpsRegistrar(testbed.accessPointPin(), FRESH, 500).finished);
    for (u32 ms = 0; ms < 700 && testbed.wsc.WscUpdatePortCfgTimerRunning; ms++) {
        testbed.kernel.faults.allocation = 1;
        testbed.wait(1);
    }
    testbed.kernel.faults.allocation = 0;
    testbed.wait(5000);
    EXPECT_TRUE(testbed.joinNetworkWithKey("tv", "new", "a new passphrase"));
}

// A new device has a factory passphrase. When a registrar confirms it unchanged, the network counts as configured, and
// keeps this passphrase after a restart.
TEST(WpsProfile, SettingsConfirmedByRegistrarSurviveRestart)
{
    WpsTestbed testbed(WpsTestbed::wpsProfile("WscConfMode=7\nWscConfStatus=1\n"));
    EXPECT_TRUE(testbed.runWpsRegistrar(testbed.accessPointPin(), {.ssid = "ci", .key = "open sesame"}).finished);
    testbed.wait(5000);
    EXPECT_EQ(0, testbed.close("vn0"));
    EXPECT_EQ(0, testbed.open("vn0"));
    testbed.startPushButton();
    EXPECT_TRUE(air::joinByWps(testbed.station("guest"), "ci"));
    testbed.wait(5000);
    EXPECT_TRUE(testbed.joinNetworkWithKey("tv", "ci", "open sesame"));
}
