// Fuzzes the WPA handshake. Stations join protected networks and send anything before, during and after the handshake:
// security elements, EAPOL-Key frames with a right or a wrong MIC, and other EAPOL frames. Seeds: eapol.seeds
#include "tests/fuzz/fuzz_testbed.h"

#include <linux/wireless.h>

constexpr const char *kNetworks[] = {"mixed", "safe", "login"};
constexpr u32 LOGIN = 2;

class HandshakeTestbed : public FuzzTestbed {
  public:
    HandshakeTestbed()
        : FuzzTestbed("BssidNum=3\nSSID1=mixed\nSSID2=safe\nSSID3=login\nWirelessMode=14\nChannel=36\n"
                      "AuthMode=WPAPSKWPA2PSK;WPA2PSK;WPA2\nEncrypType=TKIPAES;AES;AES\nWPAPSK1=open sesame\n"
                      "WPAPSK2=open sesame\nPMFMFPC=0;1;0\nRekeyMethod=TIME;TIME;TIME\nRekeyInterval=10;10;10\n",
                      {"vn0", "vn1", "vn2"})
    {
        sta.supplicant = std::make_unique<air::Passphrase>("open sesame");
        new_sta.supplicant.swap(supplicants[current]);
        restoreConnections();
    }
    void restoreConnections()
    {
        for (air::Station *station : {&new_sta, &sta}) {
            station->managementFrames.clear();
            station->takeReceivedFrames();
        }
        sta.sendMessage(air::BROADCAST_ADDRESS, "here"); // otherwise the access point may remove the station as idle
        auto &wpa = static_cast<air::Passphrase &>(*sta.supplicant);
        wpa.receivedMessages.clear();
        wpa.refused.clear();
        connectStation(sta, "safe");
    }

    // Lets the newcomer join a network. "step.where" chooses the first handshake message that the newcomer leaves
    // unanswered. With flag 1 of the step, the newcomer sends "element" as its security element in the association
    // request. With flag 2, it does so in handshake message 2.
    void joinUpToChosenMessage(const FuzzStep &step, std::span<const u8> element)
    {
        constexpr u8 silences[] = {1, 3, 5, 0xFF};
        const u32 network = step.kind % 3;
        new_sta.supplicant.swap(supplicants[current]);
        current = network;
        new_sta.supplicant.swap(supplicants[current]);
        auto &wpa = static_cast<air::Passphrase &>(*new_sta.supplicant);
        wpa.receivedMessages.clear();
        wpa.refused.clear();
        auto &quirks = wpa.quirks;
        quirks = {};
        quirks.silent_from = silences[step.where >> 2 & 3];
        quirks.wpa2 = !(step.where & 0x10);
        quirks.ccmp = !(step.where & 0x20);
        if (step.flags & 1)
            quirks.element.assign(element.begin(), element.end());
        if (step.flags & 2)
            quirks.element_later.assign(element.begin(), element.end());
        new_sta.startJoin(kNetworks[network]);
        board.kernel.runUntil([&] { return new_sta.state() == air::Station::State::Associated; }, 200'000);
        if (network == LOGIN && !(step.where & 0x40))
            authenticateBy8021x();
    }
    // Plays the 802.1X daemon after a successful authentication: passes the station's master key to the driver, and an
    // EAP success to the station.
    void authenticateBy8021x()
    {
        constexpr u16 add_key = 0x8543, send_frame = 0x8542;
        air::Bytes key(4);
        air::add(key, new_sta.address());
        key.resize(20);
        key[16] = 32;
        key.insert(key.end(), 32, 1);
        sendIoctl(add_key, key);
        sendIoctl(send_frame, air::buildEthernetFrame(new_sta.address(), bssidOf(LOGIN), air::EAPOL,
                                                      std::array<u8, 8>{1, 0, 0, 4, 3, 7, 0, 4}));
    }
    void sendIoctl(u16 code, const air::Bytes &payload)
    {
        u8 *user = board.kernel.mapUserMemory(payload.size(), payload.size(), payload.size());
        std::copy(payload.begin(), payload.end(), user);
        iwreq request = {};
        request.u.data = {.pointer = user, .length = u16(payload.size()), .flags = code};
        check(board.kernel.ioctl(devices[LOGIN], SIOCIWFIRSTPRIV + 1, request) == 0);
        board.kernel.unmapUserMemory(user);
    }
    void sendMessage(air::Station &station, std::span<const u8> packet, bool in_clear)
    {
        const air::Key key = station.pairwise;
        if (in_clear)
            station.pairwise = {};
        station.send(air::buildEthernetFrame(station.accessPoint(), station.address(), air::EAPOL, packet));
        station.pairwise = key;
    }
    // Builds an EAPOL-Key frame with the replay counter and the MIC of the station's supplicant.
    static air::Bytes buildEapolKeyMessage(const air::Station &station, const FuzzStep &step, std::span<const u8> data)
    {
        return static_cast<const air::Passphrase &>(*station.supplicant)
            .message(step.kind % 7, u16(step.sequence[0] << 8 | step.sequence[1]), data);
    }

    // One supplicant for each network. The supplicants are kept, because hashing a passphrase takes longer than
    // everything else here.
    std::unique_ptr<air::Supplicant> supplicants[3] = {std::make_unique<air::Passphrase>("open sesame"),
                                                       std::make_unique<air::Passphrase>("open sesame"),
                                                       std::make_unique<air::Passphrase>(air::Bytes(32, 1))};
    u32 current = 0; // index of the supplicant that the newcomer has now
    air::Station new_sta{air, "newcomer", {2, 0, 0, 0, 0, 1}}, sta{air, "guest", {2, 0, 0, 0, 0, 2}};
};

extern "C" int LLVMFuzzerTestOneInput(const u8 *data, std::size_t size)
{
    runSteps<HandshakeTestbed>(
        {data, size}, 1000, [](HandshakeTestbed &door, const FuzzStep &step, std::span<const u8> content) {
            const bool in_clear = step.flags & 0x80;
            bool forged = true;
            switch (step.who & 7) {
            case 0:
            case 1:
                door.joinUpToChosenMessage(step, content.first(std::min<std::size_t>(content.size(), 600)));
                break;
            case 2:
            case 3:
                door.sendMessage(door.new_sta, HandshakeTestbed::buildEapolKeyMessage(door.new_sta, step, content),
                                 in_clear);
                break;
            case 4:
                door.sendMessage(door.new_sta, content, in_clear);
                break;
            case 5: // unprotected frame with the address of "guest"
                door.sendMessage(door.sta, content, true);
                break;
            case 6:
                door.sendMessage(door.sta, HandshakeTestbed::buildEapolKeyMessage(door.sta, step, content), true);
                forged = false;
                break;
            case 7:
                door.sendMessage(door.sta, HandshakeTestbed::buildEapolKeyMessage(door.sta, step, content), false);
                forged = false;
                break;
            }
            door.wait(step.wait);
            // After MIC failures of TKIP, the access point lets no station join for a minute.
            const bool associations_blocked = door.pAd->ApCfg.CmAssocBlocked;
            check(door.isAuthorized(door.sta) || !forged || associations_blocked);
            door.restoreConnections();
        });
    return 0;
}
