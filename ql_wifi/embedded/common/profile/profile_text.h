// Profile text: lines of key=value behind a "Default" marker. Also the functions that cut up their values, and those of
// private commands.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

constexpr u32 PROFILE_TEXT_SIZE = 16384; // with its terminator
constexpr u32 PROFILE_LINE_MAX = 2047;   // characters of a line that are read
constexpr u32 PROFILE_VALUE_SIZE = PROFILE_LINE_MAX + 1;

// The name of a numbered key: "Key%dStr%d" with its numbers in place.
struct KEY_NAME {
    char text[40];
    explicit KEY_NAME(const char *format, u32 first, u32 second = 0);
    operator const char *() const { return text; }
};

enum : u8 { KEEP_SPACES = 0, TRIM = 1 }; // in front of a value; tabs are always skipped

const char *VSMPFindSection(const char *text); // where keys begin; null without a marker
bool has_default_marker(const char *text);

// 1: found. A longer value is cut to the buffer, and an absent key leaves it as it is.
int VSMPGetKeyParameter(const char *key, char *dest, u32 size, const char *text, u8 trim);
// The same for a key on several lines: the next one from *offset on, 0 to begin with.
int VSMPGetKeyParameterWithOffset(const char *key, char *dest, u16 *offset, u32 size, const char *text, u8 trim);

// The text lies in a buffer of PROFILE_TEXT_SIZE. 0, and it is as it was: no marker, or the line doesn't fit.
int VSMPSetKeyParameter(const char *key, const char *value, u32 value_size, char *text); // for the key's first line
int VSMPAddKeyParameter(const char *key, const char *value, u32 value_size, char *text); // beside any other
void remove_first_key_line(const char *key, char *text);                                 // its first line

// Tokens, with one cursor for the whole driver: finish one text before another is begun.
char *rstrtok(char *text, const char *set); // null goes on with the last text
extern char *__rstrtok;
int delimitcnt(const char *text, const char *set);

// All tokens of a text at once, so that each may be cut up further. Answers how many there are; those that don't fit
// are only counted.
u32 split_tokens(char *text, const char *set, std::span<char *> tokens);
void trim_end(char *text); // of blanks, tabs and carriage returns
template <class Char>
Char *skip_blanks(Char *text) // and tabs, in front
{
    while (*text == ' ' || *text == '\t')
        text++;
    return text;
}

const char *vsstrstr(const char *text, const char *pattern);
int vsstrcasecmp(const char *a, const char *b); // 1: equal but for the case of letters
int vsinet_aton(const char *text, u32 *addr);   // 1: an IPv4 address, stored in network order

// "aa:bb:cc:dd:ee:ff", with any separators. False, and nothing is stored: not 17 characters, or no digits.
bool parse_mac(const char *text, u8 *addr);
bool parse_unicast_mac(const char *text, u8 *addr); // false also for 00:00:00:00:00:00 and a group address (stored)
constexpr u32 MAC_TEXT_LEN = 17;
