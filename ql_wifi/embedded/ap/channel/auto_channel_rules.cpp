#include "ql_wifi/embedded/ap/channel/auto_channel_rules.h"

#include "ql_wifi/embedded/ap/radar/dfs_choice.h"
#include "ql_wifi/embedded/common/modes/vht.h"
#include "ql_wifi/os/linux/log.h"

#include <algorithm>
#include <array>

namespace {

const char *bool_text(bool is_so) { return is_so ? "TRUE" : "FALSE"; }

bool has_40mhz_partner_on_5g(u8 channel)
{
    return (channel >= 36 && channel <= 64) || (channel >= 100 && channel <= 136) || (channel >= 149 && channel <= 161);
}

// True: the channel may be selected. A channel that was not measured must not be selected, since it would look unused.
bool is_selectable_channel(const CHANNEL_CHOICE &choice, u32 at)
{
    return choice.channels[at].Measured && !choice.channels[at].SkipList && !(choice.too_busy >> at & 1);
}

const CHANNELINFO *partner_channel_info(const CHANNEL_CHOICE &choice, u8 channel)
{
    if (!has_40mhz_partner_on_5g(channel))
        return nullptr;
    const auto found = std::ranges::find(choice.channels, secondary_40mhz_channel(channel), &CHANNELINFO::PrimChannel);
    return found == choice.channels.end() ? nullptr : &*found;
}

void add_interference(const CHANNEL_CHOICE &choice, s32 at, u32 dirt)
{
    if (at >= 0 && at < s32(choice.channels.size()))
        choice.channels[u32(at)].Dirty += dirt;
}

// Returns the first channel that is not on the skip list, from a random position on. If all channels are on the skip
// list, returns the last channel that was tried.
u8 random_fallback_channel(const CHANNEL_CHOICE &choice, const char *line)
{
    const u32 num = u32(choice.channels.size());
    u8 channel = 0;
    for (u32 i = 0; i < num; i++) {
        const CHANNELINFO &info = choice.channels[(choice.random + i) % num];
        channel = info.PrimChannel;
        if (!info.SkipList)
            break;
    }
    LOG(LOG_SEC, LOG_TRACE, line, channel);
    return channel;
}

// --- selection by number of access points ---------------------------------------------------------------------------
void add_interference_to_overlapping_channels(const CHANNEL_CHOICE &choice, s32 at)
{
    const u8 channel = choice.channels[u32(at)].PrimChannel;
    if (choice.is_5g) {
        if (const CHANNELINFO *partner = choice.is_40mhz_operating ? partner_channel_info(choice, channel) : nullptr)
            add_interference(choice, s32(partner - choice.channels.data()), 1);
        return;
    }
    const s32 above = choice.is_40mhz_operating && choice.operating_ext_cha == EXT_CHA_BELOW ? 8 : 4;
    const s32 below = choice.is_40mhz_operating && choice.operating_ext_cha == EXT_CHA_ABOVE ? 8 : 4;
    for (s32 near = at - below; near <= at + above; near++)
        if (near != at)
            add_interference(choice, near, 1);
}

u8 channel_with_fewest_aps(const CHANNEL_CHOICE &choice, u32 dirt)
{
    u32 fewest = 255;
    u8 channel = 0;
    for (u32 i = 0; i < choice.channels.size(); i++) {
        const CHANNELINFO &info = choice.channels[i];
        const bool stands_alone = info.PrimChannel == 140 || info.PrimChannel == 165;
        if (!is_selectable_channel(choice, i) || info.Dirty != dirt || info.ApCnt >= fewest ||
            (choice.is_40mhz_operating && stands_alone))
            continue;
        fewest = info.ApCnt;
        channel = info.PrimChannel;
    }
    if (!channel)
        return 0;
    LOG(LOG_SEC, LOG_TRACE,
        "Rule 2 APCnt : minimum APCnt with  minimum interference(dirtiness: 30~32) ==> Select Channel %d\n", channel);
    LOG(LOG_SEC, LOG_TRACE, " Dirtiness = %d ,  Min ApCnt = %d\n", dirt, fewest);
    return channel;
}

// --- selection by received beacons, and by false alarms of the receiver (false CCA) ---------------------------------
void add_interference_of_bss(const CHANNEL_CHOICE &choice, const BSSINFO &bss)
{
    constexpr u32 by_distance[] = {32, 28, 24, 20, 16, 12, 8, 4}, itself = 40;
    const std::span<CHANNELINFO> channels = choice.channels;
    const auto found = std::ranges::find(channels, bss.Channel, &CHANNELINFO::PrimChannel);
    if (found == channels.end())
        return;
    found->Dirty += (bss.Rssi >= 70 ? 50 : bss.Rssi >= 41 ? 40 : 30) + itself;

    const s32 far = choice.is_5g ? 2 : 8, near = far / 2, at = s32(found - channels.begin()),
              num = s32(channels.size());
    const s32 above = bss.ExtChOffset == EXT_CHA_ABOVE ? far : near;
    const s32 below = bss.ExtChOffset == EXT_CHA_BELOW ? far : near;
    const auto apart = [&](s32 lower) {
        return channels[u32(lower + 1)].PrimChannel - channels[u32(lower)].PrimChannel;
    };
    for (s32 i = 1; i <= above && at + i < num && apart(at + i - 1) <= 4; i++)
        add_interference(choice, at + i, by_distance[i - 1]);
    for (s32 i = 1; i <= below && at - i >= 0; i++)
        if (apart(at - i) <= 4)
            add_interference(choice, at - i, by_distance[i - 1]);
}

// highest FalseCCA of a good channel; channels above this limit are selected only if no other channel is left
constexpr u32 FALSE_CCA_LIMIT = 100;

struct SECONDARY_CHANNELS { // possible secondary channels for 40 MHz
    const CHANNELINFO *at[2];
    bool is_possible;
};

SECONDARY_CHANNELS secondary_channels_of(const CHANNEL_CHOICE &choice, u32 at)
{
    if (!choice.is_40mhz_configured)
        return {{}, true};
    const std::span<CHANNELINFO> channels = choice.channels;
    if (choice.is_5g) {
        const CHANNELINFO *partner = partner_channel_info(choice, channels[at].PrimChannel);
        return {{partner, nullptr}, partner != nullptr};
    }
    return {{at >= 4 ? &channels[at - 4] : nullptr, at + 4 < channels.size() ? &channels[at + 4] : nullptr}, true};
}

u8 channel_with_least_interference(const CHANNEL_CHOICE &choice)
{
    u32 least = ~0u;
    u8 channel = 0, other[2]{};
    for (u32 i = 0; i < choice.channels.size(); i++) {
        const CHANNELINFO &info = choice.channels[i];
        if (!choice.is_5g && choice.is_40mhz_configured && info.PrimChannel == 14)
            break;
        const SECONDARY_CHANNELS second = secondary_channels_of(choice, i);
        if (!is_selectable_channel(choice, i) || info.FalseCCA > FALSE_CCA_LIMIT || !second.is_possible)
            continue;
        u32 dirt = info.Dirty;
        for (const CHANNELINFO *half : second.at)
            dirt += half ? half->Dirty : 0;
        if (dirt >= least)
            continue;
        least = dirt;
        channel = info.PrimChannel;
        for (u32 side = 0; side < 2; side++)
            other[side] = second.at[side] ? second.at[side]->PrimChannel : u8(0);
    }
    if (!channel)
        return 0;
    LOG(LOG_SEC, LOG_TRACE, "Rule 1 CCA value : Min Dirtiness (Include extension channel) ==> Select Channel %d \n",
        channel);
    LOG(LOG_SEC, LOG_TRACE, "Min Dirty = %u\n", least);
    LOG(LOG_SEC, LOG_TRACE, "ExChannel = %d , %d\n", other[0], other[1]);
    LOG(LOG_SEC, LOG_TRACE, "BW        = %s\n", choice.is_40mhz_configured ? "40" : "20");
    return channel;
}

u8 channel_with_least_false_cca_and_interference(const CHANNEL_CHOICE &choice)
{
    u32 least = ~0u;
    u8 channel = 0;
    for (u32 i = 0; i < choice.channels.size(); i++) {
        const CHANNELINFO &info = choice.channels[i];
        const CHANNELINFO *partner = choice.is_5g ? partner_channel_info(choice, info.PrimChannel) : nullptr;
        if (!is_selectable_channel(choice, i) || info.FalseCCA <= FALSE_CCA_LIMIT ||
            (choice.is_5g && choice.is_40mhz_configured && !partner))
            continue;
        const u32 sum = info.FalseCCA + info.Dirty + (partner ? partner->FalseCCA + partner->Dirty : 0);
        if (sum >= least)
            continue;
        least = sum;
        channel = info.PrimChannel;
    }
    if (channel)
        LOG(LOG_SEC, LOG_TRACE, "Rule 2 CCA value : Min False CCA value ==> Select Channel %d, min falsecca = %d \n",
            channel, least);
    return channel;
}

// --- selection by busy time -----------------------------------------------------------------------------------------
struct CHANNEL_GROUP { // busiest and quietest of the 20 MHz channels that have the same CenChannel
    const CHANNELINFO *busiest, *quietest;
};
using CHANNEL_GROUPS = std::array<CHANNEL_GROUP, MAX_CHANNEL_ENTRIES>;

u32 group_by_centre_channel(const CHANNEL_CHOICE &choice, CHANNEL_GROUPS *groups)
{
    u32 num = 0;
    for (const CHANNELINFO &info : choice.channels) {
        if (!is_candidate(info) || !info.Measured)
            continue;
        if (!num || (*groups)[num - 1].busiest->CenChannel != info.CenChannel) {
            (*groups)[num++] = {&info, &info};
            continue;
        }
        CHANNEL_GROUP &last = (*groups)[num - 1];
        if (info.chanbusytime > last.busiest->chanbusytime)
            last.busiest = &info;
        if (info.chanbusytime < last.quietest->chanbusytime)
            last.quietest = &info;
    }
    return num;
}

u8 random_candidate_channel(const CHANNEL_CHOICE &choice) // used if no candidate was measured
{
    const u32 num = u32(choice.channels.size());
    for (u32 i = 0; i < num; i++) {
        const CHANNELINFO &info = choice.channels[(choice.random + i) % num];
        if (!is_candidate(info))
            continue;
        LOG(LOG_SEC, LOG_TRACE, "Randomly Select : Select Channel %d\n", info.PrimChannel);
        return info.PrimChannel;
    }
    return 0;
}

void move_quietest_group_first(std::span<CHANNEL_GROUP> groups)
{
    const auto busy = [](const CHANNEL_GROUP &one) { return one.busiest->chanbusytime; };
    if (!groups.empty())
        std::iter_swap(groups.begin(), std::ranges::min_element(groups, {}, busy));
}

} // namespace

u8 choose_channel_by_ap_count(const CHANNEL_CHOICE &choice)
{
    for (u32 i = 0; i < choice.channels.size(); i++)
        if (choice.channels[i].ApCnt) {
            add_interference(choice, s32(i), 30);
            add_interference_to_overlapping_channels(choice, s32(i));
        }
    for (const CHANNELINFO &info : choice.channels)
        LOG(LOG_SEC, LOG_TRACE, "Channel %d : Dirty = %ld, ApCnt=%ld, Busy Time = %d, Skip Channel = %s\n",
            info.PrimChannel, info.Dirty, info.ApCnt, info.chanbusytime, bool_text(info.SkipList));

    for (u32 i = 0; i < choice.channels.size(); i++)
        if (is_selectable_channel(choice, i) && !choice.channels[i].Dirty) {
            const u8 channel = choice.channels[i].PrimChannel;
            LOG(LOG_SEC, LOG_TRACE,
                "Rule 1 APCnt : dirtiness == 0 (no one used and no interference) ==> Select Channel %d\n", channel);
            return channel;
        }
    for (u32 dirt = 30; dirt <= 32; dirt++)
        if (const u8 channel = channel_with_fewest_aps(choice, dirt))
            return channel;
    return random_fallback_channel(choice, "Rule 3 APCnt : Randomly Select  ==> Select Channel %d\n");
}

u8 choose_channel_by_false_cca(const CHANNEL_CHOICE &choice)
{
    for (const BSSINFO &bss : choice.heard) {
        LOG(LOG_SEC, LOG_TRACE, " ch%d bssid=%pM\n", bss.Channel, bss.Bssid);
        add_interference_of_bss(choice, bss);
    }
    for (const CHANNELINFO &info : choice.channels)
        LOG(LOG_SEC, LOG_TRACE, "Channel %d : Dirty = %ld, False CCA = %u, Busy Time = %u, Skip Channel = %s\n",
            info.PrimChannel, info.Dirty, info.FalseCCA, info.chanbusytime, bool_text(info.SkipList));

    if (const u8 channel = channel_with_least_interference(choice))
        return channel;
    if (const u8 channel = channel_with_least_false_cca_and_interference(choice))
        return channel;
    return random_fallback_channel(choice, "Rule 3 CCA value : Randomly Select ==> Select Channel %d\n");
}

BUSY_TIME_CHOICE choose_channel_by_busy_time(const CHANNEL_CHOICE &choice, bool is_split)
{
    constexpr const char *widths[] = {"20", "40", "80", "160"};
    for (const CHANNELINFO &info : choice.channels)
        if (is_candidate(info))
            LOG(LOG_SEC, LOG_OFF, "Channel %3d : Busy Time = %6u, Skip Channel = %s, BwCap = %s\n", info.PrimChannel,
                info.chanbusytime, bool_text(info.SkipChannel), bool_text(info.BwCap));
    CHANNEL_GROUPS groups;
    const u32 num = group_by_centre_channel(choice, &groups);
    if (!num)
        return {random_candidate_channel(choice), 0};
    move_quietest_group_first({groups.data(), num});
    const CHANNELINFO &primary = *groups[0].quietest;
    is_split = is_split && num >= 3;
    LOG(LOG_SEC, LOG_TRACE, "Rule 3 Channel Busy time value : Select Primary Channel %d \n", primary.PrimChannel);
    u8 second_centre = 0;
    if (is_split) {
        move_quietest_group_first({groups.data() + 1, num - 1});
        second_centre = vht_cent_ch_freq(groups[1].busiest->PrimChannel, VHT_BW_80M);
        LOG(LOG_SEC, LOG_TRACE, "Rule 3 Channel Busy time value : Select Secondary Central Channel %d \n",
            second_centre);
    }
    LOG(LOG_SEC, LOG_TRACE, "Rule 3 Channel Busy time value : Min Channel Busy = %u\n",
        groups[0].busiest->chanbusytime);
    if (is_split)
        LOG(LOG_SEC, LOG_TRACE, "Rule 3 Channel Busy time value : MinorMin Channel Busy = %u\n",
            groups[1].busiest->chanbusytime);
    LOG(LOG_SEC, LOG_TRACE, "Rule 3 Channel Busy time value : BW = %s\n", is_split ? "80+80" : widths[primary.BW & 3]);
    return {primary.PrimChannel, second_centre};
}
