// One or two repeaters and their router, which have the same SSID and are all in range of each other. The router
// restarts or switches its channel, repeaters lose their power, or a client link is disabled for a while. Afterwards,
// each repeater must soon reach the router again, each host must receive a broadcast once, and no link may change its
// root access point any more.
#include "tests/embedded/ap/client/repeater_network.h"
#include "tests/fixtures/child_process.h"
#include "tests/sweep/sweep.h"

#include "platform/air/packets.h"

#include <numeric>
#include <random>

using namespace air;

namespace {

constexpr u32 LOW = 0, HIGH = 1; // band indices: 2.4 and 5 GHz
constexpr Address ROUTER[2] = {{2, 0, 0, 0, 0, 8}, RootApTestbed::ROOT};

struct Kind {
    std::string profile;
    std::vector<std::string> devices;
};
const Kind kinds[] = {
    {"DBDC_MODE=1\nBssidNum=2\nWirelessMode=9;14\nChannel=6;36\nSSID1=home\nSSID2=home\nAuthMode=WPA2PSK;WPA2PSK\n"
     "EncrypType=AES;AES\nWPAPSK1=open sesame\nWPAPSK2=open sesame\nApCliEnable=1;1\nApCliSsid=home;home\n"
     "ApCliAuthMode=WPA2PSK;WPA2PSK\nApCliEncrypType=AES;AES\nApCliWPAPSK1=open sesame\n",
     {"vn0", "vn1", "apcli0", "apcli1"}},
    {"", {"vn0", "apcli0"}},
    {"Channel=6\nWirelessMode=9\n", {"vn0", "apcli0"}},
};

struct Plan {
    explicit Plan(u64 seed) : random(seed)
    {
        const u32 number = 1 + randomBelow(2);
        const std::string more = randomBelow(4) ? "" : "MACRepeaterEn=1\n";
        std::string digits = "123456789";
        std::ranges::shuffle(digits, random);
        for (u32 i = 0; i < number; i++) {
            who.push_back(&kinds[std::array{0, 0, 0, 1, 2}[randomBelow(5)]]);
            profiles.push_back("MacAddress=00:51:4c:00:00:3" + std::string(1, digits[i]) +
                               "\nIEEE80211H=1\nHT_BSSCoexistence=0\n" + more + who[i]->profile);
        }
    }
    u32 randomBelow(u32 sides) { return u32(random() % sides); }

    std::mt19937_64 random;
    std::vector<const Kind *> who;
    std::vector<std::string> profiles;
};

Endpoint hostOf(u32 home) { return {.address = {2, 0x0A, 0, 0, 0, u8(home)}, .ip = {192, 168, 7, u8(100 + home)}}; }
const Endpoint server{.address = {2, 0x0B, 0, 0, 0, 1}, .ip = {192, 168, 7, 1}}; // a host behind the router

// True: an ARP frame with this operation and this sender. Only the IP address is compared: a client link may have
// replaced the MAC address.
bool isArp(const Bytes &frame, u16 operation, const Endpoint &from)
{
    return getNet16(frame, 12) == ARP && getNet16(frame, 20) == operation &&
           std::equal(from.ip.begin(), from.ip.end(), frame.begin() + 28);
}

class RepeaterScenarios : public RepeaterNetwork {
  public:
    explicit RepeaterScenarios(u64 seed) : RepeaterScenarios(Plan(seed)) {}

    void runRandomEvents()
    {
        expectStableRootAps("at first");
        for (u32 events = 1 + plan.randomBelow(2); events-- && !failed_since_fork();)
            expectStableRootAps(runRandomEvent());
    }

  private:
    explicit RepeaterScenarios(const Plan &its_plan) : RepeaterNetwork(its_plan.profiles), plan(its_plan)
    {
        RootAp *const radios[] = {&low, &router};
        for (u32 band = 0; band < 2; band++) {
            radios[band]->wired = [this, band](auto frame) { wire.forwardFrame(band, {frame.begin(), frame.end()}); };
            wire.ports.push_back([ap = radios[band]](const Bytes &frame) { ap->send(frame); });
        }
        wire.ports.push_back([this](const Bytes &frame) { received_frames.push_back(frame); });
        for (u32 i = 0; i < relays.size(); i++)
            openRepeaterDevices(i);
    }

    void openRepeaterDevices(u32 i)
    {
        for (const std::string &device : plan.who[i]->devices)
            requestOpen(i, device);
        wait(400);
    }
    void setRouterSilent(bool is)
    {
        for (RootAp *radio : {&low, &router})
            radio->silent = is, radio->removeAllClients();
    }

    // Switches the router's 5 GHz radio back to channel 36. When a repeater starts, it searches for the router only on
    // the channel of its profile.
    void restoreRouterChannel()
    {
        if (router.channel != 36)
            router.scheduleChannelSwitch(36, 5), exchangeArpFor(10'000);
    }

    std::string runRandomEvent()
    {
        const u32 i = plan.randomBelow(u32(relays.size()));
        switch (plan.randomBelow(5)) {
        case 0:
            setRouterSilent(true), exchangeArpFor(1000 * (20 + plan.randomBelow(70))), setRouterSilent(false);
            return "the router restarts";
        case 1:
            restoreRouterChannel(), requestPowerCut(i), exchangeArpFor(30'000), openRepeaterDevices(i);
            return std::to_string(i) + " loses its power";
        case 2:
            restoreRouterChannel(), setRouterSilent(true);
            for (u32 each = 0; each < relays.size(); each++)
                requestPowerCut(each);
            for (u32 each = 0; each < relays.size(); each++)
                openRepeaterDevices(each);
            exchangeArpFor(60'000), setRouterSilent(false);
            return "all lose their power, and the router is slow";
        case 3:
            requestCommand(i, plan.who[i]->devices.back(), "ApCliEnable=0"), exchangeArpFor(20'000);
            requestCommand(i, plan.who[i]->devices.back(), "ApCliEnable=1");
            return "a link of " + std::to_string(i) + " is off for a while";
        default:
            router.scheduleChannelSwitch(router.channel == 36 ? 44 : 36, 5);
            return "the router moves";
        }
    }

    std::string rootAddresses() const
    {
        std::string all;
        for (const auto &repeater : repeaters)
            for (const Address &root : {repeater->root, repeater->other_root})
                all += root == Address{} ? " -" : ' ' + name(root);
        return all;
    }

    // Sends an ARP request from the repeater's host to the server behind the router. The server replies to each request
    // that it receives. Returns what went wrong. Empty: the server and each other host received the request once, and
    // the repeater's host received one reply.
    std::string checkArpForwarding(u32 asker)
    {
        const Endpoint host = hostOf(asker);
        std::string wrong;
        const auto expect = [&](std::size_t number, std::size_t right, const std::string &what) {
            if (number != right)
                wrong += "\n" + std::to_string(asker) + what + std::to_string(number) + " times";
        };
        received_frames.clear();
        for (auto &repeater : repeaters)
            repeater->received_frames.clear();
        requestHostFrame(asker, buildArpFrame(1, host, server));
        wait(300);
        const auto number = [](auto &frames, u16 operation, const Endpoint &from) {
            return std::size_t(std::ranges::count_if(frames, [&](auto &f) { return isArp(f, operation, from); }));
        };
        expect(number(received_frames, 1, host), 1, " is heard at the router ");
        for (u32 i = 0; i < relays.size(); i++)
            expect(number(repeaters[i]->received_frames, 1, host), i != asker,
                   " is heard at " + std::to_string(i) + ' ');
        for (const Bytes &frame : std::exchange(received_frames, {}))
            if (isArp(frame, 1, host)) {
                Endpoint as = host;
                std::copy_n(frame.begin() + 6, 6, as.address.begin());
                wire.forwardFrame(2, buildArpFrame(2, server, as));
            }
        wait(200);
        expect(number(repeaters[asker]->received_frames, 2, server), 1, " is answered ");
        return wrong;
    }
    // Sends an ARP request every 2 s, from the host of each repeater in turn. Returns the errors of each host's last
    // request.
    std::string exchangeArpFor(u64 ms)
    {
        std::vector<std::string> wrong(relays.size());
        for (u64 turn = 0; turn < ms / 2000; turn++) {
            const u32 asker = u32(turn % relays.size());
            wrong[asker] = checkArpForwarding(asker);
            wait(1500);
        }
        return std::accumulate(wrong.begin(), wrong.end(), std::string());
    }
    void expectStableRootAps(const std::string &after)
    {
        event_log += "\n" + after;
        exchangeArpFor(70'000);
        const std::string before = rootAddresses();
        std::string wrong = exchangeArpFor(20'000);
        EXPECT_EQ(before, rootAddresses()) << event_log;
        EXPECT_EQ("", wrong) << event_log << rootAddresses();
    }

    Plan plan;
    RootAp low{testbed.air, ROUTER[LOW], 6, {.ssid = "home", .passphrase = "open sesame"}};
    Bridge wire;
    std::vector<Bytes> received_frames; // frames that the server behind the router received
    std::string event_log;
};

} // namespace

TEST(SweepRepeaters, RepeatersReconnectAfterRandomEvents)
{
    runScenarioSweep(150, 2, [](u64 seed) { RepeaterScenarios(seed).runRandomEvents(); });
}
