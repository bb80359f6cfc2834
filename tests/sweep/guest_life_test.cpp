// Two guests, one on each band, come, talk, return and go while one thing or two go wrong at any moment. A third one
// types a PIN, a host has a link to the access point next door, and the card visits the factory. Whoever is told that
// he is in really is, whoever is not finds a way in soon, and nothing of them stays when they have left.
#include "tests/fixtures/neighbour.h"
#include "tests/sweep/sweep.h"

#include "platform/air/passphrase.h"
#include "platform/air/protected_setup.h"
#include "platform/chip/data_path.h"
#include "platform/chip/recovery.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"

#include <gtest/gtest.h>

#include <random>
#include <utility>

namespace {

using air::Address;

constexpr u64 kPatience = 2'000, kLongest = 10'000; // ms: until a guest tries again, and until he must be in
constexpr u64 kSilence = 4'000;                     // ms that somebody who is in may hear nothing

constexpr const char *kDevices[] = {"vn0", "vn1", "vn2", "vn3"}; // by turns on 2.4 and 5 GHz; two are the neighbours'

struct Guest {
    Station &station;
    const char *device, *network;
};

// What is alive while nobody is there.
struct Account {
    std::size_t packets, timers, blocks, mapped_to, mapped_from;
    u32 tokens, entries, known, connected, keys;
    bool operator==(const Account &) const = default;
};

std::ostream &operator<<(std::ostream &out, const Account &a)
{
    return out << "packets " << a.packets << ", timers " << a.timers << ", blocks " << a.blocks << ", mapped "
               << a.mapped_to << " + " << a.mapped_from << ", tokens " << a.tokens << ", entries " << a.entries
               << "; the chip's: known " << a.known << ", connected " << a.connected << ", keys " << a.keys;
}

class Evening : public House {
  public:
    // While its networks open something may go wrong.
    explicit Evening(u64 seed = 1, const std::function<void(Evening &)> &harm = {})
        : House(
              "BssidNum=4\nDBDC_MODE=1\nWirelessMode=9;14;9;14\nChannel=6;36;6;36\nIEEE80211H=0\n"
              "SSID1=open\nSSID2=safe\nSSID3=attic\nSSID4=cellar\n"
              "AuthMode=OPEN;WPA2PSK;WPA2PSK;OPEN\nEncrypType=NONE;AES;AES;NONE\n"
              "WPAPSK2=open sesame\nWPAPSK3=open barley\nRekeyMethod=TIME\nRekeyInterval=10\n"
              "FragThreshold=600;600;600;600\nWscConfMode=0;7;0;0\nWscConfStatus=2;2;2;2\nMACRepeaterEn=1\n"
              "ApCliEnable=1\nApCliSsid=next door\nApCliAuthMode=WPA2PSK\nApCliEncrypType=AES\nApCliWPAPSK=open rye\n",
              {.seed = seed})
    {
        secure(laptop);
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
        air.tap = [this](const air::Frame &frame) { judge(frame); };
    }

    // What may go wrong: nobody insists that a step succeeds, only that all are in and hear each other after it.
    void visit()
    {
        phone.station.seek(phone.network);
        laptop.station.seek(laptop.network);
        meet();
        phone.station.proposeAgreement(0);
        laptop.station.proposeAgreement(0);
        meet();
        phone.station.join(phone.network, kPatience); // without a farewell
        laptop.station.rejoin(laptop.station.accessPoint(), laptop.station.channel());
        meet();
        wait(11'000); // a new group key
        meet();
        for (const char *device : {"vn2", "vn3"}) {
            close(device);
            if (open(device) != 0)
                closed.push_back(device);
        }
        meet();
        if (set("vn1", "WscMode=1") == 0 && set("vn1", "WscPinCode=12345670") == 0 && set("vn1", "WscGetConf=1") == 0)
            setUp(station("tablet"), "safe", "12345670");
        station("tablet").quit();
        if (set("vn0", "ATE=ATESTART") == 0)
            wait(100);
        if (set("vn0", "ATE=ATESTOP") != 0)
            set("vn0", "ATE=ATESTOP"); // as whoever is told that it failed would do
        meet();
        phone.station.leave();
        set("vn1", "DisConnectSta=" + air::name(laptop.station.address()));
        wait(100);
    }

    void meet()
    {
        for (Guest *guest : {&phone, &laptop}) {
            mustBeIn(*guest);
            const bool served =
                kernel.runUntil([&] { return chip().gone() || !isIn(*guest) || serves(*guest); }, 1000 * kSilence);
            EXPECT_TRUE(served) << guest->station.name() << " is in, but the chip has another account of him";
        }
        if (std::ranges::count(closed, next_door.device.c_str()) || chip().gone())
            return;
        u32 tries = 0;
        while (!hostIsAnswered() && ++tries < 60)
            wait(1000);
        EXPECT_LT(tries, 60u) << "the host behind the link is alone";
    }
    bool hostIsAnswered()
    {
        next_door.ask(*this, next_door.hosts[0]);
        wait(10);
        return !next_door.answered(*this).empty() || chip().gone();
    }

    void part()
    {
        for (Guest *guest : {&phone, &laptop})
            guest->station.quit();
        set("vn1", "WscStop=1"); // whoever typed the PIN may have been cut off
        close(next_door.device); // and with it what was kept for the host
        wait(3000);
    }

    void recover()
    {
        kernel.faults = {};
        chip().firmware->watcher = nullptr;
        chip().afterAccesses(0, nullptr);
        chip().complaints.clear();
        chip().firmware->refusals.clear(); // commands that followed from the injected fault
        if (std::ranges::any_of(closed, [this](const char *device) { return !kernel.device(device); })) {
            closed = {std::begin(kDevices), std::end(kDevices)}; // a device comes with the card's next open
            closed.push_back(next_door.device.c_str());
            for (const char *device : closed)
                close(device);
        }
        for (const char *device : std::exchange(closed, {})) {
            EXPECT_TRUE(open(device) == 0 || chip().gone()) << device;
        }
    }

    Account account()
    {
        for (const char *device : {"vn0", "vn1"})
            stack(device).received();
        const kern::Ledger all = kernel.ledger();
        Account now{all.packets, all.timers, all.blocks, all.mapped_to, all.mapped_from};
        now.tokens = pAd->PktTokenCtrl->TxTokenQue.list->FreeTokenNum;
        now.entries = pAd->MacTab.Size;
        for (u32 i = 0; i < 128; i++) {
            now.known += chip().state.stations[i].known;
            now.connected += chip().state.stations[i].connected;
            now.keys += chip().state.stations[i].known && chip().firmware->asked.stations[i].key.length;
        }
        return now;
    }

    std::vector<const char *> closed; // that did not open
    Guest phone{station("phone"), "vn0", "open"}, laptop{station("laptop"), "vn1", "safe"};

    static void secure(Guest &guest) { guest.station.supplicant = std::make_unique<air::Passphrase>("open sesame"); }

    void mustBeIn(Guest &guest)
    {
        const u64 start = now();
        while (!chip().gone() && !talks(guest)) {
            if (now() - start > kLongest) {
                ADD_FAILURE() << guest.station.name() << " does not get in: state " << int(guest.station.state())
                              << ", status " << guest.station.status << ", farewell " << guest.station.farewell
                              << (isIn(guest) ? ", for the driver it is" : "");
                return;
            }
            if (!guest.station.joined())
                guest.station.join(guest.network, kPatience);
        }
    }

    Neighbour next_door{air, "apcli0", 0, 6, {.ssid = "next door", .passphrase = "open rye"}};

  private:
    // The chip knows him, and holds what the agreements promise him.
    bool serves(const Guest &guest)
    {
        constexpr u8 port_open = 2;
        const auto &stations = chip().state.stations;
        const auto known = std::find_if(stations.begin(), stations.end(), [&](const chip::Station &station) {
            return station.known && station.address == guest.station.address();
        });
        if (known == stations.end() || !known->connected || !known->qos)
            return false;
        const chip::Asked::Peer &asked = chip().firmware->asked.stations[std::size_t(known - stations.begin())];
        bool all = asked.state == port_open;
        for (const auto &[tid, agreement] : guest.station.granted)
            all &= agreement.status || asked.received_ba.at(tid);
        for (const auto &[tid, window] : guest.station.accepted)
            all &= asked.sent_ba.at(tid) != 0;
        return all;
    }

    u64 now() { return chip().now() / 1000; }

    bool isIn(const Guest &guest)
    {
        VSMP_ADAPTER *of = VsmpOsGetNetDevPriv(kernel.device("vn0"));
        const MAC_TABLE_ENTRY *entry = MacTableLookup(of, guest.station.address().data());
        return entry && entry->Sst == SST_ASSOC && may_pass_port(of->MacTab.tr_entry[entry->wcid], false);
    }

    // A frame may be lost to what goes wrong. Nobody may stay deaf or mute who is said to be in.
    bool talks(Guest &guest)
    {
        Stack lan = stack(guest.device);
        bool down = false, up = false, group = false;
        const u64 start = now();
        u64 since = start; // he is in, and hears nothing
        while (now() - since < kSilence && now() - start < 2 * kSilence) {
            if (!guest.station.joined() || chip().gone())
                return false;
            if (!isIn(guest)) // the last message of a handshake was lost, and comes again
                since = now();
            said++;
            const std::string text = std::to_string(said) + std::string(said % 2 ? 10 : 900, '.');
            const auto heard = [&](const Texts &texts, const std::string &what) {
                return std::find(texts.begin(), texts.end(), what) != texts.end();
            };
            guest.station.habits.fragment_above = said % 4 == 1 ? 300 : 0;
            lan.heard();
            guest.station.heard();
            guest.station.say(lan.address(), text);
            lan.send(guest.station.address(), text);
            lan.send(air::EVERYONE, text + "all");
            const Texts of_station = guest.station.heard();
            up |= heard(lan.heard(), text);
            down |= heard(of_station, text);
            group |= heard(of_station, text + "all");
            if (up && down && group)
                return true;
            wait(20);
        }
        if (now() - since >= kSilence)
            ADD_FAILURE() << guest.station.name() << " is in, but " << (up ? "" : "mute ") << (down ? "" : "deaf ")
                          << (group ? "" : "deaf to groups");
        return false;
    }

    // Nothing that is said in the safe network may be read outside.
    void judge(const air::Frame &frame)
    {
        const Address safe = stack("vn1").address();
        if (frame.carriesData() && (frame.address(1) == safe || frame.address(2) == safe) && !frame.key &&
            frame.body().size() > 8 && air::getNet16(frame.body(), 6) == air::PLAIN_TEXT)
            ADD_FAILURE() << "in clear: from " << air::name(frame.address(2)) << " to " << air::name(frame.address(1));
    }

    u32 said = 0;
};

void survive(const std::function<void(Evening &)> &harm)
{
    Evening evening;
    evening.kernel.faults = {};
    evening.meet();
    evening.part();
    const Account before = evening.account();
    EXPECT_EQ(0, evening.open(evening.next_door.device));
    harm(evening);
    evening.visit();
    evening.recover();
    if (!evening.chip().gone()) {
        evening.meet();
        evening.part();
        Account after = evening.account();
        constexpr u32 translated = 2; // the host and the server: their addresses are known for some minutes
        EXPECT_GE(before.blocks + translated, after.blocks) << evening.kernel.describe(evening.kernel.ledger());
        after.blocks = before.blocks;
        after.connected -= after.connected == before.connected + 1; // one farewell to the firmware may have been lost
        EXPECT_EQ(before, after);
        for (const char *device : kDevices)
            EXPECT_EQ(0, evening.close(device));
        for (const char *device : kDevices)
            EXPECT_EQ(0, evening.open(device));
        Guest tablet{evening.station("tablet"), "vn1", "safe"};
        Evening::secure(tablet);
        evening.mustBeIn(tablet);
    }
    for (const char *device : kDevices)
        evening.close(device);
    evening.close(evening.next_door.device);
    evening.kernel.unload();
    EXPECT_EQ(kern::Ledger{}, evening.kernel.ledger()) << evening.kernel.describe(evening.kernel.ledger());
    if (evening.chip().gone())
        evening.air.watcher.complaints.clear();
}

Counts ofAVisit()
{
    return counted([] {
        Evening evening;
        evening.kernel.faults = {};
        const u64 accesses = evening.chip().accesses();
        u64 commands = 0;
        evening.chip().firmware->watcher = [&](const chip::Command &command) { commands += command.waits(); };
        evening.visit();
        const kern::Faults &seen = evening.kernel.faults;
        return Counts{seen.allocations, seen.mappings, commands, evening.chip().accesses() - accesses, {}};
    });
}

// What may go wrong, and at how many moments.
struct Harm {
    u64 moments;
    void (*happens)(Evening &, u64 moment);
};

constexpr u64 kStride = 10; // accesses come in bursts, and one is much like the next

std::vector<Harm> harms(const Counts &visit)
{
    return {{visit.allocations, [](Evening &e, u64 n) { e.kernel.faults.allocation = n; }},
            {visit.mappings, [](Evening &e, u64 n) { e.kernel.faults.mapping = n; }},
            {visit.commands * manners.size(),
             [](Evening &e, u64 n) {
                 treat_nth(*e.chip().firmware, 1 + (n - 1) / manners.size(), manners[(n - 1) % manners.size()]);
             }},
            {visit.accesses / kStride,
             [](Evening &e, u64 n) {
                 chip::Chip &chip = e.chip();
                 chip.afterAccesses(n * kStride, [&chip] { chip.later(0, [&chip] { chip.recovery->start(); }); });
             }},
            {visit.accesses / kStride,
             [](Evening &e, u64 n) { // and once more while it recovers
                 chip::Chip &chip = e.chip();
                 chip.afterAccesses(n * kStride, [&chip, n] {
                     chip.later(0, [&chip] { chip.recovery->start(); });
                     chip.later(1 + n * 3'701 % 116'000, [&chip] { chip.recovery->start(); });
                 });
             }},
            {visit.accesses / kStride, [](Evening &e, u64 n) { e.chip().vanishAfter(n * kStride); }}};
}

u64 momentsOf(const std::vector<Harm> &all)
{
    u64 sum = 0;
    for (const Harm &harm : all)
        sum += harm.moments;
    return sum;
}

void happen(Evening &evening, const std::vector<Harm> &all, u64 moment)
{
    for (const Harm &harm : all) {
        if (moment <= harm.moments)
            return harm.happens(evening, moment);
        moment -= harm.moments;
    }
}

} // namespace

TEST(SweepGuestLife, LeavesNothingBehind)
{
    survive([](Evening &) {});
}

TEST(SweepGuestLife, OneThingGoesWrong)
{
    const std::vector<Harm> all = harms(ofAVisit());
    sweep(momentsOf(all), 12, [&](u64 n) { survive([&](Evening &evening) { happen(evening, all, n); }); });
}

TEST(SweepGuestLife, ANetworkThatOpenedServes)
{
    const Counts opening = counted([] {
        Evening evening;
        const kern::Faults &seen = evening.kernel.faults;
        return Counts{seen.allocations, seen.mappings, evening.chip().firmware->waited, 0, {}};
    });
    for (const Harm &harm : harms(opening)) {
        if (!harm.moments)
            continue;
        sweep(harm.moments, 3, [&](u64 n) {
            Evening evening(1, [&](Evening &its) { harm.happens(its, n); });
            evening.recover();
            evening.meet();
            evening.part();
            for (const char *device : kDevices)
                EXPECT_EQ(0, evening.close(device));
        });
    }
}

// The moment is the seed that chose them.
TEST(SweepGuestLife, TwoThingsGoWrong)
{
    const std::vector<Harm> all = harms(ofAVisit());
    sweep(2'000, 4, [&](u64 seed) {
        std::mt19937_64 random(seed);
        survive([&](Evening &evening) {
            for (int i = 0; i < 2; i++)
                happen(evening, all, 1 + random() % momentsOf(all));
        });
    });
}
