// Regulatory power limits and beamforming back-off, from their files.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int VSMPSetSingleSKUParameters(VSMP_ADAPTER *); // 0 only when there was no memory for them
int VSMPSetBfBackOffParameters(VSMP_ADAPTER *); // the same
int VSMPResetSingleSKUParameters(VSMP_ADAPTER *);
int VSMPResetBfBackOffTable(VSMP_ADAPTER *);
void InitSkuRateDiffTable(VSMP_ADAPTER *); // how far each rate is from the reference, by the EEPROM image
