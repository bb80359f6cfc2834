// The contents of beacons as stations receive them from a running access point. The testbed also compares each beacon
// with the channel and width of the radio (air.watcher).
#include "tests/fixtures/testbed.h"

#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/mcu/fw_ids.h"

#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

#include <set>

namespace {

constexpr u32 CAPABILITIES = 34, ELEMENTS = 36;
constexpr u8 SPECTRUM_MANAGEMENT = 0x01; // bit in the second byte of the capabilities
enum : u8 { SSID = 0, HT_OPERATION = 61, VHT_OPERATION = 192, VENDOR = 221 };

bool hasWmm(std::span<const u8> elements)
{
    constexpr u8 WMM[] = {0x00, 0x50, 0xF2, 0x02, 0x01};
    for (std::size_t at = 0; at + 2 + sizeof WMM <= elements.size(); at += 2u + elements[at + 1])
        if (elements[at] == VENDOR && std::equal(WMM, std::end(WMM), &elements[at + 2]))
            return true;
    return false;
}

struct BeaconTestbed : Testbed {
    using Testbed::Testbed;

    // Returns each BSS that sends a beacon within a second: its name, "channel/centre/width", "wmm" if it has WMM, and
    // "spectrum" if its capabilities include spectrum management.
    std::string receivedBeacons()
    {
        std::set<std::string> all;
        air.tap = [&](const air::Frame &frame) {
            if (frame.kind() != air::BEACON)
                return;
            const auto elements = std::span(frame.bytes).subspan(ELEMENTS);
            const auto name = air::element(elements, SSID);
            const air::Width width = air::announcedWidth(frame.channel, air::element(elements, HT_OPERATION),
                                                         air::element(elements, VHT_OPERATION));
            all.insert(std::string(name.begin(), name.end()) + " " + std::to_string(frame.channel) + "/" +
                       air::formatWidth(width) + (hasWmm(elements) ? " wmm" : "") +
                       (frame.bytes.at(CAPABILITIES + 1) & SPECTRUM_MANAGEMENT ? " spectrum" : ""));
        };
        wait(1000);
        air.tap = nullptr;
        std::string text;
        for (const std::string &bss : all)
            text += (text.empty() ? "" : ", ") + bss;
        return text;
    }
};

} // namespace

TEST(BeaconsOnAir, BeaconsAnnounceChannelAndWidthSetByCommands)
{
    const std::string five = "SSID=five\nWirelessMode=14\nCountryRegionABand=7\nHT_BW=1\n";
    const struct {
        std::string profile;
        std::vector<const char *> devices;
        std::string receivedBeacons, change, then;
    } cases[] = {
        {"SSID=two\nWirelessMode=9\nChannel=6\nHT_BW=0\n", {"vn0"}, "two 6/6/0", "Channel=11", "two 11/11/0"},
        {"SSID=two\nWirelessMode=9\nChannel=6\nHT_BW=1\nHT_EXTCHA=1\nWmmCapable=1\n",
         {"vn0"},
         "two 6/8/1 wmm",
         "HtBw=0",
         "two 6/6/0 wmm"},
        // channel 36 is not on 2.4 GHz: the BSS uses channel 1
        {"SSID=two\nWirelessMode=9\nChannel=36\nHT_BW=1\n", {"vn0"}, "two 1/3/1", "Channel=6", "two 6/8/1"},
        {five + "Channel=36\nVHT_BW=1\n", {"vn0"}, "five 36/42/2", "VhtBw=0", "five 36/38/1"},
        {five + "Channel=36\nVHT_BW=1\nHideSSID=1\n", {"vn0"}, " 36/42/2", "HideSSID=0", "five 36/42/2"},
        {five + "Channel=36\nVHT_BW=2\n", {"vn0"}, "five 36/50/3", "Channel=40", "five 40/50/3"},
        // region 9 lacks the channels 120 to 128, so channel 100 allows no 160 MHz
        {"CountryRegionABand=9\n" + five + "Channel=100\nVHT_BW=2\n",
         {"vn0"},
         "five 100/106/2",
         "Channel=36",
         "five 36/50/3"},
        {five + "Channel=36\nVHT_BW=3\nVHT_Sec80_Channel=149\n",
         {"vn0"},
         "five 36/42+155/6",
         "VhtBw=1",
         "five 36/42/2"},
        {"BssidNum=2\nSSID1=a\nSSID2=b\nWirelessMode=9\nChannel=6\n",
         {"vn0", "vn1"},
         "a 6/6/0, b 6/6/0",
         "Channel=1",
         "a 1/1/0, b 1/1/0"},
        {"BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nCountryRegionABand=7\nHT_BW=1\nVHT_BW=1\n"
         "SSID1=two\nSSID2=five\nHT_EXTCHA=1\nIEEE80211H=1\n",
         {"vn0", "vn1"},
         "five 36/42/2 spectrum, two 6/8/1",
         "HtBw=0",
         "five 36/42/2 spectrum, two 6/6/0"},
    };
    for (const auto &c : cases) {
        BeaconTestbed testbed(c.profile);
        for (const char *device : c.devices)
            ASSERT_EQ(0, testbed.open(device));
        EXPECT_EQ(c.receivedBeacons, testbed.receivedBeacons()) << c.profile;
        EXPECT_EQ(0, testbed.set("vn0", c.change));
        testbed.wait(2000); // a CSA may announce the channel switch first
        EXPECT_EQ(c.then, testbed.receivedBeacons()) << c.profile << c.change;
    }
}

TEST(BeaconsOnAir, WidthIsRestoredAfterCoexistenceFallback)
{
    constexpr const char *wide = "two 6/8/1", *narrow = "two 6/6/0";
    BeaconTestbed testbed("SSID=two\nWirelessMode=9\nChannel=6\nHT_BW=1\nHT_EXTCHA=1\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.pAd->CommonCfg.Dot11BssWidthChanTranDelay = 2;
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("two"));
    EXPECT_EQ(wide, testbed.receivedBeacons());
    phone.action({4, 0, 72, 1, 4});
    testbed.wait(500);
    EXPECT_EQ(narrow, testbed.receivedBeacons());
    testbed.wait(8000); // 40 MHz returns after Dot11BssWidthChanTranDelay (2 s) + 5 s, at the next DTIM
    EXPECT_EQ(wide, testbed.receivedBeacons());

    phone.action({4, 0, 72, 1, 4});
    testbed.wait(500);
    EXPECT_EQ(0, testbed.close("vn0"));
    EXPECT_EQ(0, testbed.open("vn0"));
    testbed.wait(2000);
    EXPECT_EQ(wide, testbed.receivedBeacons()) << "whoever asked for it is gone";
}

// Coexistence of 20 and 40 MHz matters only on 2.4 GHz. A report on 5 GHz must not narrow the 2.4 GHz BSS: any device
// can forge such a report with a station's address.
TEST(BeaconsOnAir, CoexistenceReportOn5GHzIsIgnored)
{
    BeaconTestbed testbed("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nCountryRegionABand=7\nHT_BW=1\n"
                          "VHT_BW=1\nSSID1=two\nSSID2=five\nHT_EXTCHA=1\n");
    for (const char *device : {"vn0", "vn1"})
        ASSERT_EQ(0, testbed.open(device));
    testbed.pAd->CommonCfg.Dot11BssWidthChanTranDelay = 2;
    Station &tablet = testbed.station("tablet"), &phone = testbed.station("phone");
    tablet.behaviour.ht[1] |= 0x40; // the tablet does not tolerate 40 MHz
    ASSERT_TRUE(tablet.join("five"));
    tablet.action({4, 0, 72, 1, 4});
    testbed.wait(500);
    EXPECT_EQ("five 36/42/2, two 6/8/1", testbed.receivedBeacons());
    ASSERT_TRUE(phone.join("two"));
    phone.action({4, 0, 72, 1, 4});
    testbed.wait(500);
    EXPECT_EQ("five 36/42/2, two 6/6/0", testbed.receivedBeacons());
    testbed.wait(8000);
    EXPECT_EQ("five 36/42/2, two 6/8/1", testbed.receivedBeacons());
}

// The driver must repeat a beacon command that the firmware has refused. Otherwise the BSS would send no beacons, and
// nothing would report the error.
TEST(BeaconsOnAir, BeaconRefusedByTheFirmwareIsRetried)
{
    BeaconTestbed testbed("SSID=ci\nWirelessMode=9\nChannel=6\n");
    testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_BCN_OFFLOAD, {.times = 1, .status = 1});
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.wait(2000);
    EXPECT_NE("", testbed.receivedBeacons());
}

// If the firmware does not confirm a BSS record, the driver must send it again. Otherwise no station could join until
// the user restarts the access point.
TEST(BeaconsOnAir, StationJoinsAfterLostBssInfoResponses)
{
    BeaconTestbed testbed("SSID=ci\nWirelessMode=9\nChannel=6\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_BSSINFO_UPDATE, {.times = 2, .mute = true});
    testbed.set("vn0", "WirelessMode=6");
    testbed.wait(20'000);
    EXPECT_TRUE(testbed.station("phone").join("ci"));
}

// Makes each allocation fail in turn while the interface of a BSS opens. Then either the interface stays closed, or the
// BSS sends beacons.
TEST(BeaconsOnAir, FailedAllocationDoesNotStopBeacons)
{
    BeaconTestbed testbed("BssidNum=2\nSSID1=a\nSSID2=b\nWirelessMode=9\nHT_BW=0\nChannel=6\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    for (u64 n = 1, failing = 0; failing == 0; n++) {
        bcn_buf_deinit(testbed.pAd, &testbed.pAd->ApCfg.MBSSID[1].wdev.bcn_buf);
        testbed.kernel.faults.allocation = n;
        const bool opened = testbed.open("vn1") == 0;
        failing = std::exchange(testbed.kernel.faults.allocation, 0);
        testbed.wait(1500);
        EXPECT_EQ(opened ? "a 6/6/0, b 6/6/0" : "a 6/6/0", testbed.receivedBeacons()) << "allocation " << n;
        if (opened)
            testbed.close("vn1");
        else // the driver still sends the remaining commands for this BSS, and the firmware refuses them
            testbed.qchip.firmware->refusals.clear();
    }
}

// A newer beacon may replace one in the buffer before the command thread sends it. Frame and length must then both be
// those of the newer beacon.
TEST(BeaconsOnAir, ConcurrentUpdatesSendWholeBeacons)
{
    Testbed testbed("SSID=a long name for a short moment\nWirelessMode=9\nChannel=6\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.wait(100);
    u32 templates = 0;
    testbed.qchip.firmware->watcher = [&](const chip::Command &command) {
        if (command.ext != EXT_CMD_ID_BCN_OFFLOAD)
            return;
        constexpr u32 length = 8, frame = 12; // the frame's descriptor begins with the frame's length
        EXPECT_EQ(command.half(frame), command.half(length));
        templates++;
    };
    MBSS_ENTRY &bss = testbed.pAd->ApCfg.MBSSID[0];
    for (const u8 name : {2, 31, 2}) {
        bss.SsidLen = name;
        MakeBeacon(testbed.pAd, &bss.wdev, FALSE);
    }
    testbed.wait(2000); // the driver does not send accepted beacons again
    EXPECT_EQ(3u, templates);
    testbed.qchip.firmware->watcher = nullptr;
}
