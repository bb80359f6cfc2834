// WPS of client links. On each band there are a home access point and two other routers, one with WPS by push button
// and one with WPS by PIN. WPS is started and stopped at random, while interfaces go down, scans run, allocations fail
// and a router stops answering. Afterwards, each link must soon be connected to the network that it was last configured
// for.
#include "tests/fixtures/child_process.h"
#include "tests/fixtures/testbed.h"
#include "tests/sweep/sweep.h"

#include "platform/air/root_ap.h"
#include "platform/air/wps_peer.h"

#include <gtest/gtest.h>

#include <random>

using namespace air;

namespace {

const std::string kProfile = "BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=a\nSSID2=b\n"
                             "ApCliEnable=1;1\nApCliSsid=north;south\nApCliAuthMode=WPA2PSK;WPA2PSK\n"
                             "ApCliEncrypType=AES;AES\nApCliWPAPSK=open sesame\nApCliWPAPSK1=open sesame\n";
constexpr const char *PIN = "12345670";

struct OtherRouter {
    OtherRouter(Medium &air, u8 channel, const std::string &ssid, const std::string &pin)
        : partner(WpsPeer::Role::Registrar, WpsPeer::Place::AccessPoint, pin, {.ssid = ssid, .key = "open sesame"}),
          root(air, {2, 0, 0, 0, u8(pin.size()), channel}, channel,
               {.ssid = ssid, .passphrase = "open sesame", .more_elements = buildWpsBeaconElement(partner)})
    {
        root.answer = [this](auto eapol) { return partner.answer(eapol); };
    }
    WpsPeer partner;
    RootAp root;
};

struct Side {
    Side(Testbed &testbed, u32 radio, const std::string &its_home, u8 channel, u8 others_channel)
        : device("apcli" + std::to_string(radio)), network("vn" + std::to_string(radio)),
          home(testbed.air, {2, 0, 0, 0, 9, channel}, channel, {.ssid = its_home, .passphrase = "open sesame"}),
          by_button(testbed.air, others_channel, its_home + " button", ""),
          by_pin(testbed.air, others_channel, its_home + " pin", PIN), link(testbed.pAd->ApCfg.ApCliTab[radio])
    {
    }
    std::string device, network;
    RootAp home;
    OtherRouter by_button, by_pin;
    APCLI_ENTRY &link;

    const RootAp *wantedRootAp() const
    {
        const std::string name(link.WantedSsid, link.WantedSsidLen);
        for (const RootAp *root : {&home, &by_button.root, &by_pin.root})
            if (root->network().ssid == name)
                return root;
        return nullptr;
    }
};

class RandomScenario : public Testbed {
  public:
    explicit RandomScenario(u64 seed) : Testbed(kProfile, {.seed = seed}), random(seed)
    {
        for (const char *device : {"vn0", "vn1", "apcli0", "apcli1"})
            EXPECT_EQ(0, open(device));
    }
    // Ignores frames on a channel that is not the chip's primary channel, if the firmware's reply to a command was lost
    // because of a failed allocation. During a channel switch, the driver waits for this reply for up to 5 s before it
    // sets the primary channel.
    ~RandomScenario()
    {
        if (!kernel.logged("FWCmdTimeout"))
            return;
        std::erase_if(chip().violations,
                      [](const std::string &why) { return why.starts_with("a frame leaves on channel"); });
        std::erase_if(air.watcher.violations,
                      [](const std::string &why) { return why.ends_with("nobody listens there"); });
    }

    void runRandomEvents(u32 steps)
    {
        while (steps--) {
            runRandomEvent(sides[randomBelow(2)]);
            wait(1u << randomBelow(15));
        }
    }
    void expectLinksConnected()
    {
        kernel.faults = {};
        chip().firmware->refusals.clear(); // refused commands that followed from an injected fault
        for (Side &side : sides) {
            open(side.network), open(side.device);
            EXPECT_EQ(0, set(side.device, "WscStop=1")) << event_log;
        }
        for (const Side &side : sides) {
            const Address own = stack(side.device).address();
            const RootAp *root = side.wantedRootAp();
            ASSERT_TRUE(root) << event_log;
            u32 s = 0;
            for (; s < 60 && !(root->client(own) && root->client(own)->talks); s++)
                wait(1000);
            EXPECT_LT(s, 60u) << side.device << " is not in " << root->network().ssid << "\n" << event_log;
            EXPECT_EQ(0, side.link.Holds) << event_log;
        }
    }

  private:
    u32 randomBelow(u32 sides_of_die) { return u32(random() % sides_of_die); }
    void runLinkCommands(const Side &side, std::initializer_list<std::string> commands)
    {
        for (const std::string &command : commands)
            set(side.device, command);
    }
    void runRandomEvent(Side &side)
    {
        const u32 what = randomBelow(14);
        event_log += side.device + ":" + std::to_string(what) + " ";
        switch (what) {
        case 0 ... 2:
            return runLinkCommands(side, {"ApCliWscScanMode=" + std::to_string(randomBelow(2)), "WscMode=2",
                                          "WscConfMode=1", "WscGetConf=1"});
        case 3 ... 4:
            return runLinkCommands(side, {std::string("WscVendorPinCode=") + PIN,
                                          "ApCliWscSsid=" + side.by_pin.root.network().ssid, "WscMode=1",
                                          "WscConfMode=1", "WscGetConf=1"});
        case 5:
            return runLinkCommands(side, {randomBelow(2) ? "WscStop=1" : "WscConfMode=0"});
        case 6:
            kernel.ifDown(side.device);
            return;
        case 7:
            kernel.ifDown(side.network);
            return;
        case 8:
            open(side.network), open(side.device);
            return;
        case 9:
            set(randomBelow(2) ? side.device : side.network, "SiteSurvey=1");
            return;
        case 10:
            return side.home.deauth(BROADCAST_ADDRESS);
        case 11:
            kernel.faults.allocation = kernel.faults.allocations + 1 + randomBelow(100);
            return;
        default:
            for (OtherRouter *other : {&side.by_button, &side.by_pin}) {
                other->partner.quirks.silent_from = randomBelow(2) ? 0xFF : u8(randomBelow(12));
                other->partner.quirks.wrong_in = randomBelow(3) ? 0 : u8(2 * randomBelow(5));
            }
        }
    }

    Side sides[2] = {{*this, 0, "north", 6, 11}, {*this, 1, "south", 36, 44}};
    std::mt19937_64 random;
    std::string event_log;
};

} // namespace

TEST(Sweep, LinksReconnectAfterRandomWpsEvents)
{
    runScenarioSweep(10'000, 12, [](u64 seed) {
        RandomScenario scenario(seed);
        scenario.expectLinksConnected();
        for (u32 i = 0; i < 3 && !failed_since_fork(); i++) {
            scenario.runRandomEvents(15);
            scenario.expectLinksConnected();
        }
    });
}
