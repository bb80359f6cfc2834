#include "ql_wifi/os/linux/text.h"

#include <gtest/gtest.h>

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
