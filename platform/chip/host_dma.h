// DMA engine of the chip. Reads packets from the TX rings in the host's memory, and writes buffers to the RX rings.
#pragma once

#include "platform/chip/chip.h"
#include "platform/kernel/sched.h"

#include <array>
#include <deque>

namespace chip {

class HostDma {
  public:
    HostDma(Chip &, kern::Bus *&);
    ~HostDma();

    void sendToHost(Up, std::span<const u8> buffer, bool must_arrive);
    bool canReadHostMemory() const; // true: TX DMA is enabled and not paused, and the card is present
    void setEnginesPaused(bool);    // pauses or resumes both directions, for an error recovery
    bool held() const { return is_held; }
    void stopEngines();        // call it when the card is removed
    void dropWaitingBuffers(); // drops buffers that wait for a free RX slot, after a reset of the processors
    std::size_t waiting(Up) const;
    // true: the chip has read everything that the host put into the ring, or an error has stopped the ring
    bool isTxRingIdle(Down) const;

  private:
    struct Ring {
        u32 base;    // offset of the ring's registers
        u32 done;    // interrupt source for finished descriptors
        bool broken; // true: an error has stopped the ring. It works again after the host has set it up anew
    };
    struct TxRing : Ring {
        std::unique_ptr<u8[]> packet;
        u32 length; // bytes so far of a packet that continues in the next descriptor
    };
    struct RxRing : Ring {
        std::deque<std::vector<u8>> waiting;
    };

    u32 &at(const Ring &, u32 offset) const;
    bool hasNewDescriptors(const Ring &) const;
    void dropTokenEvents();
    void raiseDoneInterrupt(const Ring &); // raises the ring's interrupt for a finished descriptor
    void stopRing(Ring &, u32 sources, const std::string &why);
    u32 readDmaConfig(u32 stored) const;
    void resetRings();
    void scheduleVisit(kern::Event &, u64 us);
    void processTxRings();
    bool processTxDescriptor(Down, TxRing &);
    void fillRxRings();
    bool fillSlots(RxRing &, std::span<const u8>);
    bool deliverWaitingBuffers(RxRing &);

    Chip &chip;
    kern::Bus *&bus;
    std::array<TxRing, 4> down{};
    std::array<RxRing, 2> up{};
    kern::Event tx_event{}, rx_event{};
    bool is_held = false;
    u32 told = 0;
};

} // namespace chip
