// The network behind an access point of the air: hosts that answer as real ones do. The first one also gives out
// addresses (DHCP) and sessions (PPPoE).
//
//     air::Wire wire(next_door);
//     wire.add("server");                    // 192.168.7.1
//     next_door.join..., then an ARP request or a ping from a client is answered
#pragma once

#include "platform/air/packets.h"
#include "platform/air/root_ap.h"

#include <memory>

namespace air {

class Wire {
  public:
    struct Host : Endpoint {
        std::string name;
        std::vector<Bytes> received;                 // for its address or for all
        std::vector<std::string> receivedMessages(); // texts among them; all are taken out
    };

    explicit Wire(RootAp &, u8 its_net = 7); // 192.168.7
    ~Wire();
    Wire(const Wire &) = delete;

    Host &addHost(const std::string &name); // it stays where it is
    Host *findHost(const std::string &name_or_ip);
    const std::vector<std::unique_ptr<Host>> &all() const { return hosts; }

    bool send(std::span<const u8> ethernet) { return ap.send(ethernet); }
    bool sendMessage(const Host &from, const Address &to, const std::string &text)
    {
        return send(buildEthernetFrame(to, from.address, text));
    }
    void endPppoeSession(u16); // with a word to its client

    std::map<Bytes, Ip> leases;       // by what the client calls itself
    std::map<u16, Address> sessions;  // of PPPoE
    std::vector<std::string> refused; // broken packets: a real host would drop them, too
    static std::string name(const Ip &);

  private:
    void receiveFromAp(std::span<const u8> ethernet);
    void answerFrame(Host &, std::span<const u8> ethernet);
    void handleIpv4(Host &, std::span<const u8> ethernet);
    void handleIpv6(Host &, std::span<const u8> ethernet);
    void handleDhcp(const Host &, std::span<const u8> message);
    void handlePppoe(const Host &, std::span<const u8> ethernet);

    RootAp &ap;
    const u8 net;
    std::vector<std::unique_ptr<Host>> hosts;
    u16 last_session = 0;
};

} // namespace air
