// Setters of the configuration.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

u8 wmode_2_rfic(u8 phy_mode); // RF_CAP_* of the bands that the modes are on
int vsmp_set_channel(VSMP_ADAPTER *, WDEV *, u8 channel);
