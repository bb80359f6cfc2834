// Spectrum management: requests and reports about channels and power, between the access point and its peers.
#pragma once

#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/os/linux/types.h"

#include <span>

struct MLME_QUEUE_ELEM;
struct SPECTRUM_REQ;
struct VSMP_ADAPTER;

// --- requests of ours that wait for their reports, by dialog token ---------------------------------------------------
int MeasureReqTabInit(VSMP_ADAPTER *); // 0 or a status
void MeasureReqTabExit(VSMP_ADAPTER *);
int TpcReqTabInit(VSMP_ADAPTER *); // 0 or a status
void TpcReqTabExit(VSMP_ADAPTER *);

SPECTRUM_REQ *MeasureReqLookUp(VSMP_ADAPTER *, u8 token); // null: none waits
SPECTRUM_REQ *TpcReqLookUp(VSMP_ADAPTER *, u8 token);
SPECTRUM_REQ *MeasureReqInsert(VSMP_ADAPTER *, u8 token); // the one that waits already, or a new one; null: no room
SPECTRUM_REQ *TpcReqInsert(VSMP_ADAPTER *, u8 token);
void MeasureReqDelete(VSMP_ADAPTER *, u8 token);
void TpcReqDelete(VSMP_ADAPTER *, u8 token);

// --- frames. 0, STATUS_NO_RESOURCE without a buffer, or another status -----------------------------------------------
constexpr u8 MEASURE_INCAPABLE = 2; // report mode
int EnqueueMeasurementRep(VSMP_ADAPTER *, const u8 *peer, u8 token, u8 measure_token, u8 mode, u8 type,
                          std::span<const u8> report);
int EnqueueTPCReq(VSMP_ADAPTER *, const u8 *peer, u8 token, FrameSender from = {}); // by default the peer's interface
int EnqueueTPCRep(VSMP_ADAPTER *, const u8 *peer, u8 token, u8 power, u8 link_margin);

void PeerSpectrumAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *); // a received request or report
