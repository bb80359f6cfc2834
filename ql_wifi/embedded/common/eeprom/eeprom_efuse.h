// The EEPROM image in the chip's one-time memory: blocks of 16 bytes, and a map of those in use. Words go through the
// firmware; the map and whole images are read through the memory's own controller.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void efuse_probe(VSMP_ADAPTER *); // finds out whether the chip has a usable one

// The store's operations.
int eFuse_init(VSMP_ADAPTER *);                                   // ends with an image in memory, whatever it found
int vsmp_ee_efuse_read16(VSMP_ADAPTER *, u16 offset, u16 *value); // 0, 1 when no block holds the word, or this:
constexpr int EFUSE_NO_ANSWER = -1;                               // of the firmware
int vsmp_ee_efuse_write16(VSMP_ADAPTER *, u16 offset, u16 value); // 0, or 1 when it did not arrive

bool efuse_holds_image(VSMP_ADAPTER *);
bool copy_efuse_to_eeprom_buffer(VSMP_ADAPTER *); // into memory; false, and what is there stays
int vsmp_ee_load_from_efuse(VSMP_ADAPTER *);      // TRUE, or FALSE with nothing changed
int vsmp_ee_write_to_efuse(VSMP_ADAPTER *);       // TRUE: the eFuse holds what the image in memory has

// Through the controller: the physical block that was read, or one of these.
constexpr u8 EFUSE_NO_BLOCK = 0x3F;   // holds this logical address, which therefore reads 0
constexpr u8 EFUSE_UNREADABLE = 0xFF; // the controller gave nothing
u8 eFuseReadRegisters(VSMP_ADAPTER *, u16 offset, u16 length, u8 *to);
u8 EfusePhysicalReadRegisters(VSMP_ADAPTER *, u16 offset, u16 length, u8 *to); // all ones where it is unreadable

// Any length: 0, or 1 at the first block that is unreadable.
int eFuseRead(VSMP_ADAPTER *, u16 offset, u8 *to, u16 length);
int eFuseReadPhysical(VSMP_ADAPTER *, u16 offset, u8 *to, u16 length);
int eFuseGetFreeBlockCount(VSMP_ADAPTER *, u32 *count);
