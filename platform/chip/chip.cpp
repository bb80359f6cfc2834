#include "platform/chip/chip.h"

#include "platform/chip/antenna.h"
#include "platform/chip/data_path.h"
#include "platform/chip/efuse.h"
#include "platform/chip/firmware.h"
#include "platform/chip/host_dma.h"
#include "platform/chip/mac_tables.h"
#include "platform/chip/recovery.h"
#include "platform/kernel/sched.h"
#include "platform/kernel/world.h"

#include <algorithm>
#include <deque>
#include <unordered_map>

namespace chip {
namespace {

constexpr u32 VENDOR = 0x514C, DEVICE = 0x5290;
constexpr u32 BAR_SIZE = 0x100000;
constexpr u32 GONE = 0xFFFFFFFF;

// Registers have offsets below DIRECT_END. Above are two remap windows into the processors' address space.
constexpr u32 DIRECT_END = 0x40000;
struct Window {
    u32 base_register, start, size;
};
constexpr Window WINDOWS[] = {{0x2500, 0x40000, 0x40000}, {0x2504, 0x80000, 0x80000}};

// Register ranges: their address for the chip's processors, and their offset in the register window.
struct Range {
    u32 address, offset, size;
};
constexpr Range RANGES[] = {
    {0x82060000, 0x8000, 0x450},    {0x82068000, 0xC000, 0x450},   {0x8206C000, 0xE000, 0x300},
    {0x820D0000, 0x20000, 0x200},   {0x820F0000, 0x20200, 0x400},  {0x820F0800, 0x20600, 0x200},
    {0x820F1000, 0x20800, 0x200},   {0x820F2000, 0x20A00, 0x200},  {0x820F3000, 0x20C00, 0x400},
    {0x820F4000, 0x21000, 0x200},   {0x820F5000, 0x21200, 0x400},  {0x820F6000, 0x21600, 0x200},
    {0x820F7000, 0x21800, 0x200},   {0x820F8000, 0x22000, 0x1000}, {0x820F9000, 0x23000, 0x400},
    {0x820F9800, 0x23400, 0x200},   {0x820FA000, 0x24000, 0x200},  {0x820FB000, 0x24200, 0x400},
    {0x820FC000, 0x24600, 0x200},   {0x820FD000, 0x24800, 0x400},  {0x820FE000, 0x25000, 0x2000},
    {0x820E0000, 0x30000, 0x10000}, {0x80020000, 0x0, 0x2000},     {0x80000000, 0x2000, 0x2000},
    {0x50000000, 0x4000, 0x4000},   {0xA0000000, 0x8000, 0x8000},  {0x82070000, 0x10000, 0x10000},
};

constexpr u32 NOWHERE = 0xFFFFFFFF;
u32 offsetOf(u32 chip_address)
{
    if (chip_address < DIRECT_END)
        return chip_address;
    for (const Range &range : RANGES)
        if (chip_address - range.address < range.size)
            return range.offset + (chip_address - range.address);
    return NOWHERE;
}

constexpr u32 SOURCE = 0x4200, MASK = 0x4204;
constexpr u32 OWNERSHIP = 0x41F0, MCU_STATUS = 0x4234;
constexpr u32 EARLY_HOST_OWN = 0x4000, EARLY_FIRMWARE_OWN = 0x4004; // ownership registers of early chip revisions
constexpr u32 MCU_SOURCE = 1u << 30;
constexpr u32 OWNERSHIP_US = 200;

struct Handler {
    std::function<u32(u32)> read;
    std::function<u32(u32, u32)> write;
    bool clears = false; // true: a read clears the word
};

struct TimedAction {
    u64 at, sequence;
    std::function<void()> run;
    bool operator<(const TimedAction &other) const
    {
        // reversed, so that the earliest action is at the top of the heap
        return at != other.at ? at > other.at : sequence > other.sequence;
    }
};

} // namespace

struct Chip::Impl {
    kern::Bus *bus = nullptr;
    Options options;

    std::vector<u32> words = std::vector<u32>(DIRECT_END / 4);
    // for each register, the index of its handler; 0: the register has none
    std::vector<u16> live = std::vector<u16>(DIRECT_END / 4);
    // Entry 0 is empty. The list is a deque, because references to its entries stay valid when a handler is added.
    std::deque<Handler> handlers = std::deque<Handler>(1);
    struct Outside {
        u32 value, handler;
    };
    std::unordered_map<u32, Outside> outside; // words outside RANGES. Key: address that the chip's own processors use

    bool raised = false;
    bool gone = false;
    bool asked_for = false; // true: the host has requested the ownership of the chip, and does not have it yet
    u64 accesses = 0, turn_at = 0;
    std::function<void()> turn; // runs at the register access with the number turn_at
    int depth = 0;              // number of nested register accesses in progress

    std::vector<TimedAction> actions;
    u64 sequence = 0;
    kern::Event event{};

    void updateInterruptLine()
    {
        const bool wanted = !gone && words[SOURCE / 4] & words[MASK / 4];
        if (wanted == raised || !bus)
            return;
        raised = wanted;
        bus->interrupt(raised);
    }

    template <class Place>
    Handler &handler(Place &place)
    {
        if (!place) {
            place = u16(handlers.size());
            handlers.emplace_back();
        }
        return handlers[place];
    }
    Handler &handlerAt(u32 chip_address)
    {
        const u32 offset = offsetOf(chip_address & ~3u);
        return offset != NOWHERE ? handler(live[offset / 4]) : handler(outside[chip_address & ~3u].handler);
    }

    u32 read(u32 &stored, u32 place)
    {
        Handler &handler = handlers[place];
        const u32 value = handler.read ? handler.read(stored) : stored;
        if (handler.clears)
            stored = 0;
        return value;
    }

    void scheduleChipEvent()
    {
        if (actions.empty())
            return;
        const u64 now = kern::now_us(), at = actions.front().at;
        kern::schedule_event_in(event, at > now ? at - now : 0);
    }
};

Chip::Chip(Options options) : in(std::make_unique<Impl>())
{
    in->options = options;
    in->event = {.run =
                     [](void *self) {
                         Chip &chip = *static_cast<Chip *>(self);
                         Impl &inside = *chip.in;
                         while (!inside.actions.empty() && inside.actions.front().at <= kern::now_us()) {
                             std::pop_heap(inside.actions.begin(), inside.actions.end());
                             const auto run = std::move(inside.actions.back().run);
                             inside.actions.pop_back();
                             run();
                         }
                         inside.scheduleChipEvent();
                     },
                 .owner = this};

    if (options.powered) {
        poke(0x1000, 0x52900010); // hardware revision
        poke(0x1004, 0x00000010); // firmware version
        poke(0x1008, DEVICE);
        poke(EARLY_HOST_OWN, 0x00000010);
    }
    poke(OWNERSHIP, 1);
    poke(0x8024, 0xFFF); // 0xFFF: the queues of the packet memory are empty
    poke(0xC028, 0xFFF);

    onWrite(SOURCE, [this](u32 stored, u32 written) {
        word(SOURCE) = stored & ~written;
        in->updateInterruptLine();
        return word(SOURCE);
    });
    onWrite(MASK, [this](u32, u32 written) {
        word(MASK) = written;
        in->updateInterruptLine();
        return written;
    });

    onWrite(OWNERSHIP, [this](u32 stored, u32 written) {
        if (written == 2)
            scheduleOwnershipReturn();
        return written == 1 ? stored | 1 : stored;
    });
    onWrite(EARLY_HOST_OWN, [this](u32 stored, u32) {
        scheduleOwnershipReturn();
        return stored;
    });
    onWrite(EARLY_FIRMWARE_OWN, [this](u32 stored, u32) {
        word(OWNERSHIP) |= 1;
        return stored;
    });
    onWriteAt(0x81080044, [this](u32, u32 written) {
        if (written == 0x1209)
            scheduleAction(1, [this] { resetByWatchdog(); });
        return written;
    });

    for (const Window &window : WINDOWS)
        onWrite(window.base_register, [&window](u32, u32 written) { return written & ~(window.size - 1); });

    // The host lists the frames in the packet memory. It writes a queue or a frame number into the upper half, and
    // reads the next frame number from the lower 12 bits. The answer is always 0xFFF: no frame.
    for (const u32 walk : {0x8024u, 0x8028u, 0xC028u})
        onWrite(walk, [](u32, u32 written) { return written | 0xFFF; });

    // Bits 0 and 16 reset parts of the host interface. Bits 21 and 20 report at once that these resets are done.
    onRead(0xE070, [](u32 stored) { return (stored & ~(3u << 20)) | (stored >> 16 & 1) << 20 | (stored & 1) << 21; });
    onWrite(0xE070, [this](u32, u32 written) {
        if (written & 1)
            settings.tx_stalled = settings.rx_stalled = false;
        return written;
    });
    onWrite(0x816C, [this](u32, u32 written) {
        if (written & 1)
            scheduleAction(1000, [this] {
                if (!settings.pse_reset_fails)
                    word(0x816C) = (word(0x816C) & ~1u) | 2;
            });
        return written;
    });
    onReadAt(0x800C006C, [this](u32) { return settings.pse_status; });

    // Heartbeat counters of the N9 and the CR4.
    onRead(0xC2EC, [this](u32 stored) { return settings.n9_dead ? stored : word(0xC2EC) = u32(now() / 100) + 1; });
    onReadAt(0x82000200,
             [this, last = 0u](u32) mutable { return settings.cr4_dead ? last : last = u32(now() / 100) + 1; });

    mac = std::make_unique<MacTables>(*this);
    dma = std::make_unique<HostDma>(*this, in->bus);
    data = std::make_unique<DataPath>(*this);
    efuse = std::make_unique<Efuse>(*this, options);
    recovery = std::make_unique<Recovery>(*this);
    firmware = std::make_unique<Firmware>(*this);
}

Chip::~Chip()
{
    kern::event_cancel(in->event);
    for (const std::string &why : violations)
        report_unread_violation(why);
}

void Chip::plugged(kern::Bus &bus) { in->bus = &bus; }

u32 Chip::barSize() const { return BAR_SIZE; }

u32 Chip::config(u32 offset) const
{
    if (in->gone)
        return GONE;
    switch (offset & ~3u) {
    case 0x00:
        return DEVICE << 16 | VENDOR;
    case 0x08:
        return 0x02800000; // class code of a network controller
    case 0x2C:
        return DEVICE << 16 | VENDOR;
    default:
        return 0;
    }
}

u32 Chip::read(u32 offset)
{
    if (++in->accesses == in->turn_at)
        in->turn();
    if (in->gone || offset >= BAR_SIZE)
        return GONE;
    if (offset < DIRECT_END && !in->live[offset / 4])
        return in->words[offset / 4];

    u32 address = offset & ~3u;
    for (const Window &window : WINDOWS)
        if (offset - window.start < window.size)
            address = in->words[window.base_register / 4] + (address - window.start);
    return readAsProcessor(address);
}

u32 Chip::readAsProcessor(u32 address)
{
    in->depth++;
    u32 value = 0;
    if (const u32 direct = offsetOf(address); direct != NOWHERE)
        value = in->read(in->words[direct / 4], in->live[direct / 4]);
    else if (const auto found = in->outside.find(address); found != in->outside.end())
        value = in->read(found->second.value, found->second.handler);
    in->depth--;
    return value;
}

void Chip::write(u32 offset, u32 value)
{
    if (++in->accesses == in->turn_at)
        in->turn();
    if (in->gone || offset >= BAR_SIZE)
        return;
    if (offset < DIRECT_END && !in->live[offset / 4]) {
        in->words[offset / 4] = value;
        return;
    }

    u32 address = offset & ~3u;
    for (const Window &window : WINDOWS)
        if (offset - window.start < window.size)
            address = in->words[window.base_register / 4] + (address - window.start);
    const u32 direct = offsetOf(address);
    Impl::Outside *far = direct == NOWHERE ? &in->outside[address] : nullptr;
    u32 &stored = far ? far->value : in->words[direct / 4];
    const u32 place = far ? far->handler : in->live[direct / 4];
    in->depth++;
    if (in->handlers[place].write)
        value = in->handlers[place].write(stored, value);
    stored = value;
    in->depth--;
}

u32 &Chip::word(u32 offset) { return in->words[offset / 4]; }

u32 Chip::peek(u32 offset) const { return peekAt(offset); }

void Chip::poke(u32 offset, u32 value) { pokeAt(offset, value); }

u32 Chip::peekAt(u32 chip_address) const
{
    if (const u32 offset = offsetOf(chip_address); offset != NOWHERE)
        return in->words[offset / 4];
    const auto found = in->outside.find(chip_address & ~3u);
    return found == in->outside.end() ? 0 : found->second.value;
}

void Chip::pokeAt(u32 chip_address, u32 value)
{
    if (const u32 offset = offsetOf(chip_address); offset != NOWHERE)
        in->words[offset / 4] = value;
    else
        in->outside[chip_address & ~3u].value = value;
}

void Chip::onRead(u32 offset, std::function<u32(u32)> handler) { onReadAt(offset, std::move(handler)); }

void Chip::onWrite(u32 offset, std::function<u32(u32, u32)> handler) { onWriteAt(offset, std::move(handler)); }

void Chip::onReadAt(u32 chip_address, std::function<u32(u32)> handler)
{
    in->handlerAt(chip_address).read = std::move(handler);
}

void Chip::onWriteAt(u32 chip_address, std::function<u32(u32, u32)> handler)
{
    in->handlerAt(chip_address).write = std::move(handler);
}

void Chip::setClearOnRead(u32 offset) { in->handlerAt(offset).clears = true; }

void Chip::raiseInterruptSources(u32 sources)
{
    word(SOURCE) |= sources;
    in->updateInterruptLine();
}

void Chip::sendToHost(Up ring, std::span<const u8> buffer, bool must_arrive)
{
    dma->sendToHost(ring, buffer, must_arrive);
}

bool Chip::readHostMemory(u32 bus_address, std::span<u8> bytes)
{
    return !in->gone && in->bus && in->bus->read(bus_address, bytes);
}

void Chip::scheduleAction(u64 us, std::function<void()> run)
{
    if (in->gone)
        return;
    in->actions.push_back({now() + us, in->sequence++, std::move(run)});
    std::push_heap(in->actions.begin(), in->actions.end());
    in->scheduleChipEvent();
}

void Chip::attachToMedium(air::Medium &medium) { antenna = std::make_unique<Antenna>(*this, medium); }

u64 Chip::now() const { return kern::now_us(); }

// Returns the ownership of the chip to the host after OWNERSHIP_US. If the watchdog resets the chip first, the ROM code
// returns the ownership after the reset.
void Chip::scheduleOwnershipReturn()
{
    in->asked_for = true;
    scheduleAction(OWNERSHIP_US, [this] {
        if (settings.refuses_ownership)
            return;
        in->asked_for = false;
        word(OWNERSHIP) &= ~1u;
        if (settings.silent_ownership)
            return;
        word(MCU_STATUS) = 1; // the other bits are 0, since they report steps of an error recovery
        raiseInterruptSources(MCU_SOURCE);
    });
}

void Chip::resetByWatchdog()
{
    in->actions.clear();
    kern::event_cancel(in->event);
    settings.refuses_ownership = false;
    word(OWNERSHIP) |= 1;
    recovery->reset();
    dma->dropWaitingBuffers();
    data->reset();
    firmware->reset();
    if (in->asked_for)
        scheduleOwnershipReturn();
}

void Chip::reportViolation(const std::string &why, bool fatal)
{
    violations.push_back(why);
    if (fatal && settings.violations_are_fatal)
        kern::panic("chip: %s", why.c_str());
}

void Chip::vanish()
{
    if (in->gone)
        return;
    in->gone = true;
    in->updateInterruptLine();
    in->actions.clear();
    kern::event_cancel(in->event);
    dma->stopEngines();
    data->reset();
}

void Chip::vanishAfterAccesses(u64 accesses)
{
    runAfterAccesses(accesses, [this] { vanish(); });
}

void Chip::runAfterAccesses(u64 accesses, std::function<void()> happens)
{
    in->turn_at = in->accesses + accesses;
    in->turn = std::move(happens);
}

bool Chip::gone() const { return in->gone; }

u64 Chip::accesses() const { return in->accesses; }

bool Chip::isInRegisterAccess() const { return in->depth != 0; }

} // namespace chip
