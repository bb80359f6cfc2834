// An access point with "DfsZeroWait=1" whose owner can't make up his mind, and radar. Nobody sends where nobody
// listened.
#include "tests/fixtures/radar_house.h"
#include "tests/sweep/sweep.h"

#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

#include <random>

namespace {

class Undecided : public RadarHouse {
  public:
    explicit Undecided(u64 seed)
        : RadarHouse("BssidNum=" + std::to_string(seed % 2 + 1) +
                         "\nSSID1=a\nSSID2=b\nWirelessMode=14\nIEEE80211H=1\nDfsEnable=1\nDfsZeroWait=1\nRDRegion=FCC\n"
                         "CountryRegion=1\nCountryRegionABand=7\nWmmCapable=1\nHT_BW=1\nVHT_BW=1\nChannel=52\n",
                     0, {.seed = seed}),
          devices{seed % 2 ? std::vector<std::string>{"vn0", "vn1"} : std::vector<std::string>{"vn0"}}, random(seed)
    {
        openAll();
        pass(roll(100));
    }

    void live(u32 steps)
    {
        while (steps--) {
            happen();
            pass(roll(3) ? 1 + roll(5) : roll(90));
        }
    }
    // In a minute or two: it may be about to move once more.
    void serveAll()
    {
        openAll();
        for (std::size_t i = 0; i < devices.size(); i++) {
            u32 tries = 0;
            while (!(serves() && station(devices[i]).join(i ? "b" : "a")) && ++tries < 150) {}
            EXPECT_LT(tries, 150u) << devices[i] << " " << story;
        }
        EXPECT_EQ("", wrong.substr(0, 300)) << story;
        air.watcher.complaints.clear(); // they say the same
    }

  private:
    u32 roll(u32 sides) { return u32(random() % sides); }
    bool isOpen(const std::string &device) { return kernel.device(device)->flags & kern::IFF_UP_; }
    void openAll()
    {
        for (const std::string &device : devices)
            if (!isOpen(device)) {
                EXPECT_EQ(0, open(device)) << story;
            }
    }
    int type(const std::string &device, const std::string &command)
    {
        story += device + ":" + command + " ";
        return set(device, command);
    }
    void pause(const std::string &device)
    {
        constexpr const char *pauses[][2] = {
            {"RadioOn=0", "RadioOn=1"}, {"ATE=ATESTART", "ATE=ATESTOP"}, {"Lp=1", "Lp=0"}};
        const auto &[off, on] = pauses[roll(std::size(pauses))];
        if (type(device, off) != 0) // it is closed
            return;
        wait(roll(2) ? 1000 : 100'000); // nobody listens
        type(device, on);
    }
    u8 checked() // 0: none is, but a scan may visit some
    {
        const bool is_checked = pAd->Mlme.BgndScanMachine.CurrState == BGND_SCAN_STATE_ZERO_WAIT;
        return is_checked ? qchip.firmware->asked.background.channel : u8(0);
    }
    void strike(u8 where)
    {
        if (!where || pAd->ApScanRunning)
            return;
        story += "radar:" + std::to_string(where) + " ";
        radar(where);
    }
    void openOrClose(const std::string &device)
    {
        story += device + (isOpen(device) ? ":down " : ":up ");
        if (isOpen(device))
            close(device);
        else
            open(device);
    }
    void happen()
    {
        constexpr const char *commands[] = {
            "Channel=36",       "Channel=52",       "Channel=60",       "Channel=100", "Channel=116", "Channel=132",
            "Channel=149",      "HtBw=0",           "HtBw=1",           "VhtBw=0",     "VhtBw=1",     "HtTxStream=1",
            "AutoChannelSel=1", "AutoChannelSel=2", "AutoChannelSel=3", "SiteSurvey=", "bgndscan=1",  "bgndscan=3"};
        const std::string &device = devices[roll(u32(devices.size()))];
        switch (roll(10)) {
        case 0:
            return strike(channel());
        case 1:
            return strike(checked());
        case 2:
            return pause(device);
        case 3:
            return openOrClose(device);
        default:
            type(device, commands[roll(std::size(commands))]);
        }
    }

    const std::vector<std::string> devices;
    std::mt19937_64 random;
    std::string story;
};

} // namespace

TEST(Sweep, NobodySendsWhereNobodyListened)
{
    sweep(10'000, 20, [](u64 seed) {
        Undecided house(seed);
        house.live(12);
        house.serveAll();
    });
}
