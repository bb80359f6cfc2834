#include "board/shell.h"

#include "board/board.h"
#include "platform/kernel/sched.h"
#include "ql_wifi/entry/pci.h"
#include "tests/platform/kernel/small_driver.h"

#include <gtest/gtest.h>
#include <sstream>

using namespace kern;

struct ShellTest : testing::Test {
    air::Medium air;
    Kernel kernel;
    std::ostringstream answers, errors;
    Shell shell{kernel, small_module, air, answers, errors};

    // Runs a command and returns its output, or "! " and its error message.
    std::string operator()(const std::string &line)
    {
        answers.str({});
        errors.str({});
        shell.run(line);
        return errors.str().empty() ? answers.str() : "! " + errors.str();
    }
};

TEST_F(ShellTest, EachCommandPrintsItsResultOrError)
{
    ShellTest &run = *this;
    const struct {
        const char *line, *answer;
    } cases[] = {
        {"", ""},
        {"  # a comment", ""},
        {"rmmod", "! rmmod: small is not loaded\n"},
        {"insmod big", "! insmod: big: no such module; there is small\n"},
        {"insmod small", ""},
        {"insmod", "! insmod: small: exists already\n"},
        {"ifconfig", "vn0      down  00:0c:43:00:00:01\n"},
        {"ifconfig vn0 up", ""},
        {"ifconfig", "vn0      up    00:0c:43:00:00:01\n"},
        {"ifconfig vn1 up", "! ifconfig: vn1: no such device; ifconfig alone lists them\n"},
        {"ifconfig vn0 sideways", "! usage: ifconfig [DEVICE up|down]\n"},
        {"iwpriv vn0 set \"SSID=my net\"", ""},
        {"iwpriv vn0 set SSID='a  b'#", ""},
        {"iwpriv vn0 set Channel=bad", "! iwpriv: vn0: set Channel=bad: invalid argument\n"},
        {"iwpriv vn0 set SSID=my net",
         "! iwpriv: one word, please: quote what has blanks in it, as in 'SSID=my net'\n"},
        {"iwpriv vn0 set 'SSID=more than sixteen'", "! iwpriv: vn0: set SSID=more than sixteen: too long\n"},
        {"iwpriv vn0 stat", "vn0  stat:12345678\n"},
        {"iwpriv vn0 nonsense", "! iwpriv: vn0 has no command nonsense; iwpriv vn0 lists them\n"},
        {"iwpriv vn0 set", "! usage: iwpriv DEVICE [set KEY=VALUE | show KEYWORD]\n       iwpriv DEVICE set | show\n"},
        {"iwpriv vn0", "set TEXT\nshow TEXT\nstat TEXT  (answers)\n"},
        {"iwpriv", "! usage: iwpriv DEVICE [set KEY=VALUE | show KEYWORD]\n       iwpriv DEVICE set | show\n"},
        {"station phone ping", "! station: phone is in no network\n"},
        {"station phone join home", "! station: phone: nobody answers for home\n"},
        {"station phone dance", "! usage: station NAME join SSID [PASSPHRASE] | ping [HOST] | leave\n"
                                "       station NAME push SSID | pin SSID PIN\n"},
        {"neighbour next 40 short", "! neighbour: a passphrase has 8 characters or more\n"},
        {"neighbour next door", "! neighbour: door is no channel\n"},
        {"neighbour next 37", "! neighbour: 37 is no channel\n"},
        {"neighbour next 40 open sesame", "! usage: neighbour SSID CHANNEL [PASSPHRASE] | SSID off\n"
                                          "quote what has blanks in it, as in 'open sesame'\n"},
        {"neighbour next 40 'open sesame'",
         "next is on channel 40, behind it server (192.168.7.1) printer (192.168.7.2)\n"},
        {"station phone join next", "! station: phone: next wants a passphrase\n"},
        {"station phone join next 'open sesame'", "phone is in next on channel 40\n"},
        {"station phone ping 192.168.7.2", "192.168.7.2 answered phone after 0.2 ms\n"},
        {"station phone ping", "192.168.7.1 answered phone after 0.2 ms\n"},
        {"station phone ping scanner", "! station: there is no host scanner next door\n"},
        {"station phone push next",
         "! station: phone: next gave it no key: nobody pushed its button, or two stations pushed theirs\n"},
        {"neighbour cafe 40", "cafe is on channel 40, behind it server (192.168.8.1) printer (192.168.8.2)\n"},
        {"station phone join cafe", "phone is in cafe on channel 40, without encryption\n"},
        {"neighbour next off", ""},
        {"station phone join next", "! station: phone: nobody answers for next\n"},
        {"wait 5 s", "! usage: wait 5s | 20ms | 300us\n"},
        {"wait 5m", "! usage: wait 5s | 20ms | 300us\n"},
        {"wait 1.2.3s", "! usage: wait 5s | 20ms | 300us\n"},
        {"rmmod", "! rmmod: small is in use: set its devices down first\n"},
        {"ifconfig vn0 down", ""},
        {"rmmod big", "! rmmod: big is not loaded\n"},
        {"rmmod", "small is gone and left nothing behind\n"},
        {"hello", "! hello: no such command; try help\n"},
        {"neighbor next 40", "! neighbor: no such command; there is neighbour\n"},
    };
    for (auto &c : cases)
        EXPECT_EQ(c.answer, run(c.line)) << c.line;
    EXPECT_EQ((std::vector<std::string>{"open", "set SSID=my net", "set SSID=a  b#", "set Channel=bad", "stop"}),
              small_driver.calls);
    EXPECT_TRUE(shell.failed());
}

TEST_F(ShellTest, ScriptRunsUntilExit)
{
    const u64 start = now_us();
    std::istringstream file("insmod\r\nwait 1.5s\niwpriv vn0 show stainfo\ndmesg\nexit\nnonsense\n");
    shell.run(file, false);
    EXPECT_FALSE(shell.failed()) << errors.str();
    EXPECT_GE(now_us(), start + 1'500'000);
    EXPECT_NE(std::string::npos, answers.str().find("] stainfo: nothing to show\n")) << answers.str();
}

TEST(ShellWithDriver, StationJoinsPingsAndLeaves)
{
    air::Medium air;
    Board board({.profile = "SSID=home\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\n"});
    board.chip().attachToMedium(air);
    std::ostringstream answers, errors;
    Shell shell{board.kernel, ql5290_module, air, answers, errors};
    for (const char *line :
         {"ifconfig vn0 up", "station phone join home 'open sesame'", "station phone ping", "station phone leave",
          "station phone ping", "station phone join home 'open barley'", "ifconfig vn0 down", "rmmod"})
        shell.run(line);
    EXPECT_EQ(0u, answers.str().find("phone is in home on channel 36\nvn0 answered phone after ")) << answers.str();
    EXPECT_EQ("station: phone is in no network\nstation: phone: the passphrase does not fit\n", errors.str());
}

TEST(ShellWithDriver, StationJoinsByWpsPushButton)
{
    air::Medium air;
    Board board({.profile = "SSID=home\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\n"});
    board.chip().attachToMedium(air);
    std::ostringstream answers, errors;
    Shell shell{board.kernel, ql5290_module, air, answers, errors};
    for (const char *line : {"ifconfig vn0 up", "iwpriv vn0 set WscConfMode=7", "iwpriv vn0 set WscMode=2",
                             "iwpriv vn0 set WscGetConf=1", "station phone push home"})
        shell.run(line);
    EXPECT_EQ("phone is in home on channel 36\n", answers.str()) << errors.str();
}

// With prints_driver_log, the shell itself prints what the driver logs in reply to a command. ./run sets
// prints_driver_log if the kernel log goes to a file.
TEST(ShellWithDriver, CommandPrintsTheDriversReply)
{
    air::Medium air;
    Board board({.debug = 3});
    std::ostringstream answers, errors;
    Shell shell{board.kernel, ql5290_module, air, answers, errors};
    shell.prints_driver_log = true;
    shell.run("ifconfig vn0 up");
    EXPECT_EQ("", answers.str());
    shell.run("iwpriv vn0 set SSID=new"); // the log of a successful setting is not printed
    EXPECT_EQ("", answers.str());
    shell.run("iwpriv vn0 set Channel=200");
    EXPECT_EQ("This channel is out of channel list, set as the first channel(36) \n", answers.str());
    shell.run("iwpriv vn0 show stainfo");
    EXPECT_NE(std::string::npos, answers.str().find("sta_cnt=0")) << answers.str();
    shell.run("iwpriv vn0 set ATEHELP=1");
    EXPECT_NE(std::string::npos, answers.str().find("ATESTART")) << answers.str();
}

TEST(ShellWithDriver, InvalidSettingGetsAHint)
{
    air::Medium air;
    Board board;
    board.chip().attachToMedium(air);
    std::ostringstream answers, errors;
    Shell shell{board.kernel, ql5290_module, air, answers, errors};
    shell.keywords = driver_keywords;
    const struct {
        const char *line, *error;
    } cases[] = {
        {"iwpriv vn0 set Channel=36", ""},
        {"iwpriv vn0 set HideSSID=0,Chanel=36", "iwpriv: vn0: set: nobody knows Chanel; there is Channel\n"},
        {"iwpriv vn0 set zzzzzz=1", "iwpriv: vn0: set: nobody knows zzzzzz; iwpriv vn0 set lists all\n"},
        {"iwpriv vn0 set Channel", "iwpriv: vn0: set: Channel wants a value: Channel=...\n"},
        {"iwpriv vn0 set ApCliSsid=x", "iwpriv: vn0: set: ApCliSsid is for a link, such as apcli0\n"},
        {"iwpriv vn0 show HideSSID", "iwpriv: vn0: show: HideSSID belongs to iwpriv vn0 set\n"},
        {"iwpriv vn0 set DtimPeriod=x", "iwpriv: vn0: set DtimPeriod=x: invalid argument\n"},
        {"iwpriv vn0 set SSDI=home", "iwpriv: vn0: set: nobody knows SSDI; there is SSID\n"},
        {"iwpriv vn0 set SSID:home", "iwpriv: vn0: set: SSID wants a value: SSID=...\n"},
        {"iwpriv vn0 SSID=home", "iwpriv: SSID belongs to iwpriv vn0 set\n"},
        {"iwpriv vn0 sett SSID=home", "iwpriv: vn0 has no command sett; there is set\n"},
        {"station phone join ql5290 'open sesame'", "station: phone: ql5290 is open and wants no passphrase\n"},
        {"iwpriv vn0 set EncrypType=WEP", ""},
        {"iwpriv vn0 set Key1=abcde", ""},
        {"iwpriv vn0 set SSID=old", ""},
        {"station phone join old", "station: phone: old uses WEP, which this station does not support\n"},
    };
    shell.run("ifconfig vn0 up");
    for (auto &c : cases) {
        errors.str({});
        shell.run(c.line);
        EXPECT_EQ(c.error, errors.str()) << c.line;
    }
    answers.str({});
    shell.run("iwpriv vn0 show");
    EXPECT_NE(std::string::npos, answers.str().find("stainfo")) << answers.str();
    std::istringstream lines(answers.str());
    for (std::string line; std::getline(lines, line);)
        EXPECT_LE(line.size(), 80u) << line;
}

TEST(ShellWithDriver, StationPingsHostsBehindTheRootAp)
{
    air::Medium air;
    Board board({.profile = "SSID=home\n"});
    board.chip().attachToMedium(air);
    std::ostringstream answers, errors;
    Shell shell{board.kernel, ql5290_module, air, answers, errors};
    for (const char *line :
         {"ifconfig vn0 up", "station phone join home", "neighbour upstairs 36 'open sesame'", "ifconfig apcli0 up",
          "iwpriv apcli0 set ApCliAuthMode=WPA2PSK", "iwpriv apcli0 set ApCliEncrypType=AES",
          "iwpriv apcli0 set 'ApCliWPAPSK=open sesame'", "iwpriv apcli0 set ApCliSsid=upstairs",
          "iwpriv apcli0 set ApCliEnable=1", "wait 5s", "station phone ping server", "iwpriv vn0 set MACRepeaterEn=1"})
        shell.run(line);
    EXPECT_NE(std::string::npos, answers.str().find("\n192.168.7.1 answered phone after ")) << answers.str();
    EXPECT_EQ("", errors.str());
    // The first ping is lost, but makes the link register a repeater client for the phone.
    shell.run("station phone ping printer");
    shell.run("station phone ping printer");
    EXPECT_NE(std::string::npos, answers.str().find("\n192.168.7.2 answered phone after ")) << answers.str();
}
