// The QL5290's own operations: MAC and baseband set-up, antennas, factory calibration, firmware and its heart beat.
#pragma once

#include "ql_wifi/records/adapter.h"

// Images.
const u8 *ql5290_get_default_bin_image(VSMP_ADAPTER *);        // of the card, EEPROM_SIZE bytes
const char *ql5290_get_default_bin_image_file(VSMP_ADAPTER *); // and the file that replaces it
void ql5290_use_built_in_firmware(VSMP_ADAPTER *);
void ql5290_fw_prepare(VSMP_ADAPTER *); // chooses patch and firmware by the chip's revision
