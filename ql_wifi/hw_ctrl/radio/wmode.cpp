#include "ql_wifi/hw_ctrl/radio/wmode.h"

#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/channel.h"
#include "ql_wifi/records/hdev.h"
#include "ql_wifi/records/wdev.h"

#include <cstring>

bool wmode_band_equal(u8 a, u8 b)
{
    const bool same_5g = !(a & WMODE_5G) == !(b & WMODE_5G);
    const bool same_2g = !(a & WMODE_2G) == !(b & WMODE_2G);
    return same_5g && same_2g;
}

u8 wmode_2_rfic(u8 wmode)
{
    if (!(wmode & WMODE_5G))
        return RF_CAP_2G;
    return wmode & WMODE_2G ? RF_CAP_2G | RF_CAP_5G : RF_CAP_5G;
}

u8 channel_2_rfic(u8 channel) { return is_5g_channel(channel) ? RF_CAP_5G : RF_CAP_2G; }

char *wmode_2_str(u8 wmode)
{
    constexpr const char *names[] = {"A", "B", "G", "gN", "aN", "AC"}; // index: bit number in WMODE_*
    constexpr u32 size = sizeof("A/B/G/gN/aN/AC");

    char *text;
    if (os_alloc_mem(nullptr, &text, size) != STATUS_OK)
        return nullptr;
    text[0] = 0;
    for (u32 bit = 0; bit < std::size(names); bit++) {
        if (!(wmode & 1u << bit))
            continue;
        if (text[0])
            std::strcat(text, "/");
        std::strcat(text, names[bit]);
    }
    return text;
}
