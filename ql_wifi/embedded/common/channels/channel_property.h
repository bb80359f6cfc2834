// A test for the CHANNEL_* flags of a channel.
#pragma once

#include "ql_wifi/embedded/common/channels/channel.h"

// True: the channel is in the channel list and has all of these CHANNEL_* flags.
inline bool CHAN_PropertyCheck(const VSMP_ADAPTER *pAd, u8 channel, u32 flags)
{
    const CHANNEL_ENTRY *entry = find_channel_entry(pAd, channel);
    return entry && (entry->Flags & flags) == flags;
}
