// Tests of the firmware model. They write each command packet byte by byte, and no driver runs.
#include "tests/platform/chip/host.h"

#include "platform/chip/firmware.h"
#include "platform/chip/images.h"
#include "platform/chip/mac_tables.h"
#include "ql_wifi/chip/ql5290_images.h"

#include <gtest/gtest.h>

namespace {

using chip::Block;
using chip::Core;
using chip::View;

constexpr u32 kSync = 0x1134;

// An event of the firmware, divided into the fields of its header and the payload.
struct Heard {
    u8 eid, ext, seq, core;
    Block payload;
    u8 status() const { return payload.at(0); }
    u32 result() const { return View(payload).word(4); } // status word in the payload of a generic result
};

struct FirmwareModel : testing::Test {
    Host host;
    chip::Chip &chip = host.chip;
    chip::Firmware &fw = *chip.firmware;
    u8 seq = 0;
    bool may_refuse = false;

    void TearDown() override
    {
        if (!may_refuse) {
            EXPECT_EQ(std::vector<std::string>{}, fw.refusals);
        }
    }

    static Block packet(u8 cid, u8 ext, std::span<const u8> payload, u8 seq, u8 mode = 1, Core core = Core::N9)
    {
        const bool image = cid == 0xEE;
        const u32 size = static_cast<u32>(64 + payload.size());
        Block p(64);
        p.word(0, size | (image ? 0xF8000000 : 0x80000000)).word(4, image ? 0x0300A000 : 0x0200A000);
        p.half(32, size - 32).half(34, image ? 0xF800 : 0x8000).byte(36, cid).byte(37, 0xA0).byte(38, mode);
        p.byte(39, seq).byte(41, ext).byte(42, static_cast<u32>(core)).byte(43, cid == 0xED && seq);
        return p.append(payload);
    }

    void runFor(u64 us) { host.kernel.run(us); }
    void sendCommand(u8 cid, u8 ext, std::span<const u8> payload, Core core = Core::N9)
    {
        fw.receiveFromHost(chip::Down::Command, packet(cid, ext, payload, 0, 1, core));
    }

    std::vector<Heard> receivedMessages()
    {
        std::vector<Heard> events;
        for (const std::vector<u8> &buffer : host.takeReceivedBuffers(Host::RX1)) {
            const View b(buffer);
            const u32 length = b.half(16);
            EXPECT_EQ(16 + length, b.half(0));
            EXPECT_EQ(7, b.byte(3) >> 5) << "an event";
            EXPECT_EQ(b.size(), 16 + length);
            const bool loading = b.byte(20) == 2 || b.byte(20) == 4 || b.byte(20) == 0xEF;
            events.push_back({b.byte(20), loading ? u8{0} : b.byte(24), b.byte(21), loading ? u8{0} : b.byte(27),
                              Block(b.from(loading ? 24 : 28))});
        }
        return events;
    }

    // Sends a command, and returns the event that answers the command.
    Heard sendRequest(u8 cid, u8 ext, std::span<const u8> payload, u8 mode = 1, Core core = Core::N9)
    {
        seq = static_cast<u8>(seq % 15 + 1);
        fw.receiveFromHost(chip::Down::Command, packet(cid, ext, payload, seq, mode, core));
        EXPECT_TRUE(receivedMessages().empty()) << "answered inside the hand-over";
        runFor(100);
        const std::vector<Heard> events = receivedMessages();
        if (events.size() != 1 || events[0].seq != seq) {
            ADD_FAILURE() << "no single answer to " << int(cid) << "/" << int(ext);
            return {0, 0, 0, 0, Block(8)};
        }
        return events[0];
    }

    u8 sendWords(u8 cid, std::initializer_list<u32> values)
    {
        Block payload(4 * values.size());
        std::size_t at = 0;
        for (u32 value : values)
            payload.word(std::exchange(at, at + 4), value);
        return sendRequest(cid, 0, payload, 3).status();
    }

    void sendImageData(View data)
    {
        while (!data.empty()) {
            const std::size_t size = std::min<std::size_t>(4032, data.size());
            fw.receiveFromHost(chip::Down::Download, packet(0xEE, 0, data.first(size), 0, 3));
            data = data.from(size);
        }
    }

    u8 loadPatch(View image)
    {
        EXPECT_EQ(2, sendWords(0x10, {1}));
        EXPECT_EQ(0, sendWords(0x05, {0x80000, u32(image.size() - 30), 0x80000000}));
        sendImageData(image.from(30));
        const u8 status = sendWords(0x07, {});
        EXPECT_EQ(3, sendWords(0x10, {0}));
        return status;
    }

    // Loads the section of an image whose trailer begins at "trailer". Returns the length of the section.
    u32 loadSection(View image, std::size_t data, std::size_t trailer, u32 more_mode)
    {
        const u32 length = image.word(trailer + 32) + 4, features = image.byte(trailer + 5);
        EXPECT_EQ(0, sendWords(0x01, {image.word(trailer), length, 0x80000000 | (features & 7) | more_mode}));
        sendImageData(image.from(data, length));
        return length;
    }

    u8 loadN9(View image)
    {
        const std::size_t ilm = image.size() - 72, dlm = image.size() - 36;
        loadSection(image, loadSection(image, 0, ilm, 8), dlm, 8);
        const u8 status = sendWords(0x02, {1, image.word(ilm)});
        runFor(1000);
        return status;
    }

    u8 loadCr4(View image)
    {
        loadSection(image, 0, image.size() - 36, 0x18);
        const u8 status = sendWords(0x02, {4, 0});
        runFor(10000);
        return status;
    }

    void boot()
    {
        EXPECT_EQ(0, loadPatch(ql5290_rom_patch));
        EXPECT_EQ(0, loadN9(ql5290_fw_n9));
        EXPECT_EQ(0, loadCr4(ql5290_fw_cr4));
        ASSERT_TRUE(fw.running());
    }
};

TEST_F(FirmwareModel, LoadsPatchAndImagesAndReturnsToRom)
{
    for (int opens = 0; opens < 2; opens++) {
        EXPECT_EQ(1u, chip.peek(kSync));
        EXPECT_EQ(0, loadPatch(chip::romPatch(11150)));
        EXPECT_EQ(1, sendWords(0x10, {1})) << "the patch is there";
        EXPECT_EQ(3, sendWords(0x10, {0}));
        EXPECT_EQ(0, loadN9(chip::n9Image(459960)));
        EXPECT_EQ(3u, chip.peek(kSync));
        EXPECT_EQ(0, loadCr4(chip::cr4Image(116516)));
        EXPECT_EQ(7u, chip.peek(kSync));

        const Heard end = sendRequest(0xEF, 0, {}, 3);
        EXPECT_EQ(0xEF, end.eid);
        EXPECT_EQ(0, end.status());
        runFor(10000);
        sendCommand(0xED, 0x17, Block(8)); // the last command for an LED may arrive after the firmware has ended
    }
}

TEST_F(FirmwareModel, DamagedOrUnexpectedImageIsNotStarted)
{
    may_refuse = true;
    Block image = chip::n9Image(6000);
    image[4100] ^= 1;
    EXPECT_EQ(2, loadN9(image));
    EXPECT_EQ(1, sendWords(0x02, {4, 0})) << "CR4 before N9";
    EXPECT_EQ(1u, chip.peek(kSync));
    EXPECT_EQ(0xFEu, sendRequest(0xED, 0x06, Block(4)).result()) << "no firmware yet";

    fw.reset();
    EXPECT_EQ(2, loadPatch(View(chip::romPatch(5000)).first(4999)));
    EXPECT_EQ(0, loadN9(chip::n9Image(6000)));
    EXPECT_EQ(1, sendWords(0x01, {0x100000, 4, 0x80000000})) << "N9 runs already";
    EXPECT_EQ(0, loadCr4(chip::cr4Image(1000)));
    EXPECT_EQ(5u, fw.refusals.size());
}

TEST_F(FirmwareModel, CommandsGetRepliesOrInjectedFaults)
{
    boot();
    const Heard answer = sendRequest(0xED, 0x06, Block(4));
    EXPECT_EQ(0xED, answer.eid);
    EXPECT_EQ(0, answer.ext);
    EXPECT_EQ(8u, answer.payload.size());
    EXPECT_EQ(0x06, answer.payload[0]);
    EXPECT_EQ(0u, answer.result());
    sendCommand(0xED, 0x06, Block(4));
    runFor(1000);
    EXPECT_TRUE(receivedMessages().empty());

    fw.setReplyQuirk(0x06, {.times = 1, .status = 5});
    EXPECT_EQ(5u, sendRequest(0xED, 0x06, Block(4)).result());
    fw.setReplyQuirk(0x06, {.times = 1, .length = 3});
    EXPECT_EQ(3u, sendRequest(0xED, 0x06, Block(4)).payload.size());
    fw.setReplyQuirk(0x06, {.times = 1, .late_us = 5000});
    fw.receiveFromHost(chip::Down::Command, packet(0xED, 0x06, Block(4), 9));
    runFor(4000);
    EXPECT_TRUE(receivedMessages().empty());
    runFor(2000);
    EXPECT_EQ(1u, receivedMessages().size());
    fw.dropNthReply(2);
    sendRequest(0xED, 0x06, Block(4));
    fw.receiveFromHost(chip::Down::Command, packet(0xED, 0x06, Block(4), 9));
    runFor(100000);
    EXPECT_TRUE(receivedMessages().empty());
    EXPECT_EQ(0u, sendRequest(0xED, 0x06, Block(4)).result());
}

TEST_F(FirmwareModel, UnknownOrMalformedCommandIsRefused)
{
    boot();
    may_refuse = true;
    EXPECT_EQ(0xFEu, sendRequest(0xED, 0xF0, Block(4)).result());
    EXPECT_EQ(0xFEu, sendRequest(0xED, 0x06, Block(4), 1, Core::CR4).result()) << "not this processor's";
    EXPECT_EQ(1u, sendRequest(0xED, 0x06, Block(5)).result());
    EXPECT_EQ(3u, fw.refusals.size());

    // A packet whose header contradicts itself is refused without an answer.
    for (std::size_t at : {0, 4, 12, 32, 34, 37, 38, 40, 42, 43, 50}) {
        Block wrong = packet(0xED, 0x06, Block(4), 1);
        wrong[at] ^= 4;
        fw.receiveFromHost(chip::Down::Command, wrong);
    }
    runFor(1000);
    EXPECT_TRUE(receivedMessages().empty());
    EXPECT_EQ(14u, fw.refusals.size());
}

// --- the running firmware ---------------------------------------------------------------------------------

// element() builds an element from its tag, its length, and single bytes as {position, value}. list() builds the
// payload of a command: a header, and a list of elements.
using Bytes = std::initializer_list<std::pair<std::size_t, u32>>;
Block element(u32 tag, u32 length, Bytes bytes = {})
{
    Block e = Block(length).half(0, tag).half(2, length);
    for (const auto &[at, value] : bytes)
        e.byte(at, value);
    return e;
}
Block list(std::initializer_list<u8> header, std::initializer_list<Block> elements)
{
    Block payload(header);
    payload.resize(8);
    payload.half(2, static_cast<u32>(elements.size()));
    for (const Block &e : elements)
        payload.append(e);
    return payload;
}

struct RunningFirmware : FirmwareModel {
    RunningFirmware() { boot(); }

    u32 sendExtCommand(u8 ext, std::span<const u8> payload) { return sendRequest(0xED, ext, payload).result(); }
    u32 configureOwnMac(u8 index, bool open, u8 band = 0)
    {
        return sendExtCommand(0x2A,
                              list({index, 0, 0, 0, 1}, {element(0, 12, {{4, open}, {5, band}, {6, 2}, {11, index}})}));
    }
    u32 configureBss(u8 index, u8 own_mac, bool up)
    {
        return sendExtCommand(
            0x26, list({index, 0, 0, 0, 1}, {element(0, 16, {{5, own_mac}}),
                                             element(1, 28, {{8, up}, {10, 100}, {12, 2}, {18, 1}, {20, 127}})}));
    }
    u32 configureStation(u8 bss, u8 wlan, u8 state)
    {
        return sendExtCommand(0x25,
                              list({bss, wlan, 0, 0, 1, 0}, {element(0, 20, {{8, state}, {9, 1}, {10, 7}, {18, 1}})}));
    }
};

TEST_F(RunningFirmware, RefusesRecordsWithoutTheirInterfaceOrBss)
{
    EXPECT_EQ(0u, configureOwnMac(0, true));
    EXPECT_EQ(0u, configureOwnMac(1, true, 1));
    EXPECT_EQ(0u, configureBss(0, 0, true));
    EXPECT_EQ(0u, configureStation(0, 5, 1));
    EXPECT_TRUE(chip.state.stations[5].connected);
    EXPECT_EQ(7, chip.state.stations[5].aid);
    EXPECT_EQ(1, chip.state.bsses[0].wmm_set);
    EXPECT_EQ(1, chip.state.own_macs[1].band);

    may_refuse = true;
    EXPECT_EQ(1u, configureBss(1, 2, true)) << "own-MAC 2 is not open";
    EXPECT_EQ(1u, configureBss(1, 0, true)) << "own-MAC 0 has a BSS";
    EXPECT_EQ(1u, configureOwnMac(0, false)) << "its BSS is up";
    EXPECT_EQ(1u, configureStation(1, 6, 1)) << "BSS 1 is down";
    EXPECT_EQ(1u, configureStation(0, 128, 1));
    EXPECT_EQ(5u, fw.refusals.size());

    EXPECT_EQ(0u, configureBss(0, 0, false));
    EXPECT_EQ(0u, configureStation(0, 5, 0)) << "leaves after its BSS";
    EXPECT_EQ(0u, configureOwnMac(0, false));
    EXPECT_EQ(0u, configureOwnMac(1, false));
    EXPECT_EQ(5u, fw.refusals.size());
}

TEST_F(RunningFirmware, ReplyEchoesTheRecordEvenIfRefused)
{
    may_refuse = true;
    for (u32 status : {0, 1}) {
        const Block record =
            // If "status" is 1, the record connects the station to a BSS that is down, so the firmware refuses it.
            list({0, 5, 0, 0, 1, 14}, {element(0, 20, {{8, status}})});
        const Heard answer = sendRequest(0xED, 0x25, record, 0);
        EXPECT_EQ(status, answer.result());
        EXPECT_EQ(record, Block(View(answer.payload).from(8)));
    }
}

TEST_F(RunningFirmware, MalformedTagListIsRefused)
{
    may_refuse = true;
    Block miscounted = list({1, 2}, {element(5, 8)});
    miscounted.byte(2, 2);
    const Block lists[] = {
        miscounted,
        list({1, 2}, {element(17, 8)}),                // there is no such tag
        list({1, 2}, {element(5, 12)}),                // tag 5 has another length
        list({1, 2}, {element(5, 8), element(5, 8)}),  // tag 5 occurs twice
        list({1, 2}, {element(5, 8), Block{1, 0, 0}}), // the last element is incomplete
        list({1, 2}, {element(5, 8), Block(4)}),       // an element of length 0
        list({128, 2}, {element(5, 8)}),               // there is no such entry
        list({1, 3}, {}),                              // a read without an element
        list({0, 4}, {element(5, 8)}),                 // clears all entries, but contains an element
    };
    for (const Block &payload : lists)
        EXPECT_EQ(1u, sendExtCommand(0x32, payload));
    EXPECT_EQ(std::size(lists), fw.refusals.size());
}

TEST_F(RunningFirmware, StationRecordWritesTheWtblEntry)
{
    chip::MacTables &mac = *chip.mac;
    const Block generic = element(0, 20,
                                  {{4, 0x02},
                                   {5, 0x11},
                                   {6, 0x22},
                                   {7, 0x33},
                                   {8, 0x44},
                                   {9, 0x55},
                                   {10, 1},
                                   {13, 1},
                                   {16, 0x23},
                                   {17, 1},
                                   {19, 1}});
    const Block key = element(7, 44, {{5, 1}, {7, 4}, {8, 1}, {9, 16}, {12, 0xAB}, {27, 0xCD}});
    EXPECT_EQ(0u, sendExtCommand(0x32, list({3, 1}, {generic, element(1, 12, {{5, 1}, {6, 1}, {7, 1}}),
                                                     element(2, 8, {{4, 1}, {6, 3}, {7, 5}}), element(3, 8, {{6, 1}}),
                                                     element(6, 8, {{4, 1}, {6, 1}}), key,
                                                     element(8, 28, {{4, 2}, {5, 1}, {10, 1}, {11, 7}})})));
    constexpr u32 kWords[] = {0x34C15544, 0x33221102, 0x6123004A, 0x03000000, 0x040001C0, 0x002D0000};
    for (u32 word = 0; word < std::size(kWords); word++)
        EXPECT_EQ(kWords[word], mac.wtbl(3, word)) << word;
    EXPECT_TRUE(chip.state.stations[3].known);
    EXPECT_TRUE(chip.state.stations[3].untranslated);
    EXPECT_EQ(0xCD, fw.asked.stations[3].key.bytes[15]);

    // Writes one word of the entry, with a mask of the bits that stay. Then reads this word, and then the whole entry.
    EXPECT_EQ(0u, sendExtCommand(0x32, list({3, 2}, {element(14, 16, {{4, 1}, {5, 9}, {8, 0xF0}, {12, 0x05}})})));
    const Heard word = sendRequest(0xED, 0x32, list({3, 3}, {element(14, 16, {{4, 1}, {5, 9}})}));
    ASSERT_EQ(44u, word.payload.size());
    EXPECT_EQ(5u, View(word.payload).word(40));
    const Heard dump = sendRequest(0xED, 0x32, list({3, 3}, {element(15, 260)}));
    ASSERT_EQ(288u, dump.payload.size());
    EXPECT_EQ(0x33221102u, View(dump.payload).word(32 + 4));
    for (std::size_t at = 32; at < dump.payload.size(); at++)
        EXPECT_NE(0xCD, dump.payload[at]) << "key bytes stay inside";

    EXPECT_EQ(0u, sendExtCommand(0x32, list({0, 4}, {})));
    EXPECT_EQ(0u, mac.wtbl(3, 1));
    EXPECT_FALSE(chip.state.stations[3].known);
}

// The driver refuses most answers that are longer or shorter than it expects, so the model must send the exact length.
TEST_F(RunningFirmware, EachReplyHasItsExactLength)
{
    struct Row {
        u8 ext;
        std::size_t length;
        Bytes bytes;
        std::size_t answer = 8;
        u8 mode = 1;
    };
    const Row rows[] = {
        {0x01, 24, {}, 24, 0},
        {0x02, 12, {}, 12, 0},
        {0x04, 52, {{4, 2}}},
        {0x04, 52, {{0, 1}, {4, 2}, {11, 0x80}}, 112},
        {0x06, 4, {}},
        {0x07, 32, {{0, 5}, {1, 2}}},
        {0x08, 76, {{0, 6}, {1, 6}}},
        {0x09, 0, {}, 28, 0},
        {0x0E, 24, {}, 44, 0},
        {0x0E, 24, {}, 32, 1},
        {0x11, 912, {}},
        {0x12, 20, {}},
        {0x1B, 4, {}},
        {0x1C, 8, {}, 4, 0},
        {0x21, 912, {}},
        {0x23, 16, {}},
        {0x27, 4, {}},
        {0x28, 12, {}},
        {0x2C, 4, {}, 8, 0},
        {0x30, 8, {}, 36, 0},
        {0x36, 20, {}, 20},
        {0x37, 288, {}, 288},
        {0x38, 40, {}, 40},
        {0x3A, 4, {}},
        {0x3C, 104, {{0, 1}}, 8, 0},
        {0x3C, 104, {{0, 2}}, 12, 0},
        {0x3C, 104, {{0, 4}, {4, 2}}, 24, 0},
        {0x3C, 104, {{0, 5}, {5, 3}}, 20, 0},
        {0x3D, 16, {{1, 12}}, 8, 0},
        {0x3E, 12, {{0, 2}}},
        {0x40, 4, {{0, 1}}, 8, 0},
        {0x40, 4, {{0, 78}}, 84, 0},
        {0x43, 8, {}},
        {0x45, 260, {{1, 63}}, 256, 0},
        {0x45, 260, {{1, 63}}},
        {0x46, 4, {}},
        {0x47, 8, {}},
        {0x49, 528, {}},
        {0x4A, 68, {}, 68},
        {0x4B, 100, {}, 100},
        {0x4D, 4, {}},
        {0x4E, 76, {{0, 6}, {1, 6}}},
        {0x4F, 4, {}, 8, 0},
        {0x55, 4, {{0, 1}}, 864, 0},
        {0x57, 68, {}, 68},
        {0x59, 268, {}, 268, 0},
        {0x60, 228, {}, 228, 0},
        {0x61, 4, {}, 4, 0},
        {0x77, 24, {}},
        {0x79, 4, {}},
    };
    for (const Row &row : rows) {
        Block payload(row.length);
        for (const auto &[at, value] : row.bytes)
            payload.byte(at, value);
        const Heard answer = sendRequest(0xED, row.ext, payload, row.mode);
        EXPECT_EQ(row.answer, answer.payload.size()) << std::hex << int(row.ext);
        if (answer.ext == 0) {
            EXPECT_EQ(0u, answer.result()) << std::hex << int(row.ext);
        }
    }
}

// A station's entry in the chip's table contains rates of 12 bits each, from word 6 on: the MCS from bit 0, the mode
// from bit 6, and the number of streams minus 1 from bit 9.
TEST_F(RunningFirmware, ChoosesRatesThatTheStationAnnounced)
{
    const auto rates = [&] { return chip.mac->wtbl(5, 6) & 0xFFFFFF; };
    const auto update = [&](const Block &e) { EXPECT_EQ(0u, sendExtCommand(0x25, list({0, 5, 0, 0, 1, 0}, {e}))); };
    const Block vht =
        element(1, 52, {{16, 3}, {21, 0xE}, {23, 0xFF}, {24, 0xFF}, {28, 0xFF}, {29, 3}, {30, 0xFF}, {48, 2}});
    update(vht);
    EXPECT_EQ(0x04804Cu, rates()) << "54 and 48 Mb/s without the capabilities of HT and VHT";
    update(element(9, 8, {}));
    update(element(10, 12, {}));
    update(vht);
    EXPECT_EQ(0x306307u, rates()) << "two streams, MCS 7 and then 6";
    update(element(3, 24, {{4, 1}, {8, 1}, {9, 2}, {10, 0}}));
    EXPECT_EQ(0x108109u, rates()) << "it told that it receives one stream";
    update(element(3, 24, {{4, 3}, {8, 1}, {10, 7}}));
    EXPECT_EQ(0x04C04Cu, rates()) << "54 Mb/s, fixed";
    update(element(3, 24, {{4, 4}, {8, 2}, {10, 15}}));
    EXPECT_EQ(0x28E28Fu, rates()) << "fixed, with slower ones behind it";
}

TEST_F(RunningFirmware, StoresChannelEdcaAndBandSettings)
{
    Block channel(76);
    channel.byte(0, 36).byte(1, 42).byte(2, 2).byte(3, 4).byte(4, 4).byte(5, 9).byte(6, 1).byte(16, 3).byte(20, 0x2A);
    EXPECT_EQ(0u, sendExtCommand(0x08, channel));
    EXPECT_EQ(42, chip.state.bands[1].central_channel);
    EXPECT_TRUE(chip.state.bands[1].scanning);
    EXPECT_EQ(0x2A, fw.asked.bands[1].channel.limits[0]);
    EXPECT_EQ(0u, sendExtCommand(0x4E, channel.byte(1, 38)));
    EXPECT_EQ(42, chip.state.bands[1].central_channel) << "the path follows no visit";

    // A command changes only the EDCA parameters that its mask marks.
    EXPECT_EQ(0u,
              sendExtCommand(
                  0x27, Block(12).byte(0, 1).byte(4, 5).byte(5, 0xF).byte(6, 3).byte(7, 4).half(8, 10).half(10, 94)));
    EXPECT_EQ(0u, sendExtCommand(0x27, Block(12).byte(0, 1).byte(4, 5).byte(5, 8).byte(6, 9).half(10, 50)));
    const Heard queue = sendRequest(0xED, 0x3C, Block(104).half(0, 4).byte(4, 1).word(8, 5), 0);
    EXPECT_EQ(5, queue.payload[8]);
    EXPECT_EQ(Block({3, 4, 10, 0, 50, 0}), Block(View(queue.payload).from(10)));

    EXPECT_EQ(0u, sendExtCommand(0x45, Block(260).byte(0, 1).byte(1, 1).byte(4, 2).byte(5, 3).byte(6, 1)));
    const Heard bands = sendRequest(0xED, 0x45, Block(260).byte(1, 2).byte(4, 2).byte(5, 4).byte(8, 2).byte(9, 3), 0);
    const View told(bands.payload);
    EXPECT_EQ((std::vector<u32>{0x0201, 0x000402, 0x010302}),
              (std::vector<u32>{told.half(0), told.word(4) & 0xFFFFFF, told.word(8) & 0xFFFFFF}));

    may_refuse = true;
    EXPECT_EQ(1u, sendExtCommand(0x08, channel.byte(1, 0)));
    EXPECT_EQ(1u, sendExtCommand(0x27, Block(20).byte(0, 1))) << "two entries, counted as one";
    EXPECT_EQ(1u, sendExtCommand(0x45, Block(260).byte(1, 1).byte(4, 8)));
}

TEST_F(RunningFirmware, TestModeSettingsApplyToOneBand)
{
    const auto turn = [&](u8 function, u8 selector, bool on, u8 band) {
        sendCommand(0xED, 0x3D, Block(16).byte(0, 1).byte(1, function).byte(4, selector).byte(5, on).byte(6, band));
    };
    const std::vector<u8> data_frame(60, 0x08); // a data frame; no station has its addresses
    const auto heard_on = [&](u8 band) {        // returns the received buffers: frames and reports of RX vectors
        chip.data->receiveFromAir(1, data_frame, {.band = band, .in_band = -40, .frequency = 0x123, .snr = 0x55});
        runFor(10);
        return host.takeReceivedBuffers();
    };
    turn(3, 0, true, 1); // band 1 also receives frames for other devices
    EXPECT_EQ(0u, heard_on(0).size());
    EXPECT_EQ(1u, heard_on(1).size());
    turn(1, 2, false, 1);
    EXPECT_EQ(0u, heard_on(1).size());
    turn(1, 6, true, 1);
    const auto reported = heard_on(1);
    ASSERT_EQ(2u, reported.size());
    EXPECT_EQ(0xD8u, word(reported[1], 3 + 2) >> 16 & 0xFF);
    EXPECT_EQ(0x55u << 24 | 0x123u << 7, word(reported[1], 3 + 4) & 0xFF07FF80);
    turn(1, 6, false, 1);
    turn(1, 4, true, 1);
    EXPECT_EQ(1u, heard_on(1).size());

    turn(1, 1, false, 0);
    host.queueTxFrame(0, makeTestFrame(60), 7);
    host.startTxRing(0);
    runFor(1000);
    EXPECT_EQ(1u, chip.data->countHeldFrames());
    turn(1, 1, true, 0);
    runFor(1000);
    EXPECT_EQ(1u, chip.data->sent.size());

    const auto radiates = [&] { return fw.asked.bands[1].test.tone * 2 + fw.asked.bands[1].test.carrier; };
    sendExtCommand(0x04, Block(52).byte(0, 1).word(4, 3).word(20, 1));
    EXPECT_EQ(2, radiates());
    sendExtCommand(0x04, Block(52).byte(0, 1).word(4, 5).byte(14, 1));
    sendExtCommand(0x04, Block(52).byte(0, 1).word(4, 4).word(8, 1));
    EXPECT_EQ(1, radiates());
    sendExtCommand(0x04, Block(52).byte(0, 1).word(4, 6).word(8, 1));
    EXPECT_EQ(0, radiates());

    fw.captured = {0x11223344};
    sendExtCommand(0x04, Block(52).byte(0, 1).word(4, 12));
    runFor(300);
    const auto events = this->receivedMessages();
    ASSERT_EQ(1u, events.size());
    EXPECT_EQ(0x04, events[0].ext);
    EXPECT_EQ(Block(32).word(0, 12).word(4, 24).word(8, 0x11223344), events[0].payload);
}

TEST_F(RunningFirmware, RepeaterClientsHaveTheirOwnAddresses)
{
    const chip::Address proxy{2, 3, 4, 5, 6, 7}, root{2, 0, 0, 0, 0, 9};
    const auto place = [&](u8 number, const chip::Address &address) {
        return sendExtCommand(
            0x48, Block(20).byte(0, 1).byte(10, 1).byte(11, 1).byte(12, number).overwriteBytes(14, address));
    };
    EXPECT_EQ(0u, sendExtCommand(0x45, Block(260).byte(0, 1).byte(1, 1).byte(4, 4).byte(5, 3).byte(6, 1)));
    EXPECT_EQ(0u, place(6, proxy));
    EXPECT_EQ(0u, place(7, root));
    EXPECT_TRUE(chip.state.own_macs[0x23].active);
    EXPECT_EQ(1, chip.state.own_macs[0x23].band);
    EXPECT_EQ(0x23u, chip.data->ownMacIndexOf(proxy));
    EXPECT_EQ(chip::NO_OWN_MAC, chip.data->ownMacIndexOf(root));

    chip.write(0x21460, 7u << 24 | 1u << 16);
    runFor(10);
    EXPECT_EQ(0x00000002u, chip.read(0x2145C));
    EXPECT_EQ(0x0900u, chip.read(0x21460) & 0x1FFFF);

    EXPECT_EQ(0u, place(6, {}));
    EXPECT_FALSE(chip.state.own_macs[0x23].active);
    may_refuse = true;
    EXPECT_EQ(1u, place(64, proxy));
}

TEST_F(RunningFirmware, CalibrationResultsComeInOrderAndAreRestored)
{
    // requests the calibration results of all items in groups 0 and 2
    EXPECT_EQ(0u, sendExtCommand(0x76, Block{0x05, 0, 0x1F, 0}));
    runFor(10000);
    std::vector<std::pair<u8, std::size_t>> results;
    for (const Heard &event : receivedMessages()) {
        results.emplace_back(event.ext, event.payload.size());
        EXPECT_EQ(1, event.payload[0]);
    }
    EXPECT_EQ((std::vector<std::pair<u8, std::size_t>>{
                  {0x62, 224}, {0x63, 1300}, {0x64, 1300}, {0x66, 1352}, {0x66, 1352}, {0x65, 868}}),
              results);

    Block channel = Block(268).half(4, 5210).byte(6, 42).byte(7, 2);
    const Heard found = sendRequest(0xED, 0x59, channel, 0);
    EXPECT_EQ((std::pair{2, 1}), (std::pair{int(found.payload[6]), int(found.payload[9])})) << "width, valid";
    Block back(found.payload);
    back.byte(0, 1).byte(9, 0);
    EXPECT_EQ(1, sendRequest(0xED, 0x59, back, 0).payload[9]);
    EXPECT_EQ(found.payload, sendRequest(0xED, 0x59, channel, 0).payload);
    EXPECT_EQ(268u, sendRequest(0xED, 0x59, channel.byte(0, 1).byte(9, 1), 0).payload.size()) << "calibrates by itself";
    may_refuse = true;
    sendRequest(0xED, 0x59, channel.byte(9, 0), 0);
    EXPECT_EQ(1u, fw.refusals.size()) << "zeros are no calibration";
}

TEST_F(RunningFirmware, BeamformingReadsAreAnsweredByReports)
{
    sendCommand(0xED, 0x1E, Block(24).byte(0, 8).byte(1, 4).half(2, 0x120).byte(4, 0x77));
    sendCommand(0xED, 0x1E, Block(8).byte(0, 7).byte(1, 4).half(6, 0x120));
    runFor(1000);
    const std::vector<Heard> events = receivedMessages();
    ASSERT_EQ(1u, events.size());
    EXPECT_EQ(0x35, events[0].ext);
    EXPECT_EQ(0, events[0].seq);
    ASSERT_EQ(28u, events[0].payload.size());
    const View report(events[0].payload);
    EXPECT_EQ((std::vector<u32>{17, 0x120, 0x77}), (std::vector<u32>{report.byte(0), report.half(2), report.byte(8)}));

    sendCommand(0xED, 0x40, Block(6).word(0, 8).byte(4, 2).byte(5, 4));
    const Heard thresholds = sendRequest(0xED, 0x40, Block(4).word(0, 9), 0);
    EXPECT_EQ(Block({4, 0, 0, 0, 2, 4}), Block(View(thresholds.payload).from(0, 6)));
}

TEST_F(RunningFirmware, ReportsTemperatureAndEndOfCsaCountdown)
{
    EXPECT_EQ(0u, sendExtCommand(0x23, Block(16).byte(0, 1).byte(1, 90).byte(8, 1).byte(9, 110)));
    for (s32 degrees : {80, 95, 96, 120})
        fw.changeTemperature(degrees);
    std::vector<Heard> events = receivedMessages();
    ASSERT_EQ(2u, events.size());
    EXPECT_EQ(Block({1, 95, 0}), events[0].payload);
    EXPECT_EQ(Block({1, 120, 2}), events[1].payload);

    configureOwnMac(0, true);
    configureBss(0, 0, true);
    Block beacon = Block(528).byte(1, 1).half(6, 60).half(8, 100).half(10, 50).byte(524, 5);
    EXPECT_EQ(0u, sendExtCommand(0x49, beacon));
    EXPECT_EQ(1u, std::exchange(chip.violations, {}).size()) << "no template";
    EXPECT_EQ(0u, sendExtCommand(0x49, beacon.word(12, 18u << 26).byte(12 + 50, 5).byte(12 + 60, 37)));
    EXPECT_EQ(std::vector<std::string>{}, chip.violations);
    EXPECT_TRUE(chip.state.bsses[0].beacon);
    runFor(4 * 102400);
    EXPECT_TRUE(receivedMessages().empty());
    runFor(2 * 102400);
    events = receivedMessages();
    ASSERT_EQ(1u, events.size());
    EXPECT_EQ(0x4F, events[0].ext);
    EXPECT_EQ(Block({0, 0}), events[0].payload);
}

TEST_F(RunningFirmware, BlockAckSuggestionIsRateLimited)
{
    const auto suggestions = [&] { return receivedMessages().size(); };
    fw.suggestBlockAckIfDue(5, 0);
    EXPECT_EQ(0u, suggestions()) << "nobody wants it";
    sendCommand(0xED, 0x51, Block(8).byte(0, 1).word(4, 1000), Core::CR4);
    for (int frame = 0; frame < 10; frame++)
        fw.suggestBlockAckIfDue(5, 0);
    EXPECT_EQ(1u, suggestions());
    runFor(1000000);
    fw.suggestBlockAckIfDue(5, 0);
    EXPECT_EQ(1u, suggestions());
}

TEST_F(RunningFirmware, DebugProbeReadsThroughTheRegisterWindow)
{
    chip.pokeAt(0x020A7004, 0x1234);
    // moves the register window to the address, and returns the register number at which the address can now be
    // accessed
    const auto at = [&](u32 address) {
        chip.write(0x2500, address);
        return 0x40000 + address - chip.read(0x2500);
    };
    const u32 before = chip.read(at(0x8206C064));
    chip.write(at(0x8206C06C), 0x020A7004);
    chip.write(at(0x8206C068), 0x1003);
    runFor(100);
    EXPECT_EQ((before + 1) % 16, chip.read(at(0x8206C064)) % 16);
    EXPECT_EQ(0x1234u, chip.read(at(0x8206C06C)));
}
} // namespace
