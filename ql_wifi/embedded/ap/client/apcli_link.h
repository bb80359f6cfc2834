// What happens when a link or repeater client has been associated, and when its connection ends. On the management
// task.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct APCLI_ENTRY;
struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct WDEV;

int ApCliLinkUp(VSMP_ADAPTER *, u32 Priv); // FALSE: nothing has changed
void ApCliLinkDown(VSMP_ADAPTER *, u32 Priv);
// The band sends with at most the power that the link's root access point allows. TX_POWER_UNLIMITED: no limit.
void apply_root_ap_power_limit(VSMP_ADAPTER *, APCLI_ENTRY &, u8 dbm);
void restore_configured_width(VSMP_ADAPTER *, WDEV *); // to the configured one, after a narrower access point
