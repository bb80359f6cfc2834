// What the stations' traffic asks of the transmitter: bursts, sizes of aggregates, RTS.
#pragma once

#include "ql_wifi/records/adapter.h"

struct BAND_TRAFFIC {
    u32 stations;
    WDEV *wdev; // of one of them
    u32 heavy;  // stations that receive a lot, up to 16
    WDEV *heavy_wdev;
    u32 best_tx; // Mbit/s to the station that receives most
    WDEV *best_wdev;
};

struct LINK_TRAFFIC { // of a client link and its repeater clients
    u8 is_up;
    u32 tx, rx; // bytes
};

struct TRAFFIC { // of one second
    BAND_TRAFFIC band[HDEV_BAND_NUM];
    u32 burst_stations; // stations that would profit from bursts if there is only one of them
    WDEV *burst_wdev;
    u32 frame_len; // running mean; 0: not measured
    u32 weak;      // stations that one of our chains hears 10 dB weaker than it hears others on average
    LINK_TRAFFIC link[MAX_APCLI_NUM];
};

void add_station_traffic(VSMP_ADAPTER *, TRAFFIC *, const MAC_TABLE_ENTRY &);
void tune_transmission(VSMP_ADAPTER *, const TRAFFIC &); // from a timer
