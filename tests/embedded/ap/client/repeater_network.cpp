#include "tests/embedded/ap/client/repeater_network.h"

#include "tests/fixtures/child_process.h"

#include <cstring>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

constexpr std::size_t LONGEST = 1 << 16;
constexpr u64 MOMENT_MS = 20; // interval at which the processes exchange frames: a frame arrives this much later
enum Word : u8 { FRAME, OPEN, TYPE, SAY, CUT, WAIT, DONE };

struct FrameHead { // The fields of a frame, without the frame's bytes and the bytes of its key.
    u8 channel;
    air::Width tuned;
    air::Rate rate;
    std::array<s8, 4> dbm;
    air::Cipher cipher;
    u8 key_id;
    u64 number;
    std::size_t key_length;
};

air::Bytes serializeFrame(const air::Frame &frame)
{
    const FrameHead head{frame.channel,    frame.tuned,  frame.rate,   frame.dbm,
                         frame.key.cipher, frame.key.id, frame.number, frame.key.bytes.size()};
    air::Bytes all(1 + sizeof head);
    std::memcpy(&all[1], &head, sizeof head);
    air::add(all, frame.key.bytes);
    air::add(all, frame.bytes);
    return all;
}

air::Frame deserializeFrame(const air::Bytes &all)
{
    FrameHead head;
    std::memcpy(&head, &all[1], sizeof head);
    const auto key = all.begin() + 1 + sizeof head, begin = key + std::ptrdiff_t(head.key_length);
    return {.bytes = {begin, all.end()},
            .channel = head.channel,
            .tuned = head.tuned,
            .rate = head.rate,
            .dbm = head.dbm,
            .key = {.cipher = head.cipher, .id = head.key_id, .bytes = {key, begin}},
            .number = head.number};
}

struct State {
    air::Address address, root, other_root;
};

class RepeaterMain {
  public:
    RepeaterMain(int line, const std::string &profile) : testbed(profile), relay(testbed.air, line)
    {
        bridge.ports.push_back([this](const air::Bytes &frame) { received_frames.push_back(frame); });
    }

    bool runUntilPowerCut() // True: the repeater's power was cut. False: the test has ended.
    {
        for (air::Bytes word; !(word = relay.forwardFramesAndReadMessage()).empty();) {
            const air::Bytes more(word.begin() + 1, word.end());
            const std::string words(more.begin(), more.end());
            const std::size_t space = words.find(' ');
            if (word[0] == CUT)
                return true;
            if (word[0] == OPEN)
                openBridgePort(words);
            else if (word[0] == TYPE)
                testbed.set(words.substr(0, space), words.substr(space + 1));
            else if (word[0] == SAY)
                bridge.forwardFrame(0, more);
            else
                runAndReport();
        }
        return false;
    }

  private:
    void openBridgePort(const std::string &device)
    {
        testbed.open(device);
        testbed.kernel.device(device)->priv_flags |= kern::IFF_BRIDGE_PORT_;
        devices.push_back(device);
        bridge.ports.push_back([this, device](const air::Bytes &frame) { testbed.kernel.send(device, frame); });
    }
    void runAndReport()
    {
        testbed.wait(MOMENT_MS);
        for (std::size_t i = 0; i < devices.size(); i++)
            for (const air::Bytes &frame : testbed.kernel.takeReceivedFrames(devices[i]))
                bridge.forwardFrame(1 + i, frame);
        const State state{std::to_array(testbed.pAd->ApCfg.MBSSID[0].wdev.if_addr), joinedRootAp(0), joinedRootAp(1)};
        air::Bytes all(sizeof state);
        std::memcpy(all.data(), &state, sizeof state);
        for (const air::Bytes &frame : std::exchange(received_frames, {})) {
            air::add16(all, u16(frame.size()));
            air::add(all, frame);
        }
        relay.sendFramesAndMessage(DONE, all);
    }
    air::Address joinedRootAp(u32 number) const
    {
        const APCLI_ENTRY &link = testbed.pAd->ApCfg.ApCliTab[number];
        const bool in = link.bValid && testbed.pAd->MacTab.tr_entry[link.RootWcid].PortSecured == PORT_SECURED;
        return in ? std::to_array(link.wdev.bssid) : air::Address{};
    }

    Testbed testbed;
    AirRelay relay;
    Bridge bridge;
    std::vector<std::string> devices;
    std::vector<air::Bytes> received_frames;
};

} // namespace

void Bridge::forwardFrame(std::size_t from, const air::Bytes &frame)
{
    air::Address to, sender;
    std::copy_n(frame.begin(), 6, to.begin());
    std::copy_n(frame.begin() + 6, 6, sender.begin());
    places[sender] = from;
    const auto place = places.find(to);
    for (std::size_t i = 0; i < ports.size(); i++)
        if (i != from && (place == places.end() || place->second == i))
            ports[i](frame);
}

// --- the socket between two processes --------------------------------------------------------------------------------
void AirRelay::sendFramesAndMessage(u8 word, air::Bytes more)
{
    for (const air::Frame &frame : std::exchange(received_frames, {})) {
        const air::Bytes all = serializeFrame(frame);
        ::send(line, all.data(), all.size(), MSG_NOSIGNAL);
    }
    more.insert(more.begin(), word);
    ::send(line, more.data(), more.size(), MSG_NOSIGNAL);
}

air::Bytes AirRelay::forwardFramesAndReadMessage()
{
    for (air::Bytes all(LONGEST);; all.resize(LONGEST)) {
        const ssize_t length = ::recv(line, all.data(), all.size(), 0);
        all.resize(std::size_t(std::max<ssize_t>(length, 0)));
        if (all.empty() || all[0] != FRAME)
            return all;
        air::Frame frame = deserializeFrame(all);
        senders[frame.address(2)] = kern::now_us();
        medium.send(*this, std::move(frame));
    }
}

bool AirRelay::hasAddress(const air::Address &who) const
{
    const auto found = senders.find(who);
    return found != senders.end() && kern::now_us() - found->second < 1'000'000;
}

// --- the process of a repeater --------------------------------------------------------------------------------------
RepeaterProcess::RepeaterProcess(const std::string &profile)
{
    int ends[2];
    EXPECT_EQ(0, ::socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends));
    process = start_child([&] {
        ::close(ends[0]);
        while (RepeaterMain(ends[1], profile).runUntilPowerCut())
            ;
    });
    line = ends[0];
    ::close(ends[1]);
}

RepeaterProcess::~RepeaterProcess()
{
    int status = 0;
    // close() alone would not end the connection: other child processes have inherited the socket
    ::shutdown(line, SHUT_RDWR);
    ::close(line);
    ::waitpid(process, &status, 0);
    EXPECT_EQ(0, status) << "it says why";
}

// --- all repeaters and their router ---------------------------------------------------------------------------------
static std::vector<std::unique_ptr<RepeaterProcess>> startRepeaters(const std::vector<std::string> &profiles)
{
    std::vector<std::unique_ptr<RepeaterProcess>> all;
    for (const std::string &more : profiles)
        all.push_back(std::make_unique<RepeaterProcess>(
            more + "SSID=home\nChannel=36\nWirelessMode=14\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\n"
                   "ApCliEnable=1\nApCliSsid=home\nApCliAuthMode=WPA2PSK\nApCliEncrypType=AES\n"
                   "ApCliWPAPSK=open sesame\n"));
    return all;
}

RepeaterNetwork::RepeaterNetwork(const std::vector<std::string> &profiles) : repeaters(startRepeaters(profiles))
{
    for (auto &repeater : repeaters)
        relays.emplace_back(testbed.air, repeater->line);
}

void RepeaterNetwork::requestOpen(u32 repeater, const std::string &device)
{
    relays[repeater].sendFramesAndMessage(OPEN, {device.begin(), device.end()});
}

void RepeaterNetwork::requestCommand(u32 repeater, const std::string &device, const std::string &command)
{
    const std::string all = device + ' ' + command;
    relays[repeater].sendFramesAndMessage(TYPE, {all.begin(), all.end()});
}

void RepeaterNetwork::requestHostFrame(u32 repeater, const air::Bytes &ethernet)
{
    relays[repeater].sendFramesAndMessage(SAY, ethernet);
}
void RepeaterNetwork::requestPowerCut(u32 repeater) { relays[repeater].sendFramesAndMessage(CUT); }

void RepeaterNetwork::wait(u64 ms)
{
    for (; ms >= MOMENT_MS; ms -= MOMENT_MS) {
        for (AirRelay &relay : relays) // all repeaters run at the same time
            relay.sendFramesAndMessage(WAIT);
        testbed.wait(MOMENT_MS);
        for (u32 i = 0; i < relays.size(); i++) {
            const air::Bytes all = relays[i].forwardFramesAndReadMessage();
            ASSERT_LT(sizeof(State), all.size()) << "it has ended";
            State state;
            std::memcpy(&state, &all[1], sizeof state);
            RepeaterProcess &its = *repeaters[i];
            its.address = state.address, its.root = state.root, its.other_root = state.other_root;
            for (auto at = all.begin() + 1 + sizeof state; at != all.end();) {
                const auto begin = at + 2;
                at = begin + (at[0] | at[1] << 8);
                its.received_frames.emplace_back(begin, at);
            }
        }
    }
}

std::string RepeaterNetwork::pathsToRootAp() const
{
    std::string all;
    for (const auto &repeater : repeaters) {
        all += all.empty() ? "" : " ";
        const RepeaterProcess *at = repeater.get();
        for (u32 steps = 0; at; steps++) {
            const auto next = std::ranges::find(repeaters, at->root, [](auto &each) { return each->address; });
            if (next == repeaters.end() || steps > repeaters.size()) {
                all += at->root == RootApTestbed::ROOT ? "r" : steps > repeaters.size() ? "o" : "-";
                at = nullptr;
            } else {
                all += char('0' + (next - repeaters.begin()));
                at = next->get();
            }
        }
    }
    return all;
}
