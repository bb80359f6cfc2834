// What the host asked of the running firmware, for tests and for the data path. What describes interfaces, BSSs,
// stations and bands lies in Chip::state, the words of the station table in Chip::mac.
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
        u8 state;                               // 0 gone, 1 connected, 2 port open
        bool has_ht, has_vht;                   // the record has the station's HT or VHT capabilities
        Block rates;                            // element 1 of the record; HT and VHT only with their capabilities
        Key key;                                // the newest
        std::array<u8, 8> sent_ba, received_ba; // window of each TID's agreement, 0: none
        std::array<u64, 8> next_block_ack_suggestion; // when, in µs
        u8 delivers, triggers, period;                // U-APSD: categories (BE, BK, VI, VO); frames: 0 all, else 2 * n
    };
    std::array<Peer, 128> stations;

    // A beacon that the firmware sends by itself; by own-MAC.
    struct Beacon {
        bool enabled;
        u8 band;
        u16 tim_at, csa_at;
        u8 csa_count;
        Block frame, tim;
        u16 sequence; // of the next one on the air
    };
    std::array<Beacon, 64> beacons;

    struct Tuning {
        u8 reason, power_drop;
        std::array<u8, 49> limits; // of power, by rate
        std::array<u8, 4> stream_deltas;
        u8 rx_path, channel; // where the path alone was set
    };
    struct Band {
        Tuning channel, path;                   // of the last switch, and of the last setting of the antenna paths
        u8 slot_time = 20, sifs = 10, rifs = 2; // a long slot, until the host asks for another
        u16 eifs = 360;
        std::array<std::array<u8, 10>, 2> bf_backoff;
        std::array<u8, 12> protection, rts;
        bool mac_enabled = true;        // the MAC, whatever the radio does
        bool silenced_by_radar = false; // no data since it heard radar, until it is told that it may
        struct Test {
            bool sends = true, hears = true;
            bool vectors = false; // hears, too, and reports how each frame was on the air
            bool for_others = false;
            u32 only_length = 0;                            // it hears frames of this length alone; 0: any
            std::array<bool, 3> corrects{true, true, true}; // power by its strength, predistortion, temperature
            bool tone = false, carrier = false;
        } test; // what a test switches; it stays when the test ends
    };
    std::array<Band, 2> bands;

    struct {
        u8 channel, centre, width;
    } background;                  // where the second receive path listens beside the traffic; 0: nowhere
    std::array<bool, 2> detectors; // of radar, that run

    struct Queue {
        u8 aifsn, cw_min;
        u16 cw_max, txop;
    };
    std::array<Queue, 16> queues; // 4 * WMM set + BK 0, BE 1, VI 2, VO 3

    bool dual_band;
    std::map<std::pair<u8, u8>, u8> band_of; // what belongs where: {type, index} to band

    Block tables;                                    // calibration and power, as the host brought them
    std::map<std::pair<u32, u32>, u32> rf_registers; // by part and offset
    u32 test_mode;                                   // 0: normal operation

    std::map<u8, Block> test_functions;          // newest parameters
    Block thermal;                               // protection levels
    std::map<std::pair<u8, u8>, u8> power;       // switches of the power rules, by action and band
    std::map<std::pair<u8, u32>, Block> airtime; // newest records, by extended id and what they are about
    std::map<Block, std::set<u8>> groups;        // multicast address with its BSS: stations, 255 none in particular
    bool suggests_block_ack;                     // block acks, when data flows
    u64 block_ack_suggestion_interval_us;

    // Beamforming profiles, by the action that wrote them (0xFF: a station's record) and what they belong to.
    std::map<std::pair<u8, u32>, Block> profiles;
    // Newest parameters, by extended id and request. Under a query: what a test wants to be measured.
    std::map<std::pair<u8, u32>, Block> multi_user;

    // Calibration that the host brought back, by extended id, then by frequency or channel group.
    std::map<std::pair<u8, u32>, Block> calibration;
    bool translates;                // received data into 802.3 frames
    std::map<u8, u16> untranslated; // by place in the list: EtherTypes that stay in 802.11 frames
    std::map<u8, Address> repeated; // further addresses of ours, by place in their table
};

} // namespace chip
