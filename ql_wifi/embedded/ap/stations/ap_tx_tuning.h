// Adapts transmission to the stations' traffic, once a second: TX bursts, sizes of A-MPDUs and A-MSDUs, and RTS.
#pragma once

#include "ql_wifi/records/adapter.h"

struct BAND_TRAFFIC {
    u32 stations;
    WDEV *wdev; // interface of one of these stations
    u32 heavy;  // number of stations that are sent many frames; at most 16
    WDEV *heavy_wdev;
    u32 best_tx; // highest throughput to a station, in Mbit/s
    WDEV *best_wdev;
};

struct LINK_TRAFFIC { // traffic of a client link and its repeater clients
    u8 is_up;
    u32 tx, rx; // bytes per second
};

struct TRAFFIC { // traffic in one second
    BAND_TRAFFIC band[HDEV_BAND_NUM];
    u32 burst_stations; // stations on 2.4 GHz with high throughput; if there is only one, it gets TX bursts
    WDEV *burst_wdev;
    u32 frame_len; // average length of transmitted frames, in bytes; 0: not measured
    // stations with a weak signal on one of our receive chains: below -70 dBm, and at least 10 dB below the average of
    // all stations on this chain
    u32 weak;
    LINK_TRAFFIC link[MAX_APCLI_NUM];
};

void add_station_traffic(VSMP_ADAPTER *, TRAFFIC *, const MAC_TABLE_ENTRY &);
void adjust_bursts_and_aggregation(VSMP_ADAPTER *, const TRAFFIC &); // called from a timer, so it must not sleep
