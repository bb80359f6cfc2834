#include "ql_wifi/embedded/common/interfaces/wifi_sys.h"

#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wmm.h"
#include "ql_wifi/os/linux/timer.h"
#include "ql_wifi/records/assoc_req.h"
#include "tests/fixtures/radio.h"
#include "tests/fixtures/testbed.h"

#include "platform/chip/firmware.h"
#include "platform/chip/recovery.h"

#include <gtest/gtest.h>

// However late the request thread runs, the firmware must refuse no command, and all resources must be free in the end.
TEST(WifiSys, RandomScenariosLeakNoResourcesAndNoCommandIsRefused)
{
    Radio radio;
    const kern::Ledger before = radio.board.kernel.ledger();
    for (u32 seed = 1; seed <= 100; seed++) {
        radio.openAndCloseAtRandom(seed, [&] { radio.runAndTakeRecordLog(); });
        ASSERT_EQ("", radio.refused) << "seed " << seed;
        ASSERT_EQ("", radio.describeUsedResources() + radio.describeFirmwareState()) << "seed " << seed;
    }
    // Frees the timers of the group keys. The driver frees them when it stops a band, and this test stops no band.
    VSMP_AllTimerListRelease(radio.pAd);
    EXPECT_EQ(before, radio.board.kernel.ledger()) << radio.board.kernel.describe(before);
}

TEST(WifiSys, LinkUpAndDownSendTheCommandsOfEachInterfaceType)
{
    Radio radio;
    VSMP_ADAPTER *pAd = radio.pAd;
    const struct {
        u32 slot;
        const char *open, *up, *down, *closed;
    } cases[] = {
        {0, "mac0 on band0 ", "bss0 up 307 sta127:2 125 wmm0 ", "bss0 down 7 sta127:0 101 wmm0 none ",
         "mac0 off band0 "},
        {9, "mac19 on band1 ", "bss0 up 187 sta127:2 125 wmm0 ", "bss0 down 87 sta127:0 101 wmm0 none ",
         "mac19 off band1 "},
        {Radio::LINK, "mac1 on band0 ", "bss0 up 307 sta1:1 125 wmm0 ", "bss0 down 203 sta1:0 1 wmm0 none ",
         "mac1 off band0 "},
    };
    for (const auto &c : cases) {
        WDEV *wdev = radio.wdev(c.slot);
        const bool is_link = c.slot == Radio::LINK;
        WifiSysOpen(pAd, wdev);
        WifiSysOpen(pAd, wdev); // sends nothing: the interface is open
        EXPECT_EQ(c.open, radio.runAndTakeRecordLog());

        MAC_TABLE_ENTRY *root = is_link ? radio.insertStationEntry(wdev, ENTRY_TYPE_APCLI_ROOT) : nullptr;
        if (is_link) {
            pAd->ApCfg.ApCliTab[0].RootWcid = root->wcid;
            WifiSysApCliLinkUp(pAd, wdev, CLI_IDX_LINK, root);
        } else {
            WifiSysApLinkUp(pAd, wdev);
            EXPECT_TRUE(wdev->bss_ready);
        }
        EXPECT_EQ(c.up, radio.runAndTakeRecordLog());

        is_link ? WifiSysApCliLinkDown(pAd, wdev, CLI_IDX_LINK) : WifiSysApLinkDown(pAd, wdev);
        EXPECT_FALSE(wdev->bss_ready);
        EXPECT_EQ(c.down, radio.runAndTakeRecordLog());
        WifiSysApLinkDown(pAd, wdev); // sends nothing: the BSS is down
        if (root)
            radio.removeConnectedStation(root);
        WifiSysClose(pAd, wdev);
        WifiSysClose(pAd, wdev); // sends nothing: the interface is closed
        EXPECT_EQ(c.closed, radio.runAndTakeRecordLog());
        EXPECT_EQ("", radio.describeUsedResources() + radio.describeFirmwareState());
    }
}

// A station's record in the chip has the state "connected" if the station's port is open. With a closed port, the
// record has this state only if the station still has to authenticate, supports WPS or uses WEP.
TEST(WifiSys, StationRecordNeedsSecuredPortOrPendingAuthentication)
{
    Radio radio;
    VSMP_ADAPTER *pAd = radio.pAd;
    WDEV *wdev = radio.wdev(0);
    WifiSysOpen(pAd, wdev);
    WifiSysApLinkUp(pAd, wdev);
    radio.runAndTakeRecordLog();

    const struct {
        u8 port;
        u32 akm;
        u8 ieee8021x, wps;
        bool connected;
    } cases[] = {
        {PORT_SECURED, AKM_OPEN, 0, 0, true},        {PORT_NOT_SECURED, AKM_OPEN, 0, 0, false},
        {PORT_NOT_SECURED, AKM_WPA2PSK, 0, 0, true}, {PORT_NOT_SECURED, AKM_OPEN, 1, 0, true},
        {PORT_NOT_SECURED, AKM_OPEN, 0, 1, true},    {0, AKM_WPA2PSK, 0, 0, false},
    };
    for (const auto &c : cases) {
        MAC_TABLE_ENTRY *entry = radio.insertStationEntry(wdev);
        TR_ENTRY &tr = pAd->MacTab.tr_entry[entry->wcid];
        tr.PortSecured = c.port;
        entry->SecConfig.AuthMode = c.akm;
        entry->SecConfig.IEEE8021X = c.ieee8021x;
        const ASSOC_REQ_INFO assoc{.bWscCapable = c.wps};
        WifiSysApPeerLinkUp(pAd, entry, &assoc);
        EXPECT_EQ(c.connected ? "sta1:1 921 sta1:1 2 " : "sta1:0 921 ", radio.runAndTakeRecordLog());

        WifiSysUpdatePortSecur(pAd, entry);
        EXPECT_EQ(c.connected ? "sta1:2 1 " : "", radio.runAndTakeRecordLog());
        radio.removeConnectedStation(entry);
        EXPECT_EQ(c.connected ? "sta1:0 1 " : "", radio.runAndTakeRecordLog());
        EXPECT_EQ(WTC_STATE_FREE, pAd->pHdevCfg->WcidCtrl.Entry[1].State);
    }
}

// The card was removed while its interfaces were up, so their resources were not released. The next open must start
// with all resources free.
TEST(WifiSys, OpenAfterCardRemovalReclaimsAllResources)
{
    Radio radio;
    VSMP_ADAPTER *pAd = radio.pAd;
    for (u32 slot : {0u, 3u, 9u}) {
        WifiSysOpen(pAd, radio.wdev(slot));
        WifiSysApLinkUp(pAd, radio.wdev(slot));
        radio.addConnectedStation(radio.wdev(slot));
    }
    radio.runAndTakeRecordLog();
    pAd->Flags |= fVSMP_ADAPTER_NIC_NOT_EXIST;
    WifiSysApLinkDown(pAd, radio.wdev(0));
    WifiSysClose(pAd, radio.wdev(0)); // the other interfaces are not closed at all
    pAd->Flags &= ~fVSMP_ADAPTER_NIC_NOT_EXIST;

    radio.own_macs = radio.stations = {};
    radio.bsses = {};
    radio.initRadioResources(TRUE);
    EXPECT_EQ("", radio.describeUsedResources() + radio.describeFirmwareState());
    for (u32 slot : {0u, 3u, 9u}) {
        WifiSysOpen(pAd, radio.wdev(slot));
        WifiSysApLinkUp(pAd, radio.wdev(slot));
    }
    radio.runAndTakeRecordLog();
    EXPECT_EQ(3u, radio.bsses.size());
    EXPECT_EQ("", radio.refused);
}

TEST(WifiSys, LinkUpDuringPendingLinkDownKeepsWmmSet)
{
    Radio radio;
    WDEV *wdev = radio.wdev(0);
    WifiSysOpen(radio.pAd, wdev);
    WifiSysApLinkUp(radio.pAd, wdev);
    radio.runAndTakeRecordLog();
    WifiSysApLinkDown(radio.pAd, wdev);
    WifiSysApLinkUp(radio.pAd, wdev);
    radio.runAndTakeRecordLog();
    EXPECT_TRUE(HcGetEdca(radio.pAd, wdev));
}

TEST(WifiSys, BssWithoutAGroupKeyWcidStaysDown)
{
    Radio radio;
    VSMP_ADAPTER *pAd = radio.pAd;
    WifiSysOpen(pAd, radio.wdev(0));
    while (HcAcquireGroupKeyWcid(pAd, radio.wdev(0)) != WCID_NONE)
        ;
    radio.runAndTakeRecordLog();
    WifiSysApLinkUp(pAd, radio.wdev(0));
    EXPECT_EQ("wmm0 none ", radio.runAndTakeRecordLog()) << "no BSS, and its WMM set is given back";
    EXPECT_FALSE(radio.wdev(0)->bss_ready);
    EXPECT_EQ(0u, pAd->BssInfoIdxBitMap[0]);
    EXPECT_FALSE(HcGetEdca(pAd, radio.wdev(0)));
}

TEST(WifiSys, FailedRequestsFreeTheirData)
{
    Radio radio;
    VSMP_ADAPTER *pAd = radio.pAd;
    WDEV *wdev = radio.wdev(0);
    WifiSysOpen(pAd, wdev);
    WifiSysApLinkUp(pAd, wdev);
    radio.runAndTakeRecordLog();
    kern::Faults &faults = radio.board.kernel.faults;
    const kern::Ledger before = radio.board.kernel.ledger();
    const auto visit = [&](const std::string &what) {
        MAC_TABLE_ENTRY *entry = radio.addConnectedStation(wdev);
        const RA_PARAM param{.Type = RA_PARAM_SMPS};
        const int status = WifiSysUpdateRa(pAd, entry, &param, false);
        radio.removeConnectedStation(entry);
        radio.runAndTakeRecordLog();
        EXPECT_EQ(before, radio.board.kernel.ledger()) << what << '\n' << radio.board.kernel.describe(before);
        return status;
    };

    EXPECT_EQ(0, visit("all is well"));
    u32 lost = 0;
    for (u64 n = 1; n <= 6; n++) {
        faults.allocation = n;
        lost += visit("allocation " + std::to_string(n)) == STATUS_NO_RESOURCE;
        EXPECT_EQ("", radio.refused);
        EXPECT_EQ(std::set<u32>{127}, radio.stations);
    }
    EXPECT_EQ(1u, lost) << "a rate update without its parameters says nothing";
    faults.allocation = 0;
    pAd->Flags |= fVSMP_ADAPTER_NIC_NOT_EXIST;
    EXPECT_NE(0, visit("the card is gone"));
}

// The BSS closes while the chip recovers from an error, which takes longer than the 3 s that the driver waits.
TEST(WifiSys, BssClosedDuringErrorRecoveryStopsItsBeacon)
{
    Testbed testbed("BssidNum=2\nSSID1=a\nSSID2=b\n");
    ASSERT_EQ(0, testbed.open("vn0") | testbed.open("vn1"));
    chip::Recovery &recovery = *testbed.chip().recovery;
    recovery.silent_after = chip::Recovery::Stop;
    recovery.start();
    testbed.wait(500);
    testbed.close("vn1");
    testbed.wait(4000);
    recovery.silent_after = chip::Recovery::None;
    recovery.start();
    testbed.wait(2000);
    EXPECT_FALSE(testbed.qchip.firmware->asked.beacons[testbed.pAd->ApCfg.MBSSID[1].wdev.OmacIdx].enabled);
    EXPECT_TRUE(testbed.station("phone").join("a"));
}
