// A client link with four hosts on each band, each host with a repeater client of its own. Root access points
// deauthenticate clients, forget them or change keys, interfaces go down, allocations fail, and the chip recovers from
// errors. Afterwards, each host must soon receive its own ARP replies again.
#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "tests/fixtures/root_ap_with_hosts.h"
#include "tests/sweep/sweep.h"

#include "platform/chip/recovery.h"

#include <gtest/gtest.h>

#include <random>

using namespace air;

namespace {

const std::string kProfile =
    "BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=ci\nSSID2=ci5\nMACRepeaterEn=1\n"
    "ApCliEnable=1;1\nApCliSsid=north;south\nApCliAuthMode=WPA2PSK;WPA2PSK\nApCliEncrypType=AES;AES\n"
    "ApCliWPAPSK=open sesame\nApCliWPAPSK1=open barley\nApCliPMFMFPC=0;1\n";

class RepeaterScenario : public Testbed {
  public:
    explicit RepeaterScenario(u64 its_seed) : Testbed(kProfile, {.seed = its_seed}), random(its_seed)
    {
        for (const char *device : {"vn0", "vn1", "apcli0", "apcli1"})
            EXPECT_EQ(0, open(device));
    }
    // Ignores packet numbers that were used before under the same key, if the test has disturbed a firmware reply.
    // Without the reply, the driver installs the key a second time, and its packet numbers begin again.
    ~RepeaterScenario()
    {
        const auto is_reused_packet_number = [this](const std::string &complaint) {
            return reply_fault_injected && complaint.ends_with("its packet number was used before under this key");
        };
        std::erase_if(air.watcher.violations, is_reused_packet_number);
    }

    void runRandomEvents(u32 steps)
    {
        while (steps--) {
            runRandomEvent(neighbours[randomBelow(2)]);
            wait(1u << randomBelow(13));
            stack("apcli0").takeReceivedFrames(), stack("apcli1").takeReceivedFrames();
        }
    }
    void expectHostsReconnect()
    {
        kernel.faults = {};
        chip().firmware->watcher = nullptr;
        set("vn0", "MACRepeaterEn=1");
        wait(5000);                        // the chip may still be recovering from an error
        chip().firmware->refusals.clear(); // refused commands that followed from an injected fault
        for (RootApWithHosts &there : neighbours)
            EXPECT_EQ(0, open(there.device)) << there.device << "\n" << event_log;
        for (RootApWithHosts &there : neighbours)
            for (const Endpoint &host : there.hosts) {
                u32 tries = 0;
                while (!testArpExchange(there, host) && ++tries < 60)
                    wait(1000);
                EXPECT_LT(tries, 60u) << name(host.address) << " over " << there.device << "\n" << event_log;
            }
    }

  private:
    u32 randomBelow(u32 sides) { return u32(random() % sides); }
    bool testArpExchange(RootApWithHosts &there, const Endpoint &host)
    {
        there.arpReplyReceivers(*this);
        there.sendArpRequest(*this, host);
        wait(10);
        const std::vector<Address> arpReplyReceivers = there.arpReplyReceivers(*this);
        EXPECT_EQ(arpReplyReceivers.size(), std::ranges::count(arpReplyReceivers, host.address)) << event_log;
        return !arpReplyReceivers.empty();
    }
    void runRandomEvent(RootApWithHosts &there)
    {
        const u32 what = randomBelow(18);
        const Endpoint &host = there.hosts[randomBelow(u32(there.hosts.size()))];
        const auto somebody = [&] {
            auto client = there.ap.clients.begin();
            std::advance(client, there.ap.clients.empty() ? 0 : randomBelow(u32(there.ap.clients.size())));
            return client == there.ap.clients.end() ? BROADCAST_ADDRESS : client->first;
        };
        event_log += there.device + ":" + std::to_string(what) + " ";
        switch (what) {
        case 0:
            return there.ap.removeAllClients();
        case 1:
            return there.ap.deauth(BROADCAST_ADDRESS);
        case 2:
            return there.ap.deauth(somebody(), randomBelow(2) ? DEAUTHENTICATION : DISASSOCIATION);
        case 3:
            return there.ap.changeGroupKey();
        case 4:
            if (const Address who = somebody(); who != BROADCAST_ADDRESS && there.ap.client(who))
                there.ap.restartFourWayHandshake(who);
            return;
        case 5:
            set("vn0", randomBelow(2) ? "MACRepeaterEn=1" : "MACRepeaterEn=0");
            return;
        case 6:
            kernel.ifDown(there.device);
            return;
        case 7:
            open(there.device);
            return;
        case 8:
            for (const char *table : {"rept_table", "reptinfo", "matinfo"})
                show(there.device, table);
            return;
        case 9:
            there.ap.quirks.refuses_association = randomBelow(2) ? 17 : 0;
            wait(3000);
            there.ap.quirks.refuses_association = 0;
            return;
        case 10:
            kernel.faults.allocation = kernel.faults.allocations + 1 + randomBelow(100);
            return;
        case 11:
            reply_fault_injected = true;
            set_nth_reply_quirk(*chip().firmware, 1 + randomBelow(20), quirks[randomBelow(u32(quirks.size()))]);
            return;
        case 12:
            if (!chip().recovery->running())
                chip().recovery->start();
            return;
        default:
            for (const Endpoint &one : there.hosts)
                stack(there.device).send(buildArpFrame(1, one, there.server));
            testArpExchange(there, host);
        }
    }

    RootApWithHosts neighbours[2] = {
        {air, "apcli0", 0, 6, {.ssid = "north", .passphrase = "open sesame"}},
        {air, "apcli1", 1, 36, {.ssid = "south", .passphrase = "open barley", .pmf_mode = Network::Pmf::Offered}}};
    std::mt19937_64 random;
    std::string event_log;
    bool reply_fault_injected = false;
};

} // namespace

TEST(Sweep, RepeaterClientsReconnectAfterRandomEvents)
{
    runScenarioSweep(10'000, 20, [](u64 seed) {
        RepeaterScenario scenario(seed);
        scenario.expectHostsReconnect();
        scenario.runRandomEvents(60);
        scenario.expectHostsReconnect();
        for (const char *device : {"apcli1", "vn0", "apcli0", "vn1"})
            scenario.kernel.ifDown(device);
        EXPECT_EQ(0, scenario.pAd->ApCfg.ReptCliCount);
        EXPECT_EQ(0, scenario.pAd->ApCfg.ApCliUpCount);
    });
}
