// Test frames on their way: a thread keeps the ring filled until a band has sent its count. And sequences of them.
#pragma once

#include "ql_wifi/records/ate.h"

#include <span>

struct VSMP_ADAPTER;

// Whether something may start on the band: 0, or a refusal, which is logged. Call it before anything is stored or sent.
enum ATE_START : u8 {
    ATE_START_RX,      // reception. Refused while the band's radio is off
    ATE_START_CARRIER, // a carrier or tone, which replaces one that runs. Refused also while frames are still to leave
    ATE_START_FRAMES,  // test frames. Refused also while a carrier or tone runs
};
[[nodiscard]] int ate_check_start_allowed(VSMP_ADAPTER *, s32 band, ATE_START);

// True: frames of this MCS need 40 MHz, which neither the band's channel nor its frames have.
bool ate_mcs32_lacks_40mhz(const ATE_BAND_INFO &, u8 mcs);

[[nodiscard]] int QL_ATEStartTx(VSMP_ADAPTER *, u8 band);
[[nodiscard]] int QL_ATEStartTxSKB(VSMP_ADAPTER *, u8 band); // what is queued ahead leaves in one burst
[[nodiscard]] int QL_ATEStopTx(VSMP_ADAPTER *, u8 band);     // frames, sequence, carrier and tone
[[nodiscard]] int ate_stop_frames_and_mps(VSMP_ADAPTER *,
                                          u8 band); // frames, and the sequence that runs. Then all paths are on
[[nodiscard]] int ate_stop_continuous_tx_and_tone(VSMP_ADAPTER *, u8 band); // carriers and tones
[[nodiscard]] int QL_ATETxPkt(VSMP_ADAPTER *, u8 band);                     // one frame, now

// A frame that left (band 255), or a band that has work (no packet).
int QL_ATETxControl(VSMP_ADAPTER *, u32 band, NDIS_PACKET *);

[[nodiscard]] int ate_quiesce_band(VSMP_ADAPTER *, u8 band,
                                   bool stop_dma);     // nothing comes or goes until the caller lets it
[[nodiscard]] int start_ate_tx_thread(VSMP_ADAPTER *); // 0 once it runs
void stop_ate_tx_thread(VSMP_ADAPTER *);
void free_test_packet(VSMP_ADAPTER *, ATE_BAND_INFO *);

// --- sequences -------------------------------------------------------------------------------------------------
[[nodiscard]] int ate_start_mps_frames(VSMP_ADAPTER *, u8 band); // their frames: the sequence has asked already
[[nodiscard]] int ate_set_tx_paths(VSMP_ADAPTER *, u8 band);     // as the next frames need them
[[nodiscard]] int QL_MPSSetParm(VSMP_ADAPTER *, u32 type, u8 band, std::span<const u32> values); // ATE_MPS_PARAM_*
[[nodiscard]] int QL_MPSTxStart(VSMP_ADAPTER *, u8 band); // 1: there are no items
[[nodiscard]] int QL_MPSTxStop(VSMP_ADAPTER *, u8 band);
[[nodiscard]] int QL_SetATEMPSDump(VSMP_ADAPTER *, u8 band); // prints it. -1: there are no items
[[nodiscard]] int QL_ATEMPSLoadSetting(VSMP_ADAPTER *, u8 band);
void QL_ATEMPSRunStatCheck(VSMP_ADAPTER *, u8 band);     // the next item, when the last one is through
void end_and_free_mps_sequence(VSMP_ADAPTER *, u8 band); // with its items
