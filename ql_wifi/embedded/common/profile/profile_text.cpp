#include "ql_wifi/embedded/common/profile/profile_text.h"

#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"

#include <algorithm>
#include <charconv>
#include <cstring>

KEY_NAME::KEY_NAME(const char *format, u32 first, u32 second)
{
    char *to = text;
    char *const end = text + sizeof text - 1;
    while (*format && to < end) {
        if (format[0] != '%' || format[1] != 'd') {
            *to++ = *format++;
            continue;
        }
        to = std::to_chars(to, end, first).ptr;
        first = second;
        format += 2;
    }
    *to = 0;
}

// --- finding lines ---------------------------------------------------------------------------------------------
static const char *line_end(const char *line) { return line + std::strcspn(line, "\n"); }

const char *VSMPFindSection(const char *text)
{
    const char *marker = std::strstr(text, "Default");
    return marker ? marker + 1 : nullptr;
}

static bool is_key_line(const char *line) { return line[0] != '#' && line[std::strcspn(line, "=\n")] == '='; }

// True: the text has a "Default" marker. The driver reads only the keys below it. If the first "Default" in the text is
// part of a key or value, such as "DefaultKeyID=1", no key may stand above it. A passphrase must not stand only in the
// lines that the driver ignores: the network would be open.
bool has_default_marker(const char *text)
{
    const char *marker = std::strstr(text, "Default");
    if (!marker)
        return false;
    bool is_key = false, has_key_above = false, ignores_passphrase = false;
    for (const char *line = text; line <= marker; line = line_end(line) + 1) { // the last line contains the marker
        has_key_above |= is_key;
        is_key = is_key_line(line);
        ignores_passphrase |= std::strncmp(line, "WPAPSK", 6) == 0;
    }
    return !(is_key && has_key_above) && (!ignores_passphrase || std::strstr(marker, "\nWPAPSK"));
}

// Returns the first line behind "from" that contains this key, or null.
static const char *find_key_line(const char *key, const char *from)
{
    const std::size_t len = std::strlen(key);
    for (const char *end = std::strchr(from, '\n'); end; end = std::strchr(end + 1, '\n'))
        if (std::strncmp(end + 1, key, len) == 0 && end[1 + len] == '=')
            return end + 1;
    return nullptr;
}

static void copy_line_value(const char *line, char *dest, u32 size, u8 trim)
{
    const char *end = std::min(line_end(line), line + PROFILE_LINE_MAX);
    const char *value = std::min(std::strchr(line, '=') + 1, end);
    while (value < end && (*value == '\t' || (trim && *value == ' ')))
        value++;

    os_zero_mem(dest, size);
    os_move_mem(dest, value, std::min(u32(end - value), size - 1));
}

bool VSMPGetKeyParameter(const char *key, char *dest, u32 size, const char *text, u8 trim)
{
    const char *section = VSMPFindSection(text);
    const char *line = section ? find_key_line(key, section) : nullptr;
    if (!line)
        return false;
    copy_line_value(line, dest, size, trim);
    return true;
}

bool VSMPGetKeyParameterWithOffset(const char *key, char *dest, u16 *offset, u32 size, const char *text, u8 trim)
{
    const char *section = VSMPFindSection(text);
    if (!section || *offset >= PROFILE_TEXT_SIZE || *offset > std::strlen(text))
        return false;
    const char *line = find_key_line(key, *offset ? text + *offset : section);
    if (!line)
        return false;
    copy_line_value(line, dest, size, trim);
    *offset = u16(line_end(line) - text);
    return true;
}

// --- writing lines ---------------------------------------------------------------------------------------------
struct NEW_LINE {
    const char *key, *value;
    bool behind_open_line; // true: the last line of the text has no newline yet
    std::size_t size() const { return behind_open_line + std::strlen(key) + 1 + std::strlen(value) + 1; }
};

static char *copy_string(char *to, const char *text)
{
    const std::size_t len = std::strlen(text);
    std::memcpy(to, text, len + 1);
    return to + len;
}

static void append_line(char *end, const NEW_LINE &line)
{
    if (line.behind_open_line)
        end = copy_string(end, "\n");
    copy_string(copy_string(copy_string(copy_string(end, line.key), "="), line.value), "\n");
}

bool VSMPAddKeyParameter(const char *key, const char *value, u32, char *text)
{
    const std::size_t len = std::strlen(text);
    const NEW_LINE line{key, value, len > 0 && text[len - 1] != '\n'};
    if (len + line.size() >= PROFILE_TEXT_SIZE)
        return false;
    append_line(text + len, line);
    return true;
}

static void remove_line(char *line, char *text_end)
{
    const char *next = line_end(line);
    next += *next == '\n';
    const std::size_t rest = std::size_t(text_end - next);
    std::memmove(line, next, rest);
    std::memset(line + rest, 0, std::size_t(next - line));
}

static void remove_first_key_line(const char *key, char *text)
{
    const char *section = VSMPFindSection(text);
    const char *line = section ? find_key_line(key, section) : nullptr;
    if (line)
        remove_line(text + (line - text), text + std::strlen(text));
}

bool profile_has_key(const char *key, const char *text)
{
    char any[1];
    return VSMPGetKeyParameter(key, any, sizeof any, text, TRIM);
}

void remove_key_lines(const char *key, char *text)
{
    while (profile_has_key(key, text))
        remove_first_key_line(key, text);
}

bool replace_key_value(const char *key, const char *value, char *text)
{
    const char *section = VSMPFindSection(text);
    const char *line = section ? find_key_line(key, section) : nullptr;
    if (!line)
        return VSMPAddKeyParameter(key, value, PROFILE_VALUE_SIZE, text);
    char *old = text + (std::strchr(line, '=') + 1 - text);
    const char *behind = line_end(old);
    const std::size_t len = std::strlen(value), rest = std::strlen(behind) + 1;
    if (std::size_t(old - text) + len + rest > PROFILE_TEXT_SIZE)
        return false;
    std::memmove(old + len, behind, rest);
    std::memcpy(old, value, len);
    return true;
}

bool VSMPSetKeyParameter(const char *key, const char *value, u32, char *text)
{
    const char *section = VSMPFindSection(text);
    if (!section)
        return false;

    const std::size_t len = std::strlen(text);
    const char *old = find_key_line(key, section);
    const char *old_end = old ? line_end(old) : nullptr;
    const std::size_t removed = old ? std::size_t(old_end - old) + (*old_end == '\n') : 0;
    const bool last_line_stays = !old || *old_end == '\n';
    const NEW_LINE line{key, value, last_line_stays && text[len - 1] != '\n'};
    if (len - removed + line.size() >= PROFILE_TEXT_SIZE)
        return false;

    remove_first_key_line(key, text);
    append_line(text + len - removed, line);
    return true;
}

// --- tokens ----------------------------------------------------------------------------------------------------
char *__rstrtok;

char *rstrtok(char *text, const char *set)
{
    char *token = text ? text : __rstrtok;
    __rstrtok = nullptr;
    if (!token)
        return nullptr;
    token += std::strspn(token, set);
    if (!*token)
        return nullptr;

    char *end = token + std::strcspn(token, set);
    if (*end) {
        *end = 0;
        __rstrtok = end + 1;
    }
    return token;
}

int delimitcnt(const char *text, const char *set)
{
    int count = 0;
    for (; *text; text++)
        count += std::strchr(set, *text) != nullptr;
    return count;
}

u32 split_text(char *text, const char *set, std::span<char *> tokens)
{
    u32 count = 0;
    for (char *token = rstrtok(text, set); token; token = rstrtok(nullptr, set), count++)
        if (count < tokens.size())
            tokens[count] = token;
    return count;
}

void trim_end(char *text)
{
    std::size_t len = std::strlen(text);
    while (len > 0 && std::strchr(" \t\r", text[len - 1]))
        text[--len] = 0;
}

// --- comparing and converting ----------------------------------------------------------------------------------
const char *vsstrstr(const char *text, const char *pattern) { return std::strstr(text, pattern); }

static char to_lower_ascii(char c) { return c >= 'A' && c <= 'Z' ? char(c - 'A' + 'a') : c; }

bool vsstrcasecmp(const char *a, const char *b)
{
    for (; to_lower_ascii(*a) == to_lower_ascii(*b); a++, b++)
        if (!*a)
            return true;
    return false;
}

// Parses one part of a dotted IPv4 address. "0x" begins a hexadecimal number, "0" an octal one. Returns at most 2^32,
// which is too large for any part.
static u64 parse_ipv4_part(const char **text)
{
    u32 base = 10;
    if (**text == '0') {
        const bool hex = to_lower_ascii((*text)[1]) == 'x';
        base = hex ? 16 : 8;
        *text += hex ? 2 : 1;
    }
    u64 value = 0;
    for (; BtoH(**text) < (base == 16 ? 16 : 10); ++*text)
        value = std::min<u64>(value * base + BtoH(**text), u64(1) << 32);
    return value;
}

bool vsinet_aton(const char *text, u32 *addr)
{
    u32 upper = 0; // the numbers in front of the last dot, one byte each
    u32 parts = 0;
    u64 last = parse_ipv4_part(&text);
    for (; *text == '.'; parts++) {
        if (parts == 3 || last > 0xFF)
            return false;
        upper |= u32(last) << (24 - 8 * parts);
        text++;
        last = parse_ipv4_part(&text);
    }
    if (text[std::strspn(text, " \t\r\n\v\f")] || last > (0xFFFFFFFFu >> (8 * parts)))
        return false;

    *addr = __builtin_bswap32(upper | u32(last));
    return true;
}

bool parse_mac(const char *text, u8 *addr)
{
    if (std::strlen(text) != MAC_TEXT_LEN)
        return false;
    u8 bytes[ADDR_LEN];
    for (u32 i = 0; i < ADDR_LEN; i++) {
        const u8 high = BtoH(text[3 * i]), low = BtoH(text[3 * i + 1]);
        if (high == NOT_HEX || low == NOT_HEX)
            return false;
        bytes[i] = u8(high << 4 | low);
    }
    os_move_mem(addr, bytes, ADDR_LEN);
    return true;
}

bool parse_unicast_mac(const char *text, u8 *addr)
{
    return std::strcmp(text, "00:00:00:00:00:00") != 0 && parse_mac(text, addr) && !(addr[0] & 1);
}
