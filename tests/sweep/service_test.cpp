// Checks that stations can use the access point after each private command and with each profile key. In each of four
// networks, a station with HT and a station without HT must join and exchange data, also after an interface went down
// and up. The radio medium's watcher must report no violation, such as a frame at a rate that its receiver doesn't
// support. The tests leave out commands of test mode and of the EEPROM, and settings that may rightly keep stations
// out.
#include "tests/fixtures/child_process.h"
#include "tests/fixtures/testbed.h"
#include "tests/sweep/sweep.h"

#include "platform/air/passphrase.h"
#include "platform/chip/firmware.h"
#include "ql_wifi/embedded/common/commands/priv_cmd.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <regex>
#include <set>

namespace {

constexpr u32 NETWORKS = 4;
// vn0 and vn1 are on 2.4 GHz, vn2 and vn3 on 5 GHz
constexpr const char *kDevices[NETWORKS] = {"vn0", "vn1", "vn2", "vn3"};
constexpr const char *kNames[NETWORKS] = {"a", "b", "c", "d"};
// ms: time for one attempt to join, and time limit until data passes
constexpr u64 kJoinAttemptMs = 2'000, kLongest = 20'000;

const std::string kProfile =
    "BssidNum=4\nDBDC_MODE=1\nWirelessMode=9;9;14;14\nChannel=6;6;36;36\nSSID1=a\nSSID2=b\nSSID3=c\nSSID4=d\n"
    "AuthMode=OPEN;WPA2PSK;OPEN;WPA2PSK\nEncrypType=NONE;AES;NONE;AES\nWPAPSK2=open sesame\nWPAPSK4=open sesame\n"
    "HT_BW=1\nVHT_BW=1\nHT_BSSCoexistence=0\nIEEE80211H=0\nRDRegion=FCC\nCountryRegionABand=7\n";

class ServiceTestbed : public Testbed {
  public:
    explicit ServiceTestbed(const std::string &more = "") : Testbed(more + kProfile)
    {
        for (u32 i = 0; i < NETWORKS; i++) {
            open(kDevices[i]);
            const std::string name = kNames[i];
            Station &old = station("old in " + name);
            old.behaviour.ht.clear(), old.behaviour.vht.clear(), old.behaviour.wmm = false;
            if (i == 0)
                old.behaviour.rates.resize(4), old.behaviour.more_rates.clear(),
                    old.behaviour.rate = {.mode = 0, .mcs = 3};
            guests[i] = {&old, &station("new in " + name)};
            for (Station *sta : guests[i])
                sta->behaviour.follows = true;
        }
    }

    // Returns the names of stations that can't exchange data, and the violations that the air's watcher found.
    std::string findServiceFailures()
    {
        std::string who;
        for (u32 i = 0; i < NETWORKS; i++)
            for (Station *sta : guests[i])
                if (!joinAndExchangeData(*sta, i))
                    who += sta->name() + "; ";
        for (const std::string &complaint : std::exchange(air.watcher.violations, {}))
            who += complaint + "; ";
        return who;
    }

  private:
    bool joinAndExchangeData(Station &sta, u32 network)
    {
        Stack lan = stack(kDevices[network]);
        const auto hears = [](const Texts &texts, const char *what) { return std::ranges::count(texts, what) == 1; };
        constexpr u64 LOST = 1'000'000; // µs without a beacon, after which the station joins again
        const u64 begin = kern::now_us();
        while (kern::now_us() - begin < 1000 * kLongest) {
            const bool is_there = begin - std::min(begin, sta.beacon_at) < LOST || sta.beacon_at > begin;
            if (!sta.joined() || !is_there) {
                if (network % 2)
                    sta.supplicant = std::make_unique<air::Passphrase>("open sesame");
                sta.join(kNames[network], kJoinAttemptMs);
            }
            sta.receivedMessages(), lan.receivedMessages();
            lan.send(sta.address(), "down");
            lan.send(air::BROADCAST_ADDRESS, "to all");
            sta.sendMessage(lan.address(), "up");
            const Texts down = sta.receivedMessages();
            if (hears(down, "down") && hears(down, "to all") && hears(lan.receivedMessages(), "up"))
                return true;
            wait(300);
        }
        return false;
    }

    std::array<std::array<Station *, 2>, NETWORKS> guests;
};

// Beginnings of commands and profile lines that may rightly keep stations out, or change the rate of group frames.
constexpr const char *kBlockingSettings[] = {
    // private commands
    "MbssMaxStaNum=1", "AccessPolicy=1", "SSID=", "McastPhyMode=", "IEEE8021X=", "RadioOn=0",
    "VhtDisallowNonVHT=", "WirelessMode=4", "MBSSWirelessMode=4",
    "Lp=", // low power: the radio is off
    // profile keys
    "AccessPolicy1=1", "AuthMode=", "BssidNum=", "EncrypType=", "SSID1=", "VHT_DisallowNonVHT=", "WPAPSK="};
bool mayBlockStations(const std::string &text)
{
    return std::ranges::any_of(kBlockingSettings, [&](const char *word) { return text.starts_with(word); });
}

constexpr const char *kValues[] = {"0", "1", "2", "4", "100", "1-1-1", "1:1:1:1"};

// True: a command of test mode or of the EEPROM, or the one that switches spectrum captures on. After such a command, a
// card may rightly serve no stations.
bool isFactoryKeyword(const std::string &keyword)
{
    return keyword.starts_with("ATE") || keyword.starts_with("efuse") || keyword == "bufferWriteBack" ||
           keyword == "Icap_WifiSpec_Switch";
}

std::vector<std::string> listTestedCommands()
{
    std::vector<std::string> all;
    for (const COMMAND_FILE *file : all_command_files())
        for (const PRIV_CMD_ENTRY &row : file->set)
            if (!isFactoryKeyword(row.keyword))
                all.push_back(row.keyword);
    return all;
}

} // namespace

// Tries the values of a command one after the other, until a check fails.
TEST(SweepSettings, StationsExchangeDataAfterEachSetCommand)
{
    const std::vector<std::string> all = listTestedCommands();
    runScenarioSweep(2 * all.size(), 12, [&](u64 moment) {
        const std::string &command = all[(moment - 1) / 2];
        const char *device = kDevices[moment % 2 ? 0 : 3];
        ServiceTestbed testbed;
        EXPECT_EQ("", testbed.findServiceFailures());
        for (const char *value : kValues) {
            const std::string wish = command + "=" + value;
            if (mayBlockStations(wish))
                continue;
            SCOPED_TRACE(device + (" " + wish));
            const bool done = testbed.set(device, wish) == 0;
            testbed.wait(1000);
            EXPECT_EQ("", testbed.findServiceFailures()) << (done ? "done" : "refused");
            if (done) {
                testbed.close(device);
                EXPECT_EQ(0, testbed.open(device));
                testbed.wait(2000);
                // the restart may have moved the band's other BSSs to another channel
                testbed.air.watcher.violations.clear();
                EXPECT_EQ("", testbed.findServiceFailures()) << "after a restart";
            }
            if (failed_since_fork())
                break;
        }
        testbed.qchip.firmware->refusals.clear();
    });
}

// Returns the profile's keys: the quoted names in the source files that read the profile. A placeholder for a number
// becomes 1.
std::set<std::string> readProfileKeys()
{
    namespace fs = std::filesystem;
    const fs::path embedded = fs::path(__FILE__).parent_path() / "../../ql_wifi/embedded";
    std::vector<fs::path> files = {embedded / "security/sec_profile.cpp"};
    for (const auto &entry : fs::directory_iterator(embedded / "common/profile"))
        if (entry.path().extension() == ".cpp")
            files.push_back(entry.path());
    static const std::regex quoted("\"([A-Z][A-Za-z0-9_%]+)\""), number("%d");
    std::set<std::string> all;
    for (const fs::path &path : files) {
        std::ifstream file(path);
        const std::string text{std::istreambuf_iterator<char>(file), {}};
        for (std::sregex_iterator at(text.begin(), text.end(), quoted), end; at != end; ++at)
            all.insert(std::regex_replace((*at)[1].str(), number, "1"));
    }
    return all;
}

TEST(SweepSettings, StationsExchangeDataWithEachProfileKey)
{
    std::vector<std::string> all;
    for (const std::string &key : readProfileKeys())
        for (const char *value : {"0", "1", "2", "4", "100"})
            if (const std::string line = key + "=" + value; !mayBlockStations(line))
                all.push_back(line + ";" + value + ";" + value + ";" + value);
    ASSERT_GT(all.size(), 1000u);
    runScenarioSweep(all.size(), 16, [&](u64 moment) {
        const std::string &line = all[moment - 1];
        SCOPED_TRACE(line);
        ServiceTestbed testbed(line + "\n");
        EXPECT_EQ("", testbed.findServiceFailures());
        for (const char *device : {"vn0", "vn3"}) {
            testbed.close(device);
            EXPECT_EQ(0, testbed.open(device)) << device;
        }
        EXPECT_EQ("", testbed.findServiceFailures()) << "after a restart";
        testbed.qchip.firmware->refusals.clear();
    });
}
