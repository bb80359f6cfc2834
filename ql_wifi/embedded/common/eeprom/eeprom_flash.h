// The EEPROM image in the board's flash, which the driver sees as image files. It never writes there: a change stays
// in memory until the board's own tool stores it.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// By the place in the flash. The bytes that came: 0 when the part's file is missing or ends before it.
u32 flash_bin_read(VSMP_ADAPTER *, u8 *to, u32 offset, u32 length);
void flash_bin_write(const u8 *from, u32 offset, u32 length);

// The store's operations.
int vsmp_nv_init(VSMP_ADAPTER *);                                                  // 0, or 1 when no image is valid
int vsmp_ee_flash_read(VSMP_ADAPTER *, u16 offset, u16 *value);                    // TRUE: a blank word
int vsmp_ee_flash_write(VSMP_ADAPTER *, u16 offset, u16 value);                    // 0, or 1 when it was not stored
int vsmp_ee_flash_read_with_range(VSMP_ADAPTER *, u16 offset, u16 length, u8 *to); // TRUE: all blank
int vsmp_ee_flash_write_with_range(VSMP_ADAPTER *, u16 offset, u16 length, const u8 *from);

int vsmp_ee_flash_write_all(VSMP_ADAPTER *, const u8 *image); // FALSE without an image from the flash
