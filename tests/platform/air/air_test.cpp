#include "tests/platform/air/scripted_ap.h"

#include "platform/air/wep.h"

#include <gtest/gtest.h>

namespace {

using air::Address;
using air::Bytes;
using air::Station;
using Texts = std::vector<std::string>;

constexpr Address PHONE{0x02, 0x57, 0, 0, 0, 1}, LAPTOP{0x02, 0x57, 0, 0, 0, 2};

Texts receivedTexts(const ScriptedAp &ap)
{
    Texts all;
    for (const air::Frame &frame : ap.received_frames)
        if (air::getNet16(frame.bytes, 12) == air::TEST_ETHERTYPE)
            all.push_back(air::text(frame.bytes));
    return all;
}

// Starts the beacons of BSS 0. The driver passes a beacon to the firmware in this format: room for a descriptor, the
// frame, and the positions of the TIM and CSA elements.
void startBeacons(ScriptedAp &ap)
{
    ap.chip.firmware->asked.bsses[0].beacon_interval = 100;
    chip::Block frame(32 + 24);
    frame.byte(32, air::BEACON)
        .overwriteBytes(36, air::BROADCAST_ADDRESS)
        .overwriteBytes(42, ScriptedAp::OWN)
        .overwriteBytes(48, ScriptedAp::OWN);
    frame.byte(26, ScriptedAp::SIX_MBIT);
    frame.append(ScriptedAp::buildBeaconHead());
    const u16 tim = u16(frame.size());
    frame.append(chip::Block{5, 4, 0, 2, 0, 0, 37, 3, 1, 44, 99});
    ap.chip.firmware->asked.beacons[0] = {
        .enabled = true, .tim_at = tim, .csa_at = u16(tim + 6), .csa_count = 3, .frame = frame};
    ap.chip.firmware->beacons.restartSchedule();
}

} // namespace

TEST(Air, StationJoinsExchangesDataAndLeaves)
{
    ScriptedAp ap;
    Station phone(ap.air, "phone", PHONE);
    ap.join(phone);
    ASSERT_TRUE(phone.joined());
    EXPECT_EQ(1, phone.aid);
    EXPECT_EQ(ScriptedAp::CHANNEL, phone.channel());

    ap.sendMessage(PHONE, "hello");
    phone.sendMessage(LAPTOP, "good morning", 5);
    ap.run(5);
    EXPECT_EQ(Texts{"hello"}, phone.receivedMessages());
    EXPECT_EQ(Texts{"good morning"}, receivedTexts(ap));
    EXPECT_EQ(ScriptedAp::ENTRY | 5u << 8, word(ap.buffers[0], 2) & 0xFFF) << "who and which TID";
    EXPECT_EQ(36u, word(ap.buffers[0], 1) >> 8 & 0xFF);

    phone.leave(8);
    ap.run(5);
    EXPECT_FALSE(phone.joined());
    EXPECT_EQ(air::DISASSOCIATION, ap.received_frames.back().kind());
    EXPECT_EQ(Texts{}, ap.air.watcher.violations);
}

TEST(Air, RefusalOrNoResponseEndsAJoinAttempt)
{
    ScriptedAp ap;
    ap.refuses = 17;
    Station phone(ap.air, "phone", PHONE);
    EXPECT_FALSE(ap.join(phone).joined());
    EXPECT_EQ(17, phone.status);

    phone.startJoin("elsewhere");
    ap.run(40);
    EXPECT_EQ(Station::State::Away, phone.state());
    EXPECT_EQ(0xFFFF, phone.status);
}

TEST(Air, CardReceivesOnlyItsAddressesAndChannel)
{
    ScriptedAp ap;
    Station phone(ap.air, "phone", PHONE);
    ap.join(phone);
    const auto taken = [&](const Address &to, u8 channel) {
        ap.received_frames.clear();
        phone.tuneTo(channel);
        Bytes frame = {air::ACTION, 0, 0, 0};
        air::add(frame, to);
        air::add(frame, PHONE);
        air::add(frame, to);
        frame.resize(30);
        phone.sendRawFrame(frame);
        ap.run(2);
        return ap.received_frames.size();
    };
    EXPECT_EQ(1u, taken(ScriptedAp::OWN, 36));
    EXPECT_EQ(1u, taken(air::BROADCAST_ADDRESS, 36));
    EXPECT_EQ(0u, taken(LAPTOP, 36));
    EXPECT_EQ(0u, taken(ScriptedAp::OWN, 40));
    ap.chip.state.bands[0].on = false;
    EXPECT_EQ(0u, taken(ScriptedAp::OWN, 36));
}

TEST(Air, FragmentsAndAmsdusAreReceived)
{
    ScriptedAp ap;
    Station phone(ap.air, "phone", PHONE);
    ap.join(phone);

    phone.behaviour.fragment_above = 100;
    phone.sendMessage(LAPTOP, std::string(250, 'x'));
    ap.run(2);
    ASSERT_EQ(3u, ap.received_frames.size());
    const auto flagged = [&](std::size_t i, u32 bit) { return word(ap.buffers[i], 2) >> bit & 1; };
    EXPECT_EQ(1u, word(ap.buffers[0], 1) >> 23 & 1) << "the first one is translated";
    EXPECT_EQ(0u, word(ap.buffers[1], 1) >> 23 & 1);
    EXPECT_EQ(3u, flagged(0, 27) + flagged(1, 27) + flagged(2, 27));
    EXPECT_EQ(air::MORE_FRAGMENTS, ap.received_frames[1].flags() & air::MORE_FRAGMENTS);
    EXPECT_EQ(2, ap.received_frames[2].sequenceControl() & 0xF);

    ap.received_frames.clear();
    phone.sendAmsdu({air::buildEthernetFrame(LAPTOP, PHONE, "one"), air::buildEthernetFrame(LAPTOP, PHONE, "three")});
    ap.run(2);
    EXPECT_EQ((Texts{"one", "three"}), receivedTexts(ap));

    // Transmit path: the host sends a frame in two fragments, and the second fragment twice. The station must
    // reassemble the frame, and drop the duplicate.
    Bytes first = {air::QOS_DATA, air::FROM_DS | air::MORE_FRAGMENTS, 0, 0};
    air::add(first, PHONE);
    air::add(first, ScriptedAp::OWN);
    air::add(first, ScriptedAp::OWN);
    air::add(first, std::array<u8, 4>{0x70, 0, 0, 0});
    Bytes last = first;
    last[1] = air::FROM_DS, last[22] = 0x71;
    const Bytes body = air::toSnapBody(air::buildEthernetFrame(PHONE, ScriptedAp::OWN, "in two parts"));
    air::add(first, std::span(body).first(10));
    air::add(last, std::span(body).subspan(10));
    ap.sendFrame(first, 26);
    ap.sendFrame(last, 26);
    last[1] |= air::RETRY;
    ap.sendFrame(last, 26);
    ap.run(2);
    EXPECT_EQ(Texts{"in two parts"}, phone.receivedMessages());
    EXPECT_EQ(1u, phone.counted.repeated);
}

TEST(Air, ImpairmentsLoseRepeatAndReorderFrames)
{
    ScriptedAp ap;
    Station phone(ap.air, "phone", PHONE);
    ap.join(phone);
    const auto arrive = [&](air::Medium::Impairments impairments) {
        ap.air.impairments = impairments;
        ap.received_frames.clear();
        for (int i = 0; i < 50; i++)
            phone.sendMessage(LAPTOP, std::to_string(100 + i));
        ap.run(10);
        return receivedTexts(ap);
    };
    EXPECT_EQ(50u, arrive({}).size());
    EXPECT_GT(40u, arrive({.lost = 400}).size());
    EXPECT_LT(60u, arrive({.repeated = 400}).size());
    const Texts shuffled = arrive({.jitter_us = 5000});
    EXPECT_EQ(50u, shuffled.size());
    EXPECT_FALSE(std::is_sorted(shuffled.begin(), shuffled.end()));
}

TEST(Air, BeaconsCountDownDtimAndCsa)
{
    ScriptedAp ap;
    Station phone(ap.air, "phone", PHONE);
    phone.tuneTo(36);
    startBeacons(ap);

    std::vector<int> dtim, csa;
    u64 stamp = 0;
    phone.onFrame = [&](const air::Frame &beacon) {
        const auto elements = beacon.body().subspan(12);
        dtim.push_back(air::element(elements, 5)[0]);
        csa.push_back(air::element(elements, 37)[2]);
        stamp = air::get16(beacon.bytes, 24) | u64(air::get16(beacon.bytes, 26)) << 16;
    };
    ap.chip.read(0x24810); // clears the beacon counter, which begins with a random value
    ap.run(320);
    EXPECT_EQ((std::vector{3, 2, 1}), csa);
    EXPECT_EQ(dtim[0], dtim[2]);
    EXPECT_EQ(1, dtim[0] + dtim[1]);
    EXPECT_EQ(0u, stamp % 102400);
    EXPECT_GT(kern::now_us(), stamp);
    EXPECT_EQ(3u, ap.chip.read(0x24810));
    EXPECT_EQ(1u << 31, ap.chip.read(0x24654) & 1u << 31) << "the host is told before each";

    ap.chip.state.bands[0].on = false;
    ap.run(300);
    EXPECT_EQ(3u, phone.counted.beacons);
    EXPECT_EQ(0u, ap.chip.read(0x24810));
}

TEST(Air, FramesForSleepingStationsAreBuffered)
{
    ScriptedAp ap;
    Station phone(ap.air, "phone", PHONE);
    startBeacons(ap);
    ap.join(phone);
    ASSERT_TRUE(phone.joined());

    phone.doze();
    ap.run(2);
    for (const char *text : {"one", "two", "three"})
        ap.sendMessage(PHONE, text);
    ap.sendMessage(air::BROADCAST_ADDRESS, "dinner");
    Bytes supper = {air::DATA, air::FROM_DS, 0, 0}; // a group frame that the host sends with its 802.11 header
    for (const Address &address : {air::BROADCAST_ADDRESS, ScriptedAp::OWN, ScriptedAp::OWN})
        air::add(supper, address);
    air::add16(supper, 0);
    air::add(supper, air::toSnapBody(air::buildEthernetFrame(air::BROADCAST_ADDRESS, ScriptedAp::OWN, "supper")));
    ap.sendFrame(supper, 24, ap.chip.state.bsses[0].bmc_wlan_idx);
    ap.run(5);
    EXPECT_EQ(Texts{}, phone.receivedMessages());
    EXPECT_EQ(5u, ap.chip.data->countHeldFrames());
    ap.run(210); // every beacon announces the frames for each station, and every second beacon (DTIM) the group frames
    Texts messages = phone.receivedMessages();
    EXPECT_EQ(2u, std::erase(messages, "dinner") + std::erase(messages, "supper"));
    EXPECT_EQ((Texts{"one", "two", "three"}), messages) << "a poll for each";
    EXPECT_EQ(0u, ap.chip.data->countHeldFrames());

    // U-APSD: a trigger frame releases two buffered frames. The next beacon announces the remaining frame.
    phone.behaviour.uapsd = 0xF;
    chip::Asked::Peer &watch = ap.chip.firmware->asked.stations[ScriptedAp::ENTRY];
    watch.delivers = watch.triggers = 0xF;
    watch.period = 1;
    for (const char *text : {"four", "five", "six"})
        ap.sendMessage(PHONE, text);
    ap.run(102);
    EXPECT_EQ((Texts{"four", "five"}), phone.receivedMessages());
    phone.wake();
    ap.run(2);
    EXPECT_EQ(Texts{"six"}, phone.receivedMessages());

    // U-APSD for one access category: frames of this category follow when the station sends a frame of the category.
    // Frames of other categories wait until a beacon announces them and the station polls.
    phone.behaviour.uapsd = 8;
    watch.delivers = watch.triggers = 1;
    phone.doze();
    ap.run(2);
    ap.sendMessage(PHONE, "seven");
    ap.sendFrame(air::buildEthernetFrame(PHONE, ScriptedAp::OWN, 0x0800, Bytes{0x45, 0xC0, 0, 0}), 0);
    ap.run(2);
    phone.sendMessage(LAPTOP, "and you?");
    ap.run(2);
    EXPECT_EQ(Texts{"seven"}, phone.receivedMessages());
    EXPECT_EQ(1u, ap.chip.data->countHeldFrames());
    ap.run(102);
    EXPECT_EQ(1u, phone.takeReceivedFrames().size());
    phone.wake();
    ap.run(2);

    // Frames that are buffered for a station are dropped when the station is removed.
    phone.doze();
    ap.run(2);
    ap.sendMessage(PHONE, "too late");
    ap.run(2);
    ap.chip.data->dropStationFrames(ScriptedAp::ENTRY);
    ap.run(2);
    EXPECT_EQ(0u, ap.chip.data->countHeldFrames());
    phone.wake();
    ap.run(2);
    EXPECT_EQ(Texts{}, phone.receivedMessages());
    EXPECT_EQ(Texts{}, ap.air.watcher.violations);
}

TEST(Air, WatcherReportsEachRuleViolation)
{
    ScriptedAp ap;
    Station phone(ap.air, "phone", PHONE);
    ap.join(phone);
    const auto complaint = [&](const std::function<void()> &act) {
        act();
        ap.run(2);
        auto &all = ap.air.watcher.violations;
        const std::string first = all.empty() ? "" : all[0].substr(all[0].rfind(": ") + 2);
        all.clear();
        return first;
    };
    EXPECT_EQ("", complaint([&] { ap.sendMessage(PHONE, "hello"); }));
    phone.tuneTo(40);
    EXPECT_EQ("nobody listens there", complaint([&] { ap.sendMessage(PHONE, "hello"); }));
    phone.tuneTo(36);
    const Bytes rates = std::exchange(phone.behaviour.rates_5g, Bytes{48});
    EXPECT_EQ("at a rate that its receiver does not know, mode 1 MCS 0 x1, width 0",
              complaint([&] { ap.sendMessage(PHONE, "hello"); }));
    phone.behaviour.rates_5g = rates;

    phone.pairwise = {.cipher = air::Cipher::Ccmp, .bytes = Bytes(16, 7)};
    EXPECT_EQ("in clear on a protected link", complaint([&] { ap.sendMessage(PHONE, "hello"); }));
    phone.receivedMessages();

    // The chip and the station have the same key, so the station can decrypt the frame. The watcher must report a
    // packet number that is used twice with one key.
    ap.chip.mac->setWtblField(ScriptedAp::ENTRY, 2, 4, 4, 4);
    auto &key = ap.chip.firmware->asked.stations[ScriptedAp::ENTRY].key = {.algorithm = 4, .length = 16};
    key.bytes.fill(7);
    EXPECT_EQ("", complaint([&] { ap.sendMessage(PHONE, "a secret"); }));
    EXPECT_EQ(Texts{"a secret"}, phone.receivedMessages());
    ap.chip.mac->wtbl(ScriptedAp::ENTRY, 9) = 0;
    EXPECT_EQ("its packet number was used before under this key", complaint([&] { ap.sendMessage(PHONE, "again"); }));

    ap.received_frames.clear();
    phone.sendMessage(LAPTOP, "mine");
    ap.run(2);
    EXPECT_EQ(Texts{"mine"}, receivedTexts(ap));
    phone.pairwise.bytes[0]++;
    phone.sendMessage(LAPTOP, "forged");
    phone.pairwise = {};
    ap.chip.mac->setWtblField(ScriptedAp::ENTRY, 0, 26, 1, 1);
    phone.sendMessage(LAPTOP, "in clear");
    ap.run(2);
    ASSERT_EQ(3u, ap.buffers.size());
    EXPECT_EQ(1u << 20, word(ap.buffers[1], 2) & 0xFC0000);
    EXPECT_EQ(1u << 18, word(ap.buffers[2], 2) & 0xFC0000);

    startBeacons(ap);
    phone.tuneTo(40);
    EXPECT_EQ("nobody listens there", complaint([&] { ap.run(110); }));
    phone.doze();
    EXPECT_EQ("", complaint([&] { ap.run(110); })) << "it may not know that its access point went";
}

TEST(Air, WepEncryptionMatchesKnownCiphertext)
{
    const auto bytes = [](const char *text) { return Bytes(text, text + strlen(text)); };
    EXPECT_EQ((Bytes{0xBB, 0xF3, 0x16, 0xE8, 0xD9, 0x40, 0xAF, 0x0A, 0xD3}),
              air::arc4(bytes("Key"), bytes("Plaintext")));
    EXPECT_EQ(0xCBF43926, air::computeCrc32(bytes("123456789")));

    const Bytes sealed = air::wepEncrypt(bytes("challenge"), bytes("12345"), 2, {1, 2, 3});
    EXPECT_EQ(0x80, sealed[3]);
    EXPECT_EQ(bytes("challenge"), air::wepDecrypt(sealed, bytes("12345")));
    EXPECT_EQ(Bytes{}, air::wepDecrypt(sealed, bytes("12346")));
}
