// Two networks on each band, any of them open or closed, and every command for one band while the other one is watched.
#include "tests/fixtures/house.h"
#include "tests/sweep/sweep.h"

#include "ql_wifi/embedded/common/commands/priv_cmd.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"

#include <gtest/gtest.h>

#include <set>
#include <sstream>

namespace {

constexpr u32 NETWORKS = 4;
constexpr const char *kDevices[NETWORKS] = {"vn0", "vn1", "vn2", "vn3"}; // two on 2.4 GHz, two on 5 GHz
constexpr u32 band_of(u32 network) { return network / 2; }

// Of the whole card, by their nature, as are tests of the factory.
const std::set<std::string> kOfTheCard = {
    "Lp",          "SER", "WirelessMode", "MBSSWirelessMode", // 1: off to 2.4 GHz
    "PartialScan",                                            // goes on
};

struct TwoRadios : House {
    explicit TwoRadios(u64 open_ones)
        : House(
              "BssidNum=4\nDBDC_MODE=1\nWirelessMode=9;9;14;14\nChannel=6;6;36;36\nSSID1=a\nSSID2=b\nSSID3=c\nSSID4=d\n"
              "HT_BW=1\nVHT_BW=1\nHT_BSSCoexistence=0\nIEEE80211H=0\n")
    {
        for (const char *device : kDevices)
            EXPECT_EQ(0, open(device));
        for (u32 i = NETWORKS; i-- > 0;)
            if (!(open_ones >> i & 1)) {
                EXPECT_EQ(0, close(kDevices[i]));
            }
        wait(2500);
    }

    // What its owner set and its stations see.
    std::string look(u32 band)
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

void every_command(u64 open_ones)
{
    TwoRadios house(open_ones);
    std::set<std::string> meddlers;
    for (const COMMAND_FILE *file : all_commands())
        for (const PRIV_CMD_ENTRY &row : file->set)
            for (const u32 network : {0u, 3u}) {
                const u32 other = !band_of(network);
                const std::string command = row.keyword;
                if (kOfTheCard.contains(command) || command.starts_with("efuse") || command.starts_with("ATE"))
                    continue;
                const std::string before = house.look(other);
                house.set(kDevices[network], command + "=1");
                house.wait(100);
                for (u32 i = 0; i < 200 && house.pAd->ApScanRunning; i++)
                    house.wait(100);
                if (const std::string after = house.look(other); after != before) {
                    meddlers.insert(command);
                    std::cout << kDevices[network] << ' ' << command << "\n  " << before << "\n  " << after << '\n';
                }
            }
    EXPECT_EQ(std::set<std::string>{}, meddlers) << "open: " << open_ones;
    house.qchip.firmware->refusals.clear();
    house.air.watcher.complaints.clear();
}

} // namespace

TEST(SweepTwoRadios, NoCommandForOneBandChangesTheOther) { sweep(15, 3, every_command); }
