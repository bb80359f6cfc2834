#include "ql_wifi/entry/netdev.h"

#include "ql_wifi/embedded/ap/channel/ap_greenap.h"
#include "ql_wifi/embedded/ap/commands/ap_ioctl.h"
#include "ql_wifi/embedded/common/interfaces/net_device.h"
#include "ql_wifi/embedded/common/interfaces/wdev.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys.h"
#include "ql_wifi/embedded/common/start_stop/bringup.h"
#include "ql_wifi/embedded/common/transmit/wdev_tx.h"
#include "ql_wifi/entry/ioctl.h"
#include "ql_wifi/entry/pci.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/mcu/fw_open.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/records/adapter.h"

#include <linux/wireless.h>

// --- open ------------------------------------------------------------------------------------------------------------
// Counts the device as up or down. The first device that goes up starts the chip with ql_wifi_open(), and the last
// device that goes down stops the chip with ql_wifi_close(). code: CMD_VSPRIV_IOCTL_VIRTUAL_INF_UP or ..._DOWN.
static int run_virtual_interface_ioctl(VSMP_ADAPTER *pAd, u32 code, NetDevice *net_dev)
{
    VIRTUAL_INF_HOOK inf{ql_wifi_open, ql_wifi_close, virtual_if_up_handler, virtual_if_down_handler, net_dev};
    return run_internal_ioctl(pAd, code, &inf);
}

// Undoes the steps of a failed open, because the kernel doesn't call stop() after a failure. Returns -1.
static int close_after_failed_open(VSMP_ADAPTER *pAd, NetDevice *net_dev)
{
    VSMPInfClose(pAd);
    run_virtual_interface_ioctl(pAd, CMD_VSPRIV_IOCTL_VIRTUAL_INF_DOWN, net_dev);
    return -1;
}

int MainVirtualIF_open(NetDevice *net_dev)
{
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(net_dev);
    if (!pAd)
        return 0;

    const FwOpenWatch watch(pAd);
    VSMP_AP_IoctlHandle(pAd, nullptr, CMD_VSPRIV_IOCTL_MAIN_OPEN, 0, nullptr, 0);
    if (run_virtual_interface_ioctl(pAd, CMD_VSPRIV_IOCTL_VIRTUAL_INF_UP, net_dev) != 0) {
        pAd->ApCfg.MBSSID[0].wdev.allow_beacon = FALSE;
        return -1;
    }
    // If another network device has already started the chip, the step above has not checked this BSS.
    if (check_wdev_accepted_by_fw(pAd, &pAd->ApCfg.MBSSID[0].wdev) != STATUS_OK)
        return close_after_failed_open(pAd, net_dev);
    if (!kern::module_get()) {
        LOG(LOG_OS, LOG_ERROR, "%s: cannot reserve module", __func__);
        return close_after_failed_open(pAd, net_dev);
    }

    kern::queue_start(net_dev);
    kern::carrier_on(net_dev);
    kern::queue_wake(net_dev);
    return 0;
}

static void close_bss_or_link(VSMP_ADAPTER *pAd, NetDevice *net_dev, u32 close)
{
    VSMP_AP_IoctlHandle(pAd, nullptr, close, 0, net_dev, 0);
    run_virtual_interface_ioctl(pAd, CMD_VSPRIV_IOCTL_VIRTUAL_INF_DOWN, net_dev);
}

// Opens the device of an additional BSS or of a client link. Returns 0, or -1 if this fails, for example because the
// firmware refused the interface. open, close: codes of the BSS or link for VSMP_AP_IoctlHandle().
static int open_additional_net_device(NetDevice *net_dev, u32 open, u32 close, const char *caller)
{
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(net_dev);
    const FwOpenWatch watch(pAd);
    if (run_virtual_interface_ioctl(pAd, CMD_VSPRIV_IOCTL_VIRTUAL_INF_UP, net_dev) != 0)
        return -1;
    bool opened = VSMP_AP_IoctlHandle(pAd, nullptr, open, 0, net_dev, 0) == 0 &&
                  check_wdev_accepted_by_fw(pAd, VsmpOsGetNetDevWdev(net_dev)) == STATUS_OK;
    if (opened && !kern::module_get()) {
        LOG(LOG_OS, LOG_ERROR, "%s: cannot reserve module\n", caller);
        opened = false;
    }
    if (!opened) { // the kernel doesn't close a device whose open has failed
        close_bss_or_link(pAd, net_dev, close);
        return -1;
    }
    kern::queue_start(net_dev);
    kern::carrier_on(net_dev);
    return 0;
}

int MBSS_VirtualIF_Open(NetDevice *net_dev)
{
    LOG(LOG_SEC, LOG_TRACE, "%s: ===> MBSSVirtualIF_open\n", VsmpOsGetNetDevName(net_dev));
    return open_additional_net_device(net_dev, CMD_VSPRIV_IOCTL_MBSS_OPEN, CMD_VSPRIV_IOCTL_MBSS_CLOSE, __func__);
}

int ApCli_VirtualIF_Open(NetDevice *net_dev)
{
    const VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(net_dev);
    ASSERT_TEXT(pAd, "pAd");
    if (!pAd)
        return -1;
    LOG(LOG_CLIENT, LOG_TRACE, "%s: ===> %s\n", __func__, VsmpOsGetNetDevName(net_dev));
    return open_additional_net_device(net_dev, CMD_VSPRIV_IOCTL_APC_OPEN, CMD_VSPRIV_IOCTL_APC_CLOSE, __func__);
}

// --- close -----------------------------------------------------------------------------------------------------------
int MainVirtualIF_close(NetDevice *net_dev)
{
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(net_dev);
    if (!pAd)
        return 0;

    kern::carrier_off(net_dev);
    kern::queue_stop(net_dev);
    VSMPInfClose(pAd);
    run_virtual_interface_ioctl(pAd, CMD_VSPRIV_IOCTL_VIRTUAL_INF_DOWN, net_dev);
    kern::module_put();
    return 0;
}

static int close_additional_net_device(NetDevice *net_dev, u32 close)
{
    kern::carrier_off(net_dev);
    queue_stop(net_dev);
    close_bss_or_link(VsmpOsGetNetDevPriv(net_dev), net_dev, close);
    kern::module_put();
    return 0;
}

int MBSS_VirtualIF_Close(NetDevice *net_dev)
{
    LOG(LOG_SEC, LOG_TRACE, "%s: ===> MBSSVirtualIF_close\n", VsmpOsGetNetDevName(net_dev));
    return close_additional_net_device(net_dev, CMD_VSPRIV_IOCTL_MBSS_CLOSE);
}

int ApCli_VirtualIF_Close(NetDevice *net_dev)
{
    const VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(net_dev);
    ASSERT_TEXT(pAd, "pAd");
    if (!pAd)
        return -1;
    LOG(LOG_CLIENT, LOG_TRACE, "%s: ===> %s\n", __func__, VsmpOsGetNetDevName(net_dev));
    return close_additional_net_device(net_dev, CMD_VSPRIV_IOCTL_APC_CLOSE);
}

// --- start of the chip with the first open, and stop with the last close ---------------------------------------------
static Status request_irq_line(VSMP_ADAPTER *pAd)
{
    if (VsmpOSIRQRequest(pAd->net_dev) == 0)
        return STATUS_OK;
    pAd->OpenStepsDone &= ~OPEN_IRQ_LINE; // an interrupt line that was refused must not be released
    return STATUS_FAIL;
}
static Status init_irq_masks(VSMP_ADAPTER *pAd)
{
    run_internal_ioctl(pAd, CMD_VSPRIV_IOCTL_IRQ_INIT);
    return STATUS_OK;
}

// These steps run before those of kBringUp (bringup.cpp). kShutDown undoes them.
static constexpr OPEN_STEP kIrqSteps[] = {
    {.mark = OPEN_IRQ_LINE, .run = request_irq_line},
    {.run = init_irq_masks},
};

Status ql_wifi_open(NetDevice *main_dev)
{
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(main_dev);
    if (!pAd)
        return STATUS_FAIL;

    const FwOpenWatch watch(pAd);
    run_internal_ioctl(pAd, CMD_VSPRIV_IOCTL_FLAG2_CLEAR);
    if (run_open_steps(pAd, kIrqSteps) != STATUS_OK || !ql_wifi_init(pAd))
        return STATUS_FAIL;
    VS54xx_MBSS_Init(pAd);
    VS54xx_ApCli_Init(pAd);
    VSMPDrvOpen(pAd);
    return STATUS_OK;
}

void ql_wifi_close(NetDevice *main_dev)
{
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(main_dev);
    if (pAd)
        VSMPDrvClose(pAd);
}

static void handle_interface_up_down(NetDevice *net_dev, u8 up)
{
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(net_dev);
    if (!pAd)
        return;
    wdev_if_up_down(pAd, net_dev, up);
    if (greenap_get_capability(&pAd->GreenAp))
        greenap_check_when_if_down_up(pAd, &pAd->GreenAp, up);
}
void virtual_if_up_handler(NetDevice *net_dev) { handle_interface_up_down(net_dev, TRUE); }
void virtual_if_down_handler(NetDevice *net_dev) { handle_interface_up_down(net_dev, FALSE); }

// --- send ------------------------------------------------------------------------------------------------------------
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

// --- ioctl -----------------------------------------------------------------------------------------------------------
int vs54xx_ioctl(NetDevice *net_dev, iwreq *request, int cmd)
{
    return VsmpOsGetNetDevPriv(net_dev) ? vs54xx_ap_ioctl(net_dev, request, cmd) : -T_ENETDOWN;
}

// --- statistics ------------------------------------------------------------------------------------------------------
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

// --- creation and removal of the devices -----------------------------------------------------------------------------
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

void VS54xx_MBSS_Init(VSMP_ADAPTER *pAd)
{
    NET_DEV_HOOK hook{.open = MBSS_VirtualIF_Open,
                      .stop = MBSS_VirtualIF_Close,
                      .xmit = vs54xx_send_packets,
                      .ioctl = vs54xx_ioctl,
                      .get_stats = VS54xx_get_ether_stats};
    VSMP_AP_IoctlHandle(pAd, nullptr, CMD_VSPRIV_IOCTL_MBSS_INIT, 0, &hook, 0);
}

void VS54xx_ApCli_Init(VSMP_ADAPTER *pAd)
{
    NET_DEV_HOOK hook{.open = ApCli_VirtualIF_Open,
                      .stop = ApCli_VirtualIF_Close,
                      .xmit = vs54xx_send_packets,
                      .ioctl = vs54xx_ioctl,
                      .get_stats = VS54xx_get_ether_stats};
    VSMP_AP_IoctlHandle(pAd, nullptr, CMD_VSPRIV_IOCTL_APC_INIT, 0, &hook, 0);
}

static void VS54xx_MBSS_Remove(VSMP_ADAPTER *pAd)
{
    VSMP_AP_IoctlHandle(pAd, nullptr, CMD_VSPRIV_IOCTL_MBSS_REMOVE, 0, nullptr, 0);
}

static void VS54xx_ApCli_Remove(VSMP_ADAPTER *pAd)
{
    VSMP_AP_IoctlHandle(pAd, nullptr, CMD_VSPRIV_IOCTL_APC_REMOVE, 0, nullptr, 0);
}

void VsmpPhyNetDevExit(VSMP_ADAPTER *pAd, NetDevice *net_dev)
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
}
