// Several repeaters with the SSID and the passphrase of one router. The driver takes all cards of a kernel for one
// router, so each repeater runs in a process of its own. Its frames pass through a socket to the radio medium of the
// test.
//
//     RepeaterNetwork village({"MacAddress=...\n", ...});
//     village.wait(1000);
//     village.repeaters[1]->root;             BSSID of the access point that the link of repeater 1 has joined
//     village.requestHostFrame(1, frame);     a wired host sends a frame to the bridge of repeater 1
#pragma once

#include "tests/embedded/ap/client/root_ap_testbed.h"

#include <deque>
#include <map>

// Represents all devices of another process on the radio medium of this process.
class AirRelay final : public air::Listener {
  public:
    AirRelay(air::Medium &its_medium, int its_line) : medium(its_medium), line(its_line) { medium.join(*this); }
    ~AirRelay() override { medium.leave(*this); }

    // Sends the frames that were received since the last call, and then the message.
    void sendFramesAndMessage(u8 word, air::Bytes more = {});
    // Sends the other process's frames on the medium until a message comes, and returns the message. Empty: the other
    // process has ended.
    air::Bytes forwardFramesAndReadMessage();

    bool isTunedTo(u8) const override { return true; }
    // True: the process at the other end of the socket has sent from this address within the last second.
    bool hasAddress(const air::Address &) const override;
    void receiveFrame(const air::Frame &frame) override { received_frames.push_back(frame); }
    bool isWatched() const override { return false; }

  private:
    air::Medium &medium;
    int line;
    std::vector<air::Frame> received_frames;
    std::map<air::Address, u64> senders; // time of the last frame from each address, in µs
};

// An Ethernet bridge. It sends a frame to the port from which the frame's receiver has last sent. If there is no such
// port, it sends the frame to all ports but the sender's.
class Bridge {
  public:
    std::vector<std::function<void(const air::Bytes &)>> ports;
    void forwardFrame(std::size_t from, const air::Bytes &frame);

  private:
    std::map<air::Address, std::size_t> places;
};

struct RepeaterProcess {
    // The constructor must run before this process creates a hosted kernel.
    explicit RepeaterProcess(const std::string &profile);
    ~RepeaterProcess();

    int line, process;
    // MAC address of the repeater's BSS, and BSSID of the access point that the repeater's link has joined
    air::Address address{}, root{};
    air::Address other_root{};               // BSSID of the access point that the repeater's second link has joined
    std::vector<air::Bytes> received_frames; // frames that the repeater's wired host has received
};

struct RepeaterNetwork {
    explicit RepeaterNetwork(const std::vector<std::string> &profiles);

    std::vector<std::unique_ptr<RepeaterProcess>> repeaters;
    Testbed testbed; // only for the radio medium and the clock
    air::RootAp router{testbed.air, RootApTestbed::ROOT, 36, {.ssid = "home", .passphrase = "open sesame"}};
    std::deque<AirRelay> relays; // one for each repeater

    void requestOpen(u32 repeater, const std::string &device);
    void requestCommand(u32 repeater, const std::string &device, const std::string &command);
    void requestHostFrame(u32 repeater, const air::Bytes &ethernet);
    void requestPowerCut(u32 repeater); // restarts the repeater: then all its interfaces are down
    void wait(u64 ms);
    // Returns the path from each repeater to the router, as the indices of the repeaters in between. A path ends with
    // "r" at the router, with "-" at a repeater whose link has joined no access point, and with "o" in a loop. Example:
    // "1r r" means that repeater 0 has joined repeater 1, which has joined the router.
    std::string pathsToRootAp() const;
};
