#include "tests/os/linux/bound_card.h"

#include "ql_wifi/os/linux/memory.h"

#include "platform/kernel/pci.h"

static kern::PciDev *bound;

static int probe(kern::PciDev *dev, const kern::PciDeviceId *)
{
    bound = dev;
    kern::pci_enable_device(dev);
    kern::pci_request_regions(dev, "bound");
    kern::pci_set_master(dev);
    return 0;
}

static void remove(kern::PciDev *dev)
{
    kern::pci_release_regions(dev);
    kern::pci_disable_device(dev);
}

static constexpr kern::PciDeviceId ids[] = {{0x514C, 0x5290, kern::PCI_ANY_ID, kern::PCI_ANY_ID}, {}};
static constexpr kern::PciDriver driver = {.name = "bound", .ids = ids, .probe = probe, .remove = remove};

BoundCard::BoundCard(kern::Kernel &kernel, kern::Card &card)
{
    kernel.plug(card);
    kern::pci_register_driver(&driver, "bound");
    pci = bound;

    pAd = static_cast<VSMP_ADAPTER *>(VsmpOsVmalloc(sizeof(VSMP_ADAPTER)));
    os_zero_mem(pAd, sizeof(VSMP_ADAPTER));
    pAd->OS_Handle = os_alloc_zeroed<OS_HANDLE>(pAd);
    pAd->OS_Handle->pci_dev = pci;
    pAd->OS_Handle->pDev = &pci->dev;
    pAd->OS_Handle->pAd = pAd;
    pAd->ChipID = CHIP_ID_QL5290;
    pAd->PciHif.CSRBaseAddress = kern::ioremap(pci->bar_start, pci->bar_end - pci->bar_start + 1);
}

BoundCard::~BoundCard()
{
    kern::iounmap(pAd->PciHif.CSRBaseAddress);
    os_free_mem(pAd->OS_Handle);
    VsmpOsVfree(pAd);
    kern::pci_unregister_driver(&driver);
}
