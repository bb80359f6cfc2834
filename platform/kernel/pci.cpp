#include "platform/kernel/pci.h"

#include "platform/kernel/arena.h"
#include "platform/kernel/internal.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>
#include <sys/mman.h>
#include <vector>

namespace kern {

using arena::Mapping;

namespace {

constexpr u32 SLOTS = 16;
// Address of the first slot's register window. The windows of the other slots follow.
constexpr u64 FIRST_BAR = 0xE0000000;
constexpr u32 BAR_SIZE = 0x100000;
constexpr int FIRST_LINE = 20;
constexpr u32 NOBODY = 0xFFFFFFFF; // value that a read returns if no card responds
constexpr u32 MAPPING_ERROR = 0xFFFFFFFF;
constexpr u32 READ_NS = 300, WRITE_NS = 50;

// Offsets in the configuration space, and bits of its command register.
constexpr u32 CONFIG_ID = 0x00, CONFIG_COMMAND = 0x04, CONFIG_CLASS = 0x08, CONFIG_BAR0 = 0x10, CONFIG_SUBSYSTEM = 0x2C;
constexpr u32 COMMAND_MEMORY = 0x2, COMMAND_MASTER = 0x4;

struct Window {
    u32 offset, length;
    Origin origin;
};

} // namespace

struct Slot final : Bus {
    PciDev dev{};
    std::string name;
    Card *card = nullptr;
    const PciDriver *driver = nullptr;
    u32 bound = 0; // position in the order of all bindings. pci_unregister_driver() begins with the card bound last
    u32 enabled = 0;
    u32 command = 0;
    std::string region_owner; // text given to pci_request_regions(); empty: the regions are not claimed
    Origin region_origin{}, enable_origin{};
    std::vector<Window> windows;

    bool read(u32 bus_address, std::span<u8> to) override
    {
        const u8 *from = find_dma_memory(bus_address, to.size(), Dma::ToDevice);
        if (from)
            std::memcpy(to.data(), from, to.size());
        return from;
    }
    bool write(u32 bus_address, std::span<const u8> from) override
    {
        u8 *to = find_dma_memory(bus_address, from.size(), Dma::FromDevice);
        if (to)
            std::memcpy(to, from.data(), from.size());
        return to;
    }
    void interrupt(bool raised) override
    {
        if (card)
            set_irq_line(dev.irq, raised);
    }

    u8 *find_dma_memory(u32 bus, std::size_t size, Dma direction) const;
    u32 config(u32 offset) const;
};

namespace {

struct {
    std::array<Slot, SLOTS> slots;
    std::vector<const PciDriver *> drivers;
    u32 binds;
    u8 *windows; // address range of all register windows, without memory behind it

    std::vector<std::unique_ptr<Mapping[]>> chunks;
    FreeList<Mapping> free;
    u32 mapped_to, mapped_from;
} pci;

constexpr u32 MAPPINGS_AT_ONCE = 256;

bool allows_direction(const Mapping &m, Dma direction) { return m.direction == Dma::Both || m.direction == direction; }

void change_mapping_count(Dma direction, u32 change)
{
    if (direction != Dma::FromDevice)
        pci.mapped_to += change;
    if (direction != Dma::ToDevice)
        pci.mapped_from += change;
}

const char *direction_name(Dma direction)
{
    return direction == Dma::Both ? "in both directions" : direction == Dma::ToDevice ? "to the card" : "from the card";
}

std::string to_text(const Mapping &m)
{
    char where[32];
    std::snprintf(where, sizeof where, "0x%x", m.bus);
    return std::to_string(m.size) + " bytes at bus address " + where + ", " + direction_name(m.direction) +
           ", mapped by " + to_text(m.origin);
}

bool matches_pci_id(const Slot &slot, const PciDeviceId &id)
{
    const u32 card = slot.config(CONFIG_ID), sub = slot.config(CONFIG_SUBSYSTEM), kind = slot.config(CONFIG_CLASS) >> 8;
    auto fits = [](u32 wanted, u32 is) { return wanted == PCI_ANY_ID || wanted == is; };
    return fits(id.vendor, card & 0xFFFF) && fits(id.device, card >> 16) && fits(id.subvendor, sub & 0xFFFF) &&
           fits(id.subdevice, sub >> 16) && ((id.class_id ^ kind) & id.class_mask) == 0;
}

void describe_slot(std::string &out, const Slot &slot)
{
    if (slot.enabled)
        out += slot.name + " is enabled by " + to_text(slot.enable_origin) + "\n";
    if (!slot.region_owner.empty())
        out += slot.name + " is claimed as \"" + slot.region_owner + "\" by " + to_text(slot.region_origin) + "\n";
    for (auto &window : slot.windows)
        out += slot.name + " has a register window from " + to_text(window.origin) + "\n";
}

// Ends the binding after remove() or a failed probe(). Panics if the driver has left the card enabled, its regions
// claimed or a register window open.
void finish_driver_release(Slot &slot, const char *driver, const char *after)
{
    std::string left;
    describe_slot(left, slot);
    if (!left.empty())
        panic("the %s of %s left something behind:\n%s", after, driver, left.c_str());
    slot.dev.driver_data = nullptr;
}

bool bind_driver_if_matching(Slot &slot, const PciDriver *driver)
{
    for (const PciDeviceId *id = driver->ids; id->vendor || id->subvendor || id->class_mask; id++) {
        if (!matches_pci_id(slot, *id))
            continue;
        if (driver->probe(&slot.dev, id) != 0) {
            finish_driver_release(slot, driver->name, "failed probe");
            return false;
        }
        slot.driver = driver;
        slot.bound = ++pci.binds;
        return true;
    }
    return false;
}

void unbind_driver(Slot &slot)
{
    const PciDriver *driver = slot.driver;
    driver->remove(&slot.dev);
    slot.driver = nullptr;
    finish_driver_release(slot, driver->name, "removal");
}

Slot *slot_of_window(const u8 *address)
{
    const uptr offset = uptr(address) - uptr(pci.windows);
    return offset < uptr(SLOTS) * BAR_SIZE ? &pci.slots[offset / BAR_SIZE] : nullptr;
}

// Advances the clock by "ns". Returns the card behind a register, or null if no card responds. Panics if the address is
// in no open window, or is not a multiple of 4.
Card *begin_register_access(const u8 *address, u32 ns, u32 &offset, Origin origin)
{
    Slot *slot = slot_of_window(address);
    offset = u32(uptr(address) - uptr(pci.windows)) % BAR_SIZE;
    auto covers = [&](const Window &w) { return offset - w.offset < w.length; };
    if (!slot || offset % 4 || std::none_of(slot->windows.begin(), slot->windows.end(), covers))
        panic("%s reaches for a register at %p, where no window is open", to_text(origin).c_str(),
              static_cast<const void *>(address));
    advance_time_ns(ns);
    return slot->command & COMMAND_MEMORY ? slot->card : nullptr;
}

Mapping &new_mapping()
{
    if (Mapping *mapping = pci.free.pop(0))
        return *mapping;
    Mapping *chunk = pci.chunks.emplace_back(new Mapping[MAPPINGS_AT_ONCE]).get();
    for (u32 i = 1; i < MAPPINGS_AT_ONCE; i++)
        pci.free.push(chunk[i]);
    return chunk[0];
}

} // namespace

// --- cards and drivers ----------------------------------------------------------------------------------

int detail::pci_plug(Card &card)
{
    const auto slot = std::find_if(pci.slots.begin(), pci.slots.end(), [](const Slot &s) { return !s.card; });
    if (slot == pci.slots.end())
        panic("all %u slots hold a card", SLOTS);
    if (card.barSize() > BAR_SIZE)
        panic("a card wants a register window of %u bytes, and a slot has %u", card.barSize(), BAR_SIZE);

    const u32 number = u32(slot - pci.slots.begin());
    const u64 start = FIRST_BAR + u64(number) * BAR_SIZE;
    char name[16];
    std::snprintf(name, sizeof name, "0000:%02x:00.0", number + 1);
    slot->name = name;
    slot->card = &card;
    slot->command = 0;
    slot->dev = {.dev = {slot->name.c_str()},
                 .irq = FIRST_LINE + int(number),
                 .bar_start = start,
                 .bar_end = start + card.barSize() - 1,
                 .driver_data = nullptr,
                 .slot = &*slot};
    card.plugged(*slot);
    return int(number);
}

void detail::pci_unplug(int number)
{
    Slot &slot = pci.slots.at(std::size_t(number));
    if (slot.driver)
        unbind_driver(slot);
    slot.interrupt(false);
    slot.card = nullptr;
}

void detail::pci_probe_slot(int number)
{
    Slot &slot = pci.slots.at(std::size_t(number));
    for (std::size_t i = 0; i < pci.drivers.size() && slot.card && !slot.driver; i++)
        bind_driver_if_matching(slot, pci.drivers[i]);
}

int pci_register_driver(const PciDriver *driver, const char *)
{
    might_sleep("pci_register_driver");
    if (std::find(pci.drivers.begin(), pci.drivers.end(), driver) != pci.drivers.end())
        return -T_EBUSY;
    pci.drivers.push_back(driver);
    for (Slot &slot : pci.slots)
        if (slot.card && !slot.driver)
            bind_driver_if_matching(slot, driver);
    return 0;
}

void pci_unregister_driver(const PciDriver *driver)
{
    might_sleep("pci_unregister_driver");
    if (std::erase(pci.drivers, driver) == 0)
        panic("%s unregisters the driver %s, which is not registered", to_text(called_from()).c_str(), driver->name);
    for (;;) {
        Slot *last = nullptr;
        for (Slot &slot : pci.slots)
            if (slot.driver == driver && (!last || slot.bound > last->bound))
                last = &slot;
        if (!last)
            return;
        unbind_driver(*last);
    }
}

int pci_enable_device(PciDev *dev)
{
    Slot &slot = *dev->slot;
    if (slot.config(CONFIG_ID) == NOBODY)
        return -T_EIO;
    if (slot.enabled++ == 0)
        slot.enable_origin = called_from();
    slot.command |= COMMAND_MEMORY;
    return 0;
}

// Undoes one call of pci_enable_device(). The last call ends the card's DMA, but the card's registers stay accessible.
void pci_disable_device(PciDev *dev)
{
    Slot &slot = *dev->slot;
    if (slot.enabled == 0)
        panic("%s disables %s, which is not enabled", to_text(called_from()).c_str(), slot.name.c_str());
    if (--slot.enabled == 0)
        slot.command &= ~COMMAND_MASTER;
}

int pci_request_regions(PciDev *dev, const char *owner)
{
    Slot &slot = *dev->slot;
    if (!slot.region_owner.empty())
        return -T_EBUSY;
    slot.region_owner = owner && *owner ? owner : "nobody";
    slot.region_origin = called_from();
    return 0;
}

void pci_release_regions(PciDev *dev)
{
    Slot &slot = *dev->slot;
    if (slot.region_owner.empty())
        panic("%s releases the regions of %s, which are not claimed", to_text(called_from()).c_str(),
              slot.name.c_str());
    slot.region_owner.clear();
}

void pci_set_master(PciDev *dev) { dev->slot->command |= COMMAND_MASTER; }

int pci_set_dma_mask(PciDev *, u64 mask) { return kernel().faults.dma_mask || mask < 0xFFFFFFFF ? -T_EIO : 0; }

u32 Slot::config(u32 offset) const
{
    const u32 word = card ? card->config(offset) : NOBODY;
    if (!card || card->config(CONFIG_ID) == NOBODY)
        return NOBODY;
    switch (offset) {
    case CONFIG_COMMAND:
        return (word & 0xFFFF0000) | command;
    case CONFIG_BAR0:
        return u32(dev.bar_start);
    default:
        return word;
    }
}

u16 pci_read_config16(PciDev *dev, u32 offset) { return u16(dev->slot->config(offset & ~3u) >> (offset & 2) * 8); }

// --- register windows -----------------------------------------------------------------------------------

u8 *ioremap(u64 start, u64 length)
{
    const u64 offset = start - FIRST_BAR;
    if (offset >= u64(SLOTS) * BAR_SIZE || length == 0 || length > BAR_SIZE - offset % BAR_SIZE)
        return nullptr;
    if (detail::should_fail(&Faults::allocation, &Faults::allocations))
        return nullptr;
    pci.slots[offset / BAR_SIZE].windows.push_back({u32(offset % BAR_SIZE), u32(length), called_from()});
    return pci.windows + offset;
}

void iounmap(u8 *address)
{
    if (Slot *slot = slot_of_window(address)) {
        const u32 offset = u32(address - pci.windows) % BAR_SIZE;
        auto &windows = slot->windows;
        const auto window = std::find_if(windows.begin(), windows.end(), [&](auto &w) { return w.offset == offset; });
        if (window != windows.end()) {
            windows.erase(window);
            return;
        }
    }
    panic("%s closes a register window at %p, where none is open", to_text(called_from()).c_str(),
          static_cast<void *>(address));
}

u32 io_read32(const u8 *address)
{
    u32 offset;
    Card *card = begin_register_access(address, READ_NS, offset, called_from());
    return card ? card->read(offset) : NOBODY;
}

void io_write32(u8 *address, u32 value)
{
    u32 offset;
    if (Card *card = begin_register_access(address, WRITE_NS, offset, called_from()))
        card->write(offset, value);
}

// --- DMA ------------------------------------------------------------------------------------------------

u8 *Slot::find_dma_memory(u32 bus, std::size_t size, Dma direction) const
{
    if (!card || !(command & COMMAND_MASTER))
        return nullptr;
    arena::Block *block = arena::find_block(bus);
    if (!block)
        return nullptr;

    u8 *start = block->start + (bus - arena::bus_address(block->start));
    if (block->kind == arena::Kind::Coherent)
        return block->card == &dev && std::size_t(start - block->start) + size <= block->size ? start : nullptr;
    for (Mapping *m = block->mappings; m; m = m->next)
        if (m->card == &dev && allows_direction(*m, direction) && bus >= m->bus &&
            u64(bus) + size <= u64(m->bus) + m->size)
            return m->copy.data() + (bus - m->bus);
    return nullptr;
}

void *dma_alloc_coherent(PciDev *dev, std::size_t size, u32 *bus)
{
    might_sleep("dma_alloc_coherent");
    arena::Block *block = nullptr;
    if (!detail::should_fail(&Faults::allocation, &Faults::allocations))
        block = arena::allocate_block(arena::Kind::Coherent, size, 0, called_from());
    if (!block)
        return nullptr;
    block->card = dev;
    std::memset(block->start, 0, size);
    *bus = arena::bus_address(block->start);
    return block->start;
}

void dma_free_coherent(PciDev *dev, std::size_t size, void *start, u32 bus)
{
    const Origin origin = called_from();
    if (irqs_disabled())
        panic("%s frees coherent memory with interrupts off", to_text(origin).c_str());
    arena::Block *block = arena::find_block(start);
    if (!block || block->kind != arena::Kind::Coherent || block->start != start || block->size != size ||
        block->card != dev || arena::bus_address(start) != bus)
        panic("%s frees %zu coherent bytes at %p, bus address 0x%x, but there is %s", to_text(origin).c_str(), size,
              start, bus, block ? arena::to_text(*block).c_str() : "nothing");
    detail::check_freed_memory(start, size);
    arena::free_block(*block, origin);
}

[[noreturn, gnu::cold]] static void report_invalid_mapping(const arena::Block *block, u8 *start, std::size_t size,
                                                           Origin origin)
{
    const std::string who = to_text(origin);
    if (!block || block->kind == arena::Kind::Free || block->kind == arena::Kind::Coherent)
        panic("%s maps %p for a card: only packets and fragments can be mapped, and this is %s", who.c_str(),
              static_cast<void *>(start), block ? arena::to_text(*block).c_str() : "other memory");
    panic("%s maps %zu bytes for a card, from byte %td of %s, which has %u", who.c_str(), size, start - block->start,
          arena::to_text(*block).c_str(), block->usable);
}

u32 dma_map(PciDev *dev, void *address, std::size_t size, Dma direction)
{
    const Origin origin = called_from();
    auto *start = static_cast<u8 *>(address);
    arena::Block *block = arena::find_block(start);
    if (!block || block->kind == arena::Kind::Free || block->kind == arena::Kind::Coherent || size == 0 ||
        std::size_t(start - block->start) + size > block->usable)
        report_invalid_mapping(block, start, size, origin);
    if (detail::should_fail(&Faults::mapping, &Faults::mappings))
        return MAPPING_ERROR;

    Mapping &mapping = new_mapping();
    mapping = {.next = block->mappings,
               .card = dev,
               .bus = arena::bus_address(start),
               .size = u32(size),
               .direction = direction,
               .origin = origin,
               .copy = std::move(mapping.copy)}; // reuses the memory of the old mapping's copy
    mapping.copy.assign(start, start + size);
    block->mappings = &mapping;
    change_mapping_count(direction, 1);
    return mapping.bus;
}

[[noreturn, gnu::cold]] static void report_invalid_unmap(const arena::Block *block, u32 bus, std::size_t size,
                                                         Dma direction, Origin origin)
{
    std::string there;
    for (const Mapping *m = block ? block->mappings : nullptr; m; m = m->next)
        there += "\n" + to_text(*m);
    panic("%s unmaps %zu bytes at bus address 0x%x, %s, which are not mapped so. Mapped there:%s",
          to_text(origin).c_str(), size, bus, direction_name(direction), there.empty() ? " nothing" : there.c_str());
}

void dma_unmap(PciDev *dev, u32 bus, std::size_t size, Dma direction)
{
    arena::Block *block = arena::find_block(bus);
    for (Mapping **link = block ? &block->mappings : nullptr; link && *link; link = &(*link)->next) {
        Mapping &mapping = **link;
        if (mapping.bus != bus || mapping.size != size || mapping.direction != direction || mapping.card != dev)
            continue;
        if (direction != Dma::ToDevice)
            std::memcpy(block->start + (bus - arena::bus_address(block->start)), mapping.copy.data(), size);
        *link = mapping.next;
        pci.free.push(mapping);
        change_mapping_count(direction, -1u);
        return;
    }
    report_invalid_unmap(block, bus, size, direction, called_from());
}

bool dma_mapping_error(u32 bus) { return bus == MAPPING_ERROR; }

// --- boot, shutdown and reports -------------------------------------------------------------------------

const detail::Part detail::pci_part = {
    .boot =
        [](const Options &) {
            void *range = mmap(nullptr, std::size_t(SLOTS) * BAR_SIZE, PROT_NONE,
                               MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
            if (range == MAP_FAILED)
                panic("the machine has no addresses left for register windows");
            pci.windows = static_cast<u8 *>(range);
        },
    .shutdown =
        [] {
            munmap(pci.windows, std::size_t(SLOTS) * BAR_SIZE);
            pci = {};
        },
    .count =
        [](Ledger &ledger) {
            ledger.coherent = arena::live_block_count(arena::Kind::Coherent);
            ledger.mapped_to = pci.mapped_to;
            ledger.mapped_from = pci.mapped_from;
            ledger.regions = 0;
            for (const Slot &slot : pci.slots)
                ledger.regions += (slot.enabled != 0) + !slot.region_owner.empty() + slot.windows.size();
        },
    .describe =
        [](std::string &out) {
            for (const Slot &slot : pci.slots)
                kern::describe_slot(out, slot);
            arena::describe_live_blocks(out, arena::Kind::Coherent);
            Report report{out};
            arena::for_each_live_block([&](const arena::Block &block) {
                for (const Mapping *m = block.mappings; m; m = m->next)
                    report.addLine(to_text(*m));
            });
        },
};

} // namespace kern
