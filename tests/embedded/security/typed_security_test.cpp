// Security that is typed while a network runs, or a link is up, waits for the next start: all use one at a time.
#include "tests/embedded/ap/client/next_door.h"

#include "platform/air/passphrase.h"

using namespace air;

namespace {

bool receivesUnicastAndBroadcast(House &house, Station &guest)
{
    guest.heard();
    house.stack("vn0").send(guest.address(), "one");
    house.stack("vn0").send(EVERYONE, "all");
    house.wait(500);
    return guest.heard() == Texts{"one", "all"};
}

} // namespace

// Else a guest would hear either what is for him, or what is for all.
TEST(WepKey, NewBssKeyAppliesAfterRestart)
{
    House house("SSID=ci\nAuthMode=OPEN\nEncrypType=WEP\nDefaultKeyID=1\nKey1Type=1\nKey1Str=abcde\n");
    ASSERT_EQ(0, house.open("vn0"));
    ASSERT_EQ(0, house.set("vn0", "Key1=fghij"));
    const auto served = [&](const char *with) {
        Station &guest = house.station(with);
        guest.habits.wep_key = Bytes(with, with + 5);
        return guest.join("ci") && receivesUnicastAndBroadcast(house, guest);
    };
    EXPECT_TRUE(served("abcde")) << "until the network starts anew";
    EXPECT_EQ(0, house.set("vn0", "SSID=ci"));
    house.wait(1000);
    EXPECT_TRUE(served("fghij"));
    house.air.watcher.complaints.clear(); // both keys count from the start
}

TEST(WepKey, NewLinkKeyAppliesAfterReconnect)
{
    RootApTestbed house({.ssid = "next door", .wep_key = {1, 2, 3, 4, 5}}, 36, "MACRepeaterEn=1\n");
    ASSERT_TRUE(house.join());
    ASSERT_EQ(0, house.set("apcli0", "ApCliKey1=fghij"));
    const Bytes question =
        ethernet(RootApTestbed::ROOT, {2, 0x0A, 0, 0, 1, 7}, "hello"); // of a host, who gets a client
    house.up.send(question);
    house.wait(5000);
    house.root.heard();
    house.up.send(question);
    house.wait(50);
    EXPECT_EQ(Texts{"hello"}, house.root.heard());

    house.root.become({.ssid = "next door", .wep_key = {'f', 'g', 'h', 'i', 'j'}});
    ASSERT_EQ(0, house.set("apcli0", "ApCliEnable=0") | house.set("apcli0", "ApCliEnable=1"));
    house.wait(3000);
    house.expectTrafficBothWays();
}

// A script looks after a link, and types all of it each minute.
TEST(SecuritySettings, RepeatedCommandsKeepLinkConnected)
{
    for (const Network &network : {Network{.ssid = "next door", .wep_key = {1, 2, 3, 4, 5}},
                                   Network{.ssid = "next door", .passphrase = "open sesame"}}) {
        RootApTestbed house(network);
        ASSERT_TRUE(house.join());
        const std::size_t joined = house.root.managed.size();
        for (const char *command : {"ApCliDefaultKeyID=1", "ApCliKey1=0102030405", "ApCliEnable=1"})
            EXPECT_EQ(0, house.set("apcli0", command)) << command;
        house.wait(3000);
        EXPECT_EQ(joined, house.root.managed.size()) << "it left: " << network.passphrase;
        house.expectTrafficBothWays();
    }
}

// A network was to be open, and is not yet. Its owner closes it and wants a key after all.
TEST(SecuritySettings, LastCommandAppliesAfterReopen)
{
    House house("BssidNum=2\nSSID1=a\nSSID2=b\n");
    ASSERT_EQ(0, house.open("vn0") | house.open("vn1"));
    const auto type = [&](std::initializer_list<const char *> commands) {
        for (const char *command : commands)
            EXPECT_EQ(0, house.set("vn1", command)) << command;
    };
    type({"AuthMode=OPEN", "EncrypType=NONE"});
    house.close("vn1");
    type({"AuthMode=WPA2PSK", "EncrypType=AES", "WPAPSK=open sesame"});
    ASSERT_EQ(0, house.open("vn1"));
    house.wait(500);
    EXPECT_FALSE(house.station("stranger").join("b"));
}

// Its owner opens a network in two steps, each with a restart. Or his profile had the first one, beside a cipher.
TEST(SecuritySettings, NetworkIsOpenOnlyWithoutModeAndCipher)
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
        House house("SSID=ci\nAuthMode=" + c.mode + "\nEncrypType=" + c.cipher + "\nWPAPSK=open sesame\n");
        ASSERT_EQ(0, house.open("vn0"));
        for (const char *command : c.commands) {
            EXPECT_FALSE(house.station("stranger").join("ci")) << command;
            EXPECT_EQ(0, house.set("vn0", command)) << command;
            house.wait(1000);
        }
        EXPECT_TRUE(house.station("guest").join("ci")) << c.mode << c.cipher;
    }
}

// An open network gets a passphrase and a cipher, or a passphrase and a mode.
TEST(SecuritySettings, AuthModeOrCipherAloneSecuresNetwork)
{
    for (const char *word : {"EncrypType=AES", "AuthMode=WPA2PSK"}) {
        House house("SSID=ci\n");
        ASSERT_EQ(0, house.open("vn0"));
        for (const char *command : {word, "WPAPSK=open sesame", "SSID=ci"})
            EXPECT_EQ(0, house.set("vn0", command)) << command;
        house.wait(1000);
        EXPECT_FALSE(house.station("stranger").join("ci")) << word;
        house.station("phone").supplicant = std::make_unique<Passphrase>("open sesame");
        EXPECT_TRUE(house.station("phone").join("ci")) << word;
    }
}

TEST(SecuritySettings, AuthModeOrCipherAloneLetsLinkFindItsNetwork)
{
    for (const char *word : {"ApCliEncrypType=AES", "ApCliAuthMode=WPA2PSK"}) {
        RootApTestbed house({.ssid = "next door"}, 6);
        house.root.become({.ssid = "next door", .passphrase = "open sesame"});
        house.root.move(11, 0, false);
        ASSERT_EQ(0, house.open("vn0") | house.open("apcli0"));
        for (const char *command : {word, "ApCliWPAPSK=open sesame", "ApCliAutoConnect=1"})
            EXPECT_EQ(0, house.set("apcli0", command)) << command;
        EXPECT_TRUE(house.waitUntilUp()) << word;
    }
}

// Somebody may open one of the same name.
TEST(SecuritySettings, LinkWithCipherJoinsNoOpenNetwork)
{
    for (const char *first : {"ApCliEnable=0", "ApCliSsid=next door"}) { // which it may join before the rest is typed
        RootApTestbed house({.ssid = "next door"});
        ASSERT_TRUE(house.join());
        for (const char *command : {first, "ApCliEncrypType=AES", "ApCliWPAPSK=open sesame", "ApCliEnable=1"}) {
            EXPECT_EQ(0, house.set("apcli0", command)) << command;
            house.wait(1000);
        }
        EXPECT_FALSE(house.waitUntilUp()) << first;
        EXPECT_EQ(0, house.set("apcli0", "ApCliEncrypType=NONE"));
        EXPECT_TRUE(house.waitUntilUp());
    }
}

// It searches while its owner types, and has already heard an open network of that name.
TEST(SecuritySettings, ScanningLinkSendsNothingUnencrypted)
{
    const struct {
        const char *profile;
        u64 pause; // before each command
        std::vector<const char *> commands;
    } cases[] = {
        {"", 450, {"ApCliWPAPSK=open sesame", "ApCliEncrypType=AES", "ApCliEnable=1"}},
        {"ApCliAuthMode=WPA2PSK\nApCliEncrypType=AES\nApCliWPAPSK=open sesame\n",
         1000,
         {"ApCliKey1=abcde", "ApCliEncrypType=WEP", "ApCliAuthMode=SHARED"}},
    };
    for (const auto &c : cases) {
        RootApTestbed house({.ssid = "next door"}, 36, c.profile);
        ASSERT_EQ(0, house.open("vn0") | house.open("apcli0"));
        for (const char *command : c.commands) {
            house.wait(c.pause);
            EXPECT_EQ(0, house.set("apcli0", command)) << command;
        }
        house.wait(3000);
        house.up.send(RootApTestbed::ROOT, "secret");
        house.wait(100);
        EXPECT_EQ(Texts{}, house.root.heard()) << c.commands[0];
    }
}
