// The EEPROM image: which store it comes from, and what the driver takes of it at an open.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int VsmpChipOpsEepromHook(VSMP_ADAPTER *, u32 inf_type, u32 forced_mode); // 0, or -1 when the card is gone
// Reads the image from the store and takes what it says. STATUS_NO_RESOURCE: memory is short, and image and address
// stay.
[[nodiscard]] int NICReadEEPROMParameters(VSMP_ADAPTER *, const char *mac);

// The store holds a calibration from now on: raises its E2P_CAL_FLAGS in the image, for good. 0, or it was refused.
int add_eeprom_calibration_flags(VSMP_ADAPTER *, u16 flags);
void FreeCalibrationBuffers(VSMP_ADAPTER *); // those that exist, whatever the store
