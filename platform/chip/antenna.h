// The card on the air: what the chip sends leaves by the medium, and what it hears on a tuned channel comes up as its
// receiver reports it.
#pragma once

#include "platform/air/medium.h"
#include "platform/chip/data_path.h"

namespace chip {

class Antenna final : public air::Listener {
  public:
    Antenna(Chip &, air::Medium &);
    ~Antenna() override;

    // A frame that leaves: an 802.3 frame gets its 802.11 header here. False: nobody acknowledged it.
    bool sendToMedium(const Sent &, std::span<const u8> frame);

    bool isTunedTo(u8 channel) const override { return bandTunedTo(channel) < 2; }
    bool hasAddress(const air::Address &) const override;
    void receiveFrame(const air::Frame &) override;
    void hearRadar(u8 channel) override;

  private:
    u32 bandTunedTo(u8 channel) const; // 2: none
    air::Bytes buildDataHeader(const Sent &, std::span<const u8> ethernet) const;

    Chip &chip;
    air::Medium &medium;
};

} // namespace chip
