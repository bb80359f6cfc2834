// Sets the explicit beamforming bits in the HT and VHT capabilities that the access point advertises.
#pragma once

#include "ql_wifi/records/adapter.h"

void ql5290_setETxBFCap(VSMP_ADAPTER *, const TXBF_CAP_CFG *);    // fills pHtTxBFCap for RxPathNum paths
void ql5290_setVHTETxBFCap(VSMP_ADAPTER *, const TXBF_CAP_CFG *); // changes pVhtCapInfo, for TxPathNum paths
