// Shows stations and root access points: in a table for user programs (by ioctl), and in the log (commands "stainfo",
// "peerinfo" and "connStatus").
#pragma once

#include "ql_wifi/records/adapter.h"

// Requests the last transmit rate of stations from the firmware. Each request also updates the station's transmit
// counters (AirTxCount, AirTxFailCount), and sleeps. A request without a response takes seconds, so no more requests
// are sent after the first one that fails.
struct LastTxRates {
    VSMP_ADAPTER *pAd;
    bool has_no_response = false;

    TX_RATE_WORD query_rate_and_update_counters(const MAC_TABLE_ENTRY &);
};

// Returns the rate of the last frame that was sent to the station, in the form of rate_bits(). Requests the rate from
// the firmware and sleeps meanwhile, so the entry may belong to another station afterwards. If the firmware doesn't
// respond, returns the rate in HTPhyMode.
u16 VSMPGetLastTxRate(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *);

// Converts the argument of a command to the EntryType that the command lists. "sta" or no argument: stations. "ap": 2,
// which matches no entry. Anything else: 0, which stands for all types.
u32 parse_entry_filter(const char *arg);
// Reads a bit for each WCID. 1: the station sleeps, and the chip holds back its frames.
void read_sleeping_stations(VSMP_ADAPTER *, u32 (&bitmap)[4]);
