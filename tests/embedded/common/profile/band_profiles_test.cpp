// A card with one profile file for each band: which BSS belongs to each network device, and which settings each band
// uses.
#include "tests/fixtures/testbed.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

namespace {

struct TestbedWithBandProfiles : Testbed {
    TestbedWithBandProfiles(const std::string &of_5g, const std::string &of_2g) : Testbed("")
    {
        writeBandProfile("5G", of_5g);
        writeBandProfile("2G", of_2g);
        EXPECT_EQ(0, open("vn0") | open("vnx0"));
        wait(2500);
    }
    void writeBandProfile(const std::string &band, const std::string &lines)
    {
        const auto folder = std::filesystem::path(root) / "etc/wireless/ql5290";
        std::filesystem::create_directories(folder);
        std::ofstream(folder / ("ql5290.1." + band + ".dat")) << "Default\nDBDC_MODE=1\nHT_BW=1\n" << lines;
    }
    // Returns the elements of the device's beacon, or nothing if the device sends no beacons.
    air::Bytes receiveBeaconElements(const std::string &device)
    {
        constexpr std::size_t elements = 36;
        air::Bytes found;
        air.tap = [&, own = stack(device).address()](const air::Frame &frame) {
            if (frame.kind() == air::BEACON && frame.address(2) == own)
                found.assign(frame.bytes.begin() + elements, frame.bytes.end());
        };
        wait(500);
        air.tap = nullptr;
        return found;
    }
    // Returns the SSID in the device's beacon, or "" if the device sends no beacons.
    std::string ssidOnAir(const std::string &device)
    {
        const air::Bytes said = receiveBeaconElements(device);
        const auto name = air::element(said, 0);
        return {name.begin(), name.end()};
    }
};

} // namespace

// The devices "vnx0" and "vn1" have fixed uses in the user's network, such as a bridge or guests. When the user removes
// a BSS from the 5 GHz file, "vnx0" must not get another BSS. It sends no beacons until the file has the removed BSS
// again, or the driver is loaded again.
TEST(BandProfilesOnAir, DeviceKeepsItsBssWhenAnotherIsRemoved)
{
    const std::string five = "SSID1=five\nWirelessMode=14\nChannel=36\n",
                      two = "SSID1=two\nWirelessMode=9\nChannel=6\n", guests = "BssidNum=2\nSSID2=guests\n";
    TestbedWithBandProfiles testbed(five + guests, two + guests);
    const auto again = [&](const std::string &of_5g) {
        for (const char *device : {"vn0", "vn1", "vnx0", "vnx1"})
            testbed.close(device);
        testbed.writeBandProfile("5G", of_5g);
        for (const char *device : {"vn0", "vn1", "vnx0", "vnx1"})
            testbed.open(device);
        testbed.wait(2500);
        return testbed.ssidOnAir("vn0") + " " + testbed.ssidOnAir("vnx0");
    };
    EXPECT_EQ("five ", again(five));
    EXPECT_TRUE(testbed.kernel.logged("load the driver anew"));
    EXPECT_EQ("five two", again(five + guests)) << "each has its place again";
}

// The 5 GHz file has neither Channel nor HT_EXTCHA. The 2.4 GHz BSS must still use the values of its own file.
TEST(BandProfilesOnAir, EachBandUsesChannelRatesAndWpsOfItsFile)
{
    constexpr u8 supported = 1, demanded = 0x80, ht_operation = 61, below = 3;
    constexpr std::array<u8, 4> setup{0x00, 0x50, 0xF2, 0x04};
    TestbedWithBandProfiles testbed(
        "SSID1=five\nWirelessMode=14\nBasicRate=336\n",
        "SSID1=two\nWirelessMode=9\nChannel=6\nHT_EXTCHA=0\nHT_BSSCoexistence=0\nBasicRate=15\n"
        "WscConfMode=7\n");
    const air::Bytes two = testbed.receiveBeaconElements("vnx0"), five = testbed.receiveBeaconElements("vn0");
    const auto operation = air::element(two, ht_operation);
    ASSERT_LT(1u, operation.size());
    EXPECT_EQ((std::pair{6, +below}), (std::pair{+operation[0], operation[1] & 3}));
    std::vector<int> rates; // rates that each station must support (basic rates), in units of 500 kbit/s
    for (const u8 rate : air::element(two, supported))
        if (rate & demanded)
            rates.push_back(rate & ~demanded);
    EXPECT_EQ((std::vector{2, 4, 11, 22}), rates) << "also those with 802.11b alone";
    EXPECT_FALSE(std::ranges::search(two, setup).empty());
    EXPECT_TRUE(std::ranges::search(five, setup).empty()) << "where nobody wanted it";
}
