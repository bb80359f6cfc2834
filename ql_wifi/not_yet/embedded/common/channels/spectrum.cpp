/*
 * The measurement and TPC request tables report a successful init without building anything, and
 * peer spectrum actions are ignored.
 */
#include "ql_wifi/embedded/common/channels/spectrum.h"

int MeasureReqTabInit(VSMP_ADAPTER *) { return STATUS_OK; }
void MeasureReqTabExit(VSMP_ADAPTER *) {}
int TpcReqTabInit(VSMP_ADAPTER *) { return STATUS_OK; }
void TpcReqTabExit(VSMP_ADAPTER *) {}
void PeerSpectrumAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *) {}
