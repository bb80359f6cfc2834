// The QL5290's own operations: MAC and baseband set-up, antennas, factory calibration, firmware and its heart beat.
#pragma once

#include "ql_wifi/records/adapter.h"

// --- images ----------------------------------------------------------------------------------------------------
const u8 *ql5290_get_default_bin_image(VSMP_ADAPTER *);        // of the card, EEPROM_SIZE bytes
const char *ql5290_get_default_bin_image_file(VSMP_ADAPTER *); // the file that replaces that image
void ql5290_use_built_in_firmware(VSMP_ADAPTER *);             // the patch and firmware for the chip's revision
void ql5290_fw_prepare(VSMP_ADAPTER *);                        // at every open, before the download

// --- set-up ----------------------------------------------------------------------------------------------------
int ql5290_init_mac_cr(VSMP_ADAPTER *);
int QL5290BBPInit(VSMP_ADAPTER *);
void ql5290_rf_init(VSMP_ADAPTER *);
void ql5290_bbp_adjust(VSMP_ADAPTER *, u8 channel);
void ql5290_antenna_default_reset(VSMP_ADAPTER *, u16 *antenna); // path counts, from the EEPROM
u8 ql5290_get_rf_ic_by_band(VSMP_ADAPTER *, u32 band);           // RF_CAP_*

// --- EEPROM image ------------------------------------------------------------------------------------------------
// Factory calibration lies in the eFuse of some chips, at fixed places of the image.
int ql5290_check_is_cal_free_ic(VSMP_ADAPTER *);             // 1: all of it is there
int ql5290_cal_free_data_get(VSMP_ADAPTER *);                // 1: it is in the image now
int ql5290_check_cal_free_merge(VSMP_ADAPTER *);             // 1: the image holds it
int ql5290_fill_efuse_buffer(VSMP_ADAPTER *, void *payload); // 912 bytes: what the firmware gets of the image

// --- heart beat --------------------------------------------------------------------------------------------------
void ql5290_heart_beat_check(VSMP_ADAPTER *);
extern const CMD_HDLR_ROW ql5290_commands[];
