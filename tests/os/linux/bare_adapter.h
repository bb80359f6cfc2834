// An adapter on a card that is nothing but registers: what the OS layer needs, without the rest of the driver.
#pragma once

#include "tests/os/linux/bound_card.h"

#include <map>

// Interrupt sources are latched, cleared by writing one, and masked, as the chip has them.
class RegisterCard final : public kern::Card {
  public:
    static constexpr u32 INT_SOURCE = 0x4200, INT_MASK = 0x4204;

    void plugged(kern::Bus &slot) override { bus = &slot; }
    u32 config(u32 offset) const override { return offset == 0 ? 0x5290514C : 0; }
    u32 barSize() const override { return 0x100000; }
    u32 read(u32 offset) override;
    void write(u32 offset, u32 value) override;

    void fire(u32 sources); // as events of the card do: served when the CPU next looks
    std::map<u32, u32> registers;
    std::string writes; // "4200=1 4204=fe " since the test emptied it
    bool gone = false;  // all ones everywhere

  private:
    void setLine() { bus->interrupt((registers[INT_SOURCE] & registers[INT_MASK]) != 0); }
    kern::Bus *bus = nullptr;
};

struct BareAdapter {
    explicit BareAdapter(kern::Options = {});

    kern::Kernel kernel;
    RegisterCard card;
    BoundCard bound;
    kern::PciDev *pci = bound.pci;
    VSMP_ADAPTER *pAd = bound.pAd;
};
