// Several repeaters have the SSID of their router. While the router is off, they must not join each other.
#include "tests/embedded/ap/client/repeater_network.h"

#include "platform/air/passphrase.h"

namespace {

void openInterfaces(RepeaterNetwork &network, const char *device)
{
    for (u32 i = 0; i < network.repeaters.size(); i++) {
        network.requestOpen(i, device);
        network.wait(400);
    }
}

} // namespace

// The router is off, and two repeaters receive each other's beacons. They must not join each other, because broadcasts
// would then circle between them forever.
TEST(RepeaterLoop, TwoRepeatersDoNotJoinEachOther)
{
    // BSSIDs of the repeaters. The driver must notice that an access point and a station are the same repeater,
    // although their MAC addresses differ: in three bits, or in two if the BSSID is locally administered (02:...).
    const std::string names[] = {"00:51:4c:00:00:31", "02:51:4c:00:00:32"};
    const struct {
        u64 later_ms;
        u32 locked; // index of the repeater whose BSS has a passphrase; 2: none
    } cases[] = {{1000, 2}, {3000, 2}, {0, 0}, {3000, 0}, {0, 1}, {3000, 1}};
    for (const auto &[later_ms, locked] : cases) {
        SCOPED_TRACE(std::to_string(later_ms) + ' ' + std::to_string(locked));
        std::vector<std::string> profiles;
        for (u32 i = 0; i < 2; i++) {
            profiles.push_back("MacAddress=" + names[i] + "\n");
            // Without "ApCliBssid", a link chooses an access point up to 1 s before it joins. So with a later_ms of
            // 1000, the repeaters join each other, and must separate again.
            if (locked != 2)
                profiles[i] += "ApCliBssid=" + names[1 - i] + "\n";
            if (i != locked)
                profiles[i] += "AuthMode=OPEN\nEncrypType=NONE\n";
            if (1 - i != locked)
                profiles[i] += "ApCliAuthMode=OPEN\nApCliEncrypType=NONE\n";
        }
        RepeaterNetwork network(profiles);
        network.router.silent = true;
        openInterfaces(network, "vn0");
        for (u32 i = 0; i < 2; i++)
            network.requestOpen(i, "apcli0"), network.wait(later_ms);
        network.wait(5000);
        for (u32 s = 0; s < 10; s++, network.wait(1000))
            ASSERT_TRUE(network.pathsToRootAp() == "1- -" || network.pathsToRootAp() == "- 0-")
                << s << ' ' << network.pathsToRootAp();
    }
}

// The router has an SSID for each band. Two repeaters must not join each other, one on 2.4 GHz and one on 5 GHz.
TEST(RepeaterLoop, TwoRepeatersWithTwoBandsDoNotJoinEachOther)
{
    const std::string bands = "DBDC_MODE=1\nBssidNum=2\nWirelessMode=9;14\nChannel=6;36\nSSID=home;home 5G\n"
                              "AuthMode=WPA2PSK;WPA2PSK\nEncrypType=AES;AES\nWPAPSK1=open sesame\n"
                              "WPAPSK2=open sesame\nApCliEnable=1;1\nApCliSsid=home;home 5G\n"
                              "ApCliWirelessMode=9;14\nApCliAuthMode=WPA2PSK;WPA2PSK\nApCliEncrypType=AES;AES\n"
                              "ApCliWPAPSK=open sesame\nApCliWPAPSK1=open sesame\n";
    RepeaterNetwork network({"MacAddress=00:51:4c:00:00:31\n" + bands, "MacAddress=02:51:4c:00:00:32\n" + bands});
    network.router.silent = true;
    openInterfaces(network, "vn0");
    openInterfaces(network, "vn1");
    for (const char *first : {"apcli0", "apcli1"}) { // the two repeaters open their links in opposite order
        network.requestOpen(0, first);
        network.requestOpen(1, first == std::string("apcli0") ? "apcli1" : "apcli0");
        network.wait(5000);
    }
    const auto has_joined = [&](u32 i) {
        return network.repeaters[i]->root != air::Address{} || network.repeaters[i]->other_root != air::Address{};
    };
    for (u32 s = 0; s < 10; s++, network.wait(1000))
        ASSERT_FALSE(has_joined(0) && has_joined(1)) << s;
}

// Our client links have the configured SSIDs "home" and "home guests". A guest joins our BSS "home guests" or "cafe",
// with a MAC address that resembles the router's. The driver must not conclude that the router is a repeater that has
// joined this BSS: our link would then never join the router. The SSID "cafe" is as long as "home", so the driver must
// compare more than the length.
TEST(RepeaterLoop, GuestWithSimilarAddressKeepsNoLinkFromTheRouter)
{
    const air::Address address{2, 0xEE, 0, 0, 0, 9}, similar{6, 0xEE, 0, 0, 0, 9};
    Testbed testbed("DBDC_MODE=1\nBssidNum=3\nWirelessMode=9;14;14\nChannel=6;36;36\nSSID1=home\nSSID2=home guests\n"
                    "SSID3=cafe\nAuthMode=WPA2PSK;WPA2PSK;WPA2PSK\nEncrypType=AES;AES;AES\nWPAPSK1=open sesame\n"
                    "WPAPSK2=for guests\nWPAPSK3=for guests\n"
                    "ApCliEnable=1;1\nApCliSsid=home;home guests\nApCliWirelessMode=9;14\nHT_BSSCoexistence=0\n"
                    "ApCliAuthMode=WPA2PSK;WPA2PSK\nApCliEncrypType=AES;AES\nApCliWPAPSK=open sesame\n"
                    "ApCliWPAPSK1=for guests\n");
    const air::RootAp router(testbed.air, address, 6, {.ssid = "home", .passphrase = "open sesame"});
    for (const char *device : {"vn0", "vn1", "vn2", "apcli0"})
        ASSERT_EQ(0, testbed.open(device));
    testbed.wait(5000);
    air::Station &guest = testbed.station("guest");
    guest.changeMacAddress(similar);
    guest.supplicant = std::make_unique<air::Passphrase>("for guests");
    const air::Address link = testbed.stack("apcli0").address();
    for (const char *network : {"home guests", "cafe"}) {
        ASSERT_TRUE(guest.join(network));
        testbed.wait(5000);
        EXPECT_TRUE(router.client(link)) << "the guest came later to " << network;
        ASSERT_EQ(0, testbed.set("apcli0", "ApCliEnable=0") | testbed.set("apcli0", "ApCliEnable=1"));
        testbed.wait(5000);
        EXPECT_TRUE(router.client(link)) << "the guest came first to " << network;
    }
}
