// Sets up a link or repeater client after its association, and cleans up when the connection ends. All functions run on
// the management task.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct APCLI_ENTRY;
struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct WDEV;

bool ApCliLinkUp(VSMP_ADAPTER *, u32 Priv); // False: the connection could not be set up, and nothing has changed
void ApCliLinkDown(VSMP_ADAPTER *, u32 Priv);
// Limits the band's transmit power to the value that the link's root access point allows. dbm: TX_POWER_UNLIMITED
// removes the limit.
void apply_root_ap_power_limit(VSMP_ADAPTER *, APCLI_ENTRY &, u8 dbm);
// Restores the link's configured width: a root access point with a narrower channel may have reduced the width.
void restore_configured_width(VSMP_ADAPTER *, WDEV *);
