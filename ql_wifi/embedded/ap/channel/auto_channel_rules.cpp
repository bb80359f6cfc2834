#include "ql_wifi/embedded/ap/channel/auto_channel_rules.h"

#include "ql_wifi/embedded/ap/radar/dfs_choice.h"
#include "ql_wifi/embedded/common/modes/vht.h"
#include "ql_wifi/os/linux/log.h"

#include <algorithm>
#include <array>

namespace {

const char *text(bool is_so) { return is_so ? "TRUE" : "FALSE"; }

bool has_pair(u8 channel) // of 5 GHz
{
    return (channel >= 36 && channel <= 64) || (channel >= 100 && channel <= 136) || (channel >= 149 && channel <= 161);
}

// True: the channel may be chosen. One that was not measured would look clean: it may not.
bool is_free(const CHANNEL_CHOICE &choice, u32 at)
{
    return choice.channels[at].Measured && !choice.channels[at].SkipList && !(choice.too_busy >> at & 1);
}

const CHANNELINFO *partner_of(const CHANNEL_CHOICE &choice, u8 channel)
{
    if (!has_pair(channel))
        return nullptr;
    const auto found = std::ranges::find(choice.channels, pair_partner(channel), &CHANNELINFO::PrimChannel);
    return found == choice.channels.end() ? nullptr : &*found;
}

void soil(const CHANNEL_CHOICE &choice, s32 at, u32 dirt)
{
    if (at >= 0 && at < s32(choice.channels.size()))
        choice.channels[u32(at)].Dirty += dirt;
}

// The first one that is not barred; when all are, the last that was tried.
u8 any_channel(const CHANNEL_CHOICE &choice, const char *line)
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

// --- by the number of access points ---------------------------------------------------------------------------------
void soil_neighbours(const CHANNEL_CHOICE &choice, s32 at)
{
    const u8 channel = choice.channels[u32(at)].PrimChannel;
    if (choice.is_5g) {
        if (const CHANNELINFO *partner = choice.runs_40 ? partner_of(choice, channel) : nullptr)
            soil(choice, s32(partner - choice.channels.data()), 1);
        return;
    }
    const s32 above = choice.runs_40 && choice.runs_side == EXT_CHA_BELOW ? 8 : 4;
    const s32 below = choice.runs_40 && choice.runs_side == EXT_CHA_ABOVE ? 8 : 4;
    for (s32 near = at - below; near <= at + above; near++)
        if (near != at)
            soil(choice, near, 1);
}

u8 with_fewest(const CHANNEL_CHOICE &choice, u32 dirt)
{
    u32 fewest = 255;
    u8 channel = 0;
    for (u32 i = 0; i < choice.channels.size(); i++) {
        const CHANNELINFO &info = choice.channels[i];
        const bool stands_alone = info.PrimChannel == 140 || info.PrimChannel == 165;
        if (!is_free(choice, i) || info.Dirty != dirt || info.ApCnt >= fewest || (choice.runs_40 && stands_alone))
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

// --- by the access points that were heard, and by false alarms of the receiver (false CCA) --------------------------
void soil_around(const CHANNEL_CHOICE &choice, const BSSINFO &bss)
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
        soil(choice, at + i, by_distance[i - 1]);
    for (s32 i = 1; i <= below && at - i >= 0; i++)
        if (apart(at - i) <= 4)
            soil(choice, at - i, by_distance[i - 1]);
}

constexpr u32 FALSE_CCA_LIMIT = 100; // above it, a channel is chosen only if no other one is left

struct SECONDARY { // where the other half of 40 MHz would be
    const CHANNELINFO *at[2];
    bool is_possible;
};

SECONDARY secondary_of(const CHANNEL_CHOICE &choice, u32 at)
{
    if (!choice.wants_40)
        return {{}, true};
    const std::span<CHANNELINFO> channels = choice.channels;
    if (choice.is_5g) {
        const CHANNELINFO *partner = partner_of(choice, channels[at].PrimChannel);
        return {{partner, nullptr}, partner != nullptr};
    }
    return {{at >= 4 ? &channels[at - 4] : nullptr, at + 4 < channels.size() ? &channels[at + 4] : nullptr}, true};
}

u8 least_dirty(const CHANNEL_CHOICE &choice)
{
    u32 least = ~0u;
    u8 channel = 0, other[2]{};
    for (u32 i = 0; i < choice.channels.size(); i++) {
        const CHANNELINFO &info = choice.channels[i];
        if (!choice.is_5g && choice.wants_40 && info.PrimChannel == 14)
            break;
        const SECONDARY second = secondary_of(choice, i);
        if (!is_free(choice, i) || info.FalseCCA > FALSE_CCA_LIMIT || !second.is_possible)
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
    LOG(LOG_SEC, LOG_TRACE, "BW        = %s\n", choice.wants_40 ? "40" : "20");
    return channel;
}

u8 least_fooled(const CHANNEL_CHOICE &choice)
{
    u32 least = ~0u;
    u8 channel = 0;
    for (u32 i = 0; i < choice.channels.size(); i++) {
        const CHANNELINFO &info = choice.channels[i];
        const CHANNELINFO *partner = choice.is_5g ? partner_of(choice, info.PrimChannel) : nullptr;
        if (!is_free(choice, i) || info.FalseCCA <= FALSE_CCA_LIMIT || (choice.is_5g && choice.wants_40 && !partner))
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

// --- by busy time ---------------------------------------------------------------------------------------------------
struct GROUP { // channels that would be used together
    const CHANNELINFO *busiest, *quietest;
};
using GROUPS = std::array<GROUP, MAX_CHANNEL_ENTRIES>;

u32 group(const CHANNEL_CHOICE &choice, GROUPS *groups)
{
    u32 num = 0;
    for (const CHANNELINFO &info : choice.channels) {
        if (!is_candidate(info) || !info.Measured)
            continue;
        if (!num || (*groups)[num - 1].busiest->CenChannel != info.CenChannel) {
            (*groups)[num++] = {&info, &info};
            continue;
        }
        GROUP &last = (*groups)[num - 1];
        if (info.chanbusytime > last.busiest->chanbusytime)
            last.busiest = &info;
        if (info.chanbusytime < last.quietest->chanbusytime)
            last.quietest = &info;
    }
    return num;
}

u8 any_candidate(const CHANNEL_CHOICE &choice) // if no channel was measured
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

void bring_quietest_forward(std::span<GROUP> groups)
{
    const auto busy = [](const GROUP &one) { return one.busiest->chanbusytime; };
    if (!groups.empty())
        std::iter_swap(groups.begin(), std::ranges::min_element(groups, {}, busy));
}

} // namespace

u8 choose_by_ap_count(const CHANNEL_CHOICE &choice)
{
    for (u32 i = 0; i < choice.channels.size(); i++)
        if (choice.channels[i].ApCnt) {
            soil(choice, s32(i), 30);
            soil_neighbours(choice, s32(i));
        }
    for (const CHANNELINFO &info : choice.channels)
        LOG(LOG_SEC, LOG_TRACE, "Channel %d : Dirty = %ld, ApCnt=%ld, Busy Time = %d, Skip Channel = %s\n",
            info.PrimChannel, info.Dirty, info.ApCnt, info.chanbusytime, text(info.SkipList));

    for (u32 i = 0; i < choice.channels.size(); i++)
        if (is_free(choice, i) && !choice.channels[i].Dirty) {
            const u8 channel = choice.channels[i].PrimChannel;
            LOG(LOG_SEC, LOG_TRACE,
                "Rule 1 APCnt : dirtiness == 0 (no one used and no interference) ==> Select Channel %d\n", channel);
            return channel;
        }
    for (u32 dirt = 30; dirt <= 32; dirt++)
        if (const u8 channel = with_fewest(choice, dirt))
            return channel;
    return any_channel(choice, "Rule 3 APCnt : Randomly Select  ==> Select Channel %d\n");
}

u8 choose_by_false_cca(const CHANNEL_CHOICE &choice)
{
    for (const BSSINFO &bss : choice.heard) {
        LOG(LOG_SEC, LOG_TRACE, " ch%d bssid=%pM\n", bss.Channel, bss.Bssid);
        soil_around(choice, bss);
    }
    for (const CHANNELINFO &info : choice.channels)
        LOG(LOG_SEC, LOG_TRACE, "Channel %d : Dirty = %ld, False CCA = %u, Busy Time = %u, Skip Channel = %s\n",
            info.PrimChannel, info.Dirty, info.FalseCCA, info.chanbusytime, text(info.SkipList));

    if (const u8 channel = least_dirty(choice))
        return channel;
    if (const u8 channel = least_fooled(choice))
        return channel;
    return any_channel(choice, "Rule 3 CCA value : Randomly Select ==> Select Channel %d\n");
}

BUSY_TIME_CHOICE choose_by_busy_time(const CHANNEL_CHOICE &choice, bool is_split)
{
    constexpr const char *widths[] = {"20", "40", "80", "160"};
    for (const CHANNELINFO &info : choice.channels)
        if (is_candidate(info))
            LOG(LOG_SEC, LOG_OFF, "Channel %3d : Busy Time = %6u, Skip Channel = %s, BwCap = %s\n", info.PrimChannel,
                info.chanbusytime, text(info.SkipChannel), text(info.BwCap));
    GROUPS groups;
    const u32 num = group(choice, &groups);
    if (!num)
        return {any_candidate(choice), 0};
    bring_quietest_forward({groups.data(), num});
    const CHANNELINFO &primary = *groups[0].quietest;
    is_split = is_split && num >= 3;
    LOG(LOG_SEC, LOG_TRACE, "Rule 3 Channel Busy time value : Select Primary Channel %d \n", primary.PrimChannel);
    u8 second_centre = 0;
    if (is_split) {
        bring_quietest_forward({groups.data() + 1, num - 1});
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
