// Sends the beacon of each BSS at every beacon interval. The firmware has a template of each beacon, and updates its
// timestamp, sequence number, TIM and channel switch count.
#pragma once

#include "platform/chip/bytes.h"

namespace chip {

class Firmware;

class Beacons {
  public:
    explicit Beacons(Firmware &its_firmware) : fw(its_firmware) {}

    void restartSchedule(); // call it when a beacon was added, changed or removed
    // silent: true stops the beacons of a band and the frames from the host, during a CAC (channel availability check).
    // Command 0x3A sets this.
    void setBandSilenced(u8 band, bool silent) { held[band] = silent; }
    bool isBandSilenced(u8 band) const { return held[band]; }
    void clearSilencedBands() { held[0] = held[1] = false; }

  private:
    u64 beaconIntervalUs(std::size_t own_mac) const;
    void scheduleNextBeacon();
    void sendDueBeacons();
    void sendBeacon(std::size_t own_mac);
    // own_mac: index of the BSS's address in State::own_macs. Returns the WTBL entry for the BSS's group frames, or
    // WTBL_ENTRIES if there is no such BSS
    u32 groupEntryOf(std::size_t own_mac) const;
    Block buildTim(std::size_t own_mac, bool dtim) const;

    Firmware &fw;
    u32 version = 0;
    bool held[2]{};
};

} // namespace chip
