// The MAC's own registers and its table of stations.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void ql_chip_info_show(VSMP_ADAPTER *);
int ql_nic_asic_init(VSMP_ADAPTER *);              // 0, or 1 when the card is gone
int ql_mac_set_ctrlch(VSMP_ADAPTER *, u8 ext_cha); // nothing to program
void dump_wtbl_info(VSMP_ADAPTER *, u8 wlan_idx);  // 255: all entries
