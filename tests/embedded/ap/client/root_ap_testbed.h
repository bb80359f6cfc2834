// A router whose client link joins a root access point.
//
//     RootApTestbed testbed({.ssid = "next door", .passphrase = "open sesame"});
//     ASSERT_TRUE(testbed.join());
//     testbed.expectTrafficBothWays();
#pragma once

#include "tests/fixtures/testbed.h"

#include "platform/air/root_ap.h"

#include <gtest/gtest.h>

struct RootApTestbed : Testbed {
    static constexpr air::Address ROOT{2, 0, 0, 0, 0, 9}, WIRED{2, 0, 0, 0, 1, 1};

    explicit RootApTestbed(air::Network network, u8 channel = 36, const std::string &more = "")
        : Testbed(profileFor(network, channel) + more), root(air, ROOT, channel, network)
    {
    }

    air::RootAp root; // uses the radio medium of the base class, and is destroyed before it
    APCLI_ENTRY &link = pAd->ApCfg.ApCliTab[0];
    Stack up = stack("apcli0");

    bool waitUntilLinkUp(u64 patience_ms = 10'000)
    {
        const auto in = [&] {
            return link.CtrlState == APCLI_LINK_CONNECTED &&
                   pAd->MacTab.tr_entry[link.RootWcid].PortSecured == PORT_SECURED;
        };
        for (u64 ms = 0; !in() && ms < patience_ms; ms += 10)
            wait(10);
        return in();
    }
    bool join() { return open("vn0") == 0 && open("apcli0") == 0 && waitUntilLinkUp(); }

    // Expects that unicasts and broadcasts arrive in both directions, and that no broadcast returns to its sender.
    void expectTrafficBothWays()
    {
        root.receivedMessages(), up.receivedMessages();
        EXPECT_TRUE(up.send(ROOT, "up"));
        up.send(air::BROADCAST_ADDRESS, "all");
        wait(5);
        EXPECT_EQ((Texts{"up", "all"}), root.receivedMessages());
        root.send(air::buildEthernetFrame(up.address(), WIRED, "down"));
        root.send(air::buildEthernetFrame(air::BROADCAST_ADDRESS, WIRED, "to all"));
        wait(5);
        EXPECT_EQ((Texts{"down", "to all"}), up.receivedMessages()) << "and no echo";
    }

    static std::string profileFor(const air::Network &network, u8 channel)
    {
        std::string text = "SSID=ci\nChannel=" + std::to_string(channel) +
                           "\nWirelessMode=" + (channel > 14 ? "14" : "9") +
                           "\nApCliEnable=1\nApCliSsid=" + network.ssid + "\n";
        if (!network.passphrase.empty())
            text += std::string("ApCliAuthMode=") + (network.wpa2 ? "WPA2PSK" : "WPAPSK") +
                    "\nApCliEncrypType=" + (network.ciphers[0] == air::Cipher::Tkip ? "TKIP" : "AES") +
                    "\nApCliWPAPSK=" + network.passphrase + "\n";
        if (network.pmf_mode != air::Network::Pmf::Never)
            text += "ApCliPMFMFPC=1\n";
        if (!network.wep_key.empty())
            text += std::string("ApCliAuthMode=") + (network.wep_shared ? "SHARED" : "OPEN") +
                    "\nApCliEncrypType=WEP\nApCliDefaultKeyID=1\nApCliKey1Type=0\nApCliKey1Str=0102030405\n";
        return text;
    }
};
