// A router in random use: two bands, four BSSs, a client link with hosts behind it, and up to a hundred stations with
// 802.11b, g, n or ac. Stations use WPS, neighbouring access points appear and vanish, radar is detected, private
// commands change settings, and the card enters test mode now and then. RandomTestbed checks that each text reaches
// only its receivers, and that each station can join.
#include "tests/fixtures/child_process.h"
#include "tests/fixtures/random_testbed.h"
#include "tests/fixtures/root_ap_with_hosts.h"
#include "tests/sweep/sweep.h"

#include "board/iwpriv.h"
#include "ql_wifi/embedded/common/commands/priv_cmd.h"

#include "platform/air/access_point.h"
#include "platform/air/wps_peer.h"
#include "platform/chip/data_path.h"

#include <cstdlib>
#include <gtest/gtest.h>

namespace {

constexpr u32 kBandOf5G = 1;

// Length and load of a scenario. Most frames are sent in the busy time at its start.
struct Plan {
    u64 length, busy_until; // ms
    u32 frames_a_second;    // frames that are sent per second in the busy time
    u32 guests = 100;
    bool slow_chip = false;
};
constexpr Plan kHour = {3'600'000, 120'000, 10'000}, kShort = {20'000, 3'000, 3'000};
constexpr Plan kSlow = {
    .length = 20'000, .busy_until = 3'000, .frames_a_second = 1'000, .guests = 30, .slow_chip = true};

struct StationType {
    const char *name;
    void (*configure_station)(air::StationBehaviour &);
};
constexpr StationType kStationTypes[] = {
    {"b",
     [](air::StationBehaviour &h) {
         h.rates.resize(4), h.more_rates.clear(), h.ht.clear(), h.vht.clear();
         h.wmm = false, h.rate = {.mode = 0, .mcs = 3};
     }},
    {"g", [](air::StationBehaviour &h) { h.ht.clear(), h.vht.clear(), h.wmm = false; }},
    {"n", [](air::StationBehaviour &h) { h.vht.clear(), h.rate = {.mode = 2, .mcs = 7}; }},
    {"ac", [](air::StationBehaviour &h) { h.rate = {.mode = 4, .mcs = 9}; }},
    {"ac that dozes", [](air::StationBehaviour &h) { h.uapsd = 0xF; }},
    {"ac with beams", [](air::StationBehaviour &h) { h.vht[1] |= 0x70, h.vht[2] |= 0x10; }},
};
constexpr u32 kTypesOnlyOn2G = 2; // the first two types, which support only 2.4 GHz

constexpr u8 kChannelOf2G = 6;             // channel of our 2.4 GHz BSSs and of the root access point at the start
constexpr std::size_t kWpsNetwork = 1;     // index of the network that offers WPS by push button and PIN
constexpr u64 kPushButtonTime = 120'000;   // ms: how long a station stays in push-button mode
constexpr u64 kSetup = 100'000;            // ms: time limit for WPS of one station
constexpr u64 kArpReplyTimeLimit = 60'000; // ms: time limit until each host behind the link has an ARP reply

const std::string kProfile =
    "BssidNum=4\nDBDC_MODE=1\nWirelessMode=9;14;9;14\nChannel=6;36;6;36\nCountryRegionABand=7\nRDRegion=FCC\n"
    "IEEE80211H=1\nDfsEnable=1\nHT_BW=1\nVHT_BW=1\nSSID1=open\nSSID2=safe\nSSID3=mixed\nSSID4=office\n"
    "AuthMode=OPEN;WPA2PSK;WPAPSKWPA2PSK;WPA2\nEncrypType=NONE;AES;TKIPAES;AES\nWPAPSK2=open sesame\n"
    "WPAPSK3=open barley\nWscConfMode=0;7;0;0\nWscConfStatus=2;2;2;2\nMACRepeaterEn=1\nApCliEnable=1\nApCliSsid=next "
    "door\n"
    "ApCliAuthMode=WPA2PSK\nApCliEncrypType=AES\nApCliWPAPSK=open "
    "rye\nIdleTimeout=60\nWmmCapable=1;1;1;1\nAPSDCapable=1;1;1;1\nITxBfEn=1\nETxBfEnCond=1\n";

class RouterScenario : public RandomTestbed {
  public:
    RouterScenario(u64 seed, const Plan &its_plan)
        : RandomTestbed(seed, kProfile,
                        {{"vn0", "open", ""},
                         {"vn1", "safe", "open sesame"},
                         {"vn2", "mixed", "open barley", true},
                         {"vn3", "office", "", false, true}},
                        kBandOf5G),
          plan(its_plan)
    {
        for (u32 i = 0; i < plan.guests; i++) {
            const u32 age = i % u32(std::size(kStationTypes));
            Station &station = this->station("guest " + std::to_string(i) + " (" + kStationTypes[age].name + ")");
            kStationTypes[age].configure_station(station.behaviour);
            station.behaviour.follows = true;
            if (age < kTypesOnlyOn2G)
                station.behaviour.channels = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11};
            guests.push_back({station});
        }
        EXPECT_EQ(0, open(next_door.device));
        restartArpReplyTimers();
        expectHostsAnswered();
    }

  private:
    void runRandomEvents() override
    {
        setImpairmentsEnabled(true);
        const u64 begin = now();
        for (ScenarioStation &sta : guests)
            joinNetwork(sta, randomNetwork(sta));
        waitAndCheck(2000);
        while (now() - begin < plan.length && !failed_since_fork()) {
            const bool busy = now() - begin < plan.busy_until;
            if (plan.slow_chip)
                setRandomChipDelays();
            waitAndCheck(busy ? 10 : randomBelow(100));
            const u32 frames = busy ? plan.frames_a_second / 100 : 1;
            for (u32 said = 0; said < frames;) {
                const u32 times = std::min(1 + randomBelow(40), frames - said);
                sendTexts(randomStation(), randomBelow(4), times);
                said += times;
            }
            if (!randomBelow(busy ? 20 : 4))
                runRandomAction(randomStation());
            if (!randomBelow(busy ? 500 : 100))
                runRandomRouterEvent();
            if (!randomBelow(busy ? 10 : 1))
                checkHostRepliesAndSendArp();
            continueWps();
        }
        neighbours.clear();
        // Ends the delays: the checks at the end would miss frames that are still on their way.
        chip().settings.extra_delay_us = 0;
        chip().data->air_us = 20;
    }

    void reconnectAllAndCheck() override
    {
        endWpsAndRejoin();
        RandomTestbed::reconnectAllAndCheck();
        if (!link_up)
            toggleLink();
        restartArpReplyTimers();
        expectHostsAnswered();
    }

    void disconnectAllAndCheck() override
    {
        if (link_up)
            toggleLink();
        RandomTestbed::disconnectAllAndCheck();
    }

    void updateNetworksFromProfile() override
    {
        RandomTestbed::updateNetworksFromProfile();
        next_door.ap.scheduleChannelSwitch(kChannelOf2G, 0, false);
        restartArpReplyTimers();
    }

    // Delays each firmware reply by 1 to 3 ms, and the interrupts of the DMA rings by an eighth of that. Also delays
    // frames by up to 3 ms on their way to the air, so that tokens return late.
    void setRandomChipDelays()
    {
        chip().settings.extra_delay_us = 1000 + randomBelow(2000);
        chip().data->air_us = 1000 + randomBelow(2000);
    }

    // --- client link -------------------------------------------------------------------------------------------------
    void restartArpReplyTimers()
    {
        for (Answers &its : answers)
            its.wanted_since = now();
    }

    void expectHostsAnswered()
    {
        const auto is_served = [](const Answers &its) { return its.last > its.wanted_since; };
        for (const u64 begin = now(); now() - begin < kArpReplyTimeLimit && !std::ranges::all_of(answers, is_served);
             checkHostRepliesAndSendArp())
            Testbed::wait(50);
        for (const Answers &its : answers)
            EXPECT_TRUE(is_served(its)) << "host " << &its - answers.data() << " behind the link";
    }

    void toggleLink()
    {
        link_up = !link_up;
        logEvent(link_up ? "the link opens" : "the link closes");
        if (!pAd->VirtualIfCnt)
            updateNetworksFromProfile();
        EXPECT_EQ(0, link_up ? open(next_door.device) : close(next_door.device));
        restartArpReplyTimers();
    }

    void checkHostRepliesAndSendArp()
    {
        // The root access point sends each broadcast ARP request back to the link. The driver drops this echo only
        // while it still has the repeater client that sent the request. So the test ignores echoes for a moment after
        // each change of the client link.
        constexpr u64 a_moment = 500; // ms
        for (const air::Address &who : next_door.arpReplyReceivers(*this)) {
            if (who == air::BROADCAST_ADDRESS && now() - answers[0].wanted_since < a_moment)
                continue;
            const auto host = std::ranges::find(next_door.hosts, who, &air::Endpoint::address);
            EXPECT_NE(host, next_door.hosts.end()) << air::name(who) << " is nobody behind the link";
            if (host != next_door.hosts.end())
                answers[std::size_t(host - next_door.hosts.begin())].last = now();
        }
        for (std::size_t i = 0; i < answers.size(); i++)
            if (Answers &its = answers[i]; !link_up || !onAir(networks[0]))
                its.wanted_since = now();
            else if (now() - std::max(its.last, its.wanted_since) > kArpReplyTimeLimit) {
                ADD_FAILURE() << "host " << i << " behind the link has no answers";
                its.wanted_since = now();
            }
        if (link_up)
            next_door.sendArpRequest(*this, next_door.hosts[randomBelow(u32(next_door.hosts.size()))]);
    }

    void runRandomLinkEvent()
    {
        const auto &clients = next_door.ap.clients;
        const auto client = std::next(clients.begin(), clients.empty() ? 0 : randomBelow(u32(clients.size())));
        const air::Address who = client == clients.end() ? air::BROADCAST_ADDRESS : client->first;
        const u32 what = randomBelow(7);
        logEvent("next door: " + std::to_string(what));
        switch (what) {
        case 0:
            return restartArpReplyTimers(), next_door.ap.removeAllClients();
        case 1:
            return restartArpReplyTimers(), next_door.ap.deauth(who);
        case 2:
            return next_door.ap.changeGroupKey();
        case 3:
            return restartArpReplyTimers(), toggleLink();
        case 4:
            return restartArpReplyTimers(), void(set("vn0", randomBelow(2) ? "MACRepeaterEn=1" : "MACRepeaterEn=0"));
        default:
            return next_door.ap.client(who) ? next_door.ap.restartFourWayHandshake(who) : void();
        }
    }

    // --- WPS ---------------------------------------------------------------------------------------------------------
    // Starts WPS for a station. The station receives SSID and key by push button or PIN, or sets a new SSID and key as
    // a registrar.
    void startWps(ScenarioStation &sta)
    {
        const Network &network = networks[kWpsNetwork];
        if (setup.sta || !onAir(network) || sta.silent_until || !sta.station.behaviour.channels.empty())
            return;
        u32 how = randomBelow(3);
        // two stations in push-button mode would be a session overlap, and both would be refused
        if (how == 0 && now() < push_button_until)
            how = 1;
        logEvent(sta.station.name() + (how == 0 ? " pushes the button" : how == 1 ? " has a PIN" : " is a registrar"));
        setup = {.sta = &sta, .how = how, .until = now() + kSetup};
        openWpsWindow();
        if (how == 2)
            setup.brings = {.ssid = "home " + std::to_string(randomBelow(1000)),
                            .key = "a key " + std::to_string(100 + randomBelow(900))};
        if (sta.station.joined())
            sta.station.deauthenticate();
        processReceivedFrames();
        startWpsAttempt();
    }

    void openWpsWindow()
    {
        const char *device = networks[kWpsNetwork].device;
        if (setup.how == 2)
            return;
        EXPECT_EQ(0, set(device, setup.how == 0 ? "WscMode=2" : "WscMode=1"));
        if (setup.how == 1) {
            setup.pin = std::to_string(1000 + ++pins);
            EXPECT_EQ(0, set(device, "WscPinCode=" + setup.pin));
        }
        EXPECT_EQ(0, set(device, "WscGetConf=1"));
    }

    void startWpsAttempt()
    {
        const u32 own = pAd->ApCfg.MBSSID[kWpsNetwork].WscControl.WscEnrolleePinCode;
        const std::string digits = std::to_string(own), its_pin = std::string(8 - digits.size(), '0') + digits;
        auto supplicant = setup.how == 2 ? std::make_unique<air::WpsSupplicant>(its_pin, setup.brings)
                                         : std::make_unique<air::WpsSupplicant>(setup.pin);
        setup.partner = &supplicant->partner;
        setup.sta->silent_until = ~u64{0}; // the testbed leaves the station alone until WPS ends
        setup.sta->station.supplicant = std::move(supplicant);
        setup.sta->station.startJoin(networks[kWpsNetwork].name);
    }

    void continueWps()
    {
        recordWpsCredentialIfApplied();
        if (!setup.sta)
            return;
        const Network &network = networks[kWpsNetwork];
        if (setup.partner->finished) {
            constexpr u64 a_moment = 500; // ms: time for the last WPS message, which may also get lost
            if (!setup.finished_at)
                recordWpsSuccess();
            if (!onAir(network) || now() - setup.finished_at > a_moment)
                endWpsAndRejoin();
            return;
        }
        if (!onAir(network))
            return endWpsAndRejoin();
        // WPS is done when the credential has arrived, also if the last message after it was lost.
        const bool is_done = setup.how == 2 ? setup.brings.ssid.empty() : setup.partner->learned.has_value();
        if (now() > setup.until && !is_done) {
            ADD_FAILURE() << setup.sta->station.name() << " could not be set up in way " << setup.how << ", error "
                          << setup.partner->error << ", heard " << setup.partner->receivedMessages.size()
                          << " messages";
            return endWpsAndRejoin();
        }
        if (setup.sta->station.state() != Station::State::Away)
            return;
        if (is_done)
            return endWpsAndRejoin();
        // If WPS fails after M4, part of the PIN is known, and the access point no longer accepts this PIN. After M8
        // the WPS window is closed, even if M8 was lost. In both cases, the next attempt needs a new WPS window.
        if (const std::vector<u8> &receivedMessages = setup.partner->receivedMessages;
            !receivedMessages.empty() && receivedMessages.back() >= 4)
            openWpsWindow();
        startWpsAttempt();
    }

    void recordWpsSuccess()
    {
        const Network &network = networks[kWpsNetwork];
        setup.finished_at = now();
        EXPECT_TRUE(setup.partner->learned);
        const air::Credential learned = setup.partner->learned.value_or(air::Credential{});
        // The station must have received the SSID and key of the network. A registrar receives the old SSID and key,
        // and then replaces them. If `network` already has the new ones, there is nothing left to compare with.
        if (setup.how != 2 || !setup.brings.ssid.empty()) {
            EXPECT_EQ(network.name, learned.ssid);
            EXPECT_EQ(network.key, learned.key);
        }
        if (setup.how == 2)
            recordWpsCredential();
    }

    // Records the registrar's SSID and key when the BSS uses them. This also finds a registrar that has missed the last
    // message, and therefore has not finished WPS.
    void recordWpsCredentialIfApplied()
    {
        if (!setup.brings.ssid.empty() && pAd->ApCfg.MBSSID[kWpsNetwork].Ssid == setup.brings.ssid &&
            hasKeyOf(setup.brings))
            recordWpsCredential();
    }
    bool hasKeyOf(const air::Credential &it) const
    {
        return pAd->ApCfg.MBSSID[kWpsNetwork].wdev.SecConfig.PSK == it.key;
    }

    void recordWpsCredential()
    {
        const air::Credential fresh = std::exchange(setup.brings, {});
        if (fresh.ssid.empty())
            return;
        networks[kWpsNetwork].name = fresh.ssid;
        networks[kWpsNetwork].key = fresh.key;
        for (ScenarioStation &sta : guests)
            sta.since = now();
    }

    void endWpsAndRejoin()
    {
        if (!setup.sta)
            return;
        logEvent(setup.sta->station.name() + " has its setup behind it");
        ScenarioStation &sta = *std::exchange(setup.sta, nullptr);
        if (setup.how == 0 && !setup.finished_at)
            push_button_until = now() + kPushButtonTime;
        if (!setup.finished_at) // closes the WPS window, which stays open when its network goes down
            set(networks[kWpsNetwork].device, "WscStop=1");
        recordWpsCredentialIfApplied();
        if (sta.station.state() != Station::State::Away)
            sta.station.leave();
        joinNetwork(sta, kWpsNetwork);
    }

    // --- test mode ---------------------------------------------------------------------------------------------------
    void enterAndLeaveTestMode()
    {
        if (std::ranges::none_of(networks, &Network::up))
            return;
        const auto open_one = std::ranges::find(networks, true, &Network::up);
        logEvent("to the factory");
        EXPECT_EQ(0, set(open_one->device, "ATE=ATESTART"));
        waitAndCheck(1 + randomBelow(3000));
        EXPECT_EQ(0, set(open_one->device, "ATE=ATESTOP"));
        logEvent("back from the factory");
        restartArpReplyTimers();
        for (ScenarioStation &sta : guests)
            sta.since = now();
    }

    std::size_t randomNetwork(const ScenarioStation &sta)
    {
        return sta.station.behaviour.channels.empty() ? randomBelow(u32(networks.size())) : 2 * randomBelow(2);
    }

    void runRandomAction(ScenarioStation &sta)
    {
        Station &station = sta.station;
        if (&sta == setup.sta)
            return;
        switch (randomBelow(16)) {
        case 0:
            return sta.wants = false, station.leave();
        case 1:
            return sta.wants = false, station.deauthenticate();
        case 2:
            return sta.wants = false, station.leaveSilently();
        case 3:
            return turnRadioOff(sta, randomBelow(4) ? randomBelow(5'000) : randomBelow(600'000));
        case 4:
            return randomBelow(4) ? sendTexts(sta, 1) : changeMacAddressAndRejoin(sta);
        case 5:
            return station.joined() && !sta.silent_until ? togglePowerSave(station) : void();
        case 6:
            return station.joined() && !sta.silent_until ? void(station.sendAddbaRequest(u8(randomBelow(8)))) : void();
        case 7:
            return station.joined() && !sta.silent_until ? void(station.sendDelba(u8(randomBelow(8)), randomBelow(2)))
                                                         : void();
        case 8:
            return restartFourWayHandshake(sta);
        case 9:
            return randomBelow(8) ? joinNetwork(sta, randomNetwork(sta)) : startWps(sta);
        default:
            return joinNetwork(sta, randomNetwork(sta));
        }
    }

    void changeMacAddressAndRejoin(ScenarioStation &sta)
    {
        const auto low = u16(++addresses);
        const std::size_t where = sta.at;
        processReceivedFrames();
        sta.station.changeMacAddress({0x06, 0x57, 0xA0, 1, u8(low >> 8), u8(low)});
        joinNetwork(sta, where);
    }

    // Runs one random event: a neighbouring access point, radar, the client link, test mode, interface up or down, or a
    // private command.
    void runRandomRouterEvent()
    {
        switch (randomBelow(12)) {
        case 0:
        case 1:
            return addOrRemoveNeighbourAp();
        case 6:
        case 7:
        case 8:
            return runRandomLinkEvent();
        case 9:
            return enterAndLeaveTestMode();
        case 2:
            logEvent("radar on " + std::to_string(channel()));
            return radar();
        case 3:
            return toggleNetwork(randomBelow(u32(networks.size())));
        case 4:
        case 5:
            return runRandomSetCommand();
        default:
            return runRandomQuery();
        }
    }

    void addOrRemoveNeighbourAp()
    {
        constexpr u8 channels[] = {1, 6, 11, 36, 44, 52, 100, 149};
        if (neighbours.size() > randomBelow(4))
            return void(neighbours.erase(neighbours.begin() + randomBelow(u32(neighbours.size()))));
        const air::Address its{0x00, 0x11, 0x22, 0x33, 0x44, u8(++addresses)};
        const u8 channel = channels[randomBelow(u32(std::size(channels)))];
        const u8 operation[] = {61, 22, channel, u8(randomBelow(2) ? 5 : 0)};
        air::Bytes elements(std::begin(operation), std::end(operation));
        elements.resize(2 + 22);
        neighbours.push_back(
            std::make_unique<air::AccessPoint>(air, channel, air::makeBeacon(its, "next door", channel, elements)));
    }

    void runRandomSetCommand()
    {
        const std::size_t at = randomBelow(u32(networks.size()));
        Network &network = networks[at];
        const bool on_5g = at % 2;
        const auto one_of = [&](std::initializer_list<const char *> texts) {
            return std::string(texts.begin()[randomBelow(u32(texts.size()))]);
        };
        const u32 what = randomBelow(6);
        std::string name = network.name, key = network.key, command;
        if (what < 2)
            command = "Channel=" + (on_5g ? one_of({"36", "44", "52", "100", "149"}) : one_of({"1", "6", "11"}));
        else if (what == 2)
            command = on_5g ? one_of({"HtBw=0", "HtBw=1", "VhtBw=0", "VhtBw=1"}) : one_of({"HtBw=0", "HtBw=1"});
        else if (what == 3)
            command = "TxPower=" + one_of({"30", "100"});
        else if (what == 4 || key.empty())
            command = "SSID=" + (name = std::string(network.device) + " " + std::to_string(randomBelow(1000)));
        else
            command = "WPAPSK=" + (key = "open " + std::to_string(100 + randomBelow(900))) +
                      ",SSID=" + name; // the SSID command restarts the band, so that the BSS uses the new key
        // WPS applies its SSID and key a second later, and would replace what this command sets
        const bool wps_overrides_command = at == kWpsNetwork && now() - setup.finished_at < 1500;
        if (!network.up || wps_overrides_command)
            return;
        const bool radar_may_forbid = on_5g && what < 2;
        logEvent(std::string(network.device) + " " + command);
        EXPECT_TRUE(set(network.device, command) == 0 || radar_may_forbid) << network.device << " " << command;
        // the root access point must switch as well, since the link searches for it only on this channel
        if (!on_5g && what < 2) {
            const auto channel = u8(std::stoul(command.substr(sizeof "Channel")));
            next_door.ap.scheduleChannelSwitch(channel, 0, false);
            restartArpReplyTimers();
        }
        const bool changes_wps_network = at == kWpsNetwork && name + key != network.name + network.key;
        if (changes_wps_network) {
            const air::Credential brought = std::exchange(setup.brings, {});
            if (key == network.key && hasKeyOf(brought))
                key = brought.key; // WPS has already set the registrar's key, and the command changes only the SSID
        }
        network.name = name, network.key = key;
        if (changes_wps_network &&
            setup.how == 2) // a registrar that continues would replace the new SSID and key with its own
            endWpsAndRejoin();
        for (ScenarioStation &sta : guests) // restarts the time limit for joining: a station's key may be wrong now
            sta.since = now();
    }

    void runRandomQuery()
    {
        const Network &network = networks[randomBelow(u32(networks.size()))];
        const COMMAND_FILES files = all_command_files();
        const COMMAND_FILE &file = *files[randomBelow(u32(files.size()))];
        if (file.show.empty())
            return void(iwpriv(kernel, network.device, "stat", ""));
        iwpriv(kernel, network.device, "show", file.show[randomBelow(u32(file.show.size()))].keyword);
    }

    const Plan &plan;
    u32 addresses = 0, pins = 0;
    u64 push_button_until = 0; // ms: end of push-button mode of a station whose WPS has failed
    std::vector<std::unique_ptr<air::AccessPoint>> neighbours;

    RootApWithHosts next_door{air, "apcli0", 0, kChannelOf2G, {.ssid = "next door", .passphrase = "open rye"}};
    bool link_up = true;
    struct Answers {
        // ms: time of the last ARP reply, and since when the host has waited for a reply
        u64 last = 0, wanted_since = 0;
    };
    std::array<Answers, 4> answers;

    struct {
        ScenarioStation *sta = nullptr; // the station that uses WPS, one at a time
        u32 how = 0;                    // 0: push button, 1: PIN, 2: registrar
        std::string pin;                // the station's PIN, a new one each time
        u64 until = 0, finished_at = 0; // ms: time limit for WPS, and time when WPS has finished
        air::Credential brings;
        air::WpsPeer *partner = nullptr; // belongs to the station's supplicant
    } setup;
};

} // namespace

// If the environment variable SWEEP is set, the scenarios of the first 16 seeds last an hour each.
TEST(Sweep, StationsReconnectAfterRandomCommandsAndRadar)
{
    constexpr u64 hours = 16;
    const bool on_request = std::getenv("SWEEP");
    const auto runScenario = [&](u64 seed) {
        RouterScenario(seed, on_request && seed <= hours ? kHour : kShort).runScenario();
    };
    runScenarioSweep(1000, 1, runScenario, on_request ? 1200 : kSeconds);
}

TEST(Sweep, StationsReconnectAfterRandomCommandsOnASlowChip)
{
    runScenarioSweep(100, 1, [](u64 seed) { RouterScenario(seed, kSlow).runScenario(); });
}
