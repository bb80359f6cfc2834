// Loads the regulatory power limits and the lower limits for beamforming (back-off) from files of the board maker.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// returns 0 if the file can't be read or there is no memory. Without a file there are no limits, and it returns 1
int VSMPSetSingleSKUParameters(VSMP_ADAPTER *);
int VSMPSetBfBackOffParameters(VSMP_ADAPTER *); // the same for the beamforming limits
int VSMPResetSingleSKUParameters(VSMP_ADAPTER *);
int VSMPResetBfBackOffTable(VSMP_ADAPTER *);
// reads from the EEPROM how far the power of each rate is from the reference power
void InitSkuRateDiffTable(VSMP_ADAPTER *);
