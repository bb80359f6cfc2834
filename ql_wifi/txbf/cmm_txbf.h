// Beamforming.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int ql_Trigger_Sounding_Packet(VSMP_ADAPTER *, u8 enable, u32 period, u8 type, u8 mu_num, const u8 *wlan_idx);
