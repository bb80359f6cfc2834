// Random commands, restarts, scans and radar, with a client link that searches for its root access point. On a channel
// that may have radar, the radio may not send before the CAC has ended: not with 160 or 80+80 MHz, not with
// "DfsZeroWait=1", and not on the second band. RadarTestbed checks each frame.
#include "tests/fixtures/radar_testbed.h"
#include "tests/sweep/sweep.h"

#include "platform/air/root_ap.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

#include <random>

namespace {

constexpr bool has_two_bands(u64 seed) { return seed % 4 == 3; }

std::string makeProfile(u64 seed)
{
    const std::string link = seed % 3 ? "next door\n" : "nowhere\n";
    const std::string rules = "IEEE80211H=1\nDfsEnable=1\nRDRegion=FCC\nCountryRegion=1\nCountryRegionABand=7\n"
                              "WmmCapable=1\nHT_BW=1\n";
    if (has_two_bands(seed))
        return rules +
               "DBDC_MODE=1\nBssidNum=3\nSSID1=low\nSSID2=a\nSSID3=b\nWirelessMode=9;14;14\n"
               "Channel=6;52;52\nVHT_BW=1\nApCliEnable=1;1\nApCliWirelessMode=9;14\nApCliSsid=down;" +
               link;
    return rules +
           "BssidNum=2\nSSID1=a\nSSID2=b\nWirelessMode=14\nChannel=52\nVHT_BW=" + std::to_string(1 + seed / 2 % 3) +
           "\nVHT_Sec80_Channel=" + (seed / 5 % 2 ? "106" : "42") + "\nDfsZeroWait=" + std::to_string(seed / 7 % 2) +
           "\nApCliEnable=1\nApCliSsid=" + link;
}

class CacScenario : public RadarTestbed {
  public:
    explicit CacScenario(u64 seed)
        : RadarTestbed(makeProfile(seed), has_two_bands(seed), {.seed = seed}), band(has_two_bands(seed)),
          devices(band ? std::vector<std::string>{"vn1", "vn2", "apcli1", "vn0"}
                       : std::vector<std::string>{"vn0", "vn1", "apcli0"}),
          random(seed)
    {
        EXPECT_EQ(0, open("vn0")); // the other network devices exist once vn0 is up
        openAllInterfaces();
        waitSeconds(randomBelow(100));
    }

    void runRandomEvents(u32 steps)
    {
        while (steps--) {
            runRandomEvent();
            waitSeconds(randomBelow(3) ? 1 + randomBelow(5) : randomBelow(90));
        }
    }
    // Expects that a station can join each BSS on 5 GHz. A channel switch and its CAC may still be running, so there
    // are 200 attempts, each at least a second long.
    void expectBssesAcceptStations()
    {
        openAllInterfaces();
        for (std::size_t i = 0; i < 2; i++) {
            u32 tries = 0;
            while (!(beaconsAfterOneSecond() && station(devices[i]).join(i ? "b" : "a")) && ++tries < 200) {}
            EXPECT_LT(tries, 200u) << devices[i] << " " << event_log;
        }
        EXPECT_EQ("", wrong.substr(0, 300)) << event_log;
        air.watcher.violations.clear(); // this test is only about DFS
    }

  private:
    u32 randomBelow(u32 sides) { return u32(random() % sides); }
    bool isOpen(const std::string &device) { return kernel.device(device)->flags & kern::IFF_UP_; }
    void openAllInterfaces()
    {
        for (const std::string &device : devices)
            if (!isOpen(device)) {
                EXPECT_EQ(0, open(device)) << event_log;
            }
    }
    int logAndRunCommand(const std::string &device, const std::string &command)
    {
        event_log += device + ":" + command + " ";
        return set(device, command);
    }
    void pauseRadio(const std::string &device)
    {
        constexpr const char *pauses[][2] = {
            {"RadioOn=0", "RadioOn=1"}, {"ATE=ATESTART", "ATE=ATESTOP"}, {"Lp=1", "Lp=0"}};
        const auto &[off, on] = pauses[randomBelow(std::size(pauses))];
        if (logAndRunCommand(device, off) != 0) // refused, for example because the interface is down
            return;
        waitSeconds(randomBelow(2) ? 1 : 100);
        logAndRunCommand(device, on);
    }
    // Returns the channel of the running background CAC, or 0. The firmware's background channel alone doesn't show a
    // CAC, since a background scan sets it as well.
    u8 backgroundCacChannel()
    {
        const bool is_checked = pAd->Mlme.BgndScanMachine.CurrState == BGND_SCAN_STATE_ZERO_WAIT;
        return is_checked ? qchip.firmware->asked.background.channel : u8(0);
    }
    // Returns a random channel of the second 80 MHz segment if the radio uses 160 or 80+80 MHz. Otherwise returns the
    // control channel.
    u8 randomSecondSegmentChannel()
    {
        const auto &radio = qchip.state.bands[band];
        const int own = channel() - (channel() - 36) % 16 + 6;
        const int other = radio.central_channel2 ? radio.central_channel2 : 2 * radio.central_channel - own;
        return radio.bandwidth < 3 ? channel() : u8(other - 6 + 4 * int(randomBelow(4)));
    }
    void triggerRadarUnlessScanning(u8 where)
    {
        if (!where || pAd->ApScanRunning || qchip.state.bands[band].scanning)
            return;
        event_log += "radar:" + std::to_string(where) + " ";
        radar(where);
    }
    void changeRootAp()
    {
        // Channels that need no CAC. On a channel that needs a CAC, the beacons of this root access point would end the
        // driver's CAC early.
        constexpr u8 channels[] = {36, 44, 149, 157};
        if (randomBelow(2))
            return next_door.changeNetwork({.ssid = "next door", .bandwidth = u8(randomBelow(3))});
        next_door.scheduleChannelSwitch(channels[randomBelow(std::size(channels))]);
    }
    void openOrClose(const std::string &device)
    {
        event_log += device + (isOpen(device) ? ":down " : ":up ");
        if (isOpen(device))
            close(device);
        else
            open(device);
    }
    void runRandomEvent()
    {
        constexpr const char *commands[] = {
            "Channel=36",       "Channel=52",       "Channel=60",     "Channel=64",      "Channel=100", "Channel=112",
            "Channel=116",      "Channel=132",      "Channel=149",    "HtBw=0",          "HtBw=1",      "VhtBw=0",
            "VhtBw=1",          "VhtBw=2",          "VhtBw=3",        "HtExtcha=0",      "HtExtcha=1",  "HtTxStream=1",
            "AutoChannelSel=1", "AutoChannelSel=2", "WirelessMode=8", "WirelessMode=14", "bgndscan=1",  "bgndscan=3",
            "AutoChannelSel=3", "AP2040Rescan=1",   "SiteSurvey="};
        const std::string &device = devices[randomBelow(u32(devices.size()))];
        switch (randomBelow(13)) {
        case 0:
            return triggerRadarUnlessScanning(channel());
        case 1:
            return triggerRadarUnlessScanning(backgroundCacChannel());
        case 2:
            return triggerRadarUnlessScanning(randomSecondSegmentChannel());
        case 3:
            return pauseRadio(device);
        case 4:
            return openOrClose(device);
        case 5:
            return changeRootAp();
        case 6:
            logAndRunCommand(device, randomBelow(2) ? "CountryRegionABand=0" : "CountryRegionABand=7");
            return;
        default:
            // the first three devices are on 5 GHz
            logAndRunCommand(devices[randomBelow(3)], commands[randomBelow(std::size(commands))]);
        }
    }

    const u32 band;
    const std::vector<std::string> devices;
    std::mt19937_64 random;
    std::string event_log;
    air::RootAp next_door{air, {2, 0, 0, 0, 0, 9}, 36, {.ssid = "next door", .bandwidth = 2}};
};

} // namespace

TEST(Sweep, NoTransmissionWithoutCac)
{
    runScenarioSweep(10'000, 20, [](u64 seed) {
        CacScenario testbed(seed);
        testbed.runRandomEvents(12);
        testbed.expectBssesAcceptStations();
    });
}
