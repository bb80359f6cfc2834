#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"

#include "ql_wifi/embedded/common/beacon/tim.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/packet.h"
#include "tests/fixtures/one_card.h"

#include "platform/chip/data_path.h"

#include <gtest/gtest.h>

using Addr = std::array<u8, ADDR_LEN>;

struct MacTable : testing::Test {
    OneCard card;
    VSMP_ADAPTER *pAd = card.pAd;
    MBSS_ENTRY &bss = pAd->ApCfg.MBSSID[0];
    MAC_TABLE &table = pAd->MacTab;
    std::vector<u64> before;

    void SetUp() override
    {
        ASSERT_EQ(0, card.open("vn0"));
        runKernelBriefly();
        before = allocatedResources();
    }
    void runKernelBriefly() { card.kernel.run(20000); }
    static Addr addr(u32 number, u8 group = 0) { return {0x02, 0, 0, group, u8(number >> 8), u8(number)}; }
    MAC_TABLE_ENTRY *insertEntry(const Addr &who, u32 type = ENTRY_TYPE_STA_CLIENT)
    {
        return MacTableInsertEntry(pAd, who.data(), &bss.wdev, type);
    }
    int deleteEntry(u32 wcid, const Addr &who) { return MacTableDeleteEntry(pAd, wcid, who.data()); }
    u32 countUsedWcids() const
    {
        u32 taken = 0;
        for (u32 wcid = 1; wcid < HcGetMaxStaNum(pAd); wcid++)
            taken += pAd->pHdevCfg->WcidCtrl.Entry[wcid].State != WTC_STATE_FREE;
        return taken;
    }
    std::vector<u64> allocatedResources() const
    {
        const kern::Ledger ledger = card.kernel.ledger();
        return {ledger.packets, ledger.timers, pAd->TimerList.count};
    }
    void expectNoStationsAndNoLeaks()
    {
        runKernelBriefly();
        EXPECT_EQ((std::vector<u32>{0, 0, 0, 0, 0}),
                  (std::vector<u32>{table.Size, bss.StaCount, pAd->StaCount, table.MGroupNum, countUsedWcids()}));
        EXPECT_EQ(before, allocatedResources());
    }
};

TEST_F(MacTable, EntriesAreReusedForSixHundredStations)
{
    std::vector<std::pair<u32, Addr>> here;
    for (u32 number = 0; number < 600; number++) {
        const Addr who = addr(number);
        if (here.size() == 100) {
            for (u32 i = 0; i < 100; i += 1 + number % 3) // deletes stations in all parts of the table
                EXPECT_TRUE(deleteEntry(here[i].first, here[i].second));
            std::erase_if(here, [this](const auto &one) { return !MacTableLookup(pAd, one.second.data()); });
            runKernelBriefly();
        }
        MAC_TABLE_ENTRY *entry = insertEntry(who);
        ASSERT_TRUE(entry) << number;
        here.emplace_back(entry->wcid, who);
        EXPECT_EQ(entry, MacTableLookup(pAd, who.data()));
    }
    EXPECT_EQ(here.size(), bss.StaCount);
    for (const auto &[wcid, who] : here)
        deleteEntry(wcid, who);
    expectNoStationsAndNoLeaks();
}

TEST_F(MacTable, RefusedInsertOrDeleteChangesNothing)
{
    bss.MaxStaNum = 1;
    const MAC_TABLE_ENTRY *only = insertEntry(addr(1));
    ASSERT_TRUE(only);
    EXPECT_FALSE(insertEntry(addr(2))) << "the BSS is full";
    bss.MaxStaNum = 0;
    EXPECT_FALSE(insertEntry(addr(2), ENTRY_CAT_MCAST));
    pAd->ApCfg.ApCliTab[0].RootWcid = WCID_NONE;
    EXPECT_FALSE(insertEntry(addr(2), ENTRY_TYPE_REPEATER_CLI)) << "its link is down";

    const u32 wcid = only->wcid;
    EXPECT_FALSE(deleteEntry(HcGetMaxStaNum(pAd), addr(1)));
    const u8 tim_bit = u8(1 << wcid % 8), &tim_byte = bss.wdev.bcn_buf.TimBitmaps[wcid / 8];
    set_tim_bit(&bss, u16(wcid), true);
    EXPECT_TRUE(deleteEntry(wcid, addr(2))) << "the entry belongs to another station";
    EXPECT_EQ(tim_bit, tim_byte);
    EXPECT_EQ(only, MacTableLookup(pAd, addr(1).data()));
    deleteEntry(wcid, addr(1));
    EXPECT_EQ(0, tim_byte);
    EXPECT_TRUE(deleteEntry(wcid, addr(1))) << "once more";
    expectNoStationsAndNoLeaks();
}

// The chip may confuse stations whose addresses have the same first four bytes. MGroupNum counts the groups of such
// addresses.
TEST_F(MacTable, StationsWithSimilarAddressesAreCounted)
{
    const MAC_TABLE_ENTRY *others[] = {insertEntry(addr(1, 1)), insertEntry(addr(1, 2)), insertEntry(addr(1, 3))};
    const MAC_TABLE_ENTRY *one = insertEntry(addr(1)), *two = insertEntry(addr(2));
    EXPECT_EQ(1, table.MGroupNum);
    const u32 first = one->wcid, second = two->wcid;
    for (u8 group = 1; group <= 3; group++)
        deleteEntry(others[group - 1]->wcid, addr(1, group));
    deleteEntry(first, addr(1));
    EXPECT_EQ(0, table.MGroupNum);
    deleteEntry(second, addr(2));
    expectNoStationsAndNoLeaks();
}

TEST_F(MacTable, RemovedStationReleasesItsResources)
{
    MAC_TABLE_ENTRY *entry = insertEntry(addr(1));
    packet_list_append(&entry->UapsdQueue[2], VsmpOSNetPktAlloc(pAd, 100));
    entry->UapsdHeld = VsmpOSNetPktAlloc(pAd, 100);
    HT_OPERATION *addht = wlan_operate_get_addht(&bss.wdev);
    addht->Info2 = 3;

    bss.wdev.channel = 6;
    const VENDOR_CAP four_streams{.ext_vendor_cap = 0x10};
    MacTableSetEntryVnCap(pAd, entry, &four_streams);
    EXPECT_EQ(0x70010104u, reg_read(pAd, 0x1527C));
    deleteEntry(entry->wcid, addr(1));
    EXPECT_EQ(0x40010104u, reg_read(pAd, 0x1527C));
    EXPECT_EQ(0, addht->Info2 & 3);
    expectNoStationsAndNoLeaks();
}

TEST_F(MacTable, ResetDeauthenticatesAssociatedStations)
{
    const auto &sent = card.qchip.data->sent;
    const std::size_t already = sent.size();
    insertEntry(addr(1))->Sst = SST_ASSOC;
    insertEntry(addr(2))->Sst = SST_AUTH;
    insertEntry(addr(3))->Sst = SST_ASSOC;
    MacTableResetWdev(pAd, &pAd->ApCfg.ApCliTab[0].wdev);
    EXPECT_EQ(3, table.Size) << "another interface's";
    MacTableReset(pAd);
    // the WCIDs become free when the chip has sent the deauthentication frames
    card.kernel.runUntil([this] { return !countUsedWcids(); }, 5'000'000);
    expectNoStationsAndNoLeaks();
    ASSERT_EQ(already + 2, sent.size());
    EXPECT_EQ(0xC0, sent.back().frame[0]);
    EXPECT_EQ(2, sent.back().frame[24]);
}

TEST_F(MacTable, ClosingInterfaceRemovesStations)
{
    insertEntry(addr(1))->Sst = SST_ASSOC;
    EXPECT_EQ(0, card.close("vn0"));
    EXPECT_EQ(0, card.open("vn0"));
    EXPECT_FALSE(MacTableLookup(pAd, addr(1).data()));
}
