#include "tests/embedded/ap/client/next_door.h"
#include "platform/chip/firmware.h"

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
TEST(Links, Dbg)
{
    NextDoor house({.ssid = "next door", .passphrase = SECRET});
    ASSERT_TRUE(house.join());
    for (u32 i = 0; i < 3; i++) {
        auto &b = house.qchip.state.bsses[i];
        printf("bss %u active %d bmc %d own %d bssid %s\n", i, b.active, int(b.bmc_wlan_idx), int(b.own_mac), air::name(b.bssid).c_str());
    }
    for (u32 i : {1u, 125u, 126u, 127u}) {
        auto &k = house.qchip.firmware->asked.stations[i].key;
        printf("st %u alg %d id %d len %d b %02x %02x\n", i, int(k.algorithm), int(k.id), int(k.length), k.bytes[0], k.bytes[1]);
    }
    auto *root = &house.pAd->MacTab.Content[house.link.RootWcid];
    printf("gtk %02x %02x id %d\n", root->SecConfig.GTK[0], root->SecConfig.GTK[1], root->SecConfig.GroupKeyId);
}
