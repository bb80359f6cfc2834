// Transmission of test frames: whenever the chip returns a sent frame, a thread queues another frame, until the band
// has queued TxCount frames. Also multi-packet sequences (MPS), in which each item has its own settings and number of
// frames.
#pragma once

#include "ql_wifi/records/ate.h"

#include <span>

struct VSMP_ADAPTER;

// What a caller wants to start on a band. ate_check_start_allowed() fails if the start is not allowed, and logs the
// reason. Call it before anything is stored or sent. The conditions of each value also apply to the values below it.
enum ATE_START : u8 {
    ATE_START_RX, // reception. Refused if the band has no interface or its radio is off
    // Carrier or tone. Refused while test frames are still to be queued, or while a multi-packet sequence runs.
    ATE_START_CARRIER,
    ATE_START_FRAMES, // test frames. Refused while a carrier or tone is sent
};
Status ate_check_start_allowed(VSMP_ADAPTER *, s32 band, ATE_START);

// True: "mcs" is 32, which needs 40 MHz, but neither the band's channel nor its frames have this width.
bool ate_mcs32_lacks_40mhz(const ATE_BAND_INFO &, u8 mcs);

Status QL_ATEStartTx(VSMP_ADAPTER *, u8 band);
Status QL_ATEStartTxSKB(VSMP_ADAPTER *, u8 band); // queues up to 2000 frames, then sends them in one burst
Status QL_ATEStopTx(VSMP_ADAPTER *, u8 band);     // stops test frames, a multi-packet sequence, a carrier and a tone
// Stops test frames and a running multi-packet sequence, and enables all antenna paths of the band.
Status ate_stop_frames_and_mps(VSMP_ADAPTER *, u8 band);
Status ate_stop_continuous_tx_and_tone(VSMP_ADAPTER *, u8 band); // stops a carrier and a tone
Status QL_ATETxPkt(VSMP_ADAPTER *, u8 band);                     // queues one test frame

// Wakes the TX thread, which then queues more test frames of the band. Does nothing if TxDoneMode is
// ATE_TX_DONE_LOOPBACK. If the packet is not null, it is a frame that the chip has returned. A test frame is then
// counted in TxDoneCount, and its interface determines the band instead of "band". Any other frame is ignored.
void QL_ATETxControl(VSMP_ADAPTER *, u32 band, NDIS_PACKET *);

// Prepares the band for a new transmission or reception: stops reception and waits 30 ms. Then starts reception again
// if the band already receives test frames. stop_dma: also switches TX DMA off, and the caller has to enable it again.
Status ate_quiesce_band(VSMP_ADAPTER *, u8 band, bool stop_dma);
Status start_ate_tx_thread(VSMP_ADAPTER *); // waits until the thread runs
void stop_ate_tx_thread(VSMP_ADAPTER *);
void free_test_packet(VSMP_ADAPTER *, ATE_BAND_INFO *);

// --- multi-packet sequences ------------------------------------------------------------------------------------
// Starts the test frames of the band's multi-packet sequence. The caller must have called ate_check_start_allowed().
Status ate_start_mps_frames(VSMP_ADAPTER *, u8 band);
Status ate_set_tx_paths_and_mcs32(VSMP_ADAPTER *, u8 band); // prepares the antenna paths, and the width of MCS 32
// Changes one setting, such as the rate, in the items of the band's multi-packet sequence. Creates the sequence if the
// band has none. type: ATE_MPS_PARAM_*. values: one value for each item.
Status QL_MPSSetParm(VSMP_ADAPTER *, u32 type, u8 band, std::span<const u32> values);
Status QL_MPSTxStart(VSMP_ADAPTER *, u8 band); // fails if the band has no sequence
Status QL_MPSTxStop(VSMP_ADAPTER *, u8 band);
Status QL_SetATEMPSDump(VSMP_ADAPTER *, u8 band); // prints the band's multi-packet sequence. Fails if there is none
Status QL_ATEMPSLoadSetting(VSMP_ADAPTER *, u8 band);
// Ends the running item when all its frames are sent, and loads the next item. After the last item, stops the sequence.
void QL_ATEMPSRunStatCheck(VSMP_ADAPTER *, u8 band);
void end_and_free_mps_sequence(VSMP_ADAPTER *, u8 band); // also frees the items
