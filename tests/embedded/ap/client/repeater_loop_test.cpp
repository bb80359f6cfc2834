// Several repeaters have the SSID of their router. While the router is off, they must not join each other.
#include "tests/embedded/ap/client/repeater_network.h"

namespace {

std::vector<std::string> profilesWithMacAddresses(const std::string &last_digits)
{
    std::vector<std::string> profiles;
    for (const char digit : last_digits)
        profiles.push_back(std::string("MacAddress=00:51:4c:00:00:3") + digit + "\n");
    return profiles;
}

void openInterfaces(RepeaterNetwork &network, const char *device)
{
    for (u32 i = 0; i < network.repeaters.size(); i++) {
        network.requestOpen(i, device);
        network.wait(400);
    }
}

} // namespace

// The router is off, and two repeaters receive each other's beacons. They once joined each other, and broadcasts
// circled between them forever. The MAC address of the second repeater is already locally administered, so it differs
// from the address of the repeater's link in more bits.
TEST(RepeaterLoop, TwoRepeatersDoNotJoinEachOther)
{
    const std::string names[] = {"00:51:4c:00:00:31", "02:51:4c:00:00:32"};
    const struct {
        u64 later_ms;
        u32 locked; // index of the repeater whose BSS has a passphrase; 2: none
    } cases[] = {{0, 2}, {3000, 2}, {0, 0}, {3000, 0}, {0, 1}, {3000, 1}};
    for (const auto &[later_ms, locked] : cases) {
        SCOPED_TRACE(std::to_string(later_ms) + ' ' + std::to_string(locked));
        std::vector<std::string> profiles;
        for (u32 i = 0; i < 2; i++) {
            profiles.push_back("MacAddress=" + names[i] + "\nApCliBssid=" + names[1 - i] + "\n");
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

// One repeater has two cards, and the other repeater joins the BSS of the second card. The two repeaters once joined
// each other.
TEST(RepeaterLoop, TwoRepeatersDoNotJoinEachOtherOverASecondCard)
{
    for (const u64 later_ms : {0, 3000}) {
        // the first profile has no MacAddress, since both cards would use it
        RepeaterNetwork network({"", profilesWithMacAddresses("2")[0]}, 2);
        network.router.silent = true;
        network.requestOpen(0, "vn0"), network.requestCommand(0, "vn0", "SSID=elsewhere");
        network.requestOpen(0, "vni0"), network.requestOpen(1, "vn0"), network.wait(400);
        network.requestOpen(1, "apcli0"), network.wait(later_ms);
        network.requestOpen(0, "apcli0"), network.wait(15'000);
        EXPECT_EQ(air::Address{}, network.repeaters[0]->root) << later_ms;
        EXPECT_NE(air::Address{}, network.repeaters[1]->root) << later_ms;
    }
}
