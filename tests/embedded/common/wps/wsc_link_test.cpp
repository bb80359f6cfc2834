// A client link that is set up by the access point next door.
#include "tests/fixtures/house.h"

#include "platform/air/protected_setup.h"
#include "platform/air/root_ap.h"

#include "tests/fixtures/bytes.h"

#include <gtest/gtest.h>

#include <set>

using namespace std::literals;

namespace {

using air::SetupPartner;

struct SetupLink : testing::Test, House {
    SetupLink() : House("SSID=ci\nWirelessMode=9\nChannel=1\nApCliEnable=1\nApCliSsid=nowhere\n")
    {
        EXPECT_EQ(0, open("vn0"));
        EXPECT_EQ(0, open("apcli0"));
        root.answer = [this](std::span<const u8> eapol) { return partner.answer(eapol); };
    }
    static air::Network network(bool pushed)
    {
        const SetupPartner announced(SetupPartner::Role::Registrar, SetupPartner::Place::AccessPoint,
                                     pushed ? "" : "12345670");
        return {.ssid = "next door", .passphrase = "open sesame", .more_elements = setupAnnouncement(announced)};
    }
    void begin(u32 mode)
    {
        for (const std::string &command : {"WscConfMode=1"s, "WscMode=" + std::to_string(mode), "WscGetConf=1"s}) {
            EXPECT_EQ(0, set("apcli0", command));
            if (command == "WscMode=1") {
                EXPECT_EQ(0, set("apcli0", "ApCliWscSsid=next door"));
            }
        }
    }
    bool isIn(u64 seconds)
    {
        for (u64 i = 0; i < 10 * seconds; i++) {
            wait(100);
            const air::RootAp::Client *client = root.client(stack("apcli0").address());
            if (client && client->talks && !client->sets_up)
                return true;
        }
        return false;
    }
    APCLI_ENTRY &link = pAd->ApCfg.ApCliTab[0];
    WSC_CTRL &wsc = link.WscControl;
    air::RootAp root{air, {2, 0, 0, 0, 0, 9}, 1, network(true)};
    SetupPartner partner{SetupPartner::Role::Registrar,
                         SetupPartner::Place::AccessPoint,
                         "",
                         {.ssid = "next door", .key = "open sesame"}};
};

} // namespace

TEST_F(SetupLink, GetsItsKeyByPinThoughEachMessageIsLostOnce)
{
    const std::string pin = std::to_string(wsc.WscEnrolleePinCode);
    partner.pin = std::string(8 - pin.size(), '0') + pin;
    root.become(network(false));
    std::set<std::size_t> lost; // each has a length of its own
    air.fate = [&](const air::Frame &frame) {
        static const Bytes eap = hex("88 8E 01 00");
        const auto at = std::search(frame.bytes.begin(), frame.bytes.end(), eap.begin(), eap.end());
        const bool is_exchanged = at != frame.bytes.end() && frame.bytes.size() > 60;
        return is_exchanged && lost.insert(frame.bytes.size()).second ? air::Fate::IsLost : air::Fate::Arrives;
    };
    begin(WSC_PIN_MODE);
    EXPECT_TRUE(isIn(110));
    EXPECT_EQ(0u, wsc.WscConfMode);
    EXPECT_EQ(0u, link.Holds);
}

TEST_F(SetupLink, FindsThePushedButton)
{
    begin(WSC_PBC_MODE);
    EXPECT_TRUE(isIn(60));
    EXPECT_TRUE(partner.finished);
    EXPECT_EQ(0u, link.Holds);
}

// Whoever fails tries again, as long as the run lasts.
TEST_F(SetupLink, TriesAgainUntilItsTimeIsOver)
{
    partner.manners.silent_from = 4;
    begin(WSC_PBC_MODE);
    EXPECT_FALSE(isIn(40));
    partner.manners.silent_from = 0xFF;
    partner.manners.wrong_in = 6;
    EXPECT_FALSE(isIn(20));
    partner.manners.wrong_in = 0;
    EXPECT_TRUE(isIn(55));
}
