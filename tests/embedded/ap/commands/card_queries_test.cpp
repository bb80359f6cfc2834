// Tests the ioctls that return the channels, rates and counters of a card.
#include "tests/test_mode/ate_testbed.h"

#include "ql_wifi/embedded/ap/commands/ap_ioctl.h"
#include "ql_wifi/embedded/common/commands/cmm_ioctl.h"
#include "ql_wifi/mac/mib.h"

#include "platform/chip/mac_tables.h"

#include <gtest/gtest.h>

#include <linux/wireless.h>

TEST(CardQueries, FrequencyListAndMaxRateAreReturned)
{
    OneCard card({.profile = "CountryRegion=0\nWirelessMode=9\nChannel=6\n"});
    ASSERT_EQ(0, card.open("vn0"));
    u32 khz[MAX_CHANNEL_ENTRIES] = {};
    EXPECT_EQ(0, VSMP_COM_IoctlHandle(card.pAd, nullptr, CMD_VSPRIV_IOCTL_FREQ_LIST_GET, 0, khz, 0));
    EXPECT_EQ((std::pair{2'412'000u, 2'462'000u}), (std::pair{khz[0], khz[10]}));
    MAX_RATE_REQ highest{};
    EXPECT_EQ(0, VSMP_AP_IoctlHandle(card.pAd, nullptr, CMD_VSPRIV_IOCTL_MAX_RATE_GET, 0, &highest, 0));
    EXPECT_EQ(288'000'000u, highest.rate) << "bit/s: four streams with MCS 7, 20 MHz and short guard interval";

    const auto shown = [&] {
        iwreq request{};
        EXPECT_EQ(0, card.kernel.ioctl("vn0", SIOCGIWRATE, request));
        return request.u.bitrate.value;
    };
    const s32 before = shown();
    EXPECT_EQ(0, card.set("vn0", "BasicRate=15")); // 15 is also the initial value
    EXPECT_EQ(before, shown()) << "an 802.11n network's own rate";
}

TEST(CardQueries, BeaconUpdateRequestSendsBeaconToFirmware)
{
    OneCard card;
    ASSERT_EQ(0, card.open("vn0"));
    card.kernel.run(1'000'000);
    air::Bytes &beacon = card.qchip.firmware->asked.beacons[0].frame;
    beacon.clear();
    EXPECT_EQ(0, VSMP_COM_IoctlHandle(card.pAd, nullptr, CMD_VSPRIV_IOCTL_BEACON_UPDATE, 0, nullptr, 0));
    card.kernel.run(1'000'000);
    EXPECT_FALSE(beacon.empty());
}

static std::string readStatistics(Board &card)
{
    constexpr u32 size = 4096, stat = SIOCIWFIRSTPRIV + 9;
    u8 *user = card.kernel.mapUserMemory(size, size, size);
    iwreq request{};
    request.u.data = {.pointer = user, .length = size};
    EXPECT_EQ(0, card.kernel.ioctl("vn0", stat, request));
    const std::string text(reinterpret_cast<const char *>(user), request.u.data.length);
    card.kernel.unmapUserMemory(user);
    return text;
}

TEST(CardQueries, StatisticsShowErrorRates)
{
    AteTestbed card;
    card.pAd->RxWithCrc = card.pAd->Ampdu[0].Fail = 50;
    const std::string usual = readStatistics(card);
    for (const char *line :
         {"Rx with CRC                     = 50, PER=100.0%", "AMPDU Tx fail count             = 50, PER=100.0%",
          "Tx fail count                   = 0, PER=0.0%"})
        EXPECT_NE(std::string::npos, usual.find(line)) << line << usual;

    ASSERT_EQ(0, QL_ATEStart(card.pAd));
    card.pAd->ATECtrl.Band[0].TxDoneCount = 7;
    card.pAd->ATECtrl.RxStat.RxCount[0] = 50;
    card.pAd->ATECtrl.RxStat.LastRssi[1] = -40;
    const std::string test = readStatistics(card);
    for (const char *line : {"Tx success                      = 7\n", "Rx with CRC                     = 50, PER=50.0%",
                             "RSSI-B (if available)           = -40\n"})
        EXPECT_NE(std::string::npos, test.find(line)) << line << test;
    ASSERT_EQ(0, QL_ATEStop(card.pAd));
}

// Reading a MAC counter resets it. While the statistics of RX vectors are off, the driver must not read the FCS errors
// of the second band: the statistics would lack these errors when they are switched on.
TEST(CardQueries, ReadingMacCountersKeepsFcsErrorsOfSecondBand)
{
    OneCard card;
    ASSERT_EQ(0, card.open("vn0"));
    constexpr u32 fcs_errors_at = 0x14;
    card.kernel.run(1'000'000);
    card.qchip.mac->addToMibCounter(1, fcs_errors_at, 3);
    NICUpdateRawCounters(card.pAd);
    card.pAd->RxvStatOn = TRUE;
    NICUpdateRawCounters(card.pAd);
    EXPECT_EQ(3u, card.pAd->RxvFcsErr[1]);
}
