#include "ql_wifi/embedded/common/commands/cmd_args.h"

#include "ql_wifi/embedded/common/interfaces/request_target.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"

#include <algorithm>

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

int parse_hex_string(const char *text, u32 *value)
{
    u32 read = 0;
    for (; *text; text++) {
        const u8 digit = BtoH(*text);
        if (digit == NOT_HEX)
            return FALSE;
        read = read << 4 | digit;
    }
    *value = read;
    return TRUE;
}

int copy_request_text(const IOCTL_REQ_DATA *req, std::span<char> text)
{
    os_zero_mem(text.data(), u32(text.size()));
    if (!copy_from_user(text.data(), req->pointer, std::min<u32>(req->length, u32(text.size()))))
        return -T_EFAULT;
    return std::find(text.begin(), text.end(), 0) == text.end() ? -T_EINVAL : 0;
}

u8 band_of_request(VSMP_ADAPTER *pAd)
{
    const WDEV *wdev = wdev_of_request(pAd);
    return wdev ? HcGetBandByWdev(wdev) : 0;
}
