// Registers the driver for PCI cards with a QL5290. The kernel then calls vs_pci_probe() for each such card, and
// vs_pci_remove() when a card is removed. Also requests and releases the interrupt line of a card.
#pragma once

#include "ql_wifi/os/linux/types.h"

namespace kern {
struct Module;
struct PciDev;
struct PciDeviceId;
} // namespace kern

extern const kern::Module ql5290_module; // the driver's kernel module

int vs_pci_probe(kern::PciDev *, const kern::PciDeviceId *);
void vs_pci_remove(kern::PciDev *);

int VsmpOSIRQRequest(NetDevice *); // returns 0 or the kernel's error code
void VsmpOSIRQRelease(NetDevice *, u32 inf_type, kern::PciDev *);
