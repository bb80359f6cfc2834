// Tests that stations receive group frames, and that no group frame is sent unencrypted: when the firmware refuses or
// delays a key, and when stations join while the group key is renewed.
#include "tests/fixtures/key_command.h"
#include "tests/fixtures/testbed.h"

#include "platform/air/handshake.h"
#include "platform/air/passphrase.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

#include <utility>

namespace {

const std::string kWpa = "SSID=ci\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\n",
                  kWep = "SSID=ci\nAuthMode=OPEN\nEncrypType=WEP\nDefaultKeyID=1\nKey1Type=1\nKey1Str=abcde\n";

struct RefusedGroupKeyTestbed : Testbed {
    u32 seen = 0; // number of group key commands so far

    // The firmware refuses the first "refusals" group key commands.
    RefusedGroupKeyTestbed(const std::string &profile, u32 refusals) : Testbed(profile)
    {
        qchip.firmware->watcher = [this, refusals](const chip::Command &command) {
            constexpr u8 groups_from = 100;
            if (!installs_key(command) || command.byte(0) < groups_from)
                return;
            if (++seen <= refusals)
                qchip.firmware->setReplyQuirk(EXT_CMD_ID_WTBL_UPDATE, {.times = 1, .status = 1});
        };
        EXPECT_EQ(0, open("vn0"));
    }
    ~RefusedGroupKeyTestbed() { qchip.firmware->watcher = nullptr; }

    Station &joinPhoneWithKey(bool wep)
    {
        Station &phone = station("phone");
        if (wep)
            phone.behaviour.wep_key = {'a', 'b', 'c', 'd', 'e'};
        else
            phone.supplicant = std::make_unique<air::Passphrase>("open sesame");
        EXPECT_TRUE(phone.join("ci"));
        phone.receivedMessages();
        return phone;
    }
};

// Handles each message of the group key handshake 700 ms late, and all other EAPOL frames at once.
struct SlowGroupKeySupplicant final : air::Supplicant {
    air::Medium &air;
    air::Passphrase awake{"open sesame"};

    explicit SlowGroupKeySupplicant(air::Medium &its_air) : air(its_air) {}
    ~SlowGroupKeySupplicant() override { air.cancelActions(this); }
    air::Bytes buildAssociationElements(const Station &station) override
    {
        return awake.buildAssociationElements(station);
    }
    void onAssociated(Station &station) override { awake.onAssociated(station); }
    bool finished() const override { return awake.finished(); }
    void handleEapol(Station &station, std::span<const u8> frame) override
    {
        const bool for_all = !(frame[20] & air::PAIRWISE);
        air.scheduleAction(
            this, for_all ? 700'000 : 0,
            [this, &station, kept = air::Bytes(frame.begin(), frame.end())] { awake.handleEapol(station, kept); });
    }
};

} // namespace

// The driver sends a refused key a second time. After a second refusal, the BSS sends no group frames.
TEST(GroupKey, RefusedKeyIsRetriedWithoutUnencryptedGroupFrames)
{
    const struct {
        bool wep;
        u32 refusals;
        Texts received;
    } cases[] = {{false, 1, {"to all"}}, {true, 1, {"to all"}}, {false, 2, {}}, {true, 2, {}}};
    for (const auto &[wep, refusals, received] : cases) {
        RefusedGroupKeyTestbed testbed(wep ? kWep : kWpa, refusals);
        Station &phone = testbed.joinPhoneWithKey(wep);
        u32 in_clear = 0;
        testbed.air.tap = [&](const air::Frame &frame) {
            in_clear += frame.isGroupFrame() && frame.carriesData() && !frame.key;
        };
        for (u32 i = 0; i < 50; i++) {
            testbed.kernel.send(
                "vn0", air::buildEthernetFrame(air::BROADCAST_ADDRESS, testbed.stack("vn0").address(), "secret"));
            testbed.wait(100);
        }
        testbed.air.tap = nullptr;
        EXPECT_EQ(0u, in_clear) << wep;
        phone.receivedMessages();
        testbed.stack("vn0").send(air::BROADCAST_ADDRESS, "to all");
        testbed.wait(500);
        EXPECT_EQ(received, phone.receivedMessages()) << wep;
        EXPECT_EQ(2u, testbed.seen);
    }
}

// The firmware leaves one command of the handshake unanswered. This delays the pairwise key, and opens the station's
// port some seconds late.
TEST(GroupKey, WpaStationGetsGroupKeyAfterLatePairwiseKey)
{
    Testbed testbed("SSID=ci\nAuthMode=WPAPSK\nEncrypType=TKIP\nWPAPSK=open sesame\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    Station &phone = testbed.station("phone");
    phone.supplicant = std::make_unique<air::Passphrase>("open sesame");
    bool was_silent = false;
    testbed.air.tap = [&](const air::Frame &frame) {
        if (frame.carriesData() && frame.address(1) == phone.address() && !std::exchange(was_silent, true))
            testbed.qchip.firmware->dropNthReply(1);
    };
    phone.startJoin("ci");
    testbed.wait(20'000);
    testbed.air.tap = nullptr;
    phone.receivedMessages();
    testbed.stack("vn0").send(air::BROADCAST_ADDRESS, "all");
    testbed.wait(500);
    EXPECT_EQ(Texts{"all"}, phone.receivedMessages());
}

// The stations join one after another while the group key is renewed. When a station joins, earlier ones may not have
// acknowledged the latest group key yet.
TEST(GroupKey, StationsThatJoinDuringRekeyReceiveGroupFrames)
{
    Testbed testbed(
        "SSID=ci\nAuthMode=WPAPSK\nEncrypType=AES\nWPAPSK=open sesame\nRekeyMethod=TIME\nRekeyInterval=10\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    testbed.wait(9500);
    std::vector<Station *> phones;
    for (char name = 'a'; name < 'k'; name++, testbed.wait(100)) {
        phones.push_back(&testbed.station({name}));
        phones.back()->supplicant = std::make_unique<SlowGroupKeySupplicant>(testbed.air);
        phones.back()->startJoin("ci");
    }
    testbed.wait(4000);
    testbed.stack("vn0").send(air::BROADCAST_ADDRESS, "all");
    testbed.wait(500);
    for (Station *phone : phones)
        EXPECT_EQ(Texts{"all"}, phone->receivedMessages()) << phone->name();
}
