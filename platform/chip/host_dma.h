// The DMA engine: takes what the host puts into the TX rings, and fills the buffers of the RX rings.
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
    bool canReadHostMemory() const; // may read the host's memory
    void setEnginesPaused(bool);    // error recovery: both engines stand still
    bool held() const { return is_held; }
    void stopEngines();        // the card is gone
    void dropWaitingBuffers(); // what waits to go up, after a reset of the processors
    std::size_t waiting(Up) const;
    bool isTxRingIdle(Down) const; // everything that the host handed over was taken

  private:
    struct Ring {
        u32 base;    // of its registers
        u32 done;    // its interrupt source
        bool broken; // until the rings are set up again
    };
    struct TxRing : Ring {
        std::unique_ptr<u8[]> packet;
        u32 length; // of a packet that goes on in the next descriptor
    };
    struct RxRing : Ring {
        std::deque<std::vector<u8>> waiting;
    };

    u32 &at(const Ring &, u32 offset) const;
    bool hasNewDescriptors(const Ring &) const;
    void dropTokenEvents();
    void raiseDoneInterrupt(const Ring &); // of a descriptor that is done
    void stopRing(Ring &, u32 sources, const std::string &why);
    u32 readDmaConfig(u32 stored) const;
    void resetRings();
    void scheduleVisit(kern::Event &, u64 us);
    void processTxRings();
    bool takeDescriptor(Down, TxRing &);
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
