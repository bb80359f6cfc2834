// A day of a router: two bands, four networks and a hundred stations of every age, with neighbours that come and go,
// radar, and somebody at the shell who can't leave anything as it is.
#include "tests/fixtures/party.h"
#include "tests/sweep/sweep.h"

#include "board/iwpriv.h"
#include "ql_wifi/embedded/common/commands/priv_cmd.h"

#include "platform/air/access_point.h"

#include <cstdlib>
#include <gtest/gtest.h>

namespace {

constexpr u32 kGuests = 100, kBandOf5G = 1;

// Most frames are of the two busy minutes.
struct Plan {
    u64 length, busy_until; // ms
    u32 frames_a_second;    // while it is busy
};
constexpr Plan kHour = {3'600'000, 120'000, 10'000}, kShort = {20'000, 3'000, 3'000};

struct Age {
    const char *name;
    void (*dress)(air::Habits &);
};
constexpr Age kAges[] = {
    {"b",
     [](air::Habits &h) {
         h.rates.resize(4), h.more_rates.clear(), h.ht.clear(), h.vht.clear();
         h.wmm = false, h.rate = {.mode = 0, .mcs = 3};
     }},
    {"g", [](air::Habits &h) { h.ht.clear(), h.vht.clear(), h.wmm = false; }},
    {"n", [](air::Habits &h) { h.vht.clear(), h.rate = {.mode = 2, .mcs = 7}; }},
    {"ac", [](air::Habits &h) { h.rate = {.mode = 4, .mcs = 9}; }},
    {"ac that dozes", [](air::Habits &h) { h.uapsd = 0xF; }},
    {"ac with beams", [](air::Habits &h) { h.vht[1] |= 0x70, h.vht[2] |= 0x10; }},
};
constexpr u32 kOldest = 2; // they know 2.4 GHz only

const std::string kProfile =
    "BssidNum=4\nDBDC_MODE=1\nWirelessMode=9;14;9;14\nChannel=6;36;6;36\nCountryRegionABand=7\nRDRegion=FCC\n"
    "IEEE80211H=1\nDfsEnable=1\nHT_BW=1\nVHT_BW=1\nSSID1=open\nSSID2=safe\nSSID3=mixed\nSSID4=office\n"
    "AuthMode=OPEN;WPA2PSK;WPAPSKWPA2PSK;WPA2\nEncrypType=NONE;AES;TKIPAES;AES\nWPAPSK2=open sesame\n"
    "WPAPSK3=open barley\nIdleTimeout=60\nWmmCapable=1;1;1;1\nAPSDCapable=1;1;1;1\nITxBfEn=1\nETxBfEnCond=1\n";

class Day : public Party {
  public:
    Day(u64 seed, const Plan &its_plan)
        : Party(seed, kProfile,
                {{"vn0", "open", ""},
                 {"vn1", "safe", "open sesame"},
                 {"vn2", "mixed", "open barley", true},
                 {"vn3", "office", "", false, true}},
                kBandOf5G),
          plan(its_plan)
    {
        for (u32 i = 0; i < kGuests; i++) {
            const u32 age = i % u32(std::size(kAges));
            Station &station = this->station("guest " + std::to_string(i) + " (" + kAges[age].name + ")");
            kAges[age].dress(station.habits);
            station.habits.follows = true;
            if (age < kOldest)
                station.habits.channels = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11};
            guests.push_back({station});
        }
    }

  private:
    void live() override
    {
        badWeather(true);
        const u64 begin = now();
        for (Guest &guest : guests)
            go(guest, somewhere(guest));
        wait(2000);
        while (now() - begin < plan.length && !testing::Test::HasFailure()) {
            const bool busy = now() - begin < plan.busy_until;
            wait(busy ? 10 : roll(100));
            const u32 frames = busy ? plan.frames_a_second / 100 : 1;
            for (u32 said = 0; said < frames;) {
                const u32 times = std::min(1 + roll(40), frames - said);
                talk(anybody(), roll(4), times);
                said += times;
            }
            if (!roll(busy ? 20 : 4))
                deed(anybody());
            if (!roll(busy ? 500 : 100))
                world();
        }
        neighbours.clear();
    }

    std::size_t somewhere(const Guest &guest)
    {
        return guest.station.habits.channels.empty() ? roll(u32(networks.size())) : 2 * roll(2);
    }

    void deed(Guest &guest)
    {
        Station &station = guest.station;
        switch (roll(16)) {
        case 0:
            return guest.wants = false, station.leave();
        case 1:
            return guest.wants = false, station.quit();
        case 2:
            return guest.wants = false, station.vanish();
        case 3:
            return silence(guest, roll(4) ? roll(5'000) : roll(600'000));
        case 4:
            return roll(4) ? talk(guest, 1) : changeAddress(guest);
        case 5:
            return station.joined() && !guest.silent_until ? turn(station) : void();
        case 6:
            return station.joined() && !guest.silent_until ? void(station.proposeAgreement(u8(roll(8)))) : void();
        case 7:
            return station.joined() && !guest.silent_until ? void(station.endAgreement(u8(roll(8)), roll(2))) : void();
        case 8:
            return logInAnew(guest);
        default:
            return go(guest, somewhere(guest));
        }
    }

    void changeAddress(Guest &guest)
    {
        const auto low = u16(++addresses);
        const std::size_t where = guest.at;
        listen();
        guest.station.become({0x06, 0x57, 0xA0, 1, u8(low >> 8), u8(low)});
        go(guest, where);
    }

    // Strangers, the sky, and the shell.
    void world()
    {
        switch (roll(8)) {
        case 0:
        case 1:
            return neighbour();
        case 2:
            note("radar on " + std::to_string(channel()));
            return radar();
        case 3:
            return toggle(roll(u32(networks.size())));
        case 4:
        case 5:
            return change();
        default:
            return look();
        }
    }

    void neighbour()
    {
        constexpr u8 channels[] = {1, 6, 11, 36, 44, 52, 100, 149};
        if (neighbours.size() > roll(4))
            return void(neighbours.erase(neighbours.begin() + roll(u32(neighbours.size()))));
        const air::Address its{0x00, 0x11, 0x22, 0x33, 0x44, u8(++addresses)};
        const u8 channel = channels[roll(u32(std::size(channels)))];
        const u8 operation[] = {61, 22, channel, u8(roll(2) ? 5 : 0)};
        air::Bytes elements(std::begin(operation), std::end(operation));
        elements.resize(2 + 22);
        neighbours.push_back(
            std::make_unique<air::AccessPoint>(air, channel, air::beaconOf(its, "next door", channel, elements)));
    }

    void change()
    {
        const std::size_t at = roll(u32(networks.size()));
        Network &network = networks[at];
        const bool on_5g = at % 2;
        const auto one_of = [&](std::initializer_list<const char *> texts) {
            return std::string(texts.begin()[roll(u32(texts.size()))]);
        };
        const u32 what = roll(6);
        std::string name = network.name, key = network.key, command;
        if (what < 2)
            command = "Channel=" + (on_5g ? one_of({"36", "44", "52", "100", "149"}) : one_of({"1", "6", "11"}));
        else if (what == 2)
            command = on_5g ? one_of({"HtBw=0", "HtBw=1", "VhtBw=0", "VhtBw=1"}) : one_of({"HtBw=0", "HtBw=1"});
        else if (what == 3)
            command = "TxPower=" + one_of({"30", "100"});
        else if (what == 4 || key.empty())
            command = "SSID=" + (name = std::string(network.device) + " " + std::to_string(roll(1000)));
        else
            command =
                "WPAPSK=" + (key = "open " + std::to_string(100 + roll(900))) + ",SSID=" + name; // which starts it anew
        if (!network.up)
            return;
        const bool radar_may_forbid = on_5g && what < 2;
        note(std::string(network.device) + " " + command);
        EXPECT_TRUE(set(network.device, command) == 0 || radar_may_forbid) << network.device << " " << command;
        network.name = name, network.key = key;
        for (Guest &guest : guests) // its old key may not fit any more
            guest.since = now();
    }

    void look()
    {
        const Network &network = networks[roll(u32(networks.size()))];
        const COMMAND_FILES files = all_commands();
        const COMMAND_FILE &file = *files[roll(u32(files.size()))];
        if (file.show.empty())
            return void(iwpriv(kernel, network.device, "stat", ""));
        iwpriv(kernel, network.device, "show", file.show[roll(u32(file.show.size()))].keyword);
    }

    const Plan &plan;
    u32 addresses = 0;
    std::vector<std::unique_ptr<air::AccessPoint>> neighbours;
};

} // namespace

TEST(Sweep, ADayOfAFullHouse)
{
    const bool is_whole = std::getenv("SWEEP");
    sweep(
        16, 1, [&](u64 seed) { Day(seed, is_whole ? kHour : kShort).play(); }, is_whole ? 1200 : kSeconds);
}
