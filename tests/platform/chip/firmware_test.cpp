// The firmware's side of the wire, driven with packets written byte by byte.
#include "platform/chip/firmware.h"

#include "platform/chip/images.h"
#include "tests/platform/chip/fake_chip.h"

#include <gtest/gtest.h>

namespace {

using chip::Block;
using chip::Core;
using chip::View;

constexpr u32 kSync = 0x1134;

// An event as it arrived, cut up by its own length.
struct Heard {
    u8 eid, ext, seq, core;
    Block payload;
    u8 status() const { return payload.at(0); }
    u32 result() const { return View(payload).word(4); } // of a generic result
};

struct FirmwareSide : testing::Test {
    bool fresh = (chip::fake = {}, true);
    chip::Chip chip;
    chip::Firmware &fw = *(chip.firmware = std::make_unique<chip::Firmware>(chip));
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

    void time(u64 us) { chip::fake.run(chip, us); }
    void tell(u8 cid, u8 ext, std::span<const u8> payload, Core core = Core::N9)
    {
        fw.fromHost(chip::Down::Command, packet(cid, ext, payload, 0, 1, core));
    }

    std::vector<Heard> heard()
    {
        std::vector<Heard> events;
        for (const std::vector<u8> &buffer : std::exchange(chip::fake.up, {})) {
            const View b(buffer);
            const u32 length = b.half(16);
            EXPECT_EQ(b.word(0), 0xE0000000 | (16 + length));
            EXPECT_EQ(b.size(), 16 + length);
            const bool loading = b.byte(20) == 2 || b.byte(20) == 4 || b.byte(20) == 0xEF;
            events.push_back({b.byte(20), loading ? u8{0} : b.byte(24), b.byte(21), loading ? u8{0} : b.byte(27),
                              Block(b.from(loading ? 24 : 28))});
        }
        return events;
    }

    // A command with its answer.
    Heard ask(u8 cid, u8 ext, std::span<const u8> payload, u8 mode = 1, Core core = Core::N9)
    {
        seq = static_cast<u8>(seq % 15 + 1);
        fw.fromHost(chip::Down::Command, packet(cid, ext, payload, seq, mode, core));
        EXPECT_TRUE(chip::fake.up.empty()) << "answered inside the hand-over";
        time(100);
        const std::vector<Heard> events = heard();
        if (events.size() != 1 || events[0].seq != seq) {
            ADD_FAILURE() << "no single answer to " << int(cid) << "/" << int(ext);
            return {0, 0, 0, 0, Block(8)};
        }
        return events[0];
    }

    u8 words(u8 cid, std::initializer_list<u32> values)
    {
        Block payload(4 * values.size());
        std::size_t at = 0;
        for (u32 value : values)
            payload.word(std::exchange(at, at + 4), value);
        return ask(cid, 0, payload, 3).status();
    }

    void pieces(View data)
    {
        while (!data.empty()) {
            const std::size_t size = std::min<std::size_t>(4032, data.size());
            fw.fromHost(chip::Down::Download, packet(0xEE, 0, data.first(size), 0, 3));
            data = data.from(size);
        }
    }

    u8 loadPatch(View image)
    {
        EXPECT_EQ(2, words(0x10, {1}));
        EXPECT_EQ(0, words(0x05, {0x80000, u32(image.size() - 30), 0x80000000}));
        pieces(image.from(30));
        const u8 status = words(0x07, {});
        EXPECT_EQ(3, words(0x10, {0}));
        return status;
    }

    // The section whose trailer begins at `trailer`; its length.
    u32 loadSection(View image, std::size_t data, std::size_t trailer, u32 more_mode)
    {
        const u32 length = image.word(trailer + 32) + 4, features = image.byte(trailer + 5);
        EXPECT_EQ(0, words(0x01, {image.word(trailer), length, 0x80000000 | (features & 7) | more_mode}));
        pieces(image.from(data, length));
        return length;
    }

    u8 loadN9(View image)
    {
        const std::size_t ilm = image.size() - 72, dlm = image.size() - 36;
        loadSection(image, loadSection(image, 0, ilm, 8), dlm, 8);
        const u8 status = words(0x02, {1, image.word(ilm)});
        time(1000);
        return status;
    }

    u8 loadCr4(View image)
    {
        loadSection(image, 0, image.size() - 36, 0x18);
        const u8 status = words(0x02, {4, 0});
        time(10000);
        return status;
    }

    void boot()
    {
        EXPECT_EQ(0, loadN9(chip::n9Image(6000)));
        EXPECT_EQ(0, loadCr4(chip::cr4Image(1000)));
        ASSERT_TRUE(fw.running());
    }
};

TEST_F(FirmwareSide, LoadsPatchAndBothImagesAndComesBackToRom)
{
    for (int opens = 0; opens < 2; opens++) {
        EXPECT_EQ(1u, chip.peek(kSync));
        EXPECT_EQ(0, loadPatch(chip::romPatch(11150)));
        EXPECT_EQ(1, words(0x10, {1})) << "the patch is there";
        EXPECT_EQ(3, words(0x10, {0}));
        EXPECT_EQ(0, loadN9(chip::n9Image(459960)));
        EXPECT_EQ(3u, chip.peek(kSync));
        EXPECT_EQ(0, loadCr4(chip::cr4Image(116516)));
        EXPECT_EQ(7u, chip.peek(kSync));

        const Heard end = ask(0xEF, 0, {}, 3);
        EXPECT_EQ(0xEF, end.eid);
        EXPECT_EQ(0, end.status());
        time(10000);
        tell(0xED, 0x17, Block(8)); // the LED's last state, too late
    }
}

TEST_F(FirmwareSide, StartsNothingThatArrivedDamagedOrInTheWrongState)
{
    may_refuse = true;
    Block image = chip::n9Image(6000);
    image[4100] ^= 1;
    EXPECT_EQ(2, loadN9(image));
    EXPECT_EQ(1, words(0x02, {4, 0})) << "CR4 before N9";
    EXPECT_EQ(1u, chip.peek(kSync));
    EXPECT_EQ(0xFEu, ask(0xED, 0x06, Block(4)).result()) << "no firmware yet";

    fw.reset();
    EXPECT_EQ(2, loadPatch(View(chip::romPatch(5000)).first(4999)));
    EXPECT_EQ(0, loadN9(chip::n9Image(6000)));
    EXPECT_EQ(1, words(0x01, {0x100000, 4, 0x80000000})) << "N9 runs already";
    EXPECT_EQ(0, loadCr4(chip::cr4Image(1000)));
    EXPECT_EQ(5u, fw.refusals.size());
}

TEST_F(FirmwareSide, AnswersWhoWaitsAndTreatsCommandsAsATestWants)
{
    boot();
    const Heard answer = ask(0xED, 0x06, Block(4));
    EXPECT_EQ(0xED, answer.eid);
    EXPECT_EQ(0, answer.ext);
    EXPECT_EQ(Block({0x06, 0, 0, 0, 0, 0, 0, 0}), answer.payload);
    tell(0xED, 0x06, Block(4));
    time(1000);
    EXPECT_TRUE(heard().empty());

    fw.treat(0x06, {.times = 1, .status = 5});
    EXPECT_EQ(5u, ask(0xED, 0x06, Block(4)).result());
    fw.treat(0x06, {.times = 1, .length = 3});
    EXPECT_EQ(3u, ask(0xED, 0x06, Block(4)).payload.size());
    fw.treat(0x06, {.times = 1, .late_us = 5000});
    fw.fromHost(chip::Down::Command, packet(0xED, 0x06, Block(4), 9));
    time(4000);
    EXPECT_TRUE(heard().empty());
    time(2000);
    EXPECT_EQ(1u, heard().size());
    fw.muteNth(2);
    ask(0xED, 0x06, Block(4));
    fw.fromHost(chip::Down::Command, packet(0xED, 0x06, Block(4), 9));
    time(100000);
    EXPECT_TRUE(heard().empty());
    EXPECT_EQ(0u, ask(0xED, 0x06, Block(4)).result());
}

TEST_F(FirmwareSide, RefusesWhatItDoesNotKnow)
{
    boot();
    may_refuse = true;
    EXPECT_EQ(0xFEu, ask(0xED, 0xF0, Block(4)).result());
    EXPECT_EQ(0xFEu, ask(0xED, 0x06, Block(4), 1, Core::CR4).result()) << "not this processor's";
    EXPECT_EQ(1u, ask(0xED, 0x06, Block(5)).result());
    EXPECT_EQ(3u, fw.refusals.size());

    // A header that disagrees with its packet is not even answered.
    for (std::size_t at : {0, 4, 12, 32, 34, 37, 38, 40, 42, 43, 50}) {
        Block wrong = packet(0xED, 0x06, Block(4), 1);
        wrong[at] ^= 4;
        fw.fromHost(chip::Down::Command, wrong);
    }
    time(1000);
    EXPECT_TRUE(heard().empty());
    EXPECT_EQ(14u, fw.refusals.size());
}

} // namespace
