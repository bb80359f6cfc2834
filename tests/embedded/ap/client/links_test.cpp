#include "tests/embedded/ap/client/next_door.h"

using air::Cipher;
using Guard = air::Network::Guard;

static const std::string SECRET = "open sesame";

TEST(Links, JoinAndTalkWithEachSecurityOnBothBands)
{
    const air::Network cases[] = {
        {.ssid = "next door"},
        {.ssid = "next door", .wep_key = {1, 2, 3, 4, 5}},
        {.ssid = "next door", .wep_key = {1, 2, 3, 4, 5}, .wep_shared = true},
        {.ssid = "next door", .passphrase = SECRET},
        {.ssid = "next door",
         .passphrase = SECRET,
         .wpa = true,
         .wpa2 = false,
         .ciphers = {Cipher::Tkip},
         .group = Cipher::Tkip},
        {.ssid = "next door",
         .passphrase = SECRET,
         .wpa = true,
         .ciphers = {Cipher::Ccmp, Cipher::Tkip},
         .group = Cipher::Tkip},
        {.ssid = "next door", .passphrase = SECRET, .guard = Guard::Offered},
        {.ssid = "next door", .passphrase = SECRET, .guard = Guard::Demanded},
    };
    for (const air::Network &network : cases)
        for (const u8 channel : {u8{36}, u8{6}}) {
            SCOPED_TRACE(std::to_string(&network - cases) + " on channel " + std::to_string(channel));
            NextDoor house(network, channel);
            ASSERT_TRUE(house.join()) << house.link.CtrlState;
            house.talk();
            EXPECT_EQ(Texts{}, house.root.refused);
            const auto *client = house.root.client(house.up.address());
            ASSERT_TRUE(client);
            EXPECT_EQ(network.guard != Guard::Never, client->guards);
        }
}
