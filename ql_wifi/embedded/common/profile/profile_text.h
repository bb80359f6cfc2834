// Profile text consists of lines "key=value" below a "Default" marker. These functions find and change keys, and split
// the values of keys and of private commands.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

constexpr u32 PROFILE_TEXT_SIZE = 16384; // bytes, with the terminator
constexpr u32 PROFILE_LINE_MAX = 2047;   // characters; the rest of a longer line is ignored
constexpr u32 PROFILE_VALUE_SIZE = PROFILE_LINE_MAX + 1;

// The name of a numbered key. Each "%d" of a format such as "Key%dStr%d" is replaced by a number.
struct KEY_NAME {
    char text[40];
    explicit KEY_NAME(const char *format, u32 first, u32 second = 0);
    operator const char *() const { return text; }
};

enum : u8 { KEEP_SPACES = 0, TRIM = 1 }; // TRIM: spaces in front of a value are skipped. Tabs are always skipped

// Returns a position in front of the first key, or null without a "Default" marker.
const char *VSMPFindSection(const char *text);
bool has_default_marker(const char *text);

// Copies the value of a key to "dest" and returns true. A value that is too long is cut. If the key is absent, returns
// false and leaves "dest" unchanged.
bool VSMPGetKeyParameter(const char *key, char *dest, u32 size, const char *text, u8 trim);
// Like VSMPGetKeyParameter, for a key that is on several lines. Each call reads the next line behind *offset and
// advances *offset, which begins with 0.
bool VSMPGetKeyParameterWithOffset(const char *key, char *dest, u16 *offset, u32 size, const char *text, u8 trim);

// Changes a text in a buffer of PROFILE_TEXT_SIZE bytes: removes the key's first line, and appends the new line. False:
// the text is unchanged, because it has no "Default" marker, or because the new line doesn't fit.
bool VSMPSetKeyParameter(const char *key, const char *value, u32 value_size, char *text);
// Like VSMPSetKeyParameter, but keeps existing lines of the key, and needs no "Default" marker.
bool VSMPAddKeyParameter(const char *key, const char *value, u32 value_size, char *text);
// Replaces the value in the key's first line, which is the one that counts, or appends a line. Returns false and leaves
// the text unchanged if the value doesn't fit.
bool replace_key_value(const char *key, const char *value, char *text);
bool profile_has_key(const char *key, const char *text);
void remove_key_lines(const char *key, char *text);

// Returns the next token of a text, or null. The position is in a variable of the whole driver, so finish one text
// before you begin another.
char *rstrtok(char *text, const char *set); // text: null continues the last text
extern char *__rstrtok;
int delimitcnt(const char *text, const char *set);

// Splits a text into all its tokens at once, so that each token may be split further. Returns the number of tokens.
// Tokens that don't fit into "tokens" are only counted.
u32 split_text(char *text, const char *set, std::span<char *> tokens);
void trim_end(char *text); // removes spaces, tabs and carriage returns at the end of the text
template <class Char>
Char *skip_blanks(Char *text) // skips spaces and tabs at the beginning
{
    while (*text == ' ' || *text == '\t')
        text++;
    return text;
}

const char *vsstrstr(const char *text, const char *pattern);
bool vsstrcasecmp(const char *a, const char *b); // returns true if the texts are equal, ignoring case
bool vsinet_aton(const char *text, u32 *addr);   // returns true for a valid IPv4 address, stored in network byte order

// Parses a MAC address like "aa:bb:cc:dd:ee:ff", with any separators. Returns false and stores nothing if the text
// doesn't have 17 characters, or if a digit is not hexadecimal.
bool parse_mac(const char *text, u8 *addr);
// Like parse_mac(), but also returns false for 00:00:00:00:00:00 and for a group address. A group address is stored
// nevertheless.
bool parse_unicast_mac(const char *text, u8 *addr);
constexpr u32 MAC_TEXT_LEN = 17;
