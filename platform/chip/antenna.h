// Connects the chip model to the simulated medium. Sends the chip's frames to the medium, and passes frames on the
// channels of its bands to the chip's receive path.
#pragma once

#include "platform/air/medium.h"
#include "platform/chip/data_path.h"

namespace chip {

class Antenna final : public air::Listener {
  public:
    Antenna(Chip &, air::Medium &);
    ~Antenna() override;

    // Sends a frame to the medium. An 802.3 frame gets its 802.11 header here. False: the frame needed an
    // acknowledgment and got none.
    bool sendToMedium(const Sent &, std::span<const u8> frame);

    bool isTunedTo(u8 channel) const override { return bandTunedTo(channel) < 2; }
    bool hasAddress(const air::Address &) const override;
    bool detectsFrame(const air::Frame &) const override;
    void receiveFrame(const air::Frame &) override;
    void hearRadar(u8 channel) override;

  private:
    u32 bandTunedTo(u8 channel) const; // returns the band, or 2 if no band receives on this channel
    air::Bytes buildDataHeader(const Sent &, std::span<const u8> ethernet) const;

    Chip &chip;
    air::Medium &medium;
};

} // namespace chip
