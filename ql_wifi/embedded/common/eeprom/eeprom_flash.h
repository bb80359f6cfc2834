// EEPROM store: the board's flash. The driver reads copies of the flash from image files, and never writes the flash.
// Changes to the image stay in memory, and only the test-mode daemon can store them.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// Both functions use offsets in the flash. flash_bin_read returns the number of bytes read, or 0 if the image file for
// the offset can't be read or ends before the offset. flash_bin_write only logs that the driver doesn't write the
// flash.
u32 flash_bin_read(VSMP_ADAPTER *, u8 *to, u32 offset, u32 length);
void flash_bin_write(const u8 *from, u32 offset, u32 length);

// chipOps contains these functions if the EEPROM image is in the flash (E2P_FLASH_MODE). vsmp_nv_init loads the image.
// The other functions access the image in memory.
void vsmp_nv_init(VSMP_ADAPTER *);
void vsmp_ee_flash_read(VSMP_ADAPTER *, u16 offset, u16 *value);
Status vsmp_ee_flash_write(VSMP_ADAPTER *, u16 offset, u16 value); // fails if nothing was written
// Reads a range of the image. True: the range counts as blank, because the bitwise OR of its bytes is 0x00 or 0xFF.
bool vsmp_ee_flash_read_with_range(VSMP_ADAPTER *, u16 offset, u16 length, u8 *to);
Status vsmp_ee_flash_write_with_range(VSMP_ADAPTER *, u16 offset, u16 length, const u8 *from);

// Replaces the image in memory. False: nothing was replaced, because the driver has not read the flash yet.
bool vsmp_ee_flash_write_all(VSMP_ADAPTER *, const u8 *image);
