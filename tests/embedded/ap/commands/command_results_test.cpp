// A command changes only what it names, and reports whether it has succeeded.
#include "tests/fixtures/bytes.h"
#include "tests/fixtures/testbed.h"

#include "ql_wifi/mcu/fw_ids.h"

#include "platform/air/passphrase.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

#include <linux/wireless.h>

namespace {

constexpr const char *kSecured = "SSID=ci\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\n";

bool joinWithKey(Station &station, const std::string &ssid, const std::string &passphrase)
{
    station.supplicant = std::make_unique<air::Passphrase>(passphrase);
    return station.join(ssid);
}

struct BandCapabilities : testing::Test {
    Testbed testbed{
        "BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nCountryRegionABand=7\nHT_BW=0;1\nVHT_BW=1\n"
        "HT_EXTCHA=1\nHT_GI=1\nHT_BSSCoexistence=0\nIEEE80211H=0\nSSID=two;five\n"};
    Station &phone = testbed.station("phone");

    void SetUp() override
    {
        phone.behaviour.vht.clear();
        ASSERT_EQ(0, testbed.open("vn0"));
        ASSERT_EQ(0, testbed.open("vn1"));
    }
};

} // namespace

TEST_F(BandCapabilities, SurviveRestartOfOtherBand)
{
    const auto is_sent_300_mbps = [this] {
        testbed.kernel.log.clear();
        testbed.show("vn1", "stainfo");
        return testbed.kernel.logged(" 300/");
    };
    ASSERT_TRUE(phone.join("five"));
    ASSERT_TRUE(is_sent_300_mbps());
    phone.leave();
    EXPECT_EQ(0, testbed.close("vn0"));
    EXPECT_EQ(0, testbed.open("vn0"));
    ASSERT_TRUE(phone.join("five"));
    EXPECT_TRUE(is_sent_300_mbps());
}

TEST_F(BandCapabilities, RxStreamsAreSetPerBand)
{
    const auto streams = [this](const char *network) {
        constexpr u8 ht_capability = 45;
        EXPECT_TRUE(phone.join(network));
        const auto ht = air::element(phone.apElements(), ht_capability);
        phone.leave();
        return ht.size() < 5 ? 0 : 1 + (ht[4] != 0);
    };
    ASSERT_EQ(2, streams("two"));
    EXPECT_EQ(0, testbed.set("vn1", "HtRxStream=1"));
    EXPECT_EQ(1, streams("five"));
    EXPECT_EQ(2, streams("two"));
}

// A radio uses either 160 MHz or 80+80 MHz, for all its BSSs.
TEST(BandwidthSetting, BeaconsMatchBandwidthOfRadio)
{
    Testbed testbed("BssidNum=2\nWirelessMode=14\nChannel=36\nCountryRegionABand=0\nHT_BW=1\nVHT_BW=1\nHT_EXTCHA=1\n"
                    "VHT_Sec80_Channel=149\nIEEE80211H=0\nSSID=one;two\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    ASSERT_EQ(0, testbed.open("vn1"));
    for (const char *command : {"VhtBw=3", "VhtBw=2", "VhtBw=3"}) { // vn1 is open only for the first command
        testbed.set("vn0", "VhtBw=2");
        testbed.set("vn1", command);
        testbed.wait(300);
        testbed.close("vn1");
    }
    EXPECT_EQ(std::vector<std::string>{}, std::exchange(testbed.air.watcher.violations, {}));
}

// 80+80 MHz needs the channel of a second segment, which the first profile lacks. In the second profile, the region has
// no channels 100 to 112. In the third profile, the chip serves two bands, so each band has only half of the chip.
TEST(BandwidthSetting, SecondSegmentNeedsValidChannel)
{
    for (const char *more : {"", "VHT_Sec80_Channel=106\n", "VHT_Sec80_Channel=149\nDBDC_MODE=1\n"}) {
        Testbed testbed("WirelessMode=14\nChannel=36\nCountryRegionABand=0\nHT_BW=1\nVHT_BW=1\nHT_EXTCHA=1\n"
                        "IEEE80211H=0\n" +
                        std::string(more));
        ASSERT_EQ(0, testbed.open("vn0"));
        testbed.set("vn0", "VhtBw=3");
        testbed.wait(300);
        for (const chip::Band &radio : testbed.qchip.state.bands)
            EXPECT_NE(BW_8080, radio.bandwidth) << more;
    }
}

TEST(CommandResults, RefusedSettingIsNotReportedAsSuccess)
{
    Testbed testbed;
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.wait(100);
    testbed.qchip.firmware->setReplyQuirk(EXT_CMD_ID_PROTECT_CTRL, {.times = 1, .status = 1});
    const bool taken = testbed.set("vn0", "RTSThreshold=500") == 0;
    testbed.wait(5000);
    EXPECT_EQ(taken, testbed.qchip.firmware->asked.bands[0].rts[4] == u8(500)) << "refused, and not told again";
}

TEST(CommandResults, ClientLinkCommandsAreRefusedOnBss)
{
    Testbed testbed(kSecured);
    ASSERT_EQ(0, testbed.open("vn0"));
    for (const char *command : {"ApCliAuthMode=OPEN", "ApCliEncrypType=NONE", "ApCliWPAPSK=of the neighbour"})
        EXPECT_NE(0, testbed.set("vn0", command)) << command;
    EXPECT_EQ(0, testbed.set("vn0", "SSID=ci")); // restarts the BSS
    EXPECT_FALSE(testbed.station("villain").join("ci")) << "without a key";
    EXPECT_TRUE(joinWithKey(testbed.station("phone"), "ci", "open sesame"));
}

TEST(BitRateQuery, ReportedRateMatchesBandwidth)
{
    const struct {
        const char *width;
        s32 mbps; // highest rate with four spatial streams
    } cases[] = {
        {"HT_BW=0\n", 312}, {"HT_BW=0\nVHT_BW=1\n", 312}, {"HT_BW=1\nVHT_BW=0\n", 720}, {"HT_BW=1\nVHT_BW=1\n", 1560}};
    for (const auto &c : cases) {
        OneCard card(
            {.profile = std::string("BssidNum=2\nWirelessMode=14\nChannel=36\nHT_EXTCHA=1\nIEEE80211H=0\n") + c.width});
        const auto mbps = [&] {
            iwreq request{};
            EXPECT_EQ(0, card.kernel.ioctl("vn0", SIOCGIWRATE, request));
            return request.u.bitrate.value / 1'000'000;
        };
        ASSERT_EQ(0, card.open("vn0"));
        EXPECT_EQ(c.mbps, mbps()) << c.width;
        ASSERT_EQ(0, card.open("vn1"));
        EXPECT_EQ(c.mbps, mbps()) << c.width << "beside another network";
    }
}

TEST(SsidIoctl, StationJoinsWpa2NetworkUnderNewSsid)
{
    enum : u16 { RECORDS = 0x8BE1, SET_SSID = 0x8509 };
    Testbed testbed(kSecured);
    ASSERT_EQ(0, testbed.open("vn0"));
    Bytes name = parseHex("05 00 00 00") + Bytes{'o', 't', 'h', 'e', 'r'};
    name.resize(36);
    u8 *user = testbed.kernel.mapUserMemory(name.size(), name.size(), name.size());
    std::copy(name.begin(), name.end(), user);
    iwreq request{};
    request.u.data = {.pointer = user, .length = u16(name.size()), .flags = SET_SSID};
    EXPECT_EQ(0, testbed.kernel.ioctl("vn0", RECORDS, request));
    testbed.kernel.unmapUserMemory(user);
    EXPECT_EQ(0, testbed.set("vn0", "HideSSID=0")); // makes the driver rebuild the beacon
    testbed.wait(300);
    EXPECT_TRUE(joinWithKey(testbed.station("phone"), "other", "open sesame"));
}
