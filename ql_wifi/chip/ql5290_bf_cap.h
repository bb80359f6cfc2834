// Sets the beamforming bits in the HT and VHT capabilities that BSSs and client links advertise.
#pragma once

#include "ql_wifi/records/adapter.h"

// Sets the beamforming bits of TXBF_CAP_CFG::pHtTxBFCap, for TXBF_CAP_CFG::RxPathNum receive paths.
void ql5290_setETxBFCap(VSMP_ADAPTER *, const TXBF_CAP_CFG *);
// Sets the beamforming bits of TXBF_CAP_CFG::pVhtCapInfo, for TXBF_CAP_CFG::TxPathNum transmit paths.
void ql5290_setVHTETxBFCap(VSMP_ADAPTER *, const TXBF_CAP_CFG *);
