// What the chip knows of the radio world: written by the firmware as commands arrive, read by the data path
// and by tests. The chip's own account: nothing here is the driver's.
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
    bool known; // an entry of the WTBL that names a peer
    bool connected;
    Address address;
    u8 bss;            // index of its BSS
    u8 own_mac;        // 15: none
    bool untranslated; // its data comes up as 802.11 frames
    bool unreceived;   // its frames are dropped: the entry lacks RCA2 or RV
    u16 aid;
    bool qos;
};

struct Band {
    bool on = true; // until the host switches its radio off
    u8 control_channel, central_channel, central_channel2, bandwidth;
    u8 tx_streams, rx_streams;
    u64 tuned_at;  // µs
    bool scanning; // on a visit to another channel
};

struct State {
    std::array<OwnMac, 64> own_macs;
    std::array<Bss, 64> bsses;
    std::array<Station, 128> stations;
    std::array<Band, 2> bands;
};

} // namespace chip
