// Repeaters that are called like their router, and join each other while it is away.
#include "tests/embedded/ap/client/village.h"

#include "platform/air/packets.h"
#include "platform/kernel/packet.h"

namespace {

std::vector<std::string> addresses(const std::string &last_digits)
{
    std::vector<std::string> profiles;
    for (const char digit : last_digits)
        profiles.push_back(std::string("MacAddress=00:51:4c:00:00:3") + digit + "\n");
    return profiles;
}

void openAll(Village &village, const char *device)
{
    for (u32 i = 0; i < village.repeaters.size(); i++) {
        village.open(i, device);
        village.wait(400);
    }
}

// Of the ways: one repeater is alone at the top, and the others are behind it.
bool areBehindOne(const std::string &ways)
{
    const auto number = [&](char end) { return std::ranges::count(ways, end); };
    return number('-') == 3 && !number('r') && !number('o') && (" " + ways + " ").find(" - ") != std::string::npos;
}

// Of one who is so many steps away from the router, or from another one who has lost it.
constexpr std::array<u8, 4> maker{221, 33, 0x02, 0x51};
air::Bytes elementOf(u8 steps, u8 last = 0)
{
    air::Bytes element(maker.begin(), maker.end());
    element.push_back(0x4C);
    element.resize(35);
    element[6] = steps;
    element[7] = element[8] = last;
    return element;
}
// Whatever our network tells comes back from there, so many steps further.
void tellsAsWeDo(House &house, air::RootAp &ap, u8 more)
{
    house.air.tap = [&ap, more, own = house.stack("vn0").address()](const air::Frame &frame) {
        const auto told = std::ranges::search(frame.bytes, maker);
        if (frame.kind() != air::BEACON || frame.address(2) != own || told.empty())
            return;
        const auto way = std::ranges::search(ap.beacon, maker).begin() + 6;
        std::copy_n(told.begin() + 6, 3, way);
        *way = u8(*way + more);
    };
}

} // namespace

// The first one is near the router, and each hears the next one only. After a power cut the router is the last to
// begin.
TEST(Village, OfRepeatersInARowFindsBackToItsRouter)
{
    for (const char *digits : {"312", "123"}) { // the second one has joined the third, or the first one has joined it
        SCOPED_TRACE(digits);
        Village village(addresses(digits));
        openAll(village, "vn0");
        const auto far = [&](u32 i) { return village.repeaters[i]->address; };
        village.relays[0].too_far = {far(2)};
        village.relays[1].too_far = {NextDoor::ROOT};
        village.relays[2].too_far = {NextDoor::ROOT, far(0)};
        village.router.silent = true;
        openAll(village, "apcli0");
        village.wait(15'000);
        EXPECT_TRUE(areBehindOne(village.ways())) << village.ways();
        village.router.silent = false;
        village.wait(20'000);
        EXPECT_EQ("r 0r 10r", village.ways());
    }
}

// All hear each other. What is for all must not go round for ever.
TEST(Village, IsNeverACircle)
{
    Village village(addresses("213"));
    openAll(village, "vn0"), openAll(village, "apcli0");
    for (u32 restart = 0; restart < 2; restart++) {
        village.wait(8000);
        const std::string ways = village.ways();
        EXPECT_EQ(3, std::ranges::count(ways, 'r')) << ways;
        village.router.silent = true;
        village.router.forget();
        village.wait(20'000);
        EXPECT_TRUE(areBehindOne(village.ways())) << village.ways();
        village.router.silent = false;
    }

    // The one that the others are behind only logs in anew: they stay.
    village.wait(8000);
    const std::string ways = village.ways();
    EXPECT_EQ(1u, village.router.clients.size()) << ways;
    village.router.farewell(village.router.clients.begin()->first);
    village.wait(500);
    EXPECT_TRUE(areBehindOne(village.ways())) << village.ways();
    village.wait(8000);
    EXPECT_EQ(ways, village.ways());
}

// Two are alone, and each hears the other. They joined each other, and what was for all circled between them for ever.
// One has another card, whose address made local is its own: its link's differs in more bits.
TEST(Village, OfTwoIsNoCircle)
{
    const std::string names[] = {"00:51:4c:00:00:31", "02:51:4c:00:00:32"};
    const struct {
        u64 later_ms;
        u32 locked; // one of them, with a passphrase; 2: none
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
        Village village(profiles);
        village.router.silent = true;
        openAll(village, "vn0");
        for (u32 i = 0; i < 2; i++)
            village.open(i, "apcli0"), village.wait(later_ms);
        village.wait(5000);
        for (u32 s = 0; s < 10; s++, village.wait(1000))
            ASSERT_TRUE(village.ways() == "1- -" || village.ways() == "- 0-") << s << ' ' << village.ways();
    }
}

// So they did where one of them has two cards, and the other one joined the second.
TEST(Village, OfTwoIsNoCircleOverAnotherCard)
{
    for (const u64 later_ms : {0, 3000}) {
        Village village(addresses("12"), 2);
        village.router.silent = true;
        village.open(0, "vni0"), village.open(1, "vn0"), village.wait(400);
        village.open(1, "apcli0"), village.wait(later_ms);
        village.open(0, "apcli0"), village.wait(15'000);
        EXPECT_EQ(air::Address{}, village.repeaters[0]->root) << later_ms;
        EXPECT_NE(air::Address{}, village.repeaters[1]->root) << later_ms;
    }
}

// Beacons were lost, and each of several has joined one that was behind it: whatever we tell comes back, a step
// further. Also where the access point is named by its address, or the band of our network has another name: three of
// those joined each other at once.
TEST(Village, LeavesACircle)
{
    for (const std::string names :
         {"SSID=home\n", "SSID=home\nApCliBssid=02:00:00:00:00:09\n", "BssidNum=2\nSSID1=home-5G\nSSID2=home\n"}) {
        SCOPED_TRACE(names);
        House house(names + "Channel=36\nWirelessMode=14\nApCliEnable=1\nApCliSsid=home\n");
        air::RootAp root(house.air, NextDoor::ROOT, 36, {.ssid = "home", .more_elements = elementOf(0)});
        ASSERT_EQ(0, house.open("vn0") | house.open("apcli0"));
        const auto isIn = [&] { return root.client(house.stack("apcli0").address()) != nullptr; };
        house.wait(5000);
        EXPECT_TRUE(isIn());
        tellsAsWeDo(house, root, 1);
        house.wait(10'000);
        EXPECT_FALSE(isIn());
        house.air.tap = nullptr;
    }
}

// The router is on one band only, and another repeater is called like it on the other one. He passes on to it what is
// for all, under his own address: over both, a phone that asked whether its new IP address is free heard somebody else
// ask, and took none. He may also be there over us, even if he is as near as we are: three of those joined each other.
TEST(Village, IsNoCircleOverTheOtherBand)
{
    constexpr u8 as_we = 0;
    const struct {
        u8 router, other, steps, last;
        bool is_nearer;
    } cases[] = {{36, 6, 1, 0, false},
                 {6, 36, 1, 0, true},
                 {6, 36, 2, 0, false},
                 {6, 36, as_we, 0, false},
                 {6, 36, 1, 0xFF, false}};
    for (const auto &c : cases) {
        SCOPED_TRACE(testing::Message() << c.other + 0 << ", " << c.steps + 0);
        House house("DBDC_MODE=1\nBssidNum=2\nWirelessMode=9;14\nChannel=6;36\nSSID1=home\nSSID2=home\n"
                    "ApCliEnable=1;1\nApCliSsid=home;home\n");
        air::RootAp router(house.air, NextDoor::ROOT, c.router, {.ssid = "home"}),
            other(house.air, {2, 0, 0, 0, 0, 8}, c.other,
                  {.ssid = "home", .more_elements = elementOf(c.steps, c.last)});
        router.silent = true;
        for (const char *device : {"vn0", "vn1", "apcli0", "apcli1"})
            ASSERT_EQ(0, house.open(device));
        house.wait(5000);
        EXPECT_EQ(1u, other.clients.size());
        router.silent = false;
        house.wait(5000);
        if (c.steps == as_we)
            tellsAsWeDo(house, other, 0);
        house.wait(5000);
        EXPECT_EQ(c.is_nearer, router.clients.empty());
        EXPECT_EQ(c.is_nearer, !other.clients.empty());
        house.air.tap = nullptr;
    }
}

// The router is out of reach, and one repeater is heard on each band: each puts its own address into what it passes on.
// What went up over one came down over the other as somebody else's, and went up again.
TEST(Village, IsNoCircleOverTwoRepeaters)
{
    for (const bool is_one : {false, true}) {
        House house("DBDC_MODE=1\nBssidNum=2\nWirelessMode=9;14\nChannel=6;36\nSSID1=home\nSSID2=home\n"
                    "ApCliEnable=1;1\nApCliSsid=home;home\n");
        air::RootAp low(house.air, {2, 0, 0, 0, 0, 7}, 6, {.ssid = "home", .more_elements = elementOf(1)}),
            high(house.air, {6, 0, 0, 0, 0, u8(is_one ? 7 : 8)}, 36, {.ssid = "home", .more_elements = elementOf(1)});
        for (const char *device : {"vn0", "vn1", "apcli0", "apcli1"})
            ASSERT_EQ(0, house.open(device));
        house.wait(10'000);
        EXPECT_EQ(1u, high.clients.size());
        EXPECT_EQ(is_one, !low.clients.empty());
    }
}

// One link, and a name for each band: the network of the other one passed for a router's. Whoever joined both bands
// from there heard what he had sent to all come back, and his phones took no address: somebody else asked for it, too.
TEST(Village, KnowsEachNetworkOfARepeater)
{
    House house("DBDC_MODE=1\nBssidNum=2\nWirelessMode=9;14\nChannel=6;36\nSSID1=home\nSSID2=home-5G\n"
                "ApCliEnable=0;1\nApCliSsid=home;home-5G\n");
    const air::RootAp router(house.air, NextDoor::ROOT, 36, {.ssid = "home-5G"});
    for (const char *device : {"vn0", "vn1", "apcli1"})
        ASSERT_EQ(0, house.open(device));
    Station &phone = house.station("phone");
    phone.follow(6);
    house.wait(10'000);
    const air::Bytes beacon = phone.beacons[house.stack("vn0").address()].bytes;
    const auto told = std::ranges::search(beacon, maker);
    ASSERT_FALSE(told.empty());
    EXPECT_EQ(1, told.begin()[6]);
}

// Two internet connections without a bridge, and a repeater spreads one of the two networks: it leads to its own
// router.
TEST(Village, IsNoWayRoundToAnotherNetwork)
{
    House house("DBDC_MODE=1\nBssidNum=2\nWirelessMode=9;14\nChannel=6;36\nSSID1=home\nSSID2=home\n"
                "ApCliEnable=1;1\nApCliSsid=neighbour;provider\n");
    const air::RootAp neighbour(house.air, {2, 0, 0, 0, 0, 7}, 6, {.ssid = "neighbour", .more_elements = elementOf(1)}),
        provider(house.air, NextDoor::ROOT, 36, {.ssid = "provider"});
    for (const char *device : {"vn0", "vn1", "apcli0", "apcli1"})
        ASSERT_EQ(0, house.open(device));
    house.wait(10'000);
    EXPECT_EQ(1u, neighbour.clients.size());
    EXPECT_EQ(1u, provider.clients.size());
}
