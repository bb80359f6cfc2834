// Who may stay: the access point's look at its stations, once a second.
#include "tests/fixtures/house.h"

#include "ql_wifi/embedded/ap/stations/ap_maintenance.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"

#include "platform/air/passphrase.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

namespace {

constexpr u8 DEAUTH = 0xC0, NULL_DATA = 0x48, QOS_NULL = 0xC8;

struct StationTestbed : House {
    explicit StationTestbed(const std::string &more = "") : House("SSID=ci\nHT_BSSCoexistence=0\n" + more)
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
    u32 stations() const { return MacTableAssocStaNumGet(pAd); }

    Station &phone = station("phone");
    u32 deauths = 0, keepAlives = 0;
};

} // namespace

TEST(StationMaintenance, IdleStationIsDeauthenticated)
{
    StationTestbed house;
    ASSERT_EQ(1, house.stations());
    house.entry().StaIdleTimeout = 20;
    house.wait(18000);
    EXPECT_EQ(1, house.stations());
    house.phone.say(house.stack("vn0").address(), "still here");
    house.wait(18000);
    EXPECT_EQ(1, house.stations());
    EXPECT_EQ(0, house.deauths);
    house.wait(5000);
    EXPECT_EQ(0, house.pAd->MacTab.Size);
    EXPECT_EQ(1, house.deauths);
}

// Phones with nothing to say send frames without data, which no cipher seals.
TEST(StationMaintenance, StationSendingNullFramesStays)
{
    StationTestbed house("AuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\n");
    house.phone.supplicant = std::make_unique<air::Passphrase>("open sesame");
    ASSERT_TRUE(house.phone.join("ci"));
    house.entry().StaIdleTimeout = 20;
    for (u32 i = 0; i < 3; i++) {
        house.wait(15'000);
        house.phone.wake();
    }
    EXPECT_EQ(1, house.stations());
}

// Frames that nobody acknowledges would fill the air, or wait in the chip for a sleeper, and count as a sign of life.
TEST(StationMaintenance, StationVanishedDuringStreamIsRemoved)
{
    for (const bool dozes : {false, true}) {
        SCOPED_TRACE(dozes);
        StationTestbed house("EntryLifeCheck=100\n");
        const auto stream = [&](u32 seconds) {
            for (u32 i = 0; i < 20 * seconds; i++) {
                house.stack("vn0").send(house.phone.address(), "picture");
                house.wait(50);
            }
        };
        house.entry().StaIdleTimeout = 20;
        if (dozes)
            house.phone.doze();
        stream(30);
        house.wait(200);
        EXPECT_EQ(600u, house.phone.heard().size());
        house.phone.vanish();
        stream(3);
        EXPECT_EQ(1, house.stations());
        stream(dozes ? 20 : 10);
        EXPECT_EQ(0, house.stations());
    }
}

TEST(StationMaintenance, UnfinishedAssociationEndsAfterFiveSeconds)
{
    StationTestbed house;
    house.entry().Sst = SST_AUTH;
    house.entry().IdleSeconds = 0;
    house.wait(3000);
    EXPECT_EQ(1, house.pAd->MacTab.Size);
    house.wait(4000);
    EXPECT_EQ(0, house.pAd->MacTab.Size);
    EXPECT_EQ(0, house.deauths);
}

TEST(StationMaintenance, IdleStationGetsKeepAliveFrames)
{
    StationTestbed house("StationKeepAlive=10\n");
    house.wait(8000);
    EXPECT_EQ(0, house.keepAlives);
    house.wait(27000);
    EXPECT_EQ(3, house.keepAlives);

    // A sleeper finds a bit in the beacon instead.
    MAC_TABLE_ENTRY &entry = house.entry();
    house.pAd->MacTab.tr_entry[entry.wcid].PsMode = 1;
    house.wait(10000);
    EXPECT_EQ(3, house.keepAlives);
    EXPECT_TRUE(entry.pMbss->wdev.bcn_buf.TimBitmaps[entry.Aid / 8] >> entry.Aid % 8 & 1);
    EXPECT_TRUE(house.pAd->MacTab.fAnyStationInPsm);
}

TEST(StationMaintenance, StationWithLowRssiIsDeauthenticated)
{
    StationTestbed house("KickStaRssiLow=-80\n");
    house.pAd->ApCfg.EntryLifeCheck = 0; // nobody is counted out
    for (const auto &[dbm, stays] : {std::pair{-79, 1u}, {-110, 1u}, {-85, 0u}}) {
        std::fill_n(house.entry().AvgRssi, 4, s8(dbm));
        MacTableMaintenance(house.pAd);
        EXPECT_EQ(stays, house.stations()) << dbm;
    }
    house.wait(10);
    EXPECT_EQ(1, house.deauths);
}

TEST(StationMaintenance, CommonCapabilitiesOfStationsAreStored)
{
    StationTestbed house;
    MAC_TABLE &table = house.pAd->MacTab;
    house.entry().MaxHTPhyMode = {.BW = BW_40, .MODE = MODE_HTMIX};
    MacTableMaintenance(house.pAd);
    EXPECT_FALSE(table.fAnyStationIsLegacy[0] || table.fAnyStation20Only[0]);
    EXPECT_TRUE(table.fAnyStationNonGF[0]);
    house.entry().MaxHTPhyMode = {.MODE = MODE_OFDM};
    MacTableMaintenance(house.pAd);
    EXPECT_TRUE(table.fAnyStationIsLegacy[0] && table.fAnyStation20Only[0]);
    house.entry().Sst = SST_AUTH; // it does not count yet
    MacTableMaintenance(house.pAd);
    EXPECT_FALSE(table.fAnyStationIsLegacy[0] || table.fAnyStation20Only[0] || table.fAnyStationNonGF[0]);
}

TEST(StationMaintenance, HeavyTrafficEnablesTxBurstUntilItEnds)
{
    StationTestbed house;
    MAC_TABLE_ENTRY &entry = house.entry();
    const auto second = [&](u32 bytes) {
        entry.AvgTxBytes = entry.AvgRxBytes = 0;
        entry.OneSecTxBytes = bytes;
        entry.OneSecTxCount = bytes / 1500;
        MacTableMaintenance(house.pAd);
        house.wait(5);
    };
    constexpr u32 best_effort = 1;
    const u16 &burst = house.qchip.firmware->asked.queues[best_effort].txop;
    const u16 usual = burst;
    second(100 << 17);
    EXPECT_EQ(0x60, burst);
    second(0);
    EXPECT_EQ(usual, burst);
}

// Its fuller aggregates wait longer for their turn. The home network, which shares the queues, did so from then on.
TEST(StationMaintenance, ClosingBusyBssRestoresEdcaOfOthers)
{
    constexpr u32 longest_wait = 15, waits_of_set_0 = 0x20DA4;
    House house("BssidNum=2\nSSID1=ci\nSSID2=guests\n");
    for (const char *device : {"vn0", "vn1"})
        ASSERT_EQ(0, house.open(device));
    Station &phone = house.station("phone"), &laptop = house.station("laptop");
    ASSERT_TRUE(phone.join("ci") && laptop.join("guests"));
    MacTableLookup(house.pAd, laptop.address().data())->AvgTxBytes = 200 << 17;
    house.wait(1000);
    ASSERT_EQ(longest_wait, house.qchip.peek(waits_of_set_0));
    EXPECT_EQ(0, house.close("vn1"));
    house.wait(2000);
    EXPECT_EQ(3u, house.qchip.peek(waits_of_set_0));
}
