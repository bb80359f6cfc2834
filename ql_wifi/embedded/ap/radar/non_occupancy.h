// Channels on which radar was heard: closed for half an hour.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int CheckNonOccupancyChannel(VSMP_ADAPTER *, u8 channel); // FALSE: it is closed

// Around a change of the channel list: what is left of the time goes with the channel. A new region begins afresh.
void DfsSaveNonOccupancy(VSMP_ADAPTER *);
void DfsRecoverNonOccupancy(VSMP_ADAPTER *);
