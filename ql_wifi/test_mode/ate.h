// The factory's test mode: its life, its bands, and what its other files call. Every operation of this folder returns
// 0, or what went wrong.
#pragma once

#include "ql_wifi/records/ate.h"

struct MAC_TABLE_ENTRY;
struct VSMP_ADAPTER;
struct WDEV;

// --- with the card -------------------------------------------------------------------------------------------------
void vsmp_ate_init(VSMP_ADAPTER *);
void ATEExit(VSMP_ADAPTER *); // ends a test that still runs, and starts nothing
void VSMPCfgTssiGainFromEEPROM(VSMP_ADAPTER *);

// --- a test --------------------------------------------------------------------------------------------------------
[[nodiscard]] int QL_ATEStart(VSMP_ADAPTER *); // the access point ends. A second start ends all that runs
[[nodiscard]] int QL_ATEStop(VSMP_ADAPTER *);  // the access point begins again, whatever fails

[[nodiscard]] int ate_stop_tx_and_rx(VSMP_ADAPTER *, u8 band); // all that runs there: then all paths are on

// For steps that all run, whatever fails: returns "status" if an earlier step has failed, or else the status of the
// next step.
constexpr int first_failure(int status, int next) { return status ? status : next; }

// Notes what a test opens besides, for the stop, which closes it. An own-MAC belongs to one band.
void ate_track_own_mac(VSMP_ADAPTER *, u8 band, u8 omac_idx);
void ate_track_bss(VSMP_ADAPTER *, u8 bss_idx);
void ate_track_station(VSMP_ADAPTER *, u8 wcid);

// --- its bands -----------------------------------------------------------------------------------------------------
u8 ate_band_count(const VSMP_ADAPTER *);
u32 ate_path_mask_per_band(const VSMP_ADAPTER *);       // of a band, a bit each
ATE_BAND_INFO *find_ate_band(VSMP_ADAPTER *, s32 band); // null: the card has no such band
WDEV *ate_wdev_of_band(VSMP_ADAPTER *, u8 band);       // whose queues and address its frames use; null: none runs there
ATE_BAND_INFO *ate_band_of_request(VSMP_ADAPTER *);    // of the interface that was commanded, or null
ATE_PEER *ate_peer_or_first(VSMP_ADAPTER *, u32 wcid); // of WCID 1 for one that has no entry
WDEV *QL_ATEGetWDev(VSMP_ADAPTER *);                   // the interface that was commanded, or null
s8 QL_ATEGetBandIdxByIf(VSMP_ADAPTER *);               // its band, or -1
s32 QL_ATEGetWDevIdxByBand(VSMP_ADAPTER *, s8 band);   // band -1: the commanded one's. -1: no interface runs there

// Settings that hold from the next channel or frame on.
[[nodiscard]] int QL_ATESetBW(VSMP_ADAPTER *, u32 bw, u8 band);
[[nodiscard]] int QL_ATESetTxAntenna(VSMP_ADAPTER *, s32 selection, u8 band);
[[nodiscard]] int ql_ate_set_duty_cycle(VSMP_ADAPTER *, u32 percent, u8 band);
[[nodiscard]] int ql_ate_set_pkt_tx_time(VSMP_ADAPTER *, u32 us, u8 band);

// Bandwidths as tools number them.
bool ate_decode_bandwidth(u32 code, u8 *bw); // false: there is no such one, and the code is taken as it is
u8 ate_channel_to_frame_bw(u8 bw);           // of frames on such a channel: they know no gap in the middle
void ate_set_bandwidths(ATE_BAND_INFO *, const char *command, u32 code, u32 frame_code);

void PQT_BF_INFO_CB(VSMP_ADAPTER *, const u8 *payload, u32 length);
