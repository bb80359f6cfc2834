// The EEPROM image as a file, and the file beside it with the card's stored calibration.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// The store's operations.
int vsmp_ee_bin_init(VSMP_ADAPTER *);
int vsmp_ee_bin_read16(VSMP_ADAPTER *, u16 offset, u16 *value); // TRUE: a blank word
int vsmp_ee_bin_write16(VSMP_ADAPTER *, u16 offset, u16 value); // 0, or 1 outside the image

int vsmp_ee_load_from_bin(VSMP_ADAPTER *);                         // TRUE, or FALSE with the image from elsewhere
int vsmp_ee_write_to_bin(VSMP_ADAPTER *);                          // TRUE when all of it is in the file
int vsmp_ee_set_bits_in_bin(VSMP_ADAPTER *, u16 offset, u16 bits); // the same, for a word's bits: the rest stays

// 0, or 1 when nothing was read or not all was written. "got" tells how many bytes came: the file may end early.
int vsmp_cal_load_from_bin(VSMP_ADAPTER *, u8 *to, u32 offset, u32 length, u32 *got = nullptr);
int vsmp_cal_write_to_bin(VSMP_ADAPTER *, const u8 *from, u32 offset, u32 length);
