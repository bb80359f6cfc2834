// Parses and formats text and numbers, for private commands and the profile.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include "platform/kernel/log.h"

#include <array>

constexpr u8 NOT_HEX = 255;

u8 BtoH(char ch); // returns the value of a hexadecimal digit, or NOT_HEX for any other character
// True: the text begins with at least "count" hexadecimal digits.
bool starts_with_hex_digits(const char *text, u32 count);
// Converts pairs of hexadecimal digits to bytes, high digit first. Returns the number of bytes, which is lower than
// dest_len if the text ends early. The caller checks the digits with starts_with_hex_digits.
u32 AtoH(const char *src, u8 *dest, u32 dest_len);
// Writes each byte as two lower-case hexadecimal digits, without a terminator. Leaves out the bytes that don't fit.
// Returns the number of digits.
u32 write_hex_text(std::span<const u8> bytes, std::span<char> text);
const char *vsstrchr(const char *text, int ch); // also finds the terminator; returns null if ch is not in the text
const char *os_str_chr(const char *text, int ch);
const char *os_str_pbrk(const char *text, const char *set);
const char *os_str_str(const char *text, const char *part);
u32 os_str_spn(const char *text, const char *set);
s32 os_str_tol(const char *text, char **end, u32 base);

// Writes a formatted text with its terminator. Cuts off what doesn't fit. Returns the length of the whole text.
template <class... Args>
u32 os_format(std::span<char> out, const char *text, const Args &...args)
{
    const std::array<kern::Arg, sizeof...(args)> list = {kern::Arg(args)...};
    return u32(kern::format(out, text, list));
}

// TRUE: len bytes at this offset fit into the output of a private command, which has 2047 bytes.
int VsmpOsCmdDisplayLenCheck(u32 len, u32 offset);
