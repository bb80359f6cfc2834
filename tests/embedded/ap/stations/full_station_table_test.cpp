// The station table has room for about 120 stations. An attacker can fill the table with forged stations, but real
// stations must still be able to join.
#include "tests/fixtures/bytes.h"
#include "tests/fixtures/testbed.h"

#include "platform/air/passphrase.h"
#include "platform/chip/data_path.h"

using namespace air;

namespace {

constexpr const char *kOpenAssocRequest = "21040A00 0006 677565737473 01088C129824B048606C",
                     *kWpsAssocRequest = "31040A00 0002 6369 01088C129824B048606C DD0E0050F204 104A000110 103A000101";
const std::string kGuests = "BssidNum=2\nSSID1=ci\nSSID2=guests\nAuthMode=WPA2PSK;OPEN\nEncrypType=AES;NONE\n"
                            "WPAPSK1=open sesame\nChannel=36\nWirelessMode=14\n",
                  kSetup = "SSID=ci\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\nWscConfMode=7\n"
                           "WscConfStatus=2\nChannel=36\nWirelessMode=14\n";

struct FullTableTestbed : Testbed {
    Station &attacker = station("villain");

    explicit FullTableTestbed(const std::string &profile) : Testbed(profile)
    {
        open("vn0"), open("vn1");
        attacker.tuneTo(36);
        air.watcher.watches = false; // the card responds to forged senders, which the air watcher would report
    }
    void sendForgedFrame(u8 kind, const Address &from, const Address &bss, const char *body)
    {
        attacker.sendRawFrame(header(kind, 0, {bss, from, bss}) + parseHex(body));
        wait(10);
    }
    void fillStationTable(const char *device, const char *request)
    {
        for (u8 i = 0; i < 150; i++) {
            const Address who{2, 0, 0, 7, 0, i};
            sendForgedFrame(AUTHENTICATION, who, stack(device).address(), "000001000000");
            sendForgedFrame(ASSOCIATION_REQUEST, who, stack(device).address(), request);
        }
    }
    bool joinWithRetries(const std::string &name, u32 tries = 20)
    {
        Station &who = station(name);
        who.supplicant = std::make_unique<Passphrase>("open sesame");
        while (tries-- && !who.join("ci", 3000))
            wait(1000);
        return who.joined();
    }
};

} // namespace

// The attacker needs only an open BSS for guests, or WPS, which lets any device associate.
TEST(FullStationTable, NewStationReplacesForgedStation)
{
    for (const std::string &profile : {kGuests, kSetup}) {
        const bool by_setup = profile != kGuests;
        FullTableTestbed testbed(profile);
        testbed.fillStationTable(by_setup ? "vn0" : "vn1", by_setup ? kWpsAssocRequest : kOpenAssocRequest);
        EXPECT_TRUE(testbed.joinWithRetries("phone")) << profile;
    }
}

// The camera has been silent for longer than the forged stations, but it has sent data in the protected network.
TEST(FullStationTable, StationWithPassphraseIsNotReplaced)
{
    FullTableTestbed testbed(kGuests);
    ASSERT_TRUE(testbed.joinWithRetries("camera"));
    testbed.station("camera").sendMessage(testbed.stack("vn0").address(), "picture");
    testbed.wait(20'000);
    testbed.fillStationTable("vn1", kOpenAssocRequest);
    EXPECT_TRUE(testbed.joinWithRetries("phone"));
    EXPECT_TRUE(testbed.station("camera").joined());
}

TEST(FullStationTable, TwoNewStationsReplaceTwoForgedStations)
{
    FullTableTestbed testbed(kGuests);
    testbed.fillStationTable("vn1", kOpenAssocRequest);
    testbed.wait(10'000);
    for (const char *name : {"one", "two"}) {
        testbed.station(name).supplicant = std::make_unique<Passphrase>("open sesame");
        testbed.station(name).startJoin("ci");
    }
    testbed.wait(3000);
    EXPECT_TRUE(testbed.joinWithRetries("one") && testbed.joinWithRetries("two"));
    EXPECT_TRUE(testbed.station("one").joined()) << "the second one didn't take it";
}

// The stations sleep, or the channel is busy, so the chip still has their frames for a while.
TEST(FullStationTable, DisconnectedStationsFreeTheirEntriesAtOnce)
{
    FullTableTestbed testbed(kGuests);
    testbed.fillStationTable("vn1", kOpenAssocRequest);
    testbed.qchip.data->hold_tokens = true;
    testbed.set("vn1", "DisConnectAllSta=1");
    EXPECT_TRUE(testbed.joinWithRetries("phone", 1));
    testbed.qchip.data->hold_tokens = false;
    testbed.qchip.data->scheduleSending();
}

// A forged deauthentication disconnects the phone while the chip still holds frames for it. A forged station must not
// get the phone's table entry yet: without the phone's key, the chip would send these frames unencrypted.
TEST(FullStationTable, StationKeepsKeyUntilItsFramesAreSent)
{
    FullTableTestbed testbed(kGuests);
    ASSERT_TRUE(testbed.joinWithRetries("phone"));
    const Address phone = testbed.station("phone").address(), own = testbed.stack("vn0").address();
    testbed.fillStationTable("vn1", kOpenAssocRequest);
    u32 sealed = 0, in_clear = 0;
    testbed.air.tap = [&](const Frame &frame) {
        if (frame.carriesData() && std::ranges::equal(phone, std::span(frame.bytes).subspan(4, 6)))
            (frame.key ? sealed : in_clear)++;
    };
    testbed.qchip.data->air_us = 60'000; // the channel is busy, so frames stay in the chip
    for (u32 i = 0; i < 100; i++)
        testbed.kernel.send("vn0", buildEthernetFrame(phone, own, "secret"));
    testbed.sendForgedFrame(DEAUTHENTICATION, phone, own, "0300");
    for (u8 i = 0; i < 5; i++)
        testbed.sendForgedFrame(AUTHENTICATION, {2, 0, 0, 8, 0, i}, testbed.stack("vn1").address(), "000001000000");
    testbed.wait(2000);
    testbed.air.tap = nullptr;
    EXPECT_LT(50u, sealed);
    EXPECT_EQ(0u, in_clear);
}
