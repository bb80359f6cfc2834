// The EEPROM image: selects the store that contains it, and applies its settings when the card opens.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// Selects the store and sets its functions in chipOps. forced_mode: E2P_*_MODE, or 0 for the store from the profile or
// the default one. Returns 0, or -1 if the card is gone.
int VsmpChipOpsEepromHook(VSMP_ADAPTER *, u32 inf_type, u32 forced_mode);
// Loads the image from its store, and applies its MAC address, antennas, region, LED, power and calibration settings.
// mac: module parameter that replaces the MAC address, or null. Returns STATUS_NO_RESOURCE if memory is short: the old
// image and MAC address then stay.
[[nodiscard]] int NICReadEEPROMParameters(VSMP_ADAPTER *, const char *mac);

// Sets E2P_CAL_* flags in the image after calibration was stored, so that later opens load it. In bin mode, also sets
// the flags in the image file. Returns 0, or an error if a write fails.
int add_eeprom_calibration_flags(VSMP_ADAPTER *, u16 flags);
void FreeCalibrationBuffers(VSMP_ADAPTER *); // frees the buffers that were allocated
