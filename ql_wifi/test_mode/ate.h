// Factory test mode (ATE): the access point is stopped, and private commands or the factory tool make the card send and
// receive test frames. This file declares the start and stop of a test, and the settings of its bands.
#pragma once

#include "ql_wifi/records/ate.h"

struct MAC_TABLE_ENTRY;
struct VSMP_ADAPTER;
struct WDEV;

// --- open and close of the card ------------------------------------------------------------------------------------
void vsmp_ate_init(VSMP_ADAPTER *);
void ATEExit(VSMP_ADAPTER *); // ends a running test, but doesn't start the access point again

// --- start and stop of a test --------------------------------------------------------------------------------------
// Starts a test, which stops the access point. If a test is already running, stops its transmission and reception on
// all bands instead.
Status QL_ATEStart(VSMP_ADAPTER *);
// Ends the test and starts the access point again. Returns an error and stays in test mode if a loopback test has
// stopped the firmware, or if the firmware refuses to end low power, its RF test, a carrier or a tone.
Status QL_ATEStop(VSMP_ADAPTER *);

// Stops test frames, carriers, tones and reception of the band, and enables all antenna paths of the band.
Status ate_stop_tx_and_rx(VSMP_ADAPTER *, u8 band);

// Each ate_mark function records what the test adds to the firmware: a MAC address of the card, a BSS or a station. The
// end of the test removes it.
void ate_mark_own_mac_for_cleanup(VSMP_ADAPTER *, u8 band, u8 omac_idx);
void ate_mark_bss_for_cleanup(VSMP_ADAPTER *, u8 bss_idx);
void ate_mark_station_for_cleanup(VSMP_ADAPTER *, u8 wcid);

// --- bands of a test -----------------------------------------------------------------------------------------------
u8 ate_band_count(const VSMP_ADAPTER *);
ATE_BAND_INFO *find_ate_band(VSMP_ADAPTER *, s32 band); // returns null if the card has no such band
// Returns the interface that sends the band's test frames. Returns null if no test runs or the band has no interface.
WDEV *ate_wdev_of_band(VSMP_ADAPTER *, u8 band);
// Returns the band of the interface that received the command, or null.
ATE_BAND_INFO *ate_band_of_request(VSMP_ADAPTER *);
ATE_PEER *ate_peer_or_first(VSMP_ADAPTER *, u32 wcid); // returns peer 1 if the WCID is not 1 to 4
WDEV *QL_ATEGetWDev(VSMP_ADAPTER *);                   // returns the interface that received the command, or null
s8 QL_ATEGetBandIdxByIf(VSMP_ADAPTER *); // returns the band of the interface that received the command, or -1
// Returns the index of the first interface on the band. If "band" is -1, returns the index of the interface that
// received the command. Returns -1 if there is no such interface.
s32 QL_ATEGetWDevIdxByBand(VSMP_ADAPTER *, s8 band);

// The next four functions store a setting of the band and send nothing to the firmware. The next channel switch or the
// next start of test frames uses the setting. The duty cycle has no effect: only the private command "ATESHOW" prints
// it.
Status QL_ATESetBW(VSMP_ADAPTER *, u32 bw, u8 band);
Status QL_ATESetTxAntenna(VSMP_ADAPTER *, s32 selection, u8 band);
Status ql_ate_set_duty_cycle(VSMP_ADAPTER *, u32 percent, u8 band);
Status ql_ate_set_pkt_tx_time(VSMP_ADAPTER *, u32 us, u8 band);

// Converts a bandwidth code of private commands and of the factory tool to BW_*. Returns false for an unknown code, and
// *bw then contains the code unchanged.
bool ate_decode_bandwidth(u32 code, u8 *bw);
u8 ate_channel_to_frame_bw(u8 bw); // returns the width of frames on a channel: 160 MHz for 80+80 MHz, otherwise "bw"
void ate_set_bandwidths(ATE_BAND_INFO *, const char *command, u32 code, u32 frame_code);

void PQT_BF_INFO_CB(VSMP_ADAPTER *, const u8 *payload, u32 length);
