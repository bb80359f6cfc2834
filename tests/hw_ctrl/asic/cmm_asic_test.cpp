#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"

#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"

#include "tests/fixtures/bare_adapter.h"
#include "tests/fixtures/one_card.h"

#include <gtest/gtest.h>

// Arguments that the chip's operations received from the generic layer.
static std::vector<STA_REC_CFG> records;
static std::vector<STA_REC_BA_CFG> ba_updates;
static Status firmware_status;

struct Asic : testing::Test {
    OneCard card;
    VSMP_ADAPTER *pAd = card.pAd;
    WDEV *wdev = &pAd->ApCfg.MBSSID[0].wdev;

    void SetUp() override
    {
        card.open("vn0");
        pAd->archOps.archStaRecUpdate = [](VSMP_ADAPTER *, STA_REC_CFG cfg) {
            records.push_back(cfg);
            return firmware_status;
        };
        pAd->archOps.archUpdateStaRecBa = [](VSMP_ADAPTER *, STA_REC_BA_CFG cfg) {
            ba_updates.push_back(cfg);
            return STATUS_OK;
        };
    }
    void TearDown() override
    {
        for (MAC_TABLE_ENTRY &entry : pAd->MacTab.Content)
            entry.EntryType = ENTRY_TYPE_FREE;
    }
    MAC_TABLE_ENTRY &addStationEntry(u8 wcid)
    {
        MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[wcid];
        entry.EntryType = ENTRY_TYPE_STA_CLIENT;
        entry.wdev = wdev;
        entry.wcid = wcid;
        return entry;
    }
};

TEST_F(Asic, WcidIsReleasedThoughTheFirmwareRefusesTheRemoval)
{
    const u8 wcid = HcAcquireUcastWcid(pAd, wdev);
    ASSERT_NE(WCID_NONE, wcid);
    addStationEntry(wcid);
    firmware_status = STATUS_OK;
    EXPECT_EQ(0, AsicStaRecUpdate(pAd, wdev, 0, wcid, 0, STA_REC_STATE_CONNECT, 0, 1));
    HcReleaseUcastWcid(pAd, wdev, wcid);
    EXPECT_NE(wcid, HcAcquireUcastWcid(pAd, wdev)) << "the chip still holds it";

    firmware_status = Status(5);
    EXPECT_EQ(5, AsicStaRecUpdate(pAd, wdev, 0, wcid, 0, 0, 0, 0));
    EXPECT_EQ(wcid, HcAcquireUcastWcid(pAd, wdev));

    addStationEntry(9).wdev = nullptr;
    records.clear();
    EXPECT_EQ(-1, AsicStaRecUpdate(pAd, wdev, 0, 9, 0, STA_REC_STATE_CONNECT, 0, 1));
    EXPECT_TRUE(records.empty()) << "an entry without interface has no record";
}

TEST_F(Asic, BlockAckUpdateSendsSequenceAndWindowOfItsDirection)
{
    MAC_TABLE_ENTRY &entry = addStationEntry(3);
    entry.BAOriWcidArray[2] = 4;
    entry.BARecWcidArray[2] = 5;
    pAd->BATable.BAOriEntry[4].Sequence = 100;
    pAd->BATable.BAOriEntry[4].BAWinSize = 64;
    pAd->BATable.BARecEntry[5].LastIndSeq = 200;
    pAd->BATable.BARecEntry[5].BAWinSize = 32;

    ba_updates.clear();
    EXPECT_EQ(STATUS_OK, AsicUpdateBASession(pAd, 3, 2, 0, 64, 1, BA_SESSION_ORIGINATOR));
    EXPECT_EQ(STATUS_OK, AsicUpdateBASession(pAd, 3, 2, 0, 32, 0, BA_SESSION_RECIPIENT));
    EXPECT_NE(STATUS_OK, AsicUpdateBASession(pAd, 3, 8, 0, 64, 1, BA_SESSION_ORIGINATOR)); // there is no TID 8
    EXPECT_NE(STATUS_OK, AsicUpdateBASession(pAd, 200, 2, 0, 64, 1, BA_SESSION_ORIGINATOR));
    ASSERT_EQ(2u, ba_updates.size());
    EXPECT_EQ((std::array{100, 64, 4}),
              (std::array{int(ba_updates[0].BaStartSeq), int(ba_updates[0].BaWinSize), int(ba_updates[0].BaEnable)}));
    EXPECT_EQ((std::array{200, 32, 0}),
              (std::array{int(ba_updates[1].BaStartSeq), int(ba_updates[1].BaWinSize), int(ba_updates[1].BaEnable)}));
}

TEST_F(Asic, DisablingWmmAffectsOnlyStationsOfTheInterface)
{
    constexpr u32 WMM = 1;
    WDEV other{};
    addStationEntry(1).CapFlags = addStationEntry(2).CapFlags = WMM;
    pAd->MacTab.Content[2].wdev = &other;
    AsicSetEdcaParm(pAd, nullptr, wdev);
    EXPECT_EQ((std::pair{0u, WMM}),
              (std::pair{pAd->MacTab.Content[1].CapFlags & WMM, pAd->MacTab.Content[2].CapFlags & WMM}));
    pAd->MacTab.Content[2].wdev = nullptr;
}

TEST(AsicOpMissing, MissingChipOperationReturnsTheDefault)
{
    BareAdapter bare;
    bare.pAd->chipCap.hif_type = HIF_QL;
    EXPECT_EQ(0xFFFF, AsicGetTidSn(bare.pAd, 1, 0));
    EXPECT_TRUE(bare.kernel.logged("AsicGetTidSn"));
}
