// EEPROM store: the chip's eFuse, in which a bit can be set once and never cleared. The eFuse has blocks of 16 bytes
// and a map of the blocks in use. Words are read and written by firmware commands. The map and whole images are read
// through the registers of the eFuse controller.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void efuse_probe(VSMP_ADAPTER *); // sets efuse_present: 1 if the chip has a usable eFuse

// Functions of this store for chipOps. eFuse_init loads the image from the eFuse or, if the eFuse has none, from the
// image file or the chip's default image. It returns 1 if memory is short: the old image then stays. In all cases the
// store becomes E2P_BIN_MODE.
int eFuse_init(VSMP_ADAPTER *);
// Returns 0, 1 if no block contains the word, or EFUSE_NO_ANSWER.
int vsmp_ee_efuse_read16(VSMP_ADAPTER *, u16 offset, u16 *value);
constexpr int EFUSE_NO_ANSWER = -1; // the firmware did not answer
// Returns 0, or 1 if burnt bits forbid the value or reading back shows another one.
int vsmp_ee_efuse_write16(VSMP_ADAPTER *, u16 offset, u16 value);

bool efuse_holds_image(VSMP_ADAPTER *);
bool copy_efuse_to_eeprom_buffer(VSMP_ADAPTER *); // copies the eFuse to e2p_buffer. False: e2p_buffer is unchanged
// TRUE: the image was loaded, and the store is now E2P_BIN_MODE. FALSE: nothing has changed.
int vsmp_ee_load_from_efuse(VSMP_ADAPTER *);
// Burns the image in memory into the eFuse, except blocks that are all ones. TRUE: successful.
int vsmp_ee_write_to_efuse(VSMP_ADAPTER *);

// Both functions read from one block through the eFuse controller. They return the number of the physical block, or one
// of these values.
constexpr u8 EFUSE_NO_BLOCK = 0x3F;   // no physical block is assigned to this logical address, so the data are 0
constexpr u8 EFUSE_UNREADABLE = 0xFF; // the controller returned no data
u8 eFuseReadRegisters(VSMP_ADAPTER *, u16 offset, u16 length, u8 *to);
u8 EfusePhysicalReadRegisters(VSMP_ADAPTER *, u16 offset, u16 length, u8 *to); // unreadable data are 0xFF

// eFuseRead and eFuseReadPhysical accept any length. All three functions return 0, or 1 if a block is unreadable.
int eFuseRead(VSMP_ADAPTER *, u16 offset, u8 *to, u16 length);
int eFuseReadPhysical(VSMP_ADAPTER *, u16 offset, u8 *to, u16 length);
int eFuseGetFreeBlockCount(VSMP_ADAPTER *, u32 *count);
