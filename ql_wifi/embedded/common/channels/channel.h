// The channel list, and what it allows.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void N_ChannelCheck(VSMP_ADAPTER *, u8 phy_mode, u8 channel); // settles bandwidth and extension channel
s32 ChannelFreqToGroup(u32 freq);                             // MHz to the group that is calibrated together, -1: none
