// Spectrum management: measurement and transmit-power requests that wait for their reports.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct MLME_QUEUE_ELEM;
struct VSMP_ADAPTER;

int MeasureReqTabInit(VSMP_ADAPTER *); // 0 or a status
void MeasureReqTabExit(VSMP_ADAPTER *);
int TpcReqTabInit(VSMP_ADAPTER *); // 0 or a status
void TpcReqTabExit(VSMP_ADAPTER *);

void PeerSpectrumAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *); // a received request or report
