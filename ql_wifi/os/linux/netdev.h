// Creates, registers and removes the driver's network devices, and implements their operations.
#pragma once

#include "ql_wifi/records/netdev.h"

NetDevice *VsmpOSNetDevCreate(s32 row, u32 *ioctl_if, int type, int first_num, u32 priv_size, const char *prefix);
int VsmpOSNetDevAlloc(NetDevice **, u32 priv_size);
int VsmpOSNetDevOpsAlloc(kern::NetDeviceOps **);
int VsmpOsStatsAlloc(kern::NetStats **, iw_statistics **); // returns 0, or 1 and two null pointers
void VsmpOsStatsFree(kern::NetStats **, iw_statistics **);
int VsmpOSNetDevAttach(u8 op_mode, NetDevice *, const NET_DEV_HOOK *);
void VsmpOSNetDevDetach(NetDevice *); // the caller holds the RTNL lock
void VsmpOSNetDevProtect(int take);
void VsmpOSNetDevClose(NetDevice *);
void VsmpOSNetDevFree(NetDevice *);
void VsmpOSNetDeviceRefPut(NetDevice *);
int VsmpOSNetDevAddrSet(VSMP_ADAPTER *, NetDevice *, const u8 *addr);
using kern::queue_stop; // stops the transmit queue of a device: the network stack keeps its packets until queue_wake
using kern::queue_wake;
int VsmpOSNetDevIsUp(const NetDevice *);
// Returns the machine's next network device after the given one, or the first device for null. Returns null at the end
// of the list. The caller holds the RTNL lock or has disabled bottom halves.
using kern::netdev_next;
inline bool is_bridge(const NetDevice *net_dev) { return net_dev->priv_flags == kern::IFF_EBRIDGE_; }
inline bool VsmpOSNetDevIsBridged(const NetDevice *net_dev) // True: the device is a port of a bridge
{
    return net_dev && net_dev->priv_flags & kern::IFF_BRIDGE_PORT_;
}

void VsmpOsSetNetDevPriv(NetDevice *, VSMP_ADAPTER *); // also clears NET_DEV_PRIV::priv_flags
VSMP_ADAPTER *VsmpOsGetNetDevPriv(const NetDevice *);
void VsmpOsSetNetDevWdev(NetDevice *, WDEV *);
WDEV *VsmpOsGetNetDevWdev(const NetDevice *);
u16 VsmpDevPrivFlagsGet(const NetDevice *);
void VsmpDevPrivFlagsSet(NetDevice *, u16 flags);
u8 get_sniffer_mode(const NetDevice *);
void set_sniffer_mode(NetDevice *, u8 mode);
u32 VsmpOSGetNetDevState(const NetDevice *);
u32 VsmpOSGetNetDevFlag(const NetDevice *);
u32 VsmpOSGetNetDevQNum(const NetDevice *);
s32 VsmpOSGetNetDevQState(const NetDevice *, u32 queue);
const char *VsmpOsGetNetDevName(const NetDevice *);
int VsmpOsGetNetIfIndex(const NetDevice *);

NetDevice *VsmpPhyNetDevMainCreate(VSMP_ADAPTER *);
NetDevice *VsmpPhyNetDevInit(VSMP_ADAPTER *, NET_DEV_HOOK *);
int VsmpPhyNetDevExit(VSMP_ADAPTER *, NetDevice *);

int MainVirtualIF_open(NetDevice *);
int MainVirtualIF_close(NetDevice *);
int virtual_if_up_handler(NetDevice *);
int virtual_if_down_handler(NetDevice *);
int vs54xx_send_packets(NDIS_PACKET *, NetDevice *);
int vs54xx_ioctl(NetDevice *, iwreq *, int cmd);
kern::NetStats *VS54xx_get_ether_stats(NetDevice *);
iw_statistics *vs54xx_get_wireless_stats(NetDevice *);
