// The MAC's own registers and its table of stations.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void ql_chip_info_show(VSMP_ADAPTER *);
int ql_nic_asic_init(VSMP_ADAPTER *); // 0, or 1 when the card is gone
