// Stations roam between our BSSs and the root access points, a device that is not associated sends management frames
// with forged addresses, and client links scan, are deauthenticated and restart. Afterwards, each host behind a link
// must soon receive its own ARP replies again.
#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "tests/fixtures/root_ap_with_hosts.h"
#include "tests/sweep/sweep.h"

#include "platform/air/passphrase.h"

#include <gtest/gtest.h>

#include <random>

using namespace air;

namespace {

const std::string kSecret = "open sesame";
const std::string kProfile =
    "BssidNum=4\nDBDC_MODE=1\nWirelessMode=9;14;9;14\nChannel=6;36;6;36\nSSID1=low\nSSID2=high\nSSID3=low guests\n"
    "SSID4=high guests\nMACRepeaterEn=1\nApCliEnable=1;1\nApCliSsid=north;south\nApCliAuthMode=OPEN;WPA2PSK\n"
    "ApCliEncrypType=NONE;AES\nApCliWPAPSK1=open sesame\nApCliPMFMFPC=0;1\nMACRepeaterOuiMode=";

class RoamingScenario : public Testbed {
  public:
    explicit RoamingScenario(u64 its_seed)
        : Testbed(kProfile + std::to_string(its_seed % 3) + "\n", {.seed = its_seed}), random(its_seed)
    {
        air.watcher.watches = false; // the driver answers forged sender addresses, which the watcher would report
        foreign_sta.tuneTo(6);
        for (const char *device : kDevices)
            EXPECT_EQ(0, open(device));
        for (const char *name : {"phone", "tablet", "laptop", "watch"})
            phones.push_back({&station(name), phones.size() % 2});
    }

    void runRandomEvents(u32 steps)
    {
        while (steps--) {
            runRandomEvent(randomBelow(2));
            wait(1u << randomBelow(13));
            stack("apcli0").takeReceivedFrames(), stack("apcli1").takeReceivedFrames();
        }
    }
    void expectHostsReconnect()
    {
        for (const char *device : kDevices)
            EXPECT_EQ(0, open(device)) << device << "\n" << event_log;
        wait(60'000); // the scan of a link may take this long
        for (u32 i = 0; i < 2; i++) {
            EXPECT_EQ(0, set("apcli" + std::to_string(i), "ApCliAutoConnect=0")) << event_log;
            EXPECT_EQ(0, set("apcli" + std::to_string(i), "ApCliEnable=1"));
            EXPECT_EQ(i ? 36 : 6, pAd->ApCfg.ApCliTab[i].wdev.channel) << event_log;
        }
        for (Phone &phone : phones)
            EXPECT_TRUE(joinOwnNetwork(phone, false)) << phone.home << "\n" << event_log;
        for (u32 i = 0; i < 2; i++) {
            for (const Endpoint &host : neighbours[i].hosts)
                expectArpReplyToHost(i, host);
            for (const Phone &phone : phones)
                if (phone.home == i)
                    expectArpReplyToHost(i, endpointOf(phone));
        }
    }

  private:
    static constexpr const char *kDevices[] = {"vn0", "vn1", "vn2", "vn3", "apcli0", "apcli1"};
    struct Phone {
        Station *station;
        std::size_t home; // band of the BSS that the station returns to
    };

    u32 randomBelow(u32 sides) { return u32(random() % sides); }
    static Endpoint endpointOf(const Phone &phone)
    {
        return {.address = phone.station->address(), .ip = {192, 168, 7, 50}};
    }
    bool joinOwnNetwork(Phone &phone, bool to_guests)
    {
        const std::string band = phone.home ? "high" : "low";
        phone.station->leaveSilently();
        phone.station->supplicant = nullptr;
        return phone.station->join(to_guests ? band + " guests" : band);
    }
    void joinRootAp(Phone &phone)
    {
        phone.station->leaveSilently();
        phone.station->supplicant = phone.home ? std::make_unique<Passphrase>(kSecret) : nullptr;
        phone.station->join(phone.home ? "south" : "north");
    }
    bool testArpExchange(u32 band, const Endpoint &host)
    {
        neighbours[band].arpReplyReceivers(*this);
        neighbours[band].sendArpRequest(*this, host);
        wait(10);
        const std::vector<Address> arpReplyReceivers = neighbours[band].arpReplyReceivers(*this);
        EXPECT_EQ(arpReplyReceivers.size(), std::ranges::count(arpReplyReceivers, host.address)) << event_log;
        return !arpReplyReceivers.empty();
    }
    void expectArpReplyToHost(u32 band, const Endpoint &host)
    {
        u32 tries = 0;
        while (!testArpExchange(band, host) && ++tries < 60)
            wait(1000);
        EXPECT_LT(tries, 60u) << name(host.address) << " over " << neighbours[band].device << "\n" << event_log;
    }
    // Sends a management frame with a forged sender address. The receiver is a BSS of ours, or a client link or
    // repeater client that gets the frame in the name of its root access point. One frame in eight is sent to the
    // broadcast address instead.
    void sendForgedFrame(u32 band)
    {
        const RootApWithHosts &there = neighbours[band];
        const Phone &phone = phones[randomBelow(u32(phones.size()))];
        const Address own = stack(band ? "vn1" : "vn0").address(), link = stack(there.device).address();
        const Address victims[] = {phone.station->address(), there.hosts[randomBelow(u32(there.hosts.size()))].address,
                                   there.ap.address()};
        const struct {
            u8 kind;
            const char *body;
        } kinds[] = {{AUTHENTICATION, "000001000000"},
                     {ASSOCIATION_REQUEST, "2104 0A00 0003 6C6F77 01088C129824B048606C"},
                     {DEAUTHENTICATION, "0300"},
                     {DISASSOCIATION, "0800"}};
        const auto &[kind, body] = kinds[randomBelow(4)];
        const bool to_our_bss = randomBelow(2);
        const Address from = to_our_bss ? victims[randomBelow(3)] : there.ap.address();
        const Address to = to_our_bss                                   ? own
                           : there.ap.clients.empty() || randomBelow(2) ? link
                                                                        : there.ap.clients.begin()->first;
        const Address receiver = randomBelow(8) ? to : BROADCAST_ADDRESS;
        Bytes frame = header(kind, 0, {receiver, from, to_our_bss ? own : from}, u16(randomBelow(0x10000)));
        const std::string text = body;
        for (std::size_t i = 0; i < text.size(); i++)
            if (text[i] != ' ')
                frame.push_back(u8(std::stoul(text.substr(i++, 2), nullptr, 16)));
        foreign_sta.tuneTo(there.ap.channel);
        foreign_sta.sendRawFrame(frame);
    }
    void runRandomEvent(u32 band)
    {
        const u32 what = randomBelow(16);
        RootApWithHosts &there = neighbours[band];
        Phone &phone = phones[randomBelow(u32(phones.size()))];
        event_log += there.device + ":" + std::to_string(what) + " ";
        switch (what) {
        case 0:
        case 1:
            return joinRootAp(phone);
        case 2:
        case 3:
            joinOwnNetwork(phone, randomBelow(2));
            return;
        case 4:
            return phone.station->deauthenticate();
        case 5:
            set(there.device, "ApCliAutoConnect=" + std::to_string(randomBelow(3)));
            return;
        case 6:
            return there.ap.deauth(randomBelow(2) ? BROADCAST_ADDRESS : stack(there.device).address());
        case 7:
            return there.ap.removeAllClients();
        case 8: { // restarts a BSS or the client link of this band
            const char *device = kDevices[2 * randomBelow(3) + band];
            kernel.ifDown(device);
            wait(randomBelow(1000));
            open(device);
            return;
        }
        case 9:
            set("vn0", randomBelow(3) ? "MACRepeaterEn=1" : "MACRepeaterEn=0");
            wait(1000);
            set("vn0", "MACRepeaterEn=1");
            return;
        case 10:
        case 11:
        case 12:
            return sendForgedFrame(band);
        default:
            for (const Endpoint &host : there.hosts)
                there.sendArpRequest(*this, host);
            if (phone.station->joined())
                neighbours[phone.home].sendArpRequest(*this, endpointOf(phone));
        }
    }

    RootApWithHosts neighbours[2] = {
        {air, "apcli0", 0, 6, {.ssid = "north"}},
        {air, "apcli1", 1, 36, {.ssid = "south", .passphrase = kSecret, .pmf_mode = Network::Pmf::Offered}}};
    // An access point with the SSID of a root access point and a stronger signal, but another key.
    RootAp attacker{air, {2, 0, 0, 0, 9, 9}, 36, {.ssid = "south", .passphrase = "another key"}, -30};
    Station &foreign_sta = station("stranger");
    std::vector<Phone> phones;
    std::mt19937_64 random;
    std::string event_log;
};

} // namespace

TEST(Sweep, RepeaterClientsReconnectDespiteForgedFrames)
{
    runScenarioSweep(10'000, 20, [](u64 seed) {
        RoamingScenario scenario(seed);
        scenario.runRandomEvents(60);
        scenario.expectHostsReconnect();
    });
}
