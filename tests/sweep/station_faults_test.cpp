// Two stations, one on each band, join, exchange data, join again and leave, while one or two faults occur at any
// moment. Meanwhile a third station joins by WPS with a PIN, a host uses a client link, and the card enters test mode.
// If the driver reports a station as connected, its data must pass. Any other station must soon be able to join, and
// nothing may stay allocated for stations that have left.
#include "tests/fixtures/root_ap_with_hosts.h"
#include "tests/sweep/sweep.h"

#include "platform/air/passphrase.h"
#include "platform/air/wps_peer.h"
#include "platform/chip/data_path.h"
#include "platform/chip/recovery.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"

#include <gtest/gtest.h>

#include <random>
#include <utility>

namespace {

using air::Address;

// ms: time for one attempt to join, and time limit until data passes
constexpr u64 kJoinAttemptMs = 2'000, kLongest = 10'000;
constexpr u64 kSilence = 4'000; // ms that a connected station may stay without data

constexpr const char *kDevices[] = {"vn0", "vn1", "vn2", "vn3"}; // vn0 and vn2 are on 2.4 GHz, vn1 and vn3 on 5 GHz

struct ScenarioStation {
    Station &station;
    const char *device, *network;
};

// Resources of driver and chip, counted while no station is connected. tokens: number of free tokens.
struct ResourceCounts {
    std::size_t packets, timers, blocks, mapped_to, mapped_from;
    u32 tokens, entries, known, connected, keys;
    bool operator==(const ResourceCounts &) const = default;
};

std::ostream &operator<<(std::ostream &out, const ResourceCounts &a)
{
    return out << "packets " << a.packets << ", timers " << a.timers << ", blocks " << a.blocks << ", mapped "
               << a.mapped_to << " + " << a.mapped_from << ", tokens " << a.tokens << ", entries " << a.entries
               << "; the chip's: known " << a.known << ", connected " << a.connected << ", keys " << a.keys;
}

class RandomScenario : public Testbed {
  public:
    // Brings all interfaces up. "harm" injects a fault that occurs meanwhile.
    explicit RandomScenario(u64 seed = 1, const std::function<void(RandomScenario &)> &harm = {})
        : Testbed(
              "BssidNum=4\nDBDC_MODE=1\nWirelessMode=9;14;9;14\nChannel=6;36;6;36\nIEEE80211H=0\n"
              "SSID1=open\nSSID2=safe\nSSID3=attic\nSSID4=cellar\n"
              "AuthMode=OPEN;WPA2PSK;WPA2PSK;OPEN\nEncrypType=NONE;AES;AES;NONE\n"
              "WPAPSK2=open sesame\nWPAPSK3=open barley\nRekeyMethod=TIME\nRekeyInterval=10\n"
              "FragThreshold=600;600;600;600\nWscConfMode=0;7;0;0\nWscConfStatus=2;2;2;2\nMACRepeaterEn=1\n"
              "ApCliEnable=1\nApCliSsid=next door\nApCliAuthMode=WPA2PSK\nApCliEncrypType=AES\nApCliWPAPSK=open rye\n",
              {.seed = seed})
    {
        setStationPassphrase(laptop);
        if (harm)
            harm(*this);
        for (const char *device : kDevices)
            if (open(device) != 0) {
                EXPECT_TRUE(harm) << device;
                closed.push_back(device);
            }
        if (open(next_door.device) != 0)
            closed.push_back(next_door.device.c_str());
        wait(1000);
        air.tap = [this](const air::Frame &frame) { checkEncryption(frame); };
    }

    // Runs the steps in which a fault may occur. A single step may fail, but the stations and the host must soon be
    // able to exchange data again.
    void runStationLifecycle()
    {
        phone.station.startJoin(phone.network);
        laptop.station.startJoin(laptop.network);
        expectStationsAndHostConnect();
        phone.station.sendAddbaRequest(0);
        laptop.station.sendAddbaRequest(0);
        expectStationsAndHostConnect();
        phone.station.join(phone.network, kJoinAttemptMs); // joins again without a deauthentication before
        laptop.station.startReassociation(laptop.station.accessPoint(), laptop.station.channel());
        expectStationsAndHostConnect();
        wait(11'000); // RekeyInterval passes: a new group key
        expectStationsAndHostConnect();
        for (const char *device : {"vn2", "vn3"}) {
            close(device);
            if (open(device) != 0)
                closed.push_back(device);
        }
        expectStationsAndHostConnect();
        if (set("vn1", "WscMode=1") == 0 && set("vn1", "WscPinCode=12345670") == 0 && set("vn1", "WscGetConf=1") == 0)
            joinByWps(station("tablet"), "safe", "12345670");
        station("tablet").deauthenticate();
        if (set("vn0", "ATE=ATESTART") == 0)
            wait(100);
        if (set("vn0", "ATE=ATESTOP") != 0)
            set("vn0", "ATE=ATESTOP"); // an administrator would repeat the failed command
        expectStationsAndHostConnect();
        phone.station.leave();
        set("vn1", "DisConnectSta=" + air::name(laptop.station.address()));
        wait(100);
    }

    void expectStationsAndHostConnect()
    {
        for (ScenarioStation *sta : {&phone, &laptop}) {
            expectStationConnects(*sta);
            const bool served = kernel.runUntil(
                [&] { return chip().gone() || !isAuthorized(*sta) || chipServesStation(*sta); }, 1000 * kSilence);
            EXPECT_TRUE(served) << sta->station.name() << " is in, but the chip has another account of him";
        }
        if (std::ranges::count(closed, next_door.device.c_str()) || chip().gone())
            return;
        u32 tries = 0;
        while (!testArpReplyToHost() && ++tries < 60)
            wait(1000);
        EXPECT_LT(tries, 60u) << "the host behind the link is alone";
    }
    bool testArpReplyToHost()
    {
        next_door.sendArpRequest(*this, next_door.hosts[0]);
        wait(10);
        return !next_door.arpReplyReceivers(*this).empty() || chip().gone();
    }

    void disconnectStationsAndLink()
    {
        for (ScenarioStation *sta : {&phone, &laptop})
            sta->station.deauthenticate();
        set("vn1", "WscStop=1"); // closes the WPS window: a fault may have kept the third station from using it
        close(next_door.device); // also removes the repeater client of the host behind the link
        wait(3000);
    }

    void clearFaultsAndReopen()
    {
        kernel.faults = {};
        chip().firmware->watcher = nullptr;
        chip().runAfterAccesses(0, nullptr);
        chip().violations.clear();
        chip().firmware->refusals.clear(); // refused commands that followed from an injected fault
        if (std::ranges::any_of(closed, [this](const char *device) { return !kernel.device(device); })) {
            // a missing network device is created when the card opens again
            closed = {std::begin(kDevices), std::end(kDevices)};
            closed.push_back(next_door.device.c_str());
            for (const char *device : closed)
                close(device);
        }
        for (const char *device : std::exchange(closed, {})) {
            EXPECT_TRUE(open(device) == 0 || chip().gone()) << device;
        }
    }

    ResourceCounts countResources()
    {
        for (const char *device : {"vn0", "vn1"})
            stack(device).takeReceivedFrames();
        const kern::Ledger all = kernel.ledger();
        ResourceCounts now{all.packets, all.timers, all.blocks, all.mapped_to, all.mapped_from};
        now.tokens = pAd->PktTokenCtrl->TxTokenQue.list->FreeTokenNum;
        now.entries = pAd->MacTab.Size;
        for (u32 i = 0; i < 128; i++) {
            now.known += chip().state.stations[i].known;
            now.connected += chip().state.stations[i].connected;
            now.keys += chip().state.stations[i].known && chip().firmware->asked.stations[i].key.length;
        }
        return now;
    }

    std::vector<const char *> closed; // devices that did not come up
    ScenarioStation phone{station("phone"), "vn0", "open"}, laptop{station("laptop"), "vn1", "safe"};

    static void setStationPassphrase(ScenarioStation &sta)
    {
        sta.station.supplicant = std::make_unique<air::Passphrase>("open sesame");
    }

    void expectStationConnects(ScenarioStation &sta)
    {
        const u64 start = now();
        while (!chip().gone() && !testDataExchange(sta)) {
            if (now() - start > kLongest) {
                ADD_FAILURE() << sta.station.name() << " does not get in: state " << int(sta.station.state())
                              << ", status " << sta.station.status << ", farewell " << sta.station.deauth
                              << (isAuthorized(sta) ? ", for the driver it is" : "");
                return;
            }
            if (!sta.station.joined())
                sta.station.join(sta.network, kJoinAttemptMs);
        }
    }

    RootApWithHosts next_door{air, "apcli0", 0, 6, {.ssid = "next door", .passphrase = "open rye"}};

  private:
    // True: the station's record in the firmware is connected with QoS, has an open port, and has all block-ack
    // sessions that the station has.
    bool chipServesStation(const ScenarioStation &sta)
    {
        constexpr u8 port_open = 2;
        const auto &stations = chip().state.stations;
        const auto known = std::find_if(stations.begin(), stations.end(), [&](const chip::Station &station) {
            return station.known && station.address == sta.station.address();
        });
        if (known == stations.end() || !known->connected || !known->qos)
            return false;
        const chip::Asked::Peer &asked = chip().firmware->asked.stations[std::size_t(known - stations.begin())];
        bool all = asked.state == port_open;
        for (const auto &[tid, agreement] : sta.station.granted)
            all &= agreement.status || asked.received_ba.at(tid);
        for (const auto &[tid, window] : sta.station.accepted)
            all &= asked.sent_ba.at(tid) != 0;
        return all;
    }

    u64 now() { return chip().now() / 1000; }

    bool isAuthorized(const ScenarioStation &sta)
    {
        VSMP_ADAPTER *of = VsmpOsGetNetDevPriv(kernel.device("vn0"));
        const MAC_TABLE_ENTRY *entry = MacTableLookup(of, sta.station.address().data());
        return entry && entry->Sst == SST_ASSOC && may_pass_port(of->MacTab.tr_entry[entry->wcid], false);
    }

    // True: unicast frames pass in both directions, and a group frame arrives. Single frames may be lost to the fault.
    // Fails the test if an authorized station has no data for too long.
    bool testDataExchange(ScenarioStation &sta)
    {
        Stack lan = stack(sta.device);
        bool down = false, up = false, group = false;
        const u64 start = now();
        u64 since = start; // since when the station is authorized and has no data
        while (now() - since < kSilence && now() - start < 2 * kSilence) {
            if (!sta.station.joined() || chip().gone())
                return false;
            if (!isAuthorized(sta)) // the last message of a handshake was lost, and is sent again
                since = now();
            said++;
            const std::string text = std::to_string(said) + std::string(said % 2 ? 10 : 900, '.');
            const auto receivedMessages = [&](const Texts &texts, const std::string &what) {
                return std::find(texts.begin(), texts.end(), what) != texts.end();
            };
            sta.station.behaviour.fragment_above = said % 4 == 1 ? 300 : 0;
            lan.receivedMessages();
            sta.station.receivedMessages();
            sta.station.sendMessage(lan.address(), text);
            lan.send(sta.station.address(), text);
            lan.send(air::BROADCAST_ADDRESS, text + "all");
            const Texts of_station = sta.station.receivedMessages();
            up |= receivedMessages(lan.receivedMessages(), text);
            down |= receivedMessages(of_station, text);
            group |= receivedMessages(of_station, text + "all");
            if (up && down && group)
                return true;
            wait(20);
        }
        if (now() - since >= kSilence)
            ADD_FAILURE() << sta.station.name() << " is in, but " << (up ? "" : "mute ") << (down ? "" : "deaf ")
                          << (group ? "" : "deaf to groups");
        return false;
    }

    // Fails the test if a text from or to a station of vn1, which uses encryption, is sent in the clear.
    void checkEncryption(const air::Frame &frame)
    {
        const Address safe = stack("vn1").address();
        if (frame.carriesData() && (frame.address(1) == safe || frame.address(2) == safe) && !frame.key &&
            frame.body().size() > 8 && air::getNet16(frame.body(), 6) == air::TEST_ETHERTYPE)
            ADD_FAILURE() << "in clear: from " << air::name(frame.address(2)) << " to " << air::name(frame.address(1));
    }

    u32 said = 0;
};

void expectStationsRecoverFromFault(const std::function<void(RandomScenario &)> &harm)
{
    RandomScenario scenario;
    scenario.kernel.faults = {};
    scenario.expectStationsAndHostConnect();
    scenario.disconnectStationsAndLink();
    const ResourceCounts before = scenario.countResources();
    EXPECT_EQ(0, scenario.open(scenario.next_door.device));
    harm(scenario);
    scenario.runStationLifecycle();
    scenario.clearFaultsAndReopen();
    if (!scenario.chip().gone()) {
        scenario.expectStationsAndHostConnect();
        scenario.disconnectStationsAndLink();
        ResourceCounts after = scenario.countResources();
        constexpr u32 translated = 2; // address translation keeps entries for the host and the server for some minutes
        EXPECT_GE(before.blocks + translated, after.blocks) << scenario.kernel.describe(scenario.kernel.ledger());
        after.blocks = before.blocks;
        // one command that disconnects a station may have been lost
        after.connected -= after.connected == before.connected + 1;
        EXPECT_EQ(before, after);
        for (const char *device : kDevices)
            EXPECT_EQ(0, scenario.close(device));
        for (const char *device : kDevices)
            EXPECT_EQ(0, scenario.open(device));
        ScenarioStation tablet{scenario.station("tablet"), "vn1", "safe"};
        RandomScenario::setStationPassphrase(tablet);
        scenario.expectStationConnects(tablet);
    }
    for (const char *device : kDevices)
        scenario.close(device);
    scenario.close(scenario.next_door.device);
    scenario.kernel.unloadModule();
    EXPECT_EQ(kern::Ledger{}, scenario.kernel.ledger()) << scenario.kernel.describe(scenario.kernel.ledger());
    if (scenario.chip().gone())
        scenario.air.watcher.violations.clear();
}

Counts countStationLifecycleOperations()
{
    return countOperationsInChild([] {
        RandomScenario scenario;
        scenario.kernel.faults = {};
        const u64 accesses = scenario.chip().accesses();
        u64 commands = 0;
        scenario.chip().firmware->watcher = [&](const chip::Command &command) { commands += command.waits(); };
        scenario.runStationLifecycle();
        const kern::Faults &seen = scenario.kernel.faults;
        return Counts{seen.allocations, seen.mappings, commands, scenario.chip().accesses() - accesses, {}};
    });
}

// A kind of fault, and the number of moments at which it may occur.
struct FaultKind {
    u64 moments;
    void (*happens)(RandomScenario &, u64 moment);
};

// Chip errors and the removal of the card are tested only at every 10th register access, because neighbouring accesses
// are alike.
constexpr u64 kStride = 10;

std::vector<FaultKind> listFaultKinds(const Counts &visit)
{
    return {{visit.allocations, [](RandomScenario &e, u64 n) { e.kernel.faults.allocation = n; }},
            {visit.mappings, [](RandomScenario &e, u64 n) { e.kernel.faults.mapping = n; }},
            {visit.commands * quirks.size(),
             [](RandomScenario &e, u64 n) {
                 set_nth_reply_quirk(*e.chip().firmware, 1 + (n - 1) / quirks.size(), quirks[(n - 1) % quirks.size()]);
             }},
            {visit.accesses / kStride,
             [](RandomScenario &e, u64 n) {
                 chip::Chip &chip = e.chip();
                 chip.runAfterAccesses(n * kStride,
                                       [&chip] { chip.scheduleAction(0, [&chip] { chip.recovery->start(); }); });
             }},
            {visit.accesses / kStride,
             [](RandomScenario &e, u64 n) { // a second error follows during the recovery
                 chip::Chip &chip = e.chip();
                 chip.runAfterAccesses(n * kStride, [&chip, n] {
                     chip.scheduleAction(0, [&chip] { chip.recovery->start(); });
                     chip.scheduleAction(1 + n * 3'701 % 116'000, [&chip] { chip.recovery->start(); });
                 });
             }},
            {visit.accesses / kStride, [](RandomScenario &e, u64 n) { e.chip().vanishAfterAccesses(n * kStride); }}};
}

u64 countAllMoments(const std::vector<FaultKind> &all)
{
    u64 sum = 0;
    for (const FaultKind &harm : all)
        sum += harm.moments;
    return sum;
}

void injectFault(RandomScenario &scenario, const std::vector<FaultKind> &all, u64 moment)
{
    for (const FaultKind &harm : all) {
        if (moment <= harm.moments)
            return harm.happens(scenario, moment);
        moment -= harm.moments;
    }
}

} // namespace

TEST(SweepStations, ResourcesAreFreedAfterAllStationsLeave)
{
    expectStationsRecoverFromFault([](RandomScenario &) {});
}

TEST(SweepStations, StationsReconnectAfterAFault)
{
    const std::vector<FaultKind> all = listFaultKinds(countStationLifecycleOperations());
    runScenarioSweep(countAllMoments(all), 12, [&](u64 n) {
        expectStationsRecoverFromFault([&](RandomScenario &scenario) { injectFault(scenario, all, n); });
    });
}

TEST(SweepStations, StationsConnectToABssStartedDuringAFault)
{
    const Counts opening = countOperationsInChild([] {
        RandomScenario scenario;
        const kern::Faults &seen = scenario.kernel.faults;
        return Counts{seen.allocations, seen.mappings, scenario.chip().firmware->commands_with_reply, 0, {}};
    });
    for (const FaultKind &harm : listFaultKinds(opening)) {
        if (!harm.moments)
            continue;
        runScenarioSweep(harm.moments, 3, [&](u64 n) {
            RandomScenario scenario(1, [&](RandomScenario &its) { harm.happens(its, n); });
            scenario.clearFaultsAndReopen();
            scenario.expectStationsAndHostConnect();
            scenario.disconnectStationsAndLink();
            for (const char *device : kDevices)
                EXPECT_EQ(0, scenario.close(device));
        });
    }
}

// The random seed chooses both faults. It is also the number that a failed scenario prints.
TEST(SweepStations, StationsReconnectAfterTwoFaults)
{
    const std::vector<FaultKind> all = listFaultKinds(countStationLifecycleOperations());
    runScenarioSweep(2'000, 4, [&](u64 seed) {
        std::mt19937_64 random(seed);
        expectStationsRecoverFromFault([&](RandomScenario &scenario) {
            for (int i = 0; i < 2; i++)
                injectFault(scenario, all, 1 + random() % countAllMoments(all));
        });
    });
}
