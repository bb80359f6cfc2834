// A scan takes the radio off the channel of its BSS. Whatever fault occurs meanwhile, the radio must return: chip,
// beacons and the driver's records must name the same channel, the station must be connected, and the next scan must
// work.
#include "tests/fixtures/testbed.h"
#include "tests/sweep/sweep.h"

#include "platform/air/access_point.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

#include <tuple>

namespace {

constexpr u64 SECOND = 1'000'000;

struct ScanCase {
    const char *profile, *command;
    u8 neighbour; // channel of the neighbouring access point
    bool chooses = false, joined = true;
};

// Country regions with few channels, so that the scans are short: each visits a first channel, some between, and a last
// one.
constexpr const char *ON_2G = "WirelessMode=9\nChannel=5\nCountryRegion=6\nHT_BW=1\nHT_BSSCoexistence=0\n";
constexpr const char *ON_5G = "WirelessMode=14\nChannel=44\nCountryRegionABand=6\nHT_BW=1\nVHT_BW=1\n";

constexpr const char *WITH_RADAR =
    "WirelessMode=14\nChannel=60\nCountryRegionABand=8\nIEEE80211H=1\nDfsEnable=1\nHT_BW=1\nVHT_BW=0\n";

constexpr ScanCase kScanCases[] = {
    {ON_2G, "SiteSurvey=", 9},
    {ON_2G, "SiteSurvey=next door", 9, false, false},
    {ON_5G, "SiteSurvey=", 36, false, false},
    {ON_5G, "SiteSurvey=next door", 36},
    {WITH_RADAR, "SiteSurvey=", 52},
};
constexpr ScanCase kAutoChannelCases[] = {
    {ON_2G, "AutoChannelSel=1", 5, true},
    {ON_5G, "AutoChannelSel=2", 44, true, false},
    {ON_2G, "AutoChannelSel=3", 5, true, false},
    {ON_5G, "AutoChannelSel=3", 44, true},
};

constexpr chip::ReplyQuirk kReplyQuirks[] = {
    {.times = 1, .mute = true},              // carried out, but without a reply
    {.times = 1, .mute = true, .status = 1}, // lost: neither carried out nor answered
    {.times = 1, .status = 1},               // refused
    {.times = 1, .late_us = 6 * SECOND},
};

class ScanScenario : public Testbed {
  public:
    explicit ScanScenario(const ScanCase &its_scan_case)
        : Testbed("SSID=ci\n" + std::string(its_scan_case.profile)), scan_case(its_scan_case)
    {
        air.tap = [this](const air::Frame &frame) {
            if (frame.kind() == air::BEACON && frame.address(2) == stack("vn0").address())
                beacons[frame.channel]++;
        };
        EXPECT_EQ(0, open("vn0"));
        // on a channel that may have radar, a CAC comes first
        kernel.runUntil([this] { return !beacons.empty(); }, 80 * SECOND);
        EXPECT_TRUE(!scan_case.joined || phone.join("ci"));
        wait(1000);
        before = radioChannelAndWidth();
        qchip.firmware->watcher = [this](const chip::Command &command) { countCommandAndInjectFault(command); };
    }

    bool startScan()
    {
        kernel.faults = {};
        visits = commands = 0;
        return set("vn0", scan_case.command) == 0;
    }
    void failNthAllocation(u64 n) { kernel.faults.allocation = n; }
    void setNthCommandQuirk(u64 n, const chip::ReplyQuirk &how)
    {
        commands_until_fault = n;
        manner = how;
    }

    // Waits until the BSS sends beacons again, and a moment longer: automatic channel selection is followed by a
    // channel switch.
    void waitForBeacons()
    {
        wait(50);
        beacons.clear();
        kernel.runUntil([this] { return !beacons.empty(); }, 20 * SECOND);
        wait(scan_case.chooses ? 1000 : 300);
    }

    void expectBssBackOnItsChannel()
    {
        const WDEV &wdev = pAd->ApCfg.MBSSID[0].wdev;
        const chip::Band &band = qchip.state.bands[0];
        beacons.clear();
        wait(1000);
        EXPECT_EQ(1, beacons.size());
        EXPECT_LE(9, beacons[wdev.channel]) << "on channel " << int(wdev.channel);
        EXPECT_EQ(wdev.channel, band.control_channel);
        EXPECT_EQ(pAd->TunedChannel[0], band.central_channel);
        EXPECT_FALSE(band.scanning);
        EXPECT_FALSE(pAd->ApScanRunning);
        EXPECT_TRUE(scan_case.chooses || before == radioChannelAndWidth());
    }

    void expectStationConnected()
    {
        const bool stays = scan_case.joined && !scan_case.chooses;
        EXPECT_TRUE(stays ? phone.joined() : phone.join("ci")) << "farewell " << phone.deauth;
        Stack lan = stack("vn0");
        phone.receivedMessages();
        lan.receivedMessages();
        lan.send(phone.address(), "down");
        phone.sendMessage(lan.address(), "up");
        EXPECT_EQ(Texts{"down"}, phone.receivedMessages());
        EXPECT_EQ(Texts{"up"}, lan.receivedMessages());
    }

    void expectNeighbourFound()
    {
        EXPECT_EQ(0, set("vn0", "SiteSurvey="));
        wait(3000);
        EXPECT_EQ(1, pAd->ScanTab.BssNr);
        expectBssBackOnItsChannel();
    }

    u64 visits = 0, commands = 0; // off-channel periods, and commands that need a reply, since startScan()

  private:
    std::tuple<u8, u8, u8> radioChannelAndWidth() const
    {
        const chip::Band &band = qchip.state.bands[0];
        return {band.control_channel, band.central_channel, band.bandwidth};
    }
    void countCommandAndInjectFault(const chip::Command &command)
    {
        constexpr u8 channel_switch = 0x08, scan_visit = 9;
        visits += command.ext == channel_switch && command.byte(5) == scan_visit;
        commands += command.waits();
        if (command.waits() && commands_until_fault && --commands_until_fault == 0)
            qchip.firmware->setReplyQuirk(command.cid, command.ext, manner);
    }

    const ScanCase &scan_case;
    Station &phone = station("phone");
    air::AccessPoint neighbour{air, scan_case.neighbour,
                               air::makeBeacon({0x02, 0xAA, 0, 0, 0, 1}, "next door", scan_case.neighbour)};
    std::map<u8, u32> beacons;
    u64 commands_until_fault = 0;
    chip::ReplyQuirk manner{};
    std::tuple<u8, u8, u8> before;
};

struct Moments {
    u64 allocations, commands;
    u64 all() const { return allocations + commands * std::size(kReplyQuirks); }
};

Moments countFaultMoments(const ScanCase &scan_case)
{
    ScanScenario scan_scenario(scan_case);
    EXPECT_TRUE(scan_scenario.startScan());
    scan_scenario.waitForBeacons();
    return {scan_scenario.kernel.faults.allocations, scan_scenario.commands};
}

void expectBssRecoversFromScanFault(const ScanCase &scan_case, const Moments &moments, u64 moment)
{
    ScanScenario scan_scenario(scan_case);
    std::string what = std::string(scan_case.command) + " on " + (scan_case.profile == ON_2G ? "2.4" : "5") + " GHz, ";
    if (moment <= moments.allocations) {
        what += "allocation " + std::to_string(moment);
        scan_scenario.failNthAllocation(moment);
    } else {
        const u64 n = moment - moments.allocations - 1, kinds = std::size(kReplyQuirks);
        what += "command " + std::to_string(n / kinds + 1) + " in manner " + std::to_string(n % kinds);
        scan_scenario.setNthCommandQuirk(n / kinds + 1, kReplyQuirks[n % kinds]);
    }
    SCOPED_TRACE(what);
    const bool begun = scan_scenario.startScan();
    scan_scenario.wait(20'000); // long enough for a command whose reply never comes
    EXPECT_TRUE(!begun || scan_scenario.visits) << "it was said to have begun";
    scan_scenario.kernel.faults = {};
    scan_scenario.qchip.violations.clear(); // violations that followed from the fault
    scan_scenario.qchip.firmware->refusals.clear();
    if (scan_case.chooses) // the driver notices a failed channel switch only after some seconds
        scan_scenario.air.watcher.violations.clear();
    scan_scenario.expectBssBackOnItsChannel();
    scan_scenario.expectStationConnected();
    scan_scenario.expectNeighbourFound();
}

void sweepScanCases(std::span<const ScanCase> scenes, u64 some)
{
    std::vector<Moments> moments;
    u64 all = 0;
    for (const ScanCase &scan_case : scenes)
        all += moments.emplace_back(countFaultMoments(scan_case)).all();
    runScenarioSweep(all, some, [&](u64 moment) {
        std::size_t i = 0;
        for (; i + 1 < scenes.size() && moment > moments[i].all(); i++)
            moment -= moments[i].all();
        expectBssRecoversFromScanFault(scenes[i], moments[i], moment);
    });
}

} // namespace

TEST(Sweep, BssBeaconsAgainAfterAScanWithAFault) { sweepScanCases(kScanCases, 10); }
TEST(Sweep, BssBeaconsAgainAfterAutoChannelWithAFault) { sweepScanCases(kAutoChannelCases, 8); }
