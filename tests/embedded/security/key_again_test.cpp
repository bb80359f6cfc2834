// The firmware takes a key and its answer is lost, so that the key is installed once more while frames leave under it.
#include "tests/embedded/ap/client/street.h"

#include "ql_wifi/mcu/fw_ids.h"

#include "platform/air/passphrase.h"
#include "platform/chip/firmware.h"

// The air's watcher complains of each packet number that is used twice.
TEST(KeyAgain, GoesOnWithItsPacketNumbers)
{
    // Each case pairs the number of answers to lose with an action that makes the driver install a
    // key again. The first two actions repeat a login. The third waits 61 s, just past the
    // RekeyInterval of 60 s.
    const struct {
        const char *whose;
        u32 lost;
        void (*changes)(Street &);
    } cases[] = {
        {"a link's", 1, [](Street &h) { h.root.logInAnew(h.up.address()); }},
        {"a repeater client's", 1, [](Street &h) { h.root.logInAnew(h.addressOf(h.hosts[0])); }},
        {"a network's", 5, [](Street &h) { h.wait(61'000); }},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.whose);
        Street house("MACRepeaterEn=1\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\nPMFMFPC=1\n"
                     "RekeyMethod=TIME\nRekeyInterval=60\n");
        ASSERT_TRUE(house.join());
        house.moveIn(1);
        house.knock();
        Station &phone = house.station("phone");
        phone.supplicant = std::make_unique<air::Passphrase>("open sesame");
        ASSERT_TRUE(phone.join("ci"));
        // This comes after all joins, so the first installs get their answers and only later
        // commands of this kind go unanswered.
        house.qchip.firmware->treat(EXT_CMD_ID_WTBL_UPDATE, {.times = c.lost, .mute = true});
        c.changes(house);
        // The 200 rounds of 80 ms make 16 s of traffic in both directions, so frames keep leaving
        // before, during and after the repeated install.
        for (u32 i = 0; i < 200; i++) {
            house.stack("vn0").send(phone.address(), "hello");
            house.stack("vn0").send(air::EVERYONE, "to all");
            house.up.send(NextDoor::ROOT, "up");
            house.up.send(air::ethernet(house.server.address, house.hosts[0].address, "knock knock"));
            house.wait(80);
        }
        // Without this timeout no answer was lost, and the case would prove nothing.
        EXPECT_TRUE(house.kernel.logged("FWCmdTimeout"));
        EXPECT_EQ(Texts{}, house.qchip.firmware->refusals);
        // This drops the broadcasts of the loop, so that the comparison below sees one text only.
        phone.heard();
        house.stack("vn0").send(air::EVERYONE, "to all");
        house.wait(500);
        EXPECT_EQ(Texts{"to all"}, phone.heard());
        house.talk();
    }
}
