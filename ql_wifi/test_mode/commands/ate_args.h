// Parsers for the values of test-mode commands: lists of numbers, and hexadecimal bytes.
#pragma once

#include "ql_wifi/os/linux/text.h"

// Reads a list of numbers such as "3:7:7:9" into "numbers". Empty items are skipped, and an item that is no number
// becomes 0. Returns how many items the text has. Surplus items are counted, but not stored. If the text has too few
// items, the last elements of "numbers" don't change.
u32 parse_and_count_numbers(const char *text, std::span<s32> numbers, u32 base = 10, char separator = ':');

inline const char *text_or_empty(const char *text) { return text ? text : ""; }
inline bool is_null_or_empty(const char *text) { return !text || !*text; }

// Reads "0a:1b:...". Returns true if the text has exactly as many bytes as "bytes".
inline bool parse_exact_colon_bytes(const char *text, std::span<u8> bytes)
{
    const char *rest = text ? parse_colon_bytes(text, bytes) : nullptr;
    return rest && !*rest;
}
// Reads "00a:1bc:...", with three digits for each value. Returns true if the text has exactly as many values as
// "values".
bool parse_3_digit_hex_values(const char *text, std::span<u16> values);
