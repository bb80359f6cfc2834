#include "ql_wifi/os/linux/text.h"

#include "ql_wifi/os/linux/memory.h"

#include "platform/kernel/log.h"

#include <algorithm>
#include <cstring>

u8 BtoH(char ch)
{
    if (ch >= '0' && ch <= '9')
        return u8(ch - '0');
    if (ch >= 'A' && ch <= 'F')
        return u8(ch - 'A' + 10);
    if (ch >= 'a' && ch <= 'f')
        return u8(ch - 'a' + 10);
    return NOT_HEX;
}

bool starts_with_hex_digits(const char *text, u32 count)
{
    for (u32 i = 0; i < count; i++)
        if (BtoH(text[i]) == NOT_HEX) // also true for the terminator, so the loop doesn't read behind the text
            return false;
    return true;
}

u32 AtoH(const char *src, u8 *dest, u32 dest_len)
{
    for (u32 i = 0; i < dest_len; i++, src += 2) {
        if (src[0] == 0 || src[1] == 0)
            return i;
        dest[i] = u8((BtoH(src[0]) << 4) + BtoH(src[1]));
    }
    return dest_len;
}

u32 write_hex_text(std::span<const u8> bytes, std::span<char> text)
{
    static constexpr char digits[] = "0123456789abcdef";
    u32 len = 0;
    for (const u8 byte : bytes.first(std::min(bytes.size(), text.size() / 2))) {
        text[len++] = digits[byte >> 4];
        text[len++] = digits[byte & 0xF];
    }
    return len;
}

const char *vsstrchr(const char *text, int ch) { return std::strchr(text, ch); }
const char *os_str_chr(const char *text, int ch) { return std::strchr(text, ch); }
const char *os_str_pbrk(const char *text, const char *set) { return std::strpbrk(text, set); }
const char *os_str_str(const char *text, const char *part) { return std::strstr(text, part); }
u32 os_str_spn(const char *text, const char *set) { return u32(std::strspn(text, set)); }
s32 os_str_tol(const char *text, char **end, u32 base) { return kern::simple_strtol(text, end, base); }

bool VsmpOsCmdDisplayLenCheck(u32 len, u32 offset)
{
    constexpr u32 room = 2047;
    return offset <= room && len <= room - offset;
}

// --- arguments of private commands -----------------------------------------------------------------------------------
u32 parse_number_list(const char *text, std::span<s32> numbers, const char *separators, u32 base)
{
    for (u32 found = 0; found < numbers.size(); found++) {
        char *end = nullptr;
        const s32 number = os_str_tol(text, &end, base);
        if (end == text)
            return found;
        numbers[found] = number;
        if (!*end || !os_str_chr(separators, *end))
            return found + 1;
        text = end + 1;
    }
    return u32(numbers.size());
}

static bool parse_hex_byte(const char *text, u8 *byte)
{
    const u8 high = BtoH(text[0]);
    const u8 low = high == NOT_HEX ? NOT_HEX : BtoH(text[1]);
    *byte = u8(high << 4 | low);
    return low != NOT_HEX;
}

u32 read_hex_bytes(const char *text, std::span<u8> bytes)
{
    u32 num = 0;
    for (; *text; text += 2)
        if (num == bytes.size() || !parse_hex_byte(text, &bytes[num++]))
            return 0;
    return num;
}

const char *parse_colon_bytes(const char *text, std::span<u8> bytes)
{
    for (u32 i = 0; i < bytes.size(); i++, text += 2)
        if ((i && *text++ != ':') || !parse_hex_byte(text, &bytes[i]))
            return nullptr;
    return text;
}

const char *parse_colon_mac(const char *text, u8 *addr)
{
    u8 read[ADDR_LEN];
    const char *rest = parse_colon_bytes(text, read);
    if (rest)
        os_move_mem(addr, read, ADDR_LEN);
    return rest;
}

bool parse_hex_string(const char *text, u32 *value)
{
    u32 read = 0;
    for (; *text; text++) {
        const u8 digit = BtoH(*text);
        if (digit == NOT_HEX)
            return false;
        read = read << 4 | digit;
    }
    *value = read;
    return true;
}
