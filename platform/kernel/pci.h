// PCI: cards in slots, the drivers that are bound to them, register windows and DMA.
#pragma once

#include "platform/kernel/types.h"

#include <span>

namespace kern {

// Names the device for which a driver calls request_firmware(). Each PciDev contains one.
struct Device {
    const char *name; // PCI address, such as "0000:01:00.0"
};

struct PciDev {
    Device dev;
    int irq;
    u64 bar_start, bar_end; // first and last address of BAR0
    void *driver_data;
    struct Slot *slot; // used only by pci.cpp
};

constexpr u32 PCI_ANY_ID = 0xFFFFFFFF;
struct PciDeviceId {
    u32 vendor, device, subvendor, subdevice;
    u32 class_id, class_mask;
    uptr driver_data;
};

struct PciDriver {
    const char *name;
    const PciDeviceId *ids; // the last row is all zeros
    int (*probe)(PciDev *, const PciDeviceId *);
    void (*remove)(PciDev *);
};

// calls probe() for every matching card that has no driver yet
int pci_register_driver(const PciDriver *, const char *module);
void pci_unregister_driver(const PciDriver *); // calls remove() for every bound card

int pci_enable_device(PciDev *); // calls are counted: only the last pci_disable_device() has an effect
void pci_disable_device(PciDev *);
int pci_request_regions(PciDev *, const char *owner);
void pci_release_regions(PciDev *);
void pci_set_master(PciDev *); // allows the card to use DMA
// returns -T_EIO for a mask of less than 32 bits, or if a test requests this error
int pci_set_dma_mask(PciDev *, u64 mask);
u16 pci_read_config16(PciDev *, u32 offset);

// The register window of a card. Its addresses are reserved, but there is no memory behind them. Only io_read32() and
// io_write32() reach the card's registers, and each access advances the clock a little.
u8 *ioremap(u64 start, u64 length);
void iounmap(u8 *);
u32 io_read32(const u8 *address);
void io_write32(u8 *address, u32 value);

// DMA. A card can access only its own coherent blocks, and memory that is mapped for it in the right direction. While
// memory is mapped, the card works on a copy, as if the CPU had a cache that DMA does not update. dma_map() fills the
// copy. Until dma_unmap(), neither side sees what the other writes. dma_unmap() copies the bytes back, except in the
// direction ToDevice, and so overwrites what the driver has written meanwhile.
enum class Dma : u8 { Both, ToDevice, FromDevice };
void *dma_alloc_coherent(PciDev *, std::size_t size, u32 *bus);      // may sleep. Returns zeroed memory
void dma_free_coherent(PciDev *, std::size_t size, void *, u32 bus); // interrupts must be enabled
u32 dma_map(PciDev *, void *, std::size_t size, Dma);                // the same bytes may be mapped several times
void dma_unmap(PciDev *, u32 bus, std::size_t size, Dma);
bool dma_mapping_error(u32 bus);

// The content of a file in /lib/firmware, below the board's root.
struct Firmware {
    const u8 *data;
    std::size_t size;
};
// May sleep. Returns 0 or an error number (-T_*). After an error, the Firmware pointer is null.
int request_firmware(const Firmware **, const char *name, Device *);
void release_firmware(const Firmware *);

// --- between slot and card ------------------------------------------------------------------------------

// The functions of a slot that its card calls: access to memory by DMA, and the interrupt line.
class Bus {
  public:
    virtual ~Bus() = default;
    // Copy bytes from or to memory by DMA. False: nothing was copied, because the card is no bus master, or because no
    // coherent block or mapping of the card allows the access.
    virtual bool read(u32 bus_address, std::span<u8>) = 0;
    virtual bool write(u32 bus_address, std::span<const u8>) = 0;
    virtual void interrupt(bool raised) = 0; // sets the level of the interrupt line
};

// The functions of a simulated card that its slot calls. A register access changes only registers. Everything that the
// card does in response comes later, from an Event (sched.h).
class Card {
  public:
    virtual ~Card() = default;
    virtual void plugged(Bus &) = 0;
    // Returns the 32-bit word at this offset of the configuration space. The offset is a multiple of 4.
    virtual u32 config(u32 offset) const = 0;
    virtual u32 barSize() const = 0;
    virtual u32 read(u32 offset) = 0;
    virtual void write(u32 offset, u32 value) = 0;
};

} // namespace kern
