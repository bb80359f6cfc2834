// Operations of the QL5290: initialization of MAC and baseband, antennas, factory calibration, firmware selection, and
// the check whether the firmware still runs.
#pragma once

#include "ql_wifi/records/adapter.h"

// --- images ----------------------------------------------------------------------------------------------------
const u8 *ql5290_get_default_bin_image(VSMP_ADAPTER *); // default EEPROM image of the card, EEPROM_SIZE bytes
// Returns the path of the file with the card's EEPROM image, for E2P_BIN_MODE.
const char *ql5290_get_default_bin_image_file(VSMP_ADAPTER *);
void ql5290_use_built_in_firmware(VSMP_ADAPTER *); // selects the ROM patch and firmware for the chip's revision
// Selects the built-in firmware, and clears the driver's copies of settings that the chip has lost. Called at every
// open, before the firmware download.
void ql5290_fw_prepare(VSMP_ADAPTER *);

// --- initialization --------------------------------------------------------------------------------------------
void ql5290_init_mac_cr(VSMP_ADAPTER *);
void QL5290BBPInit(VSMP_ADAPTER *);
void ql5290_rf_init(VSMP_ADAPTER *);
void ql5290_bbp_adjust(VSMP_ADAPTER *, u8 channel);
// antenna: number of transmit paths << 4 | number of receive paths
void ql5290_antenna_default_reset(VSMP_ADAPTER *, u16 *antenna);
u8 ql5290_get_rf_ic_by_band(VSMP_ADAPTER *, u32 band); // returns RF_CAP_*

// --- EEPROM image ------------------------------------------------------------------------------------------------
// Some chips were calibrated in the factory. Their eFuse contains the results, at the same offsets as the EEPROM image.
bool ql5290_check_is_cal_free_ic(VSMP_ADAPTER *); // returns true if the eFuse contains factory calibration
// Copies the factory calibration from the eFuse to the EEPROM image in memory. Returns true on success.
bool ql5290_cal_free_data_get(VSMP_ADAPTER *);
// Returns STATUS_OK if the EEPROM image in memory contains the calibration of the eFuse, STATUS_FAIL if not, and
// EFUSE_NO_ANSWER if the firmware doesn't answer.
Status ql5290_check_cal_free_merge(VSMP_ADAPTER *);
// payload: a CMD_EFUSE_BUFFER_MODE. The function fills in its length, and the part of the EEPROM image that the
// firmware needs.
void ql5290_fill_efuse_buffer(VSMP_ADAPTER *, void *payload);

// --- heart beat of the firmware ----------------------------------------------------------------------------------
void ql5290_heart_beat_check(VSMP_ADAPTER *);
extern const CMD_HDLR_ROW ql5290_commands[];
