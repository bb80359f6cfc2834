#include "ql_wifi/os/linux/netdev.h"

#include "ql_wifi/os/linux/memory.h"

#include "platform/kernel/sched.h"

#include <linux/wireless.h>

// --- private data of a device ----------------------------------------------------------------------------------
void VsmpOsSetNetDevPriv(NetDevice *net_dev, VSMP_ADAPTER *pAd)
{
    priv_of(net_dev)->pAd = pAd;
    priv_of(net_dev)->priv_flags = 0;
}
void VsmpOsSetNetDevWdev(NetDevice *net_dev, WDEV *wdev) { priv_of(net_dev)->wdev = wdev; }
u16 VsmpDevPrivFlagsGet(const NetDevice *net_dev) { return priv_of(net_dev)->priv_flags; }
void VsmpDevPrivFlagsSet(NetDevice *net_dev, u16 flags) { priv_of(net_dev)->priv_flags = flags; }
u8 get_sniffer_mode(const NetDevice *net_dev) { return priv_of(net_dev)->sniffer_mode; }
void set_sniffer_mode(NetDevice *net_dev, u8 mode) { priv_of(net_dev)->sniffer_mode = mode; }

u32 VsmpOSGetNetDevState(const NetDevice *net_dev) { return net_dev->state; }
u32 VsmpOSGetNetDevFlag(const NetDevice *net_dev) { return net_dev->flags; }
u32 VsmpOSGetNetDevQNum(const NetDevice *net_dev) { return net_dev->num_tx_queues; }
s32 VsmpOSGetNetDevQState(const NetDevice *net_dev, u32 queue)
{
    return queue < net_dev->num_tx_queues ? s32(net_dev->queue_state) : -1;
}
const char *VsmpOsGetNetDevName(const NetDevice *net_dev) { return net_dev->name; }
int VsmpOsGetNetIfIndex(const NetDevice *net_dev) { return net_dev->ifindex; }

void VsmpOSNetDevAddrSet(VSMP_ADAPTER *, NetDevice *net_dev, const u8 *addr)
{
    os_move_mem(net_dev->dev_addr, addr, ADDR_LEN);
}

// --- statistics, locks and references --------------------------------------------------------------------------
Status VsmpOsStatsAlloc(kern::NetStats **stats, iw_statistics **iw_stats)
{
    *stats = os_alloc_zeroed<kern::NetStats>(nullptr);
    *iw_stats = os_alloc_zeroed<iw_statistics>(nullptr);
    if (*stats && *iw_stats)
        return STATUS_OK;
    VsmpOsStatsFree(stats, iw_stats);
    return STATUS_FAIL;
}

void VsmpOsStatsFree(kern::NetStats **stats, iw_statistics **iw_stats)
{
    if (*stats)
        os_free_mem(*stats);
    if (*iw_stats)
        os_free_mem(*iw_stats);
    *stats = nullptr;
    *iw_stats = nullptr;
}

void VsmpOSNetDevProtect(int take)
{
    if (take)
        kern::rtnl_lock();
    else
        kern::rtnl_unlock();
}

void VsmpOSNetDevClose(NetDevice *net_dev) { kern::netdev_close_locked(net_dev); }

void VsmpOSNetDeviceRefPut(NetDevice *net_dev)
{
    if (net_dev)
        kern::netdev_put(net_dev);
}
