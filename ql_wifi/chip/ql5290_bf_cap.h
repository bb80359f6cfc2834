// Sets the beamforming bits in the HT and VHT capabilities that BSSs and client links advertise.
#pragma once

#include "ql_wifi/records/adapter.h"

// sets the beamforming bits of pHtTxBFCap, for RxPathNum receive paths
void ql5290_setETxBFCap(VSMP_ADAPTER *, const TXBF_CAP_CFG *);
// sets the beamforming bits of pVhtCapInfo, for TxPathNum transmit paths
void ql5290_setVHTETxBFCap(VSMP_ADAPTER *, const TXBF_CAP_CFG *);
