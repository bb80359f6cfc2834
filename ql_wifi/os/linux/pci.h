// The driver as a PCI driver: the cards it binds, and the line that interrupts it.
#pragma once

#include "ql_wifi/records/netdev.h"

#include "platform/kernel/pci.h"

int vs_pci_probe(kern::PciDev *, const kern::PciDeviceId *);
void vs_pci_remove(kern::PciDev *);
void VSMPInitPCIeDevice(PCIE_INIT_REQ *, VSMP_ADAPTER *);
int ql_pci_chip_cfg(VSMP_ADAPTER *, u16 device_id); // 0 when the chip is usable

// The cards in the order of their probes. At most three are ever listed while the module is loaded.
int multi_inf_adapt_reg(VSMP_ADAPTER *);
void multi_inf_adapt_retire(const VSMP_ADAPTER *); // keeps the slot taken, so that no later card inherits its number
u32 multi_inf_get_idx(const VSMP_ADAPTER *);       // 0 to 2, 3 when it is not listed
constexpr u32 CARD_MAX = 3;
VSMP_ADAPTER *get_adapter_by_idx(u32 idx); // null: there is none, or it has gone
template <class Action>
void for_each_card(Action action)
{
    for (u32 idx = 0; idx < CARD_MAX; idx++)
        if (VSMP_ADAPTER *pAd = get_adapter_by_idx(idx))
            action(pAd);
}
kern::Device *vsmp_get_dev(VSMP_ADAPTER *);

using kern::io_read32; // words of the mapped window
using kern::io_write32;

int VsmpOSIRQRequest(NetDevice *); // 0 or the kernel's error
int VsmpOSIRQRelease(NetDevice *, u32 inf_type, kern::PciDev *);
