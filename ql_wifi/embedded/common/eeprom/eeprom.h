// The EEPROM image: selects the store that contains the image, and applies the image's settings when the card starts.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// Selects the store of the EEPROM image and sets its functions in chipOps. forced_mode: E2P_*_MODE. If forced_mode is
// 0, the profile selects the store. If the profile names none, the default store is used. Does nothing if the card is
// gone.
void VsmpChipOpsEepromHook(VSMP_ADAPTER *, u32 inf_type, u32 forced_mode);
// Loads the image from its store, and applies its MAC address, antenna, LED, power and calibration settings. mac: MAC
// address from the module parameter, or null. This address replaces that of the image, but not one from the profile.
// Returns STATUS_NO_RESOURCE if memory is short: no setting of the image is applied then.
Status NICReadEEPROMParameters(VSMP_ADAPTER *, const char *mac);

// Sets flags in the word E2P_CAL_FLAGS of the image after calibration was stored, so that the driver uses the stored
// calibration. In bin mode, also writes the whole image to its file.
Status add_eeprom_calibration_flags(VSMP_ADAPTER *, u16 flags);
void FreeCalibrationBuffers(VSMP_ADAPTER *); // frees all buffers with stored calibration
