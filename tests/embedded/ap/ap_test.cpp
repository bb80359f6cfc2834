// BSSs open and close, and their bands start and stop. Beacons announce the protection that stations and neighbouring
// access points need.
#include "tests/fixtures/one_card.h"

#include "ql_wifi/embedded/ap/ap.h"
#include "ql_wifi/embedded/ap/ap_protection.h"
#include "ql_wifi/embedded/ap/stations/ap_security.h"
#include "ql_wifi/embedded/common/tasks/cmd_queue.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"

#include "platform/chip/asked.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

namespace {

constexpr u64 SECOND = 1'000'000;

struct AccessPointCard : OneCard {
    explicit AccessPointCard(std::string profile) : OneCard({.profile = std::move(profile)}) {}

    MBSS_ENTRY &bss(u32 idx) { return pAd->ApCfg.MBSSID[idx]; }
    std::string ownMacsWithBeacons() // Returns the indices of the chip's own MAC addresses that have beacons.
    {
        kernel.run(SECOND / 10);
        std::string text;
        const auto &beacons = qchip.firmware->asked.beacons;
        for (u32 i = 0; i < beacons.size(); i++)
            if (beacons[i].enabled)
                text += std::to_string(i) + " ";
        return text;
    }
    // Returns byte `at` of the element's body, or 0xEE if the beacon lacks the element.
    u8 readBeaconElementByte(u32 own_mac, u8 id, u32 at)
    {
        kernel.run(SECOND / 10);
        const auto &frame = qchip.firmware->asked.beacons[own_mac].frame;
        for (u32 pos = 32 + 36; pos + 2 < frame.size(); pos += 2 + frame[pos + 1])
            if (frame[pos] == id)
                return frame[pos + 2 + at];
        return 0xEE;
    }
    void addStation(u32 wcid, u32 idx, u8 highest_rate, u16 capability)
    {
        MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[wcid];
        entry.EntryType = ENTRY_TYPE_STA_CLIENT;
        entry.Sst = SST_ASSOC;
        entry.wdev = &bss(idx).wdev;
        entry.MaxSupportedRate = highest_rate;
        entry.CapabilityInfo = capability;
    }
};

} // namespace

TEST(AccessPoint, BandStopsAndStartsWhileOtherBandRuns)
{
    AccessPointCard card("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=two\nSSID2=five\n");
    ASSERT_EQ(0, card.open("vn0"));
    ASSERT_EQ(0, card.open("vn1"));
    const std::string both = card.ownMacsWithBeacons();
    EXPECT_EQ("0 17 ", both);

    APStopByRf(card.pAd, RF_CAP_5G);
    EXPECT_EQ("0 ", card.ownMacsWithBeacons());
    card.bss(1).SsidLen = 33; // an invalid length: the BSS gets its default SSID
    APStartUpByRf(card.pAd, RF_CAP_5G);
    EXPECT_EQ(both, card.ownMacsWithBeacons());
    EXPECT_STREQ("HT_AP1", card.bss(1).Ssid);
    APStopByRf(card.pAd, RF_CAP_2G);
    EXPECT_EQ("17 ", card.ownMacsWithBeacons());
    APStartUp(card.pAd);
    EXPECT_EQ(both, card.ownMacsWithBeacons());
    EXPECT_EQ(0, card.close("vn1"));
    EXPECT_EQ("0 ", card.ownMacsWithBeacons());
}

// Closing a BSS also runs the commands that are still queued. A queued band restart must not start the closing BSS
// again.
TEST(BandRestart, QueuedRestartDoesNotReopenClosedBss)
{
    AccessPointCard card("WirelessMode=9\nChannel=6\n");
    ASSERT_EQ(0, card.open("vn0"));
    const u8 rf = RF_CAP_2G;
    ignore_failure(VSEnqueueInternalCmd(card.pAd, CMDTHREAD_AP_SOFT_RESTART, &rf, sizeof rf));
    EXPECT_EQ("0 ", card.ownMacsWithBeacons());
    ignore_failure(VSEnqueueInternalCmd(card.pAd, CMDTHREAD_AP_SOFT_RESTART, &rf, sizeof rf));
    EXPECT_EQ(0, card.close("vn0"));
    EXPECT_EQ(WLAN_OPER_STATE_CLOSE, wlan_operate_get_state(&card.bss(0).wdev));
    EXPECT_EQ(BSS_INFO_STATE_NONE, card.bss(0).wdev.bss_info_argument.State);
}

// The first open creates a network device for each BSS. Closing the card keeps the devices, and unloading the module
// removes them.
TEST(AccessPoint, BssesOpenAndCloseInAnyOrder)
{
    AccessPointCard card("BssidNum=3\nSSID1=one\nSSID2=two\nSSID3=three\n");
    ASSERT_EQ(0, card.open("vn0")); // also creates the devices of the other BSSs
    EXPECT_EQ(0, card.close("vn0"));
    for (const char *first : {"vn0", "vn2"}) { // `first`: the device that opens first, and so initializes the card
        const char *second = std::string(first) == "vn0" ? "vn2" : "vn0";
        ASSERT_EQ(0, card.open(first));
        EXPECT_EQ(std::string(first) == "vn0" ? "0 " : "18 ", card.ownMacsWithBeacons());
        ASSERT_EQ(0, card.open(second));
        EXPECT_EQ("0 18 ", card.ownMacsWithBeacons());
        EXPECT_NE(card.bss(0).wdev.bssid[0], card.kernel.device("vn2")->dev_addr[0]);
        EXPECT_EQ(0, card.close("vn0"));
        EXPECT_EQ("18 ", card.ownMacsWithBeacons());
        EXPECT_EQ(0, card.close("vn2"));
    }
    card.kernel.faults = {};
    card.kernel.faults.module_reference = true;
    EXPECT_NE(0, card.open("vn1"));
    card.kernel.faults = {};
    EXPECT_EQ(0, card.open("vn1"));
    EXPECT_EQ(0, card.close("vn1"));
    EXPECT_EQ(0, card.kernel.unloadModule());
    EXPECT_EQ(kern::Ledger{}, card.kernel.ledger()) << card.kernel.describe({});
}

// A station that supports only 802.11b makes the BSSs of its band use ERP protection. The other band doesn't change.
TEST(Protection, LegacyStationEnablesErpProtectionOnItsBandOnly)
{
    constexpr u16 all_short = 0x0420;
    AccessPointCard card("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nShortSlot=1\nSSID1=a\nSSID2=b\n");
    ASSERT_EQ(0, card.open("vn0"));
    ASSERT_EQ(0, card.open("vn1"));
    VSMP_ADAPTER *pAd = card.pAd;
    const auto look = [&] {
        for (u32 idx : {0, 1})
            ApUpdateCapabilityAndErpIe(pAd, &card.bss(idx));
        return std::array<u32, 4>{pAd->ApCfg.ErpIeContent, card.readBeaconElementByte(0, 42, 0),
                                  card.bss(0).CapabilityInfo & 0x0420u, card.bss(1).CapabilityInfo & 0x0420u};
    };
    using Seen = std::array<u32, 4>;
    EXPECT_EQ((Seen{0, 0, 0x0420, 0x0020}), look());
    // 5 GHz needs no ERP protection, so a 5 GHz station without short slots and short preambles changes nothing
    card.addStation(1, 1, 11, 0);
    EXPECT_EQ((Seen{0, 0, 0x0420, 0x0020}), look());
    card.addStation(2, 0, 3, all_short);
    EXPECT_EQ((Seen{3, 3, 0x0020, 0x0020}), look());
    pAd->CommonCfg.UseBGProtection = 2;
    EXPECT_EQ((Seen{1, 1, 0x0020, 0x0020}), look());
    pAd->MacTab.Content[1].EntryType = pAd->MacTab.Content[2].EntryType = ENTRY_TYPE_FREE;
}

TEST(AccessPoint, Dot11hSettingChangesSpectrumManagementBit)
{
    AccessPointCard card("WirelessMode=14\nChannel=36\nIEEE80211H=0\n");
    ASSERT_EQ(0, card.open("vn0"));
    for (const u32 on : {1, 0}) {
        ASSERT_EQ(0, card.set("vn0", "IEEE80211H=" + std::to_string(on)));
        card.kernel.run(2 * SECOND);
        EXPECT_EQ(on << 8, card.bss(0).CapabilityInfo & 0x0100u);
    }
}

TEST(Protection, LegacyStationsAndNeighbourApsSetHtProtectionMode)
{
    AccessPointCard card("WirelessMode=9\nChannel=6\nHT_BW=1\nHT_BSSCoexistence=0\n");
    ASSERT_EQ(0, card.open("vn0"));
    // The driver's time, `Mlme.Now32`, must differ from 0. As NonHtBssSeenTime, 0 means that no such BSS was seen.
    card.kernel.run(2 * SECOND);
    VSMP_ADAPTER *pAd = card.pAd;
    const struct {
        u32 neighbour_seen;
        u8 only_20, legacy, non_gf;
        u8 announced;
        u32 asked;
    } cases[] = {
        {0, 0, 0, 0, 0x00, 0},
        {pAd->Mlme.Now32, 0, 0, 0, 0x01, PROTECT_NON_MEMBER | PROTECT_GF},
        {0, 1, 0, 0, 0x02, PROTECT_HT20},
        {0, 1, 1, 1, 0x07, PROTECT_NON_HT_MIX | PROTECT_GF},
    };
    for (const auto &c : cases) {
        WDEV *wdev = &card.bss(0).wdev;
        wdev->asked.ProtectModes = 0;
        pAd->ApCfg.NonHtBssSeenTime[0] = c.neighbour_seen;
        pAd->MacTab.fAnyStation20Only[0] = c.only_20;
        pAd->MacTab.fAnyStationIsLegacy[0] = c.legacy;
        pAd->MacTab.fAnyStationNonGF[0] = c.non_gf;
        APUpdateOperationMode(pAd, wdev);
        EXPECT_EQ(c.asked, wdev->asked.ProtectModes);
        EXPECT_EQ(c.announced, card.readBeaconElementByte(0, 61, 2) & 7);
    }
}

// APSecInit derives the group cipher from the configured security. If the BSS allows TKIP and CCMP as pairwise ciphers,
// group frames must use TKIP, which all its stations can decrypt.
TEST(AccessPoint, GroupCipherFollowsConfiguredSecurity)
{
    const struct {
        u32 akm, pairwise, group;
        u8 key_id;
    } cases[] = {
        {0, 0, CIPHER_NONE, 0},
        {AKM_OPEN, CIPHER_WEP40, CIPHER_WEP40, 2},
        {AKM_WPA2PSK, CIPHER_CCMP128, CIPHER_CCMP128, 1},
        {AKM_WPAPSKWPA2PSK, CIPHER_TKIPCCMP128, CIPHER_TKIP, 1},
    };
    AccessPointCard card("");
    for (const auto &c : cases) {
        WDEV *wdev = &card.bss(0).wdev;
        SEC_CONFIG &sec = wdev->SecConfig;
        sec.AuthMode = c.akm;
        sec.PairwiseCipher = c.pairwise;
        sec.GroupCipher = sec.GroupKeyId = 0;
        sec.DefaultKeyId = 2;
        APSecInit(card.pAd, wdev);
        EXPECT_EQ(c.group, sec.GroupCipher);
        EXPECT_EQ(c.key_id, sec.GroupKeyId);
    }
}
