// Sets up the driver's interfaces (WDEV), with the data path functions for each type.
#pragma once

#include "ql_wifi/records/netdev.h"
#include "ql_wifi/records/wdev.h"

bool wdev_init(VSMP_ADAPTER *, WDEV *, u32 wdev_type, NetDevice *, s32 func_idx, void *func_dev, VSMP_ADAPTER *owner);
void wdev_deinit(VSMP_ADAPTER *, WDEV *);
// Sets the address of a BSS in chip and network device, and binds the interface to its band.
void wdev_attr_update(VSMP_ADAPTER *, WDEV *);
void wdev_config_init(VSMP_ADAPTER *);
void wdev_if_up_down(VSMP_ADAPTER *, NetDevice *, u8 up);
void update_att_from_wdev(WDEV *dest, WDEV *source);

u16 nonerp_sta_num(MAC_TABLE_ENTRY *, u8 leaves);
void wdev_protect_init(WDEV *);
