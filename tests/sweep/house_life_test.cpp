// A busy house: stations come, talk, roam, doze, vanish and return as the seed has it, while frames get lost, late and
// repeated. Whatever happens, nobody hears what was not for them, everybody finds a way in, and nothing is left behind.
#include "tests/fixtures/house.h"
#include "tests/sweep/sweep.h"

#include "platform/air/passphrase.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

namespace {

using air::Address;

// Plays a random life of twelve stations in four networks and checks what each of them hears.
// life() lets live() do its deeds in bad weather, brings everybody in with meet(), sends them off
// with part() and compares the kernel's ledger with the one from before. Texts sent by the deeds
// are numbered and kept in texts, so judge() can tell from the words who may hear them. It also
// goes by the guest's network index, hence listen() has to run before a guest is moved. One seed
// feeds the dice, the air and the House.
constexpr u64 kPatience = 5'000, kLongest = 15'000; // ms: until a station tries again, and until it must be in
constexpr u32 kGuests = 12, kDeeds = 600;

struct Network {
    const char *device, *name, *key;
    bool up = true;
};

struct Guest {
    Station &station;
    std::size_t at = 0;       // the network that it wants
    bool wants = false;       // to be there
    u64 since = 0, tried = 0; // when it began to want, and to try
};

struct Text {
    std::string words;
    std::size_t at; // in this network
    Address to, from;
    std::set<Address> heard_by;
};

class Party : public House {
  public:
    explicit Party(u64 seed)
        : House("BssidNum=4\nSSID1=open\nSSID2=safe\nSSID3=safe\nSSID4=mixed\n"
                "AuthMode=OPEN;WPA2PSK;WPA2PSK;WPAPSKWPA2PSK\nEncrypType=NONE;AES;AES;TKIPAES\n"
                "WPAPSK2=open sesame\nWPAPSK3=open sesame\nWPAPSK4=open barley\nAPSDCapable=1;1;1;1\n"
                "PMFMFPC=0;1;0;0\nStationKeepAlive=2;0;3;2\nRekeyMethod=TIME\nRekeyInterval=10\n",
                {.seed = seed, .shuffle = seed % 2 == 0}),
          dice(seed)
    {
        air.random.seed(u32(seed));
        for (const Network &network : networks)
            EXPECT_EQ(0, open(network.device));
        // The kind follows from the number: 1, 5 and 9 go without WMM, 2 and 10 have the U-APSD
        // value 0xF, 6 has 0x23, 3, 7 and 11 do without HT and VHT, and 0, 4 and 8 keep the
        // defaults.
        for (u32 i = 0; i < kGuests; i++) {
            Station &station = this->station("guest " + std::to_string(i));
            station.habits.wmm = i % 4 != 1;
            station.habits.uapsd = i % 4 == 2 ? i % 8 == 2 ? 0xF : 0x23 : 0;
            if (i % 4 == 3)
                station.habits.ht = station.habits.vht = {};
            guests.push_back({station});
        }
    }

    void live()
    {
        badWeather(true);
        for (u32 i = 0; i < kDeeds && !testing::Test::HasFailure(); i++) {
            wait(roll(10) ? roll(50) : roll(2000));
            listen();
            insist();
            deed(guests[roll(kGuests)]);
        }
    }

    // Everybody is well, and says so.
    void meet()
    {
        badWeather(false);
        for (std::size_t i = 0; i < networks.size(); i++)
            if (!networks[i].up)
                toggle(i);
        for (Guest &guest : guests) {
            locate(guest);
            if (guest.station.dozes())
                turn(guest.station);
            if (guest.station.joined()) // or so it believes: then it hears now that it is not
                guest.station.say(stackOf(guest).address(),
                                  words(guest.at, stackOf(guest).address(), guest.station.address()));
        }
        wait(1200); // who protects its management frames asks for a second before it believes that
        for (Guest &guest : guests) {
            // Who vanished may have to wait until the access point has asked in vain whether it is still there.
            for (u32 tries = 0; tries < 3 && !guest.station.joined(); tries++) {
                go(guest, guest.at);
                // Counts in microseconds: 5 s a try, and with three tries the same 15 s that
                // insist() grants.
                kernel.runUntil([&] { return guest.station.joined(); }, 1000 * kPatience);
            }
            EXPECT_TRUE(guest.station.joined()) << guest.station.name() << " in " << networks[guest.at].device;
        }
        wait(1000);
        // The numbered texts must be out of the way before the next loop: its "up" and "down" are
        // not on record, and judge() would report them as said by nobody.
        listen();
        for (Guest &guest : guests) {
            locate(guest);
            Stack lan = stackOf(guest);
            guest.station.heard();
            lan.heard();
            lan.send(guest.station.address(), "down");
            guest.station.say(lan.address(), "up");
            EXPECT_EQ(Texts{"down"}, guest.station.heard()) << guest.station.name();
            EXPECT_EQ(Texts{"up"}, lan.heard()) << guest.station.name();
        }
    }

    void part()
    {
        for (Guest &guest : guests)
            guest.station.leave();
        wait(3000);
        for (const Network &network : networks)
            stack(network.device).heard();
        EXPECT_EQ(0, pAd->MacTab.Size);
    }

  private:
    // Gives 0 to sides - 1; sides must not be 0. Each call moves the dice on, so one roll more or
    // less changes the rest of that seed's life.
    u32 roll(u32 sides) { return u32(dice() % sides); }
    u64 now() { return chip().now() / 1000; }
    Stack stackOf(const Guest &guest) { return stack(networks[guest.at].device); }

    // Who sends to one knows whether it came, and says again what must be known: that it dozes.
    void badWeather(bool bad)
    {
        air.weather.jitter_us = bad ? 300 : 0;
        // In bad weather about 30 frames in 1000 are lost, and 30 come twice unless they go to a
        // group: luck 12 loses a frame, 45 doubles it, or lets it arrive once if it is for a
        // group. Data frames without a payload tell who dozes, so they arrive without a roll.
        air.fate = [this, bad](const air::Frame &frame) {
            const bool must = !bad || (frame.data() && !frame.carriesData());
            const u32 luck = must ? 1000 : roll(1000);
            return luck < 30                       ? air::Fate::IsLost
                   : luck < 60 && !frame.toGroup() ? air::Fate::ComesTwice
                                                   : air::Fate::Arrives;
        };
    }

    // Weights are in percent: 10 to join some network, 2 each to leave, quit and vanish, 4 to
    // roam, 8 to doze or wake, 1 to toggle a network, and the other 71 to talk. wants is cleared
    // when a guest goes, else insist() would bring it back.
    void deed(Guest &guest)
    {
        Station &station = guest.station;
        switch (const u32 what = roll(100)) {
        case 0 ... 9:
            return go(guest, roll(u32(networks.size())));
        case 10 ... 11:
            return guest.wants = false, station.leave();
        case 12 ... 13:
            return guest.wants = false, station.quit();
        case 14 ... 15:
            return guest.wants = false, station.vanish();
        case 16 ... 19:
            return roam(guest);
        case 20 ... 27:
            return station.joined() ? turn(station) : void();
        case 28:
            return toggle(roll(u32(networks.size())));
        default:
            return talk(guest, what % 4);
        }
    }

    void turn(Station &sleeper)
    {
        // 1 ms is longer than the 300 us of jitter, so what was sent before has landed.
        wait(1); // a late frame would tell the old state
        sleeper.dozes() ? sleeper.wake() : sleeper.doze();
        wait(1);
    }

    void go(Guest &guest, std::size_t where)
    {
        const Network &network = networks[where];
        Station &station = guest.station;
        listen();
        station.supplicant.reset();
        if (network.key) {
            auto supplicant = std::make_unique<air::Passphrase>(network.key);
            if (where == 3)
                supplicant->manners.wpa2 = roll(2), supplicant->manners.ccmp = roll(2);
            station.supplicant = std::move(supplicant);
        }
        // Has to compare with the old goal, before at and wants are set. Another try for the same
        // network keeps since, so kLongest covers all tries together, while tried restarts each
        // time.
        if (!guest.wants || guest.at != where)
            guest.since = now();
        guest.at = where;
        guest.wants = true;
        guest.tried = now();
        station.seek(network.name);
    }

    // To the other access point of the same name.
    void roam(Guest &guest)
    {
        if (!guest.station.joined() || (guest.at != 1 && guest.at != 2) || guest.station.dozes())
            return;
        listen();
        // Swaps 1 and 2, the two networks named safe: 3 - 1 = 2 and 3 - 2 = 1. They share the
        // passphrase too, so the supplicant can stay.
        guest.at = 3 - guest.at;
        guest.since = guest.tried = now();
        guest.station.rejoin(stackOf(guest).address(), guest.station.channel());
    }

    void toggle(std::size_t which)
    {
        Network &network = networks[which];
        network.up = !network.up;
        EXPECT_EQ(0, network.up ? open(network.device) : close(network.device)) << network.device;
        for (Guest &guest : guests)
            guest.since = guest.tried = now();
    }

    // It may have found the other one of the same name.
    void locate(Guest &guest)
    {
        // Goes by the access point's address, as networks 1 and 2 have the same name. A guest that
        // is not joined keeps the network it aims at.
        for (std::size_t i = 0; guest.station.joined() && i < networks.size(); i++)
            if (stack(networks[i].device).address() == guest.station.accessPoint())
                guest.at = i;
    }

    // Whoever wants to be in tries again, and must get there.
    void insist()
    {
        for (Guest &guest : guests) {
            Station &station = guest.station;
            locate(guest);
            if (!guest.wants || !networks[guest.at].up || station.joined()) {
                guest.since = guest.tried = now();
                continue;
            }
            if (now() - guest.since > kLongest) {
                ADD_FAILURE() << station.name() << " can not join " << networks[guest.at].device << ", state "
                              << int(station.state()) << ", status " << station.status << ", farewell "
                              << station.farewell;
                guest.since = now();
            }
            // Who is away tries at once; who is still on the way in gets kPatience to finish.
            if (station.state() == Station::State::Away || now() - guest.tried > kPatience)
                go(guest, guest.at);
        }
    }

    // how comes from deed(): with 0 the network talks to the guest, with 1 the guest to some
    // guest, perhaps in another network, with 2 and 3 the guest to the network's own address. One
    // talk in four goes to everyone instead, and one in eight is a burst of 20.
    void talk(Guest &guest, u32 how)
    {
        if (!guest.station.joined() || !networks[guest.at].up)
            return;
        Stack lan = stackOf(guest);
        const Guest &other = guests[roll(kGuests)];
        const bool all = !roll(4);
        const Address own = guest.station.address();
        const u32 many = roll(8) ? 1 : 20;
        for (u32 i = 0; i < many; i++) {
            const Address to = all        ? air::EVERYONE
                               : how == 0 ? own
                               : how == 1 ? other.station.address()
                                          : lan.address();
            const std::string text = words(guest.at, to, how == 0 ? lan.address() : own);
            if (how == 0)
                kernel.send(networks[guest.at].device, air::ethernet(to, lan.address(), text));
            else
                guest.station.say(to, text, u8(roll(8)));
        }
    }

    // That nobody said before.
    std::string words(std::size_t at, const Address &to, const Address &from)
    {
        // The leading number is the index in texts, which judge() reads back: with 40 texts on
        // record the next one begins with 40. It must be on record before it is sent.
        const std::string text = std::to_string(texts.size()) + " " + std::string(roll(1400), char('a' + roll(26)));
        texts.push_back({text, at, to, from, {}});
        return text;
    }

    // What everybody heard since the last time.
    void listen()
    {
        for (Guest &guest : guests) {
            locate(guest);
            for (const std::string &words : guest.station.heard())
                judge(words, guest.station.address(), guest.station.name(), guest.at);
        }
        for (std::size_t i = 0; i < networks.size(); i++)
            for (const air::Bytes &frame : kernel.received(networks[i].device))
                if (air::getNet16(frame, 12) == air::PLAIN_TEXT)
                    judge(air::text(frame), stack(networks[i].device).address(), networks[i].device, i);
    }

    void judge(const std::string &words, const Address &who, const std::string &name, std::size_t at)
    {
        // Where no number leads, strtoul gives 0, so the words are compared too; a text that was
        // cut or damaged is caught in the same way.
        const std::size_t number = std::strtoul(words.c_str(), nullptr, 10);
        if (number >= texts.size() || texts[number].words != words) {
            ADD_FAILURE() << name << " heard what nobody said: " << words;
            return;
        }
        Text &text = texts[number];
        const std::string what = name + " heard text " + std::to_string(number) + " from " + air::name(text.from) +
                                 " to " + air::name(text.to) + " in " + networks[text.at].device;
        // What is for somebody who is not here goes on into the house.
        const bool passes = text.at == at && name == networks[at].device && text.heard_by.empty();
        // Three may hear a text: its addressee, wherever he is now; anybody in its network if it
        // is for everyone; and that network's device, as long as nobody has heard it yet. A text
        // that never arrives goes unnoticed here; delivery is checked in meet().
        EXPECT_TRUE(passes || text.to == who || (text.to == air::EVERYONE && text.at == at)) << what;
        EXPECT_NE(text.from, who) << what;
        EXPECT_TRUE(text.heard_by.insert(who).second) << what << " twice";
    }

    std::mt19937_64 dice;
    // The order is that of SSID1 to SSID4 in the constructor. roam() relies on 1 and 2 being
    // alike, go() on 3 being the mixed one.
    std::vector<Network> networks = {{"vn0", "open", nullptr},
                                     {"vn1", "safe", "open sesame"},
                                     {"vn2", "safe", "open sesame"},
                                     {"vn3", "mixed", "open barley"}};
    std::vector<Guest> guests;
    std::vector<Text> texts;
};

void life(u64 seed)
{
    Party party(seed);
    party.wait(1000);
    // Taken with all networks open and no guest in yet, the state that part() has to lead back to.
    // Less than this is accepted afterwards, more is not.
    const kern::Ledger before = party.kernel.ledger();
    party.live();
    if (testing::Test::HasFailure())
        return;
    party.meet();
    party.part();
    EXPECT_LE(party.kernel.ledger().packets, before.packets);
    EXPECT_LE(party.kernel.ledger().timers, before.timers);
    EXPECT_LE(party.kernel.ledger().blocks, before.blocks) << party.kernel.describe({});
    for (const char *device : {"vn3", "vn2", "vn1", "vn0"})
        EXPECT_EQ(0, party.close(device));
    EXPECT_EQ(0, party.kernel.unload());
    EXPECT_EQ(kern::Ledger{}, party.kernel.ledger()) << party.kernel.describe({});
}

} // namespace

TEST(Sweep, AHouseFullOfGuests) { sweep(1000, 4, life); }
