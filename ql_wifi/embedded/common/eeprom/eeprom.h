// The EEPROM image: which store it comes from, and what the driver takes of it at an open.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int VsmpChipOpsEepromHook(VSMP_ADAPTER *, u32 inf_type, u32 forced_mode); // 0, or -1 when the card is gone
int NICReadEEPROMParameters(VSMP_ADAPTER *, const char *mac);
void FreeCalibrationBuffers(VSMP_ADAPTER *); // those that exist, whatever the store
