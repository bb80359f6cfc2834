#include "ql_wifi/os/linux/netdev.h"

#include "ql_wifi/embedded/ap/ap_mbss.h"
#include "ql_wifi/embedded/ap/channel/ap_greenap.h"
#include "ql_wifi/embedded/ap/client/ap_apcli_inf.h"
#include "ql_wifi/embedded/ap/commands/ap_ioctl.h"
#include "ql_wifi/embedded/common/interfaces/dev_names.h"
#include "ql_wifi/embedded/common/interfaces/wdev.h"
#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/embedded/common/start_stop/bringup.h"
#include "ql_wifi/embedded/common/transmit/wdev_tx.h"
#include "ql_wifi/hw_ctrl/links/wifi_sys.h"
#include "ql_wifi/hw_ctrl/links/wlan_config.h"
#include "ql_wifi/mcu/fw_open.h"
#include "ql_wifi/os/linux/ioctl.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/records/adapter.h"

#include "platform/kernel/sched.h"

#include <cstring>
#include <linux/wireless.h>

static constexpr int DEV_NUMBER_MAX = 31;

static NET_DEV_PRIV *priv_of(const NetDevice *net_dev) { return static_cast<NET_DEV_PRIV *>(net_dev->priv); }

// --- private data of a device ----------------------------------------------------------------------------------
void VsmpOsSetNetDevPriv(NetDevice *net_dev, VSMP_ADAPTER *pAd)
{
    priv_of(net_dev)->pAd = pAd;
    priv_of(net_dev)->priv_flags = 0;
}
VSMP_ADAPTER *VsmpOsGetNetDevPriv(const NetDevice *net_dev) { return priv_of(net_dev)->pAd; }
void VsmpOsSetNetDevWdev(NetDevice *net_dev, WDEV *wdev) { priv_of(net_dev)->wdev = wdev; }
WDEV *VsmpOsGetNetDevWdev(const NetDevice *net_dev) { return priv_of(net_dev)->wdev; }
u16 VsmpDevPrivFlagsGet(const NetDevice *net_dev) { return priv_of(net_dev)->priv_flags; }
void VsmpDevPrivFlagsSet(NetDevice *net_dev, u16 flags) { priv_of(net_dev)->priv_flags = flags; }
u8 get_sniffer_mode(const NetDevice *net_dev) { return priv_of(net_dev)->sniffer_mode; }
void set_sniffer_mode(NetDevice *net_dev, u8 mode) { priv_of(net_dev)->sniffer_mode = mode; }

int VsmpOSNetDevIsUp(const NetDevice *net_dev) { return net_dev && (net_dev->flags & kern::IFF_UP_) ? TRUE : FALSE; }
u32 VsmpOSGetNetDevState(const NetDevice *net_dev) { return net_dev->state; }
u32 VsmpOSGetNetDevFlag(const NetDevice *net_dev) { return net_dev->flags; }
u32 VsmpOSGetNetDevQNum(const NetDevice *net_dev) { return net_dev->num_tx_queues; }
s32 VsmpOSGetNetDevQState(const NetDevice *net_dev, u32 queue)
{
    return queue < net_dev->num_tx_queues ? s32(net_dev->queue_state) : -1;
}
const char *VsmpOsGetNetDevName(const NetDevice *net_dev) { return net_dev->name; }
int VsmpOsGetNetIfIndex(const NetDevice *net_dev) { return net_dev->ifindex; }

int VsmpOSNetDevAddrSet(VSMP_ADAPTER *, NetDevice *net_dev, const u8 *addr)
{
    os_move_mem(net_dev->dev_addr, addr, ADDR_LEN);
    return 0;
}

// --- creation and removal of a device --------------------------------------------------------------------------
int VsmpOsStatsAlloc(kern::NetStats **stats, iw_statistics **iw_stats)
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

int VsmpOSNetDevAlloc(NetDevice **net_dev, u32 priv_size)
{
    LOG(LOG_OS, LOG_TRACE, "Allocate a net device with private data size=%d!", priv_size);
    *net_dev = kern::netdev_alloc(priv_size);
    return *net_dev ? STATUS_OK : STATUS_FAIL;
}

int VsmpOSNetDevOpsAlloc(kern::NetDeviceOps **ops)
{
    *ops = static_cast<kern::NetDeviceOps *>(VsmpOsVmalloc(sizeof **ops));
    if (!*ops)
        return STATUS_FAIL;
    os_zero_mem(*ops, sizeof **ops);
    return STATUS_OK;
}

static void free_net_device_ops(NetDevice *net_dev)
{
    if (net_dev->netdev_ops)
        VsmpOsVfree(const_cast<kern::NetDeviceOps *>(net_dev->netdev_ops));
    net_dev->netdev_ops = nullptr;
}

void VsmpOSNetDevFree(NetDevice *net_dev)
{
    ASSERT_TEXT(net_dev, "pNetDev");
    if (!net_dev)
        return;
    free_net_device_ops(net_dev);
    kern::netdev_free(net_dev);
}

void VsmpOSNetDevDetach(NetDevice *net_dev)
{
    kern::netdev_unregister_locked(net_dev);
    if (VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(net_dev); pAd && pAd->PktTokenCtrl)
        cut_through_remove_stopped_device(pAd->PktTokenCtrl, net_dev);
    free_net_device_ops(net_dev);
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

// Gives the device the first free name, which consists of the prefix and a number from first_num to DEV_NUMBER_MAX.
// False: no such name is free, or the prefix is too long.
static bool assign_free_device_name(NetDevice *net_dev, int first_num, const char *prefix)
{
    const bool prefix_fits = std::strlen(prefix) < kern::IFNAMSIZ_;
    ASSERT_TEXT(prefix_fits, "(prefixLen < IFNAMSIZ)");
    for (int number = first_num; prefix_fits && number <= DEV_NUMBER_MAX; number++) {
        char name[kern::IFNAMSIZ_];
        const kern::Arg args[] = {prefix, number};
        const bool fits = kern::format(name, "%s%d", args) < sizeof name;
        ASSERT_TEXT(fits, "((slotNameLen + prefixLen) < IFNAMSIZ)");
        if (!fits)
            break;

        NetDevice *owner = kern::netdev_get_by_name(name);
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

static void get_driver_info(NetDevice *net_dev, kern::DriverInfo *info)
{
    const kern::Arg base[] = {net_dev->base_addr};
    kern::format(info->driver, "VESNOR WLAN", {});
    kern::format(info->bus_info, "CSR 0x%lx", base);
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

int VsmpOSNetDevAttach(u8 op_mode, NetDevice *net_dev, const NET_DEV_HOOK *hook)
{
    LOG(LOG_OS, LOG_TRACE, "VsmpOSNetDevAttach()--->");
    kern::carrier_off(net_dev); // the device has no carrier until it is up
    kern::queue_stop(net_dev);
    if (hook)
        install_net_device_hook(net_dev, *hook, op_mode);
    const int refused =
        hook && hook->lock_held ? kern::netdev_register_locked(net_dev) : kern::netdev_register(net_dev);
    const int ret = refused ? STATUS_FAIL : STATUS_OK;
    LOG(LOG_OS, LOG_TRACE, "<---VsmpOSNetDevAttach(), ret=%d", ret);
    return ret;
}

// --- the main device -------------------------------------------------------------------------------------------
NetDevice *VsmpPhyNetDevMainCreate(VSMP_ADAPTER *pAd)
{
    const char *prefix = get_dev_name_prefix(pAd, IOCTL_IF_TYPE_MAIN);
    return prefix ? VsmpOSNetDevCreate(0, nullptr, IOCTL_IF_TYPE_MAIN, 0, sizeof(NET_DEV_PRIV), prefix) : nullptr;
}

NetDevice *VsmpPhyNetDevInit(VSMP_ADAPTER *pAd, NET_DEV_HOOK *hook)
{
    u32 priv_flags = 0, op_mode = 0;
    NetDevice *net_dev = nullptr;
    run_internal_ioctl(pAd, CMD_VSPRIV_IOCTL_INF_MAIN_ID_GET, &priv_flags);
    run_internal_ioctl(pAd, CMD_VSPRIV_IOCTL_INF_MAIN_CREATE, &net_dev);
    if (!net_dev) {
        LOG(LOG_OS, LOG_ERROR, "%s(): main physical net device creation failed!", __func__);
        return nullptr;
    }

    run_internal_ioctl(pAd, CMD_VSPRIV_IOCTL_OPMODE_GET, &op_mode);
    os_zero_mem(hook, sizeof *hook);
    hook->open = MainVirtualIF_open;
    hook->stop = MainVirtualIF_close;
    hook->xmit = vs54xx_send_packets;
    hook->ioctl = vs54xx_ioctl;
    hook->get_stats = VS54xx_get_ether_stats;
    hook->iw_handler = op_mode == OPMODE_AP ? &vs54xx_ap_iw_handler_def : nullptr;
    hook->priv_flags = u16(priv_flags);

    VsmpOsSetNetDevPriv(net_dev, pAd);
    // This request frees the device if the device's interface can't be set up. pAd->net_dev is then null.
    run_internal_ioctl(pAd, CMD_VSPRIV_IOCTL_NETDEV_SET, net_dev);
    return pAd->net_dev;
}

int VsmpPhyNetDevExit(VSMP_ADAPTER *pAd, NetDevice *net_dev)
{
    VS54xx_ApCli_Remove(pAd);
    VS54xx_MBSS_Remove(pAd);
    LOG(LOG_OS, LOG_ERROR, "VsmpOSNetDevDetach(): VsmpOSNetDeviceDetach(), dev->name=%s!", net_dev->name);
    VsmpOSNetDevProtect(1);
    VsmpOSNetDevDetach(net_dev);
    VsmpOSNetDevProtect(0);
    // frees the configuration of all interfaces. This comes last, because a device that is still up needs its
    // configuration until VsmpOSNetDevDetach() has closed it
    wpf_exit(pAd);
    return TRUE;
}

static VIRTUAL_INF_HOOK virtual_interface_hook(NetDevice *net_dev)
{
    return {ql_wifi_open, ql_wifi_close, virtual_if_up_handler, virtual_if_down_handler, net_dev};
}

// Undoes the steps of a failed open, because the kernel doesn't call stop() after a failure. Returns -1.
static int close_after_failed_open(VSMP_ADAPTER *pAd, VIRTUAL_INF_HOOK inf)
{
    VSMPInfClose(pAd);
    run_internal_ioctl(pAd, CMD_VSPRIV_IOCTL_VIRTUAL_INF_DOWN, &inf);
    return -1;
}

int MainVirtualIF_open(NetDevice *net_dev)
{
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(net_dev);
    if (!pAd)
        return 0;

    const FwOpenWatch watch(pAd);
    VIRTUAL_INF_HOOK inf = virtual_interface_hook(net_dev);
    VSMP_AP_IoctlHandle(pAd, nullptr, CMD_VSPRIV_IOCTL_MAIN_OPEN, 0, nullptr, 0);
    if (run_internal_ioctl(pAd, CMD_VSPRIV_IOCTL_VIRTUAL_INF_UP, &inf) != 0) {
        pAd->ApCfg.MBSSID[0].wdev.allow_beacon = FALSE;
        return -1;
    }
    // The start of the chip includes this check. The check is repeated here, because another network device may have
    // started the chip before.
    if (check_wdev_accepted_by_fw(pAd, &pAd->ApCfg.MBSSID[0].wdev) != STATUS_OK)
        return close_after_failed_open(pAd, inf);
    if (!kern::module_get()) {
        LOG(LOG_OS, LOG_ERROR, "%s: cannot reserve module", __func__);
        return close_after_failed_open(pAd, inf);
    }

    kern::queue_start(net_dev);
    kern::carrier_on(net_dev);
    kern::queue_wake(net_dev);
    return 0;
}

int MainVirtualIF_close(NetDevice *net_dev)
{
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(net_dev);
    if (!pAd)
        return 0;

    kern::carrier_off(net_dev);
    kern::queue_stop(net_dev);
    VSMPInfClose(pAd);
    VIRTUAL_INF_HOOK inf = virtual_interface_hook(net_dev);
    run_internal_ioctl(pAd, CMD_VSPRIV_IOCTL_VIRTUAL_INF_DOWN, &inf);
    kern::module_put();
    return 0;
}

static int handle_interface_up_down(NetDevice *net_dev, u8 up)
{
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(net_dev);
    if (!pAd)
        return -1;
    wdev_if_up_down(pAd, net_dev, up);
    if (greenap_get_capability(&pAd->GreenAp))
        greenap_check_when_if_down_up(pAd, &pAd->GreenAp, up);
    return 0;
}
int virtual_if_up_handler(NetDevice *net_dev) { return handle_interface_up_down(net_dev, TRUE); }
int virtual_if_down_handler(NetDevice *net_dev) { return handle_interface_up_down(net_dev, FALSE); }

// --- operations that the kernel calls on each device -----------------------------------------------------------
int vs54xx_send_packets(NDIS_PACKET *pkt, NetDevice *net_dev)
{
    if (!VsmpOSNetDevIsUp(net_dev)) {
        VSMPFreeNdisPacket(VsmpOsGetNetDevPriv(net_dev), pkt);
        return 0;
    }

    packet_control_block(pkt) = {};
    WDEV *wdev = VsmpOsGetNetDevWdev(net_dev);
    ASSERT(wdev);
    if (wdev)
        VSMPSendPackets(wdev, pkt);
    else
        VSMPFreeNdisPacket(VsmpOsGetNetDevPriv(net_dev), pkt);
    return 0;
}

int vs54xx_ioctl(NetDevice *net_dev, iwreq *request, int cmd)
{
    return VsmpOsGetNetDevPriv(net_dev) ? vs54xx_ap_ioctl(net_dev, request, cmd) : -T_ENETDOWN;
}

kern::NetStats *VS54xx_get_ether_stats(NetDevice *net_dev)
{
    VSMP_ADAPTER *pAd = net_dev ? VsmpOsGetNetDevPriv(net_dev) : nullptr;
    if (!pAd)
        return nullptr;

    INF_STATS_REQ req = {};
    req.net_dev = net_dev;
    run_internal_ioctl(pAd, CMD_VSPRIV_IOCTL_INF_STATS_GET, &req);
    *pAd->stats = {
        .rx_packets = req.rx_packets,
        .tx_packets = req.tx_packets,
        .rx_bytes = req.rx_bytes,
        .tx_bytes = req.tx_bytes,
        .rx_errors = req.rx_errors,
        .tx_errors = req.tx_errors,
        .multicast = req.multicast,
        .collisions = req.collisions,
        .rx_over_errors = req.rx_over_errors,
        .rx_frame_errors = req.rx_frame_errors,
        .rx_fifo_errors = req.rx_fifo_errors,
    };
    return pAd->stats;
}

iw_statistics *vs54xx_get_wireless_stats(NetDevice *net_dev)
{
    LOG(LOG_OS, LOG_TRACE, "vs54xx_get_wireless_stats --->");
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(net_dev);
    WIRELESS_STATS_REQ req = {};
    req.priv_flags = VsmpDevPrivFlagsGet(net_dev);
    req.dev_addr = net_dev->dev_addr;
    if (!pAd || run_internal_ioctl(pAd, CMD_VSPRIV_IOCTL_WIRELESS_STATS_GET, &req) != 0)
        return nullptr;

    constexpr u8 updated_in_dbm = IW_QUAL_QUAL_UPDATED | IW_QUAL_DBM;
    iw_statistics *stats = pAd->iw_stats;
    stats->status = 0;
    stats->qual = {req.qual, req.level, req.noise, updated_in_dbm};
    stats->discard.nwid = 0;
    stats->miss.beacon = 0;
    LOG(LOG_OS, LOG_TRACE, "<--- vs54xx_get_wireless_stats");
    return stats;
}
