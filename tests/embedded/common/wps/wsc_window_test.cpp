// How a WPS window opens and closes, which stations request WPS, and the messages to the WPS daemon.
#include "tests/fixtures/wps_daemon.h"
#include "tests/fixtures/wps_testbed.h"

#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/common/wps/wsc_daemon.h"
#include "ql_wifi/embedded/common/wps/wsc_messages.h"
#include "ql_wifi/embedded/common/wps/wsc_pbc.h"
#include "ql_wifi/embedded/common/wps/wsc_peers.h"
#include "ql_wifi/embedded/common/wps/wsc_pin.h"
#include "ql_wifi/os/linux/log.h"

#include <gtest/gtest.h>

static const u8 *mac_ending_with(u8 last)
{
    static u8 address[ADDR_LEN] = {2, 0, 0, 0, 0, 0};
    address[5] = last;
    return address;
}

struct WpsWindow : testing::Test, Testbed {
    WpsWindow() : Testbed("BssidNum=2\nSSID=ci;guests\n") { EXPECT_EQ(0, open("vn0")); }
    WSC_CTRL &wsc = pAd->ApCfg.MBSSID[0].WscControl;
};

// --- stations that request WPS ---------------------------------------------------------------------------------------
TEST_F(WpsWindow, PeerListEntryExpiresAfterThirtySeconds)
{
    WSC_PEER_LIST &list = wsc.WscPeerList;
    const auto number = [&] {
        WscMaintainPeerList(pAd, &wsc);
        return list.Num;
    };
    WscInsertPeerEntryByMAC(pAd, &list, mac_ending_with(1));
    wait(20'000);
    for (u8 i = 2; i < 50; i++)
        WscInsertPeerEntryByMAC(pAd, &list, mac_ending_with(i));
    EXPECT_EQ(32, number());
    WscDelListEntryByMAC(pAd, &list, mac_ending_with(9));
    wait(20'000);
    EXPECT_EQ(30, number()) << "the first one gave up";
    wait(11'000);
    EXPECT_EQ(0, number());
}

TEST_F(WpsWindow, TwoPbcStationsCauseSessionOverlap)
{
    const auto overlap = [&] {
        WscPBCSessionOverlapCheck(pAd);
        return bool(pAd->WscPBCOverlap);
    };
    WscPBC_DPID_FromSTA(pAd, mac_ending_with(1));
    WscPBC_DPID_FromSTA(pAd, mac_ending_with(1));
    EXPECT_FALSE(overlap());
    wait(60'000);
    WscPBC_DPID_FromSTA(pAd, mac_ending_with(2));
    EXPECT_TRUE(overlap());
    wait(61'000);
    EXPECT_FALSE(overlap()) << "the first one's two minutes are over";
}

TEST_F(WpsWindow, ProbeRequestWithWpsElementAddsPeer)
{
    const auto probe = [&](u8 sender, u8 id) {
        u8 frame[24] = {0x40};
        std::copy_n(pAd->ApCfg.MBSSID[0].wdev.bssid, ADDR_LEN, frame + 4);
        std::copy_n(mac_ending_with(sender), ADDR_LEN, frame + 10);
        WscCheckPeerDPID(pAd, frame, std::vector<u8>{0x00, 0x50, 0xF2, 4, 0x10, 0x12, 0, 2, 0, id});
    };
    probe(1, 0), probe(2, 4), probe(3, 5);
    EXPECT_EQ(1, wsc.WscPeerList.Num);
    EXPECT_EQ(0, pAd->ApCfg.MBSSID[1].WscControl.WscPeerList.Num);
    EXPECT_EQ(1, pAd->WscPBCStations.Num);
    wsc.WscMode = WSC_PBC_MODE;
    wsc.bWscTrigger = TRUE;
    probe(4, 0);
    EXPECT_EQ(1, wsc.WscPeerList.Num) << "a button was pushed: nobody's PIN counts";
}

TEST_F(WpsWindow, GeneratedKeyHasRequestedLengthAndNoSemicolon)
{
    u8 key[64];
    u16 len;
    for (const u32 form : {0u, 1u, 8u, 63u})
        for (u32 i = 0; i < 50; i++) {
            wsc.WscKeyASCII = form;
            WscGenRandomKey(pAd, &wsc, key, &len);
            const std::string text(key, key + len);
            EXPECT_TRUE(form == 0   ? len == 64 && text.find_first_not_of("0123456789abcdef") == std::string::npos
                        : form == 1 ? len >= 8 && len < 64
                                    : len == form)
                << text;
            for (const char c : text)
                EXPECT_TRUE(c > ' ' && c < 127 && c != ';') << text;
        }
}

// --- a client link scans for a pushed button -------------------------------------------------------------------------
struct WpsPbcScan : WpsWindow {
    WpsPbcScan()
    {
        wsc.pAd = pAd;
        wsc.EntryIfIdx = WSC_ENTRY_APCLI;
        wsc.WscConfMode = WSC_ENROLLEE;
        wsc.WscMode = WSC_PBC_MODE;
        wsc.bWscTrigger = TRUE;
        wsc.WscState = WSC_STATE_PBC_SCAN;
        pAd->ScanTab.BssNr = 0;
    }
    APCLI_ENTRY &link = pAd->ApCfg.ApCliTab[0];
    WSC_CTRL &wsc = link.WscControl;

    void addScanResult(const std::string &ssid, u8 channel, u8 last, u8 uuid, u8 id = 4)
    {
        BSS_ENTRY &entry = pAd->ScanTab.BssEntry[pAd->ScanTab.BssNr++];
        std::vector<u8> element{0xDD, 35,   0x00, 0x50, 0xF2, 4,  0x10, 0x41, 0, 1, 1,
                                0x10, 0x12, 0,    2,    0,    id, 0x10, 0x47, 0, 16};
        element.resize(37, uuid);
        entry.Channel = channel;
        entry.SsidLen = u8(ssid.size());
        std::copy(ssid.begin(), ssid.end(), entry.Ssid);
        std::copy_n(mac_ending_with(last), ADDR_LEN, entry.Bssid);
        entry.VarIELen = u16(element.size());
        std::copy(element.begin(), element.end(), entry.VarIEs);
    }
};

TEST_F(WpsPbcScan, DualBandRegistrarCountsOnce)
{
    wsc.WscPBCBandPref = 1;
    addScanResult("two", 6, 1, 7);
    addScanResult("other", 6, 9, 7, 0); // the button of this BSS was not pushed
    addScanResult("guests", 6, 3, 7);   // on the band of "two": only the UUID shows that the registrar is the same
    addScanResult("five", 36, 2, 7);
    WscPBCTimeOutAction(pAd, &wsc);
    EXPECT_EQ(1, wsc.WscPBCBssCount);
    EXPECT_STREQ("five", wsc.WscSsid.Ssid);
    EXPECT_EQ(2, wsc.WscBssid[5]);
    EXPECT_EQ(0, link.WantedSsidLen) << "nothing has succeeded yet";
    EXPECT_TRUE(link.Enable);
    wsc.WscPBCBandPref = 0;
    WscPBCTimeOutAction(pAd, &wsc);
    EXPECT_STREQ("five", wsc.WscSsid.Ssid) << "this card has no 2.4 GHz";
}

TEST_F(WpsPbcScan, RetryTimeoutSelectsNextCredential)
{
    wsc.WscProfile = {.ProfileCnt = 2, .Profile = {{3, "one", 1, 1}, {5, "other", 1, 1}}};
    wsc.bWscTrigger = FALSE;
    link.WantedBssid[0] = 2;
    for (const char *ssid : {"other", "one"}) {
        WscProfileRetryTimeout(pAd, &wsc);
        EXPECT_STREQ(ssid, link.WantedSsid);
        EXPECT_EQ(0, link.WantedBssid[0]) << "that was another network's";
    }
    link.RootWcid = 1;
    link.bValid = TRUE;
    pAd->MacTab.tr_entry[link.RootWcid].PortSecured = PORT_SECURED;
    WscProfileRetryTimeout(pAd, &wsc);
    EXPECT_STREQ("one", link.WantedSsid) << "the link has joined";
    link.bValid = FALSE;
    wsc.bWscTrigger = TRUE;
    WscProfileRetryTimeout(pAd, &wsc);
    EXPECT_STREQ("one", link.WantedSsid) << "a new run has begun";
}

TEST_F(WpsPbcScan, TwoPbcRegistrarsEndWps)
{
    wsc.HasLinkHold = link.Holds = TRUE;
    addScanResult("one", 36, 1, 7);
    addScanResult("other", 40, 9, 8);
    WscPBCTimeOutAction(pAd, &wsc);
    EXPECT_EQ(2, wsc.WscPBCBssCount);
    EXPECT_EQ(WSC_STATUS_PBC_TOO_MANY_AP, wsc.WscStatus);
    EXPECT_EQ(0u, wsc.WscConfMode);
    EXPECT_FALSE(link.Enable);
    EXPECT_EQ(0, link.Holds) << "its owner may use it again";
}

// --- messages to the WPS daemon --------------------------------------------------------------------------------------
TEST_F(WpsWindow, LongMessageReachesDaemonInFragments)
{
    WpsDaemon daemon(*this, "vn0");
    const air::Bytes data(250, 'x'), peer(mac_ending_with(5), mac_ending_with(5) + ADDR_LEN);
    const WSC_EVENT relayed{.type = WSC_OPCODE_UPNP_DATA, .flags = 1, .registrar_id = 9, .peer = mac_ending_with(5)};
    daemon.receivedMessages();
    EXPECT_TRUE(WscSendUPnPMessage(pAd, 0, relayed, data));
    EXPECT_EQ(2u, kernel.events.size());
    EXPECT_TRUE(
        WscSendUPnPMessage(pAd, 0, {.type = WSC_OPCODE_UPNP_DATA, .event_id = 7, .peer = mac_ending_with(5)}, data));
    EXPECT_FALSE(WscSendUPnPMessage(pAd, 0x22, relayed, data)) << "no such link";
    EXPECT_FALSE(WscSendUPnPMessage(pAd, 0, {.type = 4, .peer = mac_ending_with(5)}, data));
    const auto messages = daemon.receivedMessages();
    ASSERT_EQ(2u, messages.size());
    EXPECT_EQ(0x101, messages[0].flags);
    EXPECT_EQ(9u, messages[0].registrar_id);
    EXPECT_EQ(peer, messages[0].peer);
    EXPECT_EQ(data, messages[0].data);
    EXPECT_EQ(air::Bytes{}, messages[1].peer) << "an answer names nobody";
}

TEST_F(WpsWindow, StationIsDeauthenticatedAfterM2dTimeout)
{
    Station &phone = station("phone");
    ASSERT_TRUE(phone.join("ci"));
    std::copy_n(phone.address().begin(), ADDR_LEN, wsc.EntryAddr);
    wsc.M2DAckBalance = 1; // another M2D message has not been acknowledged yet
    WscM2DTimeOutAction(pAd, &wsc);
    EXPECT_TRUE(wsc.M2DTimerRunning) << "whoever begins anew can stop it";
    wait(4900);
    EXPECT_TRUE(phone.joined());
    wait(200);
    EXPECT_FALSE(phone.joined());
    EXPECT_FALSE(wsc.M2DTimerRunning);
}

// --- private commands for WPS ----------------------------------------------------------------------------------------
TEST_F(WpsWindow, ClosesAfterTwoMinutesOrStopCommand)
{
    EXPECT_NE(0, set("vn0", "WscGetConf=1")) << "it is off";
    EXPECT_EQ(0, set("vn0", "WscConfMode=9"));
    EXPECT_EQ(WSC_ENROLLEE, wsc.WscConfMode);
    EXPECT_EQ(0, set("vn0", "WscConfMode=7"));
    EXPECT_EQ(0, open("vn1")); // keeps the card running while vn0 is down
    for (const char *mode : {"WscMode=1", "WscMode=2"})
        for (const bool stopped : {true, false}) {
            EXPECT_EQ(0, set("vn0", mode));
            EXPECT_EQ(0, set("vn0", "WscGetConf=1"));
            EXPECT_EQ(0, close("vn0"));
            EXPECT_EQ(0, open("vn0"));
            wait(119'000);
            EXPECT_TRUE(wsc.bWscTrigger);
            EXPECT_TRUE(announcesRegistrar(wsc, mode[8] == '1' ? "10 41 00 01 01 10 12 00 02 00 00"
                                                               : "10 41 00 01 01 10 12 00 02 00 04"));
            if (stopped)
                EXPECT_EQ(0, set("vn0", "WscStop"));
            else
                wait(2'000);
            EXPECT_FALSE(wsc.bWscTrigger || announcesRegistrar(wsc));
        }
    EXPECT_EQ(0, set("vn0", "HideSSID=1"));
    EXPECT_EQ(0, set("vn0", "WscConfMode=7"));
    EXPECT_NE(0, set("vn0", "WscGetConf=1")) << "it would tell the name";
    EXPECT_EQ(0, wsc.WscIEBeacon.ValueLen);
}

TEST_F(WpsWindow, HiddenSsidSwitchesWpsOffUntilItIsConfiguredAgain)
{
    for (const char *command : {"WscConfMode=7", "HideSSID=1", "HideSSID=0"})
        EXPECT_EQ(0, set("vn0", command));
    EXPECT_NE(0, set("vn0", "WscGetConf=1"));
    EXPECT_EQ(0, wsc.WscIEBeacon.ValueLen);
    EXPECT_EQ(0, set("vn0", "WscConfMode=7"));
    EXPECT_EQ(0, set("vn0", "WscGetConf=1"));
}

TEST(WpsSecrets, PinAndPassphraseAreNotLogged)
{
    std::string log;
    Testbed testbed("SSID=ci\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\nWscConfMode=7\nWscConfStatus=2\n",
                    {.debug = LOG_LOUD, .console = [&](std::string_view piece) { log += piece; }});
    testbed.open("vn0");
    const std::string own = std::to_string(testbed.pAd->ApCfg.MBSSID[0].WscControl.WscEnrolleePinCode);
    for (const char *command : {"WscPinCode=12345670", "WscMode=1", "WscGetConf=1"})
        EXPECT_EQ(0, testbed.set("vn0", command));
    EXPECT_TRUE(air::joinByWps(testbed.station("phone"), "ci", "12345670"));
    for (const std::string &secret : {std::string("12345670"), own, std::string("open sesame"),
                                      std::string("31 32 33 34 35 36 37 30"), std::string("6f 70 65 6e 20 73")})
        EXPECT_EQ(std::string::npos, log.find(secret)) << log.substr(log.find(secret) - 200, 300);
    testbed.show("vn0", "WscPin");
    EXPECT_NE(std::string::npos, log.find(own)) << "but for whoever asks";
}
