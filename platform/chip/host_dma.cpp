#include "platform/chip/host_dma.h"

#include "platform/chip/data_path.h"
#include "platform/chip/firmware.h"
#include "platform/chip/mac_tables.h"

#include <algorithm>

namespace chip {
namespace {

// Offsets of a ring's registers from Ring::base.
constexpr u32 RING_BASE = 0x0, RING_COUNT = 0x4, RING_CPU = 0x8, RING_DMA = 0xC;

constexpr u32 CONFIG = 0x4208, RESET_INDEX = 0x420C, PROBE = 0x4244;
constexpr u32 TX_ON = 1u << 0, TX_BUSY = 1u << 1, RX_ON = 1u << 2, RX_BUSY = 1u << 3;
constexpr u32 RX_COHERENT = 1u << 20, TX_COHERENT = 1u << 21;

constexpr u8 TX_FREE = 6; // type of a buffer that returns tokens to the host

constexpr u32 PACKET_LIMIT = 0x8000; // longest packet that fits into the chip's packet memory
constexpr u32 BURST = 32;            // limit of descriptors that the chip reads from a TX ring without a pause
constexpr u32 VISIT_US = 1, NEXT_VISIT_US = 5;
// After every DONE_PER_EMPTY_INTERRUPT finished descriptors, the chip raises one interrupt that has no work behind it,
// EMPTY_INTERRUPT_DELAY_US after the real one.
constexpr u32 DONE_PER_EMPTY_INTERRUPT = 1021, EMPTY_INTERRUPT_DELAY_US = 100;

// A DMA descriptor in the host's memory: four little-endian words.
struct Descriptor {
    u32 words[4];
    u32 pointer(int segment) const { return words[segment ? 2 : 0]; }
    u32 length(int segment) const { return words[1] >> (segment ? 0 : 16) & 0x3FFF; }
    bool last(int segment) const { return words[1] >> (segment ? 14 : 30) & 1; }
    bool done() const { return words[1] >> 31; }
};

std::span<u8> bytes(Descriptor &d) { return {reinterpret_cast<u8 *>(d.words), sizeof d.words}; }

} // namespace

HostDma::HostDma(Chip &c, kern::Bus *&b) : chip(c), bus(b)
{
    for (u32 i = 0; i < down.size(); i++) {
        down[i].base = 0x4300 + 0x10 * i;
        down[i].done = 1u << (4 + i);
    }
    for (u32 i = 0; i < up.size(); i++) {
        up[i].base = 0x4400 + 0x10 * i;
        up[i].done = 1u << i;
    }
    tx_event = {.run = [](void *self) { static_cast<HostDma *>(self)->processTxRings(); }, .owner = this};
    rx_event = {.run = [](void *self) { static_cast<HostDma *>(self)->fillRxRings(); }, .owner = this};

    const auto look = [this](u32, u32 written) {
        scheduleVisit(tx_event, VISIT_US);
        return written;
    };
    const auto keep = [](u32 stored, u32) { return stored; };
    for (TxRing &ring : down) {
        chip.onWrite(ring.base + RING_CPU, look);
        chip.onWrite(ring.base + RING_DMA, keep);
        chip.onWrite(ring.base + RING_BASE, [this, &ring](u32, u32 written) {
            ring.broken = false;
            ring.length = 0;
            // A new base address of a data ring means that the host has set up its rings again. The frames and tokens
            // that the chip still has belong to the old rings, and are dropped.
            if (&ring <= &down[1]) {
                chip.data->reset();
                dropTokenEvents();
            }
            return written;
        });
    }
    for (RxRing &ring : up) {
        chip.onWrite(ring.base + RING_CPU, [this](u32, u32 written) {
            scheduleVisit(rx_event, VISIT_US);
            return written;
        });
        chip.onWrite(ring.base + RING_DMA, keep);
        chip.onWrite(ring.base + RING_BASE, [&ring](u32, u32 written) {
            ring.broken = false;
            return written;
        });
    }

    chip.onRead(CONFIG, [this](u32 stored) { return readDmaConfig(stored); });
    chip.onWrite(CONFIG, [this](u32, u32 written) {
        scheduleVisit(tx_event, VISIT_US);
        scheduleVisit(rx_event, VISIT_US);
        return written & ~(TX_BUSY | RX_BUSY);
    });
    chip.onWrite(RESET_INDEX, [this](u32, u32 written) {
        if (written == 0xFFFFFFFF)
            resetRings();
        return 0u;
    });
    chip.onRead(PROBE, [this](u32 selector) {
        const bool tx = selector == 0x98000000, rx = selector == 0x28000000;
        if (!tx && !rx)
            return selector;
        const bool stalled = tx ? chip.settings.tx_stalled : chip.settings.rx_stalled;
        return selector | u32(stalled) << 8 | u32(chip.settings.rx_pse_idle) << 9;
    });
}

HostDma::~HostDma() { stopEngines(); }

void HostDma::stopEngines()
{
    kern::event_cancel(tx_event);
    kern::event_cancel(rx_event);
}

void HostDma::dropWaitingBuffers()
{
    for (RxRing &ring : up)
        ring.waiting.clear();
}

// Drops events that return tokens and still wait for an RX slot. The host will use the same token numbers for new
// frames, and would free the new frames too early.
void HostDma::dropTokenEvents()
{
    for (RxRing &ring : up)
        std::erase_if(ring.waiting, [](const auto &buffer) { return buffer.size() > 3 && buffer[3] >> 5 == TX_FREE; });
}

u32 &HostDma::at(const Ring &ring, u32 offset) const { return chip.word(ring.base + offset); }

bool HostDma::hasNewDescriptors(const Ring &ring) const
{
    return at(ring, RING_CPU) != at(ring, RING_DMA) && !ring.broken;
}

bool HostDma::canReadHostMemory() const { return !is_held && !chip.gone() && chip.peek(CONFIG) & TX_ON; }

std::size_t HostDma::waiting(Up ring) const { return up[u32(ring)].waiting.size(); }

bool HostDma::isTxRingIdle(Down ring) const { return !hasNewDescriptors(down[u32(ring)]); }

// Returns the DMA configuration with its busy bits. A direction is busy while its event is pending or a test has
// stalled it, even if the host has switched this direction off.
u32 HostDma::readDmaConfig(u32 stored) const
{
    if (kern::event_pending(tx_event) || chip.settings.tx_stalled)
        stored |= TX_BUSY;
    if (kern::event_pending(rx_event) || chip.settings.rx_stalled)
        stored |= RX_BUSY;
    return stored;
}

void HostDma::resetRings()
{
    for (TxRing &ring : down) {
        at(ring, RING_DMA) = 0;
        ring.broken = false;
        ring.length = 0;
    }
    for (RxRing &ring : up) {
        at(ring, RING_DMA) = 0;
        ring.broken = false;
    }
    is_held = false;
}

void HostDma::setEnginesPaused(bool still) { is_held = still; }

void HostDma::scheduleVisit(kern::Event &event, u64 us)
{
    if (!chip.gone() && !kern::event_pending(event))
        kern::schedule_event_in(event, us);
}

// Raises the interrupt of a ring for a finished descriptor. Sometimes raises it a second time, when the host has
// probably handled the descriptor: the hardware does not guarantee that there is work behind each interrupt.
void HostDma::raiseDoneInterrupt(const Ring &ring)
{
    const u32 late_us = chip.settings.extra_delay_us / 8;
    const auto raiseInterruptSources = [this, source = ring.done] { chip.raiseInterruptSources(source); };
    if (late_us)
        chip.scheduleAction(late_us, raiseInterruptSources);
    else
        raiseInterruptSources();
    if (++told % DONE_PER_EMPTY_INTERRUPT == 0)
        chip.scheduleAction(late_us + EMPTY_INTERRUPT_DELAY_US, raiseInterruptSources);
}

void HostDma::stopRing(Ring &ring, u32 sources, const std::string &why)
{
    ring.broken = true;
    chip.raiseInterruptSources(sources);
    chip.reportViolation(why, !sources); // an error that has an interrupt source of its own does not end the process
}

// --- TX rings ---------------------------------------------------------------------------------------------

void HostDma::processTxRings()
{
    if (!canReadHostMemory() || chip.settings.tx_stalled)
        return;

    bool more = false;
    for (u32 i = 0; i < down.size(); i++) {
        for (u32 n = 0; n < BURST && hasNewDescriptors(down[i]); n++)
            if (!processTxDescriptor(Down(i), down[i]))
                break;
        more |= hasNewDescriptors(down[i]);
    }
    if (more)
        scheduleVisit(tx_event, NEXT_VISIT_US);
    chip.data->scheduleSending();
}

// Reads one descriptor. If it ends a packet, passes the packet to the data path or the firmware. False: the ring was
// stopped, or the card was removed.
bool HostDma::processTxDescriptor(Down kind, TxRing &ring)
{
    const u32 index = at(ring, RING_DMA), count = at(ring, RING_COUNT);
    if (index >= count || at(ring, RING_CPU) >= count)
        return stopRing(ring, 0, "a TX ring's index lies behind its end"), false;

    const u32 address = at(ring, RING_BASE) + 16 * index;
    Descriptor d;
    if (!bus->read(address, bytes(d)))
        return stopRing(ring, 0, "a TX descriptor lies in memory that is not mapped"), false;
    if (d.done())
        return stopRing(ring, TX_COHERENT, "a TX descriptor was not handed over"), false;

    if (!ring.packet)
        ring.packet = std::make_unique_for_overwrite<u8[]>(PACKET_LIMIT);
    bool ends = false;
    for (int segment = 0; segment < 2 && !ends; segment++) {
        const u32 length = d.length(segment);
        if (ring.length + length > PACKET_LIMIT)
            return stopRing(ring, 0, "a TX packet without an end"), false;
        if (length && !bus->read(d.pointer(segment), {ring.packet.get() + ring.length, length}))
            return stopRing(ring, 0, "a TX descriptor names memory that is not mapped"), false;
        ring.length += length;
        ends = d.last(segment);
    }

    d.words[1] |= 1u << 31;
    bus->write(address + 4, bytes(d).subspan(4, 4));
    at(ring, RING_DMA) = index + 1 == count ? 0 : index + 1;
    raiseDoneInterrupt(ring);

    if (!ends)
        return true;
    const std::span<const u8> packet{ring.packet.get(), ring.length};
    ring.length = 0;
    if (kind == Down::Tx0 || kind == Down::Tx1)
        chip.data->receiveFromHost(kind, packet);
    else
        chip.firmware->receiveFromHost(kind, packet);
    return !chip.gone();
}

// --- RX rings ---------------------------------------------------------------------------------------------

void HostDma::sendToHost(Up which, std::span<const u8> buffer, bool must_arrive)
{
    RxRing &ring = up[u32(which)];
    if (chip.gone() || buffer.empty())
        return;
    if (!chip.isInRegisterAccess() && deliverWaitingBuffers(ring) && fillSlots(ring, buffer))
        return;
    if (must_arrive) {
        ring.waiting.emplace_back(buffer.begin(), buffer.end());
        scheduleVisit(rx_event, VISIT_US);
    } else {
        chip.mac->addToMibCounter(0, 0x18, 1);
    }
}

void HostDma::fillRxRings()
{
    for (RxRing &ring : up)
        deliverWaitingBuffers(ring);
}

bool HostDma::deliverWaitingBuffers(RxRing &ring)
{
    while (!ring.waiting.empty()) {
        if (!fillSlots(ring, ring.waiting.front()))
            return false;
        ring.waiting.pop_front();
    }
    return true;
}

// Writes a buffer to as many slots as it needs. False: there are too few free slots, RX DMA is off, paused or stalled,
// or an error has stopped the ring.
bool HostDma::fillSlots(RxRing &ring, std::span<const u8> buffer)
{
    if (is_held || ring.broken || chip.settings.rx_stalled || !(chip.peek(CONFIG) & RX_ON))
        return false;
    const u32 base = at(ring, RING_BASE), count = at(ring, RING_COUNT), cpu = at(ring, RING_CPU);
    u32 index = at(ring, RING_DMA);
    if (index == cpu)
        return false;
    if (index >= count || cpu >= count)
        return stopRing(ring, 0, "an RX ring's index lies behind its end"), false;

    std::array<Descriptor, 64> slots;
    u32 used = 0;
    for (u32 room = 0; room < buffer.size(); used++) {
        const u32 slot = (index + used) % count;
        if (slot == cpu || used == slots.size())
            return false;
        Descriptor &d = slots[used];
        if (!bus->read(base + 16 * slot, bytes(d)))
            return stopRing(ring, 0, "an RX descriptor lies in memory that is not mapped"), false;
        if (d.done())
            return stopRing(ring, RX_COHERENT, "an RX descriptor was not handed over"), false;
        if (!d.length(0))
            return stopRing(ring, 0, "an RX descriptor gives a buffer of no size"), false;
        room += d.length(0);
    }

    for (u32 i = 0; i < used; i++) {
        Descriptor &d = slots[i];
        const u32 length = u32(std::min<std::size_t>(d.length(0), buffer.size()));
        if (!bus->write(d.pointer(0), buffer.first(length)))
            return stopRing(ring, 0, "an RX descriptor names memory that is not mapped"), false;
        buffer = buffer.subspan(length);
        d.words[1] = (d.words[1] & 0xFFFF) | length << 16 | u32(buffer.empty()) << 30 | 1u << 31;
        d.words[3] = 0;
        bus->write(base + 16 * index + 4, bytes(d).subspan(4));
        index = index + 1 == count ? 0 : index + 1;
        at(ring, RING_DMA) = index;
        raiseDoneInterrupt(ring);
    }
    return true;
}

} // namespace chip
