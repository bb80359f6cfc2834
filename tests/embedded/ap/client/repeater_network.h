// Repeaters with the name and the key of one router, each in a house of its own. A driver takes all cards of its kernel
// for one house: so each has a process to itself, and what it sends and hears passes by a line to the air here.
//
//     Village village({"MacAddress=...\n", ...});
//     village.wait(1000);
//     village.repeaters[1]->root;       whom its link has joined
//     village.sendMessage(1, arp(...));         from a host on its wire, whose bridge joins all that is open
#pragma once

#include "tests/embedded/ap/client/root_ap_testbed.h"

#include <deque>
#include <map>

// Stands for all who are at the other end.
class AirRelay final : public air::Listener {
  public:
    AirRelay(air::Medium &its_medium, int its_line) : medium(its_medium), line(its_line) { medium.join(*this); }
    ~AirRelay() override { medium.leave(*this); }

    void sendFramesAndMessage(u8 word, air::Bytes more = {}); // after what was heard since the last one
    air::Bytes forwardFramesAndReadMessage();                 // to the next word. Empty: nobody is there any more

    bool isTunedTo(u8) const override { return true; }
    bool hasAddress(const air::Address &) const override; // who has just been heard from there
    void receiveFrame(const air::Frame &frame) override { receivedMessages.push_back(frame); }
    bool isWatched() const override { return false; }

  private:
    air::Medium &medium;
    int line;
    std::vector<air::Frame> receivedMessages;
    std::map<air::Address, u64> senders; // and when
};

// Joins cables: a frame goes where its receiver was last heard, or else everywhere.
class Bridge {
  public:
    std::vector<std::function<void(const air::Bytes &)>> ports;
    void forwardFrame(std::size_t from, const air::Bytes &frame);

  private:
    std::map<air::Address, std::size_t> places;
};

struct RepeaterProcess {
    RepeaterProcess(const std::string &profile, int cards); // before there is a kernel here
    ~RepeaterProcess();

    int line, process;
    air::Address address{}, root{};           // of its network, and of the access point that its link has logged in to
    air::Address other_root{};                // over its link on the other band, if it serves both
    std::vector<air::Bytes> receivedMessages; // by the host on its wire
};

struct RepeaterNetwork {
    explicit RepeaterNetwork(const std::vector<std::string> &profiles, int cards = 1);

    std::vector<std::unique_ptr<RepeaterProcess>> repeaters;
    Testbed testbed; // for the air and its clock
    air::RootAp router{testbed.air, RootApTestbed::ROOT, 36, {.ssid = "home", .passphrase = "open sesame"}};
    std::deque<AirRelay> relays; // of each repeater

    void requestOpen(u32 repeater, const std::string &device);
    void requestCommand(u32 repeater, const std::string &device, const std::string &command);
    void requestHostFrame(u32 repeater, const air::Bytes &ethernet);
    void requestPowerCut(u32 repeater); // its power: then nothing is open
    void wait(u64 ms);
    // Who is on the way from its link to the router, as "201": over 0 and 1. "-": it leads to nobody, "o": in a circle.
    std::string pathsToRootAp() const;
};
