// Settings that the host has sent to the running firmware, for tests and for the data path. Chip::state contains
// further fields of interfaces, BSSs, stations and bands. Chip::mac contains the words of the station table.
#pragma once

#include "platform/chip/bytes.h"
#include "platform/chip/state.h"

#include <map>
#include <set>

namespace chip {

struct Asked {
    struct Bss {
        u32 network_type, connection_type;
        u16 beacon_interval;
        u8 dtim_period, cipher;
        u8 channel, centre, centre2, width;
        u32 tsf_offset;
        u16 broadcast_rate, multicast_rate;
        bool short_preamble, synchronised;
    };
    std::array<Bss, 64> bsses;

    struct Key {
        u8 algorithm, id, length;
        std::array<u8, 32> bytes;
    };
    struct Peer {
        u32 connection_type;
        u8 state;             // 0: disconnected, 1: connected, 2: connected, and the port is open
        bool has_ht, has_vht; // true: the host has sent the station's HT or VHT capabilities
        // rates from element 1 of the station record. HT and VHT rates are dropped unless the host has already sent
        // these capabilities
        Block rates;
        Key key;                                // key that was installed last, unless the host has removed it
        std::array<u8, 8> sent_ba, received_ba; // block-ack window of each TID; 0: no session
        // for each TID, the earliest time in µs at which the firmware again suggests a block-ack session to the host
        std::array<u64, 8> next_block_ack_suggestion;
        // U-APSD: bits of the delivery-enabled and trigger-enabled access categories (BE, BK, VI, VO), and the length
        // of a service period (n: 2 * n frames, 0: all)
        u8 delivers, triggers, period;
    };
    std::array<Peer, 128> stations;

    // A beacon that the firmware sends periodically. Its index in "beacons" is the index of the BSS's MAC address in
    // State::own_macs.
    struct Beacon {
        bool enabled;
        u8 band;
        u16 tim_at, csa_at;
        u8 csa_count;
        Block frame, tim;
        u16 sequence; // sequence number of the next beacon
    };
    std::array<Beacon, 64> beacons;

    struct Tuning {
        u8 reason, power_drop;
        std::array<u8, 49> limits; // transmit power limits by rate
        std::array<u8, 4> stream_deltas;
        u8 rx_path, channel; // rx_path and channel are set only in Band::path
    };
    struct Band {
        // channel: parameters of the last channel switch. path: parameters of the last command that set the receive
        // antennas
        Tuning channel, path;
        u8 slot_time = 20, sifs = 10, rifs = 2; // µs. The default slot is the long one
        u16 eifs = 360;
        std::array<std::array<u8, 10>, 2> bf_backoff;
        std::array<u8, 12> protection, rts;
        // false: the host has disabled the MAC. This is only stored: frames are still sent and received
        bool mac_enabled = true;
        // true: radar was detected, and the band sends no data until the host permits it
        bool silenced_by_radar = false;
        struct Test {
            bool sends = true, hears = true;
            // true: the band receives frames even if "hears" is false, and reports a receive vector for each frame
            bool vectors = false;
            bool for_others = false;
            u32 only_length = 0; // if not 0, the band receives only frames of this length
            // true: an automatic correction of the transmit power is on. The model only stores and reports this.
            // Index 0: correction by signal strength (TSSI), 1: predistortion (DPD), 2: correction by temperature
            std::array<bool, 3> corrects{true, true, true};
            bool tone = false, carrier = false;
        } test; // settings of test mode functions. They stay as they are when test mode ends
    };
    std::array<Band, 2> bands;

    struct {
        u8 channel, centre, width;
    } background; // channel on which the second receive path listens while the band serves its own channel; 0: none
    std::array<bool, 2> detectors; // true: this radar detector is running

    struct Queue {
        u8 aifsn, cw_min;
        u16 cw_max, txop;
    };
    std::array<Queue, 16> queues; // index: 4 * WMM set + access category (BK 0, BE 1, VI 2, VO 3)

    bool dual_band;
    std::map<std::pair<u8, u8>, u8> band_of; // band of each resource, by resource type and index

    Block tables;                                    // calibration and power tables, as the host sent them
    std::map<std::pair<u32, u32>, u32> rf_registers; // values of the RF registers, by RF path and offset
    u32 test_mode;                                   // mode that the host has set for the RF tests; 0: normal operation

    std::map<u8, Block> test_functions; // newest parameters of each test mode function
    Block thermal;                      // temperature levels of the thermal protection
    // What the host has set by the transmit power command (0x58). Key: action (byte 0 of the command) and band, which
    // is 0 for all actions above 2. Value: byte 1, mostly 1 for on and 0 for off. Actions 3, 7 and 11 have no entry
    std::map<std::pair<u8, u8>, u8> power;
    std::map<std::pair<u8, u32>, Block> airtime; // newest airtime records, by extended id and first word of the command
    // Stations in each multicast group, by the group's address and BSS. 255 instead of a station: the host has created
    // the group without a station.
    std::map<Block, std::set<u8>> groups;
    bool suggests_block_ack; // true: the firmware suggests block-ack sessions for stations to which the chip sends data
    u64 block_ack_suggestion_interval_us;

    // Beamforming data from the host. Keys: {6, profile} for tags, {8, profile | subcarrier << 8} for angles,
    // {10, profile} for phase noise, {14, channel group} for the phase calibration. These first numbers are actions of
    // the beamforming command (0x1E). {0xFF, station} is for the beamforming element of a station's record.
    std::map<std::pair<u8, u32>, Block> profiles;
    // Newest parameters from the host for MU-MIMO (command 0x40) and its rate adaptation (0x55). Key: the command, and
    // the request id, which is the command's first word. For some queries, tests store the values to be returned.
    std::map<std::pair<u8, u32>, Block> multi_user;

    // Calibration results that the driver had stored and has sent back to the chip. Key: extended id of the command,
    // and frequency in MHz or channel group.
    std::map<std::pair<u8, u32>, Block> calibration;
    // true: the host wants received data as 802.3 frames. This is only stored: the data path does not use it
    bool translates;
    // EtherTypes that shall stay in 802.11 frames, by index in the chip's list. They are only stored: the data path has
    // a fixed list
    std::map<u8, u16> untranslated;
    // Entry 2 * n is the address of repeater client n. Entry 2 * n + 1 is the address of its root access point.
    std::map<u8, Address> repeated;
};

} // namespace chip
