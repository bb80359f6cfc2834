// Tests the transmit path when descriptors, tokens or memory run out, or a station disconnects. Frames may be lost in
// these cases. But no frame may be changed, duplicated or reordered, and other stations must not lose any frames.
#include "tests/fixtures/testbed.h"

#include "platform/air/passphrase.h"
#include "platform/air/root_ap.h"
#include "platform/chip/data_path.h"
#include "platform/chip/firmware.h"
#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/hw_ctrl/access/registers.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

namespace {

using air::Address;
using air::Bytes;
using Frames = std::vector<Bytes>;

// Builds frames with ascending numbers, so that a test can check their order.
struct OverloadTestbed : Testbed {
    explicit OverloadTestbed(u32 seed, const std::string &profile) : Testbed("SSID=ci\n" + profile), dice(seed)
    {
        EXPECT_EQ(0, open("vn0"));
    }
    u32 randomBelow(u32 sides) { return u32(dice() % sides); }
    Bytes buildNumberedFrame(const Address &to, const Address &from, u32 length)
    {
        Bytes payload(std::max(length, 4u), u8(number));
        payload[0] = u8(number >> 8), payload[1] = u8(number);
        number++;
        return air::buildEthernetFrame(to, from, air::TEST_ETHERTYPE, payload);
    }
    u32 freeTokens() const { return pAd->PktTokenCtrl->TxTokenQue.list->FreeTokenNum; }

    std::mt19937 dice;
    u32 number = 1;
};

std::size_t checkOrderAndCountMissingFrames(const Frames &given, Frames came, const std::string &way)
{
    std::erase_if(came, [](const Bytes &frame) { return air::getNet16(frame, 12) != air::TEST_ETHERTYPE; });
    std::size_t next = 0;
    for (const Bytes &frame : given)
        next += next < came.size() && frame == came[next];
    EXPECT_EQ(came.size(), next) << way << ": a frame was changed, doubled or overtaken";
    return given.size() - next;
}

// Returns a frame that the access point answers even if the sender is not associated: a probe request, or data.
Bytes frameThatNeedsAReply(u8 kind, const Address &to, const Address &from)
{
    Bytes frame = air::header(kind, u8(kind == air::QOS_DATA ? air::TO_DS : 0), {to, from, to});
    air::add(frame, Bytes{0, 0, 1, 4, 0x82, 0x84, 0x8B, 0x96});
    return frame;
}

} // namespace

TEST(TxOverload, FragmentedAndShortFramesKeepTheirOrder)
{
    for (u32 seed = 1; seed <= 5; seed++) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        OverloadTestbed testbed(seed, "FragThreshold=600;600\n");
        Station &phone = testbed.station("phone"), &laptop = testbed.station("laptop");
        ASSERT_TRUE(phone.join("ci") && laptop.join("ci"));
        Stack lan = testbed.stack("vn0");
        lan.takeReceivedFrames(), phone.takeReceivedFrames(), laptop.takeReceivedFrames();
        testbed.pAd->PktTokenCtrl->TxTokenLowMark = testbed.freeTokens() - 8;
        std::map<Station *, Frames> said;
        Frames across;
        for (u32 round = 0; round < 40; round++) {
            testbed.qchip.data->hold_tokens = testbed.randomBelow(2);
            for (u32 n = testbed.randomBelow(12); n--;) {
                const u32 length = testbed.randomBelow(3) ? testbed.randomBelow(400) : 1400;
                if (testbed.randomBelow(4) == 0) {
                    across.push_back(testbed.buildNumberedFrame(phone.address(), laptop.address(), length));
                    laptop.send(across.back());
                    continue;
                }
                Station *to = testbed.randomBelow(3) ? &phone : &laptop;
                said[to].push_back(testbed.buildNumberedFrame(to->address(), lan.address(), length));
                EXPECT_TRUE(testbed.kernel.send("vn0", said[to].back()));
                if (testbed.randomBelow(3) == 0)
                    testbed.kernel.run(testbed.randomBelow(200));
            }
            testbed.qchip.data->hold_tokens = false;
            testbed.qchip.data->scheduleSending();
            testbed.kernel.run(testbed.randomBelow(3000));
        }
        testbed.wait(500);
        EXPECT_LT(0u, testbed.pAd->DeqNoTxDesc);
        Frames from_laptop, from_lan;
        for (const Bytes &frame : phone.takeReceivedFrames())
            (std::equal(&frame[6], &frame[12], laptop.address().data()) ? from_laptop : from_lan).push_back(frame);
        EXPECT_EQ(0u, checkOrderAndCountMissingFrames(across, from_laptop, "laptop to phone"));
        EXPECT_EQ(0u, checkOrderAndCountMissingFrames(said[&phone], from_lan, "stack to phone"));
        EXPECT_EQ(0u, checkOrderAndCountMissingFrames(said[&laptop], laptop.takeReceivedFrames(), "stack to laptop"));
    }
}

TEST(TxOverload, FailedAllocationLosesAtMostOneFrame)
{
    for (u32 seed = 1; seed <= 5; seed++) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        OverloadTestbed testbed(seed, "FragThreshold=600;600\nWPAPSK=open sesame\nAuthMode=WPA2PSK\nEncrypType=AES\n");
        Station &phone = testbed.station("phone"), &laptop = testbed.station("laptop");
        for (Station *station : {&phone, &laptop}) {
            station->supplicant = std::make_unique<air::Passphrase>("open sesame");
            station->behaviour.fragment_above = 300;
            ASSERT_TRUE(station->join("ci"));
        }
        testbed.wait(700);
        Stack lan = testbed.stack("vn0");
        lan.takeReceivedFrames(), phone.takeReceivedFrames(), laptop.takeReceivedFrames();
        const u32 tokens = testbed.freeTokens();
        Frames down, up, across;
        u32 failures = 0;
        for (u32 round = 0; round < 300; round++) {
            if (testbed.randomBelow(3) == 0) {
                testbed.kernel.faults.allocation = 1 + testbed.randomBelow(6);
                failures++;
            }
            const u32 length = testbed.randomBelow(3) ? testbed.randomBelow(400) : 1400;
            switch (testbed.randomBelow(3)) {
            case 0:
                down.push_back(testbed.buildNumberedFrame(phone.address(), lan.address(), length));
                testbed.kernel.send("vn0", down.back());
                break;
            case 1:
                up.push_back(testbed.buildNumberedFrame(lan.address(), phone.address(), length));
                phone.send(up.back(), 5);
                break;
            default:
                across.push_back(testbed.buildNumberedFrame(phone.address(), laptop.address(), length));
                laptop.send(across.back(), 5);
            }
            testbed.kernel.run(testbed.randomBelow(300));
        }
        testbed.kernel.faults.allocation = 0;
        testbed.wait(500);
        std::map<Address, Frames> came;
        for (const Bytes &frame : phone.takeReceivedFrames()) {
            Address from;
            std::copy_n(frame.begin() + 6, 6, from.begin());
            came[from].push_back(frame);
        }
        const std::size_t lost = checkOrderAndCountMissingFrames(down, came[lan.address()], "down") +
                                 checkOrderAndCountMissingFrames(across, came[laptop.address()], "across") +
                                 checkOrderAndCountMissingFrames(up, lan.takeReceivedFrames(), "up");
        EXPECT_LT(0u, lost);
        EXPECT_GE(failures, lost) << "more than a frame for each";
        EXPECT_EQ(tokens, testbed.freeTokens());
    }
}

// The traffic to one station uses up the card's tokens during the whole test. Frames between other stations must still
// arrive.
TEST(TxOverload, OverloadedStationCostsOthersNoFrames)
{
    using Kind = std::array<u8, 4>; // EtherType, and the first two bytes behind it
    constexpr Kind file{0x08, 0x00, 0x45, 0}, multicast_stream{0x08, 0x00, 0x45, 0xA0}, eapol{0x88, 0x8E, 2, 2},
        arp{0x08, 0x06, 0, 1};
    const struct {
        const char *what;
        bool of_stack;
        Kind much, little;
        u32 length = 1000, sent_per_ms = ~0u; // sent_per_ms: limit of the channel
    } cases[] = {{"a download", true, file, file},
                 {"a flood of short frames", true, file, file, 100, 5},
                 {"a multicast stream", true, multicast_stream, multicast_stream},
                 {"a download from another station", false, file, file},
                 {"a multicast stream from another station", false, multicast_stream, multicast_stream},
                 {"EAPOL frames from another station", false, eapol, multicast_stream},
                 {"a flood of ARP requests", true, arp, file, 60, 5},
                 {"ARP requests from another station", false, arp, file, 60, 5}};
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        OverloadTestbed testbed(1, "");
        Station &phone = testbed.station("phone"), &laptop = testbed.station("laptop"),
                &camera = testbed.station("camera"), &tablet = testbed.station("tablet");
        ASSERT_TRUE(phone.join("ci") && laptop.join("ci") && camera.join("ci") && tablet.join("ci"));
        laptop.takeReceivedFrames();
        const auto frame = [&](const Station &to, const Address &from, const Kind &kind) {
            Bytes bytes = testbed.buildNumberedFrame(to.address(), from, c.length);
            std::ranges::copy(kind, &bytes[12]);
            return bytes;
        };
        testbed.pAd->PktTokenCtrl->TxTokenLowMark = testbed.freeTokens() - 300;
        testbed.qchip.data->air_us = 1000, testbed.qchip.data->max_frames_at_once = c.sent_per_ms;
        Frames said;
        for (u32 i = 0; i < 100; i++) {
            for (u32 n = 20; n--;)
                c.of_stack ? testbed.kernel.send("vn0", frame(tablet, testbed.stack("vn0").address(), c.much))
                           : camera.send(frame(tablet, camera.address(), c.much));
            phone.send(said.emplace_back(frame(laptop, phone.address(), c.little)));
            testbed.kernel.run(1000);
        }
        testbed.wait(500);
        EXPECT_EQ(said, laptop.takeReceivedFrames());
    }
}

// The chip holds many frames for slow stations, with and without fragmentation. The driver must not drop voice and
// EAPOL frames because of them. Voice frames have a high IP priority, or at most 300 bytes.
TEST(TxOverload, DownloadsToSlowStationsBlockNeitherVoiceNorEapol)
{
    constexpr u32 gates = 0x20D00, background = 0xF;
    const struct {
        const char *profile;
        u32 guests;
    } cases[] = {
        {"", 1}, {"", 5}, {"WmmCapable=1\nFragThreshold=600;600\n", 1}, {"WmmCapable=1\nFragThreshold=600;600\n", 5}};
    for (const auto &c : cases) {
        SCOPED_TRACE(c.profile + std::to_string(c.guests));
        OverloadTestbed testbed(1, c.profile);
        Station &phone = testbed.station("phone"), &tablet = testbed.station("0");
        ASSERT_TRUE(phone.join("ci"));
        for (u32 i = 0; i < c.guests; i++)
            ASSERT_TRUE(testbed.station(std::to_string(i)).join("ci"));
        phone.takeReceivedFrames(), tablet.takeReceivedFrames();
        testbed.pAd->PktTokenCtrl->TxTokenLowMark = testbed.freeTokens() - 1000;
        testbed.qchip.word(gates) &= ~background;
        const auto packet = [&](const Station &to, u16 type, u8 first, u8 second, u32 length = 700) {
            Bytes payload(length, first);
            payload[1] = second;
            return air::buildEthernetFrame(to.address(), testbed.stack("vn0").address(), type, payload);
        };
        for (u32 i = 0; i < 1500; i++)
            testbed.kernel.send("vn0", packet(testbed.station(std::to_string(i % c.guests)), 0x0800, 0x45, 0x20));
        const Frames news{packet(phone, 0x0800, 0x45, 0)},
            own{packet(tablet, 0x0800, 0x45, 0xB8), packet(tablet, 0x888E, 2, 3), packet(tablet, 0x0800, 0x45, 0, 200),
                packet(tablet, 0x86DD, 0x60, 0, 220)};
        for (const Frames &frames : {news, own})
            for (const Bytes &frame : frames)
                testbed.stack("vn0").send(frame);
        EXPECT_EQ(news, phone.takeReceivedFrames());
        EXPECT_EQ(own, tablet.takeReceivedFrames());
        testbed.qchip.word(gates) |= background;
        testbed.qchip.data->scheduleSending();
    }
}

// The chip still holds many frames for the tablet when downloads to other stations use up most tokens. The tablet must
// get the EAPOL frames of its handshake.
TEST(TxOverload, BacklogOfStationDoesNotBlockEapol)
{
    constexpr u32 gates = 0x20D00, background = 0xF;
    OverloadTestbed testbed(1, "");
    const std::array names{"tablet", "1", "2", "3", "4", "5"};
    for (const char *name : names)
        ASSERT_TRUE(testbed.station(name).join("ci"));
    Station &tablet = testbed.station("tablet");
    tablet.takeReceivedFrames();
    testbed.pAd->PktTokenCtrl->TxTokenLowMark = testbed.freeTokens() - 1000;
    testbed.qchip.word(gates) &= ~background;
    const auto packet = [&](const Station &to, u16 type) {
        return air::buildEthernetFrame(to.address(), testbed.stack("vn0").address(), type, Bytes(400, 0x20));
    };
    for (const char *name : names)
        for (u32 i = 0; i < 500; i++)
            testbed.kernel.send("vn0", packet(testbed.station(name), 0x0800));
    const Bytes eapol = packet(tablet, 0x888E);
    testbed.stack("vn0").send(eapol);
    EXPECT_EQ(Frames{eapol}, tablet.takeReceivedFrames());
    testbed.qchip.word(gates) |= background;
    testbed.qchip.data->scheduleSending();
}

// A device floods a station or the root access point on 2.4 GHz with EAPOL frames. Stations on 5 GHz must still reach
// each other.
TEST(TxOverload, EapolFloodCostsOtherBandNoFrames)
{
    // sent_over: interface on which the network stack sends the flood; "": a station sends the flood
    for (const std::string sent_over : {"", "vn0", "apcli0"}) {
        SCOPED_TRACE(sent_over);
        Testbed testbed("BssidNum=2\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nSSID1=a\nSSID2=b\n"
                        "ApCliEnable=1\nApCliSsid=next door\n");
        const air::RootAp root(testbed.air, {2, 0, 0, 0, 0, 9}, 6, {.ssid = "next door"});
        ASSERT_EQ(0, testbed.open("vn0") | testbed.open("vn1") | testbed.open("apcli0"));
        testbed.wait(5000);
        ASSERT_TRUE(root.client(testbed.stack("apcli0").address()));
        Station &camera = testbed.station("camera"), &tablet = testbed.station("tablet"),
                &phone = testbed.station("phone"), &laptop = testbed.station("laptop");
        ASSERT_TRUE(camera.join("a") && tablet.join("a") && phone.join("b") && laptop.join("b"));
        CT_CTRL_BLOCK &tokens = *testbed.pAd->PktTokenCtrl;
        tokens.TxTokenLowMark = tokens.TxTokenQue.list->FreeTokenNum - 300;
        testbed.qchip.data->air_us = 1000, testbed.qchip.data->max_frames_at_once = 5;
        const Address printer{2, 0, 0, 0, 0, 0x77};
        const Bytes eapol = air::buildEthernetFrame(tablet.address(), sent_over.empty() ? camera.address() : printer,
                                                    air::EAPOL, Bytes(60, 2));
        for (u32 i = 0; i < 80; i++) {
            for (u32 n = 20; n--;)
                sent_over.empty() ? camera.send(eapol) : testbed.kernel.send(sent_over, eapol);
            phone.sendMessage(laptop.address(), "hello");
            testbed.kernel.run(1000);
        }
        testbed.wait(500);
        EXPECT_EQ(Texts(80, "hello"), laptop.receivedMessages());
    }
}

// A loop between two switches repeats a broadcast ARP request without end. Stations must still reach each other.
TEST(TxOverload, BroadcastArpFloodCostsStationsNoFrames)
{
    OverloadTestbed testbed(1, "");
    Station &phone = testbed.station("phone"), &laptop = testbed.station("laptop");
    ASSERT_TRUE(phone.join("ci") && laptop.join("ci"));
    testbed.pAd->PktTokenCtrl->TxTokenLowMark = testbed.freeTokens() - 300;
    testbed.qchip.data->air_us = 1000, testbed.qchip.data->max_frames_at_once = 5;
    const Bytes request =
        air::buildEthernetFrame(air::BROADCAST_ADDRESS, testbed.stack("vn0").address(), 0x0806, Bytes(46));
    for (u32 i = 0; i < 100; i++) {
        for (u32 n = 20; n--;)
            testbed.kernel.send("vn0", request);
        phone.sendMessage(laptop.address(), "hello");
        testbed.kernel.run(1000);
    }
    testbed.wait(500);
    EXPECT_EQ(Texts(100, "hello"), laptop.receivedMessages());
}

// A television on the wire receives a multicast stream, which the bridge also sends to the Wi-Fi. The driver must not
// take the groups 239.0.0.x for 224.0.0.x, although they have the same Ethernet addresses.
TEST(TxOverload, MulticastStreamDoesNotBlockOtherFrames)
{
    constexpr u32 gates = 0x20D00, background = 0xF;
    for (const u8 second : {1, 0}) {
        SCOPED_TRACE("stream at 239." + std::to_string(second) + ".0.9");
        OverloadTestbed testbed(1, "");
        Station &phone = testbed.station("phone");
        ASSERT_TRUE(phone.join("ci"));
        phone.takeReceivedFrames();
        testbed.qchip.word(gates) &= ~background;
        const Stack lan = testbed.stack("vn0");
        const auto multicast = [&](u8 type_of_service, const std::array<u8, 4> &group) {
            Bytes ip(40, 0x45);
            ip[1] = type_of_service;
            std::ranges::copy(group, &ip[16]);
            return air::buildEthernetFrame({1, 0, 0x5E, group[1], group[2], group[3]}, lan.address(), 0x0800, ip);
        };
        // These frames have the access category AC_BK, and its transmit gate is closed. The chip can't send them, so
        // the driver drops most of them.
        for (u32 i = 0; i < 5000; i++)
            testbed.kernel.send("vn0", multicast(0x20, {239, second, 0, 9}));
        const Frames others{air::buildEthernetFrame(air::BROADCAST_ADDRESS, lan.address(), 0x0806, Bytes(28)),
                            air::buildEthernetFrame(air::BROADCAST_ADDRESS, lan.address(), 0x0800, Bytes(300)), // DHCP
                            air::buildEthernetFrame({0x33, 0x33, 0xFF, 1, 2, 3}, lan.address(), 0x86DD, Bytes(72)),
                            multicast(0, {224, 0, 0, 251}), // mDNS
                            air::buildEthernetFrame(phone.address(), lan.address(), 0x0800, Bytes(40))};
        for (const Bytes &frame : others)
            testbed.stack("vn0").send(frame);
        EXPECT_EQ(others, phone.takeReceivedFrames());
        EXPECT_GT(80u, testbed.qchip.data->countHeldFrames());
        testbed.qchip.word(gates) |= background;
        testbed.qchip.data->scheduleSending();
    }
}

// The access point answers probe requests and data from unassociated devices. Each answer takes time on the air, and is
// sent before data. The answers must not delay the data of stations for long.
TEST(TxOverload, RepliesToUnassociatedDevicesDelayNoStation)
{
    for (const u8 kind : {air::PROBE_REQUEST, air::QOS_DATA}) {
        OverloadTestbed testbed(1, "");
        Station &phone = testbed.station("phone"), &foreign_sta = testbed.station("stranger");
        ASSERT_TRUE(phone.join("ci"));
        phone.receivedMessages();
        foreign_sta.tuneTo(phone.channel());
        testbed.qchip.data->air_us = 1000, testbed.qchip.data->max_frames_at_once = 1;
        for (u32 i = 0; i < 500; i++) {
            foreign_sta.sendRawFrame(frameThatNeedsAReply(
                kind, kind == air::QOS_DATA ? phone.accessPoint() : air::BROADCAST_ADDRESS, foreign_sta.address()));
            testbed.kernel.run(200);
        }
        testbed.kernel.send("vn0",
                            air::buildEthernetFrame(phone.address(), testbed.stack("vn0").address(), "still there?"));
        testbed.wait(100);
        EXPECT_EQ(Texts{"still there?"}, phone.receivedMessages()) << int(kind);
    }
}

TEST(TxOverload, EachFrameCountsAsSentOrAsDropped)
{
    OverloadTestbed testbed(1, "FragThreshold=600;600\n");
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    Stack lan = testbed.stack("vn0");
    phone.takeReceivedFrames();
    const MBSS_ENTRY before = testbed.pAd->ApCfg.MBSSID[0], &bss = testbed.pAd->ApCfg.MBSSID[0];
    u64 taken = 0;
    for (u32 i = 0; i < 400; i++) {
        if (testbed.randomBelow(3) == 0)
            testbed.kernel.faults.allocation = 1 + testbed.randomBelow(5);
        taken += testbed.kernel.send(
            "vn0", testbed.buildNumberedFrame(phone.address(), lan.address(), testbed.randomBelow(2) ? 100 : 1400));
        testbed.kernel.run(testbed.randomBelow(300));
    }
    testbed.kernel.faults.allocation = 0;
    testbed.wait(100);
    const u64 dropped = bss.cast.TxDropped - before.cast.TxDropped;
    EXPECT_LT(0u, dropped);
    EXPECT_EQ(taken - dropped, phone.takeReceivedFrames().size());
    EXPECT_EQ(taken - dropped, bss.counters.TxCount - before.counters.TxCount);
}

TEST(TxOverload, DisconnectedStationCostsOthersNoFrames)
{
    for (u32 seed = 1; seed <= 5; seed++) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        OverloadTestbed testbed(seed, "FragThreshold=600;600\n");
        Station &phone = testbed.station("phone"), &laptop = testbed.station("laptop");
        ASSERT_TRUE(phone.join("ci") && laptop.join("ci"));
        Stack lan = testbed.stack("vn0");
        lan.takeReceivedFrames(), phone.takeReceivedFrames(), laptop.takeReceivedFrames();
        const u32 tokens = testbed.freeTokens();
        Frames down, up;
        for (u32 round = 0; round < 30; round++) {
            for (u32 n = 1 + testbed.randomBelow(30); n--;) {
                const u32 length = testbed.randomBelow(3) ? testbed.randomBelow(400) : 1400;
                const Bytes other = testbed.buildNumberedFrame(laptop.address(), lan.address(), length);
                testbed.kernel.send("vn0", other);
                down.push_back(testbed.buildNumberedFrame(phone.address(), lan.address(), length));
                testbed.kernel.send("vn0", down.back());
                if (testbed.randomBelow(4) == 0) {
                    up.push_back(testbed.buildNumberedFrame(lan.address(), phone.address(), length));
                    phone.send(up.back(), 5);
                }
                if (testbed.randomBelow(5) == 0)
                    testbed.kernel.run(testbed.randomBelow(100));
                if (testbed.randomBelow(20) == 0)
                    testbed.randomBelow(2) ? laptop.deauthenticate() : laptop.leave();
            }
            testbed.kernel.run(testbed.randomBelow(3000));
            if (!laptop.joined()) {
                ASSERT_TRUE(laptop.join("ci"));
            }
        }
        testbed.wait(500);
        EXPECT_EQ(0u, checkOrderAndCountMissingFrames(down, phone.takeReceivedFrames(), "down"));
        EXPECT_EQ(0u, checkOrderAndCountMissingFrames(up, lan.takeReceivedFrames(), "up"));
        EXPECT_EQ(tokens, testbed.freeTokens());
    }
}

TEST(TxOverload, StoppedQueueWakesWhenItsFramesAreFreed)
{
    OverloadTestbed testbed(1, "FragThreshold=600;600\n");
    Station &phone = testbed.station("phone"), &laptop = testbed.station("laptop");
    Stack lan = testbed.stack("vn0");
    for (const u32 length : {100u, 1400u}) {
        ASSERT_TRUE(phone.join("ci") && laptop.join("ci"));
        testbed.qchip.settings.tx_stalled = true;
        for (u32 i = 0; i < 1100; i++)
            testbed.kernel.send("vn0", testbed.buildNumberedFrame(phone.address(), lan.address(), length));
        phone.deauthenticate();
        testbed.kernel.run(500);
        testbed.qchip.settings.tx_stalled = false;
        for (const TX_RING &ring : testbed.pAd->TxRing) // makes the DMA engine read the rings again
            reg_write(testbed.pAd, ring.RegCpuIdx, ring.TxCpuIdx);
        testbed.wait(50);
        laptop.takeReceivedFrames();
        lan.send(laptop.address(), "still there?");
        testbed.wait(50);
        EXPECT_EQ(Texts{"still there?"}, laptop.receivedMessages()) << length;
    }
}
