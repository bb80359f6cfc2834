#include "ql_wifi/embedded/common/interfaces/net_device.h"

#include "ql_wifi/embedded/common/interfaces/dev_names.h"
#include "ql_wifi/embedded/common/interfaces/wdev.h"
#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/entry/ioctl.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter.h"

#include <cstring>

static constexpr int DEV_NUMBER_MAX = 31;

// --- creation --------------------------------------------------------------------------------------------------------
Status VsmpOSNetDevAlloc(NetDevice **net_dev, u32 priv_size)
{
    LOG(LOG_OS, LOG_TRACE, "Allocate a net device with private data size=%d!", priv_size);
    *net_dev = kern::netdev_alloc(priv_size);
    return *net_dev ? STATUS_OK : STATUS_FAIL;
}

Status VsmpOSNetDevOpsAlloc(kern::NetDeviceOps **ops)
{
    *ops = static_cast<kern::NetDeviceOps *>(VsmpOsVmalloc(sizeof **ops));
    if (!*ops)
        return STATUS_FAIL;
    os_zero_mem(*ops, sizeof **ops);
    return STATUS_OK;
}

// Gives the device the first free name, which consists of the prefix and a number from first_num to DEV_NUMBER_MAX.
// False: no such name is free, or the prefix is too long.
static bool assign_free_device_name(NetDevice *net_dev, int first_num, const char *prefix)
{
    const bool prefix_fits = std::strlen(prefix) < kern::IFNAMSIZ_;
    ASSERT_TEXT(prefix_fits, "(prefixLen < IFNAMSIZ)");
    for (int number = first_num; prefix_fits && number <= DEV_NUMBER_MAX; number++) {
        char name[kern::IFNAMSIZ_];
        const bool fits = os_format(name, "%s%d", prefix, number) < sizeof name;
        ASSERT_TEXT(fits, "((slotNameLen + prefixLen) < IFNAMSIZ)");
        if (!fits)
            break;

        NetDevice *owner = netdev_get_by_name(name);
        if (owner) {
            VsmpOSNetDeviceRefPut(owner);
            continue;
        }
        os_move_mem(net_dev->name, name, sizeof name);
        LOG(LOG_OS, LOG_TRACE, "The name of the new %s interface is %s", prefix, name);
        return true;
    }
    LOG(LOG_OS, LOG_ERROR, "Cannot request DevName with preifx(%s) and in range(0~32) as suffix from OS!", prefix);
    LOG(LOG_OS, LOG_ERROR, "Assign inf name (%s with suffix 0~32) failed", prefix);
    return false;
}

NetDevice *VsmpOSNetDevCreate(s32, u32 *, int, int first_num, u32 priv_size, const char *prefix)
{
    NetDevice *net_dev;
    if (VsmpOSNetDevAlloc(&net_dev, priv_size) != STATUS_OK) {
        LOG(LOG_OS, LOG_ERROR, "Allocate network device fail (%s)...", prefix);
        return nullptr;
    }

    kern::NetDeviceOps *ops;
    if (VsmpOSNetDevOpsAlloc(&ops) != STATUS_OK) {
        LOG(LOG_OS, LOG_ERROR, "Allocate net device ops fail!");
        VsmpOSNetDevFree(net_dev);
        return nullptr;
    }
    LOG(LOG_OS, LOG_TRACE, "Allocate net device ops success!");
    net_dev->netdev_ops = ops;

    if (assign_free_device_name(net_dev, first_num, prefix))
        return net_dev;
    VsmpOSNetDevFree(net_dev);
    return nullptr;
}

NetDevice *VsmpPhyNetDevMainCreate(VSMP_ADAPTER *pAd)
{
    const char *prefix = get_dev_name_prefix(pAd, IOCTL_IF_TYPE_MAIN);
    return prefix ? VsmpOSNetDevCreate(0, nullptr, IOCTL_IF_TYPE_MAIN, 0, sizeof(NET_DEV_PRIV), prefix) : nullptr;
}

static void get_driver_info(NetDevice *net_dev, kern::DriverInfo *info)
{
    os_format(info->driver, "VESNOR WLAN");
    os_format(info->bus_info, "CSR 0x%lx", net_dev->base_addr);
}
static const kern::EthtoolOps ethtool_ops = {get_driver_info};

static void install_net_device_hook(NetDevice *net_dev, const NET_DEV_HOOK &hook, u8 op_mode)
{
    auto *ops = const_cast<kern::NetDeviceOps *>(net_dev->netdev_ops);
    ops->open = hook.open;
    ops->stop = hook.stop;
    ops->start_xmit = hook.xmit;
    ops->do_ioctl = hook.ioctl;
    if (hook.get_stats)
        ops->get_stats = hook.get_stats;
    net_dev->ethtool_ops = &ethtool_ops;
    net_dev->wireless_handlers = op_mode == OPMODE_AP ? &vs54xx_ap_iw_handler_def : hook.iw_handler;
    VsmpDevPrivFlagsSet(net_dev, hook.priv_flags);
    os_move_mem(net_dev->dev_addr, hook.dev_addr, ADDR_LEN);
}

Status VsmpOSNetDevAttach(u8 op_mode, NetDevice *net_dev, const NET_DEV_HOOK *hook)
{
    LOG(LOG_OS, LOG_TRACE, "VsmpOSNetDevAttach()--->");
    kern::carrier_off(net_dev); // the device has no carrier until it is up
    kern::queue_stop(net_dev);
    if (hook)
        install_net_device_hook(net_dev, *hook, op_mode);
    const int refused =
        hook && hook->lock_held ? kern::netdev_register_locked(net_dev) : kern::netdev_register(net_dev);
    const Status ret = refused ? STATUS_FAIL : STATUS_OK;
    LOG(LOG_OS, LOG_TRACE, "<---VsmpOSNetDevAttach(), ret=%d", ret);
    return ret;
}

// --- removal ---------------------------------------------------------------------------------------------------------
static void free_net_device_ops(NetDevice *net_dev)
{
    if (net_dev->netdev_ops)
        VsmpOsVfree(const_cast<kern::NetDeviceOps *>(net_dev->netdev_ops));
    net_dev->netdev_ops = nullptr;
}

void VsmpOSNetDevDetach(NetDevice *net_dev)
{
    kern::netdev_unregister_locked(net_dev);
    if (VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(net_dev); pAd && pAd->PktTokenCtrl)
        cut_through_remove_stopped_device(pAd->PktTokenCtrl, net_dev);
    free_net_device_ops(net_dev);
}

void VsmpOSNetDevFree(NetDevice *net_dev)
{
    ASSERT_TEXT(net_dev, "pNetDev");
    if (!net_dev)
        return;
    free_net_device_ops(net_dev);
    kern::netdev_free(net_dev);
}

void remove_additional_net_device(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    VsmpOSNetDevProtect(1);
    VsmpOSNetDevDetach(wdev->if_dev);
    VsmpOSNetDevProtect(0);
    wdev_deinit(pAd, wdev);
    VsmpOSNetDevFree(wdev->if_dev);
    wdev->if_dev = nullptr;
}
