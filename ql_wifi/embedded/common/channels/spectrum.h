// Spectrum management (802.11h): requests and reports about channels and transmit power, between the access point and
// its peers.
#pragma once

#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/os/linux/types.h"

#include <span>

struct MLME_QUEUE_ELEM;
struct SPECTRUM_REQ;
struct VSMP_ADAPTER;

// --- our requests that wait for a report, found by their dialog token ------------------------------------------------
// MeasureReqTabInit() allocates the table of measurement requests, and TpcReqTabInit() that of TPC requests. Both fail
// if there is no memory.
Status MeasureReqTabInit(VSMP_ADAPTER *);
void MeasureReqTabExit(VSMP_ADAPTER *);
Status TpcReqTabInit(VSMP_ADAPTER *);
void TpcReqTabExit(VSMP_ADAPTER *);

SPECTRUM_REQ *MeasureReqLookUp(VSMP_ADAPTER *, u8 token); // returns null if no request with this token waits
SPECTRUM_REQ *TpcReqLookUp(VSMP_ADAPTER *, u8 token);
// Returns the waiting request with this token, or a new one. Null: the table is full or missing.
SPECTRUM_REQ *MeasureReqInsert(VSMP_ADAPTER *, u8 token);
SPECTRUM_REQ *TpcReqInsert(VSMP_ADAPTER *, u8 token);
void MeasureReqDelete(VSMP_ADAPTER *, u8 token);
void TpcReqDelete(VSMP_ADAPTER *, u8 token);

// --- frames ----------------------------------------------------------------------------------------------------------
constexpr u8 MEASURE_INCAPABLE = 2; // report mode: the measurement is not supported
void EnqueueMeasurementRep(VSMP_ADAPTER *, const u8 *peer, u8 token, u8 measure_token, u8 mode, u8 type,
                           std::span<const u8> report);
// from: addresses of the sender. If they are missing, the function uses those of the peer's interface.
Status EnqueueTPCReq(VSMP_ADAPTER *, const u8 *peer, u8 token, FrameSender from = {});
void EnqueueTPCRep(VSMP_ADAPTER *, const u8 *peer, u8 token, u8 power, u8 link_margin);

// Handles a received request, report or channel switch announcement.
void PeerSpectrumAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
