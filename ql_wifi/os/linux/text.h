// Text and number helpers of the command and profile readers.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include "platform/kernel/log.h"

#include <array>

constexpr u8 NOT_HEX = 255;

u8 BtoH(char ch); // one hexadecimal digit, NOT_HEX for anything else
bool starts_with_hex_digits(const char *text,
                            u32 count);            // true: the text begins with at least "count" hexadecimal digits
u32 AtoH(const char *src, u8 *dest, u32 dest_len); // high digit first; bytes written, fewer when the text ends early.
                                                   // The caller checks the text with starts_with_hex_digits
// Writes two lower-case digits for each byte, as long as both fit, and no terminator. Returns the number of digits.
u32 write_hex_text(std::span<const u8> bytes, std::span<char> text);
const char *vsstrchr(const char *text, int ch); // up to and including the terminator; null when absent
const char *os_str_chr(const char *text, int ch);
const char *os_str_pbrk(const char *text, const char *set);
const char *os_str_str(const char *text, const char *part);
u32 os_str_spn(const char *text, const char *set);
s32 os_str_tol(const char *text, char **end, u32 base);

// What does not fit is cut off, always terminated. Returns the length of the whole text.
template <class... Args>
u32 os_format(std::span<char> out, const char *text, const Args &...args)
{
    const std::array<kern::Arg, sizeof...(args)> list = {kern::Arg(args)...};
    return u32(kern::format(out, text, list));
}

int VsmpOsCmdDisplayLenCheck(u32 len, u32 offset); // TRUE: fits into a private command's output from there on
