#include "ql_wifi/embedded/common/channels/channel.h"

#include "ql_wifi/os/linux/log.h"

s32 ChannelFreqToGroup(u32 freq)
{
    constexpr struct {
        u32 first, last;
    } groups[] = {
        {0, 2484},    {4850, 5140}, {5145, 5250}, {5255, 5360}, {5365, 5470},
        {5475, 5580}, {5585, 5690}, {5695, 5800}, {5805, 5950},
    };
    for (u32 group = 0; group < std::size(groups); group++) {
        if (freq >= groups[group].first && freq <= groups[group].last)
            return s32(group);
    }
    LOG(LOG_HW, LOG_ERROR, "%s : Can't find group for [%d]. \n", __func__, freq);
    return -1;
}
