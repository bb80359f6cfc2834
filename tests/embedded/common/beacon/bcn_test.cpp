// The beacon of a BSS, element by element, as the driver sends it to the firmware.
#include "tests/fixtures/one_card.h"
#include "tests/fixtures/testbed.h"

#include "ql_wifi/embedded/common/beacon/bcn.h"

#include "platform/chip/asked.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

namespace {

constexpr u32 DESCRIPTOR = 32, HEADER = 24, FIELDS = 12;

std::string format_hex(std::span<const u8> bytes)
{
    std::string text;
    char two[3];
    for (u8 byte : bytes) {
        std::snprintf(two, sizeof two, "%02X", byte);
        text += two;
    }
    return text;
}

// Returns all elements behind the fixed fields: "id:body id:body ".
std::string format_elements(std::span<const u8> frame)
{
    std::string text;
    for (std::span<const u8> left = frame.subspan(HEADER + FIELDS); !left.empty();) {
        if (left.size() < 2 || left.size() < 2u + left[1])
            return text + "cut off";
        text += std::to_string(left[0]) + ":" + format_hex(left.subspan(2, left[1])) + " ";
        left = left.subspan(2u + left[1]);
    }
    return text;
}

struct BeaconCard : OneCard {
    using OneCard::OneCard;
    const chip::Asked::Beacon &beacon(u32 own_mac = 0) { return qchip.firmware->asked.beacons[own_mac]; }
    std::span<const u8> frame(u32 own_mac = 0) { return std::span(beacon(own_mac).frame).subspan(DESCRIPTOR); }
};

} // namespace

constexpr char VENDORS[] = "221:02564E00000000 221:02514C00000000BF0CB101C0332AFF92042AFF9204C0050000002AFFC303010202 ";

// Stations rely on these elements. If a beacon announces something that the BSS does not support, stations send frames
// in vain.
TEST(Beacon, ElementsMatchTheProfile)
{
    const struct {
        const char *profile;
        u16 capability;
        std::string elements;
    } cases[] = {
        {"WirelessMode=1\nChannel=6\n", 0x0021, "0:716C35323930 1:82848B96 3:06 5:00010000 "},
        {"WirelessMode=9\nChannel=6\nHT_BW=1\nHT_EXTCHA=1\nWmmCapable=1\nShortSlot=1\n", 0x0421,
         "0:716C35323930 1:82848B961224486C 3:06 5:00010000 51:2001020304050607 51:2105060708090A0B 42:00 50:0C183060 "
         "11:000000127A "
         "45:EF1103FFFFFFFF01000000000000000000000000000000000000 61:06050000000000000000000000000000000000000000 "
         "74:14000A002C01C800140005001900 127:0100000000000000 221:0050F2020101000003A4000027A4000042435E0062322F00 "},
        {"WirelessMode=14\nChannel=36\nHT_BW=1\nVHT_BW=1\nIEEE80211H=1\nCountryCode=DE\nCountryRegionABand=1\n"
         "HideSSID=1\n",
         0x0121,
         "0: 1:8C129824B048606C 3:24 5:00010000 7:44452024081E640B1E00 32:00 35:3F00 195:021E1E1E "
         "45:EF0103FFFFFFFF01000000000000000000000000000000000000 61:24050000000000000000000000000000000000000000 "
         "191:9101C033AAFF1806AAFF1806 192:012A00AAFF 127:0000000000000040 "},
        {"WirelessMode=14\nChannel=100\nHT_BW=1\nVHT_BW=2\nCountryRegionABand=1\nAuthMode=WPA2PSK\nEncrypType=AES\n"
         "WPAPSK=12345678\n",
         0x0031,
         "0:716C35323930 1:8C129824B048606C 3:64 5:00010000 48:0100000FAC040100000FAC040100000FAC020000 "
         "45:EF0103FFFFFFFF01000000000000000000000000000000000000 61:64050000000000000000000000000000000000000000 "
         "191:9501C033AAFF300CAAFF300C 192:016A72AAFF 127:0000000000000040 "},
        // The region has no channel 100. The BSS uses the region's first channel, 36, with the configured width of 80
        // MHz.
        {"WirelessMode=14\nChannel=100\nHT_BW=1\nVHT_BW=1\n", 0x0021,
         "0:716C35323930 1:8C129824B048606C 3:24 5:00010000 "
         "45:EF0103FFFFFFFF01000000000000000000000000000000000000 61:24050000000000000000000000000000000000000000 "
         "191:9101C033AAFF1806AAFF1806 192:012A00AAFF 127:0000000000000040 "},
    };
    for (const auto &c : cases) {
        BeaconCard card({.profile = c.profile});
        ASSERT_EQ(0, card.open("vn0"));
        card.kernel.run(10'000);
        EXPECT_TRUE(card.beacon().enabled);
        EXPECT_EQ(c.capability, card.frame()[34] | card.frame()[35] << 8);
        EXPECT_EQ(c.elements + VENDORS, format_elements(card.frame())) << c.profile;
        card.close("vn0");
        EXPECT_FALSE(card.beacon().enabled);
    }
}

// Until the switch, the beacon describes the old channel. csa_at tells the firmware where the channel switch element
// (37) begins. The firmware decreases the count in this element.
TEST(Beacon, ChannelSwitchIsAnnouncedOnTheOldChannel)
{
    BeaconCard card({.profile = "WirelessMode=14\nChannel=36\nHT_BW=1\nVHT_BW=1\nIEEE80211H=1\n"});
    ASSERT_EQ(0, card.open("vn0"));
    VSMP_ADAPTER *pAd = card.pAd;
    WDEV *wdev = &pAd->ApCfg.MBSSID[0].wdev;
    pAd->Dot11_H.RDMode = RD_SWITCHING_MODE;
    pAd->Dot11_H.OrgCh = 36;
    wdev->channel = 149;
    UpdateBeaconHandler(pAd, wdev, BCN_REASON_IE_CHANGE);
    card.kernel.run(10'000);
    const std::string elements = format_elements(card.frame());
    for (const char *part : {"3:24 ", "37:019509 ", "196:C203019B00C304021E1E1E ", "61:2405", "192:012A00"})
        EXPECT_NE(std::string::npos, elements.find(part)) << part << "in " << elements;
    EXPECT_EQ(37, card.beacon().frame[card.beacon().csa_at]);
    pAd->Dot11_H.RDMode = RD_NORMAL_MODE;
    wdev->channel = 36;
}

// The firmware accepts frames of up to 480 bytes. An element that does not fit is left out as a whole. The WPS element
// is left out first, because a beacon can do without it.
TEST(Beacon, ElementThatDoesNotFitIsLeftOut)
{
    BeaconCard card({.profile = "WirelessMode=9\nChannel=6\n"});
    ASSERT_EQ(0, card.open("vn0"));
    const std::string before = format_elements(card.frame());
    MBSS_ENTRY &bss = card.pAd->ApCfg.MBSSID[0];
    WSC_ELEMENT &wps = bss.WscControl.WscIEBeacon;
    bss.WscControl.WscConfMode = WSC_REGISTRAR;
    for (u32 length : {100u, 250u}) {
        wps.ValueLen = u16(length);
        wps.Value[0] = 221;
        wps.Value[1] = u8(length - 2);
        UpdateBeaconHandler(card.pAd, &bss.wdev, BCN_REASON_IE_CHANGE);
        card.kernel.run(10'000);
        EXPECT_EQ(length == 250, format_elements(card.frame()) == before);
    }
}

TEST(Beacon, MissingBeaconsAreLoggedUntilTheyRecover)
{
    constexpr u64 second = 1'000'000;
    BeaconCard card({.profile = "WirelessMode=9\nChannel=6\n"});
    ASSERT_EQ(0, card.open("vn0"));
    card.kernel.run(12 * second);
    EXPECT_FALSE(card.kernel.logged("BcnCheck: "));
    card.qchip.firmware->beacons.setBandSilenced(0, true);
    card.kernel.run(32 * second);
    for (const char *text :
         {"no bcn occurs within 5 sec for band 0(vn0)", "within 20 sec", "still occur within 30 sec"})
        EXPECT_TRUE(card.kernel.logged(text)) << text;
    card.qchip.firmware->beacons.setBandSilenced(0, false);
    card.kernel.run(3 * second);
    EXPECT_TRUE(card.kernel.logged("BcnCheck: bcn recover for band 0(vn0)"));
}

// "mibinfo" and the periodic check read the same counter of the chip, and each read clears it.
TEST(Beacon, MibinfoAndPeriodicCheckBothCountAllBeacons)
{
    Testbed testbed("SSID=ci\nWirelessMode=9\nChannel=6\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.wait(12'000);
    EXPECT_EQ(0, testbed.show("vn0", "mibinfo=0"));
    EXPECT_TRUE(testbed.kernel.logged("BeaconTxCnt=0x7")); // 112 to 127 beacons, one each 102.4 ms
    for (u32 i = 0; i < 500; i++, testbed.wait(20))
        EXPECT_EQ(0, testbed.show("vn0", "mibinfo=0"));
    EXPECT_FALSE(testbed.kernel.logged("no bcn"));
}
