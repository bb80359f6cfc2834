// Tests commands that change the security settings of a BSS or a client link. A running BSS uses the new settings after
// its next start, and a connected link when it joins again. So key, cipher and authentication mode always fit together.
#include "tests/embedded/ap/client/root_ap_testbed.h"

#include "platform/air/passphrase.h"

using namespace air;

namespace {

bool deliversUnicastAndBroadcast(Testbed &testbed, Station &sta)
{
    sta.receivedMessages();
    testbed.stack("vn0").send(sta.address(), "one");
    testbed.stack("vn0").send(BROADCAST_ADDRESS, "all");
    testbed.wait(500);
    return sta.receivedMessages() == Texts{"one", "all"};
}

} // namespace

// If the new key took effect at once, a station would receive only unicast frames or only group frames.
TEST(WepKey, NewBssKeyAppliesAfterRestart)
{
    Testbed testbed("SSID=ci\nAuthMode=OPEN\nEncrypType=WEP\nDefaultKeyID=1\nKey1Type=1\nKey1Str=abcde\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    ASSERT_EQ(0, testbed.set("vn0", "Key1=fghij"));
    const auto served = [&](const char *with) {
        Station &sta = testbed.station(with);
        sta.behaviour.wep_key = Bytes(with, with + 5);
        return sta.join("ci") && deliversUnicastAndBroadcast(testbed, sta);
    };
    EXPECT_TRUE(served("abcde")) << "until the network starts anew";
    EXPECT_EQ(0, testbed.set("vn0", "SSID=ci"));
    testbed.wait(1000);
    EXPECT_TRUE(served("fghij"));
    // Unicast and group frames use the same WEP key, but count their packet numbers separately. So the watcher reports
    // packet numbers that are used twice.
    testbed.air.watcher.violations.clear();
}

TEST(WepKey, NewLinkKeyAppliesAfterReconnect)
{
    RootApTestbed testbed({.ssid = "next door", .wep_key = {1, 2, 3, 4, 5}}, 36, "MACRepeaterEn=1\n");
    ASSERT_TRUE(testbed.join());
    ASSERT_EQ(0, testbed.set("apcli0", "ApCliKey1=fghij"));
    const Bytes question =
        // the frame comes from a host, for which the driver creates a repeater client
        buildEthernetFrame(RootApTestbed::ROOT, {2, 0x0A, 0, 0, 1, 7}, "hello");
    testbed.up.send(question);
    testbed.wait(5000);
    testbed.root.receivedMessages();
    testbed.up.send(question);
    testbed.wait(50);
    EXPECT_EQ(Texts{"hello"}, testbed.root.receivedMessages());

    testbed.root.changeNetwork({.ssid = "next door", .wep_key = {'f', 'g', 'h', 'i', 'j'}});
    ASSERT_EQ(0, testbed.set("apcli0", "ApCliEnable=0") | testbed.set("apcli0", "ApCliEnable=1"));
    testbed.wait(3000);
    testbed.expectTrafficBothWays();
}

// A script may repeat all commands of a link every minute to keep the link connected. The repeated commands must not
// make the link reconnect.
TEST(SecuritySettings, RepeatedCommandsKeepLinkConnected)
{
    for (const Network &network : {Network{.ssid = "next door", .wep_key = {1, 2, 3, 4, 5}},
                                   Network{.ssid = "next door", .passphrase = "open sesame"}}) {
        RootApTestbed testbed(network);
        ASSERT_TRUE(testbed.join());
        const std::size_t joined = testbed.root.managementFrames.size();
        for (const char *command : {"ApCliDefaultKeyID=1", "ApCliKey1=0102030405", "ApCliEnable=1"})
            EXPECT_EQ(0, testbed.set("apcli0", command)) << command;
        testbed.wait(3000);
        EXPECT_EQ(joined, testbed.root.managementFrames.size()) << "it left: " << network.passphrase;
        testbed.expectTrafficBothWays();
    }
}

// The user sets a network to no encryption, which takes effect at the next start of the interface. Before that, the
// user closes the interface and sets WPA2 instead.
TEST(SecuritySettings, SecurityCommandsOnClosedInterfaceApplyAtReopen)
{
    Testbed testbed("BssidNum=2\nSSID1=a\nSSID2=b\n");
    ASSERT_EQ(0, testbed.open("vn0") | testbed.open("vn1"));
    const auto type = [&](std::initializer_list<const char *> commands) {
        for (const char *command : commands)
            EXPECT_EQ(0, testbed.set("vn1", command)) << command;
    };
    type({"AuthMode=OPEN", "EncrypType=NONE"});
    testbed.close("vn1");
    type({"AuthMode=WPA2PSK", "EncrypType=AES", "WPAPSK=open sesame"});
    ASSERT_EQ(0, testbed.open("vn1"));
    testbed.wait(500);
    EXPECT_FALSE(testbed.station("stranger").join("b"));
}

// The user removes authentication mode and cipher in two steps, and restarts the network after each step. In other
// cases, the profile already lacks one of the two settings. Stations without the passphrase may join only when both are
// removed.
TEST(SecuritySettings, NetworkIsOpenOnlyWithoutAuthModeAndCipher)
{
    const struct {
        std::string mode, cipher;
        std::vector<const char *> commands;
    } cases[] = {
        {"WPA2PSK", "AES", {"AuthMode=OPEN", "SSID=ci", "EncrypType=NONE", "SSID=ci"}},
        {"OPEN", "AES", {"EncrypType=NONE", "SSID=ci"}},
        {"WPA2PSK", "NONE", {"AuthMode=OPEN", "SSID=ci"}},
        {"WPA2PSK", "", {"AuthMode=OPEN", "SSID=ci"}},
        {"", "AES", {"EncrypType=NONE", "SSID=ci"}},
    };
    for (const auto &c : cases) {
        Testbed testbed("SSID=ci\nAuthMode=" + c.mode + "\nEncrypType=" + c.cipher + "\nWPAPSK=open sesame\n");
        ASSERT_EQ(0, testbed.open("vn0"));
        for (const char *command : c.commands) {
            EXPECT_FALSE(testbed.station("stranger").join("ci")) << command;
            EXPECT_EQ(0, testbed.set("vn0", command)) << command;
            testbed.wait(1000);
        }
        EXPECT_TRUE(testbed.station("guest").join("ci")) << c.mode << c.cipher;
    }
}

// The user secures an open network with a passphrase, and sets only the cipher or only the authentication mode.
TEST(SecuritySettings, PassphraseWithAuthModeOrCipherSecuresNetwork)
{
    for (const char *word : {"EncrypType=AES", "AuthMode=WPA2PSK"}) {
        Testbed testbed("SSID=ci\n");
        ASSERT_EQ(0, testbed.open("vn0"));
        for (const char *command : {word, "WPAPSK=open sesame", "SSID=ci"})
            EXPECT_EQ(0, testbed.set("vn0", command)) << command;
        testbed.wait(1000);
        EXPECT_FALSE(testbed.station("stranger").join("ci")) << word;
        testbed.station("phone").supplicant = std::make_unique<Passphrase>("open sesame");
        EXPECT_TRUE(testbed.station("phone").join("ci")) << word;
    }
}

TEST(SecuritySettings, LinkWithOnlyAuthModeOrCipherJoinsWpa2Network)
{
    for (const char *word : {"ApCliEncrypType=AES", "ApCliAuthMode=WPA2PSK"}) {
        RootApTestbed testbed({.ssid = "next door"}, 6);
        testbed.root.changeNetwork({.ssid = "next door", .passphrase = "open sesame"});
        testbed.root.scheduleChannelSwitch(11, 0, false);
        ASSERT_EQ(0, testbed.open("vn0") | testbed.open("apcli0"));
        for (const char *command : {word, "ApCliWPAPSK=open sesame", "ApCliAutoConnect=1"})
            EXPECT_EQ(0, testbed.set("apcli0", command)) << command;
        EXPECT_TRUE(testbed.waitUntilLinkUp()) << word;
    }
}

// Another device may offer an open network with the same SSID.
TEST(SecuritySettings, LinkWithCipherJoinsNoOpenNetwork)
{
    // after "ApCliSsid", the link may join before the other settings follow
    for (const char *first : {"ApCliEnable=0", "ApCliSsid=next door"}) {
        RootApTestbed testbed({.ssid = "next door"});
        ASSERT_TRUE(testbed.join());
        for (const char *command : {first, "ApCliEncrypType=AES", "ApCliWPAPSK=open sesame", "ApCliEnable=1"}) {
            EXPECT_EQ(0, testbed.set("apcli0", command)) << command;
            testbed.wait(1000);
        }
        EXPECT_FALSE(testbed.waitUntilLinkUp()) << first;
        EXPECT_EQ(0, testbed.set("apcli0", "ApCliEncrypType=NONE"));
        EXPECT_TRUE(testbed.waitUntilLinkUp());
    }
}

// The link scans while the user enters the commands, and has already found an open network with the configured SSID.
TEST(SecuritySettings, ScanningLinkSendsNothingUnencrypted)
{
    const struct {
        const char *profile;
        u64 pause; // ms before each command
        std::vector<const char *> commands;
    } cases[] = {
        {"", 450, {"ApCliWPAPSK=open sesame", "ApCliEncrypType=AES", "ApCliEnable=1"}},
        {"ApCliAuthMode=WPA2PSK\nApCliEncrypType=AES\nApCliWPAPSK=open sesame\n",
         1000,
         {"ApCliKey1=abcde", "ApCliEncrypType=WEP", "ApCliAuthMode=SHARED"}},
    };
    for (const auto &c : cases) {
        RootApTestbed testbed({.ssid = "next door"}, 36, c.profile);
        ASSERT_EQ(0, testbed.open("vn0") | testbed.open("apcli0"));
        for (const char *command : c.commands) {
            testbed.wait(c.pause);
            EXPECT_EQ(0, testbed.set("apcli0", command)) << command;
        }
        testbed.wait(3000);
        testbed.up.send(RootApTestbed::ROOT, "secret");
        testbed.wait(100);
        EXPECT_EQ(Texts{}, testbed.root.receivedMessages()) << c.commands[0];
    }
}
