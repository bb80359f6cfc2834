#include "ql_wifi/test_mode/commands/ate_args.h"

u32 parse_and_count_numbers(const char *text, std::span<s32> numbers, u32 base, char separator)
{
    u32 found = 0;
    while (text && *text) {
        if (*text != separator) {
            if (found < numbers.size())
                numbers[found] = os_str_tol(text, nullptr, base);
            found++;
        }
        while (*text && *text != separator)
            text++;
        if (*text)
            text++;
    }
    return found;
}

bool parse_3_digit_hex_values(const char *text, std::span<u16> values)
{
    for (u32 i = 0; i < values.size(); i++) {
        if (!text || (i && *text++ != ':'))
            return false;
        values[i] = 0;
        for (u32 digit = 0; digit < 3; digit++, text++) {
            if (BtoH(*text) == NOT_HEX)
                return false;
            values[i] = u16(values[i] << 4 | BtoH(*text));
        }
    }
    return text && !*text;
}
