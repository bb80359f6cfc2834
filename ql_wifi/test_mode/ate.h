// Factory test mode (ATE): the access point stops, and commands or the factory tool send and receive test frames. This
// file has the start and stop of a test, its bands and their settings. In this folder, functions with [[nodiscard]]
// that return an int return 0 or an error status.
#pragma once

#include "ql_wifi/records/ate.h"

struct MAC_TABLE_ENTRY;
struct VSMP_ADAPTER;
struct WDEV;

// --- open and close of the card ------------------------------------------------------------------------------------
void vsmp_ate_init(VSMP_ADAPTER *);
void ATEExit(VSMP_ADAPTER *); // ends a running test, but doesn't start the access point again
void VSMPCfgTssiGainFromEEPROM(VSMP_ADAPTER *);

// --- start and stop of a test --------------------------------------------------------------------------------------
// Stops the access point. During a test, stops all transmission and reception instead.
[[nodiscard]] int QL_ATEStart(VSMP_ADAPTER *);
// Ends the test and starts the access point again. The card stays in test mode if the firmware is stopped, or if low
// power, a carrier, a tone or the firmware's RF test doesn't end.
[[nodiscard]] int QL_ATEStop(VSMP_ADAPTER *);

// Stops frames, carriers, tones and reception of the band, and enables all its antenna paths.
[[nodiscard]] int ate_stop_tx_and_rx(VSMP_ADAPTER *, u8 band);

// Returns "status" if an earlier step has failed, or else "next", the status of the next step. Used where all steps
// run, even after a failure.
constexpr int first_failure(int status, int next) { return status ? status : next; }

// The ate_mark functions record an own-MAC, BSS or station that the test opens in the firmware. The end of the test
// closes it. An own-MAC belongs to one band.
void ate_mark_own_mac_for_cleanup(VSMP_ADAPTER *, u8 band, u8 omac_idx);
void ate_mark_bss_for_cleanup(VSMP_ADAPTER *, u8 bss_idx);
void ate_mark_station_for_cleanup(VSMP_ADAPTER *, u8 wcid);

// --- bands of a test -----------------------------------------------------------------------------------------------
u8 ate_band_count(const VSMP_ADAPTER *);
u32 ate_path_mask_per_band(const VSMP_ADAPTER *);       // mask of the antenna paths that each band has
ATE_BAND_INFO *find_ate_band(VSMP_ADAPTER *, s32 band); // null: the card has no such band
// Interface that sends the band's test frames. Null: no test runs, or the band has no interface.
WDEV *ate_wdev_of_band(VSMP_ADAPTER *, u8 band);
ATE_BAND_INFO *ate_band_of_request(VSMP_ADAPTER *);    // band of the interface that received the command, or null
ATE_PEER *ate_peer_or_first(VSMP_ADAPTER *, u32 wcid); // returns peer 1 for a WCID without an entry
WDEV *QL_ATEGetWDev(VSMP_ADAPTER *);                   // interface that received the command, or null
s8 QL_ATEGetBandIdxByIf(VSMP_ADAPTER *);               // band of the interface that received the command, or -1
// Returns the index of the band's first interface, or -1. With band -1, returns the index of the interface that
// received the command.
s32 QL_ATEGetWDevIdxByBand(VSMP_ADAPTER *, s8 band);

// These functions store a setting of the band, which the next channel switch or test frame uses. The duty cycle is only
// shown.
[[nodiscard]] int QL_ATESetBW(VSMP_ADAPTER *, u32 bw, u8 band);
[[nodiscard]] int QL_ATESetTxAntenna(VSMP_ADAPTER *, s32 selection, u8 band);
[[nodiscard]] int ql_ate_set_duty_cycle(VSMP_ADAPTER *, u32 percent, u8 band);
[[nodiscard]] int ql_ate_set_pkt_tx_time(VSMP_ADAPTER *, u32 us, u8 band);

// Bandwidth codes of commands and of the factory tool.
bool ate_decode_bandwidth(u32 code, u8 *bw); // false: the code is unknown, and *bw contains it unchanged
u8 ate_channel_to_frame_bw(u8 bw);           // frames have no 80+80 MHz: they are sent with 160 MHz
void ate_set_bandwidths(ATE_BAND_INFO *, const char *command, u32 code, u32 frame_code);

void PQT_BF_INFO_CB(VSMP_ADAPTER *, const u8 *payload, u32 length);
