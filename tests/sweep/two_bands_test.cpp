// Runs private commands on each band. The settings of the other band must stay the same, also after the other band
// restarts. Each band has two BSSs and a client link, and the test runs with any combination of BSSs up or down.
// Commands of test mode and those in kCardWideCommands are left out.
#include "tests/fixtures/testbed.h"
#include "tests/sweep/sweep.h"

#include "ql_wifi/embedded/common/commands/priv_cmd.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"

#include <gtest/gtest.h>

#include <set>
#include <sstream>

namespace {

constexpr u32 NETWORKS = 4;
constexpr u64 kBssCombinations = 15; // combinations of BSSs that are up: at least one of the four
// vn0 and vn1 are on 2.4 GHz, vn2 and vn3 on 5 GHz
constexpr const char *kDevices[NETWORKS] = {"vn0", "vn1", "vn2", "vn3"};
constexpr u32 band_of(u32 network) { return network / 2; }
// interfaces of each band that receive the commands
constexpr const char *kCommandDevices[2][2] = {{"vn0", "apcli0"}, {"vn3", "apcli1"}};
constexpr const char *kValues[] = {"1", "0", "2", "40"};

// Commands that by design affect more than the band of their interface. The same is true of commands of test mode,
// which expectCommandsKeepOtherBand() skips by their names.
const std::set<std::string> kCardWideCommands = {
    "Lp",
    "SER",
    "WirelessMode", // may move the interface to the other band
    "MBSSWirelessMode",
    "ApCliWirelessMode",
    "PartialScan",   // the scan continues after the command
    "CountryRegion", // sets the region of 2.4 GHz, on any interface
    "ShortSlot",     // the card has one switch for both bands
    "DfsNOPClean",   // ends non-occupancy periods of 5 GHz, on any interface
};

struct TwoBandTestbed : Testbed {
    explicit TwoBandTestbed(u64 up_bss_mask)
        : Testbed(
              "BssidNum=4\nDBDC_MODE=1\nWirelessMode=9;9;14;14\nChannel=6;6;36;36\nSSID1=a\nSSID2=b\nSSID3=c\nSSID4=d\n"
              "HT_BW=1\nVHT_BW=1\nHT_BSSCoexistence=0\nIEEE80211H=0\nApCliEnable=1;1\nApCliSsid=low;"
              "high\nApCliWirelessMode=9;14\n")
    {
        for (const char *device : kDevices)
            EXPECT_EQ(0, open(device));
        for (u32 i = NETWORKS; i-- > 0;)
            if (!(up_bss_mask >> i & 1)) {
                EXPECT_EQ(0, close(kDevices[i]));
            }
        for (const char *link : {"apcli0", "apcli1"})
            EXPECT_EQ(0, open(link));
        wait(2500);
    }

    // Waits for the end of a scan, during which the radio is on other channels.
    void waitForScanEnd()
    {
        wait(100);
        for (u32 i = 0; i < 200 && pAd->ApScanRunning; i++)
            wait(100);
    }
    void restartBand(u32 band)
    {
        set(kDevices[2 * band], std::string("SSID=") + (band ? "c" : "a"));
        waitForScanEnd();
    }

    // Returns the band's settings that its administrator or its stations notice, as text.
    std::string describeBandState(u32 band)
    {
        std::ostringstream all;
        const chip::Band &radio = qchip.state.bands[band];
        const chip::Asked::Band &asked = qchip.firmware->asked.bands[band];
        all << "channel " << +radio.control_channel << " centre " << +radio.central_channel << " width "
            << +radio.bandwidth << " slot " << +asked.slot_time << " drop " << +asked.channel.power_drop << " rts";
        for (const u8 byte : asked.rts)
            all << ' ' << +byte;
        all << " protection";
        for (const u8 byte : asked.protection)
            all << ' ' << +byte;
        all << " power " << pAd->CommonCfg.TxPowerPercentage[band] << " scs " << +pAd->SCSCtrl[band].SCSEnable
            << " choice " << pAd->ApCfg.ACSCheckTime[band] << " state "
            << +pAd->pHdevCfg->PhyCtrl[band].RadioCtrl.CurStat;
        for (u32 i = 0; i < NETWORKS; i++) {
            const WDEV &wdev = pAd->ApCfg.MBSSID[i].wdev;
            const chip::Asked::Beacon &beacon = qchip.firmware->asked.beacons[wdev.OmacIdx];
            if (band_of(i) == band)
                all << ' ' << kDevices[i] << " mode " << +wdev.PhyMode << " channel " << +wdev.channel << " beacons "
                    << (HcIsRadioAcq(&wdev) && beacon.enabled);
        }
        return all.str();
    }
};

void expectCommandsKeepOtherBand(u64 moment)
{
    const u64 up_bss_mask = 1 + (moment - 1) % kBssCombinations;
    const std::string value = kValues[(moment - 1) / kBssCombinations];
    TwoBandTestbed testbed(up_bss_mask);
    std::set<std::string> commands_with_side_effects;
    for (const COMMAND_FILE *file : all_command_files())
        for (const PRIV_CMD_ENTRY &row : file->set)
            for (u32 band = 0; band < 2; band++) {
                const std::string command = row.keyword;
                if (kCardWideCommands.contains(command) || command.starts_with("efuse") || command.starts_with("ATE"))
                    continue;
                // applies settings that earlier commands have stored for this band, so that they don't count as changes
                // below
                testbed.restartBand(!band);
                const std::string before = testbed.describeBandState(!band);
                const auto compare = [&](const char *when) {
                    if (const std::string after = testbed.describeBandState(!band); after != before) {
                        commands_with_side_effects.insert(command);
                        std::cout << command << '=' << value << " for band " << band << when << "\n  " << before
                                  << "\n  " << after << '\n';
                    }
                };
                for (const char *device : kCommandDevices[band]) {
                    testbed.set(device, command + '=' + value);
                    testbed.wait(100);
                }
                testbed.waitForScanEnd();
                compare("");
                testbed.restartBand(!band);
                compare(", and a restart");
            }
    EXPECT_EQ(std::set<std::string>{}, commands_with_side_effects) << "open: " << up_bss_mask << ", value " << value;
    testbed.qchip.firmware->refusals.clear();
    testbed.air.watcher.violations.clear();
}

} // namespace

TEST(SweepBands, CommandForOneBandLeavesTheOtherUnchanged)
{
    runScenarioSweep(kBssCombinations * std::size(kValues), 3, expectCommandsKeepOtherBand);
}
