// The PCI side of the kernel: cards in slots, drivers that bind them, register windows and DMA.
#pragma once

#include "platform/kernel/types.h"

#include <span>

namespace kern {

// A device as the memory and firmware services know it.
struct Device {
    const char *name; // "0000:01:00.0"
};

struct PciDev {
    Device dev;
    int irq;
    u64 bar_start, bar_end; // of BAR0, the end included
    void *driver_data;
    struct Slot *slot; // the kernel's
};

constexpr u32 PCI_ANY_ID = 0xFFFFFFFF;
struct PciDeviceId {
    u32 vendor, device, subvendor, subdevice;
    u32 class_id, class_mask;
    uptr driver_data;
};

struct PciDriver {
    const char *name;
    const PciDeviceId *ids; // ends with an all-zero row
    int (*probe)(PciDev *, const PciDeviceId *);
    void (*remove)(PciDev *);
};

int pci_register_driver(const PciDriver *, const char *module); // probes every card that fits
void pci_unregister_driver(const PciDriver *);                  // removes every bound card

int pci_enable_device(PciDev *); // counted
void pci_disable_device(PciDev *);
int pci_request_regions(PciDev *, const char *owner);
void pci_release_regions(PciDev *);
void pci_set_master(PciDev *);            // no DMA before it
int pci_set_dma_mask(PciDev *, u64 mask); // refusable
u16 pci_read_config16(PciDev *, u32 offset);

// The register window. The addresses are reserved but hold no memory: only these functions reach the chip,
// and every access costs a little time.
u8 *ioremap(u64 start, u64 length);
void iounmap(u8 *);
u32 io_read32(const u8 *address);
void io_write32(u8 *address, u32 value);

// DMA. A card reaches memory only through a live mapping of the right direction, or a coherent block.
enum class Dma : u8 { Both, ToDevice, FromDevice };
void *dma_alloc_coherent(PciDev *, std::size_t size, u32 *bus);      // may sleep; zeroed
void dma_free_coherent(PciDev *, std::size_t size, void *, u32 bus); // interrupts enabled
u32 dma_map(PciDev *, void *, std::size_t size, Dma);                // the same bytes may be mapped many times
void dma_unmap(PciDev *, u32 bus, std::size_t size, Dma);
bool dma_mapping_error(u32 bus);

// /lib/firmware below the board's root. Null when there is no such file.
struct Firmware {
    const u8 *data;
    std::size_t size;
};
int request_firmware(const Firmware **, const char *name, Device *); // may sleep
void release_firmware(const Firmware *);

// --- the card's side of the slot ------------------------------------------------------------------------

// What a card may ask of the slot that it sits in.
class Bus {
  public:
    virtual ~Bus() = default;
    // False, and nothing moved, where no live mapping allows it or the card is no bus master.
    virtual bool read(u32 bus_address, std::span<u8>) = 0;
    virtual bool write(u32 bus_address, std::span<const u8>) = 0;
    virtual void interrupt(bool raised) = 0; // level-triggered
};

// What a card offers. A register access changes registers at once; whatever the card does because of it
// comes later, from an Event (sched.h).
class Card {
  public:
    virtual ~Card() = default;
    virtual void plugged(Bus &) = 0;
    virtual u32 config(u32 offset) const = 0; // the 32-bit word at a multiple of 4
    virtual u32 barSize() const = 0;
    virtual u32 read(u32 offset) = 0;
    virtual void write(u32 offset, u32 value) = 0;
};

} // namespace kern
