#include "ql_wifi/embedded/common/modes/vht.h"

#include "ql_wifi/records/wlan.h"

#include <iterator>
#include <span>

struct CHANNEL_BLOCK {
    u8 first, last, centre;
};
static constexpr CHANNEL_BLOCK k80MHz[] = {{36, 48, 42},    {52, 64, 58},    {100, 112, 106},
                                           {116, 128, 122}, {132, 144, 138}, {149, 161, 155}};
static constexpr CHANNEL_BLOCK k160MHz[] = {{36, 64, 50}, {100, 128, 114}};

u8 vht_cent_ch_freq(u8 channel, u8 vht_bw)
{
    if (vht_bw == VHT_BW_20_40M)
        return channel;
    const auto blocks = vht_bw == VHT_BW_160M ? std::span<const CHANNEL_BLOCK>(k160MHz) : std::span(k80MHz);
    for (const CHANNEL_BLOCK &block : blocks)
        if (channel >= block.first && channel <= block.last)
            return block.centre;
    return channel;
}

const char *VhtBw2Str(u8 vht_bw)
{
    constexpr const char *names[] = {"20/40", "80", "160", "80+80"};
    return vht_bw < std::size(names) ? names[vht_bw] : "invalid";
}
