// Private data, address, name and state of network devices, and the RTNL lock.
#pragma once

#include "ql_wifi/records/netdev.h"

Status VsmpOsStatsAlloc(kern::NetStats **, iw_statistics **); // on failure, both pointers are null
void VsmpOsStatsFree(kern::NetStats **, iw_statistics **);
void VsmpOSNetDevProtect(int take);  // takes (1) or releases (0) the RTNL lock
void VsmpOSNetDevClose(NetDevice *); // the caller holds the RTNL lock
void VsmpOSNetDeviceRefPut(NetDevice *);
void VsmpOSNetDevAddrSet(VSMP_ADAPTER *, NetDevice *, const u8 *addr);
using kern::queue_stop; // stops the transmit queue of a device: the network stack keeps its packets until queue_wake
using kern::queue_wake;
inline bool VsmpOSNetDevIsUp(const NetDevice *net_dev) { return net_dev && net_dev->flags & kern::IFF_UP_; }
// Returns the network device with this name, or null. The caller releases the device with VsmpOSNetDeviceRefPut.
using kern::netdev_get_by_name;
// Returns the machine's next network device after the given one, or the first device for null. Returns null at the end
// of the list. The caller holds the RTNL lock or has disabled bottom halves.
using kern::netdev_next;
inline bool is_bridge(const NetDevice *net_dev) { return net_dev->priv_flags == kern::IFF_EBRIDGE_; }
inline bool VsmpOSNetDevIsBridged(const NetDevice *net_dev) // True: the device is a port of a bridge
{
    return net_dev && net_dev->priv_flags & kern::IFF_BRIDGE_PORT_;
}

inline NET_DEV_PRIV *priv_of(const NetDevice *net_dev) { return static_cast<NET_DEV_PRIV *>(net_dev->priv); }
void VsmpOsSetNetDevPriv(NetDevice *, VSMP_ADAPTER *); // also clears NET_DEV_PRIV::priv_flags
// Other kernel modules may call this function, too. [[gnu::used]] gives it a symbol although it is inline.
extern "C" [[gnu::used]] inline VSMP_ADAPTER *VsmpOsGetNetDevPriv(const NetDevice *net_dev)
{
    return priv_of(net_dev)->pAd;
}
void VsmpOsSetNetDevWdev(NetDevice *, WDEV *);
inline WDEV *VsmpOsGetNetDevWdev(const NetDevice *net_dev) { return priv_of(net_dev)->wdev; }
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
