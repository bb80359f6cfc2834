// State of interfaces, BSSs, stations and bands in the chip. The firmware model writes it when commands arrive. The
// data path and tests read it. It is independent of the driver's own records.
#pragma once

#include "platform/kernel/types.h"

#include <array>

namespace chip {

using Address = std::array<u8, 6>;

struct OwnMac {
    bool active;
    u8 band;
    Address address;
};

struct Bss {
    bool active;
    u8 own_mac;
    u8 wmm_set;
    u16 bmc_wlan_idx;
    Address bssid;
    bool beacon;
};

struct Station {
    bool known; // true: the WTBL entry contains the address of a station or access point
    bool connected;
    Address address;
    u8 bss;            // index in State::bsses
    u8 own_mac;        // index in State::own_macs; 14: entry for a root access point's group frames; 15: none
    bool untranslated; // true: the host receives the station's data as 802.11 frames, not as 802.3 frames
    bool unreceived;   // true: the chip drops frames from the station, because RCA2 or RV is not set in the WTBL entry
    u16 aid;
    bool qos;
};

struct Band {
    bool on = true; // false: the host has switched the radio off
    u8 control_channel, central_channel, central_channel2, bandwidth;
    u8 tx_streams, rx_streams;
    u64 tuned_at;  // time of the last channel switch in µs
    bool scanning; // true: the band is on another channel for a scan
};

struct State {
    std::array<OwnMac, 64> own_macs;
    std::array<Bss, 64> bsses;
    std::array<Station, 128> stations;
    std::array<Band, 2> bands;
};

} // namespace chip
