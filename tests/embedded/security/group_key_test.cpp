// The firmware refuses a group key for a moment, or is late.
#include "tests/fixtures/house.h"
#include "tests/fixtures/key_command.h"

#include "platform/air/handshake.h"
#include "platform/air/passphrase.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

#include <utility>

namespace {

const std::string kWpa = "SSID=ci\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\n",
                  kWep = "SSID=ci\nAuthMode=OPEN\nEncrypType=WEP\nDefaultKeyID=1\nKey1Type=1\nKey1Str=abcde\n";

struct GroupKeys : House {
    u32 seen = 0, first, last; // those that are refused

    GroupKeys(const std::string &profile, u32 from, u32 to) : House(profile), first(from), last(to)
    {
        qchip.firmware->watcher = [this](const chip::Command &command) {
            constexpr u8 groups_from = 100;
            if (!installs_key(command) || command.byte(0) < groups_from)
                return;
            if (++seen >= first && seen <= last)
                qchip.firmware->treat(EXT_CMD_ID_WTBL_UPDATE, {.times = 1, .status = 1});
        };
        EXPECT_EQ(0, open("vn0"));
    }
    ~GroupKeys() { qchip.firmware->watcher = nullptr; }

    Station &guest(bool wep = false)
    {
        Station &phone = station("phone");
        if (wep)
            phone.habits.wep_key = {'a', 'b', 'c', 'd', 'e'};
        else
            phone.supplicant = std::make_unique<air::Passphrase>("open sesame");
        EXPECT_TRUE(phone.join("ci"));
        phone.heard();
        return phone;
    }
};

struct SlowGroupKeySupplicant final : air::Supplicant { // reads and answers what brings a group key a little later
    air::Medium &air;
    air::Passphrase awake{"open sesame"};

    explicit SlowGroupKeySupplicant(air::Medium &its_air) : air(its_air) {}
    ~SlowGroupKeySupplicant() override { air.forget(this); }
    air::Bytes elements(const Station &station) override { return awake.elements(station); }
    void associated(Station &station) override { awake.associated(station); }
    bool finished() const override { return awake.finished(); }
    void eapol(Station &station, std::span<const u8> frame) override
    {
        const bool for_all = !(frame[20] & air::PAIRWISE);
        air.later(this, for_all ? 700'000 : 0,
                  [this, &station, kept = air::Bytes(frame.begin(), frame.end())] { awake.eapol(station, kept); });
    }
};

} // namespace

TEST(GroupKey, RefusedKeyIsRetriedWithoutUnencryptedGroupFrames)
{
    for (const bool wep : {false, true}) {
        GroupKeys house(wep ? kWep : kWpa, 1, 6); // each is sent twice, three seconds long
        Station &phone = house.guest(wep);
        u32 in_clear = 0;
        house.air.tap = [&](const air::Frame &frame) {
            in_clear += frame.toGroup() && frame.carriesData() && !frame.key;
        };
        for (u32 i = 0; i < 50; i++) {
            house.kernel.send("vn0", air::ethernet(air::EVERYONE, house.stack("vn0").address(), "secret"));
            house.wait(100);
        }
        house.air.tap = nullptr;
        EXPECT_EQ(0u, in_clear) << wep;
        phone.heard();
        house.stack("vn0").send(air::EVERYONE, "to all");
        house.wait(500);
        EXPECT_EQ(Texts{"to all"}, phone.heard()) << wep;
        EXPECT_EQ(7u, house.seen) << "one that the chip has is not installed again";
    }
}

TEST(GroupKey, NewStationReceivesGroupFramesAfterRefusedRekey)
{
    GroupKeys house(kWpa + "RekeyMethod=TIME\nRekeyInterval=60\n", 2, 3);
    house.wait(66'000);
    EXPECT_EQ(4u, house.seen);
    Station &late = house.guest();
    house.stack("vn0").send(air::EVERYONE, "to all");
    house.wait(500);
    EXPECT_EQ(Texts{"to all"}, late.heard());
}

// The firmware is silent once, so that the port opens some seconds late.
TEST(GroupKey, WpaStationGetsItAfterLatePairwiseKey)
{
    House house("SSID=ci\nAuthMode=WPAPSK\nEncrypType=TKIP\nWPAPSK=open sesame\n");
    ASSERT_EQ(0, house.open("vn0"));
    Station &phone = house.station("phone");
    phone.supplicant = std::make_unique<air::Passphrase>("open sesame");
    bool was_silent = false;
    house.air.tap = [&](const air::Frame &frame) {
        if (frame.carriesData() && frame.address(1) == phone.address() && !std::exchange(was_silent, true))
            house.qchip.firmware->muteNth(1);
    };
    phone.seek("ci");
    house.wait(20'000);
    house.air.tap = nullptr;
    phone.heard();
    house.stack("vn0").send(air::EVERYONE, "all");
    house.wait(500);
    EXPECT_EQ(Texts{"all"}, phone.heard());
}

// Some have not answered for the last one yet.
TEST(GroupKey, RekeyReachesStationsThatJoinMeanwhile)
{
    House house("SSID=ci\nAuthMode=WPAPSK\nEncrypType=AES\nWPAPSK=open sesame\nRekeyMethod=TIME\nRekeyInterval=10\n");
    ASSERT_EQ(0, house.open("vn0"));
    house.wait(9500);
    std::vector<Station *> phones;
    for (char name = 'a'; name < 'k'; name++, house.wait(100)) {
        phones.push_back(&house.station({name}));
        phones.back()->supplicant = std::make_unique<SlowGroupKeySupplicant>(house.air);
        phones.back()->seek("ci");
    }
    house.wait(4000);
    house.stack("vn0").send(air::EVERYONE, "all");
    house.wait(500);
    for (Station *phone : phones)
        EXPECT_EQ(Texts{"all"}, phone->heard()) << phone->name();
}
