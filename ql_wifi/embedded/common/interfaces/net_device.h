// Creates, registers and removes the driver's network devices. entry/netdev implements their operations.
#pragma once

#include "ql_wifi/records/netdev.h"

NetDevice *VsmpOSNetDevCreate(s32 row, u32 *ioctl_if, int type, int first_num, u32 priv_size, const char *prefix);
NetDevice *VsmpPhyNetDevMainCreate(VSMP_ADAPTER *);
Status VsmpOSNetDevAlloc(NetDevice **, u32 priv_size);
Status VsmpOSNetDevOpsAlloc(kern::NetDeviceOps **);
Status VsmpOSNetDevAttach(u8 op_mode, NetDevice *, const NET_DEV_HOOK *);
void VsmpOSNetDevDetach(NetDevice *); // the caller holds the RTNL lock
void VsmpOSNetDevFree(NetDevice *);
// Removes the network device of an additional BSS or of a client link. Closes the device first if it is up.
void remove_additional_net_device(VSMP_ADAPTER *, WDEV *);
