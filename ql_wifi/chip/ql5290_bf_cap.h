// Sets the beamforming bits in the HT and VHT capabilities that BSSs and client links advertise.
#pragma once

#include "ql_wifi/records/adapter.h"

void ql5290_setETxBFCap(VSMP_ADAPTER *, const TXBF_CAP_CFG *);    // fills pHtTxBFCap for RxPathNum paths
void ql5290_setVHTETxBFCap(VSMP_ADAPTER *, const TXBF_CAP_CFG *); // changes pVhtCapInfo, for TxPathNum paths
