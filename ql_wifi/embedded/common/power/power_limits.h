// Loads the regulatory power limits and the lower limits for beamforming (back-off) from files of the board maker.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// Loads the regulatory power limits. Returns 0 if the file can't be read, or if there is no memory. Returns 1 also
// without a file: there are no limits then.
int VSMPSetSingleSKUParameters(VSMP_ADAPTER *);
int VSMPSetBfBackOffParameters(VSMP_ADAPTER *); // loads the beamforming limits; returns 0 or 1 as above
int VSMPResetSingleSKUParameters(VSMP_ADAPTER *);
int VSMPResetBfBackOffTable(VSMP_ADAPTER *);
// Reads from the EEPROM how far the power of each rate is from the reference power.
void InitSkuRateDiffTable(VSMP_ADAPTER *);
