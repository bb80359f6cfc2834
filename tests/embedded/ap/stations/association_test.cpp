#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/mcu/fw_ids.h"
#include "tests/fixtures/bytes.h"
#include "tests/fixtures/radar_testbed.h"

#include "platform/air/passphrase.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

#include <set>

namespace {

// Returns the best rate to a station, such as "OFDM7" or "VHT80 19". For VHT, the MCS index is increased by 16 for each
// stream after the first.
std::string describeBestRateTo(VSMP_ADAPTER *pAd, const Station &station)
{
    constexpr const char *modes[] = {"CCK", "OFDM", "HT", "GF", "VHT"}, *widths[] = {"20 ", "40 ", "80 ", "160 "};
    const MAC_TABLE_ENTRY *entry = MacTableLookup(pAd, station.address().data());
    if (!entry || entry->Sst != SST_ASSOC)
        return "nobody";
    const TX_RATE_WORD rate = entry->MaxHTPhyMode;
    return modes[rate.MODE] + std::string(rate.MODE < 2 ? "" : widths[rate.BW]) + std::to_string(rate.MCS);
}

} // namespace

TEST(Association, StatusAndRateFollowCapabilitiesAndSecurity)
{
    const auto as_it_is = [](Station &) {};
    const auto without_vht = [](Station &s) { s.behaviour.vht.clear(); };
    const auto legacy = [](Station &s) { s.behaviour.ht.clear(), s.behaviour.vht.clear(); };
    const auto only_b = [=](Station &s) {
        legacy(s);
        s.behaviour.rates = {0x82, 0x84, 0x8B, 0x96};
        s.behaviour.more_rates.clear();
    };
    const auto with_key = [=](Station &s) {
        legacy(s);
        s.behaviour.authentication = 1;
        s.behaviour.wep_key = {'1', '2', '3', '4', '5'};
    };
    const std::string two = "SSID=ci\nChannel=6\nWirelessMode=",
                      wep = "EncrypType=WEP\nKey1Type=1\nKey1Str=12345\nDefaultKeyID=1\n",
                      five = "SSID=ci\nChannel=36\nCountryRegionABand=7\nWirelessMode=14\nHT_BW=1\nVHT_BW=";
    const struct {
        std::string profile;
        std::function<void(Station &)> as;
        u16 status;
        const char *rate;
    } cases[] = {
        {two + "9\n", as_it_is, 0, "HT20 15"},
        {two + "9\nHT_BW=1\nHT_BSSCoexistence=0\n", as_it_is, 0, "HT40 15"},
        {two + "9\n", legacy, 0, "OFDM7"},
        {two + "9\n", [](Station &s) { s.behaviour.ht.resize(10); }, 0, "OFDM7"}, // HT capabilities of 10 bytes, not 26
        {two + "9\n", only_b, 0, "CCK3"},
        {two + "4\n", only_b, 18, "nobody"}, // 802.11g only
        {two + "6\n", legacy, 18, "nobody"}, // 802.11n only
        {two + "1\n", as_it_is, 0, "CCK3"},
        {five + "1\n", as_it_is, 0, "VHT80 25"},
        {five + "0\n", as_it_is, 0, "VHT40 25"},
        {five + "1\n", without_vht, 0, "HT40 15"},
        // the BSS once failed to open with these settings
        {"SSID=ci\nDBDC_MODE=1\nChannel=36\nWirelessMode=17\n", as_it_is, 0, "VHT20 24"},
        {five + "1\nVHT_DisallowNonVHT=1\n", without_vht, 18, "nobody"},
        {two + "9\nAuthMode=SHARED\n" + wep, with_key, 0, "OFDM7"},
        {two + "9\nAuthMode=SHARED\n" + wep, [=](Station &s) { with_key(s), s.behaviour.wep_key[0]++; }, 0xFFFF,
         "nobody"},
        {two + "9\nAuthMode=OPEN\n", with_key, 13, "nobody"},
        {two + "9\nAccessPolicy0=1\nAccessControlList0=00:11:22:33:44:55\n", as_it_is, 1, "nobody"},
        {two + "9\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=12345678\n", as_it_is, 12, "nobody"},
        // AuthMode is misspelt in the next two rows
        {two + "9\nAuthMode=WPA2-PSK\nEncrypType=AES\nWPAPSK=12345678\n", as_it_is, 12, "nobody"},
        {two + "9\nAuthMode=WPA2-PSK\nEncrypType=CCMP\nWPAPSK=12345678\n", as_it_is, 12, "nobody"},
        {two + "9\nAuthMode=OPEN\nEncrypType=AES\nWPAPSK=12345678\n", as_it_is, 12, "nobody"},
        {two + "9\nAuthMode=OPEN\nEncrypType=AES\n", as_it_is, 12, "nobody"},
        {two + "9\nAuthMode=WPA2-PSK\nEncrypType=NONE\nWPAPSK=12345678\n", as_it_is, 12, "nobody"},
        // EncrypType is misspelt
        {two + "9\nAuthMode=OPEN\nEncrypType=CCMP\nWPAPSK=12345678\n", as_it_is, 12, "nobody"},
        // AuthMode is invalid, and EncrypType is missing
        {two + "9\nAuthMode=0\nWPAPSK=12345678\n", as_it_is, 12, "nobody"},
        {two + "9\nAuthMode=OPEN\nWPAPSK=12345678\n", as_it_is, 0, "HT20 15"},
        // the initial profile of many routers
        {two + "9\nAuthMode=OPEN\nEncrypType=NONE\nWPAPSK=12345678\n", as_it_is, 0, "HT20 15"},
        {two + "9\nAuthMode=\r\nEncrypType=\r\nWPAPSK=\r\n", as_it_is, 0, "HT20 15"}, // all values are empty
        {two + "9\nNoForwarding=1\n", [](Station &s) { s.behaviour.dbm.fill(-95); }, 0, "HT20 15"},
    };
    for (const auto &c : cases) {
        Testbed testbed(c.profile);
        ASSERT_EQ(0, testbed.open("vn0"));
        Station &phone = testbed.station("phone");
        c.as(phone);
        EXPECT_EQ(c.status == 0, phone.join("ci")) << c.profile;
        EXPECT_EQ(c.status, phone.status) << c.profile;
        EXPECT_EQ(c.rate, describeBestRateTo(testbed.pAd, phone)) << c.profile;
    }
}

// Misspelt or contradictory security settings must not open the BSS to any station. Devices that know the passphrase or
// WEP key must be able to join.
TEST(Association, MisspeltSecurityInProfileKeepsNetworkProtected)
{
    for (const char *lines : {"AuthMode=WPA2PSK\nEncryptType=AES\nWPAPSK=open sesame\n", // "EncryptType" is misspelt
                              "AuthMode=WPA2PSK\nEncrypType=NONE\nWPAPSK=open sesame\n",
                              "AuthMode=WPA2-PSK\nEncrypType=NONE\nWPAPSK=open sesame\n",
                              "AuthMode=psk2\nEncrypType=NONE\nWPAPSK=open sesame\n",
                              "AuthMode=SHARED\nEncrypType=AES\nWPAPSK=open sesame\n",
                              "AuthMode=OPEN\nEncrypType=CCMP\nWPAPSK=open sesame\n",
                              "AuthMode=OPEN\nEncrypType=AES\nWpaMixPairCipher=NONE\nWPAPSK=open sesame\n"}) {
        Testbed testbed(std::string("SSID=ci\n") + lines);
        ASSERT_EQ(0, testbed.open("vn0"));
        EXPECT_FALSE(testbed.station("stranger").join("ci")) << lines;
        testbed.station("phone").supplicant = std::make_unique<air::Passphrase>("open sesame");
        EXPECT_TRUE(testbed.station("phone").join("ci")) << lines;
    }

    for (const char *lines :
         {"AuthMode=OPEN\nEncrypType=WEP128\n", "", "AuthMode=WEPAUTO\n", "AuthMode=SHARED\n",
          "AuthMode=WEPAUTO\nEncrypType=NONE\nWPAPSK=12345678\n", "AuthMode=WEP\nEncrypType=WEP\nWPAPSK=12345678\n"}) {
        Testbed testbed(std::string("SSID=ci\nDefaultKeyID=1\nKey1Type=1\nKey1Str=12345\n") + lines);
        ASSERT_EQ(0, testbed.open("vn0"));
        Station &foreign_sta = testbed.station("stranger"), &phone = testbed.station("phone");
        phone.behaviour.wep_key = {'1', '2', '3', '4', '5'};
        phone.behaviour.wep_shared = std::string_view(lines).starts_with("AuthMode=SHARED");
        (void)foreign_sta.join("ci"); // may succeed: only encrypted data shows whether a station has the key
        ASSERT_TRUE(phone.join("ci")) << lines;
        for (const Station *sta : {&foreign_sta, &phone})
            testbed.stack("vn0").send(sta->address(), "secret");
        testbed.wait(10);
        EXPECT_EQ(Texts{}, foreign_sta.receivedMessages()) << lines;
        EXPECT_EQ(Texts{"secret"}, phone.receivedMessages()) << lines;
        testbed.air.watcher.violations.clear(); // with WEP, the packet numbers of each station start again
    }
}

// No station can use such a long passphrase. The BSS must not be open instead, although the profile has no AuthMode.
TEST(Association, TooLongPassphraseDoesNotOpenNetwork)
{
    Testbed testbed("SSID=ci\nWPAPSK=" + std::string(65, 'x') + '\n');
    ASSERT_EQ(0, testbed.open("vn0"));
    EXPECT_FALSE(testbed.station("stranger").join("ci"));
}

// If AuthMode, EncrypType or WPAPSK has only one value, the value applies to the first BSS only.
TEST(Association, SecondNetworkUsesItsOwnSecuritySettings)
{
    const std::string one = "AuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\n",
                      each = "AuthMode=WPA2PSK;WPA2PSK\nEncrypType=AES;AES\nWPAPSK=open sesame;open sesame\n";
    for (const std::string &lines : {one, each}) {
        Testbed testbed("BssidNum=2\nSSID=ci\n" + lines);
        ASSERT_EQ(0, testbed.open("vn0") | testbed.open("vn1"));
        EXPECT_FALSE(testbed.station("guest").join("ci"));
        EXPECT_EQ(lines == one, testbed.station("guest").join("HT_AP1")) << lines;
    }
}

TEST(Association, HiddenBssAnswersOnlyProbeRequestsWithItsSsid)
{
    Testbed testbed("BssidNum=2\nSSID1=ci\nSSID2=secret\nHideSSID=0;1\n");
    ASSERT_EQ(0, testbed.open("vn0") | testbed.open("vn1"));
    Station &phone = testbed.station("phone");
    phone.tuneTo(testbed.pAd->ApCfg.MBSSID[0].wdev.channel);
    for (const auto &[wanted, expected] : {std::pair<std::string, std::string>{"", "ci"}, {"secret", "secret"}}) {
        std::set<std::string> answers; // SSIDs
        testbed.air.tap = [&](const air::Frame &frame) {
            constexpr u32 fixed_fields = 12;
            if (frame.kind() != air::PROBE_RESPONSE)
                return;
            const auto ssid = air::element(frame.body().subspan(fixed_fields), 0);
            answers.emplace(ssid.begin(), ssid.end());
        };
        air::Bytes request =
            air::header(air::PROBE_REQUEST, 0, {air::BROADCAST_ADDRESS, phone.address(), air::BROADCAST_ADDRESS});
        air::addElement(request, 0, air::Bytes(wanted.begin(), wanted.end()));
        phone.sendRawFrame(request);
        testbed.wait(50);
        testbed.air.tap = nullptr;
        EXPECT_EQ(std::set<std::string>{expected}, answers);
    }
}

// On a card with two radios, each radio uses two of the four receive chains. For the other chains, the chip reports
// very high or very low values, which differ from frame to frame.
TEST(Association, OnlyStationsWithLowRssiAreRefused)
{
    Testbed testbed("BssidNum=2\nSSID1=two\nSSID2=five\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\n");
    for (const auto &[device, network] : {std::pair{"vn0", "two"}, {"vn1", "five"}}) {
        ASSERT_EQ(0, testbed.open(device) | testbed.set(device, "AssocReqRssiThres=-70"));
        for (const s8 dbm : {-80, -60})
            for (u32 i = 0; i < 8; i++) {
                Station &station = testbed.station(network + std::to_string(dbm) + std::to_string(i));
                station.behaviour.dbm.fill(dbm);
                EXPECT_EQ(dbm == -60, station.join(network)) << +dbm << " dbm, " << network;
            }
    }
}

TEST(Association, RoamingToOtherBssFreesPlaceInFullBss)
{
    Testbed testbed("BssidNum=2\nSSID1=ci\nSSID2=ci\nMbssMaxStaNum=1;1\n");
    testbed.open("vn0");
    Station &phone = testbed.station("phone"), &tablet = testbed.station("tablet");
    EXPECT_TRUE(phone.join("ci"));
    EXPECT_FALSE(tablet.join("ci"));
    testbed.open("vn1");
    phone.startReassociation(testbed.stack("vn1").address(), phone.channel());
    testbed.wait(200);
    EXPECT_TRUE(phone.joined());
    EXPECT_TRUE(tablet.join("ci"));
    testbed.stack("vn1").send(phone.address(), "here");
    testbed.stack("vn0").send(phone.address(), "no longer there");
    testbed.wait(10);
    EXPECT_EQ(Texts{"here"}, phone.receivedMessages());
    EXPECT_EQ(2, testbed.pAd->MacTab.Size);
}

TEST(Association, StationJoinsExchangesDataAndLeaves)
{
    Testbed testbed;
    testbed.open("vn0");
    Station &phone = testbed.station("phone");
    phone.join("ci");
    ASSERT_TRUE(phone.joined());

    Stack stack = testbed.stack("vn0");
    stack.send(phone.address(), "hello");
    phone.sendMessage(stack.address(), "good morning");
    testbed.wait(10);
    EXPECT_EQ(Texts{"hello"}, phone.receivedMessages());
    EXPECT_EQ(Texts{"good morning"}, stack.receivedMessages());

    phone.leave();
    testbed.wait(10);
    EXPECT_EQ(0, testbed.pAd->MacTab.Size);
}

// The answer tells the sender whether it must authenticate again, or only associate.
TEST(Association, DataBeforeAssociationIsAnsweredWithTheMissingStep)
{
    Testbed testbed;
    testbed.open("vn0");
    const air::Address bss = testbed.stack("vn0").address();
    const struct {
        const char *name;
        bool authenticates;
        u8 answer, reason;
    } cases[] = {{"phone", false, air::DEAUTHENTICATION, 6}, {"tablet", true, air::DISASSOCIATION, 7}};
    for (const auto &c : cases) {
        Station &station = testbed.station(c.name);
        const std::array addresses{bss, station.address(), bss};
        station.tuneTo(36);
        if (c.authenticates)
            station.sendRawFrame(air::header(air::AUTHENTICATION, 0, addresses) + parseHex("0000 0100 0000"));
        testbed.wait(20);
        station.sendRawFrame(air::header(air::DATA, air::TO_DS, addresses) + parseHex("AAAA03000000 88B5 6869"));
        testbed.wait(20);
        ASSERT_FALSE(station.managementFrames.empty()) << c.name;
        const air::Frame &last = station.managementFrames.back();
        EXPECT_EQ((std::pair{c.answer, c.reason}), (std::pair{last.kind(), last.body()[0]})) << c.name;
    }
}

TEST(Association, LostDeauthIsRetriedAtNextData)
{
    Testbed testbed("SSID=ci\nWPAPSK=open sesame\nAuthMode=WPA2PSK\nEncrypType=AES\n");
    testbed.open("vn0");
    Station &phone = testbed.station("phone");
    phone.supplicant = std::make_unique<air::Passphrase>("open sesame");
    ASSERT_TRUE(phone.join("ci"));
    testbed.air.fate = [](const air::Frame &) { return air::Fate::IsLost; };
    MacTableReset(testbed.pAd);
    testbed.wait(100);
    testbed.air.fate = nullptr;
    ASSERT_EQ(Station::State::Associated, phone.state());
    phone.sendMessage(testbed.stack("vn0").address(), "under a key that nobody has any more");
    testbed.wait(50);
    EXPECT_EQ(Station::State::Away, phone.state());
    EXPECT_EQ(Texts{}, testbed.stack("vn0").receivedMessages());
}

// The 5 GHz radio is silent after radar. A station on 2.4 GHz that missed its deauthentication must still get another
// deauthentication when it sends data.
TEST(Association, LostDeauthIsRetriedWhileOtherRadioIsSilent)
{
    RadarTestbed testbed(
        "BssidNum=2\nSSID1=low\nSSID2=high\nDBDC_MODE=1\nWirelessMode=9;14\nIEEE80211H=1\nDfsEnable=1\n"
        "HT_BW=1\nVHT_BW=1\nHT_BSSCoexistence=0\nCountryRegionABand=7\nRDRegion=FCC\nChannel=6;52\n",
        1);
    ASSERT_EQ(0, testbed.open("vn0") | testbed.open("vn1"));
    testbed.waitSeconds(70);
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("low"));
    testbed.set("vn1", "DfsNOPClean=600");
    testbed.radar();
    testbed.waitSeconds(10);
    ASSERT_FALSE(testbed.beaconsAfterOneSecond());

    testbed.air.fate = [](const air::Frame &frame) {
        return frame.kind() == air::DEAUTHENTICATION ? air::Fate::IsLost : air::Fate::Arrives;
    };
    testbed.set("vn0", "DisConnectSta=" + air::name(phone.address()));
    testbed.waitSeconds(10);
    testbed.air.fate = nullptr;
    for (u32 s = 0; s < 60 && phone.state() == Station::State::Associated; s++) {
        phone.sendMessage(air::BROADCAST_ADDRESS, "anybody here?");
        testbed.waitSeconds(1);
    }
    EXPECT_EQ(Station::State::Away, phone.state());
}

// The station's VHT element lists no rates. The station must get frames at HT rates, and at most 40 MHz wide.
TEST(Association, StationWithoutVhtRatesIsServedAtHtRates)
{
    Testbed testbed("SSID=ci\nWirelessMode=14\nChannel=36\nHT_BW=1\nVHT_BW=1\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    Station &phone = testbed.station("phone");
    for (const u32 rates_at : {4, 5, 8, 9})
        phone.behaviour.vht[rates_at] = 0xFF;
    EXPECT_TRUE(phone.join("ci"));
    testbed.stack("vn0").send(phone.address(), "hello");
    EXPECT_EQ(Texts{"hello"}, phone.receivedMessages());
}

TEST(Association, FailsWhenFirmwareRefusesStation)
{
    Testbed testbed;
    testbed.open("vn0");
    Station &phone = testbed.station("phone");
    for (const u8 record : {EXT_CMD_ID_STAREC_UPDATE, EXT_CMD_ID_WTBL_UPDATE}) {
        testbed.qchip.firmware->setReplyQuirk(record, {.status = 1});
        phone.startJoin("ci");
        testbed.wait(1000);
        EXPECT_FALSE(phone.joined()) << u32(record);
        EXPECT_EQ(0, testbed.pAd->MacTab.Size) << u32(record);
        testbed.qchip.firmware->setReplyQuirk(record, {.times = 0});
        EXPECT_TRUE(phone.join("ci")) << u32(record);
        phone.leave();
        testbed.wait(10);
    }
}

// The driver sends three commands for a station: its record, its rates, and its open port. Without the second command,
// the firmware would use the rates of the last station with this WCID. The third command must not undo the first: the
// station would then get no frames while it sleeps.
TEST(Association, RefusedStationRecordIsRetried)
{
    constexpr u8 everything = 0x0F;
    Testbed testbed("SSID=ci\nWirelessMode=14\nChannel=36\nIEEE80211H=0\nAPSDCapable=1\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    Station &phone = testbed.station("phone");
    phone.behaviour.uapsd = everything;
    chip::Firmware &firmware = *testbed.qchip.firmware;
    for (const u32 times : {1, 2})
        for (u32 n = 1; n <= 3; n++) {
            firmware.watcher = [&, left = n](const chip::Command &command) mutable {
                if (command.ext == EXT_CMD_ID_STAREC_UPDATE && --left == 0)
                    firmware.setReplyQuirk(command.ext, {.times = times, .status = 1});
            };
            phone.join("ci");
            testbed.stack("vn0").send(phone.address(), "hello");
            testbed.wait(10);
            EXPECT_TRUE(phone.joined() || phone.join("ci")) << "record " << n << " refused " << times << " times";
            const u8 wcid = u8(MacTableLookup(testbed.pAd, phone.address().data())->wcid);
            EXPECT_EQ(everything, firmware.asked.stations[wcid].delivers) << "record " << n;
            firmware.watcher = nullptr;
            phone.leave();
            testbed.wait(10);
        }
}

// A sensor wakes up once an hour. Its sequence numbers then start from 0, and it never disassociates.
TEST(Association, ReassociationResetsDuplicateDetection)
{
    Testbed testbed;
    ASSERT_EQ(0, testbed.open("vn0"));
    Station &sensor = testbed.station("sensor");
    Stack lan = testbed.stack("vn0");
    for (u32 hour = 0; hour < 2; hour++) {
        sensor.numbers = {};
        ASSERT_TRUE(sensor.join("ci"));
        lan.takeReceivedFrames();
        testbed.air.fate = [](const air::Frame &) { return air::Fate::IsLost; };
        sensor.sendMessage(lan.address(), "21 degrees", 5);
        testbed.air.fate = nullptr;
        sensor.retransmitLastFrame();
        EXPECT_EQ(Texts{"21 degrees"}, lan.receivedMessages()) << hour;
        sensor.leaveSilently();
        testbed.wait(1000);
    }
}

// A computer disappears without disassociating, and returns with another operating system. It now polls for each frame,
// and no longer uses U-APSD.
TEST(Association, ReassociationReplacesOldCapabilities)
{
    constexpr u8 calls_in_periods = 0x03;
    Testbed testbed("SSID=ci\nAPSDCapable=1\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    Station &computer = testbed.station("computer");
    computer.behaviour.uapsd = calls_in_periods;
    ASSERT_TRUE(computer.join("ci"));
    computer.leaveSilently();
    computer.behaviour = {.ht = {}, .vht = {}, .wmm = false};
    ASSERT_TRUE(computer.join("ci"));
    computer.doze();
    testbed.wait(300);
    air::Bytes call = parseHex("45C00040 00000000 40110000 0A000001 0A000002");
    call.resize(64);
    testbed.stack("vn0").send(
        air::buildEthernetFrame(computer.address(), testbed.stack("vn0").address(), 0x0800, call));
    testbed.wait(1000);
    EXPECT_EQ(1u, computer.takeReceivedFrames().size());
}
