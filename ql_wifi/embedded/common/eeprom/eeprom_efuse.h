// EEPROM store: the chip's eFuse, in which a bit can be set once and never cleared. The eFuse has blocks of 16 bytes
// and a map of the blocks in use. Firmware commands read and write single blocks. To load the map or the whole image,
// the driver uses the registers of the eFuse controller.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void efuse_probe(VSMP_ADAPTER *); // sets efuse_present: 1 if the chip has a usable eFuse

// chipOps uses these functions if the EEPROM image is in the eFuse (E2P_EFUSE_MODE). eFuse_init loads this image or, if
// the eFuse has none, the image file or the chip's default image. If memory is short, it sets e2p_load_failed. In all
// cases, it then selects E2P_BIN_MODE: all later accesses go to the image in memory.
void eFuse_init(VSMP_ADAPTER *);
// Fails with EFUSE_NO_ANSWER, or with STATUS_FAIL if no eFuse block contains the word.
Status vsmp_ee_efuse_read16(VSMP_ADAPTER *, u16 offset, u16 *value);
constexpr Status EFUSE_NO_ANSWER = Status(-1); // the firmware command that reads the eFuse has failed
// Fails if the eFuse does not contain the value afterwards, for example because a bit that is already burnt would have
// to be cleared.
Status vsmp_ee_efuse_write16(VSMP_ADAPTER *, u16 offset, u16 value);

bool efuse_holds_image(VSMP_ADAPTER *);
bool copy_efuse_to_eeprom_buffer(VSMP_ADAPTER *); // copies the eFuse to e2p_buffer. False: e2p_buffer is unchanged
// Loads the image from the eFuse, and selects the store E2P_BIN_MODE. False: nothing was loaded, and the old image and
// store stay.
bool vsmp_ee_load_from_efuse(VSMP_ADAPTER *);
// Burns the image in memory into the eFuse. Skips blocks that are all ones. True: successful.
bool vsmp_ee_write_to_efuse(VSMP_ADAPTER *);

// eFuseReadRegisters reads bytes of one block of the image, EfusePhysicalReadRegisters bytes of one physical block.
// Both use the eFuse controller, and return the number of the physical block or one of these values:
constexpr u8 EFUSE_NO_BLOCK = 0x3F;   // no physical block is assigned to this logical address, so the data are 0
constexpr u8 EFUSE_UNREADABLE = 0xFF; // the controller returned no data
u8 eFuseReadRegisters(VSMP_ADAPTER *, u16 offset, u16 length, u8 *to);
// offset: counted from the beginning of the eFuse. If the block is unreadable, "to" is filled with 0xFF.
u8 EfusePhysicalReadRegisters(VSMP_ADAPTER *, u16 offset, u16 length, u8 *to);

// eFuseRead and eFuseReadPhysical read any number of blocks. These two functions and eFuseGetFreeBlockCount fail if a
// block is unreadable.
Status eFuseRead(VSMP_ADAPTER *, u16 offset, u8 *to, u16 length);
Status eFuseReadPhysical(VSMP_ADAPTER *, u16 offset, u8 *to, u16 length);
Status eFuseGetFreeBlockCount(VSMP_ADAPTER *, u32 *count);
