// What the firmware is given to send: the beacon of a BSS, element by element.
#include "tests/fixtures/one_card.h"

#include "platform/chip/asked.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

namespace {

constexpr u32 DESCRIPTOR = 32, HEADER = 24, FIELDS = 12;

std::string hex(std::span<const u8> bytes)
{
    std::string text;
    char two[3];
    for (u8 byte : bytes) {
        std::snprintf(two, sizeof two, "%02X", byte);
        text += two;
    }
    return text;
}

// "id:body id:body": all that follows the fixed fields.
std::string elements_of(std::span<const u8> frame)
{
    std::string text;
    for (std::span<const u8> left = frame.subspan(HEADER + FIELDS); !left.empty();) {
        if (left.size() < 2 || left.size() < 2u + left[1])
            return text + "cut off";
        text += std::to_string(left[0]) + ":" + hex(left.subspan(2, left[1])) + " ";
        left = left.subspan(2u + left[1]);
    }
    return text;
}

struct Beacons : OneCard {
    using OneCard::OneCard;
    const chip::Asked::Beacon &beacon(u32 own_mac = 0) { return qchip.firmware->asked.beacons[own_mac]; }
    std::span<const u8> frame(u32 own_mac = 0) { return std::span(beacon(own_mac).frame).subspan(DESCRIPTOR); }
};

} // namespace

TEST(Beacon, SaysWhatItsBssDoes)
{
    for (const char *profile : {"WirelessMode=9\nChannel=6\nHT_BW=1\nHT_EXTCHA=1\nWmmCapable=1\nShortSlot=1\n",
                                "WirelessMode=14\nChannel=36\nHT_BW=1\nVHT_BW=1\nIEEE80211H=1\nCountryCode=DE\nCountryRegionABand=1\nHideSSID=1\n",
                                "WirelessMode=14\nChannel=100\nHT_BW=1\nVHT_BW=2\nIEEE80211H=1\nCountryCode=DE\nCountryRegionABand=1\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=12345678\n",
                                "WirelessMode=1\nChannel=6\n"}) {
        Beacons card({.profile = profile});
        ASSERT_EQ(0, card.open("vn0"));
        card.kernel.run(10'000);
        std::printf("%s enabled %d band %d tim %d csa %d size %zu\n%s\n%s\n", profile, card.beacon().enabled, card.beacon().band, card.beacon().tim_at,
                    card.beacon().csa_at, card.beacon().frame.size(), hex(card.frame().first(36)).c_str(), elements_of(card.frame()).c_str());
        for (auto &c : card.qchip.complaints) std::printf("complaint %s\n", c.c_str());
        card.kernel.run(6'000'000);
        std::printf("sent %u miss %u\n", card.pAd->BcnWatch[0].SentCount, card.pAd->BcnWatch[0].MissCount);
    }
}
