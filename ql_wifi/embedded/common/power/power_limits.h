// Loads two tables of transmit power limits from files of the board maker: the regulatory limits, and the limits for
// beamforming (back-off).
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// Loads the regulatory power limits. Returns true if they were loaded, or if there is no file: the board then has no
// limits. Returns false if the file can't be read, or if there is no memory.
bool VSMPSetSingleSKUParameters(VSMP_ADAPTER *);
// Loads the power limits for beamforming. Returns true also if there is no file, and false after an error.
bool VSMPSetBfBackOffParameters(VSMP_ADAPTER *);
void VSMPResetSingleSKUParameters(VSMP_ADAPTER *);
void VSMPResetBfBackOffTable(VSMP_ADAPTER *);
// Fills SkuRateDiffTable from the EEPROM with the difference between the power of each rate and the reference power. No
// code reads this table.
void InitSkuRateDiffTable(VSMP_ADAPTER *);
