// An access point that is moved, widened and changed by command while its stations talk. Whatever comes out, radio,
// beacons and stations agree on it: the air complains about a beacon that its radio does not keep.
#include "tests/fixtures/house.h"

#include <gtest/gtest.h>

namespace {

constexpr const char *kCommands[] = {
    "Channel=1",  "Channel=6",   "Channel=11",     "Channel=36",     "Channel=44",      "Channel=161",    "Channel=149",
    "HtBw=0",     "HtBw=1",      "HtExtcha=0",     "HtExtcha=1",     "VhtBw=0",         "VhtBw=1",        "VhtBw=2",
    "HtGi=0",     "HtGi=1",      "WirelessMode=9", "WirelessMode=1", "WirelessMode=14", "WirelessMode=2", "HtBssCoex=0",
    "TxPower=50", "ShortSlot=0", "ShortSlot=1",    "HtMcs=3",        "HtMcs=33",
};

const std::string kProfiles[] = {
    "WirelessMode=9\nChannel=6\n", "DBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nHT_BW=1\nVHT_BW=1\n",
    "WirelessMode=14\nChannel=36\nHT_BW=1\nVHT_BW=1\nIEEE80211H=1\n", // moves are announced
};

struct Guest {
    Station *station;
    std::string network, device;
};

std::string talk(House &house, const Guest &guest)
{
    Station &station = *guest.station;
    if (!station.joined() && !station.join(guest.network, 20'000))
        return "can't join, " + std::to_string(station.status);
    Stack stack = house.stack(guest.device);
    stack.heard();
    station.heard();
    station.say(stack.address(), "up");
    stack.send(station.address(), "down");
    house.wait(20);
    if (stack.heard() != Texts{"up"})
        return "is not heard";
    return station.heard() == Texts{"down"} ? "" : "hears nothing";
}

} // namespace

TEST(MovingHouse, StationsGoOnWhateverChanges)
{
    constexpr u32 steps = 25;
    for (u32 seed = 1; seed <= 9; seed++) {
        House house("BssidNum=2\nCountryRegionABand=7\nSSID1=two\nSSID2=five\n" +
                    kProfiles[seed % std::size(kProfiles)]);
        ASSERT_EQ(0, house.open("vn0"));
        ASSERT_EQ(0, house.open("vn1"));
        const Guest guests[] = {{&house.station("phone"), "two", "vn0"}, {&house.station("tablet"), "five", "vn1"}};
        std::mt19937 random(seed);
        std::string story;
        for (u32 i = 0; i < steps; i++) {
            const char *command = kCommands[random() % std::size(kCommands)];
            const char *device = random() % 2 ? "vn0" : "vn1";
            const int result = house.set(device, command);
            story += std::string(device) + " " + command + (result ? " refused\n" : "\n");
            house.wait(3000);
            for (const Guest &guest : guests)
                ASSERT_EQ("", talk(house, guest)) << guest.station->name() << ", seed " << seed << "\n" << story;
            ASSERT_EQ(std::vector<std::string>{}, house.air.watcher.complaints) << "seed " << seed << "\n" << story;
        }
    }
}
