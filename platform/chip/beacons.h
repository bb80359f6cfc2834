// Beacon time: the firmware sends each BSS's template at every interval, with its time stamp and counts.
#pragma once

#include "platform/chip/bytes.h"

namespace chip {

class Firmware;

class Beacons {
  public:
    explicit Beacons(Firmware &its_firmware) : fw(its_firmware) {}

    void restartSchedule(); // a template came or went
    // Command 3A: a band is silent while it waits for radar.
    void setBandSilenced(u8 band, bool silent) { held[band] = silent; }
    bool isBandSilenced(u8 band) const { return held[band]; }
    void clearSilencedBands() { held[0] = held[1] = false; }

  private:
    u64 beaconIntervalUs(std::size_t own_mac) const; // µs
    void scheduleNextBeacon();
    void sendDueBeacons();
    void sendBeacon(std::size_t own_mac);
    u32 groupEntryOf(std::size_t own_mac) const; // the entry of its BSS's group frames
    Block buildTim(std::size_t own_mac, bool dtim) const;

    Firmware &fw;
    u32 version = 0;
    bool held[2]{};
};

} // namespace chip
