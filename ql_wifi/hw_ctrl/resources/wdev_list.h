// List of the driver's interfaces (WDEV), and functions that find an interface.
#pragma once

#include "ql_wifi/records/netdev.h"
#include "ql_wifi/records/wdev.h"

// Adds the interface to wdev_list. Returns its index, or -1 if the list is full.
int vsmp_wdev_idx_reg(VSMP_ADAPTER *, WDEV *);
void vsmp_wdev_idx_unreg(VSMP_ADAPTER *, WDEV *);

// The next functions return the matching interface, or null.
WDEV *WdevSearchByAddress(VSMP_ADAPTER *, const u8 *addr);
WDEV *WdevSearchByBssid(VSMP_ADAPTER *, const u8 *bssid);
WDEV *WdevSearchByOmacIdx(VSMP_ADAPTER *, u8 omac_idx); // finds only interfaces that are bound to a band
WDEV *WdevSearchByWcid(VSMP_ADAPTER *, u8 wcid);
constexpr u32 APCLI_IDX_BASE = 32;
WDEV *get_wdev_by_idx(VSMP_ADAPTER *, u32 idx); // idx: index of a BSS, or APCLI_IDX_BASE + index of a client link
WDEV *get_wdev_by_ioctl_idx_and_iftype(VSMP_ADAPTER *, u32 idx, u32 if_type);
NetDevice *get_netdev_from_bssid(VSMP_ADAPTER *, u32 wdev_idx);

const char *wdev_type2str(u32 wdev_type); // wdev_type: WDEV_TYPE_*
// Returns the widest BW_* of all interfaces that are up on the channel's band; on 2.4 GHz at most BW_40.
u8 decide_phy_bw_by_channel(VSMP_ADAPTER *, u8 channel);
