// The beamforming bits that the access point advertises.
#pragma once

#include "ql_wifi/records/adapter.h"

void ql5290_setETxBFCap(VSMP_ADAPTER *, const TXBF_CAP_CFG *);    // HT; n is the receive path count
void ql5290_setVHTETxBFCap(VSMP_ADAPTER *, const TXBF_CAP_CFG *); // VHT; n is the transmit path count
