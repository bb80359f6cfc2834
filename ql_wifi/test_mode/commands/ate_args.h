// What stands behind the "=" of a test's command.
#pragma once

#include "ql_wifi/embedded/common/commands/cmd_args.h"

// Numbers between separators. Empty items don't count, and what is no number is 0. Answers how many items there are;
// those that don't fit are not stored, and numbers without an item stay as they were.
u32 read_number_list(const char *text, std::span<s32> numbers, u32 base = 10, char separator = ':');

inline const char *text_or_empty(const char *text) { return text ? text : ""; }
inline bool is_null_or_empty(const char *text) { return !text || !*text; }

// "0a:1b:..." with exactly so many bytes.
inline bool parse_hex_bytes(const char *text, std::span<u8> bytes)
{
    const char *rest = text ? parse_colon_bytes(text, bytes) : nullptr;
    return rest && !*rest;
}
// "00a:1bc:..." with three digits each, and exactly so many.
bool parse_3_digit_hex_values(const char *text, std::span<u16> values);
