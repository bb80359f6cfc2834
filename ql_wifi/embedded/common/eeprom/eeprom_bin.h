// EEPROM store: an image file. A second file contains the card's stored calibration.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// chipOps contains these functions if the EEPROM image is in a file, or only in memory (E2P_BIN_MODE). vsmp_ee_bin_init
// loads the image file. The other two functions access the image in memory.
void vsmp_ee_bin_init(VSMP_ADAPTER *);
void vsmp_ee_bin_read16(VSMP_ADAPTER *, u16 offset, u16 *value);
Status vsmp_ee_bin_write16(VSMP_ADAPTER *, u16 offset, u16 value); // fails if the offset is outside the image

// Loads the image file. If this fails, loads the image from the eFuse or the chip's default image, and returns false.
// If memory is short, loads no image, sets e2p_load_failed and returns false.
bool vsmp_ee_load_from_bin(VSMP_ADAPTER *);
bool vsmp_ee_write_to_bin(VSMP_ADAPTER *); // returns true if the whole image was written

// Both functions access the card's calibration file. vsmp_cal_load_from_bin returns the number of bytes read, which is
// less than "length" if the file ends early. vsmp_cal_write_to_bin fails if not everything was written.
u32 vsmp_cal_load_from_bin(VSMP_ADAPTER *, u8 *to, u32 offset, u32 length);
Status vsmp_cal_write_to_bin(VSMP_ADAPTER *, const u8 *from, u32 offset, u32 length);
