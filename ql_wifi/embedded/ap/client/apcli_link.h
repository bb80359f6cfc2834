// A connection comes up once it is associated, and goes down. On the management task.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct APCLI_ENTRY;
struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct WDEV;

int ApCliLinkUp(VSMP_ADAPTER *, u32 Priv); // FALSE: nothing has changed
void ApCliLinkDown(VSMP_ADAPTER *, u32 Priv);
void heed_power_limit(VSMP_ADAPTER *, APCLI_ENTRY &, u8 dbm); // of the root access point; TX_POWER_UNLIMITED: none
void restore_width(VSMP_ADAPTER *, WDEV *); // that of its settings, after an access point that runs less
