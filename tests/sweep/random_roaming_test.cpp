// Stations join, send, roam, doze and leave at random on both bands, while frames are lost, delayed and duplicated. No
// station may receive a frame that is not for it, each station must be able to join, and nothing may leak.
#include "tests/fixtures/child_process.h"
#include "tests/fixtures/random_testbed.h"
#include "tests/sweep/sweep.h"

#include <gtest/gtest.h>

namespace {

constexpr u32 kStations = 12, kActions = 600;

class RandomScenario : public RandomTestbed {
  public:
    explicit RandomScenario(u64 seed)
        : RandomTestbed(seed,
                        "BssidNum=5\nDBDC_MODE=1\nWirelessMode=9;9;14;14;14\nChannel=6;6;36;36;36\n"
                        "SSID1=open\nSSID2=safe\nSSID3=safe\nSSID4=mixed\nSSID5=office\n"
                        "AuthMode=OPEN;WPA2PSK;WPA2PSK;WPAPSKWPA2PSK;WPA2\nEncrypType=NONE;AES;AES;TKIPAES;AES\n"
                        "WPAPSK2=open sesame\nWPAPSK3=open sesame\nWPAPSK4=open barley\nAPSDCapable=1;1;1;1;1\n"
                        "PMFMFPC=0;1;0;0;0\nStationKeepAlive=2;0;3;2;0\nRekeyMethod=TIME\nRekeyInterval=10\n",
                        {{"vn0", "open", ""},
                         {"vn1", "safe", "open sesame"},
                         {"vn2", "safe", "open sesame"},
                         {"vn3", "mixed", "open barley", true},
                         {"vn4", "office", "", false, true}},
                        1)
    {
        for (u32 i = 0; i < kStations; i++) {
            Station &station = this->station("guest " + std::to_string(i));
            station.behaviour.wmm = i % 4 != 1;
            station.behaviour.uapsd = i % 4 == 2 ? i % 8 == 2 ? 0xF : 0x23 : 0;
            if (i % 4 == 3)
                station.behaviour.ht = station.behaviour.vht = {};
            guests.push_back({station});
        }
    }

  private:
    void runRandomEvents() override
    {
        setImpairmentsEnabled(true);
        for (u32 i = 0; i < kActions && !failed_since_fork(); i++) {
            waitAndCheck(randomBelow(10) ? randomBelow(50) : randomBelow(2000));
            runRandomAction(randomStation());
        }
    }

    void runRandomAction(ScenarioStation &sta)
    {
        Station &station = sta.station;
        switch (const u32 what = randomBelow(100)) {
        case 0 ... 9:
            return joinNetwork(sta, randomBelow(u32(networks.size())));
        case 10 ... 11:
            return sta.wants = false, station.leave();
        case 12 ... 13:
            return sta.wants = false, station.deauthenticate();
        case 14 ... 15:
            return sta.wants = false, station.leaveSilently();
        case 16 ... 19:
            return roamBetweenSafeNetworks(sta);
        case 20 ... 27:
            return station.joined() ? togglePowerSave(station) : void();
        case 28:
            return toggleNetwork(randomBelow(u32(networks.size())));
        case 29 ... 32:
            return restartFourWayHandshake(sta);
        default:
            return sendTexts(sta, what % 4, randomBelow(8) ? 1 : 20);
        }
    }

    void roamBetweenSafeNetworks(ScenarioStation &sta)
    {
        if (sta.at == 1 || sta.at == 2)
            RandomTestbed::roam(sta, 3 - sta.at);
    }
};

} // namespace

TEST(Sweep, StationsRejoinAfterRandomRoamingWithFrameLoss)
{
    runScenarioSweep(1000, 4, [](u64 seed) { RandomScenario(seed).runScenario(); });
}
