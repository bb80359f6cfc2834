// Tests the receive path while frames are lost, repeated and delayed on the air. With block-ack sessions, A-MSDUs and
// fragments, each frame that the card receives must be delivered once, unchanged and in order.
#include "tests/fixtures/testbed.h"

#include "platform/air/passphrase.h"
#include "platform/chip/data_path.h"
#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

namespace {

using air::Address;
using air::Bytes;
using Frames = std::vector<Bytes>;

struct LossyTestbed : Testbed {
    explicit LossyTestbed(u32 seed, const std::string &profile = "") : Testbed("SSID=ci\n" + profile), dice(seed)
    {
        air.random.seed(seed);
        EXPECT_EQ(0, open("vn0"));
    }
    ~LossyTestbed() { air.fate = nullptr; }
    u32 randomBelow(u32 sides) { return u32(dice() % sides); }

    // Calls "send". Each frame sent during this call is delayed by a random time of up to "us" microseconds, so that
    // frames overtake each other.
    template <class Send>
    void sendWithJitter(u32 us, Send send)
    {
        air.impairments.jitter_us = us;
        send();
        air.impairments.jitter_us = 0;
    }
    static void openBaSession(Testbed &testbed, Station &station, u8 tid)
    {
        station.sendAddbaRequest(tid, 64, u8(tid + 1));
        testbed.wait(20);
        ASSERT_TRUE(station.granted.contains(tid));
        ASSERT_EQ(0, station.granted[tid].status);
    }

    std::mt19937 dice;
};

// Names sender, receiver and format of a frame. Frames with the same path must arrive in order. Frames with different
// paths may overtake each other.
using FramePath = std::string;
struct SentAndReceived {
    std::map<FramePath, Frames> sent_frames, received_frames;

    void expectEqual() const
    {
        for (const auto &[way, frames] : sent_frames) {
            const auto found = received_frames.find(way);
            const Frames none, &came = found == received_frames.end() ? none : found->second;
            std::size_t same = 0;
            while (same < frames.size() && same < came.size() && frames[same] == came[same])
                same++;
            EXPECT_TRUE(same == frames.size() && same == came.size())
                << way << ": " << came.size() << " of " << frames.size() << " came, the first " << same << " as sent";
        }
        for (const auto &[way, frames] : received_frames)
            EXPECT_TRUE(sent_frames.contains(way)) << way << ": nobody sent " << frames.size();
    }
};

} // namespace

// The station has a block-ack session for each TID. A missing frame of one TID must not delay the frames of the others.
TEST(RxBlockAck, FramesArriveOnceInOrderAndInTime)
{
    // us: the driver delivers all frames that it holds after 250 ms, and the task that checks this runs every 100 ms
    constexpr u64 longest_wait = 250'000 + 100'000;
    for (u32 seed = 1; seed <= 5; seed++) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        LossyTestbed testbed(seed);
        Station &phone = testbed.station("phone"), &witness = testbed.station("witness");
        ASSERT_TRUE(phone.join("ci"));
        witness.tuneTo(phone.channel());
        for (u8 tid = 0; tid < 8; tid++) {
            phone.numbers[tid] = u16(testbed.randomBelow(4096));
            LossyTestbed::openBaSession(testbed, phone, tid);
        }

        struct Sent {
            u8 tid;
            Texts texts;
            u64 received_at_us = 0; // time at which the frame first arrived; 0: lost on the air
        };
        std::vector<Sent> sent;
        std::map<u32, std::size_t> on_air; // index in "sent", by TID and sequence number
        witness.onFrame = [&](const air::Frame &frame) {
            if (frame.address(2) == phone.address() && frame.carriesData())
                if (const auto of = on_air.find(frame.bytes[24] % 16 << 12 | frame.sequenceControl() >> 4);
                    of != on_air.end())
                    if (u64 &received_at_us = sent[of->second].received_at_us; !received_at_us)
                        received_at_us = kern::now_us();
        };
        testbed.air.fate = [&](const air::Frame &frame) {
            const u32 luck = frame.carriesData() ? testbed.randomBelow(1000) : 1000;
            return luck < 20 ? air::Fate::IsLost : luck < 70 ? air::Fate::IsDuplicated : air::Fate::Arrives;
        };

        std::map<std::string, u64> up; // time in us at which the stack received each text
        std::map<u8, Texts> order;
        const auto listen = [&](u32 ms) {
            while (ms--) {
                testbed.wait(1);
                for (const Bytes &frame : testbed.kernel.takeReceivedFrames("vn0")) {
                    const std::string text = air::text(frame);
                    EXPECT_TRUE(up.emplace(text, kern::now_us()).second) << text << " came twice";
                    order[u8(text[0] - '0')].push_back(text);
                }
            }
        };
        const Address lan = testbed.stack("vn0").address();
        testbed.stack("vn0").takeReceivedFrames();
        u32 count = 0;
        for (u32 burst = 0; burst < 250; burst++) {
            const u8 tid = u8(testbed.randomBelow(8));
            for (u32 n = 1 + testbed.randomBelow(8); n--;) {
                Sent frame{.tid = tid};
                Frames parts;
                for (u32 part = testbed.randomBelow(3) ? 1 : 2 + testbed.randomBelow(3); part--;) {
                    frame.texts.push_back(std::to_string(tid) + " " + std::to_string(count++));
                    parts.push_back(air::buildEthernetFrame(lan, phone.address(), frame.texts.back()));
                }
                on_air[u32(tid) << 12 | phone.numbers[tid]] = sent.size();
                sent.push_back(frame);
                testbed.sendWithJitter(20'000, [&] {
                    parts.size() == 1 ? phone.send(parts[0], tid) : phone.sendAmsdu(parts, tid);
                    if (!testbed.randomBelow(10))
                        phone.retransmitLastFrame();
                });
            }
            listen(testbed.randomBelow(12));
        }
        listen(1000);

        std::map<u8, Texts> expected;
        u64 longest = 0;
        for (const Sent &frame : sent)
            if (frame.received_at_us)
                for (const std::string &text : frame.texts) {
                    expected[frame.tid].push_back(text);
                    longest = std::max(longest, up[text] > frame.received_at_us ? up[text] - frame.received_at_us : 0);
                }
        for (const auto &[tid, texts] : expected)
            EXPECT_TRUE(texts == order[tid])
                << "TID " << int(tid) << ": " << order[tid].size() << " of " << texts.size();
        EXPECT_GT(longest_wait, longest);
        EXPECT_LT(1000u, up.size());
    }
}

TEST(RxBlockAck, RepeatedAddbaRequestDelaysNoFrames)
{
    LossyTestbed testbed(1);
    Station &phone = testbed.station("phone");
    ASSERT_TRUE(phone.join("ci"));
    Stack lan = testbed.stack("vn0");
    lan.receivedMessages();
    LossyTestbed::openBaSession(testbed, phone, 0);
    for (const std::string text : {"one", "two", "three"}) {
        phone.sendAddbaRequest(0);
        phone.sendMessage(lan.address(), text); // arrives before the driver sends its ADDBA response
        testbed.wait(5);
        phone.sendMessage(lan.address(), "and " + text);
        EXPECT_EQ((Texts{text, "and " + text}), lan.receivedMessages());
    }
}

// The station repeats its last frame because the acknowledgement was lost. Between the two transmissions, a block-ack
// session has begun or ended.
TEST(RxBlockAck, DuplicateAtSessionStartOrEndIsDropped)
{
    for (const bool has_ba_session : {false, true})
        for (const bool ends : {false, true}) {
            LossyTestbed testbed(1);
            Station &phone = testbed.station("phone");
            ASSERT_TRUE(phone.join("ci"));
            Stack lan = testbed.stack("vn0");
            lan.receivedMessages();
            if (has_ba_session)
                LossyTestbed::openBaSession(testbed, phone, 0);
            phone.sendMessage(lan.address(), "one");
            air::Frame last;
            testbed.air.fate = [&last](const air::Frame &frame) { return last = frame, air::Fate::Arrives; };
            phone.sendMessage(lan.address(), "two");
            testbed.air.fate = nullptr;
            last.bytes[1] |= air::RETRY;
            ends ? phone.sendDelba(0) : phone.sendAddbaRequest(0);
            testbed.wait(20);
            testbed.air.send(phone, last);
            phone.sendMessage(lan.address(), "three");
            EXPECT_EQ((Texts{"one", "two", "three"}), lan.receivedMessages()) << has_ba_session << ends;
        }
}

// Two stations and the stack exchange frames of every format: with and without header translation by the chip,
// fragments in both directions, A-MSDUs, VLAN tags and multicast. Now and then a station is in power save.
TEST(RxPath, EveryFrameFormatArrivesOnceAndInOrder)
{
    constexpr Address GROUP{0x01, 0x00, 0x5E, 1, 1, 2};
    // IPv4 header and IGMP report of a station that joins the multicast group GROUP.
    constexpr u8 MEMBER[] = {0x46, 0, 0, 0, 0,    0, 0, 0, 1,    2, 0, 0, 1,   1, 1, 1,
                             2,    2, 2, 2, 0x94, 4, 0, 0, 0x16, 0, 0, 0, 225, 1, 1, 2};
    // Frames of type PLAIN keep their LLC/SNAP header: the chip does not translate them to 802.3.
    constexpr u16 IPV4 = 0x0800, PLAIN = 0x8137, TAGGED = 0x8100;
    constexpr u8 BA_TID = 0, SINGLE = 5; // TIDs with and without a block-ack session
    for (u32 seed = 1; seed <= 5; seed++) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        LossyTestbed testbed(seed, "IgmpSnEnable=1\nFragThreshold=600;600\n");
        Station &phone = testbed.station("phone"), &laptop = testbed.station("laptop");
        for (Station *station : {&phone, &laptop}) {
            ASSERT_TRUE(station->join("ci"));
            LossyTestbed::openBaSession(testbed, *station, BA_TID);
        }
        Stack lan = testbed.stack("vn0");
        lan.takeReceivedFrames();
        const std::map<Address, std::string> names{
            {lan.address(), "stack"}, {phone.address(), "phone"}, {laptop.address(), "laptop"}};
        const auto address_at = [](const Bytes &frame, std::size_t at) {
            Address address;
            std::copy_n(frame.begin() + std::ptrdiff_t(at), 6, address.begin());
            return address;
        };

        SentAndReceived account;
        const auto way = [&](const Bytes &frame, const std::string &to) {
            return names.at(address_at(frame, 6)) + " to " + to + (frame[0] & 1 ? ", for all" : "") + ", form " +
                   std::to_string(frame[frame.size() - 3]);
        };
        const auto listen = [&] {
            for (const Bytes &frame : lan.takeReceivedFrames())
                account.received_frames[way(frame, "stack")].push_back(frame);
            for (Station *station : {&phone, &laptop})
                for (const Bytes &frame : station->takeReceivedFrames())
                    account.received_frames[way(frame, station->name())].push_back(frame);
        };
        // Loses or duplicates unicast data frames at random. Only unfragmented frames from stations are lost, because
        // the station notices the loss and sends the frame again. While a station is in power save, no frame from the
        // access point is duplicated, because each frame answers one PS-Poll.
        testbed.air.fate = [&](const air::Frame &frame) {
            const bool up = frame.flags() & air::TO_DS;
            const bool cut = frame.flags() & air::MORE_FRAGMENTS || frame.sequenceControl() & 0xF;
            const bool answer = !up && (phone.dozes() || laptop.dozes());
            const u32 luck = frame.carriesData() && !frame.isGroupFrame() && !answer ? testbed.randomBelow(1000) : 1000;
            return luck < 100 && up && !cut ? air::Fate::IsLost
                   : luck < 200             ? air::Fate::IsDuplicated
                                            : air::Fate::Arrives;
        };

        // kept: number of frames sent while a station is in power save. The chip buffers at most 32 frames for each
        // station.
        u32 number = 0, kept = 0;
        const auto frame = [&](const Address &to, const Address &from, u8 form) {
            const u32 kind = testbed.randomBelow(10);
            // a fragmented frame would lose its VLAN tag, and group frames are never fragmented
            const bool may_be_cut = kind > 0 && !(to[0] & 1);
            Bytes payload(testbed.randomBelow(may_be_cut && !testbed.randomBelow(3) ? 1400 : 400), u8(number));
            if (kind == 0)
                payload.insert(payload.begin(), {0, 5, 0x88, 0xB5}); // VLAN tag, then the EtherType
            if (to == GROUP)
                payload.insert(payload.begin(), std::begin(MEMBER), std::end(MEMBER));
            payload.push_back(form);
            air::addNet16(payload, number++);
            const u16 type = to == GROUP ? IPV4 : kind == 0 ? TAGGED : kind == 1 ? PLAIN : air::TEST_ETHERTYPE;
            return air::buildEthernetFrame(to, from, type, payload);
        };
        const auto sendMessage = [&](const Bytes &said) { // records the frame for each receiver that must get it
            const Address to = address_at(said, 0), from = address_at(said, 6);
            for (const auto &[address, name] : names)
                if (address != from && (to == address || to[0] & 1))
                    kept += phone.dozes() || laptop.dozes(), account.sent_frames[way(said, name)].push_back(said);
        };
        const auto wake = [&] {
            testbed.wait(7); // lets delayed frames arrive first, because they contain the old power management bit
            phone.wake(), laptop.wake();
            testbed.wait(1);
            kept = 0;
        };
        const auto any = [&](std::initializer_list<Address> of) {
            return of.begin()[testbed.randomBelow(u32(of.size()))];
        };

        for (u32 i = 0; i < 600; i++) {
            Station &station = testbed.randomBelow(2) ? phone : laptop, &other = &station == &phone ? laptop : phone;
            const Address own = station.address();
            switch (kept > 18 ? 7 : testbed.randomBelow(8)) {
            case 0 ... 2: {
                const Bytes down = frame(any({own, own, GROUP, air::BROADCAST_ADDRESS}), lan.address(), 0);
                sendMessage(down);
                EXPECT_TRUE(testbed.kernel.send("vn0", down));
                break;
            }
            case 3: { // without a block-ack session: the station repeats each frame until it is acknowledged
                station.behaviour.fragment_above = testbed.randomBelow(2) ? 300 : 0;
                const Bytes up = frame(any({lan.address(), other.address(), GROUP}), own, 1);
                sendMessage(up);
                for (bool acknowledged = station.send(up, SINGLE); !acknowledged;)
                    acknowledged = station.retransmitLastFrame();
                station.behaviour.fragment_above = 0;
                break;
            }
            case 4 ... 5: { // with a block-ack session: frames may also overtake each other
                for (u32 n = 1 + testbed.randomBelow(6); n--;) {
                    Frames parts;
                    for (u32 part = testbed.randomBelow(2) ? 1 : 2; part--;)
                        parts.push_back(frame(any({lan.address(), other.address()}), own, 2));
                    for (const Bytes &part : parts)
                        sendMessage(part);
                    testbed.sendWithJitter(5'000, [&] {
                        bool acknowledged =
                            parts.size() == 1 ? station.send(parts[0], BA_TID) : station.sendAmsdu(parts, BA_TID);
                        while (!acknowledged)
                            acknowledged = station.retransmitLastFrame();
                    });
                }
                break;
            }
            case 6:
                wake();
                station.doze();
                testbed.wait(1);
                break;
            default:
                if (kept > 12)
                    wake();
                testbed.wait(testbed.randomBelow(30));
                listen();
            }
        }
        wake();
        testbed.wait(1500);
        listen();
        account.expectEqual();
        EXPECT_LT(0u, laptop.counted.fragments);
        EXPECT_EQ(1u, testbed.qchip.firmware->asked.groups.size());
    }
}

// Some stations send ARP or DHCP requests without QoS, so that the oldest access points understand them. Frames without
// QoS have sequence numbers of their own.
TEST(RxBlockAck, NonQosFrameDoesNotMoveTheWindow)
{
    Testbed testbed("SSID=ci\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    Station &phone = testbed.station("phone");
    Stack lan = testbed.stack("vn0");
    ASSERT_TRUE(phone.join("ci"));
    phone.numbers[0] = 3000;
    LossyTestbed::openBaSession(testbed, phone, 0);
    Texts said;
    for (const bool wmm : {true, false, true}) {
        phone.behaviour.wmm = wmm;
        phone.sendMessage(lan.address(), said.emplace_back(wmm ? "with" : "without"));
    }
    testbed.wait(500);
    EXPECT_EQ(said, lan.receivedMessages());
}

// The chip computes and checks the TKIP MIC of unfragmented frames only. For fragmented frames the driver does this.
// Two wrong MICs would start the countermeasures, which deauthenticate all stations.
TEST(RxFragments, TkipMicCoversFragmentedFrames)
{
    Testbed testbed("SSID=ci\nWPAPSK=open sesame\nAuthMode=WPAPSK\nEncrypType=TKIP\nFragThreshold=600;600\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    Station &phone = testbed.station("phone"), &laptop = testbed.station("laptop");
    for (Station *station : {&phone, &laptop}) {
        station->supplicant = std::make_unique<air::Passphrase>("open sesame");
        station->behaviour.fragment_above = 300;
        ASSERT_TRUE(station->join("ci"));
    }
    testbed.wait(700);
    Stack lan = testbed.stack("vn0");
    lan.takeReceivedFrames(), phone.takeReceivedFrames(), laptop.takeReceivedFrames();
    Bytes urgent(1000, 7);
    urgent[1] = 0xA0; // IP precedence 5
    for (const u16 type : {u16(0x0800), air::TEST_ETHERTYPE}) {
        const auto frame = [&](const Address &to, const Address &from) {
            return air::buildEthernetFrame(to, from, type, urgent);
        };
        const Bytes down = frame(phone.address(), lan.address()), up = frame(lan.address(), phone.address()),
                    across = frame(laptop.address(), phone.address());
        lan.send(down);
        phone.send(up, 5);
        phone.send(across, 6);
        testbed.wait(10);
        EXPECT_EQ(Frames{down}, phone.takeReceivedFrames());
        EXPECT_EQ(Frames{up}, lan.takeReceivedFrames());
        EXPECT_EQ(Frames{across}, laptop.takeReceivedFrames());
    }
    EXPECT_LT(0u, phone.counted.fragments);
    EXPECT_TRUE(std::ranges::none_of(testbed.qchip.data->sent, [](const chip::Sent &frame) {
        return !frame.management && !frame.group && frame.no_ack;
    })) << "the chip would not retransmit a lost frame";
    EXPECT_TRUE(phone.joined() && laptop.joined());
}

// Fragments of several stations may arrive interleaved: when the stations send on different bands, or when a station
// has to repeat a fragment.
TEST(RxFragments, FragmentsOfSeveralStationsAreReassembled)
{
    Testbed testbed("SSID=ci\n");
    ASSERT_EQ(0, testbed.open("vn0"));
    Stack lan = testbed.stack("vn0");
    std::vector<Station *> old;
    std::map<Address, std::vector<air::Frame>> parts;
    testbed.air.fate = [&](const air::Frame &frame) {
        if (frame.carriesData() && frame.address(1) == lan.address())
            parts[frame.address(2)].push_back(frame);
        return frame.carriesData() ? air::Fate::IsLost : air::Fate::Arrives;
    };
    for (const char *name : {"radio", "camera", "printer"}) {
        old.push_back(&testbed.station(name));
        old.back()->behaviour.fragment_above = 200;
        ASSERT_TRUE(old.back()->join("ci"));
        old.back()->sendMessage(lan.address(), std::string(500, name[0]));
    }
    testbed.air.fate = nullptr;
    for (u32 part = 0; part < 3; part++)
        for (Station *station : old) {
            ASSERT_EQ(3u, parts[station->address()].size());
            testbed.air.send(*station, parts[station->address()][part]);
        }
    EXPECT_EQ((Texts{std::string(500, 'r'), std::string(500, 'c'), std::string(500, 'p')}), lan.receivedMessages());
}
