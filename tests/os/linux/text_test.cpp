#include "ql_wifi/os/linux/text.h"

#include <gtest/gtest.h>
#include <vector>

// Addresses and keys come as text from profiles and commands. A text that is too short must not be read past its end.
TEST(Text, HexConversionStopsAtTheEndOfTheText)
{
    u8 bytes[4] = {9, 9, 9, 9};
    EXPECT_EQ(2u, AtoH("0a1B", bytes, 2));
    EXPECT_EQ(0x0A, bytes[0]);
    EXPECT_EQ(0x1B, bytes[1]);

    EXPECT_EQ(1u, AtoH("ffe", bytes, 4));
    EXPECT_EQ(9, bytes[2]);
    EXPECT_EQ(NOT_HEX, BtoH('g'));
}

TEST(Text, NumbersParseAsTheKernelDoes)
{
    struct {
        const char *text;
        u32 base;
        s32 value;
        const char *rest;
    } cases[] = {
        {"36; 6", 10, 36, "; 6"},  {" 6", 10, 0, " 6"},  {"+6", 10, 0, "+6"}, {"-5", 10, -5, ""}, {"--5", 10, 0, "-5"},
        {"4294967297", 10, 1, ""}, {"0x1F", 16, 31, ""}, {"0x", 16, 0, "x"},  {"010", 0, 8, ""},
    };
    for (auto &c : cases) {
        char *end = nullptr;
        EXPECT_EQ(c.value, os_str_tol(c.text, &end, c.base)) << c.text;
        EXPECT_STREQ(c.rest, end) << c.text;
    }
}

TEST(Text, CommandArgumentsAreParsed)
{
    using Numbers = std::vector<s32>;
    using Bytes = std::vector<u8>;
    const auto numbers = [](const char *text, const char *separators = "-") {
        Numbers read(4);
        read.resize(parse_number_list(text, read, separators));
        return read;
    };
    EXPECT_EQ((Numbers{1, 2, 33, 0}), numbers("1-2-33-0-9"));
    EXPECT_EQ((Numbers{1, -2}), numbers("1--2"));
    EXPECT_EQ((Numbers{1, 2}), numbers("1-2:3"));
    EXPECT_EQ((Numbers{1, 2, 3}), numbers("1-2:3", ":-"));
    EXPECT_EQ((Numbers{1}), numbers("1-x"));
    EXPECT_EQ(Numbers{}, numbers(""));

    const auto bytes = [](const char *text) {
        Bytes read(3);
        read.resize(read_hex_bytes(text, read));
        return read;
    };
    EXPECT_EQ((Bytes{0x0A, 0xFF}), bytes("0aFF"));
    for (const char *wrong : {"", "0", "0a0", "0g", "0a0b0c0d", "0a:0b"})
        EXPECT_EQ(Bytes{}, bytes(wrong)) << wrong;

    u8 addr[6] = {};
    EXPECT_STREQ("-5", parse_colon_mac("02:11:22:33:44:fF-5", addr));
    EXPECT_EQ(0xFF, addr[5]);
    for (const char *wrong : {"", "02-11-22-33-44-55", "02:11:22:33:44:5", "02:11:22:33:44", "2:11:22:33:44:55"})
        EXPECT_EQ(nullptr, parse_colon_mac(wrong, addr)) << wrong;
    EXPECT_EQ(2, addr[0]);

    u32 value = 7;
    EXPECT_FALSE(parse_hex_string("0x12", &value));
    EXPECT_EQ(7u, value);
    EXPECT_TRUE(parse_hex_string("91A2b3C4d", &value));
    EXPECT_EQ(0x1A2B3C4Du, value);
    EXPECT_TRUE(parse_hex_string("", &value));
    EXPECT_EQ(0u, value);
}
