#include "ql_wifi/hw_ctrl/resources/hdev.h"

#include "ql_wifi/embedded/common/interfaces/wifi_sys.h"
#include "ql_wifi/hw_ctrl/resources/hdev_omac.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wmm.h"
#include "tests/fixtures/radio.h"

#include "platform/kernel/sched.h"

#include <gtest/gtest.h>

struct Hdev : testing::Test {
    void acquireRadios(std::initializer_list<u32> slots)
    {
        for (u32 slot : slots)
            EXPECT_TRUE(HcAcquireRadioForWdev(pAd, radio.wdev(slot)));
    }
    // Acquires the radio for the BSSs 0 and 1. Stations then get WCID 1 to 124, and group keys WCID 125 to 127.
    void prepareWcids()
    {
        acquireRadios({0, 1});
        pAd->ApCfg.BssidNum = 1;
        HcSetMaxStaNum(pAd);
    }
    Radio radio;
    VSMP_ADAPTER *pAd = radio.pAd;
    HDEV_CFG &cfg = *pAd->pHdevCfg;
};

TEST_F(Hdev, FirmwareReceivesTheBandOfEachResource)
{
    const auto engines = [this] {
        return std::to_string(radio.band(0).IsBfCap) + std::to_string(radio.band(1).IsBfCap);
    };
    constexpr const char *ends = " MGMT0/0 MGMT1/1 PTA0/0";
    EXPECT_EQ(std::string("1: MU0/0 BF0/0 BF1/0 BF2/0") + ends, radio.describeBandControl());
    EXPECT_EQ("10", engines());

    acquireRadios({0, 3, Radio::LINK});
    EXPECT_EQ(std::string("1: BSS0/0 MBSS2/0 BSS1/0 MU0/0 BF0/0 BF1/0 BF2/0") + ends, radio.describeBandControl());

    // The beamforming engines serve only one band: 5 GHz as soon as an interface opens there.
    EXPECT_EQ(0, HcAddRepeaterEntry(radio.wdev(Radio::LINK), 5));
    EXPECT_EQ("1: REPT5/0", radio.describeBandControl());
    EDCA_SET edca{};
    HcAcquiredEdca(pAd, radio.wdev(0), &edca);
    acquireRadios({9});
    EXPECT_EQ(std::string("1: BSS0/0 MBSS2/0 BSS1/0 MBSS8/1 MU0/1 BF0/1 BF1/1 BF2/1 WMM0/0") + ends + " REPT5/0",
              radio.describeBandControl());
    EXPECT_EQ("01", engines());
    HcSetEdca(radio.wdev(0));
    EXPECT_EQ("1: WMM0/0", radio.describeBandControl());

    radio.initRadioResources(FALSE);
    acquireRadios({0, 9});
    EXPECT_EQ("0:", radio.describeBandControl());
    EXPECT_EQ(1, HcGetAmountOfBand(pAd));
    EXPECT_TRUE(HcIsBfCapSupport(radio.wdev(9)));
}

TEST_F(Hdev, OwnMacIndexDependsOnInterfaceTypeAndIsReleased)
{
    acquireRadios({Radio::LINK, 0, 1, 5});
    EXPECT_EQ(1, radio.wdev(Radio::LINK)->OmacIdx) << "0 waits for the main BSS";
    EXPECT_EQ(0, radio.wdev(0)->OmacIdx);
    EXPECT_EQ(0x11, radio.wdev(1)->OmacIdx);
    EXPECT_EQ(0x15, radio.wdev(5)->OmacIdx);

    // The link can't release its radio while it has a repeater client. When the link acquires a radio again, its old
    // repeater clients are removed first.
    WDEV *link = radio.wdev(Radio::LINK);
    ignore_failure(HcAddRepeaterEntry(link, 7));
    EXPECT_EQ(0x27, HcGetRepeaterOmac(pAd, &(const MAC_TABLE_ENTRY &)MAC_TABLE_ENTRY{.wdev = link, .ReptCliIdx = 7}));
    HcReleaseRadioForWdev(pAd, link);
    EXPECT_TRUE(HcIsRadioAcq(link));
    acquireRadios({Radio::LINK});
    EXPECT_EQ(0u, cfg.ReptOmacBitmap);
    EXPECT_EQ(1, link->OmacIdx);

    for (u32 slot : {Radio::LINK, 0u, 1u, 5u})
        HcReleaseRadioForWdev(pAd, radio.wdev(slot));
    EXPECT_EQ("", radio.describeUsedResources() + radio.describeFirmwareState());
    EXPECT_EQ(1, HcAddRepeaterEntry(link, 7));
}

TEST_F(Hdev, InterfacesOfABandShareItsChannel)
{
    EXPECT_TRUE(HcUpdateChannel(pAd, 11)) << "nobody is there yet";
    EXPECT_EQ(11, HcGetChannelByRf(pAd, RF_CAP_2G));

    acquireRadios({0, 1, 9});
    EXPECT_EQ(6, HcGetChannelByRf(pAd, RF_CAP_2G)) << "the interfaces' own";
    EXPECT_TRUE(HcUpdateChannel(pAd, 3));
    EXPECT_EQ(3, radio.wdev(0)->channel);
    EXPECT_EQ(3, radio.wdev(1)->channel);
    EXPECT_EQ(36, radio.wdev(9)->channel);
    HcUpdateRadio(pAd, BW_80, 42, 0);
    EXPECT_EQ(42, radio.wdev(9)->CentralChannel);
    EXPECT_EQ(1, HcGetTxRingIdx(pAd, radio.wdev(9)));

    // With a single band, all interfaces use the frequency band of the main BSS.
    radio.initRadioResources(FALSE);
    radio.wdev(9)->PhyMode = WMODE_5G;
    acquireRadios({0, 9});
    EXPECT_EQ(int(WMODE_2G), radio.wdev(9)->PhyMode);
    EXPECT_FALSE(HcUpdateChannel(pAd, 36));
    EXPECT_EQ(36, HcGetRadioChannel(pAd)) << "and it stays written";
    EXPECT_EQ(3, radio.wdev(0)->channel);
}

TEST_F(Hdev, InterfacesWithEqualEdcaShareAWmmSet)
{
    acquireRadios({0, 1, 2, 3, 4, 8, 9});
    EDCA_SET edca[] = {{}, {}, {}, {}, {}, {}, {}};
    const struct {
        u32 slot;
        u8 aifsn; // 0: no EDCA parameters are configured
        u8 set, users;
    } cases[] = {
        {0, 0, 0, 1}, {1, 0, 0, 2},
        {8, 0, 1, 1}, // slot 8 is on the second band
        {2, 5, 2, 1}, {3, 6, 3, 1},
        {4, 7, 0, 3}, // no WMM set is free: slot 4 shares the first WMM set of its band, which keeps its parameters
        {9, 8, 1, 2},
    };
    for (u32 i = 0; const auto &c : cases) {
        EDCA_SET &wanted = edca[i++];
        if (c.aifsn)
            wanted = {.bValid = TRUE, .Aifsn = {c.aifsn}};
        HcAcquiredEdca(pAd, radio.wdev(c.slot), &wanted);
        EXPECT_EQ(c.set, HcGetWmmIdx(pAd, radio.wdev(c.slot))) << c.slot;
        EXPECT_EQ(c.users, cfg.pWmmSet[c.set].RfCnt) << c.slot;
    }
    EXPECT_EQ(3, edca[0].Aifsn[0]) << "the defaults are written back";
    EXPECT_EQ(3, cfg.pWmmSet[0].Aifsn[0]);

    HcReleaseEdca(pAd, radio.wdev(0));
    HcReleaseEdca(pAd, radio.wdev(1));
    EXPECT_FALSE(HcGetEdca(pAd, radio.wdev(0)));
    EXPECT_EQ("", radio.told);
    HcReleaseEdca(pAd, radio.wdev(4));
    EXPECT_EQ("wmm0 none ", radio.runAndTakeRecordLog()) << "with its last user";
}

TEST_F(Hdev, OneWmmSetIsReservedForTheOtherBand)
{
    acquireRadios({0, 1, 2, 3, 8});
    EDCA_SET edca[5] = {};
    for (const u32 slot : {0, 1, 2, 3}) {
        edca[slot] = {.bValid = TRUE, .Aifsn = {u8(3 + slot)}};
        HcAcquiredEdca(pAd, radio.wdev(slot), &edca[slot]);
    }
    EXPECT_EQ(0, HcGetWmmIdx(pAd, radio.wdev(3))) << "shared";
    HcAcquiredEdca(pAd, radio.wdev(8), &edca[4]);
    EXPECT_EQ(3, HcGetWmmIdx(pAd, radio.wdev(8)));
    EXPECT_EQ(1, cfg.pWmmSet[3].BandIdx);
}

TEST_F(Hdev, WcidIsFreeAfterDriverAndChipReleasedIt)
{
    prepareWcids();
    EXPECT_EQ(125, HcGetMaxStaNum(pAd));
    WDEV *wdev = radio.wdev(0);
    const auto state = [&](u32 wcid) { return int(cfg.WcidCtrl.Entry[wcid].State); };

    EXPECT_EQ(1, HcAcquireUcastWcid(pAd, wdev));
    EXPECT_EQ(2, HcAcquireUcastWcid(pAd, wdev));
    EXPECT_EQ(255, HcReleaseUcastWcid(pAd, wdev, 1)) << "the chip never had it";
    EXPECT_EQ(WTC_STATE_FREE, state(1));
    HcHwAcquireWcid(pAd, 2);
    HcHwReleaseWcid(pAd, 2); // the chip has released the WCID, but the driver still uses it
    EXPECT_EQ(WTC_STATE_SW, state(2));
    HcHwAcquireWcid(pAd, 2);
    HcReleaseUcastWcid(pAd, wdev, 2);
    EXPECT_EQ(WTC_STATE_RELEASE_PENDING, state(2));
    HcHwReleaseWcid(pAd, 2);
    EXPECT_EQ(WTC_STATE_FREE, state(2));
    for (u8 wcid : {128, 255}) {
        EXPECT_EQ(wcid, HcReleaseUcastWcid(pAd, wdev, wcid));
        HcHwAcquireWcid(pAd, wcid);
        HcHwReleaseWcid(pAd, wcid);
        EXPECT_EQ(0, HcGetWcidLinkType(pAd, wcid));
    }
    for (u32 wcid = 1; wcid < 125; wcid++)
        EXPECT_EQ(wcid, HcAcquireUcastWcid(pAd, wdev));
    EXPECT_EQ(255, HcAcquireUcastWcid(pAd, wdev));
}

// If no WCID for group keys is free, the call waits until the chip releases one: here that of a BSS that is closing.
TEST_F(Hdev, GroupKeyWaitsUntilChipReleasesAWcid)
{
    prepareWcids();
    WDEV *wdev = radio.wdev(0);
    WifiSysOpen(pAd, radio.wdev(1));
    WifiSysApLinkUp(pAd, radio.wdev(1));
    radio.runAndTakeRecordLog();
    EXPECT_EQ(126, HcAcquireGroupKeyWcid(pAd, wdev));
    EXPECT_EQ(125, HcAcquireGroupKeyWcid(pAd, wdev));
    const u64 began = kern::now_us();
    WifiSysApLinkDown(pAd, radio.wdev(1));
    EXPECT_EQ(127, HcAcquireGroupKeyWcid(pAd, wdev));
    EXPECT_LT(kern::now_us() - began, 1000u);
    // Meanwhile, another thread that restarts the other band waits for a WCID, too.
    struct Other {
        VSMP_ADAPTER *pAd;
        WDEV *wdev;
        u8 wcid;
    } other{pAd, radio.wdev(1), 0};
    const auto asks = [](void *asker) {
        auto *its = static_cast<Other *>(asker);
        its->wcid = HcAcquireGroupKeyWcid(its->pAd, its->wdev);
        return 0;
    };
    kern::thread_run(asks, &other, "other band");
    EXPECT_EQ(255, HcAcquireGroupKeyWcid(pAd, wdev));
    EXPECT_GE(kern::now_us() - began, 29'900'000u);
    radio.runAndTakeRecordLog();
    EXPECT_EQ(255, other.wcid);
}
