// What is set for one network of a radio holds for its neighbours there, and for nobody on the other radio.
#include "tests/fixtures/house.h"

#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

#include <set>

namespace {

const std::string kTwoRadios = "BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=two\nSSID2=five\n"
                               "HT_BW=1\nHT_BSSCoexistence=0\nIEEE80211H=0\nApCliWirelessMode=9;14\n",
                  kOneRadio = "BssidNum=2\nSSID1=one\nSSID2=two\nWirelessMode=9;9\nChannel=6\nHT_BW=1\n"
                              "HT_BSSCoexistence=0\n";

struct TwoNetworks : House {
    explicit TwoNetworks(const std::string &profile) : House(profile)
    {
        EXPECT_EQ(0, open("vn0") | open("vn1"));
        wait(1000);
    }
    void type(const char *device, const char *command)
    {
        EXPECT_EQ(0, set(device, command)) << command;
        wait(2500);
    }
    // Those that a station must know, in units of 500 kbit/s.
    std::set<u8> basicRates(u32 bss)
    {
        constexpr std::size_t elements_at = 32 + 24 + 12; // behind descriptor, header and fixed fields
        const auto &beacon = qchip.firmware->asked.beacons[pAd->ApCfg.MBSSID[bss].wdev.OmacIdx];
        std::set<u8> rates;
        for (const u8 id : {u8{1}, u8{50}})
            for (const u8 rate : air::element(std::span<const u8>(beacon.frame).subspan(elements_at), id))
                if (rate & 0x80)
                    rates.insert(rate & 0x7F);
        return rates;
    }
};

} // namespace

TEST(BasicRates, AreThoseOfTheirRadio)
{
    const struct {
        const char *device, *typed, *other, *restart;
        u32 bss; // the other one's
    } cases[] = {{"vn1", "BasicRate=336", "vn0", "SSID=two", 0}, {"vn0", "BasicRate=4095", "vn1", "SSID=five", 1}};
    for (const auto &c : cases) {
        TwoNetworks house(kTwoRadios);
        const std::set<u8> before = house.basicRates(c.bss);
        ASSERT_FALSE(before.empty());
        house.type(c.device, c.typed);
        house.type(c.other, c.restart);
        EXPECT_EQ(before, house.basicRates(c.bss)) << c.typed;
    }
    TwoNetworks house(kOneRadio);
    house.type("vn0", "BasicRate=3");
    EXPECT_EQ((std::set<u8>{2, 4}), house.basicRates(0));
    EXPECT_EQ((std::set<u8>{2, 4}), house.basicRates(1));
}
