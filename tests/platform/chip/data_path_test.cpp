#include "tests/platform/chip/host.h"

#include "platform/chip/firmware.h"
#include "platform/chip/mac_tables.h"

#include <gtest/gtest.h>

#include <numeric>
#include <set>

namespace {

constexpr u32 TX_FREE = 6;

std::vector<u16> returnedTokens(const std::vector<std::vector<u8>> &buffers)
{
    std::vector<u16> all;
    for (const auto &b : buffers)
        if (word(b, 0) >> 29 == TX_FREE) {
            const u32 n = word(b, 0) >> 16 & 0x7F;
            EXPECT_EQ(8 + 2 * n, b.size());
            EXPECT_EQ(b.size(), word(b, 0) & 0xFFFF);
            for (u32 i = 0; i < n; i++)
                all.push_back(u16(b[8 + 2 * i] | b[9 + 2 * i] << 8));
        }
    return all;
}

// Returns a data frame from a station to the distribution system: 802.11 header, LLC/SNAP header and payload.
std::vector<u8> makeStationData(const chip::Address &bssid, const chip::Address &station, u16 type, std::size_t payload)
{
    std::vector<u8> f(34 + payload, 0x5A);
    f[0] = 0x88, f[1] = 0x01, f[2] = f[3] = 0;
    std::copy(bssid.begin(), bssid.end(), f.begin() + 4);
    std::copy(station.begin(), station.end(), f.begin() + 10);
    std::fill_n(f.begin() + 16, 6, u8(0x66));
    f[22] = 0x30, f[23] = 0x12;
    f[24] = 5, f[25] = 0;
    const u8 snap[8] = {0xAA, 0xAA, 3, 0, 0, 0, u8(type >> 8), u8(type)};
    std::copy_n(snap, 8, f.begin() + 26);
    return f;
}

const chip::Address BSSID{0, 1, 2, 3, 4, 5}, STATION{0x10, 1, 2, 3, 4, 5};

void addStation(Host &host)
{
    host.chip.state.own_macs[1] = {.active = true, .address = BSSID};
    host.chip.state.stations[9] = {.known = true, .address = STATION, .bss = 0, .own_mac = 1};
}

} // namespace

TEST(ChipDataPath, SentFramesAreCompleteAndTokensReturnOnce)
{
    Host host;
    std::vector<std::vector<u8>> frames;
    std::vector<u16> expected(200);
    std::iota(expected.begin(), expected.end(), u16(100));
    for (u16 i = 0; i < 200; i++) {
        frames.push_back(makeTestFrame(15 + 11 * i, u8(i)));
        host.queueTxFrame(0, frames.back(), expected[i]);
    }
    host.startTxRing(0);
    host.kernel.run(20);
    EXPECT_TRUE(returnedTokens(host.takeReceivedBuffers()).empty());
    host.kernel.run(2'000);

    ASSERT_EQ(200u, host.chip.data->sent.size());
    for (u32 i = 0; i < 200; i++)
        ASSERT_EQ(frames[i], host.chip.data->sent[i].frame);
    const auto events = host.takeReceivedBuffers();
    std::vector<u16> returned = returnedTokens(events);
    EXPECT_NE(expected, returned) << "in no order";
    std::sort(returned.begin(), returned.end());
    EXPECT_EQ(expected, returned);
    EXPECT_GE(7u, events.size()) << "many tokens share an event";
    EXPECT_EQ(std::vector<std::string>{}, host.chip.violations);
}

TEST(ChipDataPath, HeaderPaddingIsRemovedBeforeSending)
{
    Host host;
    std::vector<u8> padded(26 + 2 + 100, 0x77);
    std::iota(padded.begin(), padded.begin() + 28, u8(1));
    Host::Slot slot = Host::makeTxSlot(padded, 3, 26);
    slot.txd[0] |= 5u << 26;
    slot.txd[1] |= 1u << 17 | 9;
    slot.txd[2] = 1u << 31;
    slot.txd[5] = 1u << 10 | 0x2A; // requests a TX status report
    slot.txd[6] = 0x4B << 16;
    slot.txp[0] |= 4;
    host.fillTxSlot(1, slot, padded, 3);
    host.startTxRing(1);
    host.kernel.run(2'000);

    ASSERT_EQ(1u, host.chip.data->sent.size());
    const auto &sent = host.chip.data->sent[0];
    std::vector<u8> expected = padded;
    expected.erase(expected.begin() + 26, expected.begin() + 28);
    EXPECT_EQ(expected, sent.frame);
    EXPECT_TRUE(sent.station == 9 && sent.band == 1 && sent.queue == 5 && sent.management && !sent.ethernet);
    EXPECT_EQ(0x4Bu, sent.rate >> 16);

    const auto up = host.takeReceivedBuffers();
    ASSERT_EQ(2u, up.size());
    EXPECT_EQ(32u | 1u << 16, word(up[0], 0) & 0xE01FFFFF) << "the status report";
    EXPECT_EQ(0x2A, up[0][7]);
    EXPECT_EQ(9, up[0][15]);
}

TEST(ChipDataPath, InvalidTxDescriptorIsReported)
{
    using Slot = Host::Slot;
    const struct {
        const char *why;
        void (*spoil)(Slot &);
        bool returned = true;
    } CASES[] = {
        {"there is no such token", [](Slot &s) { s.txp[3] = 0x10; }, false},
        {"TXP byte 6 must be 0", [](Slot &s) { s.txp[6] = 1; }},
        {"TXP buffers 1 to 5 must be 0", [](Slot &s) { s.txp[31] = 1; }},
        {"TXP buffers 1 to 5 must be 0", [](Slot &s) { s.txp[34] = 1; }},
        {"a TXP names one buffer", [](Slot &s) { s.txp[7] = 2; }},
        {"unknown flags in the TXP", [](Slot &s) { s.txp[0] = 2; }},
        {"descriptor and TXP disagree on the kind of frame", [](Slot &s) { s.txp[0] = 1; }},
        {"the descriptor's byte count is not that of descriptor and frame", [](Slot &s) { s.txd[0]++; }},
        {"the descriptor names a station above 127", [](Slot &s) { s.txd[1] |= 128; }},
        {"the frame's buffer is not mapped any more", [](Slot &s) { s.txp[11] = 0; }},
        {"the bytes behind the TXP are not the frame's first ones", [](Slot &s) { s.txp[8]++; }},
    };
    Host host;
    const std::vector<u8> frame = makeTestFrame(100);
    for (const auto &c : CASES) {
        Slot slot = Host::makeTxSlot(frame, 5);
        c.spoil(slot);
        host.fillTxSlot(0, slot, frame, 5);
        host.startTxRing(0);
        host.kernel.run(2'000);
        ASSERT_FALSE(host.chip.violations.empty()) << c.why;
        EXPECT_NE(std::string::npos, host.chip.violations.back().find(c.why)) << host.chip.violations.back();
        EXPECT_EQ(c.returned ? 1u : 0u, returnedTokens(host.takeReceivedBuffers()).size()) << c.why;
    }
    EXPECT_TRUE(host.chip.data->sent.empty());

    host.chip.data->hold_tokens = true;
    host.queueTxFrame(0, frame, 5);
    host.queueTxFrame(0, frame, 5);
    host.startTxRing(0);
    host.kernel.run(2'000);
    EXPECT_NE(std::string::npos, host.chip.violations.back().find("still holds this token"));
    host.chip.data->hold_tokens = false;
    host.chip.data->scheduleSending();
    host.kernel.run(2'000);
    EXPECT_EQ(std::vector<u16>{5}, returnedTokens(host.takeReceivedBuffers()));

    Slot slot = Host::makeTxSlot(frame, 5); // the chip reports this frame, but sends it all the same
    slot.txd[0] |= 20u << 26;
    host.fillTxSlot(0, slot, frame, 5);
    host.startTxRing(0);
    host.kernel.run(2'000);
    EXPECT_EQ("token 5: queue 20 belongs to the other band's ring", host.chip.violations.back());
    EXPECT_EQ(2u, host.chip.data->sent.size());
}

TEST(ChipDataPath, FramesWaitWhileTxGateOrDmaIsOff)
{
    Host host;
    host.chip.data->token_ring = chip::Up::Rx1;
    host.chip.write(0x20D00, 0x0F0F000F); // stops the best-effort queue of the first WMM set
    std::vector<u8> voice = makeTestFrame(60);
    voice[12] = 0x08, voice[13] = 0x00, voice[15] = 0xE0;
    host.queueTxFrame(0, makeTestFrame(60), 1);
    host.queueTxFrame(0, voice, 2);
    host.startTxRing(0);
    host.kernel.run(5'000);
    EXPECT_EQ(std::vector<u16>{2}, returnedTokens(host.takeReceivedBuffers(Host::RX1)));

    host.chip.write(0x4208, 4);
    host.chip.write(0x20D00, 0x0F0F0F0F);
    host.kernel.run(5'000);
    EXPECT_EQ(1u, host.chip.data->countHeldFrames());
    host.chip.write(0x4208, 5);
    host.kernel.run(5'000);
    EXPECT_EQ(std::vector<u16>{1}, returnedTokens(host.takeReceivedBuffers(Host::RX1)));
}

// The host sets the primary channel a little later than the firmware switches the channel. Frames that waited for the
// end of an off-channel period are sent in between. The chip model therefore reports a wrong channel only after a grace
// period.
TEST(ChipDataPath, FrameOnWrongChannelIsReportedAfterGracePeriod)
{
    Host host;
    chip::Band &band = host.chip.state.bands[0];
    band.control_channel = 6;
    band.scanning = true;
    const std::vector<u8> frame = makeTestFrame(100);
    const auto queueTxFrame = [&](u16 token) {
        host.queueTxFrame(0, frame, token), host.startTxRing(0), host.kernel.run(2'000);
    };
    queueTxFrame(1);
    EXPECT_TRUE(host.chip.data->sent.empty());
    band.scanning = false;
    band.tuned_at = host.chip.now();
    host.chip.data->scheduleSending();
    host.kernel.run(2'000);
    EXPECT_EQ(1u, host.chip.data->sent.size());
    EXPECT_EQ(std::vector<std::string>{}, host.chip.violations);

    host.kernel.run(20'000);
    queueTxFrame(2);
    EXPECT_EQ(1u, host.chip.violations.size());
}

TEST(ChipDataPath, SentFrameUpdatesTheStationsCounters)
{
    Host host;
    addStation(host);
    host.chip.mac->setWtblField(9, 2, 4, 4, 4); // the station has a key
    host.chip.state.bands[0].control_channel = 6;
    host.kernel.run(20'000);
    std::vector<u8> frame = makeTestFrame(1000);
    std::copy(STATION.begin(), STATION.end(), frame.begin());
    host.queueTxFrame(0, frame, 1);
    host.queueTxFrame(0, frame, 2);
    host.startTxRing(0);
    host.kernel.run(2'000);
    ASSERT_EQ(2u, host.chip.data->sent.size());
    EXPECT_EQ(9, host.chip.data->sent[1].station);
    EXPECT_EQ(1, host.chip.data->sent[1].sequence);
    EXPECT_EQ(2u, host.chip.read(0x30000 + 256 * 9 + 4 * 9));
    EXPECT_EQ(2u, host.chip.read(0x30000 + 256 * 9 + 4 * 16));
    EXPECT_NE(0u, host.chip.read(0x24848));
    EXPECT_EQ(1u, host.chip.violations.size()) << "the primary channel was not set, told once";
}

TEST(ChipDataPath, RemovedCardDropsItsQueuedTxFrames)
{
    Host host;
    u32 received_count = 0;
    host.chip.data->onAir = [&](const chip::Sent &, std::span<const u8>) {
        if (++received_count == 3)
            host.chip.vanish();
    };
    for (u16 i = 0; i < 9; i++)
        host.queueTxFrame(0, makeTestFrame(60), i);
    host.startTxRing(0);
    host.kernel.run(5'000);
    EXPECT_EQ(3u, received_count);
    EXPECT_EQ(0u, host.chip.data->countHeldFrames());
    EXPECT_TRUE(host.takeReceivedBuffers().empty());
}

TEST(ChipDataPath, DataOfAKnownStationIsTranslatedToEthernet)
{
    Host host;
    const std::vector<u8> data = makeStationData(BSSID, STATION, 0x0800, 50);
    host.chip.state.own_macs[1] = {.active = true, .address = BSSID};
    host.chip.data->receiveFromAir(1, data); // the chip has no entry for the station yet
    addStation(host);
    host.chip.data->receiveFromAir(2, data);
    host.chip.data->receiveFromAir(1, makeStationData(BSSID, STATION, 0x888E, 50));

    const auto up = host.takeReceivedBuffers();
    ASSERT_EQ(4u, up.size());
    EXPECT_EQ(data, Received(up[0]).frame);
    EXPECT_EQ(255u | 5u << 8, word(up[0], 2) & 0xFFF);
    EXPECT_EQ(1u, word(up[0], 1) >> 26) << "its own-MAC";

    for (u32 i = 1; i < 3; i++) {
        const Received it(up[i]);
        EXPECT_EQ(1u, word(up[i], 1) >> 23 & 1);
        EXPECT_EQ(9u, word(up[i], 2) & 0xFF);
        EXPECT_EQ(0x0188u, word(it.header, 0) & 0xFFFF);
        EXPECT_EQ(0x1230u + 0x10 * (i - 1), word(it.header, 2) & 0xFFFF) << "each frame counts on";
        std::vector<u8> expected(6, 0x66);
        expected.insert(expected.end(), STATION.begin(), STATION.end());
        expected.insert(expected.end(), {0x08, 0x00});
        expected.insert(expected.end(), 50, 0x5A);
        EXPECT_EQ(expected, it.frame);
    }
    EXPECT_EQ(0u, word(up[3], 1) >> 23 & 1) << "EAPOL keeps its header";
    EXPECT_EQ(9u, word(up[3], 2) & 0xFF);

    host.chip.write(0x20C70, 0x191); // switches the reports of RX vectors on
    host.chip.data->receiveFromAir(1, data);
    const auto both = host.takeReceivedBuffers();
    ASSERT_EQ(2u, both.size());
    EXPECT_EQ(48u | 1u << 16 | 1u << 29, word(both[1], 0) & 0xE01FFFFF);
}

// The optional groups of an RX descriptor vary, so that the driver can't rely on any of them.
TEST(ChipDataPath, OptionalRxDescriptorGroupsVary)
{
    Host host;
    addStation(host);
    host.chip.data->receiveFromAir(100, makeStationData(BSSID, STATION, 0x0800, 50),
                                   {.mode = 4, .mcs = 9, .streams = 2, .bandwidth = 2, .short_gi = true});
    u32 with_16 = 0, with_8 = 0, padded = 0, without_vector = 0;
    for (const auto &buffer : host.takeReceivedBuffers()) {
        const Received it(buffer);
        EXPECT_NE(0, std::memcmp(STATION.data(), &it.header[2], 6)) << "only frames with four addresses tell it here";
        with_16 += it.groups & 1;
        with_8 += it.groups >> 1 & 1;
        padded += it.pad;
        if (it.vector.empty()) {
            without_vector++;
            continue;
        }
        EXPECT_EQ(0x94009u, word(it.vector, 0) & 0x9F3FF);
        EXPECT_EQ(1u, word(it.vector, 1) >> 27 & 3);
        EXPECT_EQ(120, it.vector[12]);
    }
    for (const u32 count : {with_16, with_8, padded})
        EXPECT_NEAR(50, count, 20);
    EXPECT_NEAR(12, without_vector, 6);
}

TEST(ChipDataPath, AmsduIsReceivedAsSubframes)
{
    Host host;
    addStation(host);
    std::vector<u8> frame = makeStationData(BSSID, STATION, 0, 0);
    frame.resize(26);
    frame[24] |= 0x80;
    for (u8 i = 0; i < 3; i++) {
        std::vector<u8> part(14 + 8 + 10 + i, i);
        part[12] = 0, part[13] = u8(part.size() - 14);
        const u8 snap[8] = {0xAA, 0xAA, 3, 0, 0, 0, 0x08, 0x06};
        std::copy_n(snap, 8, part.begin() + 14);
        if (i < 2)
            part.resize((part.size() + 3) / 4 * 4);
        frame.insert(frame.end(), part.begin(), part.end());
    }
    host.chip.data->receiveFromAir(1, frame);
    const auto up = host.takeReceivedBuffers();
    ASSERT_EQ(3u, up.size());
    for (u32 i = 0; i < 3; i++) {
        EXPECT_EQ(14 + 10 + i, Received(up[i]).frame.size());
        EXPECT_EQ(3 - i, word(up[i], 1) >> 24 & 3) << "first 3, middle 2, last 1";
    }
}

// The root access point has two entries in the chip's station table. Entry 9 has the pairwise key. Entry 4 belongs to
// the BSS and has the group key. The descriptor of a group frame contains either index.
TEST(ChipDataPath, GroupFramesOfTheRootApNeedItsGroupKey)
{
    constexpr u32 CIPHER_ERRORS = 1u << 18 | 1u << 20;
    Host host;
    const chip::Address root{2, 0, 0, 0, 0, 9};
    const air::Key pairwise{air::Cipher::Ccmp, 0, air::Bytes(16, 1)}, group{air::Cipher::Ccmp, 1, air::Bytes(16, 2)};
    host.chip.state.own_macs[17] = {.active = true, .address = BSSID};
    host.chip.state.bsses[3] = {.active = true, .own_mac = 17, .bmc_wlan_idx = 4, .bssid = root};
    for (const u8 entry : {u8{4}, u8{9}}) {
        host.chip.state.stations[entry] = {.known = true, .address = root, .own_mac = entry == 4 ? u8{14} : u8{17}};
        chip::Asked::Key &key = host.chip.firmware->asked.stations[entry].key;
        key = {.algorithm = 4, .length = 16};
        key.bytes.fill(entry == 4 ? 2 : 1);
        host.chip.mac->setWtblField(entry, 0, 26, 1, 1);
    }
    std::vector<u8> frame = makeStationData({0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}, root, 0x0800, 50);
    frame[1] = 0x42;
    host.chip.data->receiveFromAir(10, frame, {.key = &group});
    std::set<u32> senders;
    for (const auto &buffer : host.takeReceivedBuffers()) {
        senders.insert(word(buffer, 2) & 0xFF);
        EXPECT_EQ(0u, word(buffer, 2) & CIPHER_ERRORS);
    }
    EXPECT_EQ((std::set{4u, 9u}), senders);
    host.chip.data->receiveFromAir(1, frame, {.key = &pairwise});
    frame[1] = 0x02;
    host.chip.data->receiveFromAir(1, frame);
    const auto up = host.takeReceivedBuffers();
    ASSERT_EQ(2u, up.size());
    EXPECT_NE(0u, word(up[0], 2) & CIPHER_ERRORS);
    EXPECT_NE(0u, word(up[1], 2) & CIPHER_ERRORS) << "in clear";
}
