#include "platform/kernel/log.h"

#include <bit>

namespace kern {

u64 div64_u64(u64 dividend, u64 divisor) { return dividend / divisor; }
u32 hweight32(u32 value) { return u32(std::popcount(value)); }

static u32 digit_value(char c)
{
    if (c >= '0' && c <= '9')
        return u32(c - '0');
    if (c >= 'a' && c <= 'z')
        return u32(c - 'a') + 10;
    if (c >= 'A' && c <= 'Z')
        return u32(c - 'A') + 10;
    return 36;
}

u32 simple_strtoul(const char *text, char **end, u32 base)
{
    const bool hex = text[0] == '0' && (text[1] | 0x20) == 'x' && digit_value(text[2]) < 16;
    if (base == 0)
        base = hex ? 16 : text[0] == '0' ? 8 : 10;
    if (base == 16 && hex)
        text += 2;

    u32 value = 0;
    for (; digit_value(*text) < base; text++)
        value = value * base + digit_value(*text);

    if (end)
        *end = const_cast<char *>(text);
    return value;
}

s32 simple_strtol(const char *text, char **end, u32 base)
{
    if (*text == '-')
        return s32(0u - simple_strtoul(text + 1, end, base));
    return s32(simple_strtoul(text, end, base));
}

} // namespace kern
