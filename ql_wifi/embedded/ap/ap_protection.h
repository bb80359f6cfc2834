// Protection of older stations and neighbouring networks: 802.11b devices on 2.4 GHz (ERP element, slot time and
// preamble), and non-HT and 20 MHz devices (HT Operation element). Both functions run when a BSS starts, when a station
// joins, and once a second for each open BSS with HT protection enabled.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct MBSS_ENTRY;
struct VSMP_ADAPTER;
struct WDEV;

void ApUpdateCapabilityAndErpIe(VSMP_ADAPTER *, MBSS_ENTRY *);
void APUpdateOperationMode(VSMP_ADAPTER *, WDEV *);
