// Wire: the wired network behind a simulated access point. Its hosts answer ARP, ping and IPv6 neighbour discovery as
// real hosts do. The first host is also a DHCP server and a PPPoE server.
//
//     air::Wire wire(next_door);
//     wire.add("server");                // 192.168.7.1 answers the clients of next_door
#pragma once

#include "platform/air/packets.h"
#include "platform/air/root_ap.h"

#include <memory>

namespace air {

class Wire {
  public:
    struct Host : Endpoint {
        std::string name;
        std::vector<Bytes> received;                 // frames to the host's address or to a group address
        std::vector<std::string> receivedMessages(); // returns the texts among `received`, and clears `received`
    };

    explicit Wire(RootAp &, u8 its_net = 7); // its_net: 7 stands for the IP network 192.168.7.0
    ~Wire();
    Wire(const Wire &) = delete;

    Host &add(const std::string &name); // the reference stays valid as long as the Wire exists
    Host *findHost(const std::string &name_or_ip);
    const std::vector<std::unique_ptr<Host>> &all() const { return hosts; }

    bool send(std::span<const u8> ethernet) { return ap.send(ethernet); }
    bool sendMessage(const Host &from, const Address &to, const std::string &text)
    {
        return send(buildEthernetFrame(to, from.address, text));
    }
    void endPppoeSession(u16); // sends a PADT to the session's client, and removes the session

    std::map<Bytes, Ip> leases;       // DHCP leases, by client identifier or MAC address
    std::map<u16, Address> sessions;  // PPPoE sessions: the client's MAC address by session ID
    std::vector<std::string> refused; // reasons why hosts dropped broken packets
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
