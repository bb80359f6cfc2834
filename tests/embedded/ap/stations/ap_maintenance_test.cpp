// Once a second, the access point checks its stations. It removes stations that are idle, have vanished, or have a weak
// signal.
#include "tests/fixtures/testbed.h"

#include "ql_wifi/embedded/ap/stations/ap_maintenance.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"

#include "platform/air/passphrase.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

namespace {

constexpr u8 DEAUTH = 0xC0, NULL_DATA = 0x48, QOS_NULL = 0xC8;

struct StationTestbed : Testbed {
    explicit StationTestbed(const std::string &more = "") : Testbed("SSID=ci\nHT_BSSCoexistence=0\n" + more)
    {
        air.tap = [this, to = phone.address()](const air::Frame &frame) {
            if (frame.address(1) != to)
                return;
            deauths += frame.kind() == DEAUTH;
            keepAlives += frame.kind() == NULL_DATA || frame.kind() == QOS_NULL;
        };
        open("vn0");
        phone.join("ci");
    }
    MAC_TABLE_ENTRY &entry() { return *MacTableLookup(pAd, phone.address().data()); }
    u32 countStations() const { return MacTableAssocStaNumGet(pAd); }

    Station &phone = station("phone");
    u32 deauths = 0, keepAlives = 0;
};

} // namespace

TEST(StationMaintenance, IdleStationIsDeauthenticated)
{
    StationTestbed testbed;
    ASSERT_EQ(1, testbed.countStations());
    testbed.entry().StaIdleTimeout = 20;
    testbed.wait(18000);
    EXPECT_EQ(1, testbed.countStations());
    testbed.phone.sendMessage(testbed.stack("vn0").address(), "still here");
    testbed.wait(18000);
    EXPECT_EQ(1, testbed.countStations());
    EXPECT_EQ(0, testbed.deauths);
    testbed.wait(5000);
    EXPECT_EQ(0, testbed.pAd->MacTab.Size);
    EXPECT_EQ(1, testbed.deauths);
}

// Stations without data send null frames, which are never encrypted. These frames must count as activity, too.
TEST(StationMaintenance, StationSendingNullFramesStays)
{
    StationTestbed testbed("AuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\n");
    testbed.phone.supplicant = std::make_unique<air::Passphrase>("open sesame");
    ASSERT_TRUE(testbed.phone.join("ci"));
    testbed.entry().StaIdleTimeout = 20;
    for (u32 i = 0; i < 3; i++) {
        testbed.wait(15'000);
        testbed.phone.wake();
    }
    EXPECT_EQ(1, testbed.countStations());
}

// Frames for a vanished station are never acknowledged and waste airtime, or wait in the chip if the station was
// asleep. They must not count as activity of the station.
TEST(StationMaintenance, StationVanishedDuringStreamIsRemoved)
{
    for (const bool dozes : {false, true}) {
        SCOPED_TRACE(dozes);
        StationTestbed testbed("EntryLifeCheck=100\n");
        const auto stream = [&](u32 seconds) {
            for (u32 i = 0; i < 20 * seconds; i++) {
                testbed.stack("vn0").send(testbed.phone.address(), "picture");
                testbed.wait(50);
            }
        };
        testbed.entry().StaIdleTimeout = 20;
        if (dozes)
            testbed.phone.doze();
        stream(30);
        testbed.wait(200);
        EXPECT_EQ(600u, testbed.phone.receivedMessages().size());
        testbed.phone.leaveSilently();
        stream(3);
        EXPECT_EQ(1, testbed.countStations());
        stream(dozes ? 20 : 10);
        EXPECT_EQ(0, testbed.countStations());
    }
}

TEST(StationMaintenance, UnfinishedAssociationEndsAfterFiveSeconds)
{
    StationTestbed testbed;
    testbed.entry().Sst = SST_AUTH;
    testbed.entry().IdleSeconds = 0;
    testbed.wait(3000);
    EXPECT_EQ(1, testbed.pAd->MacTab.Size);
    testbed.wait(4000);
    EXPECT_EQ(0, testbed.pAd->MacTab.Size);
    EXPECT_EQ(0, testbed.deauths);
}

TEST(StationMaintenance, IdleStationGetsKeepAliveFrames)
{
    StationTestbed testbed("StationKeepAlive=10\n");
    testbed.wait(8000);
    EXPECT_EQ(0, testbed.keepAlives);
    testbed.wait(27000);
    EXPECT_EQ(3, testbed.keepAlives);

    // For a sleeping station, the driver sets the TIM bit in the beacon, and sends no keep-alive frame.
    MAC_TABLE_ENTRY &entry = testbed.entry();
    testbed.pAd->MacTab.tr_entry[entry.wcid].PsMode = 1;
    testbed.wait(10000);
    EXPECT_EQ(3, testbed.keepAlives);
    EXPECT_TRUE(entry.pMbss->wdev.bcn_buf.TimBitmaps[entry.Aid / 8] >> entry.Aid % 8 & 1);
    EXPECT_TRUE(testbed.pAd->MacTab.fAnyStationInPsm);
}

TEST(StationMaintenance, StationWithLowRssiIsDeauthenticated)
{
    StationTestbed testbed("KickStaRssiLow=-80\n");
    testbed.pAd->ApCfg.EntryLifeCheck = 0; // no station is removed for missing acknowledgments
    for (const auto &[dbm, stays] : {std::pair{-79, 1u}, {-110, 1u}, {-85, 0u}}) {
        std::fill_n(testbed.entry().AvgRssi, 4, s8(dbm));
        MacTableMaintenance(testbed.pAd);
        EXPECT_EQ(stays, testbed.countStations()) << dbm;
    }
    testbed.wait(10);
    EXPECT_EQ(1, testbed.deauths);
}

// On a card with two radios, each radio uses two of the four receive chains. The chip reports the RSSI of these two
// chains at their own indexes, or at the indexes 0 and 1.
TEST(StationMaintenance, StationWithLowRssiIsDeauthenticatedOnBothBands)
{
    Testbed testbed("BssidNum=2\nSSID1=two\nSSID2=five\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\n"
                    "KickStaRssiLow=-70;-70\n");
    ASSERT_EQ(0, testbed.open("vn0") | testbed.open("vn1"));
    for (const auto &[device, network] : {std::pair{"vn0", "two"}, {"vn1", "five"}})
        for (u32 i = 0; i < 8; i++) {
            Station &station = testbed.station(network + std::to_string(i));
            station.behaviour.dbm.fill(-85);
            ASSERT_TRUE(station.join(network));
            station.sendMessage(testbed.stack(device).address(), "hello");
        }
    testbed.wait(5000);
    EXPECT_EQ(0, testbed.pAd->MacTab.Size);
}

TEST(StationMaintenance, CommonCapabilitiesOfStationsAreStored)
{
    StationTestbed testbed;
    MAC_TABLE &table = testbed.pAd->MacTab;
    testbed.entry().MaxHTPhyMode = {.BW = BW_40, .MODE = MODE_HTMIX};
    MacTableMaintenance(testbed.pAd);
    EXPECT_FALSE(table.fAnyStationIsLegacy[0] || table.fAnyStation20Only[0]);
    EXPECT_TRUE(table.fAnyStationNonGF[0]);
    testbed.entry().MaxHTPhyMode = {.MODE = MODE_OFDM};
    MacTableMaintenance(testbed.pAd);
    EXPECT_TRUE(table.fAnyStationIsLegacy[0] && table.fAnyStation20Only[0]);
    testbed.entry().Sst = SST_AUTH; // a station that is not associated yet does not count
    MacTableMaintenance(testbed.pAd);
    EXPECT_FALSE(table.fAnyStationIsLegacy[0] || table.fAnyStation20Only[0] || table.fAnyStationNonGF[0]);
}

TEST(StationMaintenance, HeavyTrafficEnablesTxBurstUntilItEnds)
{
    StationTestbed testbed;
    MAC_TABLE_ENTRY &entry = testbed.entry();
    const auto second = [&](u32 bytes) {
        entry.AvgTxBytes = entry.AvgRxBytes = 0;
        entry.OneSecTxBytes = bytes;
        entry.OneSecTxCount = bytes / 1500;
        MacTableMaintenance(testbed.pAd);
        testbed.wait(5);
    };
    constexpr u32 best_effort = 1;
    const u16 &burst = testbed.qchip.firmware->asked.queues[best_effort].txop;
    const u16 usual = burst;
    second(100 << 17);
    EXPECT_EQ(0x60, burst);
    second(0);
    EXPECT_EQ(usual, burst);
}

// While a BSS is busy, it sends larger aggregates and waits longer before each transmission. The other BSS shares its
// transmit queues, and must not keep the longer wait after the busy BSS has closed.
TEST(StationMaintenance, ClosingBusyBssRestoresEdcaOfOthers)
{
    constexpr u32 longest_wait = 15, waits_of_set_0 = 0x20DA4;
    Testbed testbed("BssidNum=2\nSSID1=ci\nSSID2=guests\n");
    for (const char *device : {"vn0", "vn1"})
        ASSERT_EQ(0, testbed.open(device));
    Station &phone = testbed.station("phone"), &laptop = testbed.station("laptop");
    ASSERT_TRUE(phone.join("ci") && laptop.join("guests"));
    MacTableLookup(testbed.pAd, laptop.address().data())->AvgTxBytes = 200 << 17;
    testbed.wait(1000);
    ASSERT_EQ(longest_wait, testbed.qchip.peek(waits_of_set_0));
    EXPECT_EQ(0, testbed.close("vn1"));
    testbed.wait(2000);
    EXPECT_EQ(3u, testbed.qchip.peek(waits_of_set_0));
}
