/*
 * Checks the text formatter, the assembly of log lines and the seeded random bytes of the kernel
 * model. The formatter tests call format() directly with a list of Arg values and need no Kernel.
 * The other tests create one first, because log_write() and random_bytes() work on the state of
 * the living Kernel: its log, clock and seed.
 */
#include "platform/kernel/log.h"
#include "platform/kernel/sched.h"
#include "platform/kernel/world.h"

#include <gtest/gtest.h>

using namespace kern;

// Wraps each argument in an Arg, which keeps its type and size. The length check holds only for
// results shorter than the buffer, since format() returns the full length even when it cuts the
// text.
template <class... Args>
static std::string format_to_string(const char *format_text, Args... args)
{
    const std::vector<Arg> list{Arg(args)...};
    char out[256];
    const std::size_t length = format(out, format_text, list);
    EXPECT_EQ(length, strlen(out));
    return out;
}

// The driver's format strings were written for another word size and are used unchanged. Their length modifiers may
// therefore be wrong.
TEST(LogFormat, ArgumentsPrintByTheirOwnTypeAndSize)
{
    // The argument's size decides, not the modifier: -5 under %u wraps at 32 bits to 4294967291,
    // and below, an int under %lx gives eight digits while a 64-bit value under plain %x gives all
    // sixteen.
    EXPECT_EQ("-5 4294967291 -1", format_to_string("%d %u %ld", -5, -5, s64(-1)));
    EXPECT_EQ("-1 255 65535 -1", format_to_string("%d %d %d %ld", 0xFFFFFFFFu, u8(255), u16(65535), ~0ul));
    EXPECT_EQ("ff fffb ffffffff 1122334455667788",
              format_to_string("%02x %x %lx %x", s8(-1), s16(-5), -1, 0x1122334455667788ull));
    EXPECT_EQ("00FF|0XAB|017", format_to_string("%04X|%#X|%#o", 0xFFu, 0xAB, 15));
    // With %5.3d the precision first makes "042", then the width pads it with spaces to five
    // characters.
    EXPECT_EQ("[   42][42   ][00042][  042][+42]",
              format_to_string("[%5d][%-5d][%05d][%5.3d][%+d]", 42, 42, 42, 42, 42));
    EXPECT_EQ("[-0042][ab   ][   ab][a]", format_to_string("[%05d][%-*s][%*s][%.1s]", -42, 5, "ab", 5, "ab", "ab"));
    EXPECT_EQ("(null) 100% A 7",
              format_to_string("%s %d%% %c %zu", static_cast<const char *>(nullptr), 100, 'A', sizeof(char[7])));
    EXPECT_EQ("00000000000012ab (null)", format_to_string("%p %p", reinterpret_cast<void *>(0x12AB), nullptr));
    constexpr u8 address[] = {0x00, 0x0C, 0x43, 0xAB, 0xCD, 0xEF};
    EXPECT_EQ("(00:0c:43:ab:cd:ef)", format_to_string("(%pM)", address));
    EXPECT_EQ("00:0C:43:AB:CD:EF 00-0C-43-AB-CD-EF", format_to_string("%pMU %pMD", address, address));
    // A conversion without an argument prints a marker instead of reading past the list, and an
    // unknown conversion is copied as it stands.
    EXPECT_EQ("(missing) %q", format_to_string("%d %q"));
    EXPECT_NE(std::string::npos, format_to_string("%pS", &simple_strtol).find("simple_strtol"));
}

TEST(LogFormat, ShortBufferIsTerminatedAndFullLengthReturned)
{
    // Six bytes with the terminator, of which format() gets four: three characters and a zero fit,
    // and out[4] shows that nothing is written beyond them.
    char out[] = "xxxxx";
    EXPECT_EQ(8u, format({out, 4}, "abc%d", std::vector{Arg(12345)}));
    EXPECT_STREQ("abc", out);
    EXPECT_EQ('x', out[4]);
    // An empty buffer is allowed and only measures the length.
    EXPECT_EQ(3u, format({}, "abc", {}));
}

TEST(Log, LineInPiecesKeepsTheLevelOfItsFirstPiece)
{
    std::string console;
    Kernel kernel({.console = [&](std::string_view piece) { console += piece; }});

    log_write(0x10, 3, "rates:", {});
    // Lets time pass between the pieces, so that the later check can tell the time of the first
    // piece from the present.
    kernel.run(5000);
    log_write(0x20, 1, " 6", {});
    log_write(0x20, 1, " 9\nnext", {});
    // The console gets each piece at once, but the log gains an entry only when a newline ends the
    // line, so "next" is not counted yet.
    EXPECT_EQ("rates: 6 9\nnext", console);
    ASSERT_EQ(1u, kernel.log.size());
    EXPECT_EQ("rates: 6 9", kernel.log[0].text);
    EXPECT_EQ(0x10u, kernel.log[0].category);
    EXPECT_EQ(3, kernel.log[0].level);
    EXPECT_LT(kernel.log[0].at_us, now_us());

    // Completes the pending "next" to a line of 3005 characters, which must be stored uncut.
    const std::string longer(3000, 'y');
    log_write(0x20, 1, " %s\n", std::vector{Arg(longer.c_str())});
    EXPECT_TRUE(kernel.logged("next " + longer));
    EXPECT_EQ(2u, kernel.log.size());
}

TEST(RandomBytes, SameSeedRepeatsBytesAndSeedZeroIsRandom)
{
    // Draws 100 bytes in two calls, 3 and then 97, from a new Kernel each time. With "dice", a
    // prandom_u32() in between must not disturb the sequence.
    const auto draw = [](u64 seed, bool dice) {
        Kernel kernel({.seed = seed});
        std::array<u8, 100> bytes;
        random_bytes(std::span(bytes).first(3));
        if (dice)
            prandom_u32();
        random_bytes(std::span(bytes).subspan(3));
        return bytes;
    };
    const auto a = draw(7, false);
    EXPECT_EQ(a, draw(7, true));
    EXPECT_NE(draw(7, false), draw(8, false));
    // Seed 0 gives different bytes for each Kernel, so a test that needs repeatable bytes must set
    // another seed.
    EXPECT_NE(draw(0, false), draw(0, false));

    // The first and the second block have the same bytes as in another implementation of the cipher.
    EXPECT_EQ((std::array<u8, 4>{0xF1, 0x9E, 0xE3, 0xB9}), (std::array<u8, 4>{a[0], a[1], a[2], a[3]}));
    // Blocks are 64 bytes long, so index 64 starts the second. In the first check, a[3] already
    // comes from the second call, which shows that the stream continues across calls.
    EXPECT_EQ((std::array<u8, 4>{0x7F, 0x05, 0xF0, 0x73}), (std::array<u8, 4>{a[64], a[65], a[66], a[67]}));
}
