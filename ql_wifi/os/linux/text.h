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

// --- arguments of private commands (the text after "=") --------------------------------------------------------------
// Returns the number at the beginning of the text. Returns 0 if the text is null or does not begin with a number.
inline s32 parse_number(const char *text, u32 base = 10) { return text ? os_str_tol(text, nullptr, base) : 0; }

// Reads numbers that are separated by one of the separators. A "-" directly behind a separator makes the next number
// negative. Returns how many numbers were read. Reading stops at the first text that is no number, and when `numbers`
// is full.
u32 parse_number_list(const char *text, std::span<s32> numbers, const char *separators = "-", u32 base = 10);

// Reads pairs of hexadecimal digits up to the end of the text, and returns the number of bytes read. Returns 0 if the
// text is empty, has an odd number of digits, contains another character, or is too long for `bytes`. The contents of
// `bytes` are undefined then.
u32 read_hex_bytes(const char *text, std::span<u8> bytes);

// Reads bytes from a text like "0a:1b:...", with two digits each, until `bytes` is full. Returns the text behind the
// last byte. Returns null if the text has another form; the contents of `bytes` are undefined then.
const char *parse_colon_bytes(const char *text, std::span<u8> bytes);

// Reads a MAC address like "aa:bb:cc:dd:ee:ff". Returns the text behind the address. Returns null and stores nothing if
// the text does not begin with an address.
const char *parse_colon_mac(const char *text, u8 *addr);

// Reads a hexadecimal number. If it has more than eight digits, the last eight count. An empty text is read as 0.
// Returns false and stores nothing if the text contains any other character.
bool parse_hex_string(const char *text, u32 *value);

// Writes a formatted text with its terminator. Cuts off what doesn't fit. Returns the length of the whole text.
template <class... Args>
u32 os_format(std::span<char> out, const char *text, const Args &...args)
{
    const std::array<kern::Arg, sizeof...(args)> list = {kern::Arg(args)...};
    return u32(kern::format(out, text, list));
}

// True: len bytes at this offset fit into the output of a private command, which has 2047 bytes.
bool VsmpOsCmdDisplayLenCheck(u32 len, u32 offset);
