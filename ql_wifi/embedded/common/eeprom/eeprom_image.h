// What the stores share: the image in memory, what fills it when a store has none, and the calibration beside it.
#pragma once

#include "ql_wifi/records/eeprom.h"

struct VSMP_ADAPTER;

// Offsets come from user space: nothing reaches past the image.
constexpr bool is_inside_e2p_image(u32 offset, u32 length) { return offset + length <= EEPROM_SIZE; }
int e2p_get_word(const EepromState *, u16 offset, u16 *value); // TRUE: blank, 0x0000 or 0xFFFF
int e2p_set_word(EepromState *, u16 offset, u16 value);        // 0, or 1 outside

bool is_e2p_image_empty(const u8 *image,
                        s32 len); // true: it is empty, or holds the zeros that a power cut leaves of a file
void set_e2p_source(EepromState *, u8 source, const char *name);
bool load_default_eeprom_image(VSMP_ADAPTER *); // the chip's, if it has one

// A random byte for a card address that is not unique. A reload of the image gives the same byte again: with another
// address, stations would take the card for a new one.
u8 previous_or_random_mac_byte(VSMP_ADAPTER *, const u8 *addr, u32 at);

// Some chips left the factory calibrated: their eFuse holds bytes that belong into every image.
void merge_factory_calibration(VSMP_ADAPTER *);

// Reads from behind the card's image and tells how many bytes came.
using CAL_READER = u32 (*)(VSMP_ADAPTER *, u8 *to, u32 offset, u32 length);
void load_calibration_buffers(VSMP_ADAPTER *, const char *caller, CAL_READER);
