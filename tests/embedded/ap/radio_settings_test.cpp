// A setting of a radio applies to all interfaces that share the radio, including client links. It doesn't change the
// other radio.
#include "tests/fixtures/testbed.h"

#include "platform/air/access_point.h"
#include "platform/air/root_ap.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

#include <set>

namespace {

const std::string kTwoRadios = "BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=two\nSSID2=five\n"
                               "HT_BW=1\nHT_BSSCoexistence=0\nIEEE80211H=0\nApCliWirelessMode=9;14\n",
                  kOneRadio = "BssidNum=2\nSSID1=one\nSSID2=two\nWirelessMode=9;9\nChannel=6\nHT_BW=1\n"
                              "HT_BSSCoexistence=0\n";

struct TwoNetworks : Testbed {
    explicit TwoNetworks(const std::string &profile) : Testbed(profile)
    {
        EXPECT_EQ(0, open("vn0") | open("vn1"));
        wait(1000);
    }
    void setAndWait(const char *device, const char *command)
    {
        EXPECT_EQ(0, set(device, command)) << command;
        wait(2500);
    }
    // Returns the rates that a station must support to join the BSS, in units of 500 kbit/s.
    std::set<u8> basicRates(u32 bss)
    {
        // elements follow the descriptor, the 802.11 header and the fixed fields
        constexpr std::size_t elements_at = 32 + 24 + 12;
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

TEST(BasicRates, SettingAppliesToItsRadioOnly)
{
    const struct {
        const char *device, *typed, *other, *restart;
        u32 bss; // index of the BSS of `other`
    } cases[] = {{"vn1", "BasicRate=336", "vn0", "SSID=two", 0}, {"vn0", "BasicRate=4095", "vn1", "SSID=five", 1}};
    for (const auto &c : cases) {
        TwoNetworks testbed(kTwoRadios);
        const std::set<u8> before = testbed.basicRates(c.bss);
        ASSERT_FALSE(before.empty());
        testbed.setAndWait(c.device, c.typed);
        testbed.setAndWait(c.other, c.restart);
        EXPECT_EQ(before, testbed.basicRates(c.bss)) << c.typed;
    }
    TwoNetworks testbed(kOneRadio);
    testbed.setAndWait("vn0", "BasicRate=3");
    EXPECT_EQ((std::set<u8>{2, 4}), testbed.basicRates(0));
    EXPECT_EQ((std::set<u8>{2, 4}), testbed.basicRates(1));
}

TEST(Overheating, RadioWithClientLinkOnlyIsSwitchedOff)
{
    TwoNetworks testbed(kTwoRadios);
    ASSERT_EQ(0, testbed.close("vn1"));
    ASSERT_EQ(0, testbed.open("apcli1"));
    testbed.setAndWait("vn0", "tpc=h_en-1:h_th-90:l_en-0:l_th-0:REC_T-60:RFOFF_en-1:RFOFF_th-110:Type-0");
    testbed.qchip.firmware->changeTemperature(120);
    testbed.wait(3000);
    EXPECT_FALSE(testbed.qchip.state.bands[1].on);
}

// The firmware refuses the first command that assigns the WMM queues of a client link to the link's band.
TEST(WmmQueues, RefusedBandAssignmentOfClientLinkIsRetried)
{
    constexpr u8 band_control = 0x45, wmm_set = 0;
    TwoNetworks testbed(kTwoRadios + "ApCliEnable=1;1\nApCliSsid=nobody;next door\n");
    air::RootAp root(testbed.air, {2, 0, 0, 0, 0, 9}, 36, {.ssid = "next door"});
    ASSERT_EQ(0, testbed.open("apcli1"));
    testbed.qchip.firmware->setReplyQuirk(band_control, {.times = 1, .status = 1});
    testbed.wait(12'000);
    const APCLI_ENTRY &link = testbed.pAd->ApCfg.ApCliTab[1];
    ASSERT_EQ(APCLI_LINK_CONNECTED, link.CtrlState);
    const u8 set = testbed.qchip.state.bsses[link.wdev.bss_info_argument.BssIndex].wmm_set;
    EXPECT_EQ(1, (testbed.qchip.firmware->asked.band_of[{wmm_set, set}]));
    testbed.qchip.firmware->refusals.clear();
}

// An access point on 5 GHz supports only the faster rates. It must not count as an 802.11b neighbour of the 2.4 GHz
// BSS.
TEST(Protection, NeighbourApOnOtherRadioIsIgnored)
{
    constexpr std::size_t elements_at = 36, rates_at = elements_at + 2 + 6;
    TwoNetworks testbed(kTwoRadios);
    air::Bytes beacon = air::makeBeacon({2, 0, 0, 0, 0, 9}, "office", 36);
    ASSERT_EQ(1, beacon[rates_at]);
    beacon.erase(beacon.begin() + rates_at, beacon.begin() + rates_at + 2 + beacon[rates_at + 1]);
    const air::Bytes fast = {1, 4, 0xB0, 0x48, 0x60, 0x6C};
    beacon.insert(beacon.begin() + rates_at, fast.begin(), fast.end());
    const air::AccessPoint office(testbed.air, 36, beacon);
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("two"));
    testbed.wait(3000);
    const air::Bytes &own = phone.beacons[testbed.stack("vn0").address()].bytes;
    EXPECT_EQ(0, air::element(std::span(own).subspan(elements_at), 42)[0]);
    EXPECT_TRUE(air::element(std::span(own).subspan(elements_at), 61)[2] & 0x04) << "the first one without greenfield";
}

// An access point on the same channel reports that it has stations with 802.11b.
TEST(Protection, NeighbourWithLegacyStationsIsIgnoredWithDisableOLBC)
{
    constexpr std::size_t elements_at = 36;
    constexpr u8 erp = 42, non_erp_present = 0x01, use_protection = 0x02;
    TwoNetworks testbed(kTwoRadios + "DisableOLBC=1\n");
    const air::AccessPoint neighbour(
        testbed.air, 6, air::makeBeacon({2, 0, 0, 0, 0, 9}, "old", 6, std::array{erp, u8{1}, non_erp_present}));
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("two"));
    const auto usesProtection = [&] {
        testbed.wait(8000); // after DisableOLBC=1, protection lasts for another 5 s
        const air::Bytes &own = phone.beacons[testbed.stack("vn0").address()].bytes;
        return (air::element(std::span(own).subspan(elements_at), erp)[0] & use_protection) != 0;
    };
    EXPECT_FALSE(usesProtection());
    EXPECT_EQ(0, testbed.set("vn0", "DisableOLBC=0"));
    EXPECT_TRUE(usesProtection());
    EXPECT_EQ(0, testbed.set("vn0", "DisableOLBC=1"));
    EXPECT_FALSE(usesProtection());
}
