// Commands change the channel, the width and the modes of a running access point. Afterwards radio, driver and stations
// must agree, and stations can exchange data. air.watcher reports each beacon that does not match the radio.
#include "tests/fixtures/testbed.h"

#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"

#include <gtest/gtest.h>

namespace {

constexpr const char *kCommands[] = {
    "Channel=1",
    "Channel=6",
    "Channel=11",
    "Channel=36",
    "Channel=44",
    "Channel=161",
    "Channel=149",
    "HtBw=0",
    "HtBw=1",
    "HtExtcha=0",
    "HtExtcha=1",
    "VhtBw=0",
    "VhtBw=1",
    "VhtBw=2",
    "HtGi=0",
    "HtGi=1",
    "WirelessMode=9",
    "WirelessMode=1",
    "WirelessMode=14",
    "WirelessMode=2",
    "HtBssCoex=0",
    "TxPower=50",
    "ShortSlot=0",
    "ShortSlot=1",
    "HtMcs=3",
    "HtMcs=33",
    "HtTxStream=1",
    "RadioOn=0,RadioOn=1",
    "IEEE80211H=0",
    "IEEE80211H=1",
    "BeaconPeriod=100",
    "BeaconPeriod=200",
    "DtimPeriod=2",
    "BGProtection=1",
    "HtProtect=1",
    "CountryRegion=1",
    "CountryRegionABand=1",
    "CountryRegionABand=7",
    "VhtStbc=1",
    "HtAmsdu=1",
    "GreenAP=1",
    "GreenAP=0",
};

const std::string kProfiles[] = {
    "WirelessMode=9\nChannel=6\n", "DBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nHT_BW=1\nVHT_BW=1\n",
    "WirelessMode=14\nChannel=36\nHT_BW=1\nVHT_BW=1\nIEEE80211H=1\n", // a CSA announces channel switches
};

struct StationOfBss {
    Station *station;
    std::string network, device;
};

std::string joinBssAndExchangeData(Testbed &testbed, const StationOfBss &sta, bool again = true)
{
    Station &station = *sta.station;
    if (!station.joined() && !station.join(sta.network, 20'000))
        return "can't join, " + std::to_string(station.status);
    Stack stack = testbed.stack(sta.device);
    stack.receivedMessages();
    station.receivedMessages();
    station.sendMessage(stack.address(), "up");
    stack.send(station.address(), "down");
    testbed.wait(20);
    const bool up = stack.receivedMessages() == Texts{"up"}, down = station.receivedMessages() == Texts{"down"};
    if (up && down)
        return "";
    // The station may have missed that its access point has changed channel or restarted: it scans and joins again.
    if (again) {
        station.leaveSilently();
        return joinBssAndExchangeData(testbed, sta, false);
    }
    return up ? "hears nothing" : "is not heard";
}

} // namespace

TEST(ApReconfiguration, StationsReconnectAfterRandomCommands)
{
    constexpr u32 steps = 25;
    for (u32 seed = 1; seed <= 9; seed++) {
        Testbed testbed("BssidNum=2\nCountryRegionABand=7\nSSID1=two\nSSID2=five\n" +
                        kProfiles[seed % std::size(kProfiles)]);
        ASSERT_EQ(0, testbed.open("vn0"));
        ASSERT_EQ(0, testbed.open("vn1"));
        const StationOfBss stations[] = {{&testbed.station("phone"), "two", "vn0"},
                                         {&testbed.station("tablet"), "five", "vn1"}};
        std::mt19937 random(seed);
        std::string story;
        for (u32 i = 0; i < steps; i++) {
            const char *command = kCommands[random() % std::size(kCommands)];
            const char *device = random() % 2 ? "vn0" : "vn1";
            const int result = testbed.set(device, command);
            story += std::string(device) + " " + command + (result ? " refused\n" : "\n");
            // In half of the cases, the next command follows within 1.2 s, perhaps before this command has taken full
            // effect.
            if (random() % 2) {
                const u64 ms = random() % 1200;
                story += "after " + std::to_string(ms) + " ms ";
                testbed.wait(ms);
                continue;
            }
            testbed.wait(3000);
            for (const StationOfBss &sta : stations)
                ASSERT_EQ("", joinBssAndExchangeData(testbed, sta)) << sta.station->name() << ", seed " << seed << "\n"
                                                                    << story;
            ASSERT_EQ(std::vector<std::string>{}, testbed.air.watcher.violations) << "seed " << seed << "\n" << story;
        }
    }
}

namespace {

struct Change {
    const char *device, *commands, *ends_at;
};

// Returns for each BSS the radio's "channel/centre/width", then the modes and the width of the BSS itself: "11/9/40
// bgn20".
std::string describeRadioAndModes(Testbed &testbed)
{
    constexpr const char *widths[] = {"20", "40", "80"}, *names[] = {"a", "b", "g", "n", "n", "ac"};
    std::string text;
    for (u32 bss = 0; bss < 2; bss++) {
        const WDEV &wdev = testbed.pAd->ApCfg.MBSSID[bss].wdev;
        const chip::Band &band = testbed.qchip.state.bands[HcGetBandByWdev(&wdev)];
        text += (bss ? ", " : "") + std::to_string(band.control_channel) + "/" + std::to_string(band.central_channel) +
                "/" + widths[band.bandwidth] + " ";
        for (u32 mode = 0; mode < std::size(names); mode++)
            text += wdev.PhyMode >> mode & 1 ? names[mode] : "";
        text += widths[wlan_operate_get_bw(&wdev)];
        if (wdev.channel != band.control_channel)
            text += " known as " + std::to_string(wdev.channel);
    }
    return text;
}

} // namespace

// After each change, radio and driver have the requested values, and both stations exchange data again.
TEST(ApReconfiguration, CommandsSetChannelWidthAndModeOfTheRadio)
{
    const struct {
        std::string profile;
        std::vector<Change> changes;
    } houses[] = {
        {"WirelessMode=9\nChannel=6\nHT_BW=0\nHT_BSSCoexistence=0\n",
         {{"vn0", "Channel=11", "11/11/20 bgn20, 11/11/20 bgn20"},
          {"vn0", "HtBw=1,HtExtcha=0", "11/9/40 bgn40, 11/9/40 bgn20"},
          {"vn1", "HtBw=1", "11/9/40 bgn40, 11/9/40 bgn40"},
          {"vn0", "WirelessMode=0", "11/9/40 bg20, 11/9/40 bgn40"},
          {"vn1", "Channel=1", "1/3/40 bg20, 1/3/40 bgn40"},
          {"vn1", "HtBw=0", "1/1/20 bg20, 1/1/20 bgn20"},
          {"vn0", "WirelessMode=14", "36/42/80 anac80, 36/42/80 anac20"}}},
        {"DBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nHT_BW=1\nVHT_BW=1\nHT_BSSCoexistence=0\n",
         {{"vn0", "Channel=11", "11/9/40 bgn40, 36/42/80 anac80"},
          {"vn1", "Channel=149", "11/9/40 bgn40, 149/155/80 anac80"},
          {"vn1", "VhtBw=0", "11/9/40 bgn40, 149/151/40 anac40"},
          {"vn0", "HtBw=0", "11/11/20 bgn20, 149/151/40 anac40"},
          {"vn1", "HtBw=0", "11/11/20 bgn20, 149/149/20 anac20"},
          {"vn1", "HtBw=1,VhtBw=1", "11/11/20 bgn20, 149/155/80 anac80"},
          {"vn1", "WirelessMode=8,HtTxStream=1", "11/11/20 bgn20, 149/151/40 an40"}}},
        // Here, a CSA announces each channel switch. The commands behind a comma run during this announcement.
        {"WirelessMode=14\nChannel=36\nHT_BW=1\nVHT_BW=1\nIEEE80211H=1\n",
         {{"vn0", "Channel=149", "149/155/80 anac80, 149/155/80 anac80"},
          {"vn0", "Channel=44,VhtBw=0", "44/42/80 anac40, 44/42/80 anac80"},
          {"vn1", "Channel=161,HtTxStream=1", "161/155/80 anac40, 161/155/80 anac80"},
          {"vn1", "Channel=36,SSID=five", "36/42/80 anac40, 36/42/80 anac80"},
          {"vn0", "Channel=48,WirelessMode=8", "48/42/80 an40, 48/42/80 anac80"},
          {"vn1", "Channel=149,RadioOn=0,RadioOn=1", "149/155/80 an40, 149/155/80 anac80"},
          {"vn0", "Channel=36,IEEE80211H=0", "36/42/80 an40, 36/42/80 anac80"}}},
    };
    for (const auto &h : houses) {
        Testbed testbed("BssidNum=2\nCountryRegion=1\nCountryRegionABand=7\nSSID1=two\nSSID2=five\n" + h.profile);
        ASSERT_EQ(0, testbed.open("vn0"));
        ASSERT_EQ(0, testbed.open("vn1"));
        const StationOfBss stations[] = {{&testbed.station("phone"), "two", "vn0"},
                                         {&testbed.station("tablet"), "five", "vn1"}};
        for (const StationOfBss &sta : stations)
            ASSERT_EQ("", joinBssAndExchangeData(testbed, sta));
        for (const Change &c : h.changes) {
            EXPECT_EQ(0, testbed.set(c.device, c.commands)) << c.commands;
            testbed.wait(3000);
            EXPECT_EQ(c.ends_at, describeRadioAndModes(testbed)) << c.device << " " << c.commands;
            for (const StationOfBss &sta : stations)
                EXPECT_EQ("", joinBssAndExchangeData(testbed, sta)) << sta.station->name() << " after " << c.commands;
            EXPECT_EQ(std::vector<std::string>{}, testbed.air.watcher.violations) << c.commands;
            testbed.air.watcher.violations.clear();
        }
    }
}
