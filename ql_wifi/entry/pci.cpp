#include "ql_wifi/entry/pci.h"

#include "ql_wifi/embedded/common/commands/cmm_ioctl.h"
#include "ql_wifi/embedded/common/interfaces/net_device.h"
#include "ql_wifi/embedded/common/start_stop/vsmp_init.h"
#include "ql_wifi/embedded/common/tasks/irq.h"
#include "ql_wifi/entry/netdev.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/pci.h"
#include "ql_wifi/records/adapter.h"

#include "platform/kernel/sched.h"

using kern::PciDev;

static constexpr u32 PCI_VENDOR_QL = 0x514C;
static constexpr u32 PCI_CONFIG_DEVICE_ID = 0x02, PCI_CONFIG_SUBVENDOR = 0x2C, PCI_CONFIG_SUBSYSTEM = 0x2E;
static s32 g_AdapCount;

// --- probe of a card -------------------------------------------------------------------------------------------
static bool init_pcie_card(VSMP_ADAPTER *pAd, PciDev *pci_dev, u8 *csr)
{
    PCIE_INIT_REQ req = {.pci_dev = pci_dev,
                         .device_id_offset = PCI_CONFIG_DEVICE_ID,
                         .subvendor_offset = PCI_CONFIG_SUBVENDOR,
                         .subsystem_offset = PCI_CONFIG_SUBSYSTEM,
                         .result = 0};
    run_internal_ioctl(pAd, CMD_VSPRIV_IOCTL_CSR_BASE_ADDRESS, nullptr, reinterpret_cast<uptr>(csr));
    run_internal_ioctl(pAd, CMD_VSPRIV_IOCTL_PCIE_INIT, &req);
    return req.result == 1;
}

static int create_main_device(VSMP_ADAPTER *pAd, PciDev *pci_dev, u8 *csr)
{
    NET_DEV_HOOK hook;
    NetDevice *net_dev = VsmpPhyNetDevInit(pAd, &hook);
    if (!net_dev)
        return -T_ENODEV;

    net_dev->base_addr = reinterpret_cast<uptr>(csr);
    net_dev->irq = pci_dev->irq;
    net_dev->features &= ~kern::NETIF_F_HIGHDMA_;
    pci_dev->driver_data = net_dev;

    u32 op_mode = 0;
    run_internal_ioctl(pAd, CMD_VSPRIV_IOCTL_PROBE_HOOK);
    run_internal_ioctl(pAd, CMD_VSPRIV_IOCTL_OPMODE_GET, &op_mode);
    if (VsmpOSNetDevAttach(u8(op_mode), net_dev, &hook) == STATUS_OK)
        return 0;

    pci_dev->driver_data = nullptr;
    VsmpOSNetDevFree(net_dev);
    return -T_ENODEV;
}

static int create_adapter_and_main_device(PciDev *pci_dev, u8 *csr)
{
    OS_HANDLE *handle = os_alloc_zeroed<OS_HANDLE>(nullptr);
    if (!handle) {
        LOG(LOG_OS, LOG_ERROR, "%s(): Allocate memory for os handle failed!", "vs_pci_probe");
        return -T_ENODEV;
    }
    handle->pci_dev = pci_dev;
    handle->pDev = &pci_dev->dev;

    VSMP_ADAPTER *pAd = nullptr;
    if (VSMPAllocAdapterBlock(handle, &pAd) != STATUS_OK) {
        os_free_mem(handle);
        return -T_ENODEV;
    }
    if (init_pcie_card(pAd, pci_dev, csr) && create_main_device(pAd, pci_dev, csr) == 0)
        return 0;

    VsmpRaDevCtrlExit(pAd);
    return -T_ENODEV;
}

static int map_registers_and_create_device(PciDev *pci_dev)
{
    const char *name = pci_dev->dev.name;
    const int errno_ = kern::pci_request_regions(pci_dev, name);
    if (errno_) {
        LOG(LOG_OS, LOG_ERROR, "Request PCI resource failed, errno=%d!", errno_);
        return -T_ENODEV;
    }

    const u64 start = pci_dev->bar_start, length = pci_dev->bar_end - start + 1;
    u8 *csr = kern::ioremap(start, length);
    if (!csr) {
        LOG(LOG_OS, LOG_ERROR, "ioremap failed for device %s, region 0x%lX @ 0x%lX", name, length, start);
        kern::pci_release_regions(pci_dev);
        return -T_ENODEV;
    }
    LOG(LOG_OS, LOG_TRACE, "%s: at 0x%lx, VA 0x%lx, IRQ %d. ", name, start, reinterpret_cast<uptr>(csr), pci_dev->irq);
    kern::pci_set_master(pci_dev);
    if (create_adapter_and_main_device(pci_dev, csr) == 0)
        return 0;

    kern::iounmap(csr);
    kern::pci_release_regions(pci_dev);
    return -T_ENODEV;
}

int vs_pci_probe(PciDev *pci_dev, const kern::PciDeviceId *)
{
    LOG(LOG_OS, LOG_TRACE, "===> %s()", __func__);
    const int errno_ = kern::pci_enable_device(pci_dev);
    if (errno_) {
        LOG(LOG_OS, LOG_ERROR, "Enable PCI device failed, errno=%d!", errno_);
        return errno_;
    }
    if (kern::pci_set_dma_mask(pci_dev, 0xFFFFFFFF)) {
        LOG(LOG_OS, LOG_ERROR, "set DMA mask failed!errno=%d", -T_EIO);
        kern::pci_disable_device(pci_dev);
        return -T_EIO;
    }

    const int rv = map_registers_and_create_device(pci_dev);
    if (rv) {
        kern::pci_disable_device(pci_dev);
        LOG(LOG_OS, LOG_ERROR, "<=== %s() failed with rv = %d!", __func__, rv);
        return rv;
    }
    g_AdapCount++;
    LOG(LOG_OS, LOG_ERROR, "pci probe count=%d", g_AdapCount);
    LOG(LOG_OS, LOG_TRACE, "<=%s()", __func__);
    return 0;
}

// --- removal of a card -----------------------------------------------------------------------------------------
void vs_pci_remove(PciDev *pci_dev)
{
    auto *net_dev = static_cast<NetDevice *>(pci_dev->driver_data);
    auto *csr = reinterpret_cast<u8 *>(uptr(net_dev->base_addr));
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(net_dev);
    LOG(LOG_OS, LOG_TRACE, "===> %s()", __func__);

    if (pAd) {
        VsmpPhyNetDevExit(pAd, net_dev);
        VsmpRaDevCtrlExit(pAd);
    } else {
        VsmpOSNetDevProtect(1);
        VsmpOSNetDevDetach(net_dev);
        VsmpOSNetDevProtect(0);
    }

    kern::iounmap(csr);
    kern::pci_release_regions(pci_dev);
    kern::pci_disable_device(pci_dev);
    pci_dev->driver_data = nullptr;
    VsmpOSNetDevFree(net_dev);
    g_AdapCount--;
    LOG(LOG_OS, LOG_ERROR, "In remove, pci probe count=%d", g_AdapCount);
}

// --- interrupt line --------------------------------------------------------------------------------------------
static bool has_pci_line(u32 inf_type) { return inf_type == INF_TYPE_PCI || inf_type == INF_TYPE_PCIE; }

int VsmpOSIRQRequest(NetDevice *net_dev)
{
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(net_dev);
    u32 inf_type = 0;
    run_internal_ioctl(pAd, CMD_VSPRIV_IOCTL_INF_TYPE_GET, &inf_type);
    if (!has_pci_line(inf_type))
        return 0;

    PciDev *pci_dev = nullptr;
    run_internal_ioctl(pAd, CMD_VSPRIV_IOCTL_PCI_DEV_GET, &pci_dev);
    const int rv = kern::request_irq(pci_dev->irq, vs5460_interrupt, true, VsmpOsGetNetDevName(net_dev), net_dev);
    if (rv)
        LOG(LOG_OS, LOG_ERROR, "VS5460: request_irq  ERROR(%d)", rv);
    return rv;
}

void VsmpOSIRQRelease(NetDevice *net_dev, u32 inf_type, PciDev *pci_dev)
{
    if (!has_pci_line(inf_type))
        return;
    kern::synchronize_irq(pci_dev->irq);
    kern::free_irq(pci_dev->irq, net_dev);
}

// --- kernel module ---------------------------------------------------------------------------------------------
static const kern::PciDeviceId vs_pci_ids[] = {
    {PCI_VENDOR_QL, CHIP_ID_QL5290, kern::PCI_ANY_ID, kern::PCI_ANY_ID, 0, 0, 0},
    {},
};
static const kern::PciDriver vs_pci_driver = {"ql_drv", vs_pci_ids, vs_pci_probe, vs_pci_remove};

static int vs_pci_init_module()
{
    clear_card_list(); // the list may still contain the cards from the previous time that the module was loaded
    g_AdapCount = 0;

    LOG(LOG_OS, LOG_ERROR, "register %s", vs_pci_driver.name);
    const int rv = kern::pci_register_driver(&vs_pci_driver, ql5290_module.name);
    if (rv)
        LOG(LOG_OS, LOG_ERROR, "Register PCI device driver failed(%d)!", rv);
    return rv;
}

static void vs_pci_cleanup_module()
{
    kern::pci_unregister_driver(&vs_pci_driver);
    LOG(LOG_OS, LOG_ERROR, "Unregister PCI device driver");
}

const kern::Module ql5290_module = {"ql5290", vs_pci_init_module, vs_pci_cleanup_module};
